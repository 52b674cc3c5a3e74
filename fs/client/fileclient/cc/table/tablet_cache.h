// The tablets of one table that the client has met. Their ranges never overlap.
//
// The caches of the process share one limit. A hit only sets a flag on its tablet; eviction passes
// over those that have it once, so it takes one that has not been used for long.
#pragma once

#include <atomic>
#include <list>
#include <map>

#include "fs/client/fileclient/cc/inode/table_inode.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/common/read_mostly_mutex.h"

namespace kivo::fs {

class TabletCache {
 public:
  TabletCache() = default;
  TabletCache(const TabletCache&) = delete;
  TabletCache& operator=(const TabletCache&) = delete;
  ~TabletCache() { Clear(); }

  TabletRef Find(StringRef key) const;  // null when none holds it
  void Add(TabletRef tablet);
  void Invalidate(const TabletEntry& tablet);
  void Clear();

 private:
  struct Entry {
    TabletCache* owner;
    TabletRef tablet;
    std::atomic<bool> used = false;
  };
  struct Lru;
  using Map = std::map<StringRef, std::list<Entry>::iterator>;  // by start key

  static Lru& TheLru();
  static const KeyRange& RangeOf(std::list<Entry>::iterator entry) { return *entry->tablet; }
  Map::iterator Erase(Map::iterator at);
  static void UpdateLRU();

  // It is changed with the process's mutex and then this one held, and read with either.
  mutable ReadMostlyMutex mutex_;
  Map tabletmap_;
};

}  // namespace kivo::fs
