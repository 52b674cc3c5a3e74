/*
 * Captures standard error to see which messages come through and in what form, and feeds the
 * throttle made-up times.
 */
#include "fs/common/trace/security_log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace kivo::fs {

TEST(SecurityLog, LevelsAndStamp) {
  testing::internal::CaptureStderr();
  SecurityLog(0, "error %d\n", 5);
  SecurityLog(1, "detail\n");
  StampedLog(44, "text");
  std::string written = testing::internal::GetCapturedStderr();
  EXPECT_EQ(written.substr(0, 8), "error 5\n");
  EXPECT_THAT(written.substr(8),
              testing::MatchesRegex("....-..-.. ..:..:..,[0-9][0-9][0-9][0-9] :  44 text\n"));
}

TEST(ThrottledLog, FirstThenEvery101stOrAfterAMinute) {
  ThrottledLog log;
  int hits = -1;
  EXPECT_TRUE(log.Pass(1000, &hits));
  EXPECT_EQ(hits, 0);
  // These 100 refused calls and the one that passes at 2000 make 101 hits.
  for (int i = 0; i < 100; ++i) EXPECT_FALSE(log.Pass(1000 + i, &hits));
  EXPECT_TRUE(log.Pass(2000, &hits));
  EXPECT_EQ(hits, 101);
  // Exactly 60000 after the last pass is still too soon; one more suffices.
  EXPECT_FALSE(log.Pass(62000, &hits));
  EXPECT_TRUE(log.Pass(62001, &hits));
  EXPECT_EQ(hits, 2);
}

}  // namespace kivo::fs
