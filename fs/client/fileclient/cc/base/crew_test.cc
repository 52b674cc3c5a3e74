/*
 * Blocks pool threads on a semaphore that the tests open by hand, then judges a pool by what gets
 * done meanwhile and by its number of threads. The semaphore and its two counters serve both tests
 * and are never reset, so each test releases as many permits as it has added blocking jobs. The
 * pools are never deleted, as their threads run on.
 */
#include "fs/client/fileclient/cc/base/crew.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <semaphore>

#include "testing/clock/clock.h"
#include "testing/eventually.h"

namespace kivo::fs {
namespace {

using namespace std::chrono_literals;

int CountThreads(const std::string& name) {
  int count = 0;
  // Linux keeps a thread's name in comm. The pool adds a number to it, hence the comparison by
  // prefix.
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string found;
    std::getline(std::ifstream(thread.path() / "comm"), found);
    count += found.starts_with(name);
  }
  return count;
}

struct Threads final : Crew {
  Threads(const char* name, size_t mostAtOnce) : Crew(name, mostAtOnce) {}
};

std::counting_semaphore<> g_gate(0);
std::atomic<int> g_begun = 0, g_ended = 0;

void Stand(void*, int) {
  ++g_begun;
  g_gate.acquire();
  ++g_ended;
}

TEST(Crew, OthersTakeThePlaceOfThreadsThatAreStuck) {
  static auto& crew = *new Threads("Busy", 8);  // a thread takes along jobs that it never begins
  ASSERT_EQ(crew.Start(2), 0);
  static std::vector<int> order;  // under its mutex
  static std::mutex mutex;
  const auto note = [](void*, int i) {
    std::lock_guard lock(mutex);
    order.push_back(i);
  };
  for (int round = 1; round <= 2; ++round) {
    for (int i = 0; i < 20; ++i) crew.Add({&Stand});
    for (int i = 0; i < 10; ++i) crew.Add({note, nullptr, i});
    EXPECT_TRUE(
        Eventually([&] { return std::lock_guard(mutex), std::ssize(order) == 10 * round; }));
    // No permit of this round is out yet, so each blocking job holds a thread: 20 are needed where
    // the pool started with 2.
    EXPECT_TRUE(Eventually([&] { return g_begun == 20 * round; })) << g_begun;
    g_gate.release(20);
    EXPECT_TRUE(Eventually([&] { return g_ended == 20 * round; }));
    EXPECT_TRUE(Eventually([] {
      AdvanceClock(61s);  // again if the watch has seen them all before they were idle
      return CountThreads("Busy") == 2;
    })) << CountThreads("Busy");
  }
}

TEST(Crew, AHostsOnlyThreadKeepsItsOrder) {
  static auto& crew = *new Threads("Only", 1);
  ASSERT_EQ(crew.Start(1, /*getsHelp=*/false), 0);
  const int before = g_ended;
  crew.Add({&Stand});
  crew.Add({&Stand});
  // Spans about three looks of the watch, time enough for a pool with help to start a second
  // thread.
  std::this_thread::sleep_for(1500ms);
  EXPECT_EQ(CountThreads("Only"), 1);
  g_gate.release(2);
  EXPECT_TRUE(Eventually([&] { return g_ended == before + 2; }));
}

}  // namespace
}  // namespace kivo::fs
