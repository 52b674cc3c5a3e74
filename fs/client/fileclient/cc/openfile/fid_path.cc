/*
 * Finds the path that belongs to a fid. The file's attributes decide whether it has a path of its
 * own, goes by its parent's or has none, and the client then looks up the path of the chosen fid.
 * For an index table the index's name can be added.
 */
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

// Whose path stands for a file: its own, that of its parent, or nobody's.
enum class Whose { kOwn, kParent, kNone };

// Parts of a table go by the table: FTKvstore with FSTKvTablet gives kParent, with FSTKvTable
// kOwn. Types not listed give kNone, so a new one is refused until it is added here.
Whose PathOf(const KivClntFileAttr& attr, bool ofTableStats) {
  switch (attr.fileType) {
    case FTDirectory:
    case FTFidmap:
    case FTDevice:
    case FTOverflow:
      return Whose::kOwn;
    case FTFilelet:
      return Whose::kParent;
    case FTRegular:
      switch (attr.filesubType) {
        case FSTInval:
          return Whose::kOwn;
        case FSTRegBucket:
        case FSTRegSpill:
        case FSTRegSortedBucket:
          return Whose::kParent;
        default:
          return Whose::kNone;
      }
    case FTKvstore:
      switch (attr.filesubType) {
        case FSTKvTable:
          return Whose::kOwn;
        case FSTKvTabletMap:
        case FSTKvSchema:
        case FSTKvTablet:
        case FSTKvSegMap:
        case FSTKvSpillMap:
        case FSTKvIndexTable:
          return Whose::kParent;
        case FSTKvTableStats:
          return ofTableStats ? Whose::kParent : Whose::kNone;
        default:
          return Whose::kNone;
      }
    default:
      return Whose::kNone;
  }
}

}  // namespace

int GetPathFromFid(const ClientLease& client, const Fid& fid, std::string* path,
                   const FidPathOptions& options) {
  KivClntFileAttr attr;
  if (int err = client->GetAttr(fid, &attr)) {
    KTRACE(LibHdfsApiSupport, Err, "GetAttr failed for fid:%s, rpc error:%s", fid.Text().c_str(),
           STRERROR(err));
    return err;
  }
  const Whose whose = PathOf(attr, options.ofTableStats);
  if (whose == Whose::kNone) {
    KTRACE(LibHdfsApiSupport, Err,
           "GetPathFromFid failed for fid: %s, unsupported fileType %d, filesubType %d",
           fid.Text().c_str(), attr.fileType, attr.filesubType);
    return EINVAL;
  }
  Fid named = whose == Whose::kOwn ? fid : attr.parentFid;
  // A parent in container UINT32_MAX, for a file in container 2049, is looked up in 2049.
  if (named.cid == UINT32_MAX) named.cid = fid.cid;  // the same container's
  if (int err = client->GetMountPath(named, path, options.lookup)) return err;
  if (!options.withIndexName) return 0;
  if (attr.fileType != FTKvstore || attr.filesubType != FSTKvIndexTable) return 0;

  std::string index;
  const int err = GetSiNameFromFids(client, attr.parentFid, fid, &index);
  path->append(":").append(err == 0 ? index : "????");
  path->resize(std::min(path->size(), kMaxPath));
  return err;
}

int GetSiNameFromFids(const ClientLease& client, const Fid& table, const Fid& index,
                      std::string* name) {
  return client->GetIndexName(table, index, name);
}

}  // namespace kivo::fs
