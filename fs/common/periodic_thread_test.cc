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
  ASSERT_EQ(seldom.Start("seldom", std::chrono::hours(1), [&] { ++steps; }), 0);
  reaches(1);
  seldom.Wake();
  reaches(2);
  seldom.Stop();
  EXPECT_EQ(steps, 2);
  seldom.Stop();  // no harm
}

}  // namespace
}  // namespace kivo::fs
