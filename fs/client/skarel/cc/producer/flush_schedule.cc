#include "fs/client/skarel/cc/producer/flush_schedule.h"

#include <algorithm>

#include "fs/client/skarel/cc/producer/send_buffer.h"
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
  for (const SendBufferRef& buffer : buffers) marks.push_back(buffer->BeginFlush());
  for (size_t i = 0; i < buffers.size(); ++i) buffers[i]->WaitForFlush(marks[i]);
}

void FlushSchedule::WakeSenders() {
  for (const SendBufferRef& buffer : Busy()) buffer->WakeSenders();
}

void FlushSchedule::ForceFlush() {
  while (NeedsForceFlush()) {
    SendBufferRef largest;
    {
      std::lock_guard lock(mutex_);
      const auto found = std::ranges::max_element(busy_, {}, &SkarelSendBuffer::forceableSize);
      if (found == busy_.end() || (*found)->forceableSize() == 0) return;
      largest = *found;
    }
    largest->FlushNonBlocking();
  }
}

}  // namespace kivo::fs
