// What is known of each container: the table behind CidCache.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/location/server_table.h"
#include "fs/common/read_mostly_mutex.h"

namespace kivo::fs {

// Where one container is. Its servers are looked at under the table's lock only.
struct CidCacheEntry {
  static constexpr int MaxReplicas = 7;

  struct Replica {
    FServer* server;
    uint32_t lastEnodev = 0;  // when it last said that it does not hold the container, in seconds

    bool Avoided(uint32_t now) const;  // since then, for a while
  };

  uint32_t cid = 0;
  bool valid = false;                 // else some thread is looking the container up
  bool noDelete = false;              // never too old, never dropped
  bool isSnap = false;                // belongs to a snapshot,
  bool isMirror = false;              // or to a mirror
  bool receivedEnodev = false;        // a server that is or was listed said it does not hold it
  bool isOutdated = false;            // the DIVA is asked again before the next use
  std::vector<Replica> servers = {};  // in the order in which to try them
  FServer* master = nullptr;          // null when not known
  uint64_t volId = 0;
  uint32_t addedTime = 0;       // in seconds
  uint32_t failoverTime = 0;    // when the master took over, in seconds; 0: long ago. For a while
                                // only it is sure to be up to date
  std::string srcCluster = {};  // that the mirror is a mirror of; or empty

  bool Expired(uint32_t lifetimeSecs) const;
  bool StaysOnMaster(uint32_t now) const;
  int CountUsable() const;
  // The server for a request, null when none is usable.
  FServer* GetServerIndex(bool isUpdate) const;
  // Whether another look at the DIVA promises more than what is left.
  bool ShouldRemoveEntry(bool isUpdate, const FServer* removed) const;
};

// An entry that nobody changes as long as this lives, on one thread. Or none.
class LockedEntry {
 public:
  LockedEntry() = default;
  LockedEntry(std::shared_lock<ReadMostlyMutex> lock, const CidCacheEntry* entry)
      : lock_(std::move(lock)), entry_(entry) {}

  explicit operator bool() const { return entry_; }
  const CidCacheEntry* operator->() const { return entry_; }
  void Release() { *this = {}; }

 private:
  std::shared_lock<ReadMostlyMutex> lock_;
  const CidCacheEntry* entry_ = nullptr;
};

class ContainerTable {
 public:
  static constexpr size_t NumCacheEntries = 4096;  // the least recently used are dropped

  // For how long what it was told counts: see CidCache::lifetimeSecs_.
  explicit ContainerTable(const std::atomic<uint32_t>& lifetimeSecs)
      : lifetimeSecs_(lifetimeSecs) {}

  // What is known of the container. None when nothing is, or no longer.
  LockedEntry Lookup(uint32_t cid);
  // Whether the container belongs to a snapshot or a mirror. Known also while it is looked up
  // again.
  bool IsSnapOrMirror(uint32_t cid);

  // The same, but waits while somebody else looks the container up. None makes it the caller's
  // turn to do so, and to end it with Fill or Abandon. An update needs to know the master. Fails
  // only when the operation is stopped.
  Task<int> AllocateEntry(Op& op, uint32_t cid, bool isUpdate, LockedEntry* known);
  // What `isTurn` brings is older than what others learnt meanwhile.
  LockedEntry Fill(CidCacheEntry fresh, bool isTurn);
  void Abandon(uint32_t cid);
  // The DIVA has just named no server for the container, or no master: whether to ask again. All
  // who wait for it share one minute, or requests that follow each other would take one each.
  bool MayStillCome(uint32_t cid);

  // Runs change(CidCacheEntry&) on what is known of the container, and forgets that when it returns
  // false. Returns whether anything was known.
  template <class Function>
  bool Change(uint32_t cid, Function change) {
    std::lock_guard lock(mutex_);
    CidCacheEntry* entry = Find(cid);
    if (!entry || !entry->valid || entry->Expired(lifetimeSecs_)) return false;
    if (!change(*entry)) Remove(cid);
    return true;
  }

 private:
  struct Place {
    CidCacheEntry entry;
    std::atomic<uint64_t> lastUsed = 0;  // the value of `numCreated_` then
  };

  struct Vacancy {
    uint32_t since, lastSeen;  // in seconds
  };

  CidCacheEntry* Find(uint32_t cid);
  CidCacheEntry* Create(uint32_t cid);
  void Remove(uint32_t cid);
  void RemoveLeastRecentlyUsed();

  const std::atomic<uint32_t>& lifetimeSecs_;
  ReadMostlyMutex mutex_;  // guards all that follows
  Condition lookedUp_;
  std::unordered_map<uint32_t, Place> places_;
  uint64_t numCreated_ = 0;
  std::unordered_map<uint32_t, Vacancy> vacancies_;      // until there is a master
  std::vector<std::pair<uint64_t, uint32_t>> nextToGo_;  // last use and cid, the oldest last
};

}  // namespace kivo::fs
