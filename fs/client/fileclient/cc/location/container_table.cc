#include "fs/client/fileclient/cc/location/container_table.h"

#include <algorithm>

#include "fs/client/fileclient/cc/core/backoff.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/trace.h"

namespace kivo::fs {
namespace {

constexpr uint32_t kAvoidSecs = 60;                     // a server that did not hold the container
constexpr uint32_t kOnMasterFailoverTimeout = 30 * 60;  // until all replicas have caught up

}  // namespace

bool CidCacheEntry::Replica::Avoided(uint32_t now) const {
  return lastEnodev != 0 && now - lastEnodev < kAvoidSecs;
}

bool CidCacheEntry::Expired() const {
  const uint32_t lifetime = GetExpireCidCacheInSecs();
  return lifetime != 0 && !noDelete && lifetime + addedTime < NowSecs();
}

int CidCacheEntry::CountUsable() const {
  const uint32_t now = receivedEnodev ? NowSecs() : 0;
  return std::ranges::count_if(servers, [now](const Replica& replica) {
    return replica.server->usable() && !replica.Avoided(now);
  });
}

FServer* CidCacheEntry::GetServerIndex(bool isUpdate) {
  const uint32_t now = receivedEnodev || onMasterFailover ? NowSecs() : 0;
  if (onMasterFailover) {
    const auto at = std::ranges::find(servers, master, &Replica::server);
    onMasterFailover =
        now - addedTime < kOnMasterFailoverTimeout && !(at != servers.end() && at->Avoided(now));
  }
  if (!isUpdate && !onMasterFailover) {
    for (const Replica& replica : servers) {
      if (replica.server->usable() && !replica.Avoided(now)) return replica.server;
    }
  }
  return master && master->usable() ? master : nullptr;
}

bool CidCacheEntry::ShouldRemoveEntry(bool isUpdate, const FServer* removed) const {
  if (servers.empty()) return true;
  if (isUpdate && (!master || !master->usable() || master == removed)) return true;
  return receivedEnodev && std::ranges::none_of(servers, [](const Replica& replica) {
           return replica.lastEnodev == 0 && replica.server->usable();
         });
}

CidCacheEntry* ContainerTable::Find(uint32_t cid) {
  const auto found = byCid_.find(cid);
  if (found == byCid_.end()) return nullptr;
  entries_.splice(entries_.end(), entries_, found->second);
  return &entries_.back();
}

CidCacheEntry* ContainerTable::Create(uint32_t cid) {
  if (entries_.size() >= NumCacheEntries) {
    const auto unused = std::ranges::find_if(
        entries_, [](const CidCacheEntry& entry) { return entry.valid && !entry.noDelete; });
    if (unused != entries_.end()) {
      byCid_.erase(unused->cid);
      entries_.erase(unused);
    }
  }
  byCid_[cid] = entries_.insert(entries_.end(), {.cid = cid});
  return &entries_.back();
}

LockedEntry ContainerTable::Lookup(uint32_t cid) {
  std::unique_lock lock(mutex_);
  CidCacheEntry* entry = Find(cid);
  if (!entry || !entry->valid || entry->Expired()) return {};
  return {std::move(lock), entry};
}

LockedEntry ContainerTable::AllocateEntry(uint32_t cid, bool isUpdate) {
  std::unique_lock lock(mutex_);
  while (CidCacheEntry* entry = Find(cid)) {
    if (!entry->valid) {
      lookedUp_.wait(lock);
      continue;
    }
    if (!entry->Expired() && !(isUpdate && !entry->master)) return {std::move(lock), entry};
    KTRACE(Cidcache, Debug, "cidcache entry for cid %u has expired, refreshing", cid);
    *entry = {.cid = cid};
    return {};
  }
  Create(cid);
  return {};
}

LockedEntry ContainerTable::Fill(CidCacheEntry fresh) {
  std::unique_lock lock(mutex_);
  CidCacheEntry* entry = Find(fresh.cid);
  if (!entry) entry = Create(fresh.cid);
  // What was learnt of the container before still counts.
  fresh.noDelete |= entry->noDelete;
  fresh.onMasterFailover |= entry->onMasterFailover;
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
  lookedUp_.notify_all();
  return {std::move(lock), entry};
}

void ContainerTable::Abandon(uint32_t cid) {
  std::unique_lock lock(mutex_);
  CidCacheEntry* entry = Find(cid);
  if (entry && !entry->valid) Remove({std::move(lock), entry});
}

void ContainerTable::Remove(LockedEntry entry) {
  const auto found = byCid_.find(entry->cid);
  entries_.erase(found->second);
  byCid_.erase(found);
  lookedUp_.notify_all();
}

}  // namespace kivo::fs
