// Which container holds the root directory of a volume, by the volume's name.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/base/op.h"

namespace kivo::fs {

class VolumeNames {
 public:
  // For a mirror of the volume: the cluster whose mirror is meant. None for the volume itself.
  using MirrorOf = std::optional<std::string>;

  // For how long what it was told counts: see CidCache::lifetimeSecs_.
  explicit VolumeNames(const std::atomic<uint32_t>& lifetimeSecs) : lifetimeSecs_(lifetimeSecs) {}

  // Waits while somebody else looks the same volume up. Leaves *cid as it is, 0, when it is the
  // caller's turn to do so, and to end it with LookedUp. With `linkMillis`, the time of the link
  // that leads to the volume, only what was learnt by that very link counts. Fails only when the
  // operation is stopped.
  Task<int> Lookup(Op& op, const std::string& name, const MirrorOf& mirrorOf, uint64_t linkMillis,
                   uint32_t* cid);
  // 0 for a container that was not found.
  void LookedUp(const std::string& name, const MirrorOf& mirrorOf, uint64_t linkMillis,
                uint32_t cid);

  // Of this name or container, be it as a mirror or not.
  void Add(const std::string& name, uint32_t cid);
  void Remove(const std::string& name);
  void RemoveCid(uint32_t cid);
  void MarkStale(const std::string& name, uint32_t cid);

 private:
  struct Entry {
    MirrorOf mirrorOf = {};
    uint32_t cid = 0;             // 0: some thread looks it up
    uint64_t addedTimeMSecs = 0;  // when, or the link's time
  };
  using Entries = std::multimap<std::string, Entry>;

  Entries::iterator Find(const std::string& name, const MirrorOf& mirrorOf);
  bool IsExpired(const Entry& entry, uint64_t linkMillis) const;

  const std::atomic<uint32_t>& lifetimeSecs_;

  std::mutex mutex_;  // guards what follows
  Condition lookedUp_;
  Entries entries_;
};

}  // namespace kivo::fs
