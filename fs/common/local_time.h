// Local time, as log lines and users see it.
//
// The system library knows one zone at a time, for the whole process. So zones other than "UTC"
// count by their name only once the host has agreed to that being switched for the moment of a
// conversion (kivo_localtime_init). Until then any such name stands for the zone of the process.
#pragma once

#include <sys/time.h>

#include <cstdint>
#include <ctime>

#include "fs/common/export.h"

namespace kivo::fs {

// As localtime_r and mktime, in the zone.
tm* kivo_localtime_r(const char* timezone, const time_t* timep, tm* result);
time_t kivo_mktime(const char* timezone, tm* local);
// In the zone in which the system stands; in that of the process before kivo_localtime_init.
tm* kivo_localtime_r(const time_t* timep, tm* result);

// Milliseconds since midnight, and days since 1970, in the zone, of a moment in milliseconds since
// 1970.
int64_t timestamp_to_time(int64_t ts, const char* timezone);
int64_t timestamp_to_date(int64_t ts, const char* timezone);

// "2026-12-26 05:03:11,0420": the local time with the hundreds of microseconds. Holds until the
// calling thread's next call.
const char* LogTime(const timeval& time);

}  // namespace kivo::fs

// Lets zones count by their names, and tells on standard output in which one the system stands.
// Call it before other threads run.
extern "C" KIVO_EXPORT void kivo_localtime_init();
