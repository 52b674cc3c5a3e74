#include "fs/client/fileclient/cc/tableops/admin.h"

#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

int SetAttr(KivClient& client, const Fid& table, const TableAttr& attr,
            const S3BucketVnInfo* verifyVnInfo = nullptr, ExtendedError* eerror = nullptr) {
  uint64_t version;
  return client.ModifyTableAttr(table, &attr, nullptr, /*genUuid=*/false, SPOP_NONE, &version,
                                verifyVnInfo, eerror);
}

}  // namespace

int apiCommonCreateTable(KivClient& client, std::string_view path, Fid* fid, const char* user,
                         int mode, const TableAttr* attr, const TableAces* aces,
                         std::optional<std::span<const StringRef>> splitKeys, int auditValue,
                         ExtendedError* eerror) {
  const auto nameless = [&] {
    KTRACE(ApiCommon, Err, "CreateTable failed, Cannot set name for the table %s, fid = %s",
           std::string(path).c_str(), fid->Text().c_str());
    return EINVAL;
  };
  const size_t slash = path.rfind('/');
  if (slash == path.npos) return nameless();
  Fid parent;
  KivClntFileAttr parentAttr;
  if (int err = client.GetParentFid(path, &parent, &parentAttr)) {
    KTRACE(ApiCommon, Err, "CreateTable failed to get Parent fid for path %s, fid = %s",
           std::string(path).c_str(), fid->Text().c_str());
    return err;
  }
  if (parentAttr.fileType != FTDirectory) {
    KTRACE(ApiCommon, Err, "CreateTable failed invalid parent path not a directory %s, fid = %s",
           std::string(path).c_str(), parent.Text().c_str());
    return EINVAL;
  }
  const StringRef name = path.substr(slash + 1);
  if (name.empty()) return nameless();
  return splitKeys
             ? client.CreatePreSplitTableRPC(name, parent, user, mode, attr, aces, *splitKeys, fid,
                                             auditValue)
             : client.CreateTableRPC(name, parent, user, mode, attr, aces, fid, auditValue, eerror);
}

int apiCommonModifyTableAttrOLT(KivClient& client, const Fid& fid, ExtendedError* eerror) {
  TableAttr attr;
  attr.set_isolt(true);
  return SetAttr(client, fid, attr, nullptr, eerror);
}

int apiCommonUpdateObjectStoreAttrs(KivClient& client, const Fid& tableFid,
                                    const ObjectStoreTableAttrs& attrs) {
  if (!attrs.has_preparefordeletetimestamp()) return 0;
  TableAttr attr;
  attr.set_preparefordeletetimestamp(attrs.preparefordeletetimestamp());
  return SetAttr(client, tableFid, attr);
}

int apiCommonUpdateS3BucketVn(KivClient& client, const Fid& tableFid, const S3BucketVnInfo& vnInfo,
                              const S3BucketVnInfo* verifyVnInfo) {
  TableAttr attr;
  *attr.mutable_s3bucketvninfo() = vnInfo;
  return SetAttr(client, tableFid, attr, verifyVnInfo);
}

}  // namespace kivo::fs
