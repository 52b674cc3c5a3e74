/*
 * Writes messages for whoever runs the host program, either as they stand or as stamped lines with
 * time and statement number. ThrottledLog::Write() asks Pass() whether an event is due and hands
 * its text to StampedLog(), which picks the thread's stream and writes the line in one piece.
 */
#include "fs/common/trace/security_log.h"

#include <sys/time.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "fs/common/local_time.h"
#include "fs/common/trace/standard_error.h"

namespace kivo::fs {
namespace {

constexpr int64_t kQuietMillis = 60000;
constexpr int kQuietHits = 100;

std::atomic<FILE* (*)()> g_streamOfThread = nullptr;

}  // namespace

// Read once, at the first call; later changes to the environment have no effect. Other values,
// such as "3", count as 0.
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
  VPrintError(format, args);
  va_end(args);
}

void SetStampedLogStream(FILE* (*streamOfThread)()) { g_streamOfThread = streamOfThread; }

void StampedLog(int statement, const char* format, va_list args) {
  FILE* (*const streamOfThread)() = g_streamOfThread;
  // Without a registered function, lines go to standard error.
  FILE* const stream = streamOfThread ? streamOfThread() : stderr;
  timeval now;
  gettimeofday(&now, nullptr);
  char text[1024];  // the whole line, so that lines of several threads do not mix
  size_t length = snprintf(text, sizeof text, "%s :%4d ", LogTime(now), statement);
  length += vsnprintf(text + length, sizeof text - length, format, args);
  // vsnprintf returns the length it wanted, which may exceed the room. Capped at 1023, the newline
  // lands in the last byte, and no zero is needed as the length is passed along.
  length = std::min(length, sizeof text - 1);
  text[length] = '\n';
  WriteLog(stream, {text, length + 1});
  if (stream != stderr) fflush(stream);
}

void StampedLog(int statement, const char* format, ...) {
  va_list args;
  va_start(args, format);
  StampedLog(statement, format, args);
  va_end(args);
}

bool ThrottledLog::Pass(int64_t now, int* hits) {
  std::lock_guard lock(mutex_);
  if (lastTime_ != 0) {
    // The current event counts too: 100 within a minute are held back, and the 101st passes with
    // *hits at 101.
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
    StampedLog(statement, "%s", text);
  } else {
    StampedLog(statement, "%s hit %d times", text, hits);
  }
}

}  // namespace kivo::fs
