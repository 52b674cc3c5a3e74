#include "fs/common/trace/standard_error.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "fs/common/unique_fd.h"

namespace kivo::fs {
namespace {

// With SIGPIPE as it is at first. Threads that print together must not take each other's room.
TEST(StandardError, NeitherEndsNorHoldsUpTheHost) {
  const UniqueFd before(dup(STDERR_FILENO));
  for (int round = 0; round < 50; round++) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    dup2(ends[1], STDERR_FILENO);
    close(ends[1]);
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; i++) {
      threads.emplace_back([] {
        for (int line = 0; line < 100; line++) PrintError("%900d\n", line);
      });
    }
    char some[1000];
    for (int i = 0; i < round; i++) EXPECT_GT(read(ends[0], some, sizeof some), 0);
    if (round == 0) threads.clear();  // nobody has read a byte
    close(ends[0]);
  }
  dup2(before.get(), STDERR_FILENO);
}

}  // namespace
}  // namespace kivo::fs
