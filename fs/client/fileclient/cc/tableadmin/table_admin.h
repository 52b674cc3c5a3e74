// Making tables, and changing what they are made of: families, attributes, tablets, replicas and
// indexes. What only reads a schema or lists tablets is in table/table_client.h.
//
// Each operation waits for its servers, in the calling thread's name, and returns what the
// requests of TableClient do. A pointer may be null unless it receives a reply or a fid. Given an
// `eerror`, a refusal that the server explains fills it in and returns its code.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "fs/client/fileclient/cc/base/capability.h"
#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class Inode;
class SyncTrackerQueue;
class TabletSyncStateTracker;

class ColumnFamilyAttr;
class CredentialsMsg;
class ExtendedError;
class S3BucketVnInfo;
class SetattrMsg;
class TableAces;
class TableActivity;
class TableAttr;
class TableReplAutoSetupInfo;
class TableReplicaDesc;
class TableReplicaListResponse;
class TableUpstreamDesc;
class TableUpstreamListResponse;
enum ChangelogInfo : int;
enum DirectCopyInfo : int;
enum SIInfo : int;
enum SecurityPolicyOperation : int;

struct ReplicaListOptions {
  bool wantStats = false;
  bool skipFieldsReadPermCheck = false;
  bool refreshNow = false;   // the statistics are gathered from all containers of the volume
  bool getSindexes = false;  // secondary indexes in place of replicas
  bool getCompactInfo = false;
  uint64_t vn = 0;  // the schema version that the caller knows
};

class TableAdmin : public Capability<TableAdmin> {
 public:
  // ==== Making tables (create.cc)
  //
  // `user` becomes the owner, and asks for a table without split keys; null is the calling
  // thread's, who asks for the others. `auditValue` is 1 to audit the table, -1 to say nothing,
  // else not to. *fid is set on success only. Nothing is undone: a creation with split keys that
  // fails leaves a table without a name.

  [[nodiscard]] int CreateTableRPC(StringRef name, const Fid& pfid, const char* user, int mode,
                                   const TableAttr* attr, const TableAces* aces, Fid* fid,
                                   int auditValue = -1, ExtendedError* eerror = nullptr);
  // One tablet more than there are keys. EINVAL unless these ascend strictly and none is empty.
  [[nodiscard]] int CreatePreSplitTableRPC(StringRef name, const Fid& pfid, const char* user,
                                           int mode, const TableAttr* attr, const TableAces* aces,
                                           std::span<const StringRef> splitKeys, Fid* fid,
                                           int auditValue = -1);
  // Its two steps, for a table that is to be complete before it has a name. The first takes the
  // name only for log lines. Both ask with `creds`, if given.
  [[nodiscard]] int CreatePreSplitOrphanTable(StringRef tableName, const Fid& pfid,
                                              const SetattrMsg& sattr, const TableAttr* attr,
                                              const TableAces* aces,
                                              std::span<const StringRef> splitKeys, Fid* fid,
                                              int auditValue = -1,
                                              const CredentialsMsg* creds = nullptr);
  [[nodiscard]] int DirConnectTable(const Fid& pfid, StringRef tableName, const Fid& tableFid,
                                    const CredentialsMsg* creds = nullptr);

  // ==== Families and attributes (families.cc). A change of families renews this client's schema.

  // EINVAL when the table has 64 already.
  [[nodiscard]] int CreateColumnFamily(const Fid& table, StringRef cfname,
                                       const ColumnFamilyAttr& schFamily,
                                       ExtendedError* eerror = nullptr);
  [[nodiscard]] int ModifyColumnFamily(const Fid& table, StringRef cfname,
                                       const ColumnFamilyAttr& schFamily,
                                       SecurityPolicyOperation op, ExtendedError* eerror = nullptr);
  [[nodiscard]] int DeleteColumnFamily(const Fid& table, StringRef cfname);

  // *vnp is the new schema version. EOPNOTSUPP for a change of the table's type.
  [[nodiscard]] int ModifyTableAttr(const Fid& table, const TableAttr* attr, const TableAces* aces,
                                    bool genUuid, SecurityPolicyOperation op, uint64_t* vnp,
                                    const S3BucketVnInfo* verifyVnInfo = nullptr,
                                    ExtendedError* eerror = nullptr);

  // ==== Tablets (tablets.cc)

  [[nodiscard]] int SplitTableRegion(const Fid& tablet, bool ignoreRegionTooSmallError);
  // EINVAL unless `comtype` is a ForcedCompactionType.
  [[nodiscard]] int PackTableRegion(const Fid& tablet, int comtype);
  [[nodiscard]] int MergeTableRegion(const Fid& tablet);

  // Tells the tablets of a new schema version, 50 at a time. One that misses it learns it later.
  void RefreshSchemaOnAllTablets(Inode& table, uint64_t vn);

  // ==== Replicas, indexes, change logs and upstreams (replicas.cc)
  //
  // *retVN is the new schema version, set on success only. Adding gives EINVAL when there are 64.

  // The three that follow it are always set: to "not supported" unless the server says more;
  // `saysDc` tells whether it did of the first.
  [[nodiscard]] int AddTableReplica(const Fid& table, const TableReplicaDesc& desc,
                                    const TableReplAutoSetupInfo* ainfo, uint64_t* retVN,
                                    DirectCopyInfo* dcinfo = nullptr,
                                    ChangelogInfo* cloginfo = nullptr, SIInfo* siInfo = nullptr,
                                    bool* saysDc = nullptr);
  [[nodiscard]] int EditTableReplica(const Fid& table, StringRef cname, StringRef rpath,
                                     bool allowAllCfs, const TableReplicaDesc& desc,
                                     uint64_t* retVN, const StringRef* topicname = nullptr);
  [[nodiscard]] int RemoveTableReplica(const Fid& table, const TableReplicaDesc& desc);
  // Indexes without statistics come from the user's last listing while the table has that cached.
  [[nodiscard]] int ListTableReplicas(const Fid& table, const ReplicaListOptions& options,
                                      TableReplicaListResponse* listResp);
  // All indexes, also those on fields that the user may not read.
  [[nodiscard]] int GetTableIndices(Inode& table, TableReplicaListResponse* results);
  // ENOENT when the table has no such index, or that has no name.
  [[nodiscard]] int GetIndexName(const Fid& table, const Fid& index, std::string* name);

  // Also tells all tablets of the new schema.
  [[nodiscard]] int AddTableUpstream(const Fid& table, const TableUpstreamDesc& desc,
                                     uint64_t* retVN);
  [[nodiscard]] int RemoveTableUpstream(const Fid& table, const TableUpstreamDesc& desc);
  [[nodiscard]] int ListTableUpstreams(const Fid& table, TableUpstreamListResponse* listResp);

  // ==== How far replication has come (replication_stats.cc)

  // Merges the reports of the volume's other containers into *retReport.
  [[nodiscard]] int GetTableReplicationStats(const Fid& table, TableActivity* retReport);
  // Whether all indexes have the puts up to `maxPutTs`, and are level with one another.
  [[nodiscard]] int HaveIndexesSynced(Inode& table, int64_t maxPutTs, bool* synced,
                                      int64_t* estWaitMs);

  // ==== Waiting for indexes to catch up (sync_tracker.cc)

  // The first tracker starts the thread, too.
  void StartPeriodicIndexSyncStateTracker();
  // Has the tracker checked until it is done or aborted. Each is given once. One that takes the
  // place of another is queued without waiting, and checked a little later.
  void EnqueueTabletSyncStateTracker(std::shared_ptr<TabletSyncStateTracker> tracker,
                                     bool waitIfQueueFull);

 protected:
  TableAdmin();
  ~TableAdmin();

  // Aborts all trackers and waits for their checks, while the client still stands.
  void StopSyncStateTrackers();

 private:
  friend class TabletSyncStateTracker;

  const std::unique_ptr<SyncTrackerQueue> syncTrackers_;
};

}  // namespace kivo::fs
