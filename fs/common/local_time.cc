#include "fs/common/local_time.h"

#include <cstdio>
#include <ctime>

namespace kivo::fs {

const char* LogTime(const timeval& time) {
  // Lines come in bursts, and the conversion to local time is the expensive half.
  static thread_local time_t second = -1;
  static thread_local char text[40];
  static thread_local size_t date;  // its length
  if (time.tv_sec != second) {
    tm local{};
    localtime_r(&time.tv_sec, &local);
    date = strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &local);
    second = time.tv_sec;
  }
  snprintf(text + date, sizeof text - date, ",%04ld", time.tv_usec / 100);
  return text;
}

}  // namespace kivo::fs
