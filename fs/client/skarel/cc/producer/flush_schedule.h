// When a producer's buffers are sent although they are not full: because the pool runs short,
// because they have waited long enough, or because somebody asks for it.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <thread>
#include <unordered_set>
#include <vector>

#include "fs/client/skarel/cc/producer/buffer_pool.h"

namespace kivo::fs {

class SkarelSendBuffer;

// Holds every buffer that has unanswered records. Any thread may call it.
class FlushSchedule {
 public:
  explicit FlushSchedule(const BufferPool& pool) : pool_(pool) {}

  // The thread that sees to it that no record waits much longer than that.
  [[nodiscard]] int StartTimeBasedFlusher(int64_t bufferMaxMillis);
  void StopTimeBasedFlusher();

  // Returns when all that the buffers have now is answered.
  void Flush();
  void WakeSenders();
  int NumBusy() const;

  // ---- For the buffers

  // With the buffer's mutex held. Held bytes are those that force could not send now.
  void SetBusy(std::shared_ptr<SkarelSendBuffer> buffer, bool isBusy);
  void AddHeldSize(int64_t bytes) { heldSize_ += bytes; }
  // Without it: while too much waits, sends from the buffers that have most.
  void CheckAndForceFlush() {
    if (NeedsForceFlush()) ForceFlush();
  }

 private:
  bool NeedsForceFlush(uint64_t below = 0) const {
    return pool_.BytesUsed() + below >= heldSize_ + pool_.ForceFlushThreshSz();
  }
  void ForceFlush();
  std::shared_ptr<SkarelSendBuffer> NextToForce();
  void TimeBasedFlusher(std::chrono::milliseconds interval);
  std::vector<std::shared_ptr<SkarelSendBuffer>> Busy() const;

  const BufferPool& pool_;
  // The rest of what the pool has given out waits for force. So most records need not be counted.
  std::atomic<uint64_t> heldSize_ = 0;
  std::thread timeBasedFlusher_;

  mutable std::mutex mutex_;  // guards what follows
  std::condition_variable changed_;
  std::unordered_set<std::shared_ptr<SkarelSendBuffer>> busy_;
  using Candidate = std::pair<uint64_t, std::weak_ptr<SkarelSendBuffer>>;
  std::vector<Candidate> toForce_;  // ascending by the size that each had
  bool isAsleep_ = false;           // the thread, until a buffer is busy
  bool isStopped_ = false;
};

}  // namespace kivo::fs
