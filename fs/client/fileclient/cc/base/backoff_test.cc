#include "fs/client/fileclient/cc/base/backoff.h"

#include <gtest/gtest.h>

#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"

namespace kivo::fs {
namespace {

TEST(Backoff, GrowsByItsRule) {
  const struct {
    int tries, diva, decreasing, gateway;
  } hard[] = {{1, 1, 15, 0}, {2, 2, 5, 1},  {3, 3, 3, 2},    {4, 4, 3, 2},   {5, 5, 3, 4},
              {7, 7, 3, 8},  {9, 9, 3, 16}, {12, 12, 3, 16}, {95, 90, 3, 16}};
  for (const auto& row : hard) {
    SCOPED_TRACE(row.tries);
    EXPECT_EQ(DivaBackoffSecs(row.tries, true), row.diva);
    EXPECT_EQ(DivaDecrBackoffSecs(row.tries, true), row.decreasing);
    EXPECT_EQ(GatewayBackoffSecs(row.tries), row.gateway);
    EXPECT_EQ(DivaBackoffSecs(row.tries, false), 1);
    EXPECT_EQ(DivaDecrBackoffSecs(row.tries, false), 1);
    EXPECT_EQ(DivaFastBackoffSecs(false, row.tries, true), 1);
    EXPECT_EQ(DivaFastBackoffSecs(true, row.tries, true), row.diva);
  }
  for (int i = 0; i < 1000; ++i) {
    const int millis = DivaRandomBackoffMillis(100, 500);
    EXPECT_GE(millis, 100);
    EXPECT_LE(millis, 500);
  }
}

TEST(Backoff, WaitsOnTheClockOfTheProcess) {
  FakeClock clock;
  const uint64_t start = NowMillis();
  EXPECT_EQ(DivaBackoff(7, true), 7);
  EXPECT_EQ(DivaBackoff(0, true), 0);
  GatewayBackoff(1);
  GatewayBackoff(5);
  EXPECT_EQ(clock.TakeSleeps(), (std::vector<int64_t>{7000, 4000}));
  EXPECT_EQ(NowMillis() - start, 11'000u);
}

TEST(Backoff, NobodySleepsOnWhenHeIsToStop) {
  std::atomic<bool> stop = false;
  std::thread sleeper([&] { SleepFor(std::chrono::hours(1), &stop); });
  std::this_thread::sleep_for(std::chrono::milliseconds(10));
  stop = true;
  WakeSleepers();
  sleeper.join();
  SleepFor(std::chrono::hours(1), &stop);
}

}  // namespace
}  // namespace kivo::fs
