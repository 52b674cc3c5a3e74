// A queue between threads: whoever takes from it waits until there is something.
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

namespace kivo::fs {

template <class T>
class BlockingQueue {
 public:
  void Enqueue(T value) {
    {
      std::lock_guard lock(mutex_);
      values_.push_back(std::move(value));
    }
    filled_.notify_one();
  }

  T Dequeue() {
    std::unique_lock lock(mutex_);
    filled_.wait(lock, [this] { return !values_.empty(); });
    T first = std::move(values_.front());
    values_.pop_front();
    return first;
  }

 private:
  std::mutex mutex_;  // guards values_
  std::condition_variable filled_;
  std::deque<T> values_;
};

}  // namespace kivo::fs
