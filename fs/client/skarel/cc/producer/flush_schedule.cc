/*
 * Sends from buffers that are not full, out of the set that SetBusy maintains. The timer thread,
 * Flush and ForceFlush pick buffers under mutex_ but flush them without it. SetBusy is called with
 * a buffer's mutex held and then takes mutex_, so the opposite order could deadlock.
 */
#include "fs/client/skarel/cc/producer/flush_schedule.h"

#include <algorithm>

#include "fs/client/skarel/cc/producer/flush_buffer.h"
#include "fs/common/thread.h"

namespace kivo::fs {

int FlushSchedule::StartTimeBasedFlusher(int64_t bufferMaxMillis) {
  // One pass marks a buffer, and the next flushes it.
  const std::chrono::milliseconds interval(std::clamp<int64_t>(bufferMaxMillis / 2, 1, INT32_MAX));
  return StartThread(
      "StreamFlusher", [this, interval] { TimeBasedFlusher(interval); }, &timeBasedFlusher_);
}

void FlushSchedule::StopTimeBasedFlusher() {
  {
    std::lock_guard lock(mutex_);
    isStopped_ = true;
  }
  changed_.notify_one();
  if (timeBasedFlusher_.joinable()) timeBasedFlusher_.join();
}

void FlushSchedule::TimeBasedFlusher(std::chrono::milliseconds interval) {
  while (true) {
    {
      std::unique_lock lock(mutex_);
      isAsleep_ = true;
      // Sleeps without a timeout while nothing is busy. The interval starts afterwards, and only a
      // stop cuts it short.
      changed_.wait(lock, [&] { return isStopped_ || !busy_.empty(); });
      isAsleep_ = false;
      if (changed_.wait_for(lock, interval, [&] { return isStopped_; })) return;
    }
    for (const SendBufferRef& buffer : Busy()) buffer->FlushIfIdle();
  }
}

std::vector<SendBufferRef> FlushSchedule::Busy() const {
  std::lock_guard lock(mutex_);
  return {busy_.begin(), busy_.end()};
}

int FlushSchedule::NumBusy() const {
  std::lock_guard lock(mutex_);
  return busy_.size();
}

void FlushSchedule::SetBusy(SendBufferRef buffer, bool isBusy) {
  std::lock_guard lock(mutex_);
  if (!isBusy) {
    busy_.erase(buffer);
    return;
  }
  busy_.insert(std::move(buffer));
  if (isAsleep_) changed_.notify_one();
}

void FlushSchedule::Flush() {
  const std::vector<SendBufferRef> buffers = Busy();
  std::vector<int64_t> marks;
  std::vector<ReadyRun> runs;
  for (const SendBufferRef& buffer : buffers) marks.push_back(buffer->BeginFlush(&runs));
  SkarelFlushBuffer::Enqueue(std::move(runs));
  // The last first, so that this thread is not woken for each.
  for (size_t i = buffers.size(); i-- > 0;) buffers[i]->WaitForFlush(marks[i]);
}

void FlushSchedule::WakeSenders() {
  for (const SendBufferRef& buffer : Busy()) buffer->WakeSenders();
}

// One look at all buffers chooses the largest eighth, so each costs the same however many there
// are.
SendBufferRef FlushSchedule::NextToForce() {
  std::lock_guard lock(mutex_);
  // Uses up what is left of the last choice, then chooses anew at most once.
  for (bool hasChosen = false;; hasChosen = true) {
    while (!toForce_.empty()) {
      SendBufferRef buffer = toForce_.back().second.lock();
      toForce_.pop_back();
      // The size may have changed since the choice, so it is asked again.
      if (buffer && buffer->forceableSize() > 0) return buffer;
    }
    if (hasChosen) return nullptr;
    for (const SendBufferRef& buffer : busy_) {
      // Runs under mutex_, so forceableSize must not take the buffer's mutex.
      if (const uint64_t size = buffer->forceableSize()) toForce_.emplace_back(size, buffer);
    }
    // Rounds up: of 20 candidates 3 stay, and of one, that one. Ascending order then lets pop_back
    // take the largest.
    const auto last = toForce_.begin() + (toForce_.size() + 7) / 8;
    std::ranges::nth_element(toForce_, last, std::greater(), &Candidate::first);
    toForce_.erase(last, toForce_.end());
    std::ranges::sort(toForce_, {}, &Candidate::first);
  }
}

// Goes on a little below the limit, so that small puts leave in groups.
void FlushSchedule::ForceFlush() {
  std::vector<ReadyRun> runs;
  // A pool of 1'024'000 bytes goes on until it is more than 1000 below the limit.
  while (NeedsForceFlush(pool_.MaxPoolSz() / 1024)) {
    const SendBufferRef buffer = NextToForce();
    if (!buffer) break;
    buffer->FlushNonBlocking(&runs);
  }
  SkarelFlushBuffer::Enqueue(std::move(runs));
}

}  // namespace kivo::fs
