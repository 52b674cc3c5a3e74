#include "fs/common/security_log.h"

#include <sys/time.h>

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <string_view>

namespace kivo::fs {
namespace {

constexpr int64_t kQuietMillis = 60000;
constexpr int kQuietHits = 100;

}  // namespace

int SecurityLogLevel() {
  static const int level = [] {
    const char* value = getenv("KIVO_SECURITY_LOGLEVEL");
    std::string_view text = value ? value : "";
    return text == "2" ? 2 : text == "1" ? 1 : 0;
  }();
  return level;
}

void SecurityLog(int level, const char* format, ...) {
  if (level > SecurityLogLevel()) return;
  va_list args;
  va_start(args, format);
  vfprintf(stderr, format, args);
  va_end(args);
}

void StampedLog(int statement, const char* format, ...) {
  timeval now;
  gettimeofday(&now, nullptr);
  tm local;
  localtime_r(&now.tv_sec, &local);
  char text[1024];
  va_list args;
  va_start(args, format);
  vsnprintf(text, sizeof text, format, args);
  va_end(args);
  fprintf(stderr, "%04u-%02u-%02u %02u:%02u:%02u,%04lu :%4u %s", local.tm_year + 1900U,
          local.tm_mon + 1U, unsigned(local.tm_mday), unsigned(local.tm_hour),
          unsigned(local.tm_min), unsigned(local.tm_sec), now.tv_usec / 100UL, unsigned(statement),
          text);
}

bool ThrottledLog::Pass(int64_t now, int* hits) {
  std::lock_guard lock(mutex_);
  if (lastTime_ != 0) {
    ++hits_;
    if (now - lastTime_ <= kQuietMillis && hits_ <= kQuietHits) return false;
  }
  lastTime_ = now;
  *hits = std::exchange(hits_, 0);
  return true;
}

void ThrottledLog::Write(int statement, const char* format, ...) {
  timeval now;
  gettimeofday(&now, nullptr);
  int hits;
  if (!Pass(now.tv_sec * 1000 + now.tv_usec / 1000, &hits)) return;
  char text[256];
  va_list args;
  va_start(args, format);
  vsnprintf(text, sizeof text, format, args);
  va_end(args);
  if (hits == 0) {
    StampedLog(statement, "%s\n", text);
  } else {
    StampedLog(statement, "%s hit %d times\n", text, hits);
  }
}

}  // namespace kivo::fs
