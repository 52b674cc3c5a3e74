// What the client remembers of paths, files and volumes so as not to ask for it again.
//
// Each cache keeps what was used lately: an entry that is not asked for during `idle` is forgotten,
// and so is one that has not been used for long when there are too many. One that is asked for all
// the time counts for twice `idle`, since others may change what it tells. Any thread may use them.
#pragma once

#include <atomic>
#include <cstdint>
#include <iterator>
#include <mutex>
#include <shared_mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/names/indexed_list.h"
#include "fs/client/fileclient/cc/names/lookupcache.h"
#include "fs/common/read_mostly_mutex.h"

namespace kivo::fs {

template <class Key, class View, class Value>
class LruTtlCache {
 public:
  LruTtlCache(size_t limit, uint64_t idleSecs) : limit_(limit), idleMillis_(idleSecs * 1000) {}

 protected:
  // Shows the value to `take`. False when there is none, or when `take` finds it of no more use.
  // Threads that use entries write nothing that they share, but once a millisecond.
  template <class Take>
  bool Use(const View& key, const Take& take) {
    const uint64_t now = NowMillis();
    std::shared_lock lock(mutex_);
    const auto entry = entries_.Find(key);
    if (entry == entries_.end()) return false;
    Touched& known = entry->value;
    if (IsOld(known, now) || !take(known.value, now)) return false;
    if (known.lastTouched < now) known.lastTouched = now;
    if (!known.wasUsed) known.wasUsed = true;
    return true;
  }
  bool Get(const View& key, Value* value) {
    return Use(key, [&](const Value& known, uint64_t) { return *value = known, true; });
  }

  void Put(const View& key, Value value) {
    std::lock_guard lock(mutex_);
    if (entries_.size() == limit_ && entries_.Find(key) == entries_.end()) {
      // One that was used since it was last put at the end goes there again.
      while (entries_.begin()->value.wasUsed.exchange(false)) entries_.PutLast(entries_.begin());
      entries_.Erase(entries_.begin());
    }
    Touched& known = entries_.PutLast(key)->value;
    known.value = std::move(value);
    known.lastTouched = known.learnt = NowMillis();
    known.wasUsed = false;
  }

  bool Remove(const View& key) {
    std::lock_guard lock(mutex_);
    const auto entry = entries_.Find(key);
    if (entry == entries_.end()) return false;
    const bool counted = !IsOld(entry->value, NowMillis());
    entries_.Erase(entry);
    return counted;
  }

  // Removes those for which `matches` is true of key and value.
  template <class Matches>
  void RemoveIf(const Matches& matches) {
    std::lock_guard lock(mutex_);
    for (auto entry = entries_.begin(); entry != entries_.end();) {
      entry = matches(entry->key, entry->value.value) ? entries_.Erase(entry) : std::next(entry);
    }
  }

 private:
  struct Touched {
    Value value;
    uint64_t learnt;
    std::atomic<uint64_t> lastTouched;
    std::atomic<bool> wasUsed;
  };

  // Another thread may have touched it since `now`.
  bool IsOld(const Touched& known, uint64_t now) const {
    const auto since = [now](uint64_t then) { return std::abs(static_cast<int64_t>(now - then)); };
    return since(known.lastTouched) >= idleMillis_ || since(known.learnt) >= 2 * idleMillis_;
  }

  const size_t limit_;
  const int64_t idleMillis_;
  ReadMostlyMutex mutex_;                    // guards the entries
  IndexedList<Key, View, Touched> entries_;  // the next to be forgotten first
};

struct FidOfPath {
  Fid fid;
  uint32_t uid = 0;                           // for whom the path was followed,
  LookupCache::Moment learnt = {};            // when,
  std::vector<LookupCache::Mark> names = {};  // and through which names
};

// The file to which an absolute path leads, all its links followed, for a user. Nothing else may
// be put in. An entry counts until one of the names on its way is removed from `names`.
class FidCache : LruTtlCache<std::string, std::string_view, FidOfPath> {
 public:
  FidCache() : LruTtlCache(16410, 3) {}

  // However often a path is used, it is looked up
  // again when the names on it would be: others may have moved the file.
  bool GetFidFromCache(std::string_view path, uint32_t uid, const LookupCache& names, Fid* fid) {
    return Use(path, [&](const FidOfPath& entry, uint64_t now) {
      const bool counts = entry.uid == uid &&
                          !names.IsRemovedSince(entry.learnt.removals, entry.names) &&
                          now - entry.learnt.millis < LookupCache::kLifetimeMillis;
      if (counts) *fid = entry.fid;
      return counts;
    });
  }
  void CreateFidCacheEntry(std::string_view path, FidOfPath entry) {
    if (enabled_) Put(path, std::move(entry));
  }
  bool DeleteFidCacheEntry(std::string_view path) { return Remove(path); }
  // Forgets all that begin with one of the paths, and returns the files.
  std::vector<Fid> PurgeFidCacheEntries(std::span<const std::string> paths);

  // From now on nothing is remembered.
  void Disable() { enabled_ = false; }

 private:
  std::atomic<bool> enabled_ = true;
};

struct MountedVolume {
  Fid mountPoint;  // the directory where it is mounted
  std::string name;
  bool isClusterRoot = false;
};

// Volumes, by id.
class VolumeCache : LruTtlCache<uint32_t, uint32_t, MountedVolume> {
 public:
  VolumeCache() : LruTtlCache(16410, 600) {}

  bool GetMountPathFromCache(uint32_t volId, Fid* mountPoint, bool* isClusterRoot) {
    MountedVolume volume;
    if (!Get(volId, &volume)) return false;
    *mountPoint = volume.mountPoint;
    *isClusterRoot = volume.isClusterRoot;
    return true;
  }
  bool GetVolNameFromCache(uint32_t volId, std::string* name) {
    MountedVolume volume;
    if (!Get(volId, &volume)) return false;
    *name = std::move(volume.name);
    return true;
  }
  void CreateVolumeCacheEntry(uint32_t volId, MountedVolume volume) {
    Put(volId, std::move(volume));
  }
  bool DeleteVolCacheEntry(uint32_t volId) { return Remove(volId); }
  void DeleteVolCacheEntry(std::string_view name) {
    RemoveIf([&](uint32_t, const MountedVolume& volume) { return volume.name == name; });
  }
};

struct PathOfFid {
  std::string path;
  uint64_t removals = 0;  // of the LookupCache, before the path was learnt
};

// The path last known for a file. It counts until one of its names is removed from `names`.
class PathCache : LruTtlCache<Fid, Fid, PathOfFid> {
 public:
  PathCache() : LruTtlCache(32778, 900) {}

  bool GetPathFromCache(const Fid& fid, const LookupCache& names, std::string* path) {
    return Use(fid, [&](const PathOfFid& entry, uint64_t) {
      const bool counts = !names.IsRemovedSince(entry.removals, entry.path);
      if (counts) *path = entry.path;
      return counts;
    });
  }
  void CreatePathCacheEntry(const Fid& fid, PathOfFid entry) { Put(fid, std::move(entry)); }
  bool DeletePathCacheEntry(const Fid& fid) { return Remove(fid); }
};

}  // namespace kivo::fs
