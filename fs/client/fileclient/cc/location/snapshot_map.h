// Of which container a snapshot's container was taken: the two lie on the same servers.
#pragma once

#include <cstdint>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

#include "fs/common/read_mostly_mutex.h"

namespace kivo::fs {

class SnapshotMap {
 public:
  static constexpr size_t snapMapSize = 131072;  // a full map takes no more

  // The numbers that clusters give to containers of snapshots.
  static bool IsSnapshot(uint32_t cid) { return cid > 256'000'048 && cid < 2'147'483'600; }

  // The first answer stays.
  void Add(uint32_t snapCid, uint32_t rwCid) {
    if (!IsSnapshot(snapCid) || Get(snapCid) != 0) return;
    std::lock_guard lock(mutex_);
    if (rwCids_.size() < snapMapSize) rwCids_.emplace(snapCid, rwCid);
  }

  // 0 when it is not known.
  uint32_t Get(uint32_t snapCid) const {
    if (!IsSnapshot(snapCid)) return 0;
    std::shared_lock lock(mutex_);
    const auto found = rwCids_.find(snapCid);
    return found == rwCids_.end() ? 0 : found->second;
  }

  void Remove(uint32_t snapCid) {
    if (!IsSnapshot(snapCid)) return;
    std::lock_guard lock(mutex_);
    rwCids_.erase(snapCid);
  }

 private:
  mutable ReadMostlyMutex mutex_;
  std::unordered_map<uint32_t, uint32_t> rwCids_;
};

}  // namespace kivo::fs
