/*
 * Sleeps between tries, doubling the pause from 100 ms up to one second, until a limit counted
 * from construction has passed. Giving up sets a time shared by all objects, before which the
 * others fail without sleeping; destroying one that has not given up clears it.
 */
#include "fs/jni/patience.h"

#include <algorithm>
#include <thread>

#include "fs/common/futex.h"

namespace kivo::fs::jni {

Patience::~Patience() {
  constexpr Clock::time_point kNever;
  if (!isOver_ && hopelessUntil_.load() != kNever) hopelessUntil_ = kNever;
}

bool Patience::Wait() {
  using namespace std::chrono_literals;
  const auto now = Clock::now();
  if (now - start_ >= std::chrono::milliseconds(mostMillis_) || now < hopelessUntil_.load()) {
    hopelessUntil_ = now + 60s;
    isOver_ = true;
    return false;
  }
  MayWaitHere();
  std::this_thread::sleep_for(pause_);
  pause_ = std::min<std::chrono::milliseconds>(2 * pause_, 1s);
  return true;
}

}  // namespace kivo::fs::jni
