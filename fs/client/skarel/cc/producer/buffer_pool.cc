/*
 * Hands out a budget of bytes through one atomic counter, so a claim that fits takes no lock while
 * nobody waits. Otherwise WaitForGrant queues the caller under the mutex, and ReleaseClaim serves
 * the queue from its front. Closing ends the waits with EINVAL, but claims that fit without
 * waiting still succeed.
 */
#include "fs/client/skarel/cc/producer/buffer_pool.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/futex.h"

namespace kivo::fs {

// A pool of 100'000 bytes forces flushes from 70'000 on and grants at most 29'000 at once.
BufferPool::BufferPool(int64_t maxSz)
    : maxSz_(std::max<int64_t>(maxSz, 10'240)),
      forceFlushThreshSz_(maxSz_ * 0.7),
      maxGrantSz_(maxSz_ - 1000 - forceFlushThreshSz_) {}

bool BufferPool::TryGrant(uint64_t size) {
  uint64_t used = poolSz_.load(std::memory_order_relaxed);
  while (used + size <= maxSz_) {
    if (poolSz_.compare_exchange_weak(used, used + size)) return true;
  }
  return false;
}

int BufferPool::GetClaimForRecord(uint64_t size, BufferPoolClaim* claim, WhenFull whenFull) {
  // Without this cap a record bigger than the pool would wait for ever, as TryGrant could not
  // succeed even when nothing is used.
  size = std::min(size, maxGrantSz_);
  if (whenFull == kOverdraw) {
    poolSz_ += size;
  } else if (hasWaiters_ || !TryGrant(size)) {
    if (int err = WaitForGrant(size, whenFull == kWait)) return err;
  }
  claim->myPool_ = this;
  claim->claimSz_ = size;
  return 0;
}

int BufferPool::WaitForGrant(uint64_t size, bool mayWait) {
  std::unique_lock lock(poolMutex_);
  if (isClosed_) return EINVAL;
  // Bytes may have come back since the first try. As they come back under this mutex, a second try
  // here cannot miss a release that found no waiter.
  if (waiters_.empty() && TryGrant(size)) return 0;
  if (!mayWait) return ENOMEM;
  Waiter waiter{size};
  waiters_.push_back(&waiter);
  hasWaiters_ = true;
  MayWaitHere();
  waiter.cv.wait(lock, [&] { return waiter.isGranted || isClosed_; });
  return waiter.isGranted ? 0 : EINVAL;
}

void BufferPool::ReleaseClaim(BufferPoolClaim* claim) {
  claim->myPool_ = nullptr;
  std::lock_guard lock(poolMutex_);
  poolSz_ -= std::exchange(claim->claimSz_, 0);
  // Stops at the first waiter that does not fit, even if a later one would.
  while (!waiters_.empty() && TryGrant(waiters_.front()->size)) {
    waiters_.front()->isGranted = true;
    waiters_.front()->cv.notify_one();
    waiters_.pop_front();
  }
  hasWaiters_ = !waiters_.empty();
}

void BufferPool::Close() {
  std::lock_guard lock(poolMutex_);
  isClosed_ = true;
  for (Waiter* waiter : waiters_) waiter->cv.notify_one();
  waiters_.clear();
  hasWaiters_ = false;
}

}  // namespace kivo::fs
