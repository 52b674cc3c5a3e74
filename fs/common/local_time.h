// Local time, as log lines and users see it.
#pragma once

#include <sys/time.h>

namespace kivo::fs {

// "2026-12-26 05:03:11,0420": the local time with the hundreds of microseconds. Holds until the
// calling thread's next call.
const char* LogTime(const timeval& time);

}  // namespace kivo::fs
