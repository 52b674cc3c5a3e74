/*
 * Keeps the root containers of volumes and sees to it that one caller at a time asks for each name
 * and mirror. Lookup either gives a known container or leaves an entry with cid 0, which makes its
 * caller the one to ask; others then wait on lookedUp_ until LookedUp fills or erases that entry.
 * The methods that add and remove names leave such entries alone, and mutex_ guards all of it.
 */
#include "fs/client/fileclient/cc/location/volume_names.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/stop_wait.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

bool VolumeNames::IsExpired(const Entry& entry, uint64_t linkMillis) const {
  const uint64_t lifetime = lifetimeSecs_;
  // A lifetime of 0 keeps every entry, whatever its age or link.
  if (lifetime == 0) return false;
  if (linkMillis != 0) return linkMillis != entry.addedTimeMSecs;
  return entry.addedTimeMSecs + lifetime * 1000 < NowMillis();
}

// Called with mutex_ held. A name can have several entries, one for each value of mirrorOf.
VolumeNames::Entries::iterator VolumeNames::Find(const std::string& name,
                                                 const MirrorOf& mirrorOf) {
  for (auto [at, end] = entries_.equal_range(name); at != end; ++at) {
    if (at->second.mirrorOf == mirrorOf) return at;
  }
  return entries_.end();
}

Task<int> VolumeNames::Lookup(Op& op, const std::string& name, const MirrorOf& mirrorOf,
                              uint64_t linkMillis, uint32_t* cid) {
  std::unique_lock lock(mutex_);
  while (true) {
    const auto known = Find(name, mirrorOf);
    if (known == entries_.end()) {
      // The new entry has cid 0, which tells others to wait for this caller.
      entries_.emplace(name, Entry{.mirrorOf = mirrorOf});
      co_return 0;
    }
    Entry& entry = known->second;
    if (entry.cid == 0) {
      // The search starts over after a wait, because the entry may have been erased and lookedUp_
      // also wakes those who wait for other names. A stopped waiter has nothing to undo, as the
      // entry belongs to somebody else.
      if (int err = co_await WaitUnlessStopped(op, lookedUp_, lock)) co_return err;
    } else if (IsExpired(entry, linkMillis)) {
      KTRACE(Cidcache, Debug, "volcache entry for Volume %s srcCluster %s has expired, refreshing",
             name.c_str(), mirrorOf ? mirrorOf->c_str() : "null");
      // Makes this caller the one to ask, while later ones wait and do not get the old number.
      entry.cid = 0;
      co_return 0;
    } else {
      *cid = entry.cid;
      co_return 0;
    }
  }
}

void VolumeNames::LookedUp(const std::string& name, const MirrorOf& mirrorOf, uint64_t linkMillis,
                           uint32_t cid) {
  std::lock_guard lock(mutex_);
  const auto entry = Find(name, mirrorOf);  // nobody removes it meanwhile
  if (cid == 0) {
    // A waiter that wakes now finds no entry, makes a new one and asks for itself, so an error is
    // not passed on.
    entries_.erase(entry);
  } else {
    entry->second.cid = cid;
    entry->second.addedTimeMSecs = linkMillis != 0 ? linkMillis : NowMillis();
  }
  lookedUp_.NotifyAll();
}

// What is being looked up stays: the thread that does so brings the answer, and ends it.

void VolumeNames::Add(const std::string& name, uint32_t cid) {
  if (cid == 0) return;
  std::lock_guard lock(mutex_);
  const auto known = entries_.find(name);
  if (known == entries_.end()) {
    entries_.emplace(name, Entry{.cid = cid, .addedTimeMSecs = NowMillis()});
  } else if (known->second.cid != 0) {
    // The time stays as it was, so the new number expires when the old one would have.
    known->second.cid = cid;
  }
}

void VolumeNames::Remove(const std::string& name) {
  std::lock_guard lock(mutex_);
  std::erase_if(entries_,
                [&](const auto& entry) { return entry.first == name && entry.second.cid != 0; });
}

void VolumeNames::RemoveCid(uint32_t cid) {
  // 0 would match the entries being looked up and take them away from the threads that are to end
  // them.
  if (cid == 0) return;
  std::lock_guard lock(mutex_);
  std::erase_if(entries_, [cid](const auto& entry) { return entry.second.cid == cid; });
}

void VolumeNames::MarkStale(const std::string& name, uint32_t cid) {
  std::lock_guard lock(mutex_);
  for (auto [at, end] = entries_.equal_range(name); at != end; ++at) {
    // No link time given to IsExpired equals 0, and by age 0 is long past, so with a lifetime set
    // the next Lookup asks again.
    if (at->second.cid == cid) at->second.addedTimeMSecs = 0;
  }
}

}  // namespace kivo::fs
