#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

int lookupattr(const ClientLease& client, const std::string& path, Located* found) {
  return Locate(client, path, found, {.resolveLast = false});
}

int readlink(const ClientLease& client, const std::string& path, std::string* target) {
  Located link;
  return WithStaleRetry(client, path, &link, {.resolveLast = false}, [&](const Located& found) {
    if (found.attr.fileType != FTKvstore) return found.client->Readlink(found.fid, target);
    *target = "kivo::table::" + found.fid.Text();
    return 0;
  });
}

int setattr(const ClientLease& client, const std::string& path, const KivClntFileAttr& change) {
  Located file;
  const bool changesRights = (change.mask & (UserBit | GroupBit | ModeBit)) != 0;
  const LocateOptions options{
      .resolveLast = (change.mask & ModeBit) != 0, .needsAttr = false, .skipCache = changesRights};
  const int err = WithStaleRetry(client, path, &file, options, [&](const Located& found) {
    return found.client->SetAttr(found.fid, change);
  });
  if (err != 0) {
    KTRACE(LibHdfsApiSupport, Err, "setattr failed for file %s, %s(%d)", path.c_str(),
           STRERROR(err), err);
  } else if (changesRights) {
    // Others may now find what was hidden from them, or no longer find it.
    file.client->PurgeFidCacheEntries({&file.path, 1});
  }
  return err;
}

int truncate(const ClientLease& client, const std::string& path, uint64_t newsize) {
  Located file;
  if (int err = Locate(client, path, &file, {.skipCache = true})) return err;
  if (file.attr.fileType != FTRegular) return file.attr.fileType == FTDirectory ? EISDIR : ENXIO;
  if (file.attr.fileSize < newsize) {
    KTRACE(LibHdfsApiSupport, Err,
           "Truncate to size %llu for %s failed, new size greater than current size %llu",
           static_cast<unsigned long long>(newsize), file.fid.Text().c_str(),
           static_cast<unsigned long long>(file.attr.fileSize));
    return EPERM;
  }
  if (file.client->itab_->Lookup(file.fid)) {
    KTRACE(LibHdfsApiSupport, Err, "Truncate failed on open file %s, resource busy",
           file.fid.Text().c_str());
    return EBUSY;
  }
  KivClntFileAttr change;
  change.mask = TruncateBit;
  change.fileSize = newsize;
  return file.client->SetAttr(file.fid, change);
}

}  // namespace kivo::fs
