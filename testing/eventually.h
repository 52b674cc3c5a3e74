// How a test waits for what other threads bring about.
#pragma once

#include <chrono>
#include <thread>

#include "testing/clock/real_clock.h"

namespace kivo::fs {

// Whether the condition comes true within a minute, which a heavily loaded machine may need.
template <class Condition>
bool Eventually(Condition holds) {
  const auto limit = RealClock::now() + std::chrono::minutes(1);
  for (; !holds(); std::this_thread::sleep_for(std::chrono::milliseconds(2))) {
    if (RealClock::now() > limit) return holds();
  }
  return true;
}

}  // namespace kivo::fs
