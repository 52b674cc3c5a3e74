// The entries for threads that wait.
#include "fs/client/fileclient/cc/access/access_control.h"

#include "baseutils/src/cc/datamask.h"
#include "fs/client/fileclient/cc/access/policycache.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

// Turns the asynchronous tasks of ops into calls that block. A wrapper makes an Op for the client
// on its own stack, starts the matching task with it, and returns the error code that Wait() hands
// back. Since it returns only after the wait, the caller's views, spans and output pointers stay
// valid for as long as the task needs them. The object also owns four caches that translate
// between policy names, policy ids and composite ids; they live as long as it does.
AccessControl::AccessControl()
    : policyNameToIdCache_(std::make_unique<PolicyNameToIdCache>()),
      policyIdToNameCache_(std::make_unique<PolicyIdToNameCache>()),
      compositeIdToPolicyIdCache_(std::make_unique<CompositeIdToPolicyIdCache>()),
      policyIdToCompositeIdCache_(std::make_unique<PolicyIdToCompositeIdCache>()) {}

// Defined here because unique_ptr needs the complete cache types to delete them, and the header
// only declares them.
AccessControl::~AccessControl() = default;

// Asks no server: this is the current size of the local cache of names.
uint32_t AccessControl::GetNumSecurityPolicies() const { return policyNameToIdCache_->size(); }

// The free function differs only in the case of its first letter, so this does not call itself.
int AccessControl::GetAllDataMasks(const datamask** dms, size_t* dms_len) {
  return getAllDataMasks(dms, dms_len);
}
int AccessControl::GetDataMask(const char* dmName, const datamask** dm) {
  return getDataMask(dmName, dm);
}
const char* AccessControl::GetDataMaskNameFromId(int id) { return getDataMaskNameFromId(id); }

// Runs the overload that takes a whole response and moves the value out of it. On an error the
// caller's string keeps its old content.
int AccessControl::GetXAttr(const Fid& fid, std::string_view name, std::string* value) {
  GetXAttrResponse response;
  const int err = GetXAttr(fid, name, &response);
  if (err == 0) *value = std::move(*response.mutable_value());
  return err;
}

// The credentials go to the Op and not to the task, which is why the task has no parameter for
// them.
int AccessControl::GetUserPermission(const Fid& fid, int accessBitsIn, int* accessBitsOut,
                                     const CredentialsMsg* creds) {
  Op op(client(), creds);
  return op.Wait(ops::GetUserPermission(op, fid, accessBitsIn, accessBitsOut));
}

// All or nothing: for 5, read and modify, a server that grants only read gives EACCES, where
// GetUserPermission() would report 1.
int AccessControl::hasAccess(const Fid& fid, int accessBits, const CredentialsMsg* creds) {
  Op op(client(), creds);
  return op.Wait(ops::hasAccess(op, fid, accessBits));
}

// The task has a name of its own, unlike the method, which shares its name with the overload that
// translates a list of names.
int AccessControl::FillSecurityPolicyIds(uint32_t compositePolicyId, std::vector<uint32_t>* ids) {
  Op op(client());
  return op.Wait(ops::FillCompositePolicyIds(op, compositePolicyId, ids));
}

int AccessControl::SetXAttr(const Fid& fid, std::string_view name, std::string_view value,
                            const Fid* hintAce) {
  Op op(client());
  return op.Wait(ops::SetXAttr(op, fid, name, value, hintAce));
}

int AccessControl::GetXAttr(const Fid& fid, std::string_view name, GetXAttrResponse* resp) {
  Op op(client());
  return op.Wait(ops::GetXAttr(op, fid, name, resp));
}

int AccessControl::ListXAttr(const Fid& fid, ListXAttrResponse* resp) {
  Op op(client());
  return op.Wait(ops::ListXAttr(op, fid, resp));
}

// The task takes its own copy of fid, but name is only a view of the caller's characters.
int AccessControl::RemoveXAttr(const Fid& fid, std::string_view name) {
  Op op(client());
  return op.Wait(ops::RemoveXAttr(op, fid, name));
}

int AccessControl::FillSecurityPolicyIds(std::string_view names, std::vector<uint32_t>* ids) {
  Op op(client());
  return op.Wait(ops::FillSecurityPolicyIds(op, names, ids));
}

// These are ids of single policies. A plain number selects the overload below, which reads it as a
// composite id, so even one policy id has to be passed in a span.
int AccessControl::FillSecurityPolicyNames(std::span<const uint32_t> ids, std::string* names,
                                           uint32_t* numNames) {
  Op op(client());
  return op.Wait(ops::FillSecurityPolicyNames(op, ids, names, numNames));
}

int AccessControl::FillSecurityPolicyNames(uint32_t compositePolicyId, std::string* names,
                                           uint32_t* numNames) {
  Op op(client());
  return op.Wait(ops::FillSecurityPolicyNames(op, compositePolicyId, names, numNames));
}

int AccessControl::SetSecurityPolicy(const Fid& fid, std::span<const uint32_t> ids,
                                     uint32_t* failedPolicyId) {
  Op op(client());
  return op.Wait(ops::SetSecurityPolicy(op, fid, ids, failedPolicyId));
}

// Unlike the overload with ids, this one has no output that tells which policy failed.
int AccessControl::SetSecurityPolicy(const Fid& fid, std::string_view value) {
  Op op(client());
  return op.Wait(ops::SetSecurityPolicy(op, fid, value));
}

int AccessControl::GetSecurityPolicyNames(const Fid& fid, GetXAttrResponse* resp) {
  Op op(client());
  return op.Wait(ops::GetSecurityPolicyNames(op, fid, resp));
}

// reqCpInfo reaches the task by reference, so it must not change until this returns.
int AccessControl::CreateCompositePolicy(const Fid& fid, const CompositePolicyInfo& reqCpInfo,
                                         uint32_t* compositePolicyId, uint32_t* failedPolicyId) {
  Op op(client());
  return op.Wait(ops::CreateCompositePolicy(op, fid, reqCpInfo, compositePolicyId, failedPolicyId));
}

// The task writes the fid and the credentials into req, so two calls at the same time must not
// share a request.
int AccessControl::DoExternalAudit(const Fid& fid, ExternalAuditRequest* req) {
  Op op(client());
  return op.Wait(ops::DoExternalAudit(op, fid, req));
}

}  // namespace kivo::fs
