// Finds where purged clusters lie by the volume's map table and the cloud library.
#include <cerrno>
#include <deque>

#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/tableops/get.h"
#include "fs/client/fileclient/cc/tablerows/get.h"
#include "fs/client/fileclient/cc/tier/cloud_library.h"
#include "fs/client/fileclient/cc/tier/ops.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/tirngateway.pb.h"

namespace kivo::fs {
namespace {

using tirngateway::ClVcdMapEntryVal;

// The get of one cluster's row. Its key is the VCD's cycle and number, the high bytes first.
struct VcdRow {
  // Builds the 16-byte key, eight bytes for each number. A cycle of 0x0102 becomes six zero bytes
  // followed by 01 and 02.
  VcdRow(int index, const ScanFileClustersResponse::Cluster& cluster)
      : index(index), cluster(cluster) {
    for (const uint64_t number : {cluster.lvcdid().cycleid(), cluster.lvcdid().seqnum()}) {
      for (int shift = 56; shift >= 0; shift -= 8) key += static_cast<char>(number >> shift);
    }
    get.setRow(key);
  }

  const int index;  // in the scan
  // A reference into the scan, which therefore has to outlive the row.
  const ScanFileClustersResponse::Cluster& cluster;
  std::string key;
  KivoCGet get;
};

// Guards against using the location of another VCD: the row found must have exactly the key that
// was asked for.
bool ValidateVcd(const VcdRow& row) {
  const StringRef key = row.get.result->rowKey;
  if (key == row.key) return true;
  uint64_t found[2] = {};
  // Turns the key back into two numbers for the trace only. The bound of 16 keeps a longer key
  // from running past found[1]; a shorter one is decoded as far as it goes.
  for (size_t i = 0; i < std::min<size_t>(key.size(), 16); ++i) {
    found[i / 8] = found[i / 8] << 8 | static_cast<uint8_t>(key[i]);
  }
  KTRACE(Client, Err,
         "ValidateVcd: Row key does not match expected VCDID. Expected cycleId %lu seqNum %lu, got "
         "cycleId %lu seqNum %lu",
         row.cluster.lvcdid().cycleid(), row.cluster.lvcdid().seqnum(), found[0], found[1]);
  return false;
}

// False means that there is no usable entry, whether the result, its cell or the value is missing,
// the key differs or the bytes do not parse. BatchGetForLVcdids turns each of these into ENOENT.
bool ParseRow(const VcdRow& row, ClVcdMapEntryVal* entry) {
  const KivoCResult* result = row.get.getResult();
  KivoCCell cell;
  if (!result) {
    KTRACE(Client, Err, "BatchGetForLVcdids: No result for index %d", row.index);
  } else if (result->getCellAt(0, &cell) != 0) {
    KTRACE(Client, Err, "BatchGetForLVcdids: No cells for index %d", row.index);
  } else if (ValidateVcd(row) && !cell.value.empty()) {
    if (entry->ParseFromArray(cell.value.data(), cell.value.size())) return true;
    KTRACE(Client, Err, "BatchGetForLVcdids: Failed to parse ClVcdMapEntryVal for index %d",
           row.index);
  }
  return false;
}

int GetObjectLocationInfo(const ClVcdMapEntryVal& entry, void* ecClient, VcdLoc* location) {
  constexpr size_t kMaxKey = 255;
  const std::string& key = entry.objectid().cloudid();
  if (key.size() > kMaxKey) {
    KTRACE(Client, Err, "error converting id to key");
    return ENOENT;
  }
  // Object id 0 marks a corrupted VCD. That is an answer and not an error, so the library is not
  // asked and the flag goes on to the reply.
  if (entry.objectid().id() == 0) {
    location->isCorrupted = true;
    return 0;
  }
  // Get() cannot be null here: a DirectReader is set up only after the library was loaded, and the
  // pointer is never taken back.
  const int err = CloudLibrary::Get()->getObjectLocationInfo(ecClient, key.c_str(), entry.offset(),
                                                             entry.len(), location);
  if (err != 0) {
    KTRACE(Client, Err, "GetObjectLocationInfo failed for objectId %s offset %u len %u err %d",
           key.c_str(), entry.offset(), entry.len(), err);
  }
  return PositiveCode(err);
}

int BuildVcdLocationInfo(const VcdLoc& location, tirngateway::VcdLocationInfo* info) {
  if (location.isCorrupted) {
    info->set_isvcdcorrupted(true);
    return 0;
  }
  // The library writes numFrags, so it is checked against the array of two before it is used as a
  // bound.
  if (location.numFrags > std::size(location.frags)) return EPROTO;
  // The first fragment goes to firstfrag and the second to lastfrag. With a single fragment,
  // lastfrag stays unset, which tells the receiver that the VCD is in one piece.
  for (int i = 0; i < location.numFrags; ++i) {
    const VcdLocFrag& from = location.frags[i];
    if (from.len < 0) return EPROTO;
    tirngateway::VcdLocationFragment* to =
        i == 0 ? info->mutable_firstfrag() : info->mutable_lastfrag();
    from.fid.Put(to->mutable_fid());
    to->set_offset(from.off);
    to->set_length(from.len);
  }
  return 0;
}

int BatchGetForLVcdids(const DirectReader& direct, const ScanFileClustersResponse& scan,
                       uint64_t end, tirngateway::GetVcdLocationsResponse* locations) {
  // Counts all clusters of the scan, including those that are not purged or lie beyond end and get
  // no lookup.
  clientStats.load()->client.clientNumVcdLocations += scan.clusters_size();
  // gets keeps pointers into these rows. A deque leaves its elements in place as it grows, where a
  // vector would move them and break the pointers.
  std::deque<VcdRow> rows;
  std::vector<ApiCommonGet*> gets;
  // Stops at the first cluster at or past end, which relies on the scan being in ascending order.
  // For indices 3, 4, 5 and end 5, clusters 3 and 4 are considered.
  for (int i = 0; i < scan.clusters_size() && scan.clusters(i).idx() < end; ++i) {
    // Only purged clusters get a row. Locations are added in the same order, so the n-th location
    // belongs to the n-th purged cluster before end.
    if (scan.clusters(i).purged()) gets.push_back(&rows.emplace_back(i, scan.clusters(i)).get);
  }
  // Besides saving the call, this makes sure that rows[0] exists further down.
  if (gets.empty()) return 0;
  if (int err = apiCommonGet(gets, *direct.vcdMapInode)) {
    KTRACE(Client, Err, "BatchGetForLVcdids: apiCommonGet failed err=%d", err);
    KTRACE(Client, Err, "BatchGetForLVcdids failed with err %d", err);
    return PositiveCode(err);
  }
  const std::shared_ptr<Arena> arenas = ShareArenas(rows[0].get.arena);
  for (const VcdRow& row : rows) {
    ClVcdMapEntryVal entry;
    if (!ParseRow(row, &entry)) {
      KTRACE(Client, Err, "VCD does not exist for cluster %d idx %lu purged 1 err %d", row.index,
             row.cluster.idx(), ENOENT);
      // One missing entry fails the whole batch. Locations added for earlier rows stay in the
      // response, so it must not be used after an error.
      return ENOENT;
    }
    VcdLoc location;
    int err = GetObjectLocationInfo(entry, direct.ecClient.get(), &location);
    if (err == 0) err = BuildVcdLocationInfo(location, locations->add_vcdlocationinfo());
    if (err != 0) {
      KTRACE(Client, Err, "GetObjectLocationInfo failed for vcdid with err %d", err);
      return err;
    }
  }
  return 0;
}

}  // namespace

Task<int> ops::GetVcdLocationsDirect(Op& op, const DirectReader& direct,
                                     const ScanFileClustersResponse& scan, uint64_t end,
                                     tirngateway::GetVcdLocationsResponse* locations) {
  // The identity is set inside the lambda, on the thread that Blocking runs it on, and ends with
  // the lookup.
  const auto lookUp = [&] {
    const ScopedIdentity asProcess(std::nullopt);  // readers need no right to the table
    return BatchGetForLVcdids(direct, scan, end, locations);
  };
  co_return co_await Blocking(op, lookUp);
}

}  // namespace kivo::fs
