#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

// What a directory has by this name, as the servers know it: before something is removed.
int LookUpEntry(const Located& directory, const std::string& name, KivClntFileAttr* attr) {
  const LookupOptions options{.start = &directory.fid, .resolveLast = false, .skipCache = true};
  return directory.client->LookupFid(name, &attr->fid, attr, nullptr, options);
}

bool IsRemoved(const Located& directory) {
  return directory.client->itab_->IsMarkedForDelete(directory.fid);
}

int Move(const Located& from, const std::string& source, const Located& to, const std::string& name,
         bool replaces, const Fid& moved) {
  KivClntFileAttr there, old;
  if (from.fid == to.fid && source == name) return LookUpEntry(from, source, &there);
  KivClient& client = *from.client;
  const int err = client.Rename(from.fid, to.fid, source, name, moved);
  if (err != EEXIST || !replaces) return err;
  // A server that replaces nothing. The old file waits aside until the new one has its place.
  if (int missing = LookUpEntry(from, source, &there)) return missing;
  int cleared = LookUpEntry(to, name, &old);
  if (cleared == 0 && old.fileType != FTRegular) return err;  // it is something else by now
  const std::string aside = NumberedName(name, old.fid);
  if (cleared == 0) cleared = client.Rename(to.fid, to.fid, name, aside, old.fid);
  if (cleared != 0 && !LeadsNowhere(cleared)) return cleared;
  const int moving = client.Rename(from.fid, to.fid, source, name, moved);
  if (cleared != 0) return moving;
  const int tidied = moving == 0 ? client.Unlink(to.fid, aside)
                                 : client.Rename(to.fid, to.fid, aside, name, old.fid);
  if (tidied != 0) {
    KTRACE(LibHdfsApiSupport, Err, "rename: the old file %s stays as %s, error %s(%d)",
           name.c_str(), aside.c_str(), STRERROR(tidied), tidied);
  }
  return moving;
}

int MoveTo(const PathScope& scope, const std::string& source, const std::string& destination,
           const RenameOptions& options) {
  Located from, to;
  std::string leaf;
  if (int err = LocateParent(scope, source, &from, &leaf)) return err;
  Fid moved;  // by which the renaming is known to be done if its answer is lost
  const LookupOptions itself{.start = &from.fid, .resolveLast = false, .skipCache = true};
  if (int err = from.client->LookupFid(leaf, &moved, nullptr, nullptr, itself)) return err;
  std::string name = leaf;
  bool replaces = false;
  const int unfound = Locate(scope, destination, &to, {.skipCache = true});
  // It may be an empty directory, which the source is to be put into and not to replace.
  if (unfound != 0 && !LeadsNowhere(unfound)) return unfound;
  if (unfound != 0 || to.attr.fileType != FTDirectory) {
    replaces = options.unlinksDestination && to.attr.fileType == FTRegular;
    std::string directory;
    if (int err = SplitPath(destination, &directory, &name)) return err;
    if (int err = Locate(scope, directory, &to, {.skipCache = true})) return err;
  }
  if (!InSameCluster(from, to)) return kErrPathInOtherCluster;
  if (IsRemoved(from) || IsRemoved(to)) return ENOENT;
  return Move(from, leaf, to, name, replaces, moved);
}

int RemoveEntry(const Located& parent, const std::string& name, bool recursive,
                const RemoveOptions& options) {
  KivClntFileAttr entry, left;
  if (int err = LookUpEntry(parent, name, &entry)) return err;
  // The way to a volume ends at its root directory, which is not what has this name.
  KivClient& client = *parent.client;
  const bool isDirectory = entry.fileType == FTDirectory && !entry.volAttr;
  const int err = !isDirectory      ? client.Unlink(parent.fid, name)
                  : !recursive      ? client.Rmdir(parent.fid, name)
                  : options.batched ? client.RmdirsBatched(parent.fid, name)
                                    : client.Rmdirs(parent.fid, name);
  client.itab_->Invalidate(parent.fid, /*force=*/false);
  // For Java it is enough that the entry is gone.
  const bool isMissing = options.batched && (err == ENOENT || err == ESTALE);
  return isMissing && client.DoGetAttr(entry.fid, &left) == ESTALE ? 0 : err;
}

}  // namespace

// What fails here is never tried again: what has the names by then is somebody else's.

int rename(const PathScope& scope, const std::string& source, const std::string& destination,
           const RenameOptions& options) {
  const int err = MoveTo(scope, source, destination, options);
  if (IsFailure(scope, err)) {
    KTRACE(LibHdfsApiSupport, Err, "rename: file %s, errno %d", source.c_str(), err);
  }
  return err;
}

int remove(const PathScope& scope, const std::string& path, bool recursive,
           const RemoveOptions& options) {
  Located parent;
  std::string leaf;
  int err = LocateParent(scope, path, &parent, &leaf);
  if (err == 0) err = RemoveEntry(parent, leaf, recursive, options);
  if (IsFailure(scope, err)) {
    KTRACE(LibHdfsApiSupport, Err, "remove: File %s, rpc error, %s(%d)", path.c_str(),
           STRERROR(err), err);
  }
  return err;
}

int removeRecursive(const PathScope& scope, const std::string& path) {
  Located directory;
  const LocateOptions options{.resolveLast = false, .skipCache = true};
  if (int err = Locate(scope, path, &directory, options)) return err;
  if (directory.attr.fileType != FTDirectory) return EINVAL;
  return directory.client->RmdirsBatched(directory.fid, "");
}

}  // namespace kivo::fs
