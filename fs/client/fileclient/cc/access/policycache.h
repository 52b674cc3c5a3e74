// Security policies by their names, their ids, and the composite ids that stand for lists of them.
// What they mean never changes, so nothing is ever forgotten. Any thread may use the caches.
#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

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
    map_.insert_or_assign(key, std::move(value));
  }
  // An empty value, or 0, when the key is not known.
  Value Lookup(const Key& key) const {
    std::shared_lock lock(mutex_);
    const auto found = map_.find(key);
    return found == map_.end() ? Value() : found->second;
  }
  size_t size() const {
    std::shared_lock lock(mutex_);
    return map_.size();
  }
  std::vector<std::pair<Key, Value>> Entries() const {
    std::shared_lock lock(mutex_);
    return {map_.begin(), map_.end()};
  }

 private:
  mutable std::shared_mutex mutex_;  // guards the map
  std::unordered_map<Key, Value, Hash> map_;
};

class PolicyNameToIdCache : public SharedMap<std::string, uint32_t> {};
class PolicyIdToNameCache : public SharedMap<uint32_t, std::string> {};
class CompositeIdToPolicyIdCache : public SharedMap<uint32_t, PolicyIds> {};
class PolicyIdToCompositeIdCache : public SharedMap<PolicyIds, uint32_t, PolicyIdsHash> {};

}  // namespace kivo::fs
