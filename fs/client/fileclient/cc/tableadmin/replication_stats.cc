#include "fs/client/fileclient/cc/tableadmin/replication_stats.h"

#include <algorithm>

#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/table/error_text.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/client/fileclient/cc/tableadmin/admin_call.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {
namespace {

constexpr TableProc kStats = AdminProc(TableReplicaStatsProc, "GetTableReplicationStatsOnCid");
constexpr TableProc kSyncState = {.program = DBServerProgramId,
                                  .procedure = TabletBucketReplTimeRequestProc,
                                  .name = "DBCheckTabletSyncStateRPC",
                                  .movedIsFinal = true};

struct TableReplicationStatsOnCidWA {
  KivClient* client;
  Fid tFid;
  uint32_t cid;
  TableReplicaStatsRequest req;
  int err = 0;
  TableActivity treport = {};
};

void TableReplicationStatsOnCidCB(TableReplicationStatsOnCidWA* wa) {
  TableReplicaStatsResponse response;
  wa->err = wa->client->GetTableReplicationStatsOnCid(wa->tFid, wa->cid, &wa->req, &response,
                                                      &wa->treport);
}

void Combine(const TableReplicaStatus& more, TableReplicaStatus* sum) {
  const uint32_t a = sum->minpendingts();  // 0: nothing is pending
  const uint32_t b = more.minpendingts();
  sum->set_minpendingts(a != 0 && b != 0 ? std::min(a, b) : std::max(a, b));
  sum->set_maxpendingts(std::max(sum->maxpendingts(), more.maxpendingts()));
  sum->set_bucketspending(sum->bucketspending() + more.bucketspending());
  sum->set_asyncbuckets(sum->asyncbuckets() + more.asyncbuckets());
  sum->set_bytespending(sum->bytespending() + more.bytespending());
  sum->set_putspending(sum->putspending() + more.putspending());
  for (const ExtendedError& error : more.eerrors()) {
    const auto same = [&](const ExtendedError& known) { return known.ecode() == error.ecode(); };
    if (std::none_of(sum->eerrors().begin(), sum->eerrors().end(), same)) {
      *sum->add_eerrors() = error;
    }
  }
}

}  // namespace

TableReplicaStatus* FindReplicaStatus(TableActivity* report, uint32_t replicaidx) {
  for (TableReplicaStatus& status : *report->mutable_replicastatuses()) {
    if (status.replicaidx() == replicaidx) return &status;
  }
  return nullptr;
}

void MergeTableActivityReports(const TableActivity& curReport, TableActivity* aggrReport) {
  for (const TableReplicaStatus& status : curReport.replicastatuses()) {
    if (TableReplicaStatus* sum = FindReplicaStatus(aggrReport, status.replicaidx())) {
      Combine(status, sum);
    } else {
      *aggrReport->add_replicastatuses() = status;
    }
  }
}

void AddToAggReplica(TableReplicaStatus* aggReplica, const TableReplicaStatus& nameCtrReplica) {
  aggReplica->set_copytablecompletionpct(nameCtrReplica.copytablecompletionpct());
  aggReplica->mutable_eerrors()->MergeFrom(nameCtrReplica.eerrors());
}

int TableAdmin::GetTableReplicationStatsOnCid(const Fid& table, uint32_t cid,
                                              TableReplicaStatsRequest* req,
                                              TableReplicaStatsResponse* resp,
                                              TableActivity* treport) {
  table.Put(req->mutable_tablefid());
  req->set_cid(cid);
  if (int err = CallTableServer(client(), kStats, Fid(cid, 0, 0), req, resp)) {
    KTRACE(Client, Err, "TableReplicaStatsProc failed error %s(%d) on cid %u", STRERROR(err), err,
           cid);
    return err;
  }
  *treport = resp->treport();
  return 0;
}

int TableAdmin::GetTableReplicationStats(const Fid& table, TableActivity* retReport) {
  if (!retReport) return EINVAL;
  CidCache& cache = *client().cidCache_;
  TableReplicaStatsRequest request;
  if (int err = client().AddCredentials(request.mutable_creds())) return err;
  for (uint32_t start = 0;;) {
    diva::VolumeContainersMapResponse page;
    if (int err = cache.divas().ListVolumeContainers(table.cid, start, &page)) return err;
    std::vector<TableReplicationStatsOnCidWA> batch;
    uint32_t next = 0;
    for (const diva::ContainerInfo& info : page.containers()) {
      const uint32_t cid = info.containerid();
      cache.AddContainerInfo(cid, info, "GetTableReplicationStats");
      if (cid != table.cid) batch.push_back({&client(), table, cid, request});
      next = cid + 1;
    }
    RunOnWriteQueue(batch, TableReplicationStatsOnCidCB);
    for (auto wa = batch.rbegin(); wa != batch.rend(); ++wa) {
      if (wa->err != 0) return wa->err;
      MergeTableActivityReports(wa->treport, retReport);
    }
    if (!page.hasmorecontainers()) return 0;
    if (next <= start) return EPROTO;
    start = next;
  }
}

int TableAdmin::DBCheckTabletSyncStateRPC(Inode& table, TabletBucketReplTimeRequest* req,
                                          TabletBucketReplTimeResponse* resp) {
  const Fid tablet = req->tabletfid();
  const int err = CallTableServer(client(), kSyncState, tablet, req, resp);
  if (err != 0 && !Reroute::Moved(err)) {
    KTRACE(Client, Err, "DBCheckTabletSyncStateRPC failed for table %s, error = %s, pfid %s",
           table.name().c_str(), ErrorString(table, "", err, nullptr).c_str(),
           tablet.Text().c_str());
  }
  return err;
}

int TableAdmin::HaveIndexesSynced(Inode& table, int64_t maxPutTs, bool* synced,
                                  int64_t* estWaitMs) {
  if (!synced || !estWaitMs) return EINVAL;
  TableReplicaListResponse listing;
  const ReplicaListOptions options{
      .wantStats = true, .getSindexes = true, .vn = table.schemaVersion()};
  if (int err = ListTableReplicas(table.primaryFid_, options, &listing)) {
    KTRACE(Client, Err, "ListTableReplicas failed err: %d", err);
    return err;
  }
  int64_t oldest = INT64_MAX;
  int64_t newest = maxPutTs;
  for (const TableReplicaStatus& index : listing.replicastatus()) {
    oldest = std::min(oldest, index.lastreplicatedputts());
    newest = std::max(newest, index.lastreplicatedputts());
  }
  *synced = newest <= oldest;
  *estWaitMs = TimeBehind(oldest, newest);
  return 0;
}

}  // namespace kivo::fs
