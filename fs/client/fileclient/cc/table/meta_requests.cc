// Requests that tell what a table is made of: attributes, families, tablets.

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/fileclient/cc/table/table_state.h"
#include "fs/common/errors.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

constexpr TableProc kOpenAttrs{DBServerProgramId, GetTableOpenAttrsProc, "FetchTableOpenAttrs"};
constexpr TableProc kFamilies{DBServerProgramId, ColumnFamilyScanProc, "ListColumnFamily"};
constexpr TableProc kAttr{DBServerProgramId, GetTableSchemaProc, "GetTableAttr",
                          TableProc::kAnyCopy};
constexpr TableProc kLookup{DBServerProgramId, TabletLookupProc, "LookupTablet",
                            TableProc::kAnyCopy};
constexpr TableProc kPartitions{DBServerProgramId, GetPartitionSplitsProc, "LookupPartitionRPC"};
constexpr TableProc kStat{DBServerProgramId, TabletStatProc, "TabletStat"};

// Without `numFids` it asks for one.
Task<int> AskForTablets(Op& op, Inode& table, StringRef key, uint32_t numFids,
                        TabletLookupResponse* resp) {
  TabletLookupRequest req;
  table.primaryFid_.Put(req.mutable_table());
  req.mutable_key()->assign(key);
  if (numFids != 0) req.set_numfids(numFids);
  req.set_schemaversionpri(table.schemaVersionPri());
  const int err = co_await CallTableServer(op, kLookup, table.primaryFid_, &req, resp);
  // A stale table fid casts doubt on the schema too, so it is expired here, for single lookups and
  // for lists alike.
  if (err == ESTALE) table.tableState().ExpireSchema();
  if (err != 0) co_return err;
  for (const TabletDesc& desc : resp->desc()) {
    // Done for every tablet in the reply, before LookUpTablet has checked that the first one holds
    // the key.
    if (desc.has_rwcid()) op.client().cidCache_->AddSnapMapEntry(desc.fid().cid(), desc.rwcid());
  }
  co_return 0;
}

// Fills in the partitions of a tablet whose fid is already known. On failure the entry is left as
// it was, and ESTALE tells the caller that the fid itself has to be looked up again.
Task<int> LookupPartitions(Op& op, Inode& table, TabletEntry* tablet) {
  const SlowTimer timer;
  GetPartitionSplitsRequest req;
  GetPartitionSplitsResponse resp;
  tablet->fid.Put(req.mutable_tablet());
  if (int err = co_await CallTableServer(op, kPartitions, tablet->fid, &req, &resp)) {
    KTRACE(Client, Err, "LookupPartitionRPC failed for table name=%s, tablet fid = %s, error = %d",
           table.name().c_str(), tablet->fid.Text().c_str(), err);
    co_return err;
  }
  // Sets the value even when the reply lists no keys, so a tablet without partitions differs from
  // one that was not asked.
  tablet->partitionStartKeys.emplace(resp.startkeys().begin(), resp.startkeys().end());
  if (const long millis = timer.Slow()) {
    KTRACE(Client, Err, "LookupPartition RPC for table %s  tablet %stook %ld ms",
           table.name().c_str(), tablet->fid.Text().c_str(), millis);
  }
  co_return 0;
}

}  // namespace

int TableClient::FetchOpenTableAttrs(const Fid& table, bool wantBasicAttrs, bool wantBasicStats,
                                     GetTableOpenAttrsResponse* resp) {
  GetTableOpenAttrsRequest req;
  table.Put(req.mutable_table());
  req.set_wantbasicattrs(wantBasicAttrs);
  req.set_wantbasicstats(wantBasicStats);
  // This overload takes the client and returns the result directly, so no Op is needed as it is
  // for the wrappers that wait on a task.
  const int err = CallTableServer(client(), kOpenAttrs, table, &req, resp);
  if (err != 0) KTRACE(Client, Err, "FetchOpenTableAttrs failed for fid %s", table.Text().c_str());
  return err;
}

// The fid is taken by value because a coroutine keeps a reference parameter as a reference, which
// could dangle while it is suspended. `resp` is only pointed to and must outlive the task.
Task<int> ops::ListColumnFamily(Op& op, Fid table, bool wantAces, bool wantBasicStats,
                                ColumnFamilyScanResponse* resp) {
  ColumnFamilyScanRequest req;
  table.Put(req.mutable_table());
  req.set_wantaces(wantAces);
  req.set_wantbasicstats(wantBasicStats);
  if (int err = co_await CallTableServer(op, kFamilies, table, &req, resp)) {
    KTRACE(Client, Err, "ColumnFamilyScan failed, error %s(%d)", STRERROR(err), err);
    co_return err;
  }
  // A server may fill only `sflist`. Its families are then wrapped one by one, so callers need
  // read only `cfattrlist`; entries made this way carry `schfamily` and nothing else. With both
  // lists empty the result is an empty list and still success.
  if (!resp->cfattrlist().empty()) co_return 0;
  for (const SchemaFamily& family : resp->sflist()) {
    *resp->add_cfattrlist()->mutable_schfamily() = family;
  }
  co_return 0;
}

int TableClient::ListColumnFamily(const Fid& table, bool wantAces, bool wantBasicStats,
                                  ColumnFamilyScanResponse* resp) {
  Op op(client());
  return op.Wait(ops::ListColumnFamily(op, table, wantAces, wantBasicStats, resp));
}

Task<int> ops::GetTableAttr(Op& op, Fid table, bool wantUpstreams, bool wantLcFields,
                            GetTableSchemaResponse* resp) {
  GetTableSchemaRequest req;
  table.Put(req.mutable_table());
  req.set_wantcfs(false);
  req.set_wantattr(true);
  // `wantLcFields` overrides the rest: with both arguments true the request asks for replicas, but
  // for neither aces nor upstreams. With `wantUpstreams` alone it asks for aces and upstreams.
  req.set_wantaces(!wantLcFields);
  if (wantLcFields) req.set_wantreplicas(true);
  req.set_wantupstreams(wantUpstreams && !wantLcFields);
  if (int err = co_await CallTableServer(op, kAttr, table, &req, resp)) {
    KTRACE(Client, Err, "GetTableAttr failed for table error %s(%d) for fid %s", STRERROR(err), err,
           table.Text().c_str());
    co_return err;
  }
  // These two flags belong to the client, not to the table, so the latest successful reply for any
  // table decides them, also when it turns them off.
  op.client().dbStreamsV6SupportEnabled_ = resp->dbstreamsv6supportenabled();
  op.client().dbStreamsV6dot1SupportEnabled_ = resp->dbstreamsv6dot1supportenabled();
  // Callers find in the reply the fid they asked with, whatever the server put there.
  table.Put(resp->mutable_tablefid());
  co_return 0;
}

int TableClient::GetTableAttr(const Fid& table, bool wantUpstreams, bool wantLcFields,
                              GetTableSchemaResponse* resp) {
  Op op(client());
  return op.Wait(ops::GetTableAttr(op, table, wantUpstreams, wantLcFields, resp));
}

Task<int> ops::GetTabletsRPC(Op& op, Inode& table, StringRef key, uint32_t numFids,
                             TabletLookupResponse* resp) {
  // The tablets are passed on as they came. Unlike LookUpTablet, nothing here checks that they
  // cover `key`, so that is left to the caller.
  const int err = co_await AskForTablets(op, table, key, numFids, resp);
  if (err != 0) {
    KTRACE(Client, Err,
           "GetTabletsRPC failed for key=[%s], table name=%s, table fid = %s, error = %d",
           PrintableKey(key).c_str(), table.name().c_str(), table.primaryFid_.Text().c_str(), err);
  }
  co_return err;
}

int TableClient::GetTabletsRPC(Inode& table, StringRef key, uint32_t numFids,
                               TabletLookupResponse* resp) {
  Op op(client());
  return op.Wait(ops::GetTabletsRPC(op, table, key, numFids, resp));
}

static Task<int> LookUpTablet(Op& op, Inode& table, StringRef key, TabletEntry* tablet) {
  const SlowTimer timer;
  TabletLookupResponse resp;
  int err = co_await AskForTablets(op, table, key, 0, &resp);
  // The emptiness test has to come first, as `desc(0)` needs an element. The end key is exclusive:
  // for key "x" a reply of g-x is refused with EPROTO. Only the first tablet is looked at.
  if (err == 0 &&
      (resp.desc().empty() || !InRange(resp.desc(0).startkey(), resp.desc(0).endkey(), key))) {
    err = EPROTO;
  }
  if (err != 0) {
    KTRACE(Client, Err, "LookupTabletRPC failed for key=[%s], table name=%s, table fid = %s",
           PrintableKey(key).c_str(), table.name().c_str(), table.primaryFid_.Text().c_str());
    KTRACE(Client, Err, " -> error %s(%d)", STRERROR(err), err);
    co_return err;
  }
  *tablet = TabletEntry(resp.desc(0));
  if (const long millis = timer.Slow()) {
    KTRACE(Client, Err, "LookupTablet RPC for table %s tablet %s took %ld ms", table.name().c_str(),
           tablet->fid.Text().c_str(), millis);
  }
  co_return 0;
}

Task<int> ops::LookupTabletRPC(Op& op, Inode& table, StringRef key, TabletEntry* tablet,
                               bool isIncrBL) {
  // Waits grow by 100 ms with each try. Ten stale answers mean nine waits, 100 + 200 + ... + 900 =
  // 4500 ms, and the tenth is returned at once as ESTALE.
  constexpr int kTries = 10;
  for (int tries = 1;; ++tries) {
    const int err = co_await LookUpTablet(op, table, key, tablet);
    // An error of the tablet lookup itself ends the loop, even ESTALE, which there concerns the
    // table's fid and not the tablet's. Only a stale answer about partitions is worth another
    // round.
    if (err != 0 || !isIncrBL) co_return err;
    const int stale = co_await LookupPartitions(op, table, tablet);
    // The tablet has split, merged or moved since.
    if (stale != ESTALE || tries == kTries) co_return stale;
    (void)co_await Delay(op, std::chrono::milliseconds(100) * tries);
  }
}

int TableClient::LookupTabletRPC(Inode& table, StringRef key, TabletEntry* tablet, bool isIncrBL) {
  Op op(client());
  return op.Wait(ops::LookupTabletRPC(op, table, key, tablet, isIncrBL));
}

// Makes a single attempt with the fid in `tablet`. On ESTALE the caller has to find the tablet
// again, as LookupTabletRPC does.
int TableClient::LookupPartitionRPC(Inode& table, TabletEntry* tablet) {
  Op op(client());
  return op.Wait(LookupPartitions(op, table, tablet));
}

int TableClient::TabletStat(const Fid& tablet, TabletStatResponse* resp) {
  TabletStatRequest req;
  tablet.Put(req.mutable_tablet());
  // The request is directed by the tablet's own fid, as with partitions, whereas lookups go by the
  // table's primary fid.
  const int err = CallTableServer(client(), kStat, tablet, &req, resp);
  if (err != 0) {
    KTRACE(Client, Err, "TabletStat failed, error %s(%d), tablet %s", STRERROR(err), err,
           tablet.Text().c_str());
  }
  return err;
}

}  // namespace kivo::fs
