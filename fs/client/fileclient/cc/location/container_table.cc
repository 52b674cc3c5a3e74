/*
 * Keeps what is known of containers in one map under one lock, which readers share and writers
 * take alone. An entry that is not valid is a placeholder: AllocateEntry leaves it for the one
 * caller whose turn it is to ask, and others wait on lookedUp_ until Fill completes it or Abandon
 * removes it. Entries are handed out together with the shared lock, so they cannot change or
 * vanish while they are read. When the map is full, Create first drops a valid entry that has gone
 * unused longest, if one may go.
 */
#include "fs/client/fileclient/cc/location/container_table.h"

#include <algorithm>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/stop_wait.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr uint32_t kAvoidSecs = 60;                     // a server that did not hold the container
constexpr uint32_t kOnMasterFailoverTimeout = 30 * 60;  // until all replicas have caught up

// Turns the exclusive lock into a shared one without letting go in between, when another thread
// could change or erase the entry. The unique_lock gives up ownership first, so that it does not
// unlock as well.
LockedEntry KeepForReading(std::unique_lock<ReadMostlyMutex> lock, const CidCacheEntry* entry) {
  ReadMostlyMutex& mutex = *lock.release();
  mutex.downgrade();
  return {std::shared_lock(mutex, std::adopt_lock), entry};
}

}  // namespace

bool CidCacheEntry::Replica::Avoided(uint32_t now) const {
  // A refusal at second 100 keeps the server out up to 159, and at 160 it may be tried again. Zero
  // means that it never refused.
  return lastEnodev != 0 && now - lastEnodev < kAvoidSecs;
}

bool CidCacheEntry::Expired(uint32_t lifetimeSecs) const {
  if (noDelete) return false;
  // The sum is made in 64 bits so that a long lifetime cannot wrap around. With a lifetime of 10,
  // an entry added at 100 still counts at 110 and is too old at 111. A lifetime of 0 sets no
  // limit.
  return isOutdated || (lifetimeSecs != 0 && uint64_t{lifetimeSecs} + addedTime < NowSecs());
}

int CidCacheEntry::CountUsable() const {
  // The clock is read only if some server has refused. Whoever sets lastEnodev therefore has to
  // set receivedEnodev too, or the refusal has no effect here or in GetServerIndex.
  const uint32_t now = receivedEnodev ? NowSecs() : 0;
  return std::ranges::count_if(servers, [now](const Replica& replica) {
    return replica.server->usable() && !replica.Avoided(now);
  });
}

bool CidCacheEntry::StaysOnMaster(uint32_t now) const {
  return failoverTime != 0 && now - failoverTime < kOnMasterFailoverTimeout;
}

FServer* CidCacheEntry::GetServerIndex(bool isUpdate) const {
  const uint32_t now = receivedEnodev || failoverTime != 0 ? NowSecs() : 0;
  if (!isUpdate && !StaysOnMaster(now)) {
    for (const Replica& replica : servers) {
      if (replica.server->usable() && !replica.Avoided(now)) return replica.server;
    }
  }
  // Updates come straight here, and so do reads soon after a failover. Other reads come once no
  // listed server will do, and then even a recent refusal by the master does not count.
  return master && master->usable() ? master : nullptr;
}

bool CidCacheEntry::ShouldRemoveEntry(bool isUpdate, const FServer* removed) const {
  if (servers.empty()) return true;
  if (isUpdate && (!master || !master->usable() || master == removed)) return true;
  // Stricter than Avoided: a server that has ever refused does not count, however long ago.
  // Servers that are merely down are no reason to ask again.
  return receivedEnodev && std::ranges::none_of(servers, [](const Replica& replica) {
           return replica.lastEnodev == 0 && replica.server->usable();
         });
}

// Also returns placeholders, so callers check `valid`. A shared lock is enough, since the mark of
// last use is atomic. That mark is the count of entries created so far and not a time.
CidCacheEntry* ContainerTable::Find(uint32_t cid) {
  const auto found = places_.find(cid);
  if (found == places_.end()) return nullptr;
  Place& place = found->second;
  // Most of the time there is nothing to write, so that readers leave each other's caches alone.
  if (place.lastUsed.load(std::memory_order_relaxed) != numCreated_) {
    place.lastUsed.store(numCreated_, std::memory_order_relaxed);
  }
  return &place.entry;
}

// Needs the exclusive lock. The pointer outlives later insertions, as an unordered_map does not
// move its elements, but not the removal of this entry.
CidCacheEntry* ContainerTable::Create(uint32_t cid) {
  if (places_.size() >= NumCacheEntries) RemoveLeastRecentlyUsed();
  Place& place = places_[cid];
  place.entry.cid = cid;
  place.lastUsed = ++numCreated_;
  return &place.entry;
}

// One look at all finds the next few hundred to go. One that is used meanwhile is passed over.
void ContainerTable::RemoveLeastRecentlyUsed() {
  const auto mayGo = [](const Place& place) { return place.entry.valid && !place.entry.noDelete; };
  // The first round uses up what an earlier look left over, the second what a new look found. If
  // nothing may go even then, the map grows beyond its limit.
  for (bool hasLooked = false;; hasLooked = true) {
    while (!nextToGo_.empty()) {
      const auto [lastUsed, cid] = nextToGo_.back();
      nextToGo_.pop_back();
      const auto found = places_.find(cid);
      // A changed mark means that the entry was used, or removed and made again, since it was
      // listed.
      if (found == places_.end() || found->second.lastUsed != lastUsed || !mayGo(found->second))
        continue;
      places_.erase(found);
      return;
    }
    if (hasLooked) return;
    for (const auto& [cid, place] : places_) {
      if (mayGo(place)) nextToGo_.emplace_back(place.lastUsed, cid);
    }
    // A sixteenth, rounded up: 256 of 4096, and one of one.
    const auto last = nextToGo_.begin() + (nextToGo_.size() + 15) / 16;
    std::ranges::partial_sort(nextToGo_, last);
    nextToGo_.erase(last, nextToGo_.end());
    // Sorted with the oldest first, then turned round, as they are taken from the back.
    std::ranges::reverse(nextToGo_);
  }
}

void ContainerTable::Remove(uint32_t cid) {
  places_.erase(cid);
  // Those who wait find no entry when they wake, and the first of them takes over the turn.
  lookedUp_.NotifyAll();
}

LockedEntry ContainerTable::Lookup(uint32_t cid) {
  std::shared_lock lock(mutex_);
  const CidCacheEntry* entry = Find(cid);
  if (!entry || !entry->valid || entry->Expired(lifetimeSecs_)) return {};
  return {std::move(lock), entry};
}

bool ContainerTable::IsSnapOrMirror(uint32_t cid) {
  std::shared_lock lock(mutex_);
  const CidCacheEntry* entry = Find(cid);
  return entry && (entry->isSnap || entry->isMirror);
}

Task<int> ContainerTable::AllocateEntry(Op& op, uint32_t cid, bool isUpdate, LockedEntry* known) {
  *known = Lookup(cid);
  if (*known && ((*known)->master || !isUpdate)) co_return 0;
  // The exclusive lock below would wait forever for a shared one that this thread still holds.
  known->Release();
  std::unique_lock lock(mutex_);
  CidCacheEntry* entry = Find(cid);
  // Looked up afresh after each wait, for the entry may have been removed meanwhile.
  for (; entry && !entry->valid; entry = Find(cid)) {
    if (int err = co_await WaitUnlessStopped(op, lookedUp_, lock)) co_return err;
  }
  if (!entry) {
    Create(cid);
  } else if (!entry->Expired(lifetimeSecs_) && (entry->master || !isUpdate)) {
    *known = KeepForReading(std::move(lock), entry);
  } else {
    // An update gets here as well when the entry is recent but names no master. Resetting clears
    // `valid`, which makes others wait for this caller; what is carried over lets IsSnapOrMirror
    // answer meanwhile and Fill complete the new entry.
    KTRACE(Cidcache, Debug, "cidcache entry for cid %u has expired, refreshing", cid);
    *entry = {.cid = cid,
              .isSnap = entry->isSnap,
              .isMirror = entry->isMirror,
              .failoverTime = entry->failoverTime,
              .srcCluster = std::move(entry->srcCluster)};
  }
  co_return 0;
}

LockedEntry ContainerTable::Fill(CidCacheEntry fresh, bool isTurn) {
  std::unique_lock lock(mutex_);
  CidCacheEntry* entry = Find(fresh.cid);
  if (!entry) entry = Create(fresh.cid);
  // Somebody else brought a master while this answer was on its way, so theirs stays. Without a
  // master theirs is replaced, and so is any entry when it was not a turn.
  if (isTurn && entry->valid && entry->master) return KeepForReading(std::move(lock), entry);
  // What was learnt of the container before still counts.
  fresh.noDelete |= entry->noDelete;
  if (fresh.failoverTime == 0) fresh.failoverTime = entry->failoverTime;
  fresh.receivedEnodev |= entry->receivedEnodev;
  if (!fresh.master) fresh.master = entry->master;
  if (fresh.srcCluster.empty()) fresh.srcCluster = std::move(entry->srcCluster);
  for (const CidCacheEntry::Replica& before : entry->servers) {
    const auto at =
        std::ranges::find(fresh.servers, before.server, &CidCacheEntry::Replica::server);
    if (at != fresh.servers.end()) at->lastEnodev = before.lastEnodev;
  }
  *entry = std::move(fresh);
  entry->valid = true;
  // With a master found, the next vacancy gets a full minute again. Without one the old minute
  // runs on.
  if (entry->master) vacancies_.erase(entry->cid);
  lookedUp_.NotifyAll();
  return KeepForReading(std::move(lock), entry);
}

void ContainerTable::Abandon(uint32_t cid) {
  std::lock_guard lock(mutex_);
  const CidCacheEntry* entry = Find(cid);
  if (entry && !entry->valid) Remove(cid);
}

bool ContainerTable::MayStillCome(uint32_t cid) {
  constexpr uint32_t kSeconds = 60;
  const uint32_t now = NowSecs();
  std::lock_guard lock(mutex_);
  std::erase_if(vacancies_,
                [now](const auto& known) { return now - known.second.lastSeen > kSeconds; });
  // An existing vacancy keeps its start. First asked at 1000, the answer is yes at 1030 and no at
  // 1060, and stays no while questions keep coming, since each renews lastSeen. After more than a
  // minute of silence the count starts anew.
  Vacancy& vacancy = vacancies_.try_emplace(cid, Vacancy{now, now}).first->second;
  vacancy.lastSeen = now;
  return now - vacancy.since < kSeconds;
}

}  // namespace kivo::fs
