/*
 * Runs a step on its own thread, again and again, until told to end. Start hands the thread a
 * share of the Loop, whose mutex guards the flags by which Wake, Stop and LetGo steer Run. After
 * Stop or LetGo, Start creates no thread and returns 0.
 */
#include "fs/common/periodic_thread.h"

#include <utility>

#include "fs/common/futex.h"
#include "fs/common/thread.h"

namespace kivo::fs {

int PeriodicThread::Start(const char* name, std::chrono::milliseconds period,
                          std::function<void()> step) {
  std::lock_guard lock(loop_->mutex);
  if (loop_->isStopped) return 0;
  return StartThread(
      name, [loop = loop_, period, step = std::move(step)] { loop->Run(period, step); },
      &loop_->thread);
}

void PeriodicThread::Loop::Run(std::chrono::milliseconds period,
                               const std::function<void()>& step) {
  std::unique_lock lock(mutex);
  while (!isStopped) {
    // Cleared before the step, so that a Wake during it brings another step at once instead of
    // being lost.
    isWoken = false;
    lock.unlock();
    step();
    lock.lock();
    changed.wait_for(lock, period, [this] { return isWoken || isStopped; });
  }
}

void PeriodicThread::Wake() {
  {
    std::lock_guard lock(loop_->mutex);
    loop_->isWoken = true;
  }
  loop_->changed.notify_one();
}

void PeriodicThread::Stop() {
  std::unique_lock lock(loop_->mutex);
  loop_->isStopped = true;
  // Taken out under the lock, so that one caller alone joins. The join comes after unlocking,
  // because Run needs the mutex to end.
  std::thread thread = std::move(loop_->thread);
  lock.unlock();
  loop_->changed.notify_one();
  if (!thread.joinable()) return;
  MayWaitHere();
  thread.join();
}

void PeriodicThread::LetGo() {
  {
    std::lock_guard lock(loop_->mutex);
    loop_->isStopped = true;
    if (loop_->thread.joinable()) loop_->thread.detach();
  }
  loop_->changed.notify_one();
}

bool PeriodicThread::started() const {
  std::lock_guard lock(loop_->mutex);
  return loop_->thread.joinable();
}

}  // namespace kivo::fs
