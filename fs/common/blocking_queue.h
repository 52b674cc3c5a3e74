// A queue between threads: whoever takes from it waits until there is something.
#pragma once

#include <deque>
#include <mutex>
#include <utility>

#include "fs/common/idle_threads.h"

namespace kivo::fs {

template <class T>
class BlockingQueue {
 public:
  void Enqueue(T value) {
    std::unique_lock lock(mutex_);
    values_.push_back(std::move(value));
    takers_.WakeOne(std::move(lock));
  }

  // Only if a thread waits for it.
  bool HandOver(T value) {
    std::unique_lock lock(mutex_);
    if (takers_.empty()) return false;
    values_.push_back(std::move(value));
    takers_.WakeOne(std::move(lock));
    return true;
  }

  T Dequeue() {
    std::unique_lock lock(mutex_);
    while (values_.empty()) takers_.Wait(lock);
    T first = std::move(values_.front());
    values_.pop_front();
    return first;
  }

 private:
  std::mutex mutex_;  // guards what follows
  IdleThreads takers_;
  std::deque<T> values_;
};

}  // namespace kivo::fs
