// A clock for tests: waiting takes no time, and the time it would have taken passes at once.
#pragma once

#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/base/backoff.h"

namespace kivo::fs {

// The clock of the process as long as it lives.
class FakeClock final : public Clock {
 public:
  explicit FakeClock(uint64_t nowMillis = 1'800'000'000'000) : now_(nowMillis) {
    SetClientClock(this);
  }
  ~FakeClock() override { SetClientClock(nullptr); }

  // Without a lock, which would hide races between the threads that ask.
  uint64_t NowMillis() override { return now_.load(std::memory_order_relaxed); }
  void Sleep(std::chrono::milliseconds time, const std::atomic<bool>* stop) override {
    if (stop && *stop) return;
    Advance(time);
    std::lock_guard lock(mutex_);
    sleeps_.push_back(time.count());
  }
  bool IsInstant() const override { return true; }

  void Advance(std::chrono::milliseconds time) {
    now_.fetch_add(time.count(), std::memory_order_relaxed);
  }

  // How long each wait was, in milliseconds, since the last question.
  std::vector<int64_t> TakeSleeps() {
    std::lock_guard lock(mutex_);
    return std::exchange(sleeps_, {});
  }

 private:
  std::atomic<uint64_t> now_;
  std::mutex mutex_;  // guards the sleeps
  std::vector<int64_t> sleeps_;
};

}  // namespace kivo::fs
