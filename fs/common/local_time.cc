#include "fs/common/local_time.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <string>

namespace kivo::fs {

namespace {

std::atomic<bool> g_switchesZones = false;
std::atomic<const char*> g_defaultTimezone = nullptr;
std::mutex g_zoneMutex;  // held from the switch to a zone until the switch back

template <class Convert>
auto InZone(const char* zone, Convert convert) {
  if (!g_switchesZones) return convert();
  std::lock_guard lock(g_zoneMutex);
  const char* own = getenv("TZ");
  if (!zone || !own) return convert();
  const std::string before = own;
  // A name may come with a table's settings, and must not lead out of the zone database.
  const bool isPath = *zone == '/' || *zone == ':' || strstr(zone, "..");
  // Unlike adding a variable, replacing one moves nothing that other threads may be reading.
  setenv("TZ", isPath ? "UTC" : zone, 1);
  tzset();
  auto result = convert();
  setenv("TZ", before.c_str(), 1);
  tzset();
  return result;
}

bool IsUtc(const char* zone) { return zone && (!strcmp(zone, "UTC") || !strcmp(zone, "Etc/UTC")); }

}  // namespace

tm* kivo_localtime_r(const char* timezone, const time_t* timep, tm* result) {
  if (IsUtc(timezone)) return gmtime_r(timep, result);
  return InZone(timezone, [&] { return localtime_r(timep, result); });
}

tm* kivo_localtime_r(const time_t* timep, tm* result) {
  return kivo_localtime_r(g_defaultTimezone, timep, result);
}

time_t kivo_mktime(const char* timezone, tm* local) {
  return IsUtc(timezone) ? timegm(local) : InZone(timezone, [&] { return mktime(local); });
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
    kivo_localtime_r(&time.tv_sec, &local);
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
  setenv("TZ", ":/etc/localtime", 0);  // what its absence means
  if (!zone.empty()) kivo::fs::g_defaultTimezone = strdup(zone.c_str());
  kivo::fs::g_switchesZones = true;
  if (zone.empty()) {
    printf("Unable to find out the local timezone string for TZ\n");
  } else {
    printf("kivo_localtime_init default timezone set to %s\n", zone.c_str());
  }
}
