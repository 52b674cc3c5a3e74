// A lock for what every request reads and few change. Readers on different processors share
// nothing, so they don't slow one another down; a writer has to stop all of them.
//
// Take it with std::shared_lock or std::unique_lock, and give it back on the same thread.
#pragma once

#include <array>
#include <mutex>

#include "fs/common/trace/trace.h"

namespace kivo::fs {

class ReadMostlyMutex {
 public:
  void lock() {
    for (Stripe& stripe : stripes_) stripe.mutex.lock();
  }
  // The first goes last: other writers wait there, and would else fall asleep again at each one.
  void unlock() {
    for (size_t i = stripes_.size(); i-- > 0;) stripes_[i].mutex.unlock();
  }

  void lock_shared() { Mine().mutex.lock(); }
  void unlock_shared() { Mine().mutex.unlock(); }

  // Makes the writer a reader without letting go: no other writer gets the lock in between.
  void downgrade() {
    for (Stripe& stripe : stripes_) {
      if (&stripe != &Mine()) stripe.mutex.unlock();
    }
  }

 private:
  struct alignas(64) Stripe {
    std::mutex mutex;
  };

  // Threads that start together have numbers in a row, so they take different ones.
  Stripe& Mine() { return stripes_[GetMyThreadId() % stripes_.size()]; }

  std::array<Stripe, 16> stripes_;
};

}  // namespace kivo::fs
