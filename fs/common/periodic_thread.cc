#include "fs/common/periodic_thread.h"

#include "fs/common/futex.h"
#include "fs/common/thread.h"

namespace kivo::fs {

int PeriodicThread::Start(const char* name, std::chrono::milliseconds period,
                          std::function<void()> step) {
  return StartThread(name, [this, period, step = std::move(step)] { Run(period, step); }, &thread_);
}

void PeriodicThread::Run(std::chrono::milliseconds period, const std::function<void()>& step) {
  std::unique_lock lock(mutex_);
  while (!stopped_) {
    woken_ = false;
    lock.unlock();
    step();
    lock.lock();
    changed_.wait_for(lock, period, [this] { return woken_ || stopped_; });
  }
}

void PeriodicThread::Wake() {
  {
    std::lock_guard lock(mutex_);
    woken_ = true;
  }
  changed_.notify_one();
}

void PeriodicThread::Stop() {
  if (!thread_.joinable()) return;
  {
    std::lock_guard lock(mutex_);
    stopped_ = true;
  }
  changed_.notify_one();
  MayWaitHere();
  thread_.join();
}

}  // namespace kivo::fs
