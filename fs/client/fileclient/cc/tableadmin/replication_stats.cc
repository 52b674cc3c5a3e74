/*
 * Adds up how far a table's replication has come over all containers of its volume, and judges
 * whether its indexes have caught up. The volume's containers are listed page by page; those of a
 * page, except the table's own, are asked side by side, and their replies are merged by replica
 * index into the caller's report. That report is added to and not cleared, so it has to come in
 * empty for a plain total. The check of the indexes does not take this way: it relies on the
 * statuses that come with the replica listing.
 */
#include "fs/client/fileclient/cc/tableadmin/replication_stats.h"

#include <algorithm>

#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tableadmin/admin_call.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {
namespace {

constexpr TableProc kStats = AdminProc(TableReplicaStatsProc, "GetTableReplicationStatsOnCid");

// The table's fid is taken by value, because a coroutine may go on after its caller's arguments
// are gone. The response must stay in place until the task has ended.
Task<int> GetStats(Op& op, Fid table, uint32_t cid, TableReplicaStatsResponse* response) {
  TableReplicaStatsRequest request;
  table.Put(request.mutable_tablefid());
  request.set_cid(cid);
  // The fid with only a cid addresses the container; the table it is asked about stands in the
  // request.
  const int err = co_await CallTableServer(op, kStats, Fid(cid, 0, 0), &request, response);
  if (err != 0) {
    KTRACE(Client, Err, "TableReplicaStatsProc failed error %s(%d) on cid %u", STRERROR(err), err,
           cid);
  }
  co_return err;
}

void Combine(const TableReplicaStatus& more, TableReplicaStatus* sum) {
  const uint32_t a = sum->minpendingts();  // 0: nothing is pending
  const uint32_t b = more.minpendingts();
  // Zero must not win as the smaller time. So 40 and 50 give 40, but 0 and 50 give 50, and two
  // zeros stay 0.
  sum->set_minpendingts(a != 0 && b != 0 ? std::min(a, b) : std::max(a, b));
  sum->set_maxpendingts(std::max(sum->maxpendingts(), more.maxpendingts()));
  sum->set_bucketspending(sum->bucketspending() + more.bucketspending());
  sum->set_asyncbuckets(sum->asyncbuckets() + more.asyncbuckets());
  sum->set_bytespending(sum->bytespending() + more.bytespending());
  sum->set_putspending(sum->putspending() + more.putspending());
  for (const ExtendedError& error : more.eerrors()) {
    // Errors count as the same by code alone, and the one that came first is kept with its
    // details.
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
  // Appends without comparing codes, unlike Combine.
  aggReplica->mutable_eerrors()->MergeFrom(nameCtrReplica.eerrors());
}

int TableAdmin::GetTableReplicationStats(const Fid& table, TableActivity* retReport) {
  if (!retReport) return EINVAL;
  CidCache& cache = *client().cidCache_;
  for (uint32_t start = 0;;) {
    diva::VolumeContainersMapResponse page;
    // An error here or in the round below ends the walk, and what earlier pages gave stays in the
    // report.
    if (int err = cache.divas().ListVolumeContainers(table.cid, start, &page)) return err;
    std::vector<uint32_t> others;
    uint32_t next = 0;
    for (const diva::ContainerInfo& info : page.containers()) {
      const uint32_t cid = info.containerid();
      cache.AddContainerInfo(cid, info, "GetTableReplicationStats");
      if (cid != table.cid) others.push_back(cid);
      // The next page starts after the last container of this one: a page with 5 and 9 continues
      // at 10.
      next = cid + 1;
    }
    // Sized before the tasks start, as each writes through a pointer to its own element. Neither
    // vector may change until AskSideBySide returns.
    std::vector<TableReplicaStatsResponse> replies(others.size());
    const auto ask = [&](Op& op, size_t i) { return GetStats(op, table, others[i], &replies[i]); };
    if (int err = AskSideBySide(client(), table, others.size(), ask)) return err;
    // Goes from the last reply to the first. Fields that are not combined stay as the first merged
    // report had them, so within a page the last container that knows a replica decides them.
    for (auto reply = replies.rbegin(); reply != replies.rend(); ++reply) {
      MergeTableActivityReports(reply->treport(), retReport);
    }
    if (!page.hasmorecontainers()) return 0;
    // A server that promises more but sends an empty page leaves `next` at 0. Without this check
    // the loop would ask for the same page forever.
    if (next <= start) return EPROTO;
    start = next;
  }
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
  // Starts at the largest value, so a table without indexes counts as synced with no wait. An
  // index that is ahead raises the goal for the others: with maxPutTs 100 and indexes at 90 and
  // 120, oldest is 90 and newest 120, which is not synced and 30 behind.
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
