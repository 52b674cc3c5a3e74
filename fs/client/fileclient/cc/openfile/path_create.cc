/*
 * Creates directories, symbolic links and hard links. Each path is split into a parent and a last
 * name, and the request goes to the client of the cluster where the parent lies.
 */
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

int mkdirs(const PathScope& scope, const std::string& path, const MkdirOptions& options,
           bool createParent, Fid* fid) {
  Located made;
  made.client = scope.client;
  made.path = path;
  // Reads `made` anew at each call, so a later try uses the client and path that Locate() has put
  // there.
  const auto make = [&] {
    std::string parent, leaf;
    if (SplitPath(made.path, &parent, &leaf) != 0) {  // the root, or it ends in "." or ".."
      parent = made.path;
      leaf.clear();
    }
    return made.client->TraverseAndCreateDirs(parent, leaf, options, createParent, &made.fid);
  };
  int err = TwiceIfStale(made, make);
  if (err == kErrPathInOtherCluster) {
    err = Locate(scope, path, &made, {.needsAttr = false});
    // ENOENT is no obstacle here: the directory is yet to be made, and the search has still found
    // the cluster for it.
    if (err == 0 || err == ENOENT) err = make();
  }
  if (err == 0 && fid) *fid = made.fid;
  if (IsFailure(scope, err)) {
    KTRACE(LibHdfsApiSupport, Err, "mkdirs failed for %s, error %s(%d)", path.c_str(),
           STRERROR(err), err);
  }
  return err;
}

int createSymlink(const PathScope& scope, const std::string& target, const std::string& linkname,
                  bool createParent, const MkdirOptions& parents, bool targetMayBeEmpty) {
  if (target.empty() && !targetMayBeEmpty) return EINVAL;
  Located parent;
  // The parent is looked up inside the retried part, so a second try does not use the stale fid
  // again.
  return TwiceIfStale(parent, [&] {
    std::string leaf;
    const int err = MakeParent(scope, linkname, parents, createParent, &parent, &leaf);
    return err != 0 ? err : parent.client->createSymlink(parent.fid, target, leaf);
  });
}

int createHardlink(const PathScope& scope, const std::string& source,
                   const std::string& destination) {
  // `name` starts as the source's last part and is kept if the destination is a directory: /a/f
  // linked to /d becomes /d/f. For a new /d/g, LocateParent() replaces it with g.
  std::string directory, name;
  if (int err = SplitPath(source, &directory, &name)) return err;
  Located file;
  // If the source is a symbolic link, the new name is for the link itself, not for its target.
  if (int err = Locate(scope, source, &file, {.resolveLast = false, .skipCache = true})) return err;
  if (file.attr.fileType == FTDirectory) return EISDIR;

  Located into;
  if (Locate(scope, destination, &into, {.skipCache = true}) == 0) {
    if (into.attr.fileType != FTDirectory) return EEXIST;
  } else {
    if (int err = LocateParent(scope, destination, &into, &name)) return err;
    if (into.attr.fileType != FTDirectory) return ENOTDIR;
  }
  if (!InSameCluster(file, into)) return kErrPathInOtherCluster;
  const int err = file.client->Link(file.fid, into.fid, name);
  if (err != 0) {
    KTRACE(LibHdfsApiSupport, Err, "createHardlink: failed with error code %d from %s <-> %s", err,
           source.c_str(), destination.c_str());
  }
  return err;
}

}  // namespace kivo::fs
