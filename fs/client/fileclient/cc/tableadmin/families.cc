// Changing a table's column families and attributes.
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/fileclient/cc/tableadmin/admin_call.h"

namespace kivo::fs {
namespace {

constexpr TableProc kCreateFamily = AdminProc(ColumnFamilyCreateProc, "CreateColumnFamily");
constexpr TableProc kModifyFamily = AdminProc(ColumnFamilyModifyProc, "ModifyColumnFamily");
constexpr TableProc kDeleteFamily = AdminProc(ColumnFamilyDeleteProc, "DeleteColumnFamily");
constexpr TableProc kModifyAttr = AdminProc(AttrModifyProc, "ModifyTableAttr");

// Sends one family change for the table and, once it succeeded, has the client refresh its schema.
// `proc` comes by value because the hook set on it is a local of this call.
template <class Request, class Response>
int ChangeFamily(KivClient& client, TableProc proc, const Fid& table, Request* request,
                 Response* response) {
  table.Put(request->mutable_table());
  // Judges a refusal: when the table already has a family with all that was sent, the change is in
  // place and counts as done, as when a first attempt took effect but its reply was lost. If the
  // listing fails, the refusal stands.
  const IsOurs isOurs = [&](Op& op, int refusal) -> Task<int> {
    // A request type without cfattr has nothing to compare, so its refusals stand.
    if constexpr (requires { request->cfattr(); }) {
      const ColumnFamilyAttr& sent = request->cfattr();
      ColumnFamilyScanResponse told;
      // Without a name, another family with the same settings could match. ModifyColumnFamily
      // sends what its caller gave, which may lack one.
      if (!sent.schfamily().has_name()) co_return refusal;
      const int err = co_await ops::ListColumnFamily(op, table, !sent.aces().empty(), false, &told);
      const auto isSame = [&](const ColumnFamilyAttr& family) { return HasAllOf(family, sent); };
      if (err == 0 && std::ranges::any_of(told.cfattrlist(), isSame)) co_return 0;
    }
    co_return refusal;
  };
  proc.isOurs = &isOurs;
  if (int err = CallTableServer(client, proc, table, request, response)) return err;
  // The change stands whatever becomes of this: the next reply about rows tells of an old schema.
  (void)client.itab_->CreateOrUpdate(table)->UpdateSchema();
  return 0;
}

}  // namespace

int TableAdmin::CreateColumnFamily(const Fid& table, StringRef cfname,
                                   const ColumnFamilyAttr& schFamily, ExtendedError* eerror) {
  const std::string name(cfname);
  ColumnFamilyCreateRequest request;
  *request.mutable_cfattr() = schFamily;
  // `cfname` wins over a name within `schFamily`. It must be set before the copy below, so that
  // both parts of the request carry it.
  request.mutable_cfattr()->mutable_schfamily()->set_name(name);
  *request.mutable_schfamily() = request.cfattr().schfamily();
  ColumnFamilyCreateResponse response;
  const int err = ChangeFamily(client(), kCreateFamily, table, &request, &response);
  // The caller sees the server's E2BIG as EINVAL, and `eerror` stays untouched even if the reply
  // has an extended error.
  if (err == E2BIG) {
    KTRACE(Client, Err,
           "ColumnFamilyCreate failed for column family %s, number of column families exceeds the "
           "maximum supported value (%d) for fid %s",
           name.c_str(), kMostPerTable, table.Text().c_str());
    return EINVAL;
  }
  if (err == 0 || !response.has_eerror()) return err;
  return Refusal("ColumnFamilyCreate failed for column family " + name, table, err,
                 response.eerror(), eerror, Module::DB);
}

int TableAdmin::ModifyColumnFamily(const Fid& table, StringRef cfname,
                                   const ColumnFamilyAttr& schFamily, SecurityPolicyOperation op,
                                   ExtendedError* eerror) {
  if (!SecurityPolicyOperation_IsValid(op)) return EINVAL;
  ColumnFamilyModifyRequest request;
  // The attributes go out as given: unlike in CreateColumnFamily, a name within them is not
  // replaced by `cfname`.
  request.set_cfname(std::string(cfname));
  *request.mutable_cfattr() = schFamily;
  *request.mutable_schfamily() = schFamily.schfamily();
  if (op != SPOP_NONE) request.set_securitypolicytagop(op);
  ColumnFamilyModifyResponse response;
  const int err = ChangeFamily(client(), kModifyFamily, table, &request, &response);
  if (err == 0 || !response.has_eerror()) return err;
  return Refusal("ColumnFamilyModify failed for column family " + request.cfname(), table, err,
                 response.eerror(), eerror);
}

int TableAdmin::DeleteColumnFamily(const Fid& table, StringRef cfname) {
  ColumnFamilyDeleteRequest request;
  request.set_cfname(std::string(cfname));
  ColumnFamilyDeleteResponse response;
  const int err = ChangeFamily(client(), kDeleteFamily, table, &request, &response);
  if (err == 0) return 0;
  // This call has no place for an extended error, so Refusal logs and returns `err` itself.
  return Refusal("ColumnFamilyDelete failed for name " + request.cfname(), table, err, {}, nullptr);
}

// Calls the server directly and not through ChangeFamily, so the client's schema is not refreshed
// here. An operation that the enum does not know gives EINVAL before anything is sent.
int TableAdmin::ModifyTableAttr(const Fid& table, const TableAttr* attr, const TableAces* aces,
                                bool genUuid, SecurityPolicyOperation op, uint64_t* vnp,
                                const S3BucketVnInfo* verifyVnInfo, ExtendedError* eerror) {
  if (!SecurityPolicyOperation_IsValid(op)) return EINVAL;
  AttrModifyRequest request;
  table.Put(request.mutable_table());
  if (attr) *request.mutable_attr() = *attr;
  if (verifyVnInfo) *request.mutable_verifys3bucketvninfo() = *verifyVnInfo;
  // Lists without a single entry are left out, so they have the same effect as null.
  if (aces && aces->aces_size() + aces->defaultcolumnfamilyaces_size() > 0) {
    *request.mutable_tableaces() = *aces;
  }
  if (genUuid) request.set_genuuid(true);
  if (op != SPOP_NONE) request.set_securitypolicytagop(op);
  AttrModifyResponse response;
  const int err = CallTableServer(client(), kModifyAttr, table, &request, &response);
  if (err == 0 && vnp) *vnp = response.vn();
  // Logged as an attempt to change the table type and returned as it is; `eerror` is not filled
  // in, even if the reply has an extended error.
  if (err == EOPNOTSUPP) {
    KTRACE(Client, Err,
           "ModifyTableAttr failed, cannot change table type, it can be set only at table "
           "creation.\n error %s(%d) for fid %s",
           STRERROR(err), err, table.Text().c_str());
  } else if (err != 0 && response.has_eerror()) {
    return Refusal("ModifyTableAttr failed", table, err, response.eerror(), eerror);
  }
  return err;
}

}  // namespace kivo::fs
