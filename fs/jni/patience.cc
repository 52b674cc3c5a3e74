#include "fs/jni/patience.h"

#include <algorithm>
#include <thread>

#include "fs/common/futex.h"

namespace kivo::fs::jni {

bool Patience::Wait() {
  using namespace std::chrono_literals;
  const auto now = Clock::now();
  if (now - start_ >= std::chrono::milliseconds(mostMillis_) || now < hopelessUntil_.load()) {
    hopelessUntil_ = now + 60s;
    return false;
  }
  MayWaitHere();
  std::this_thread::sleep_for(pause_);
  pause_ = std::min<std::chrono::milliseconds>(2 * pause_, 1s);
  return true;
}

}  // namespace kivo::fs::jni
