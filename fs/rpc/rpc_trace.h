// The log of the RPC engine: lines on standard error or the module's own stream, each with its time
// and source line.
//
//   RPC_LOG("bind: error %d port %d", err, port);
//   RPC_TRACE(3, "Accept on %d: newsock %d", listener, socket);  // from trace level 3 on
//
// Each RPC module has a trace level: KIVO_RPCTRACE when it starts, then what the admin program
// sets. The calling thread's module decides. A trace point below it costs one load and a branch.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>

namespace kivo::fs::rpctrace {

inline std::atomic<int> highest = 0;  // the level of the module that traces most

uint16_t Level(int module);
void SetLevel(int module, uint16_t level);
void SetStream(int module, FILE* stream);  // null for standard error

bool Enabled(int level);  // for the calling thread
[[gnu::format(printf, 2, 3)]] void Write(int line, const char* format, ...);
// Writes what failed and the system's text for the error, unless that is 0. Returns the error.
int SystemError(const char* label, int err);

}  // namespace kivo::fs::rpctrace

namespace kivo::fs {

// For a line that could repeat quickly: keep one for its place in the program, static.
class LogThrottle {
 public:
  // Counts one occurrence. Returns how many the line due now stands for; 0: write none.
  int Hit();

 private:
  std::atomic<uint64_t> lastLogTime_ = 0;
  std::atomic<int> hits_ = 0;
};

}  // namespace kivo::fs

#define RPC_LOG(...) ::kivo::fs::rpctrace::Write(__LINE__, __VA_ARGS__)
#define RPC_TRACE(level, ...)                                                                    \
  do {                                                                                           \
    if (::kivo::fs::rpctrace::highest.load(std::memory_order_relaxed) >= (level)) [[unlikely]] { \
      if (::kivo::fs::rpctrace::Enabled(level)) RPC_LOG(__VA_ARGS__);                            \
    }                                                                                            \
  } while (false)
