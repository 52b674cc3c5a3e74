// What an Inode can do when it is that of a table: its schema, its tablets, the rows on their way.
//
// All of it hangs on one pointer and is made at first use, so a file pays eight bytes. The
// operations are defined where their subject is, in table/ and putbuffer/. Any thread may call
// them while it holds the inode; those that ask a server do so for the calling thread's user.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class ApiCommonPut;  // putbuffer/put.h
class Inode;
class ObjectStoreTableAttrs;
class Op;
class OpenBasicAttrs;
class SchemaFamily;
class SpaceUsage;
class TableAttr;
class TableBasicStats;
class TableReplicaListResponse;
class TabletLookupResponse;
struct DbClntPutBuffer;
struct TableSchema;  // table/schema.h
struct TableState;
struct TabletEntry;  // table/tablet_entry.h
template <class T>
class Task;

// Snapshots: what they show never changes, and stays as long as somebody holds them.
using SchemaRef = std::shared_ptr<const TableSchema>;
using TabletRef = std::shared_ptr<const TabletEntry>;

// The put buffers that took a caller's rows, each once.
using PutBufferList = std::vector<std::shared_ptr<DbClntPutBuffer>>;

struct PutOptions {
  PutBufferList* pbufs = nullptr;  // receives the buffer, for FlushSpecificPutBuffers
  // The caller will wait there for the outcome, so a failure is told to that caller alone.
  bool callerWaits = false;
  bool canWaitForFlush = true;  // may be held back while the process's write queue is full
  // And while the table has too much on its way. Else TableWriter::HoldBack has been asked.
  bool canWaitForMemory = true;
};

// A put, and what its encoded row is estimated to take: RowSizeEstimate.
struct SizedPut {
  ApiCommonPut* put;
  size_t size;
};

// Whose listing of a table's indexes, asked for in which way.
struct IndexQuery {
  uint32_t uid = 0;
  bool skipFieldsReadPermCheck = false;
  bool getCompactInfo = false;
  // Set by a look into the cache. An answer is not kept if the cache was dropped since.
  uint64_t asked = ~uint64_t{0};
};

class TableInode {
 public:
  TableInode(const TableInode&) = delete;
  TableInode& operator=(const TableInode&) = delete;

  // ==== The schema (table/schema.cc)

  // Attributes, families and JSON paths, all of one version. Never null; empty before the first
  // refresh.
  SchemaRef schema() const;

  // Parts of it that cost no lock.
  bool json() const;
  bool skarel() const;  // the table holds a stream
  bool getWireEncryptionFromPolicies() const;
  uint64_t schemaVersion() const;
  uint64_t schemaVersionPri() const;
  uint64_t lastSchemaUpdateTime() const;  // in milliseconds

  bool schemaLoaded() const;
  bool isOLT() const;
  bool hasSecondaryIndex() const;
  bool clientCompression() const;
  uint32_t getNumCF() const;
  bool isIndexTable() const;

  // Asks the server. A newer version replaces the cached one, an older one never does.
  [[nodiscard]] int UpdateSchema();
  // The same if the cached schema is missing, has expired or is that of a stream.
  [[nodiscard]] int UseCachedOrGetSchema(bool forceRefresh = false);
  bool needsSchemaRefresh() const;

  // For code that has read the attributes from the server itself.
  void setTableAttr(const TableAttr& attr);
  // False, and nothing is filled in, before any attributes are known.
  bool getTableBasicAttrs(OpenBasicAttrs* attrs) const;
  void FillObjectStoreTableAttrs(ObjectStoreTableAttrs* attrs) const;

  // As of the last refresh.
  void getStats(TableBasicStats* stats) const;
  void UpdateTableStats(const TableBasicStats& stats);

  // A family that is not known costs one refresh. Then ENOENT and 0, or nothing.
  [[nodiscard]] int GetFamilyId(StringRef name, int* id);
  std::optional<std::string> GetFamilyName(int id);
  // These never refresh.
  [[nodiscard]] int GetSchemaFamily(uint32_t id, SchemaFamily* family) const;
  std::vector<uint32_t> GetSchemaFamilyIds() const;  // in the server's order

  // A serialized ColumnFamilyScanResponse. The first is empty unless the cached schema is newer
  // than the caller's; the second refreshes first, and gives what is cached if that fails.
  std::string GetSerializedSchemaBytesIfNewer(uint64_t version) const;
  std::string GetSerializedSchemaBytes(bool useCached);

  // Forgets the schema, the tablets and the indexes.
  void ResetTable();

  // ==== Which tablet holds a row (table/tablet_cache.cc)

  // With `isIncrBL` it comes with the start keys of its partitions. EPROTO when the server names no
  // tablet, or one that lacks the key.
  [[nodiscard]] int GetTabletEntry(StringRef key, TabletRef* tablet, bool isIncrBL = false);
  // Null when none is cached.
  TabletRef CachedTabletEntry(StringRef key) const;
  // Replaces all whose ranges it meets.
  void AddTabletEntry(TabletRef tablet);
  // Drops this very tablet, not one that took its place meanwhile. See also table/reroute.h.
  void InvalidateTabletEntry(const TabletEntry& tablet);
  void ClearTabletCache();

  [[nodiscard]] int GetTabletEntrySpaceUsage(const Fid& tablet, SpaceUsage* usage);

  // ==== All its tablets (table/tablet_map.cc)
  //
  // A range includes the tablet that starts at its end key; an empty end key is the table's end.

  // From a list of all tablets that is fetched once an hour. ENOMEM when there is no room for it.
  [[nodiscard]] int GetFullTabletMap(StringRef startKey, StringRef endKey,
                                     TabletLookupResponse* resp);
  // Gives each of those tablets an even share of the table's rows and bytes.
  void PopulateTabletStats(TabletLookupResponse* resp) const;
  // Asks the server. After an error, *numRangeTablets has those counted so far.
  [[nodiscard]] int GetNumTabletsInRange(StringRef startKey, StringRef endKey,
                                         int* numRangeTablets);
  void ClearPrefetchedTabletMap();

  // ==== Its secondary indexes, as each user was told them (table/index_cache.cc)

  // Whether there is an answer. `listResp` is cleared in any case.
  bool GetCachedIndexInfo(IndexQuery* query, TableReplicaListResponse* listResp) const;
  void UpdateIndexInfoCache(const IndexQuery& query, const TableReplicaListResponse& listResp);
  void ClearCachedIndexInfo();

  // ==== Writing rows (putbuffer/)
  //
  // Puts gather in one buffer for each user and tablet. A buffer is sent when it is full, when it
  // has grown old, when the table holds too much, or when somebody flushes it. A user's later put
  // of a row is applied later; so is any later put into the same feed of a stream.
  //
  // Puts are completed on the threads of the write queue. There a put never waits, and a flush that
  // would have to gives EDEADLK; its buffers are sent all the same.

  // Takes a put, whose end putbuffer/put.h describes. It waits while too much is on its way. After
  // an error the put is still the caller's and hears nothing:
  //   EIO     earlier rows were lost, see check_and_clear_periodic_flush
  //   EINVAL  no size, or a pre-encoded row whose lengths disagree
  //   E2BIG   2 GiB or more
  //   or the error of naming the caller or of finding the tablet
  [[nodiscard]] int PutRow(ApiCommonPut* row, size_t rowSize, const PutOptions& options = {});
  // The same for puts of one row that must reach the server in one request. All are taken, or none.
  [[nodiscard]] int PutRowMut(StringRef key, std::span<const SizedPut> puts,
                              const PutOptions& options = {});

  // Sends all that is buffered and waits for it. Returns check_and_clear_periodic_flush, and if
  // another caller has taken that the error of what it waited for.
  [[nodiscard]] int FlushPutBuffers();
  // The same for the pre-encoded rows of one stream id. Returns the first error of those it waited
  // for, else check_and_clear_periodic_flush.
  [[nodiscard]] int FlushPutBuffers(uint64_t streamId);
  // Before a row is read: sends the buffers that may hold it, and waits for those that do. Reports
  // no failed put.
  [[nodiscard]] int FlushRange(StringRef key);
  // Sends these buffers and empties the list. With `shouldBlock`, returns their first error.
  [[nodiscard]] int FlushSpecificPutBuffers(PutBufferList* pbufs, bool shouldBlock);
  // Sends all that is buffered, and waits for nothing.
  void FlushPutBuffersNoWait();

  // A failed put that has neither a callback nor a caller who waits for it leaves its error on the
  // table. The next operation of a caller takes it, once; 0 when there is none. Code that takes it
  // must pass it on.
  [[nodiscard]] int check_and_clear_periodic_flush();
  void set_periodic_flush_failed(int err);

  // The latest time that a server gave to rows which this client put.
  uint64_t lastUpdateTime() const;
  void setLastUpdateTime(uint64_t time);

  // ==== For table/ and putbuffer/

  TableState& tableState() const {
    TableState* state = tableStateIfAny();
    return state ? *state : MakeTableState();
  }
  TableState* tableStateIfAny() const { return state_.load(std::memory_order_acquire); }

 protected:
  TableInode() = default;
  ~TableInode();

 private:
  Inode& inode() const;
  TableState& MakeTableState() const;

  mutable std::atomic<TableState*> state_ = nullptr;
};

// The operations above that somebody awaits. What they are given stays until they have ended.
namespace ops {

Task<int> UpdateSchema(Op& op, Inode& table);
Task<int> GetTabletEntry(Op& op, Inode& table, StringRef key, TabletRef* tablet,
                         bool isIncrBL = false);
Task<int> FlushPutBuffers(Op& op, Inode& table);
// The same before a read of what was put: it reports no failed put. `sent`, if any, becomes what it
// waited for.
Task<int> WaitForPutBuffers(Op& op, Inode& table, PutBufferList* sent = nullptr);
Task<int> FlushRange(Op& op, Inode& table, StringRef key);
// Before a scan, whose end may be empty: sends all that is buffered, but waits only for what may
// lie in its range.
Task<int> FlushBeforeScan(Op& op, Inode& table, StringRef start, StringRef end);

}  // namespace ops
}  // namespace kivo::fs
