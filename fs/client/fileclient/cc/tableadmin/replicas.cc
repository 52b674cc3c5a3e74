// What keeps up with a table (replicas, indexes, change logs), and what it keeps up with.
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tableadmin/admin_call.h"
#include "fs/client/fileclient/cc/tableadmin/replication_stats.h"

namespace kivo::fs {
namespace {

constexpr TableProc kSchema = AdminProc(GetTableSchemaProc, "GetTableAttr");
constexpr TableProc kAdd = AdminProc(TableReplicaAddProc, "AddTableReplica");
constexpr TableProc kAddWithCopy = AdminProc(TableReplicaAddWithCopyProc, "AddTableReplica");
constexpr TableProc kEdit = AdminProc(TableReplicaEditProc, "EditTableReplica");
constexpr TableProc kRemove = AdminProc(TableReplicaRemoveProc, "RemoveTableReplica");
constexpr TableProc kList = AdminProc(TableReplicaListProc, "ListTableReplicas");
constexpr TableProc kAddUpstream = AdminProc(TableUpstreamAddProc, "AddTableUpstream");
constexpr TableProc kRemoveUpstream = AdminProc(TableUpstreamRemoveProc, "RemoveTableUpstream");
constexpr TableProc kListUpstreams = AdminProc(TableUpstreamListProc, "ListTableUpstreams");

// Puts the table's fid into the request here, so a caller fills in only the rest. The same fid
// also tells CallTableServer whose server to ask.
template <class Request, class Response>
int Ask(KivClient& client, const TableProc& proc, const Fid& table, Request* request,
        Response* response) {
  table.Put(request->mutable_tablefid());
  return CallTableServer(client, proc, table, request, response);
}

// The second parameter only selects the overload: the type of the entry decides which list of the
// schema is searched, so IfListed can be written once for replicas and upstreams.
const auto& ListOf(const GetTableSchemaResponse& schema, const TableReplicaDesc&) {
  return schema.replicas();
}
const auto& ListOf(const GetTableSchemaResponse& schema, const TableUpstreamDesc&) {
  return schema.upstreams();
}

// For a request that puts `entry` into one of the two lists. The schema also tells its version.
template <class Desc, class Response>
IsOurs IfListed(const Fid& table, const Desc& entry, Response* response) {
  // The table, the entry and the response pointer are copied into the closure, but not into the
  // coroutine's frame. So the closure must outlive the task it returns, and the response must live
  // as long as the call.
  return [=](Op& op, int refusal) -> Task<int> {
    GetTableSchemaRequest request;
    GetTableSchemaResponse schema;
    table.Put(request.mutable_table());
    // Both lists are requested whichever kind of entry is looked for; ListOf then picks the one
    // that matters.
    request.set_wantreplicas(true);
    request.set_wantupstreams(true);
    const int err = co_await CallTableServer(op, kSchema, table, &request, &schema);
    const auto isSame = [&](const Desc& listed) { return HasAllOf(listed, entry); };
    // A schema that can't be read proves nothing, so the first refusal is returned then too, and
    // not the error of this second call.
    if (err != 0 || std::ranges::none_of(ListOf(schema, entry), isSame)) co_return refusal;
    // The callers read the new version from their own response after a 0. The refused request
    // brought none that counts, so it is filled in from the schema.
    response->set_schemavn(schema.version());
    co_return 0;
  };
}

// What stays as it is sent.
TableReplicaDesc Lasting(TableReplicaDesc desc) {
  // Both fields belong to the request: the state picks the procedure in AddTableReplica, and the
  // source fid is stamped on there. Left in, they would take part in the comparison with the
  // listed entry.
  desc.clear_rstate();
  desc.clear_srctablefid();
  return desc;
}

// The cached indexes go also after a failure: only the reply may have been lost.
template <class Request, class Response>
int ChangeReplicas(KivClient& client, TableProc proc, const Fid& table, Request* request,
                   Response* response, const IsOurs& isOurs = {}) {
  // The procedure is a by-value copy, so the shared constant stays without a check. The copy keeps
  // only a pointer; that is enough because the function object, even a temporary one from the
  // argument list, lives until this call returns. An empty one leaves the pointer as it was.
  if (isOurs) proc.isOurs = &isOurs;
  const int err = Ask(client, proc, table, request, response);
  // Clearing comes after the call, so an index listing that another thread cached while the
  // request was under way is dropped as well.
  client.itab_->CreateOrUpdate(table)->ClearCachedIndexInfo();
  return err;
}

// Returns the error unchanged, so that a caller can log and return in one expression; 0 logs
// nothing. A given reason replaces the system's text, while the number is still printed.
int Logged(const char* what, int err, const char* reason = nullptr) {
  if (err != 0) {
    KTRACE(Client, Err, "%s failed, error %s(%d)", what, reason ? reason : STRERROR(err), err);
  }
  return err;
}

// Its callers come here with E2BIG and pass on the EINVAL that this returns, so the users of
// TableAdmin see EINVAL for a full list.
int TooMany(const char* what, const char* things) {
  KTRACE(Client, Err, "%s failed, number of %s exceeds the maximum supported value (%d).", what,
         things, kMostPerTable);
  return EINVAL;
}

// Turns a failed add into a log line that fits what was being added: an index, a change log or a
// plain replica. Except for E2BIG, the error goes back as it came.
int AddFailed(const TableReplicaDesc& desc, const TableReplicaAddResponse& response, int err) {
  // Tested before the class names, since a full list needs no reason from the response. An index
  // is recognised here by its siinfo, further down by its replica class.
  if (err == E2BIG) {
    return desc.has_siinfo() ? TooMany("AddTableIndex", "indexes") : TooMany(kAdd.name, "replicas");
  }
  // The message is only constructed, not filled, so the two class names read below are the
  // defaults declared for its fields.
  const DBInternalDefaults names;
  if (desc.replicaclassname() == names.replicaclassnameforsindex()) {
    const SIInfo info = response.siinfo();
    return Logged("AddTableIndex", err,
                  info == SI_NOT_SUPPORTED ? " not supported"
                  : info == SI_GATEWAYS_NOT_CONFIGURED
                      ? "gateways not configured or are unreachable"
                  : info == SI_INCL_FIELD_SPANS_MULTI_CF
                      ? "included field data may not span more than one column family"
                      : "");
  }
  if (desc.replicaclassname() == names.replicaclassnameforchangelog()) {
    const ChangelogInfo info = response.cloginfo();
    return Logged("AddTableChangeLog", err,
                  info == CLOG_NOT_SUPPORTED             ? " not supported"
                  : info == CLOG_GATEWAYS_NOT_CONFIGURED ? "gateways not configured"
                                                         : "");
  }
  return Logged(kAdd.name, err);
}

// Replaces the statuses that the table's own container has told by those of the whole volume.
int RebuildStatuses(KivClient& client, const Fid& table, TableReplicaListResponse* listing) {
  // GetTableReplicationStats leaves out the table's own container, whose account is already in the
  // listing. The loop below therefore adds to the volume's sums what that account alone can tell.
  TableActivity all;
  if (int err = client.GetTableReplicationStats(table, &all)) return err;
  for (const TableReplicaStatus& own : listing->replicastatus()) {
    TableReplicaStatus* sum = FindReplicaStatus(&all, own.replicaidx());
    // A replica that no other container has reported gets a new status with just its index;
    // AddToAggReplica then fills in the copy's progress and the errors, and the pending counts
    // stay unset.
    if (!sum) (sum = all.add_replicastatuses())->set_replicaidx(own.replicaidx());
    AddToAggReplica(sum, own);
  }
  // The old statuses go into the local report and vanish with it. Only this list is exchanged; the
  // replicas in the listing stay. An error above returns before this point and leaves the listing
  // as the server sent it.
  listing->mutable_replicastatus()->Swap(all.mutable_replicastatuses());
  return 0;
}

}  // namespace

// Every out parameter may be null. The four that explain a refusal are written on failure too,
// whereas the version is written only on success.
int TableAdmin::AddTableReplica(const Fid& table, const TableReplicaDesc& desc,
                                const TableReplAutoSetupInfo* ainfo, uint64_t* retVN,
                                DirectCopyInfo* dcinfo, ChangelogInfo* cloginfo, SIInfo* siInfo,
                                bool* saysDc) {
  TableReplicaAddRequest request;
  *request.mutable_desc() = desc;
  table.Put(request.mutable_desc()->mutable_srctablefid());
  if (ainfo) {
    *request.mutable_autosetupinfo() = *ainfo;
    // The user is taken out of the copy that is sent; the caller's structure keeps it.
    request.mutable_autosetupinfo()->clear_repluser();
  }
  TableReplicaAddResponse response;
  // Only a replica that is already in the replicating state is added without a copy. Any other
  // state in the description selects the procedure that copies the table first.
  const TableProc& proc = desc.rstate() == REPLICA_STATE_REPLICATING ? kAdd : kAddWithCopy;
  // The response is given twice: the server's reply lands in it, and after a refusal that proves
  // to be our own earlier success, IfListed writes the version into it.
  const int err = ChangeReplicas(client(), proc, table, &request, &response,
                                 IfListed(table, Lasting(desc), &response));
  // Lets a caller tell a server that answered "not supported" from one that said nothing about it,
  // since the next line gives DC_NOT_SUPPORTED for both.
  if (saysDc) *saysDc = response.has_dcinfo();
  if (dcinfo) *dcinfo = response.has_dcinfo() ? response.dcinfo() : DC_NOT_SUPPORTED;
  if (cloginfo) *cloginfo = response.has_cloginfo() ? response.cloginfo() : CLOG_NOT_SUPPORTED;
  if (siInfo) *siInfo = response.has_siinfo() ? response.siinfo() : SI_NOT_SUPPORTED;
  if (err != 0) return AddFailed(desc, response, err);
  if (retVN) *retVN = response.schemavn();
  return 0;
}

int TableAdmin::EditTableReplica(const Fid& table, StringRef cname, StringRef rpath,
                                 bool allowAllCfs, const TableReplicaDesc& desc, uint64_t* retVN,
                                 const StringRef* topicname) {
  TableReplicaEditRequest request;
  request.set_replicaclustername(std::string(cname));
  request.set_replicatablepath(std::string(rpath));
  if (topicname) request.set_replicatopicname(std::string(*topicname));
  request.set_allowallcfs(allowAllCfs);
  *request.mutable_replica() = desc;
  TableReplicaEditResponse response;
  // This is the entry as it should look after the edit, for recognising an edit whose reply was
  // lost. The fields of the description win; those it lacks keep the values by which the replica
  // was addressed. With cname "c1", rpath "/a" and a description that has only the path "/b", the
  // entry looked for has cluster "c1" and path "/b".
  TableReplicaDesc edited = Lasting(desc);
  if (!desc.has_clustername()) edited.set_clustername(request.replicaclustername());
  if (!desc.has_tablepath()) edited.set_tablepath(request.replicatablepath());
  if (topicname && !desc.has_topicname()) edited.set_topicname(request.replicatopicname());
  const int err = ChangeReplicas(client(), kEdit, table, &request, &response,
                                 IfListed(table, edited, &response));
  if (err == 0 && retVN) *retVN = response.schemavn();
  return Logged(kEdit.name, err);
}

int TableAdmin::RemoveTableReplica(const Fid& table, const TableReplicaDesc& desc) {
  TableReplicaRemoveRequest request;
  *request.mutable_desc() = desc;
  TableReplicaRemoveResponse response;
  // No IsOurs is passed, so a refusal is not compared with the schema. The siinfo matters only for
  // the name in the log; indexes and replicas are removed by the same procedure.
  return Logged(desc.has_siinfo() ? "RemoveTableIndex" : kRemove.name,
                ChangeReplicas(client(), kRemove, table, &request, &response));
}

int TableAdmin::ListTableReplicas(const Fid& table, const ReplicaListOptions& options,
                                  TableReplicaListResponse* listResp) {
  if (!listResp) return EINVAL;
  const bool indexes = options.getSindexes;
  InodeRef inode;
  IndexQuery query{.uid = client().GetThreadLocalUserId(),
                   .skipFieldsReadPermCheck = options.skipFieldsReadPermCheck,
                   .getCompactInfo = options.getCompactInfo};
  // A table that does not open only has no cache: the server tells what is wrong with it.
  const bool cached = indexes && client().OpenTableWithFid(table, &inode) == 0;
  // A cached listing is enough only without statistics. When they are wanted, the server is asked
  // even if the cache had an answer.
  if (cached && inode->GetCachedIndexInfo(&query, listResp) && !options.wantStats) return 0;

  TableReplicaListRequest request;
  if (options.wantStats) request.set_wantstats(true);
  request.set_getsindexes(indexes);
  request.set_skipfieldsreadpermcheck(options.skipFieldsReadPermCheck);
  request.set_getcompactinfo(options.getCompactInfo);
  request.set_schemavn(options.vn);
  request.set_siversion(SIndexInfo::v6dot1);
  if (int err = Ask(client(), kList, table, &request, listResp)) {
    return Logged(indexes ? "ListTableIndexes" : kList.name, err);
  }
  // The cache is updated before RebuildStatuses changes the listing, so it holds the server's own
  // reply and not the sums over the volume.
  if (cached) inode->UpdateIndexInfoCache(query, *listResp);
  // The costly round through all containers needs both options. Without them, or when the cid is a
  // snapshot or a mirror, the statuses from the table's own container stand.
  if (!options.refreshNow || !options.wantStats || client().cidCache_->IsSnapOrMirror(table.cid)) {
    return 0;
  }
  return Logged(indexes ? "GetTableIndexStats" : "GetTableReplicationStats",
                RebuildStatuses(client(), table, listResp));
}

// Tries twice, with a schema update in between. Whatever made the first attempt fail is dropped:
// the caller sees the error of the update or that of the second attempt.
int TableAdmin::GetTableIndices(Inode& table, TableReplicaListResponse* results) {
  if (!results) return EINVAL;
  const auto attempt = [&] {
    // The query for the cache and the request to the server both skip the check of field
    // permissions, so either source answers the same question.
    IndexQuery query{.uid = client().GetThreadLocalUserId(), .skipFieldsReadPermCheck = true};
    if (table.GetCachedIndexInfo(&query, results)) return 0;
    TableReplicaListRequest request;
    request.set_getsindexes(true);
    request.set_skipfieldsreadpermcheck(true);
    // Read anew in each attempt. This is what makes the second one different: it sends the version
    // that the inode has after UpdateSchema, not the one that was refused.
    request.set_schemavn(table.schemaVersion());
    request.set_siversion(SIndexInfo::v6dot1);
    return Ask(client(), kList, table.primaryFid_, &request, results);
  };
  if (attempt() == 0) return 0;
  if (int err = table.UpdateSchema()) return err;
  return attempt();
}

int TableAdmin::GetIndexName(const Fid& table, const Fid& index, std::string* name) {
  InodeRef inode;
  if (int err = client().OpenTableWithFid(table, &inode)) {
    KTRACE(LibHdfsApiSupport, Err, "OpenTableWithFid(%s) returned NULL with %d",
           table.Text().c_str(), err);
    return err;
  }
  TableReplicaListResponse listing;
  if (int err = GetTableIndices(*inode, &listing)) return err;
  for (const TableReplicaDesc& replica : listing.replicas()) {
    const FidMsg& fid = replica.siinfo().indexfid();
    // A missing part of a fid would read as 0 and could match by accident, so incomplete ones are
    // passed over. That also skips plain replicas, whose siinfo is empty.
    if (!fid.has_cid() || !fid.has_cinum() || !fid.has_uniq() || Fid(fid) != index) continue;
    // The index is found but has no name. No other entry is tried, and the caller gets ENOENT with
    // `name` untouched.
    if (!replica.siinfo().has_indexname()) break;
    *name = replica.siinfo().indexname();
    return 0;
  }
  return ENOENT;
}

int TableAdmin::AddTableUpstream(const Fid& table, const TableUpstreamDesc& desc, uint64_t* retVN) {
  TableUpstreamAddRequest request;
  *request.mutable_desc() = desc;
  TableUpstreamAddResponse response;
  // Needs a name of its own, since the procedure below stores only its address and the call must
  // still find it there. The description is compared whole, without the trimming that Lasting does
  // for replicas.
  const IsOurs isOurs = IfListed(table, desc, &response);
  TableProc proc = kAddUpstream;
  proc.isOurs = &isOurs;
  if (int err = Ask(client(), proc, table, &request, &response)) {
    return err == E2BIG ? TooMany(kAddUpstream.name, "upstreams") : Logged(kAddUpstream.name, err);
  }
  if (retVN) *retVN = response.schemavn();
  // Done only after a success, or after a refusal that IfListed recognised as one, because both
  // leave the new version in the response. Nothing after it can turn the result into a failure.
  RefreshSchemaOnAllTablets(*client().itab_->CreateOrUpdate(table), response.schemavn());
  return 0;
}

int TableAdmin::RemoveTableUpstream(const Fid& table, const TableUpstreamDesc& desc) {
  TableUpstreamRemoveRequest request;
  *request.mutable_desc() = desc;
  TableUpstreamRemoveResponse response;
  // As with replicas, a refused removal is reported as it is and not checked against the schema.
  return Logged(kRemoveUpstream.name, Ask(client(), kRemoveUpstream, table, &request, &response));
}

int TableAdmin::ListTableUpstreams(const Fid& table, TableUpstreamListResponse* listResp) {
  if (!listResp) return EINVAL;
  TableUpstreamListRequest request;
  return Logged(kListUpstreams.name, Ask(client(), kListUpstreams, table, &request, listResp));
}

}  // namespace kivo::fs
