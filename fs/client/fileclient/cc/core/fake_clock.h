// A clock for tests: waiting takes no time, and the time it would have taken passes at once.
#pragma once

#include <mutex>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/core/backoff.h"

namespace kivo::fs {

// The clock of the process as long as it lives.
class FakeClock final : public Clock {
 public:
  explicit FakeClock(uint64_t nowMillis = 1'800'000'000'000) : now_(nowMillis) {
    SetClientClock(this);
  }
  ~FakeClock() override { SetClientClock(nullptr); }

  uint64_t NowMillis() override {
    std::lock_guard lock(mutex_);
    return now_;
  }
  void Sleep(std::chrono::milliseconds time, const std::atomic<bool>* stop) override {
    if (stop && *stop) return;
    std::lock_guard lock(mutex_);
    now_ += time.count();
    sleeps_.push_back(time.count());
  }

  void Advance(std::chrono::milliseconds time) {
    std::lock_guard lock(mutex_);
    now_ += time.count();
  }

  // How long each wait was, in milliseconds, since the last question.
  std::vector<int64_t> TakeSleeps() {
    std::lock_guard lock(mutex_);
    return std::exchange(sleeps_, {});
  }

 private:
  std::mutex mutex_;  // guards both
  uint64_t now_;
  std::vector<int64_t> sleeps_;
};

}  // namespace kivo::fs
