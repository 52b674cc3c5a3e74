// Security policies by their names, their ids, and the composite ids that stand for lists of them.
// A policy may be deleted and made anew with another id, so what is known of them serves readers,
// and for a few minutes only. Any thread may use the caches.
#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/base/backoff.h"

namespace kivo::fs {

using PolicyIds = std::vector<uint32_t>;

struct PolicyIdsHash {
  size_t operator()(const PolicyIds& ids) const noexcept {
    size_t hash = ids.size();
    for (const uint32_t id : ids) hash = (hash ^ id) * 0x9e3779b97f4a7c15;
    return hash;
  }
};

template <class Key, class Value, class Hash = std::hash<Key>>
class SharedMap {
 public:
  void Insert(const Key& key, Value value) {
    std::lock_guard lock(mutex_);
    map_.insert_or_assign(key, Entry{std::move(value), NowMillis() + kLifetimeMillis});
  }
  void Clear() {
    std::lock_guard lock(mutex_);
    map_.clear();
  }
  // An empty value, or 0, when the key is not known, or has been for too long.
  Value Lookup(const Key& key) const {
    std::shared_lock lock(mutex_);
    const auto found = map_.find(key);
    return found == map_.end() || found->second.expires < NowMillis() ? Value()
                                                                      : found->second.value;
  }
  size_t size() const {
    std::shared_lock lock(mutex_);
    return map_.size();
  }
  std::vector<std::pair<Key, Value>> Entries() const {  // old ones, too
    std::shared_lock lock(mutex_);
    std::vector<std::pair<Key, Value>> entries;
    for (const auto& [key, entry] : map_) entries.emplace_back(key, entry.value);
    return entries;
  }

 private:
  static constexpr uint64_t kLifetimeMillis = 5 * 60 * 1000;
  struct Entry {
    Value value;
    uint64_t expires;
  };

  mutable std::shared_mutex mutex_;  // guards the map
  std::unordered_map<Key, Entry, Hash> map_;
};

class PolicyNameToIdCache : public SharedMap<std::string, uint32_t> {};
class PolicyIdToNameCache : public SharedMap<uint32_t, std::string> {};
class CompositeIdToPolicyIdCache : public SharedMap<uint32_t, PolicyIds> {};
class PolicyIdToCompositeIdCache : public SharedMap<PolicyIds, uint32_t, PolicyIdsHash> {};

}  // namespace kivo::fs
