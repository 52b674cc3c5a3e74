/*
 * Checks that a thread steps at once on Start, again when its period ends or Wake is called, and
 * that one let go finishes its step and ends without its object. The steps run on another thread,
 * so the tests count them in atomics and spin until a count is reached.
 */
#include "fs/common/periodic_thread.h"

#include <gtest/gtest.h>

#include <atomic>

namespace kivo::fs {
namespace {

TEST(PeriodicThread, StepsAtOnceWhenItsTimeHasComeAndWhenWoken) {
  std::atomic<int> steps = 0;
  const auto reaches = [&](int count) {
    while (steps < count) std::this_thread::yield();
  };

  PeriodicThread often;
  ASSERT_EQ(often.Start("often", std::chrono::milliseconds(1), [&] { ++steps; }), 0);
  reaches(3);
  often.Stop();

  steps = 0;
  PeriodicThread seldom;
  // With a period of an hour, the second step can only come from Wake.
  ASSERT_EQ(seldom.Start("seldom", std::chrono::hours(1), [&] { ++steps; }), 0);
  reaches(1);
  seldom.Wake();
  reaches(2);
  seldom.Stop();
  EXPECT_EQ(steps, 2);
  seldom.Stop();  // no harm
}

TEST(PeriodicThread, OutlivesItsObjectWhenLetGoAndThenEndsByItself) {
  struct Shared {
    std::atomic<int> steps = 0;
    std::atomic<bool> mayEnd = false;
  };
  const auto shared = std::make_shared<Shared>();
  const auto step = [shared] {
    ++shared->steps;
    while (!shared->mayEnd) std::this_thread::yield();
  };
  auto thread = std::make_unique<PeriodicThread>();
  ASSERT_EQ(thread->Start("let go", std::chrono::milliseconds(0), step), 0);
  while (shared->steps == 0) std::this_thread::yield();
  thread->LetGo();
  thread.reset();  // waits for no step
  shared->mayEnd = true;

  // Let go before it starts, it reports success but takes no step, so the count stays at 1.
  PeriodicThread late;
  late.LetGo();
  EXPECT_EQ(late.Start("late", std::chrono::milliseconds(0), step), 0);
  while (shared.use_count() > 2) std::this_thread::yield();  // this test's
  EXPECT_EQ(shared->steps, 1);
}

}  // namespace
}  // namespace kivo::fs
