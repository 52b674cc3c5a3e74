/*
 * Hands out fixed-size pages by number: page n lies at the base plus n times 128 KiB. `avail_` is
 * a stack of the free numbers and `isLent_` marks the others; both change together under the lock.
 * Until Init has found a segment there are no pages, and BulkAlloc gives ENOMEM.
 */
#include "fs/client/fileclient/cc/base/large_page_pool.h"

#include <cerrno>
#include <numeric>

#include "fs/common/trace/trace.h"

namespace kivo::fs {

LargePagePool& largePagePool = *new LargePagePool;

void LargePagePool::Init(int64_t numSmallPages, const Shmem& segment) {
  std::lock_guard lock(poolLock_);
  if (poolBase_ != 0 || !segment.GetShmBase() || numSmallPages <= 0) return;
  poolBase_ = reinterpret_cast<uintptr_t>(segment.GetLargePagePoolBase());
  // Sixteen small pages make a large one, and a remainder is left out: 100 give 6.
  avail_.resize(numSmallPages * Shmem::kPageSize / kPageSize);
  std::iota(avail_.begin(), avail_.end(), 0);
  isLent_.resize(avail_.size());
}

void LargePagePool::BulkAlloc(int numPages, uint64_t* pages, int* numGiven, CallbackFunc cb,
                              void* cbArg) {
  std::unique_lock lock(poolLock_);
  const int err = avail_.empty() ? ENOMEM : 0;
  int given = 0;
  for (; given < numPages && !avail_.empty(); avail_.pop_back()) {
    isLent_[avail_.back()] = true;
    pages[given++] = poolBase_ + avail_.back() * kPageSize;
  }
  // The callback may use the pool itself, which would deadlock with the lock held.
  lock.unlock();
  if (err == 0) *numGiven = given;
  cb(cbArg, err);
}

void LargePagePool::BulkFree(int numPages, const uint64_t* pages) {
  std::lock_guard lock(poolLock_);
  for (int i = 0; i < numPages; ++i) {
    // A page named twice is skipped the second time, so no number gets into `avail_` twice.
    if (!IsLentLocked(pages[i])) {
      KTRACE(Client, Err, "BulkFree: %#lx is not a large page in use", pages[i]);
      continue;
    }
    const uint64_t number = (pages[i] - poolBase_) / kPageSize;
    isLent_[number] = false;
    avail_.push_back(number);
  }
}

bool LargePagePool::IsLentLocked(uint64_t page) const {
  // An address below the base wraps round to a huge number and fails the test of the size.
  const uint64_t offset = page - poolBase_;
  const uint64_t number = offset / kPageSize;
  return offset % kPageSize == 0 && number < isLent_.size() && isLent_[number];
}

bool LargePagePool::IsLent(uint64_t page) {
  std::lock_guard lock(poolLock_);
  return IsLentLocked(page);
}

void LargePagePool::GetInfo(uint64_t* base, uint64_t* size) {
  std::lock_guard lock(poolLock_);
  *base = poolBase_;
  *size = isLent_.size() * kPageSize;
}

}  // namespace kivo::fs
