// Pages of 128 KiB at the end of the shared memory, which the object store lends to its host.
#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

#include "fs/client/fileclient/cc/base/shmem.h"
#include "fs/common/callback.h"

namespace kivo::fs {

// Pages are known by their addresses. Any thread may use it.
class LargePagePool {
 public:
  static constexpr uint64_t kPageSize = 128 << 10;

  // Takes so many pages of 8 KiB, behind the segment's own. Only the first call counts.
  void Init(int64_t numSmallPages, const Shmem& segment = shmem);

  // Gives as many of the pages as there are, the last one freed first; ENOMEM when there is none.
  // Calls back before it returns.
  void BulkAlloc(int numPages, uint64_t* pages, int* numGiven, CallbackFunc cb, void* cbArg);
  // What is not a page that was lent out is logged and skipped.
  void BulkFree(int numPages, const uint64_t* pages);

  bool IsLent(uint64_t page);
  void GetInfo(uint64_t* base, uint64_t* size);

 private:
  bool IsLentLocked(uint64_t page) const;

  std::mutex poolLock_;  // guards what follows
  uint64_t poolBase_ = 0;
  std::vector<uint32_t> avail_;  // by their numbers
  std::vector<bool> isLent_;
};

// The process's own. Never destroyed.
extern LargePagePool& largePagePool;

}  // namespace kivo::fs
