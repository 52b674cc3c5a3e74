// Opening a table.

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/namespace/ops.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Errors that may only mean that a remembered fid is out of date. They make OpenAs invalidate the
// inode and OpenTable try the path again.
bool IsGone(int err) { return err == ESTALE || err == ENOENT; }

// `name` is for log lines, and for the path cache when the table turns out to be gone.
Task<int> OpenAs(Op& op, Fid fid, KivClntFileAttr* attr, std::string_view name, bool forceRefresh,
                 InodeRef* table) {
  KivClient& client = op.client();
  // Read before the attributes are requested, so that they are not dated later than the moment
  // they were asked for.
  const uint64_t asked = client.itab_->Now();
  if (!attr->valid) {
    if (int err = co_await ops::GetAttr(op, fid, attr)) co_return err;
  }
  if (!attr->IsTable()) co_return EINVAL;
  // The inode is updated without the name from the attributes. An inode that has none yet gets
  // `name`, the path as given to OpenTable; one already named keeps its name.
  KivClntFileAttr unnamed = *attr;
  unnamed.name.clear();
  InodeRef inode = client.itab_->CreateOrUpdate(fid, {unnamed, asked});
  if (!name.empty() && inode->name().empty()) inode->SetName(attr->parentFid, std::string(name));
  int err = 0;
  // A schema still fresh is used without a request unless the caller forces one. If the update
  // fails the open fails, and `*table` is not set.
  if (forceRefresh || inode->needsSchemaRefresh()) err = co_await ops::UpdateSchema(op, *inode);
  if (err != 0) {
    KTRACE(Client, Err, "Failed to update schema information for table fid = %s, error = %d",
           fid.Text().c_str(), err);
    // Our own reference is given up before the inode is invalidated.
    inode.Reset();
    if (IsGone(err)) client.itab_->Invalidate(fid, /*force=*/true);
    co_return err;
  }
  *table = std::move(inode);
  co_return 0;
}

}  // namespace

Task<int> ops::OpenTable(Op& op, std::string_view path, InodeRef* table, std::string* trailpath) {
  table->Reset();
  // Two rounds at most. If a table was replaced under its name, the first round meets the old fid
  // and ESTALE, the path is forgotten, and the second round finds the new fid. An error of
  // LookupFid itself is returned at once.
  for (bool again = false;; again = true) {
    Fid fid;
    KivClntFileAttr attr;
    if (int err = co_await LookupFid(op, path, &fid, &attr, trailpath)) co_return err;
    const int err = co_await OpenAs(op, fid, &attr, path, false, table);
    if (err == 0) co_return 0;
    if (again || !IsGone(err)) {
      KTRACE(Client, Err, "OpenTable failed for path %s, OpenTableWithFid error %s(%d) for fid %s",
             std::string(path).c_str(), STRERROR(err), err, fid.Text().c_str());
      co_return err;
    }
    op.client().DeletePathFromCache(path);
  }
}

int TableClient::OpenTable(std::string_view path, InodeRef* table, std::string* trailpath) {
  Op op(client());
  return op.Wait(ops::OpenTable(op, path, table, trailpath));
}

int TableClient::OpenTableWithFid(const Fid& fid, InodeRef* table, KivClntFileAttr* fidAttr,
                                  bool forceRefresh) {
  table->Reset();
  KivClntFileAttr own;
  Op op(client());
  // Valid attributes in `fidAttr` save a request; otherwise it receives those fetched. The empty
  // name leaves an inode without a name unnamed.
  return op.Wait(OpenAs(op, fid, fidAttr ? fidAttr : &own, {}, forceRefresh, table));
}

int TableClient::GetParentFid(std::string_view path, Fid* pfid, KivClntFileAttr* fattr,
                              std::string* trailpath) {
  // The slash is kept in the part looked up: "/a/t" gives "/a/", and "/t" gives "/" where cutting
  // before the slash would leave an empty path.
  const size_t slash = path.rfind('/');
  if (slash == path.npos) return EINVAL;
  // It brings the attributes, and asks once more itself when a remembered name is stale.
  const int err = client().LookupFid(path.substr(0, slash + 1), pfid, fattr, trailpath);
  if (err != 0) {
    KTRACE(Client, Err, "GetParentFid failed for path %s, LookupFid error %s(%d) for fid %s",
           std::string(path).c_str(), STRERROR(err), err, pfid->Text().c_str());
  }
  return err;
}

bool TableClient::VerifySnapshotInode(const Inode& table) const {
  return client().cidCache_->IsSnapOrMirror(table.primaryFid_.cid);
}

int TableClient::GetMasterServerId(const Fid& fid, RpcBinding** outBinding) {
  CidCache& cache = *client().cidCache_;
  RpcBinding* binding;
  int serverId;
  if (int err = cache.GetBinding(fid.cid, /*isUpdate=*/true, &binding, &serverId)) return err;
  // The server is known but not alive at present, so EAGAIN invites a later try. `*outBinding` is
  // written only on success.
  if (!cache.IsServerAlive(serverId)) return EAGAIN;
  *outBinding = binding;
  return 0;
}

}  // namespace kivo::fs
