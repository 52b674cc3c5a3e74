// What a client knows of the tiers of volumes, asked of the DIVA when first needed. Any thread may
// use it. One operation at a time asks about a volume, and holds up only those that need the same.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

#include "fs/client/fileclient/cc/base/op.h"

namespace kivo::fs {

struct DirectReader;

// Never changes: a new one takes its place.
struct VolumeEntry {
  uint64_t volId = 0;
  RpcBinding* tirnGateway = nullptr;  // null when the DIVA named none
  bool isECTier = false;
  uint64_t ecStripeletSize = 0;
  std::shared_ptr<const DirectReader> direct;  // where the gateway need not be asked for locations
};

class VolCache {
 public:
  static constexpr size_t kMaxEntries = 1023;  // the least recently used are dropped
  using Entry = std::shared_ptr<const VolumeEntry>;

  // Loads the library for direct reads, once in a process. For the object store.
  static void InitForVcdReads();

  // Null for a volume that would have to be asked about.
  Entry Lookup(uint64_t volId);
  Task<int> Get(Op& op, uint64_t volId, Entry* entry);
  // The volume's gateway. With a *binding that has failed the DIVA is asked, unless somebody has
  // since. ENODEV when there is none.
  Task<int> GetVolumeGatewayBinding(Op& op, uint64_t volId, RpcBinding** binding);

 private:
  struct Place {
    Entry entry;
    uint64_t lastUsed;
  };
  // With `failed`, an entry that names this gateway or none will not do.
  Task<int> Fill(Op& op, uint64_t volId, RpcBinding* const* failed, Entry* entry);
  Entry Find(uint64_t volId);
  Entry Insert(Entry entry);

  std::mutex mutex_;  // guards what follows
  std::unordered_map<uint64_t, Place> places_;
  uint64_t numUses_ = 0;
  std::unordered_set<uint64_t> filling_;
  Condition filled_;
};

}  // namespace kivo::fs
