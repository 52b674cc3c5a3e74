/*
 * Checks that tasks and conditions deliver the right values through long loops of awaits, deep
 * nesting, thread cancellation and mixed waiters. Each task body gets a Driver, which either
 * returns its result from Wait or passes it to the callback given to Start. The condition test
 * parks three operations and one thread on a shared Gate, opens it, and compares the order in
 * which the operations finish.
 */
#include "fs/queues/task.h"

#include <gtest/gtest.h>

#include <array>
#include <thread>
#include <vector>

namespace kivo::fs {
namespace {

Task<int> One(Driver&) { co_return 1; }

// Its frames outgrow the driver's room.
Task<int> Depth(Driver& op, int n) {
  std::array<char, 300> ballast;
  ballast.fill(static_cast<char>(n));
  if (n == 0) co_return 0;
  const int below = co_await Depth(op, n - 1);
  // The ballast is read after the await, so it must outlive all deeper calls. Each level from 1 to
  // 100 adds 1 if its last byte still holds n, which gives 100.
  co_return below + (ballast.back() == static_cast<char>(n));
}

Task<int> Sum(Driver& op, int n) {
  int sum = 0;
  for (int i = 0; i < n; ++i) {
    Task<int> first = One(op);  // ends before a frame that is newer
    Task<int> second = One(op);
    const int a = co_await std::move(first);
    const int b = co_await std::move(second);
    const int c = co_await Task<int>::Ready(1);
    sum += a + b + c;
  }
  co_return sum;
}

TEST(Task, AwaitsNeitherGrowTheStackNorSpoilFrames) {
  Driver op;
  // 300,000 rounds of 1 + 1 + 1 give 900,000.
  EXPECT_EQ(op.Wait(Sum(op, 300'000)), 900'000);
  EXPECT_EQ(op.Wait(Depth(op, 100)), 100);
  EXPECT_EQ(op.Wait(Task<int>::Ready(7)), 7);
}

Task<int> EndsCancelledThreads(Driver&) {
  pthread_testcancel();
  co_return 7;
}

TEST(Task, IsNotCutShortWhenItsThreadIsCancelled) {
  int result = 0;
  std::thread([&] {
    // The request stays pending until a cancellation point, which the task then reaches in
    // pthread_testcancel.
    pthread_cancel(pthread_self());
    Driver op;
    const auto done = [](void* result, int value) { *static_cast<int*>(result) = value; };
    op.Start(GlobalDispatch::CpuQ_Kafka, EndsCancelledThreads(op), done, &result);
  }).join();
  EXPECT_EQ(result, 7);
}

struct Gate {
  Task<int> Pass(Driver& op, int who) {
    std::unique_lock lock(mutex);
    // Counted under the mutex: once the test has read 4 and locked the mutex itself, the last
    // arrival must have released it by waiting.
    ++arrived;
    while (!isOpen) (void)co_await opened.Wait(op, lock);
    co_return who;
  }
  std::mutex mutex;
  Condition opened;
  std::atomic<int> arrived = 0;
  bool isOpen = false;
};

TEST(Condition, WakesThreadsAndParkedOperationsInTheirOrder) {
  Gate gate;
  std::vector<int> passed;
  std::thread([&] {
    GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_Kafka);
    std::array<Driver, 3> ops;
    const auto done = [](void* arg, int who) {
      static_cast<std::vector<int>*>(arg)->push_back(who);
    };
    for (int i = 0; i < 3; ++i) {
      ops[i].Start(GlobalDispatch::CpuQ_Kafka, gate.Pass(ops[i], i), done, &passed);
    }
    std::jthread sleeper([&] {
      Driver op;
      EXPECT_EQ(op.Wait(gate.Pass(op, 9)), 9);
    });
    while (gate.arrived < 4) std::this_thread::yield();
    {
      std::lock_guard lock(gate.mutex);
      gate.isOpen = true;
      gate.opened.NotifyAll();
    }
    EXPECT_TRUE(passed.empty());
    GlobalDispatch::Dispatch(false);
  }).join();
  EXPECT_EQ(passed, (std::vector{0, 1, 2}));
}

}  // namespace
}  // namespace kivo::fs
