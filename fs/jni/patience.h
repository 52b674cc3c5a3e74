// For callbacks, which must not get lost because Java's heap is full just when they are due.
#pragma once

#include <atomic>
#include <chrono>

namespace kivo::fs::jni {

// Of one callback, which tries again whenever Wait has returned true.
class Patience {
 public:
  Patience() = default;
  Patience(const Patience&) = delete;
  ~Patience();

  // Waits a moment, on a thread that may. False once half a minute has brought no room: the heap
  // may stay full, or the VM have ended, and others may wait for the callback. Those that follow
  // don't wait then, until one of them has found room or a minute has gone by without any.
  [[nodiscard]] bool Wait();

  static inline std::atomic<int> mostMillis_ = 30'000;

 private:
  using Clock = std::chrono::steady_clock;
  const Clock::time_point start_ = Clock::now();
  bool isOver_ = false;
  std::chrono::milliseconds pause_{100};  // grows, for each try makes the VM collect its garbage
  static inline std::atomic<Clock::time_point> hopelessUntil_;
};

}  // namespace kivo::fs::jni
