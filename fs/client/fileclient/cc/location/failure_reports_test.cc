#include "fs/client/fileclient/cc/location/failure_reports.h"

#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/base/fake_clock.h"

namespace kivo::fs {
namespace {

TEST(FailureReports, ComeFromOneAndTellAllWhoCanGoOn) {
  FakeClock clock;
  FailureReports reports;
  const FailureReports::Failure failure{2049, 1, 1001, true};
  std::optional<int> outcome;
  const uint64_t first = NowMillis();
  EXPECT_TRUE(reports.MayTell(failure, first, &outcome));
  EXPECT_FALSE(reports.MayTell(failure, first, &outcome));
  clock.Advance(std::chrono::milliseconds(100));
  const uint64_t second = NowMillis();
  EXPECT_TRUE(reports.MayTell(failure, first, &outcome));  // there may never be an answer
  reports.Told(failure, second, 0);
  reports.Told(failure, first, ECONNRESET);
  EXPECT_FALSE(reports.MayTell(failure, second + 1, &outcome));  // the server may have failed again
  EXPECT_FALSE(outcome);
  EXPECT_FALSE(reports.MayTell(failure, first, &outcome));
  EXPECT_EQ(outcome, 0);
  reports.Told(failure, second, EACCES);  // which each has to hear for itself
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(reports.MayTell(failure, first, &outcome));

  const uint64_t last = NowMillis() + 1;
  int tellers = 0;
  for (int i = 0; i < 36'000; ++i) {  // an hour without an answer
    clock.Advance(std::chrono::milliseconds(100));
    tellers += reports.MayTell(failure, last, &outcome);
  }
  EXPECT_NEAR(tellers, 20 + 30, 5);
}

}  // namespace
}  // namespace kivo::fs
