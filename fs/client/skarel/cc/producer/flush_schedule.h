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

namespace kivo::fs {

class SkarelSendBuffer;

// Holds every buffer that has unanswered records. Any thread may call it.
class FlushSchedule {
 public:
  explicit FlushSchedule(uint64_t forceFlushThreshSz) : forceFlushThreshSz_(forceFlushThreshSz) {}

  // The thread that sees to it that no record waits much longer than that.
  [[nodiscard]] int StartTimeBasedFlusher(int64_t bufferMaxMillis);
  void StopTimeBasedFlusher();

  // Returns when all that the buffers have now is answered.
  void Flush();
  void WakeSenders();
  int NumBusy() const;

  // ---- For the buffers

  // With the buffer's mutex held.
  void SetBusy(std::shared_ptr<SkarelSendBuffer> buffer, bool isBusy);
  void AddForceableSize(int64_t bytes) { forceableSize_ += bytes; }
  // Without it: while too much waits, sends from the buffers that have most.
  void CheckAndForceFlush() {
    if (NeedsForceFlush()) ForceFlush();
  }

 private:
  bool NeedsForceFlush() const { return forceableSize_ >= forceFlushThreshSz_; }
  void ForceFlush();
  std::shared_ptr<SkarelSendBuffer> NextToForce();
  void TimeBasedFlusher(std::chrono::milliseconds interval);
  std::vector<std::shared_ptr<SkarelSendBuffer>> Busy() const;

  const uint64_t forceFlushThreshSz_;
  std::atomic<uint64_t> forceableSize_ = 0;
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
