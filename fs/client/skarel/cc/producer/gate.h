// Counts the threads inside something that is about to end.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <utility>

#include "fs/common/futex.h"

namespace kivo::fs {

// Entering and leaving take no lock while it is open. It may be destroyed once Drain has returned.
class Gate {
 public:
  // False if the gate was closed already.
  class Pass {
   public:
    explicit Pass(Gate& gate) : gate_(gate.Enter() ? &gate : nullptr) {}
    Pass(Pass&& other) : gate_(std::exchange(other.gate_, nullptr)) {}
    ~Pass() {
      if (gate_) gate_->Leave();
    }
    explicit operator bool() const { return gate_ != nullptr; }

   private:
    Gate* gate_;
  };

  bool closed() const { return state_ & kClosed; }
  // True for the first thread to close it, which then calls Drain.
  bool Close() { return !(state_.fetch_or(kClosed) & kClosed); }
  // Waits until all have left.
  void Drain() {
    Leave();
    std::unique_lock lock(mutex_);
    MayWaitHere();
    emptied_.wait(lock, [&] { return isEmpty_; });
  }

 private:
  static constexpr uint32_t kClosed = 1u << 31;

  bool Enter() {
    uint32_t state = state_.load(std::memory_order_relaxed);
    while (!(state & kClosed)) {
      if (state_.compare_exchange_weak(state, state + 1)) return true;
    }
    return false;
  }
  void Leave() {
    if (--state_ != kClosed) return;
    std::lock_guard lock(mutex_);
    isEmpty_ = true;
    emptied_.notify_all();
  }

  std::atomic<uint32_t> state_ = 1;  // that flag, and those inside: one of them is Drain
  std::mutex mutex_;                 // guards what follows
  std::condition_variable emptied_;
  bool isEmpty_ = false;
};

}  // namespace kivo::fs
