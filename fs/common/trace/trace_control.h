// The shared memory through which a tool outside the process reads and changes the trace levels.
//
// The tool writes its requests into setLevel, then sets isPut, then modifyDebug. Setting
// modifyDebug alone asks for a fresh copy of the levels. The process looks every second and clears
// both when it has acted.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace kivo::fs {

struct debuglevel_t {
  static constexpr size_t kSegmentSize = 1234;  // the rest is unused
  static constexpr int kModules = 117;
  static constexpr int kAllModules = kModules;  // the slot that asks for all, applied last
  static constexpr int32_t kNoRequest = -1;
  static constexpr int32_t kDefaultLevel = 5;

  std::atomic<uint8_t> modifyDebug;
  std::atomic<uint8_t> isPut;
  std::atomic<int32_t> setLevel[kModules + 1];
  std::atomic<int32_t> traceLevel[kModules];
  std::atomic<int32_t> slowOpsTraceThreshold;  // milliseconds, kept by the client's monitor
};
static_assert(offsetof(debuglevel_t, setLevel) == 4);
static_assert(offsetof(debuglevel_t, traceLevel) == 476);
static_assert(offsetof(debuglevel_t, slowOpsTraceThreshold) == 944);

}  // namespace kivo::fs
