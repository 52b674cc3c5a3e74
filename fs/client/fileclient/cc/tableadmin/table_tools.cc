/*
 * Builds larger steps from the client's table calls: changing attributes and telling all tablets,
 * listing tablets with their space, and estimating what a key range holds. A stream's log
 * compaction travels with the attributes but is carried out by adding or removing a replica, so it
 * is split off first. The two readers try the cached tablet map and turn to the servers when it
 * cannot answer.
 */
#include "fs/client/fileclient/cc/tableadmin/table_tools.h"

#include <algorithm>

#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/common/trace/stats_layout.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/skarelserver.pb.h"

namespace kivo::fs {
namespace {

// A stream is compacted by a replica of a class of its own.
int SetLogCompaction(Inode& stream, CompactionConfig config) {
  // The event is recorded before the change, and if that fails nothing is changed.
  KivClient& client = stream.client();
  if (int err = client.AddLogCompactionEvent(stream.primaryFid_, config, nullptr, 0)) return err;
  TableReplicaDesc replica;
  replica.set_clustername(client.clusterName_);
  replica.set_replicaclassname(
      DBInternalDefaults::default_instance().replicaclassnameforskarellogcompaction());
  if (config == CompactionDisable) {
    const int err = client.RemoveTableReplica(stream.primaryFid_, replica);
    // ENOENT says only that no such replica exists under this cluster name. For a stream, the full
    // list below decides.
    if (err != ENOENT || !stream.skarel()) return err;
    // It is off already, unless it was turned on under another name of the cluster.
    const ReplicaListOptions all{
        .skipFieldsReadPermCheck = true, .getCompactInfo = true, .vn = stream.schemaVersion()};
    TableReplicaListResponse held;
    if (int failed = client.ListTableReplicas(stream.primaryFid_, all, &held)) return failed;
    const bool isOn = std::ranges::any_of(held.replicas(), [&](const TableReplicaDesc& other) {
      return other.replicaclassname() == replica.replicaclassname();
    });
    // A compaction replica that is still there could not be removed by this name, so the caller
    // must hear of it. With none left, there was nothing to turn off.
    return isOn ? ENOENT : 0;
  }

  int family = 0;
  if (int err =
          stream.GetFamilyId(SkarelInternalDefaults::default_instance().cfmessages(), &family)) {
    return err;
  }
  replica.set_rstate(REPLICA_STATE_WAIT_TILL_BULKLOAD);
  // Limits the replica to the family that holds the messages.
  replica.add_qualifiers()->set_family(family);
  replica.set_throttle(true);
  const TableReplAutoSetupInfo setup;
  uint64_t vn = 0;
  const int err = client.AddTableReplica(stream.primaryFid_, replica, &setup, &vn);
  return err == EEXIST ? 0 : err;  // a stream has one at most
}

// Whether the cached map could answer. Callers have another way when it cannot.
bool FromTabletMap(Inode& table, StringRef startKey, StringRef endKey,
                   TabletLookupResponse* tablets) {
  const int err = table.GetFullTabletMap(startKey, endKey, tablets);
  if (err != 0) KTRACE(JniCommon, Err, "GetFullTabletMap failed with error %d", err);
  return err == 0;
}

}  // namespace

// `attr` is a copy because the compaction setting is taken out of it. That setting is applied
// first: if it fails, the other attributes stay unchanged, but if those fail, it remains in force.
int ChangeTableAttr(Inode& table, TableAttr attr, const TableAces& aces, bool genUuid,
                    SecurityPolicyOperation op, ExtendedError* eerror) {
  if (attr.skarelattr().has_compactionconfig()) {
    if (int err = SetLogCompaction(table, attr.skarelattr().compactionconfig())) return err;
    attr.mutable_skarelattr()->clear_compactionconfig();
  }
  uint64_t vn = 0;
  const int err = table.client().ModifyTableAttr(table.primaryFid_, &attr, &aces, genUuid, op, &vn,
                                                 nullptr, eerror);
  // Only a successful change has a new version to tell. Tablets that miss it do not alter the
  // result.
  if (err == 0) table.client().RefreshSchemaOnAllTablets(table, vn);
  return err;
}

// From the cached map come the tablets of the range. Otherwise the server gives at most 50 from
// `startKey` on, without regard to `endKey`, so a caller may get tablets beyond the range or need
// to ask again.
int ListTablets(Inode& table, StringRef startKey, StringRef endKey, bool needSpaceUsage,
                bool prefetchTabletMap, TabletLookupResponse* tablets) {
  constexpr uint32_t kMaxTablets = 50;
  const bool isCached = prefetchTabletMap && FromTabletMap(table, startKey, endKey, tablets);
  if (!isCached) {
    if (int err = table.client().GetTabletsRPC(table, startKey, kMaxTablets, tablets)) return err;
  }
  clientStats.load()->client.numtabletentriesfetched += tablets->desc_size();
  if (!needSpaceUsage) return 0;
  if (isCached) {
    table.PopulateTabletStats(tablets);
    return 0;
  }
  for (TabletDesc& tablet : *tablets->mutable_desc()) {
    // An uncached listing may run past the range. Tablets that start after `endKey` stay in it,
    // but without space usage, which saves a request for each. An empty `endKey` means no end.
    if (!endKey.empty() && StringRef(tablet.startkey()) > endKey) break;
    if (int err = table.GetTabletEntrySpaceUsage(tablet.fid(), tablet.mutable_spaceusage())) {
      return err;
    }
  }
  return 0;
}

// Assumes that rows and bytes are spread evenly over the tablets: with 3 of 10 tablets in range,
// 1000 rows become 300. Without any key, the figures of the whole table stand.
int EstimateRange(Inode& table, StringRef startKey, StringRef endKey, TableBasicStats* stats) {
  table.getStats(stats);
  if (startKey.empty() && endKey.empty()) return 0;
  int inRange = 0;
  uint64_t total = stats->numtablets();
  if (TabletLookupResponse tablets; FromTabletMap(table, startKey, endKey, &tablets)) {
    inRange = tablets.desc_size();
    // The total is taken from the same map as the count, so that both describe the same state of
    // the table.
    total = tablets.numtotaltablets();
  } else if (int err = table.GetNumTabletsInRange(startKey, endKey, &inRange)) {
    return err;
  }
  // Avoids dividing by zero; the figures then stay as they are.
  if (total == 0) return 0;
  // The product may exceed 64 bits before the division: 2^60 bytes times 32 tablets is 2^65. The
  // result is rounded down.
  const auto share = [&](__uint128_t whole) {
    return static_cast<uint64_t>(whole * inRange / total);
  };
  stats->set_numrows(share(stats->numrows()));
  stats->set_size(share(stats->size()));
  stats->set_numtablets(inRange);
  return 0;
}

}  // namespace kivo::fs
