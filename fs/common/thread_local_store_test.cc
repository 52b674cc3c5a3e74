/*
 * Tests the life of a thread's value, mostly by counting User's destructor calls. The counter is
 * shared by both tests and their threads: the first test relies on its starting at zero, the
 * second sets it back.
 */
#include "fs/common/thread_local_store.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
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

  Store::createLocalStore();
  ThreadLocalStore<int>::createLocalStore();
  EXPECT_EQ(deleteAllLocalStoreForThread(), 0);
  EXPECT_EQ(User::destroyed, 3);
  EXPECT_EQ(ThreadLocalStore<int>::getLocalStore(), nullptr);
}

// A host may close its files as late as at its exit, or in the destructor of a thread's key.
TEST(ThreadLocalStore, ServesUntilTheThreadHasEnded) {
  using Store = ThreadLocalStore<User>;
  auto runAndExit = [] {
    // Code 0 says that the value was still there in the exit handler, 1 that it was not.
    atexit([] { _exit(Store::getLocalStore()->uid == 7 ? 0 : 1); });
    Store::createLocalStore()->uid = 7;
    exit(2);
  };
  EXPECT_EXIT(runAndExit(), testing::ExitedWithCode(0), "");

  // Makes the store's key before `later`; the reset below drops this value from the count.
  Store::createLocalStore();
  Store::deleteLocalStore();
  User::destroyed = 0;
  pthread_key_t later;  // than the store's own
  ASSERT_EQ(pthread_key_create(&later, [](void*) { Store::createLocalStore(); }), 0);
  std::thread([&] {
    pthread_setspecific(later, &later);
    Store::createLocalStore();
  }).join();
  pthread_key_delete(later);
  // One was made by the thread's body and one by the destructor of `later`, which takes a second
  // round of key destructors if the store's ran first.
  EXPECT_EQ(User::destroyed, 2);
}

}  // namespace
}  // namespace kivo::fs
