#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

int mkdirs(const ClientLease& client, const std::string& path, const MkdirOptions& options) {
  Located made;
  made.client = client;
  made.path = path;
  const auto make = [&] {
    std::string parent, leaf;
    if (SplitPath(made.path, &parent, &leaf) != 0) parent = made.path;
    return made.client->TraverseAndCreateDirs(parent, leaf, options, true, &made.fid);
  };
  int err = make();
  if (err == kErrPathInOtherCluster) {
    err = Locate(client, path, &made, {.needsAttr = false});
    if (err == 0 || err == ENOENT) err = make();
  }
  if (err != 0) {
    KTRACE(LibHdfsApiSupport, Err, "mkdirs failed for %s, error %s(%d)", path.c_str(),
           STRERROR(err), err);
  }
  return err;
}

int createSymlink(const ClientLease& client, const std::string& target, const std::string& linkname,
                  bool createParent, const MkdirOptions& parents) {
  std::string directory, leaf;
  if (target.empty() || SplitPath(linkname, &directory, &leaf) != 0) return EINVAL;
  Located parent;
  return TwiceIfStale(parent, [&] {
    const int err = FollowClusters(
        client, directory, &parent,
        [&](KivClient& there, const std::string& name, std::string* trail) {
          return there.TraverseAndCreateDirs(name, "", parents, createParent, &parent.fid, trail);
        });
    return err != 0 ? err : parent.client->createSymlink(parent.fid, target, leaf);
  });
}

int createHardlink(const ClientLease& client, const std::string& source,
                   const std::string& destination) {
  std::string directory, name;
  if (int err = SplitPath(source, &directory, &name)) return err;
  Located file;
  if (int err = Locate(client, source, &file, {.resolveLast = false})) return err;
  if (file.attr.fileType == FTDirectory) return EISDIR;

  Located into;
  if (Locate(client, destination, &into) == 0) {
    if (into.attr.fileType != FTDirectory) return EEXIST;
  } else {
    if (int err = LocateParent(client, destination, &into, &name)) return err;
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
