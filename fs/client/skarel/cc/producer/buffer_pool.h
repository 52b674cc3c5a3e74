// A producer's budget of bytes for the records that are not answered yet.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <utility>

namespace kivo::fs {

class BufferPool;

// Bytes of one pool, which it gives back when it ends.
class BufferPoolClaim {
 public:
  BufferPoolClaim() = default;
  BufferPoolClaim(BufferPoolClaim&& other);
  ~BufferPoolClaim();

  uint64_t GetClaimSz() const { return claimSz_; }

 private:
  friend class BufferPool;

  BufferPool* myPool_ = nullptr;
  uint64_t claimSz_ = 0;
};

// Any thread may use it. Threads that wait are served in the order in which they came.
class BufferPool {
 public:
  enum WhenFull { kRefuse, kWait, kOverdraw };

  explicit BufferPool(int64_t maxSz);

  // Fills an empty claim, with some 30% of the pool at most. ENOMEM when it is refused, EINVAL in
  // the place of waiting once the pool is closed.
  [[nodiscard]] int GetClaimForRecord(uint64_t size, BufferPoolClaim* claim, WhenFull whenFull);
  void ReleaseClaim(BufferPoolClaim* claim);
  static void TransferRecordClaimToBatch(BufferPoolClaim* record, BufferPoolClaim* batch) {
    if (record->myPool_) batch->myPool_ = std::exchange(record->myPool_, nullptr);
    batch->claimSz_ += std::exchange(record->claimSz_, 0);
  }
  void Close();

  uint64_t BytesUsed() const { return poolSz_; }
  uint64_t MaxPoolSz() const { return maxSz_; }
  // When so much lies in buffers, they must be sent: else somebody might wait for ever.
  uint64_t ForceFlushThreshSz() const { return forceFlushThreshSz_; }
  bool HasWaiters() const { return hasWaiters_; }

 private:
  struct Waiter {
    uint64_t size;
    bool isGranted = false;
    std::condition_variable cv = {};
  };

  bool TryGrant(uint64_t size);
  [[nodiscard]] int WaitForGrant(uint64_t size, bool mayWait);

  const uint64_t maxSz_;
  const uint64_t forceFlushThreshSz_;
  const uint64_t maxGrantSz_;
  std::atomic<uint64_t> poolSz_ = 0;

  std::mutex poolMutex_;  // guards what follows, and is held while bytes come back
  std::deque<Waiter*> waiters_;
  std::atomic<bool> hasWaiters_ = false;  // also read without it
  bool isClosed_ = false;
};

inline BufferPoolClaim::BufferPoolClaim(BufferPoolClaim&& other) {
  BufferPool::TransferRecordClaimToBatch(&other, this);
}

inline BufferPoolClaim::~BufferPoolClaim() {
  if (myPool_) myPool_->ReleaseClaim(this);
}

}  // namespace kivo::fs
