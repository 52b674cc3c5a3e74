// Who may use a file: its extended attributes, among them its access control expressions; its
// security policies; and what the servers make of them.
//
// The methods wait for the servers. Their tasks stand below; async/async_names.h has the entries
// with a callback.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/base/capability.h"
#include "fs/client/fileclient/cc/base/op.h"

namespace kivo::fs {

class CompositeIdToPolicyIdCache;
class CompositePolicyInfo;
class ExternalAuditRequest;
class GetXAttrResponse;
class ListXAttrResponse;
class PolicyIdToCompositeIdCache;
class PolicyIdToNameCache;
class PolicyNameToIdCache;
struct datamask;

// The classes of names of extended attributes.
enum XAttrType : int {
  XAttrTypeACE = 'A',  // "ace"
  XAttrTypeRaw = 'R',  // "raw." and more; the others likewise
  XAttrTypeSystem = 'S',
  XAttrTypeTrusted = 'T',
  XAttrTypeUser = 'U',
  XAttrTypeSecurity = 's',
};

enum AccessBits : int {
  AccessZero = 0,
  AccessRead = 1,
  AccessLookup = 2,
  AccessModify = 4,
  AccessExtend = 8,
  AccessDelete = 16,
  AccessExecute = 32,
  AccessFull = 63,
};

class AccessControl : public Capability<AccessControl> {
 public:
  // ---- Extended attributes. EINVAL for a name of no class.

  // An XAttrType, or 0.
  static int GetXAttrNameType(std::string_view name);
  // Whether it is "security.kivo.policy", which stands for the names of the file's policies.
  static bool IsSecurityPolicyOp(std::string_view name);
  // Whether the attribute says who may use the file.
  static bool GovernsAccess(std::string_view name) {
    return name == "ace" || IsSecurityPolicyOp(name);
  }

  [[nodiscard]] int SetXAttr(const Fid& fid, std::string_view name, std::string_view value,
                             const Fid* hintAce = nullptr);
  [[nodiscard]] int GetXAttr(const Fid& fid, std::string_view name, std::string* value);
  [[nodiscard]] int RemoveXAttr(const Fid& fid, std::string_view name);
  // With the whole reply, which may be null.
  [[nodiscard]] int GetXAttr(const Fid& fid, std::string_view name, GetXAttrResponse* resp);
  [[nodiscard]] int ListXAttr(const Fid& fid, ListXAttrResponse* resp);

  // ---- Permissions, as AccessBits. Without credentials: those of the calling thread's user.

  // Which of these the file's server grants.
  [[nodiscard]] int GetUserPermission(const Fid& fid, int accessBitsIn, int* accessBitsOut,
                                      const CredentialsMsg* creds = nullptr);
  // EACCES unless it grants all of them.
  [[nodiscard]] int hasAccess(const Fid& fid, int accessBits,
                              const CredentialsMsg* creds = nullptr);

  // ---- Security policies. A file has one composite id, which stands for a list of policies; 0 for
  // none, which reads as ENODATA. Lists of names are separated by commas.

  // Translations. What was translated before an error is in the outputs; `names` is appended to.
  [[nodiscard]] int FillSecurityPolicyIds(std::string_view names, std::vector<uint32_t>* ids);
  [[nodiscard]] int FillSecurityPolicyIds(uint32_t compositePolicyId, std::vector<uint32_t>* ids);
  [[nodiscard]] int FillSecurityPolicyNames(std::span<const uint32_t> ids, std::string* names,
                                            uint32_t* numNames);
  [[nodiscard]] int FillSecurityPolicyNames(uint32_t compositePolicyId, std::string* names,
                                            uint32_t* numNames);

  // Gives a file these policies in place of its own: by their ids, or by a list of names, which
  // ends at a zero byte. No ids, an empty list and one blank take all away.
  [[nodiscard]] int SetSecurityPolicy(const Fid& fid, std::span<const uint32_t> ids,
                                      uint32_t* failedPolicyId);
  [[nodiscard]] int SetSecurityPolicy(const Fid& fid, std::string_view value);
  // Into resp->value().
  [[nodiscard]] int GetSecurityPolicyNames(const Fid& fid, GetXAttrResponse* resp);

  // The composite id of a list, made if need be. A failure is reported to the audit log of the
  // file's server. Both outputs may be null.
  [[nodiscard]] int CreateCompositePolicy(const Fid& fid, const CompositePolicyInfo& reqCpInfo,
                                          uint32_t* compositePolicyId, uint32_t* failedPolicyId);
  // Fills in the request's fid and credentials.
  [[nodiscard]] int DoExternalAudit(const Fid& fid, ExternalAuditRequest* req);

  // What is known of policies (policycache.h). Never null.
  PolicyNameToIdCache* GetPolicyNameCache() const { return policyNameToIdCache_.get(); }
  PolicyIdToNameCache* GetPolicyIdCache() const { return policyIdToNameCache_.get(); }
  CompositeIdToPolicyIdCache* GetCompositeToPolicyIdCache() const {
    return compositeIdToPolicyIdCache_.get();
  }
  PolicyIdToCompositeIdCache* GetPolicyToCompositeIdCache() const {
    return policyIdToCompositeIdCache_.get();
  }
  uint32_t GetNumSecurityPolicies() const;

  // ---- The built-in data masks (baseutils/src/cc/datamask.h)

  static int GetAllDataMasks(const datamask** dms, size_t* dms_len);
  [[nodiscard]] static int GetDataMask(const char* dmName, const datamask** dm);
  static const char* GetDataMaskNameFromId(int id);

 protected:
  AccessControl();
  ~AccessControl();

 private:
  const std::unique_ptr<PolicyNameToIdCache> policyNameToIdCache_;
  const std::unique_ptr<PolicyIdToNameCache> policyIdToNameCache_;
  const std::unique_ptr<CompositeIdToPolicyIdCache> compositeIdToPolicyIdCache_;
  const std::unique_ptr<PolicyIdToCompositeIdCache> policyIdToCompositeIdCache_;
};

// The statuses of the policy service's replies, for requests with several tries. ENOENT counts as
// 0: it is final, and would be tried again without end.
int getLookupSecurityPolicyStatus(google::protobuf::MessageLite* reply);
int getCompositePolicyIdStatus(google::protobuf::MessageLite* reply);
int getCompositePolicyIdListStatus(google::protobuf::MessageLite* reply);

// Views, pointers and references stay valid until the task has ended.
namespace ops {

Task<int> SetXAttr(Op& op, Fid fid, std::string_view name, std::string_view value,
                   const Fid* hintAce = nullptr);
Task<int> GetXAttr(Op& op, Fid fid, std::string_view name, GetXAttrResponse* resp);
Task<int> ListXAttr(Op& op, Fid fid, ListXAttrResponse* resp);
Task<int> RemoveXAttr(Op& op, Fid fid, std::string_view name);

Task<int> GetUserPermission(Op& op, Fid fid, int accessBitsIn, int* accessBitsOut);
Task<int> hasAccess(Op& op, Fid fid, int accessBits);

Task<int> FillSecurityPolicyIds(Op& op, std::string_view names, std::vector<uint32_t>* ids);
Task<int> FillCompositePolicyIds(Op& op, uint32_t compositePolicyId, std::vector<uint32_t>* ids);
Task<int> FillSecurityPolicyNames(Op& op, std::span<const uint32_t> ids, std::string* names,
                                  uint32_t* numNames);
Task<int> FillSecurityPolicyNames(Op& op, uint32_t compositePolicyId, std::string* names,
                                  uint32_t* numNames);
Task<int> SetSecurityPolicy(Op& op, Fid fid, std::span<const uint32_t> ids,
                            uint32_t* failedPolicyId);
Task<int> SetSecurityPolicy(Op& op, Fid fid, std::string_view value);
Task<int> GetSecurityPolicyNames(Op& op, Fid fid, GetXAttrResponse* resp);
Task<int> CreateCompositePolicy(Op& op, Fid fid, const CompositePolicyInfo& reqCpInfo,
                                uint32_t* compositePolicyId, uint32_t* failedPolicyId);
Task<int> DoExternalAudit(Op& op, Fid fid, ExternalAuditRequest* req);

}  // namespace ops
}  // namespace kivo::fs
