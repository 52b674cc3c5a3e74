#include "fs/common/thread_local_store.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace kivo::fs {
namespace {

struct User {
  ~User() { destroyed++; }
  int uid = 0;
  static inline std::atomic<int> destroyed = 0;
};

TEST(ThreadLocalStore, EachThreadHasItsOwnValue) {
  using Store = ThreadLocalStore<User>;
  EXPECT_EQ(Store::getLocalStore(), nullptr);
  Store::deleteLocalStore();
  Store::createLocalStore()->uid = 7;
  std::thread([] {
    EXPECT_EQ(Store::getLocalStore(), nullptr);
    Store::createLocalStore();
  }).join();
  EXPECT_EQ(User::destroyed, 1) << "with its thread";
  EXPECT_EQ(Store::getLocalStore()->uid, 7);
  Store::deleteLocalStore();
  EXPECT_EQ(User::destroyed, 2);
  EXPECT_EQ(Store::getLocalStore(), nullptr);
}

}  // namespace
}  // namespace kivo::fs
