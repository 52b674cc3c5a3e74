// All that the client keeps of one table. Only for table/ and putbuffer/: see inode/table_inode.h.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <tuple>
#include <vector>

#include "fs/client/fileclient/cc/inode/table_inode.h"
#include "fs/client/fileclient/cc/table/schema.h"
#include "fs/client/fileclient/cc/table/tablet_cache.h"
#include "fs/queues/task.h"

namespace kivo::fs {

class InodeTab;
class TableWriter;  // putbuffer/
struct SchemaWait;  // schema.cc

// Bytes that count against the client's bound for what it caches of tables, as long as this lives.
class CacheCharge {
 public:
  CacheCharge(InodeTab& itab, uint64_t bytes);
  ~CacheCharge();
  CacheCharge(const CacheCharge&) = delete;
  CacheCharge& operator=(const CacheCharge&) = delete;

 private:
  InodeTab& itab_;
  const uint64_t bytes_;
};

// All tablets of a table. Each ends where the next starts, and the first starts with the table.
struct PrefetchedTabletMap {
  struct Tablet {
    std::string startKey;
    Fid fid;
  };
  std::vector<Tablet> tablets;
  std::optional<uint64_t> version;
  std::optional<CacheCharge> charge;

  void FillFromCache(StringRef startKey, StringRef endKey, TabletLookupResponse* resp) const;
};

struct CachedIndexes {
  CachedIndexes(TableReplicaListResponse told, InodeTab& itab, uint64_t bytes)
      : answer(std::move(told)), charge(itab, bytes) {}

  TableReplicaListResponse answer;
  CacheCharge charge;
};

struct TableState {
  TableState();

  // Makes that the schema, with the mutex held.
  void Publish(SchemaRef newer);
  // The next user asks the server, and learns if the table is gone.
  void ExpireSchema() { lastSchemaUpdateTime = 0; }
  // These two need the mutex, too.
  void DropIndexes();
  bool HoldsCharged() const { return tabletMap || !indexes.empty(); }

  std::mutex mutex;  // the table's metadata lock: guards what follows

  SchemaRef schema;
  TableBasicStats stats;
  std::shared_ptr<SchemaWait> schemaWait;  // while RefreshOldSchema has it refreshed

  std::shared_ptr<const PrefetchedTabletMap> tabletMap;
  uint64_t tabletMapTime = 0;  // when it was fetched or confirmed
  bool fetchingTabletMap = false;
  Condition tabletMapFetched;

  std::map<std::tuple<uint32_t, bool, bool>, CachedIndexes> indexes;
  uint64_t indexesDropped = 0;  // how often

  // ---- Read without it

  std::atomic<uint64_t> schemaVersion = 0;
  std::atomic<uint64_t> schemaVersionPri = 0;
  std::atomic<uint64_t> lastSchemaUpdateTime = 0;
  std::atomic<bool> enabled = true;  // a mark that programs set and read; it hinders nothing
  std::atomic<bool> json = false;
  std::atomic<bool> skarel = false;
  std::atomic<bool> wireEncryptionFromPolicies = false;

  TabletCache tablets;

  // ---- The write path's

  std::atomic<int> periodicFlushError = 0;
  std::atomic<uint64_t> lastUpdateTime = 0;
  std::atomic<TableWriter*> writer = nullptr;  // made with the first put,
  std::shared_ptr<TableWriter> writerOwner;    // under the mutex
};

}  // namespace kivo::fs
