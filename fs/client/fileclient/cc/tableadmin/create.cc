// Making tables. Every request goes to the container of the parent directory.
#include "fs/client/fileclient/cc/namespace/entries.h"
#include "fs/client/fileclient/cc/tableadmin/admin_call.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

constexpr TableProc kCreate = AdminProc(TableCreateProc, "CreateTable");
constexpr TableProc kCraft = AdminProc(TabletCraftProc, "CreateTablet");
// Naming a table is a call to the file server's program, hence no AdminProc.
constexpr TableProc kConnect = {FileServerProgramId, DirConnectProc, "DirConnect"};

TableCreateRequest CreateRequestFor(const Fid& pfid, const SetattrMsg& sattr, const TableAttr* attr,
                                    const TableAces* aces, int auditValue) {
  TableCreateRequest request;
  pfid.Put(request.mutable_parent());
  *request.mutable_sattr() = sattr;
  // -1 leaves the audit setting of `sattr` as it is; 1 turns it on, and other values turn it off.
  if (auditValue != -1) request.mutable_sattr()->set_audit(auditValue == 1);
  if (attr) *request.mutable_tattr() = *attr;
  if (aces) *request.mutable_tableaces() = *aces;
  return request;
}

// Demands strictly rising keys, so duplicates fail too: f, k passes, while f, f gives EINVAL at
// index 1. As the empty key sorts before all others, only the first key can still be empty after
// the loop.
int CheckSplitKeys(const std::string& name, const Fid& pfid, std::span<const StringRef> keys) {
  for (size_t i = 1; i < keys.size(); ++i) {
    if (keys[i] > keys[i - 1]) continue;
    KTRACE(Client, Err,
           "CreatePreSplitTable tableName %s, pfid %s splitKeys not sorted, key at idx %zu <= key "
           "at idx %zu",
           name.c_str(), pfid.Text().c_str(), i, i - 1);
    return EINVAL;
  }
  // As an end key it would mean the table's end: two tablets would hold every row.
  if (keys.empty() || !keys[0].empty()) return 0;
  KTRACE(Client, Err, "CreatePreSplitTable tableName %s, pfid %s split key is empty", name.c_str(),
         pfid.Text().c_str());
  return EINVAL;
}

}  // namespace

// One request both makes the table and names it in the parent directory. *fid is set on success
// only.
int TableAdmin::CreateTableRPC(StringRef name, const Fid& pfid, const char* user, int mode,
                               const TableAttr* attr, const TableAces* aces, Fid* fid,
                               int auditValue, ExtendedError* eerror) {
  if (!fid) return EINVAL;
  TableCreateRequest request = CreateRequestFor(pfid, {}, attr, aces, auditValue);
  request.set_name(std::string(name));
  request.mutable_sattr()->set_mode(mode);
  if (int err = client().AddCredentials(request.mutable_creds(), user, request.mutable_sattr())) {
    return err;
  }
  TableCreateResponse response;
  int err = CallTableServer(client(), kCreate, pfid, &request, &response);
  if (err == 0 && !response.has_child()) err = EPROTO;
  if (err != 0) {
    return Refusal("CreateTable failed for table " + request.name(), pfid, err, response.eerror(),
                   eerror);
  }
  client().direntCache_->Remove(pfid, name);
  *fid = response.child();
  return 0;
}

// Makes the table with all its tablets first and names it last, so nobody finds it by name half
// split. *fid is set only after every step succeeded.
int TableAdmin::CreatePreSplitTableRPC(StringRef name, const Fid& pfid, const char* user, int mode,
                                       const TableAttr* attr, const TableAces* aces,
                                       std::span<const StringRef> splitKeys, Fid* fid,
                                       int auditValue) {
  if (!fid) return EINVAL;
  SetattrMsg sattr;
  sattr.set_mode(mode);
  CredentialsMsg owner;  // who only owns the table: the caller makes it
  Fid made;
  int err = client().AddCredentials(&owner, user, &sattr);
  if (err == 0) {
    err = CreatePreSplitOrphanTable(name, pfid, sattr, attr, aces, splitKeys, &made, auditValue);
  }
  if (err == 0) err = DirConnectTable(pfid, name, made);
  if (err == 0) *fid = made;
  return err;
}

// Makes a table that no directory names yet, with one tablet more than there are split keys. For f
// and k, the create request makes the tablet that ends at f, and the loop adds [f,k) and the one
// from k to the table's end. `tableName` only serves the log; the requests go without it.
int TableAdmin::CreatePreSplitOrphanTable(StringRef tableName, const Fid& pfid,
                                          const SetattrMsg& sattr, const TableAttr* attr,
                                          const TableAces* aces,
                                          std::span<const StringRef> splitKeys, Fid* fid,
                                          int auditValue, const CredentialsMsg* creds) {
  if (!fid) return EINVAL;
  const std::string name(tableName);
  if (int err = CheckSplitKeys(name, pfid, splitKeys)) return err;
  const auto failed = [&](const TableProc& step, int err) {
    KTRACE(Client, Err, "%s failed tableName %s, pfid %s, error = %d", step.name, name.c_str(),
           pfid.Text().c_str(), err);
    return err;
  };

  TableCreateRequest create = CreateRequestFor(pfid, sattr, attr, aces, auditValue);
  create.set_skipdirconnect(true);
  // With no split keys the first tablet gets no end key, and the loop below does nothing.
  if (!splitKeys.empty()) create.set_endkeyforinitialtablet(std::string(splitKeys[0]));
  if (creds) *create.mutable_creds() = *creds;
  TableCreateResponse created;
  if (int err = CallTableServer(client(), kCreate, pfid, &create, &created)) {
    return failed(kCreate, err);
  }
  if (!created.has_child()) return failed(kCreate, EPROTO);

  TabletCraftRequest craft;
  *craft.mutable_table() = created.child();
  *craft.mutable_creds() = create.creds();
  if (attr) *craft.mutable_tattr() = *attr;
  // Each request carries the cid from the reply before it, so the tablets must be made one after
  // another, in key order.
  craft.set_prevcid(created.tablet().cid());
  for (size_t i = 0; i < splitKeys.size(); ++i) {
    craft.set_startkey(std::string(splitKeys[i]));
    // The request is reused, and without this the last tablet would keep the end key of the one
    // before. For f and k, the second round would send [k,k) instead of k to the table's end.
    craft.clear_endkey();
    if (i + 1 < splitKeys.size()) craft.set_endkey(std::string(splitKeys[i + 1]));
    TabletCraftResponse crafted;
    if (int err = CallTableServer(client(), kCraft, pfid, &craft, &crafted)) {
      return failed(kCraft, err);
    }
    craft.set_prevcid(crafted.tablet().cid());
  }
  *fid = created.child();
  return 0;
}

// Gives an existing table its name in the parent directory, as the last step of
// CreatePreSplitTableRPC does.
int TableAdmin::DirConnectTable(const Fid& pfid, StringRef tableName, const Fid& tableFid,
                                const CredentialsMsg* creds) {
  DirConnectRequest request;
  pfid.Put(request.mutable_parent());
  tableFid.Put(request.mutable_child());
  request.set_name(std::string(tableName));
  if (creds) *request.mutable_creds() = *creds;
  DirConnectResponse response;
  Op op(client(), creds);
  const IsOurs isOurs = [&](Op&, int refusal) {
    return UnlessNamed(op, refusal, tableFid, pfid, tableName);
  };
  // kConnect is constant and shared, so the hook goes into a copy. The hook and what it refers to
  // are locals, which must stay in scope until op.Wait returns.
  TableProc connect = kConnect;
  connect.isOurs = &isOurs;
  const int err = op.Wait(CallTableServer(op, connect, pfid, &request, &response));
  // The name may have been another file's a moment ago.
  if (err == 0) client().direntCache_->Remove(pfid, tableName);
  if (err != 0) {
    KTRACE(Client, Err, "DirConnect failed for table %s, pfid %s, error = %d",
           request.name().c_str(), pfid.Text().c_str(), err);
  }
  return err;
}

}  // namespace kivo::fs
