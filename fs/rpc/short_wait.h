// To fall asleep and be woken can take longer than a near server needs for its answer. So a thread
// whose recent waits were that short looks for a moment before it sleeps. One that waits for slow
// servers, or shares few processors, never does.
#pragma once

#include <sched.h>

#include <algorithm>
#include <chrono>

namespace kivo::fs {

// Belongs to one thread.
class ShortWait {
 public:
  // Returns once isOver() has said so, or else after sleep().
  template <class IsOver, class Sleep>
  void Wait(IsOver isOver, Sleep sleep) {
    static const bool hasProcessorsToSpare = Processors() >= 4;
    if (!hasProcessorsToSpare) return sleep();
    const Clock::time_point start = Clock::now();
    if (late_ >= kTooOften || start < notBefore_) {
      sleep();
      return Note(Clock::now() > start + kMoment + kWaking);
    }
    bool over = isOver();
    Clock::time_point now = start;
    for (; !over && now < start + kMoment; now = Clock::now()) {
      sched_yield();  // the thread that it waits for may be waiting for this processor
      over = isOver();
    }
    // On a busy machine others keep the processor for long, where one who sleeps gets it at once.
    if (now > start + 4 * kMoment)
      notBefore_ = now + std::min<Clock::duration>(200 * (now - start), kLongest);
    Note(!over);
    if (!over) sleep();
  }

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::microseconds kMoment{50}, kWaking{15}, kLongest{2'000'000};
  static constexpr float kTooOften = 0.2;

  void Note(bool wasLate) { late_ += (wasLate - late_) / 16; }

  static int Processors() {
    cpu_set_t mine;
    return sched_getaffinity(0, sizeof mine, &mine) == 0 ? CPU_COUNT(&mine) : CPU_SETSIZE;
  }

  float late_ = 1;  // the share of recent waits that took longer than a moment
  Clock::time_point notBefore_{};
};

}  // namespace kivo::fs
