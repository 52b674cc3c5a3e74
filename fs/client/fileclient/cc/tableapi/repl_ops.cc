// The ten operations of replication.
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/client/fileclient/cc/tableapi/repl.h"
#include "fs/client/fileclient/cc/tableops/admin.h"
#include "include/kivo/hb.h"

namespace kivo::fs {

// Runs replication operations on a thread pool and reports each through the caller's callback. An
// exported function builds a start step, either on the caller's descriptor or on a handle made for
// the call, and Start queues it. On the pool, doWork creates a Run, whose Do resolves the tables,
// acts for the user at the right cluster, sends the request and translates the error. A descriptor
// is marked by isInq from before it is queued until just before its callback. A listing lives
// inside the Run, so its iterator is good only during the callback.
int pelq_set_cluster_table(StringRef rawpath, std::string* cluster, std::string* path) {
  bool namesCluster = false;
  std::string name = parseClusterName(rawpath, &namesCluster);
  // For /kivo/c1/t the search starts at 6, past the prefix, finds the slash at 8 and leaves /t as
  // the path. Extra slashes before the cluster are skipped. A path that names no cluster is kept
  // whole.
  const size_t start =
      namesCluster ? rawpath.find('/', rawpath.find_first_not_of('/', strlen("/kivo/"))) : 0;
  // A cluster without a table, such as /kivo/c1, has no further slash and is refused. The outputs
  // are written only on success.
  if (name.empty() || start == rawpath.npos) return -1;
  *cluster = std::move(name);
  *path = rawpath.substr(start);
  return 0;
}

// If the client is found but the table does not open, `client` stays set while the call fails.
// Reach relies on this to tell the two failures apart.
int pelq_set_client_inode(const std::string& cluster, const std::string& path, const UserRef& user,
                          ClientLease* client, InodeRef* inode) {
  if (int err = GetKivClient(cluster.c_str(), client)) return err;
  return OpenTableAs(user, **client, path, inode);
}

namespace {

using Type = PELQ_REPL_OP_TYPE;

int Fail(const char* text, int code) {
  KTRACE(LibHdfsApi, Err, "%s", text);
  return code;
}

// How far Reach takes a table: left empty, split into cluster and path, or also opened. Only an
// opened Side has a client and an inode that may be dereferenced.
enum Use { kUnused, kNamed, kOpened };

// One of the tables of an operation.
struct Side {
  // A template because replica and upstream messages are different types with the same naming
  // fields.
  template <class Desc>
  void NameIn(Desc* desc) const {
    desc->set_clustername(cluster);
    desc->set_tablepath(path);
  }
  const Fid& fid() const { return inode->primaryFid_; }

  std::string cluster;
  std::string path;
  ClientLease client;
  InodeRef inode;
};

// One run of an operation, on a thread of the pool.
class Run {
 public:
  // Keeps a reference to the parameters but its own copy of the user. The handle that holds
  // `param` must therefore outlive the work in Do.
  Run(const KivoDBReplParam& param, UserRef user) : param_(param), user_(std::move(user)) {}

  int Do(Type type);
  // Null unless a list request was reached. It is created before the request is sent, so it can be
  // there even when the request failed.
  TableListResponse* listing() { return listing_ ? &*listing_ : nullptr; }

 private:
  int Reach(const char* rawpath, Use use, const char* what, int code, Side* side);
  // What follows goes to that table's cluster.
  int TurnTo(const Side& side) { return ActFor(user_, *side.client); }
  int ReadAttributes(const Side& side, GetTableSchemaResponse* attributes);
  template <class Desc>
  int Identify(const Side& side, Desc* desc);
  int Describe(const GetTableSchemaResponse& source, TableReplicaDesc* desc) const;
  int Add(TableReplicaDesc* desc, const TableReplAutoSetupInfo* setUp);
  int Edit(const TableReplicaDesc& desc, bool allowAllCfs);
  int SetPaused(bool paused);
  TableListResponse& NewListing(const Side& side, bool ofUpstreams);

  int AddReplica();
  int AddUpstream();
  int RemoveReplica();
  int RemoveUpstream();
  int Pause() { return SetPaused(true); }
  int Resume() { return SetPaused(false); }
  int EditReplica();
  int ListReplicas();
  int ListUpstreams();
  int SetUpAutomatically();

  const KivoDBReplParam& param_;
  const UserRef user_;
  Side source_;
  Side replica_;
  // This and saysDc_ are filled in by AddTableReplica and read afterwards by SetUpAutomatically;
  // the starting values show that no request has got that far.
  DirectCopyInfo dcinfo_ = DC_NOT_DETERMINED;
  bool saysDc_ = false;  // the server, and not the client for it
  std::optional<TableListResponse> listing_;
};

// Resolves both tables as the row for the type demands, then sends the request. Source problems
// are reported before replica problems.
int Run::Do(Type type) {
  struct Steps {
    Use source;
    Use replica;
    int (Run::*request)();
    // With EEXIST as the answer, an add that meets EEXIST returns the specific code, and 0 passes
    // through unchanged. Rows that leave both at 0 turn 0 into 0, so success stays success.
    int answer = 0;  // of the server, that has a code of its own
    int code = 0;
  };
  static constexpr Steps kSteps[] = {
      // in the order of their types
      {kOpened, kOpened, &Run::AddReplica, EEXIST, PELQ_ERR_REPLICA_EXISTS},
      {kOpened, kOpened, &Run::AddUpstream, EEXIST, PELQ_ERR_UPSTREAM_EXISTS},
      {kOpened, kNamed, &Run::RemoveReplica, ENOENT, PELQ_ERR_NO_SUCH_REPLICA},
      {kNamed, kOpened, &Run::RemoveUpstream, ENOENT, PELQ_ERR_NO_SUCH_UPSTREAM},
      {kOpened, kNamed, &Run::Pause},
      {kOpened, kNamed, &Run::Resume},
      {kOpened, kNamed, &Run::EditReplica},
      {kOpened, kUnused, &Run::ListReplicas},
      {kUnused, kOpened, &Run::ListUpstreams},
      {kOpened, kNamed, &Run::SetUpAutomatically},
  };
  // The enum value is the row number, so a type added or moved in the enum needs the same change
  // in the table.
  const Steps& steps = kSteps[static_cast<int>(type)];
  int err = Reach(param_.table, steps.source, "source table", PELQ_ERR_SOURCE_TABLE, &source_);
  if (err != 0) return err;
  err = Reach(param_.replica, steps.replica, "replica table", PELQ_ERR_REPLICA_TABLE, &replica_);
  if (err != 0) return err;
  // Compares the split names, so two spellings of one path are caught if they yield the same
  // cluster and path. In list operations one side is empty while the other has a cluster, so they
  // cannot match.
  if (source_.cluster == replica_.cluster && source_.path == replica_.path) {
    return Fail("Error source and replica are the same table", PELQ_ERR_SAME_TABLE);
  }
  // The request goes to the source's cluster if the source is opened, otherwise to the replica's.
  // A request that needs another cluster has to turn to it itself.
  err = TurnTo(steps.source == kOpened ? source_ : replica_);
  if (err == 0) err = (this->*steps.request)();
  return err == ENOSYS ? PELQ_ERR_NO_REPLICATION : err == steps.answer ? steps.code : err;
}

// `code` is the error for this particular table, `what` its name in the trace. A named table is
// not contacted at all, so it need not exist.
int Run::Reach(const char* rawpath, Use use, const char* what, int code, Side* side) {
  if (use == kUnused) return 0;
  if (pelq_set_cluster_table(rawpath, &side->cluster, &side->path) != 0) {
    KTRACE(LibHdfsApi, Err, "%s not valid", what);
    return code;
  }
  if (use == kNamed ||
      pelq_set_client_inode(side->cluster, side->path, user_, &side->client, &side->inode) == 0) {
    return 0;
  }
  // The table is not to blame if the process may not act for the user there.
  if (int err = side->client ? TurnTo(*side) : 0) return err;
  KTRACE(LibHdfsApi, Err, "%s cannot open", what);
  return code;
}

// Wrapped in AsUser for this side's own client, since the table may be in another cluster than the
// one Do turned to.
int Run::ReadAttributes(const Side& side, GetTableSchemaResponse* attributes) {
  return AsUser(user_, *side.client, [&] {
    return side.client->GetTableAttr(side.fid(), /*wantUpstreams=*/false, /*wantLcFields=*/false,
                                     attributes);
  });
}

// Fills in name and uuid. The uuid is read from the table itself, so the side must be opened;
// operations on a merely named table send no uuid.
template <class Desc>
int Run::Identify(const Side& side, Desc* desc) {
  GetTableSchemaResponse attributes;
  if (int err = ReadAttributes(side, &attributes)) return err;
  side.NameIn(desc);
  desc->set_tableuuid(attributes.uuid());
  return 0;
}

// The columns and options. A family that the source lacks is refused, also one that is not sent.
int Run::Describe(const GetTableSchemaResponse& source, TableReplicaDesc* desc) const {
  // Maps family names to ids, because the message carries ids while callers give names. Both lists
  // of the response are read, and the second wins if a name is in both.
  std::map<std::string, int> ids;
  for (const SchemaFamily& family : source.sflist()) ids[family.name()] = family.id();
  for (const ColumnFamilyAttr& family : source.cfattrlist()) {
    ids[family.schfamily().name()] = family.schfamily().id();
  }
  for (const auto& [family, names] : param_.cfmap) {
    if (!ids.contains(family)) {
      return Fail("Error specified column family not in the source table", PELQ_ERR_NO_SUCH_COLUMN);
    }
    // With all families allowed the names are still checked above, but no columns are sent.
    if (param_.allowAllCf) continue;
    Qualifier* columns = desc->add_qualifiers();
    // A family with no names is sent with its id alone, which stands for the whole family.
    columns->set_family(ids[family]);
    for (const std::string& name : names) columns->add_qualifiers(name);
  }
  for (const auto& [named, sent] : kReplCompressions) {
    // An unset optional equals no number, so a compression that was not chosen, or has no pair in
    // the table, is not sent.
    if (param_.compress == static_cast<int32_t>(named)) desc->set_compressonwire(sent);
  }
  // Options the caller did not set stay absent from the message instead of being sent as false.
  if (param_.encrpt) desc->set_encryptonwire(*param_.encrpt);
  if (param_.pause) desc->set_ispaused(*param_.pause);
  if (param_.throttle) desc->set_throttle(*param_.throttle);
  if (param_.sync) desc->set_synchronous(*param_.sync);
  return 0;
}

// Shared by the plain add, which passes a null setUp, and the automatic setup. `desc` arrives with
// the replica already named, and the source's columns and options are added here.
int Run::Add(TableReplicaDesc* desc, const TableReplAutoSetupInfo* setUp) {
  GetTableSchemaResponse source;
  if (int err = ReadAttributes(source_, &source)) return err;
  // Only the plain add refuses a source in bulk load; the automatic setup sends a state that waits
  // for the bulk load instead.
  if (!setUp && source.attr().bulkload()) {
    return Fail("Error source table bulkload flag is true", PELQ_ERR_BULK_LOAD);
  }
  if (int err = Describe(source, desc)) return err;
  desc->set_replicaclassname("KivoDB");
  uint64_t vn = 0;
  const int err = source_.client->AddTableReplica(source_.fid(), *desc, setUp, &vn, &dcinfo_,
                                                  nullptr, nullptr, &saysDc_);
  // Passes on the version that the add returned. The outcome of the refresh is not looked at, so
  // the add still counts as done.
  if (err == 0) source_.client->RefreshSchemaOnAllTablets(*source_.inode, vn);
  return err;
}

int Run::AddReplica() {
  TableReplicaDesc desc;
  const int err = Identify(replica_, &desc);
  return err != 0 ? err : Add(&desc, nullptr);
}

int Run::SetUpAutomatically() {
  TableReplicaDesc desc;
  // The replica is only named here and not opened, so there is no uuid to send.
  replica_.NameIn(&desc);
  desc.set_rstate(REPLICA_STATE_WAIT_TILL_BULKLOAD);
  TableReplAutoSetupInfo setUp;
  setUp.set_multimaster(param_.multimaster);
  setUp.set_useexistingreplica(param_.ereplica);
  const int err = Add(&desc, &setUp);
  // A failure before the request, such as an unknown column, leaves saysDc_ false and keeps its
  // own error. Success, ENOSYS or an answer from the server about direct copy lets dcinfo_ decide
  // instead.
  const bool isAboutCopy = err == 0 || err == ENOSYS || saysDc_;
  // So even err == 0 becomes an error if direct copy is not enabled, and ENOSYS is replaced here
  // before Do can turn it into PELQ_ERR_NO_REPLICATION.
  return isAboutCopy && dcinfo_ != DC_ENABLED ? PELQ_ERR_NO_DIRECT_COPY : err;
}

int Run::AddUpstream() {
  TableUpstreamDesc desc;
  if (int err = Identify(source_, &desc)) return err;
  // Do turned to the source's cluster because that table is opened, but this request goes to the
  // replica's.
  if (int err = TurnTo(replica_)) return err;
  uint64_t vn = 0;
  return replica_.client->AddTableUpstream(replica_.fid(), desc, &vn);
}

// The replica is identified by name alone, so an entry can be removed even if the replica table
// can no longer be opened.
int Run::RemoveReplica() {
  TableReplicaDesc desc;
  replica_.NameIn(&desc);
  return source_.client->RemoveTableReplica(source_.fid(), desc);
}

// The mirror case: the source is only named, and Do has already turned to the replica's cluster.
int Run::RemoveUpstream() {
  TableUpstreamDesc desc;
  source_.NameIn(&desc);
  return replica_.client->RemoveTableUpstream(replica_.fid(), desc);
}

// The cluster and path arguments say which replica to change, while `desc` holds the new values.
// The two differ when the replica is being exchanged for another.
int Run::Edit(const TableReplicaDesc& desc, bool allowAllCfs) {
  uint64_t vn = 0;
  const int err = source_.client->EditTableReplica(source_.fid(), replica_.cluster, replica_.path,
                                                   allowAllCfs, desc, &vn);
  if (err == 0) source_.client->RefreshSchemaOnAllTablets(*source_.inode, vn);
  return err;
}

// Sends a message with nothing but the pause flag, so the columns and other options are not
// mentioned.
int Run::SetPaused(bool paused) {
  TableReplicaDesc desc;
  desc.set_ispaused(paused);
  return Edit(desc, /*allowAllCfs=*/false);
}

int Run::EditReplica() {
  GetTableSchemaResponse source;
  // Without columns there are no family names to translate, so the source is not asked. Describe
  // then gets an empty schema and only copies the options.
  if (int err = param_.cfmap.empty() ? 0 : ReadAttributes(source_, &source)) return err;
  TableReplicaDesc desc;
  if (int err = Describe(source, &desc)) return err;
  // The new replica must be opened because its uuid is sent along with its name. It gets an error
  // code of its own, apart from the one for the current replica.
  if (Side next; param_.newreplica) {
    int err = Reach(param_.newreplica, kOpened, "new replica", PELQ_ERR_NEW_REPLICA_TABLE, &next);
    if (err == 0) err = Identify(next, &desc);
    if (err != 0) return err;
  }
  return Edit(desc, param_.allowAllCf);
}

// Records the table and the user in the listing before it is filled, since entries taken from it
// later need them to reopen the table. The reference stays good until the Run ends.
TableListResponse& Run::NewListing(const Side& side, bool ofUpstreams) {
  static_cast<ListedTable&>(listing_.emplace()) = {ofUpstreams, side.cluster, side.path, user_};
  return *listing_;
}

int Run::ListReplicas() {
  return source_.client->ListTableReplicas(
      source_.fid(),
      {.wantStats = true, .refreshNow = param_.refreshnow, .vn = source_.inode->schemaVersion()},
      &NewListing(source_, false).rlistResp);
}

int Run::ListUpstreams() {
  return replica_.client->ListTableUpstreams(replica_.fid(), &NewListing(replica_, true).ulistResp);
}

}  // namespace

// The members are set before queueing because the pool may start doWork at once. On ENOBUFS
// nothing was queued, and the handle still belongs to the caller.
int KivoDBReplHandle::Start(KivoDBAdminHandle* admin, Type type, Completion cb) {
  pelqAdmin_ = admin;
  replType_ = type;
  cb_ = std::move(cb);
  return admin->enqueueRepl(this) ? 0 : ENOBUFS;
}

void KivoDBReplHandle::doWork() {
  KivoDBAdminHandle* const admin = pelqAdmin_;
  // isInq is set only for callers' descriptors. A handle made by OnOwnHandle has it clear and is
  // deleted when this function ends.
  const std::unique_ptr<KivoDBReplHandle> own(isInq ? nullptr : this);
  // Moved out of the handle, like the admin pointer above, because the callback may destroy the
  // descriptor. No member may be touched after it.
  const Completion cb = std::move(cb_);
  {
    Run run(param, admin->pelqConn->kivoUserInfo);
    const int err = Guarded([&] { return run.Do(replType_); });
    // Cleared before the callback, so that the callback can change, reuse or destroy the
    // descriptor.
    isInq = false;
    cb(err, run.listing());
  }
  // Called after the block, once the Run with its clients and listing is gone.
  admin->ReplEnded();
}

namespace {

constexpr char kNoAdmin[] = "admin handle is NULL";
constexpr char kNoReplica[] = "replica table is NULL";

// The edit and setup callbacks are passed as hb_repl_add_replica_cb, so all three must be the same
// function type. `unfinished` is the trace for a descriptor that is still in use.
int32_t OnDescriptor(Type type, const char* unfinished, pelq_admin_t admin, pelq_repl_desc_t desc,
                     hb_repl_add_replica_cb cb, void* extra) {
  auto* const repl = static_cast<KivoDBReplHandle*>(desc);
  const auto call = [=](int err, hb_repl_desc_iter_t = nullptr) { cb(err, admin, desc, extra); };
  const auto start = [&] {
    // Tested before the descriptor is claimed, so this return has nothing to undo.
    if (type == Type::SETUP_AUTO && repl->param.multimaster && repl->param.ereplica) {
      return Fail("cannot use multi-master option with pre-existing replica table",
                  PELQ_ERR_MULTIMASTER_WITH_EXISTING);
    }
    // Tests and claims in one step, so of two threads starting with one descriptor only one gets
    // through. From here on the setters refuse it.
    if (repl->isInq.exchange(true)) return Fail(unfinished, PELQ_ERR_DESC_IN_USE);
    const int err =
        Guarded([&] { return repl->Start(static_cast<KivoDBAdminHandle*>(admin), type, call); });
    // Nothing was queued, so no doWork will clear the mark; without this the descriptor could be
    // neither changed nor destroyed.
    if (err != 0) repl->isInq = false;
    return err;
  };
  return Started(cb,
                 {{!admin, kNoAdmin},
                  {!repl, "replication handle is NULL"},
                  {repl && !repl->param.table, "src table is NULL"},
                  {repl && !repl->param.replica, kNoReplica}},
                 start, call);
}

// For operations that have no descriptor: they get a handle of their own.
template <class Call>
int32_t OnOwnHandle(Type type, const char* what, pelq_admin_t admin, KivoDBReplParam param,
                    bool hasCallback, Call call) {
  const auto start = [&] {
    std::unique_ptr<KivoDBReplHandle> repl(new (std::nothrow) KivoDBReplHandle);
    if (!repl) {
      KTRACE(LibHdfsApi, Err, "memory allocation failed for %s", what);
      return ENOMEM;
    }
    // Copies the parameters, but the paths in them are still the caller's pointers and must stay
    // valid until the callback.
    repl->param = param;
    const int err = repl->Start(static_cast<KivoDBAdminHandle*>(admin), type, call);
    // By now the pool may already have deleted the handle, so the pointer is only dropped and not
    // followed. If queueing failed, it is freed here instead.
    if (err == 0) (void)repl.release();  // to the pool
    return err;
  };
  // A list operation needs just one of the tables, so the other may be null.
  return Started(hasCallback,
                 {{!admin, kNoAdmin},
                  {!param.table && type != Type::UPSTREAM_LIST, "source table is NULL"},
                  {!param.replica && type != Type::REPLICA_LIST, kNoReplica}},
                 start, [&](int err) { call(err, nullptr); });
}

// The callback gets back the same path pointers the caller passed in, and no listing.
int32_t OnPaths(Type type, const char* what, pelq_admin_t admin, const char* src, const char* dst,
                hb_repl_add_upstream_cb cb, void* extra) {
  return OnOwnHandle(type, what, admin, {.table = src, .replica = dst}, cb,
                     [=](int err, hb_repl_desc_iter_t) { cb(err, admin, src, dst, extra); });
}

}  // namespace
}  // namespace kivo::fs

using namespace kivo::fs;

extern "C" {

KIVO_EXPORT int32_t pelq_admin_repl_add_replica(pelq_admin_t admin, pelq_repl_desc_t desc,
                                                hb_repl_add_replica_cb cb, void* extra) {
  return OnDescriptor(Type::REPLICA_ADD, "add replica not finished", admin, desc, cb, extra);
}

KIVO_EXPORT int32_t pelq_admin_repl_auto_setup(pelq_admin_t admin, pelq_repl_desc_t desc,
                                               hb_repl_auto_setup_cb cb, void* extra) {
  return OnDescriptor(Type::SETUP_AUTO, "replication autosetup not finished", admin, desc, cb,
                      extra);
}

KIVO_EXPORT int32_t pelq_admin_repl_edit_replica(pelq_admin_t admin, pelq_repl_desc_t desc,
                                                 hb_repl_edit_replica_cb cb, void* extra) {
  return OnDescriptor(Type::REPLICA_EDIT, "edit replica not finished", admin, desc, cb, extra);
}

KIVO_EXPORT int32_t pelq_admin_repl_pause_replica(pelq_admin_t admin, const char* src,
                                                  const char* dst, hb_repl_pause_replica_cb cb,
                                                  void* extra) {
  return OnPaths(Type::REPLICA_PAUSE, "pause replica", admin, src, dst, cb, extra);
}

KIVO_EXPORT int32_t pelq_admin_repl_resume_replica(pelq_admin_t admin, const char* src,
                                                   const char* dst, hb_repl_resume_replica_cb cb,
                                                   void* extra) {
  return OnPaths(Type::REPLICA_RESUME, "resume replica", admin, src, dst, cb, extra);
}

KIVO_EXPORT int32_t pelq_admin_repl_remove_replica(pelq_admin_t admin, const char* src,
                                                   const char* dst, hb_repl_remove_replica_cb cb,
                                                   void* extra) {
  return OnPaths(Type::REPLICA_REMOVE, "remove replica", admin, src, dst, cb, extra);
}

KIVO_EXPORT int32_t pelq_admin_repl_add_upstream(pelq_admin_t admin, const char* src,
                                                 const char* dst, hb_repl_add_upstream_cb cb,
                                                 void* extra) {
  return OnPaths(Type::UPSTREAM_ADD, "add upstream", admin, src, dst, cb, extra);
}

KIVO_EXPORT int32_t pelq_admin_repl_remove_upstream(pelq_admin_t admin, const char* src,
                                                    const char* dst, hb_repl_remove_upstream_cb cb,
                                                    void* extra) {
  return OnPaths(Type::UPSTREAM_REMOVE, "remove upstream", admin, src, dst, cb, extra);
}

// `refresh` goes into the request and is also handed back to the callback. Descriptors taken from
// `iter` are copies and may be kept after the callback; `iter` may not.
KIVO_EXPORT int32_t pelq_admin_repl_list_replica(pelq_admin_t admin, const char* src, bool refresh,
                                                 hb_repl_list_replica_cb cb, void* extra) {
  return OnOwnHandle(
      Type::REPLICA_LIST, "list replica", admin, {.table = src, .refreshnow = refresh}, cb,
      [=](int err, hb_repl_desc_iter_t iter) { cb(err, admin, src, iter, refresh, extra); });
}

// Here the path names the replica, and the listing holds the upstreams it is fed from; no source
// is given.
KIVO_EXPORT int32_t pelq_admin_repl_list_upstream(pelq_admin_t admin, const char* replica,
                                                  hb_repl_list_upstream_cb cb, void* extra) {
  return OnOwnHandle(
      Type::UPSTREAM_LIST, "list upstream", admin, {.replica = replica}, cb,
      [=](int err, hb_repl_desc_iter_t iter) { cb(err, admin, replica, iter, extra); });
}

KIVO_ALIAS(hb_admin_repl_add_replica, pelq_admin_repl_add_replica);
KIVO_ALIAS(hb_admin_repl_auto_setup, pelq_admin_repl_auto_setup);
KIVO_ALIAS(hb_admin_repl_add_upstream, pelq_admin_repl_add_upstream);
KIVO_ALIAS(hb_admin_repl_remove_replica, pelq_admin_repl_remove_replica);
KIVO_ALIAS(hb_admin_repl_remove_upstream, pelq_admin_repl_remove_upstream);
KIVO_ALIAS(hb_admin_repl_pause_replica, pelq_admin_repl_pause_replica);
KIVO_ALIAS(hb_admin_repl_resume_replica, pelq_admin_repl_resume_replica);
KIVO_ALIAS(hb_admin_repl_edit_replica, pelq_admin_repl_edit_replica);
KIVO_ALIAS(hb_admin_repl_list_replica, pelq_admin_repl_list_replica);
KIVO_ALIAS(hb_admin_repl_list_upstream, pelq_admin_repl_list_upstream);

}  // extern "C"
