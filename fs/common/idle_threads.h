// Where the threads of a pool wait for work. The one that came last is woken first: it still has
// its stack and its allocator's memory in a processor's cache, which a condition variable's turns
// lose.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "fs/common/futex.h"

namespace kivo::fs {

// The pool's mutex guards it.
class IdleThreads {
 public:
  bool empty() const { return !last_; }

  // Gives the lock up until it is woken.
  void Wait(std::unique_lock<std::mutex>& lock) {
    Sleeper me{last_};
    last_ = &me;
    lock.unlock();
    while (!me.woken.load(std::memory_order_acquire)) Futex(&me.woken, FUTEX_WAIT, 0);
    lock.lock();
    --numComing_;
  }

  // Gives the lock up first, so that the thread finds it free.
  void WakeOne(std::unique_lock<std::mutex> lock) {
    if (!last_) return;
    std::atomic<uint32_t>* const woken = &last_->woken;
    last_ = last_->before;
    ++numComing_;
    lock.unlock();
    woken->store(1, std::memory_order_release);
    Futex(woken, FUTEX_WAKE, 1);
  }

  // For a pool whose threads call it again when they leave work behind. So a thread that brings
  // many small jobs does not pay a system call for each.
  void WakeOneUnlessComing(std::unique_lock<std::mutex> lock) {
    if (numComing_ == 0) WakeOne(std::move(lock));
  }

 private:
  struct Sleeper {
    Sleeper* before;
    std::atomic<uint32_t> woken = 0;
  };
  Sleeper* last_ = nullptr;
  int numComing_ = 0;  // woken, and not yet back
};

}  // namespace kivo::fs
