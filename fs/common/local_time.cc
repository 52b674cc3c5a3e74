#include "fs/common/local_time.h"

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

namespace kivo::fs {

tm* kivo_localtime_r(const char* timezone, const time_t* timep, tm* result) {
  return strcmp(timezone, "UTC") == 0 ? gmtime_r(timep, result) : localtime_r(timep, result);
}

time_t kivo_mktime(const char* timezone, tm* local) {
  return strcmp(timezone, "UTC") == 0 ? timegm(local) : mktime(local);
}

int64_t timestamp_to_time(int64_t ts, const char* timezone) {
  time_t seconds = ts / 1000;
  tm local{};
  kivo_localtime_r(timezone, &seconds, &local);
  return (local.tm_hour * 3600 + local.tm_min * 60 + local.tm_sec) * 1000 + ts % 1000;
}

int64_t timestamp_to_date(int64_t ts, const char* timezone) {
  time_t seconds = ts / 1000;
  tm local{};
  kivo_localtime_r(timezone, &seconds, &local);
  return (seconds + local.tm_gmtoff) / 86400;
}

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

void kivo_localtime_init() {
  std::string zone;
  if (std::ifstream file("/etc/timezone"); !(file >> zone)) {
    std::error_code err;
    std::string target = std::filesystem::read_symlink("/etc/localtime", err);
    constexpr std::string_view kDatabase = "zoneinfo/";
    if (size_t at = target.find(kDatabase); at != target.npos) {
      zone = target.substr(at + kDatabase.size());
    }
  }
  if (zone.empty()) {
    printf("Unable to find out the local timezone string for TZ\n");
  } else {
    printf("kivo_localtime_init default timezone set to %s\n", zone.c_str());
  }
}
