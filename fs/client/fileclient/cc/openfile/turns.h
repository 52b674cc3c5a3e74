// A lock that operations may hold while they wait, and get in the order in which they queued up.
#pragma once

#include <mutex>

#include "fs/queues/intrusive_list.h"
#include "fs/queues/task.h"

namespace kivo::fs {

class Turns {
 public:
  // A place in the queue, and then the turn, as long as it lives.
  class Place : public ListNode<Turns> {
   public:
    explicit Place(Turns& turns) : turns_(turns) {
      std::lock_guard lock(turns_.mutex_);
      wasFirst_ = turns_.places_.empty();
      turns_.places_.push_back(this);
    }
    ~Place() {
      std::lock_guard lock(turns_.mutex_);
      Unlink();
      if (Place* first = turns_.places_.front()) first->reached_.NotifyAll();
    }

    Task<int> Wait(Driver& op) { return wasFirst_ ? Task<int>::Ready(0) : WaitForOthers(op); }

   private:
    Task<int> WaitForOthers(Driver& op) {
      std::unique_lock lock(turns_.mutex_);
      while (turns_.places_.front() != this) (void)co_await reached_.Wait(op, lock);
      co_return 0;
    }

    Turns& turns_;
    bool wasFirst_;
    Condition reached_;
  };

 private:
  std::mutex mutex_;  // guards the places
  List<Place, Turns> places_;
};

}  // namespace kivo::fs
