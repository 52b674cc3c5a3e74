// Opening, making and changing tables, under the names that the front ends share. What only passes
// a call on is described where that is: table/table_client.h, inode/table_inode.h,
// tableadmin/table_admin.h, access/access_control.h.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"

namespace kivo::fs {

// In a directory that exists; EINVAL for a path that does not end in a name. With `splitKeys`, even
// none, it is made by CreatePreSplitTableRPC, which leaves `eerror` alone.
[[nodiscard]] int apiCommonCreateTable(KivClient& client, std::string_view path, Fid* fid,
                                       const char* user, int mode, const TableAttr* attr,
                                       const TableAces* aces,
                                       std::optional<std::span<const StringRef>> splitKeys = {},
                                       int auditValue = -1, ExtendedError* eerror = nullptr);

// Sets the attribute `isolt`.
[[nodiscard]] int apiCommonModifyTableAttrOLT(KivClient& client, const Fid& fid,
                                              ExtendedError* eerror = nullptr);
// Applies only `preparefordeletetimestamp`, if there is one.
[[nodiscard]] int apiCommonUpdateObjectStoreAttrs(KivClient& client, const Fid& tableFid,
                                                  const ObjectStoreTableAttrs& attrs);
// Replaces a bucket's versions, if they are still `verifyVnInfo` or that is null.
[[nodiscard]] int apiCommonUpdateS3BucketVn(KivClient& client, const Fid& tableFid,
                                            const S3BucketVnInfo& vnInfo,
                                            const S3BucketVnInfo* verifyVnInfo);

[[nodiscard]] inline int apiCommonOpenTable(KivClient& client, std::string_view path,
                                            InodeRef* table, std::string* trailPath = nullptr) {
  return client.OpenTable(path, table, trailPath);
}

[[nodiscard]] inline int apiCommonCreateColumnFamily(KivClient& client, const Fid& fid,
                                                     StringRef cfName,
                                                     const ColumnFamilyAttr& schFamily,
                                                     ExtendedError* eerror = nullptr) {
  return client.CreateColumnFamily(fid, cfName, schFamily, eerror);
}
[[nodiscard]] inline int apiCommonModifyColumnFamily(KivClient& client, const Fid& fid,
                                                     StringRef cfName,
                                                     const ColumnFamilyAttr& schFamily,
                                                     SecurityPolicyOperation op,
                                                     ExtendedError* eerror = nullptr) {
  return client.ModifyColumnFamily(fid, cfName, schFamily, op, eerror);
}
[[nodiscard]] inline int apiCommonDeleteColumnFamily(KivClient& client, const Fid& fid,
                                                     StringRef cfName) {
  return client.DeleteColumnFamily(fid, cfName);
}

[[nodiscard]] inline int apiCommonGetFamilyId(Inode& table, StringRef cfName, int* id) {
  return table.GetFamilyId(cfName, id);
}
inline std::optional<std::string> apiCommonGetFamilyName(Inode& table, int id) {
  return table.GetFamilyName(id);
}
inline uint64_t apiCommonGetLastUpdateTime(const Inode& table) { return table.lastUpdateTime(); }

[[nodiscard]] inline int apiCommonGetSecurityPolicyIds(KivClient& client, std::string_view names,
                                                       std::vector<uint32_t>* ids) {
  return client.FillSecurityPolicyIds(names, ids);
}
[[nodiscard]] inline int apiCommonGetSecurityPolicyNames(KivClient& client,
                                                         std::span<const uint32_t> ids,
                                                         std::string* names, uint32_t* numNames) {
  return client.FillSecurityPolicyNames(ids, names, numNames);
}

inline int getMaxThreadPoolQueueSize() { return ClientSettings().maxThreadPoolQueueSize; }

}  // namespace kivo::fs
