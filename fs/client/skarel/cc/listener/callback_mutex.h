// A mutex that is held over a user's callbacks, and knows when their thread comes back for it.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "fs/client/skarel/cc/listener/deadline.h"

namespace kivo::fs {

class CallbackMutex {
 public:
  bool IsMine() const {
    return owner_.load(std::memory_order_relaxed) == std::this_thread::get_id();
  }

  void lock() { try_lock_until(Deadline::max()); }
  // False at once for the thread that has it.
  bool try_lock_until(Deadline deadline) {
    if (IsMine()) return false;
    std::unique_lock lock(mutex_);
    if (!freed_.wait_until(lock, deadline, [&] { return owner_ == std::thread::id(); }))
      return false;
    owner_ = std::this_thread::get_id();
    return true;
  }
  void unlock() {
    std::lock_guard lock(mutex_);
    owner_ = std::thread::id();
    freed_.notify_all();
  }

 private:
  std::mutex mutex_;
  std::condition_variable freed_;
  std::atomic<std::thread::id> owner_;
};

}  // namespace kivo::fs
