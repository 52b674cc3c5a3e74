/*
 * Checks the conversions before and after kivo_localtime_init. That call cannot be undone, so the
 * tests must run in this order when they share a process: afterwards "local" would be looked up as
 * a zone of its own.
 */
#include "fs/common/local_time.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace kivo::fs {

TEST(LocalTime, MomentsHaveATimeAndADate) {
  setenv("TZ", "XXX-2", 1);  // two hours ahead of UTC
  tzset();
  struct {
    int64_t ts;
    const char* zone;
    int64_t time, date;
  } cases[] = {
      {0, "UTC", 0, 0},
      {0, "local", 7200000, 0},
      {86399999, "UTC", 86399999, 0},
      {86400000, "UTC", 0, 1},
      {86400000 - 7200000, "local", 0, 1},
      {-1500, "UTC", 86398500, 0},
  };
  // In the last case -1500 / 1000 gives second -1, which is 23:59:59 or 86399000 ms, and the
  // remainder of -500 makes it 86398500.
  for (const auto& c : cases) {
    EXPECT_EQ(timestamp_to_time(c.ts, c.zone), c.time) << c.ts << c.zone;
    EXPECT_EQ(timestamp_to_date(c.ts, c.zone), c.date) << c.ts << c.zone;
  }
  time_t moment = 1000000000;
  tm local;
  EXPECT_EQ(kivo_mktime("UTC", kivo_localtime_r("UTC", &moment, &local)), moment);
  // The fraction is cut, not rounded: 999999 / 100 is 9999.
  EXPECT_STREQ(LogTime({.tv_sec = 0, .tv_usec = 999999}), "1970-01-01 02:00:00,9999");
  EXPECT_STREQ(LogTime({.tv_sec = 0, .tv_usec = 99}), "1970-01-01 02:00:00,0000");
}

TEST(LocalTime, ZonesCountByNameOnceTheHostAgrees) {
  setenv("TZ", "XXX-2", 1);
  kivo_localtime_init();
  // Five hours behind UTC, moment 0 is 19:00 of the day before.
  EXPECT_EQ(timestamp_to_time(0, "YYY+5"), 19 * 3600000);
  EXPECT_EQ(timestamp_to_date(86400000, "YYY+5"), 0);
  // A path is replaced by UTC; the zone it names would give nine hours.
  EXPECT_EQ(timestamp_to_time(0, "/usr/share/zoneinfo/Asia/Tokyo"), 0);
  time_t moment = 0;
  tm local;
  EXPECT_EQ(kivo_mktime("YYY+5", kivo_localtime_r("YYY+5", &moment, &local)), moment);
  EXPECT_EQ(localtime_r(&moment, &local)->tm_hour, 2) << "the host keeps its own";
}

}  // namespace kivo::fs
