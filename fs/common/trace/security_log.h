// What the security and the RPC layer tell the person who runs the host program: plain lines on
// standard error, apart from the trace facility. Never write a key, a ticket or a token.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <mutex>

namespace kivo::fs {

// 0, or what KIVO_SECURITY_LOGLEVEL asks for: 1 or 2.
int SecurityLogLevel();

// Writes the text as it stands when the level is that high. Level 0 is for errors.
[[gnu::format(printf, 2, 3)]] void SecurityLog(int level, const char* format, ...);

// Writes a line of its own: date, time, the number of the statement, such as its source line, and
// the text.
[[gnu::format(printf, 2, 3)]] void StampedLog(int statement, const char* format, ...);
void StampedLog(int statement, const char* format, va_list args);

// Tells where the calling thread's stamped lines go, in place of standard error.
void SetStampedLogStream(FILE* (*streamOfThread)());

// Keeps an event that can occur in floods from flooding the log: its line is written the first
// time, then after 101 more times or more than a minute, with their number.
class ThrottledLog {
 public:
  [[gnu::format(printf, 3, 4)]] void Write(int statement, const char* format, ...);

  // Whether an event at this time, in milliseconds, is to be written, and how many it stands for:
  // 0 the first time.
  bool Pass(int64_t now, int* hits);

 private:
  std::mutex mutex_;
  int64_t lastTime_ = 0;  // 0: never written
  int hits_ = 0;
};

}  // namespace kivo::fs
