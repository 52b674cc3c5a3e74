// Local time, as log lines and users see it.
//
// The one zone known by name is "UTC". Any other name stands for the zone of the process: the
// system library knows no second one that other threads would not notice.
#pragma once

#include <sys/time.h>

#include <cstdint>
#include <ctime>

#include "fs/common/export.h"

namespace kivo::fs {

// As localtime_r and mktime, in the zone.
tm* kivo_localtime_r(const char* timezone, const time_t* timep, tm* result);
time_t kivo_mktime(const char* timezone, tm* local);

// Milliseconds since midnight, and days since 1970, in the zone, of a moment in milliseconds since
// 1970.
int64_t timestamp_to_time(int64_t ts, const char* timezone);
int64_t timestamp_to_date(int64_t ts, const char* timezone);

// "2026-12-26 05:03:11,0420": the local time with the hundreds of microseconds. Holds until the
// calling thread's next call.
const char* LogTime(const timeval& time);

}  // namespace kivo::fs

// Tells a host on its standard output in which zone the system stands.
extern "C" KIVO_EXPORT void kivo_localtime_init();
