/*
 * Reads and changes the attributes of a file given by its path. Each function first turns the path
 * into a fid and the client of the cluster that has it, then sends its request there; some repeat
 * both steps when the fid proves stale. Results are 0 or a positive error code. Truncation takes
 * more steps, as it must not touch a file that this client still uses.
 */
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

int lookupattr(const PathScope& scope, const std::string& path, Located* found) {
  return Locate(scope, path, found, {.resolveLast = false});
}

// With `ofTables`, a table reads like a link whose target is made up here from its fid, without a
// call to Readlink().
int readlink(const PathScope& scope, const std::string& path, std::string* target, bool ofTables) {
  Located link;
  return WithStaleRetry(scope, path, &link, {.resolveLast = false}, [&](const Located& found) {
    if (!ofTables || found.attr.fileType != FTKvstore) {
      return found.client->Readlink(found.fid, target);
    }
    *target = "kivo::table::" + found.fid.Text();
    return 0;
  });
}

int setattr(const PathScope& scope, const std::string& path, const KivClntFileAttr& change,
            std::optional<bool> followsLink) {
  Located file;
  const bool changesRights = (change.mask & (UserBit | GroupBit | ModeBit)) != 0;
  // Unless the caller decides, a change that includes the mode goes to the target of a link, and
  // one of owner, group or size alone to the link itself. Changes of rights or size do not rely on
  // cached lookups.
  const LocateOptions options{.resolveLast = followsLink.value_or((change.mask & ModeBit) != 0),
                              .needsAttr = false,
                              .skipCache = changesRights || (change.mask & TruncateBit) != 0};
  const int err = WithStaleRetry(scope, path, &file, options, [&](const Located& found) {
    return found.client->SetAttr(found.fid, change);
  });
  if (IsFailure(scope, err)) {
    KTRACE(LibHdfsApiSupport, Err, "setattr failed for file %s, %s(%d)", path.c_str(),
           STRERROR(err), err);
  } else if (err == 0 && changesRights) {
    // Others may now find what was hidden from them, or no longer find it.
    file.client->PurgeFidCacheEntries({&file.path, 1});
  }
  return err;
}

// Only shortens a file, or leaves its size as it is: a larger size gives EPERM.
int truncate(const PathScope& scope, const std::string& path, uint64_t newsize) {
  Located file;
  int err = Locate(scope, path, &file, {.skipCache = true});
  // One that was closed without a flush is in use until its last bytes have left. If they were
  // refused, it is shorter than it seemed.
  if (InodeRef used = err == 0 ? file.client->itab_->Lookup(file.fid) : InodeRef()) {
    (void)used->FlushBuffers();
    // Our own reference has to go first, or the Lookup() further down would find it and report the
    // file as busy.
    used.Reset();
    // The flush may have changed the size. If the file seemed to have 1000 bytes but only 500
    // arrived, a cut to 800 must fail below.
    err = Locate(scope, path, &file, {.skipCache = true});
  }
  if (err != 0) {
    if (IsFailure(scope, err)) {
      KTRACE(LibHdfsApiSupport, Err, "truncate: File %s, LookupFid rpc error = %d", path.c_str(),
             err);
    }
    return err;
  }
  if (file.attr.fileType != FTRegular) {
    KTRACE(LibHdfsApiSupport, Err, "Truncate failed on %s, not a regular file",
           file.fid.Text().c_str());
    return file.attr.fileType == FTDirectory ? EISDIR : ENXIO;
  }
  if (file.attr.fileSize < newsize) {
    KTRACE(LibHdfsApiSupport, Err,
           "Truncate to size %llu for %s failed, new size greater than current size %llu",
           static_cast<unsigned long long>(newsize), file.fid.Text().c_str(),
           static_cast<unsigned long long>(file.attr.fileSize));
    return EPERM;
  }
  // Whatever is still in the table after the flush is held by another user in this client.
  if (file.client->itab_->Lookup(file.fid)) {
    KTRACE(LibHdfsApiSupport, Err, "Truncate failed on open file %s, resource busy",
           file.fid.Text().c_str());
    return EBUSY;
  }
  KivClntFileAttr change;
  change.mask = TruncateBit;
  change.fileSize = newsize;
  err = file.client->SetAttr(file.fid, change);
  if (err != 0) {
    KTRACE(LibHdfsApiSupport, Err, "Truncate to size %llu failed for %s with error %d",
           static_cast<unsigned long long>(newsize), file.fid.Text().c_str(), err);
  }
  return err;
}

}  // namespace kivo::fs
