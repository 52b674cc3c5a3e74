// The end of a wait, on the steady clock.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace kivo::fs {

using Deadline = std::chrono::steady_clock::time_point;

// Any number of milliseconds, cut to what can be added to a time.
constexpr std::chrono::milliseconds BoundedMillis(uint64_t millis) {
  constexpr uint64_t kCentury = uint64_t{100} * 365 * 24 * 3600 * 1000;
  return std::chrono::milliseconds(std::min(millis, kCentury));
}

}  // namespace kivo::fs
