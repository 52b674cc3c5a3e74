// Goes on evenly while AdvanceClock or `cluster --leaps` puts all other clocks ahead: for how long
// a test runs, and for the limits that it sets itself.
#pragma once

#include <chrono>
#include <ctime>

namespace kivo::fs {

struct RealClock {
  using duration = std::chrono::nanoseconds;
  using rep = duration::rep;
  using period = duration::period;
  using time_point = std::chrono::time_point<RealClock>;
  static constexpr bool is_steady = true;

  static time_point now() {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC_RAW, &time);
    return time_point(std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec));
  }
};

}  // namespace kivo::fs
