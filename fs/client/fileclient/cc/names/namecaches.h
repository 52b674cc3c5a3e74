// What the client remembers of paths, files and volumes so as not to ask for it again.
//
// Each cache keeps what was used lately: an entry that is not asked for during `idle` is forgotten,
// and so is the one least recently used when there are too many. Any thread may use them.
#pragma once

#include <atomic>
#include <cstdint>
#include <iterator>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/names/indexed_list.h"
#include "fs/client/fileclient/cc/names/lookupcache.h"

namespace kivo::fs {

template <class Key, class View, class Value>
class LruTtlCache {
 public:
  LruTtlCache(size_t limit, uint64_t idleSecs) : limit_(limit), idleMillis_(idleSecs * 1000) {}

 protected:
  // Shows the value to `take`. False when there is none, or when `take` finds it of no more use.
  template <class Take>
  bool Use(const View& key, const Take& take) {
    std::lock_guard lock(mutex_);
    const auto entry = FindFresh(key);
    if (entry == entries_.end()) return false;
    if (!take(entry->value.value)) {
      entries_.Erase(entry);
      return false;
    }
    entry->value.lastTouched = NowMillis();
    entries_.PutLast(entry);
    return true;
  }
  bool Get(const View& key, Value* value) {
    return Use(key, [&](const Value& known) { return *value = known, true; });
  }

  void Put(const View& key, Value value) {
    std::lock_guard lock(mutex_);
    entries_.PutLast(key)->value = {std::move(value), NowMillis()};
    if (entries_.size() > limit_) entries_.Erase(entries_.begin());
  }

  bool Remove(const View& key) {
    std::lock_guard lock(mutex_);
    const auto entry = FindFresh(key);
    if (entry == entries_.end()) return false;
    entries_.Erase(entry);
    return true;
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
    uint64_t lastTouched;
  };
  using Entries = IndexedList<Key, View, Touched>;

  typename Entries::Iterator FindFresh(const View& key) {
    const auto entry = entries_.Find(key);
    if (entry == entries_.end() || NowMillis() - entry->value.lastTouched < idleMillis_) {
      return entry;
    }
    entries_.Erase(entry);
    return entries_.end();
  }

  const size_t limit_;
  const uint64_t idleMillis_;
  std::mutex mutex_;  // guards the entries
  Entries entries_;   // the least recently used first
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
    return Use(path, [&](const FidOfPath& entry) {
      const bool counts = entry.uid == uid &&
                          !names.IsRemovedSince(entry.learnt.removals, entry.names) &&
                          NowMillis() - entry.learnt.millis < LookupCache::kLifetimeMillis;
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
    return Use(fid, [&](const PathOfFid& entry) {
      const bool counts = !names.IsRemovedSince(entry.removals, entry.path);
      if (counts) *path = entry.path;
      return counts;
    });
  }
  void CreatePathCacheEntry(const Fid& fid, PathOfFid entry) { Put(fid, std::move(entry)); }
  bool DeletePathCacheEntry(const Fid& fid) { return Remove(fid); }
};

}  // namespace kivo::fs
