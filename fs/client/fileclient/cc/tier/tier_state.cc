/*
 * Holds what the tiered reads of a file share: cached token runs, containers found offline, and
 * backend attributes, with a lock for each of the three. GetStripeletToken answers from the cache
 * or hands over to Fill, which leaves an empty entry as a sign to others, fetches without the
 * lock, then stores the run or removes the entry, and wakes the waiters. Offline marks and
 * attributes are dropped all together once they are too old.
 */
#include "fs/client/fileclient/cc/tier/tier_state.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/stop_wait.h"
#include "fs/client/fileclient/cc/tier/ops.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

// The first caller makes the state and the inode keeps it. The cast holds only while nothing else
// puts another kind of TierLink there.
std::shared_ptr<TierState> TierState::Of(Inode& inode) {
  return std::static_pointer_cast<TierState>(inode.GetTierLink(
      []() -> std::shared_ptr<TierLink> { return std::make_shared<TierState>(); }));
}

// ---- Tokens

bool StripeletTokenCache::Entry::Usable(uint64_t since) const {
  // An entry without a run is still being filled. Expiry is compared in whole seconds: a run that
  // ends at 5,900 ms is used through 5,999 ms.
  return run && epoch >= since && NowSecs() <= lastModified + kLifeSecs &&
         WallMillis() / 1000 <= run->expiryTime() / 1000;
}

StripeletTokenCache::Key StripeletTokenCache::KeyOf(const Op& op, const Fid& fid,
                                                    uint64_t clusterIdx) {
  return {fid.cid, fid.cinum, fid.uniq, clusterIdx / kClustersPerRun, op.uid()};
}

Task<int> StripeletTokenCache::GetStripeletToken(Op& op, Fid fid, uint64_t clusterIdx,
                                                 uint64_t epoch,
                                                 std::shared_ptr<const ClusterRun>* run) {
  const Key key = KeyOf(op, fid, clusterIdx);
  std::lock_guard lock(tokenCacheLock_);
  const auto found = entries_.find(key);
  if (found == entries_.end() || !found->second.Usable(epoch))
    return Fill(op, fid, clusterIdx, epoch, run);
  *run = found->second.run;
  return Task<int>::Ready(0);
}

Task<int> StripeletTokenCache::Fill(Op& op, Fid fid, uint64_t clusterIdx, uint64_t epoch,
                                    std::shared_ptr<const ClusterRun>* run) {
  const Key key = KeyOf(op, fid, clusterIdx);
  std::unique_lock lock(tokenCacheLock_);
  auto found = entries_.find(key);
  while (found != entries_.end() && !found->second.run) {
    if (int err = co_await WaitUnlessStopped(op, filled_, lock)) co_return err;
    // Others may change the map during the wait, and the entry may be gone or replaced, so the old
    // iterator is of no use.
    found = entries_.find(key);
  }
  if (found != entries_.end() && found->second.Usable(epoch)) {
    *run = found->second.run;
    co_return 0;
  }
  MakeRoom(epoch);
  // As long as it has no run, MakeRoom and the other removals leave this entry alone, so it stays
  // until this call settles it.
  entries_[key] = {};
  lock.unlock();

  const uint64_t base = clusterIdx / kClustersPerRun * kClustersPerRun;
  std::shared_ptr<ClusterRun> made;
  int err = ESTALE;
  for (int fills = 0; err == ESTALE && fills < FormOf(op).fills; ++fills) {
    made = std::make_shared<ClusterRun>(base);
    err = co_await ops::getAccessToken(op, fid, made.get());
  }

  lock.lock();
  if (err == 0) {
    entries_[key] = {made, epoch, NowSecs(), ++numFills_};
    *run = std::move(made);
  } else {
    // Removed, not left empty: a waiter then finds nothing and starts a fill of its own, where an
    // empty entry would keep it waiting.
    entries_.erase(key);
  }
  filled_.NotifyAll();
  co_return err;
}

void StripeletTokenCache::MakeRoom(uint64_t epoch) {
  std::erase_if(entries_, [&](const auto& pair) {
    const Entry& entry = pair.second;
    // Were kMaxEntries 10 and numFills_ 100, runs with serial 90 or lower would go.
    return entry.run && (!entry.Usable(epoch) || entry.serial + kMaxEntries <= numFills_);
  });
}

void StripeletTokenCache::InvalidateStripeletToken(const Op& op, const Fid& fid,
                                                   uint64_t clusterIdx, const ClusterRun& run) {
  const Key key = KeyOf(op, fid, clusterIdx);
  std::lock_guard lock(tokenCacheLock_);
  const auto found = entries_.find(key);
  // Compares the run itself: one that was fetched anew in the meantime stays.
  if (found != entries_.end() && found->second.run.get() == &run) entries_.erase(found);
}

void StripeletTokenCache::CountServed(const Op& op, const Fid& fid, uint64_t clusterIdx,
                                      uint32_t bytes) {
  constexpr uint64_t kAll = kRunSize - ClusterSize;  // a file may keep its first cluster apart
  std::lock_guard lock(tokenCacheLock_);
  const auto found = entries_.find(KeyOf(op, fid, clusterIdx));
  if (found == entries_.end() || !found->second.run || found->second.served >= kAll) return;
  if ((found->second.served += bytes) < kAll) return;
  spent_.push_back(found->first);
  if (spent_.size() <= kMaxSpent) return;
  const auto oldest = entries_.find(spent_.front());
  // The key may have been filled again since it was listed; such an entry counts anew and stays.
  if (oldest != entries_.end() && oldest->second.served >= kAll) entries_.erase(oldest);
  spent_.erase(spent_.begin());
}

// ---- Containers that are offline

bool OfflineCidCache::IsContainerOfflineLocked(uint32_t cid) {
  // All marks age from the first: one added just before the limit is forgotten with the rest. The
  // caller holds mutex_.
  if (!cids_.empty() && since_ + kLifeSecs < NowSecs()) cids_.clear();
  return std::ranges::count(cids_, cid) != 0;
}

bool OfflineCidCache::IsContainerOffline(uint32_t cid) {
  std::lock_guard lock(mutex_);
  return IsContainerOfflineLocked(cid);
}

void OfflineCidCache::MarkContainerOffline(uint32_t cid) {
  KTRACE(TTokenCache, Debug, "OfflineCidCache: Container %u Marked Offline", cid);
  std::lock_guard lock(mutex_);
  if (IsContainerOfflineLocked(cid)) return;
  if (cids_.empty()) since_ = NowSecs();
  if (cids_.size() == kSize) cids_.erase(cids_.begin());
  cids_.push_back(cid);
}

// ---- The backend's attributes

std::optional<BackendAttrs::Attr> BackendAttrs::Find(const Fid& fid) {
  constexpr uint32_t kFreshSecs = 2;
  std::lock_guard lock(mutex_);
  // The age is that of the first attribute added: with since_ at 10, all are found through second
  // 12 and cleared from 13 on.
  if (since_ + kFreshSecs < NowSecs()) attrs_.clear();
  const auto found = attrs_.find(fid);
  if (found == attrs_.end()) return {};
  return found->second;
}

void BackendAttrs::Add(const Fid& fid, const Attr& attr) {
  std::lock_guard lock(mutex_);
  if (attrs_.empty()) since_ = NowSecs();
  attrs_[fid] = attr;
}

}  // namespace kivo::fs
