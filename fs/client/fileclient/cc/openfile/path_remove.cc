#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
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
         bool replaces) {
  KivClntFileAttr moved;
  if (from.fid == to.fid && source == name) return LookUpEntry(from, source, &moved);
  KivClient& client = *from.client;
  const int err = client.Rename(from.fid, to.fid, source, name);
  if (err != EEXIST || !replaces) return err;
  // A server that replaces nothing. The file only goes for one that can take its place.
  if (int missing = LookUpEntry(from, source, &moved)) return missing;
  const int removed = client.Unlink(to.fid, name);
  if (removed != 0 && removed != ENOENT && removed != ESTALE) return removed;
  return client.Rename(from.fid, to.fid, source, name);
}

int MoveTo(const ClientLease& client, const std::string& source, const std::string& destination) {
  Located from, to;
  std::string leaf;
  if (int err = LocateParent(client, source, &from, &leaf)) return err;
  std::string name = leaf;
  bool replaces = false;
  if (Locate(client, destination, &to, {.skipCache = true}) != 0 ||
      to.attr.fileType != FTDirectory) {
    replaces = to.attr.fileType == FTRegular;
    if (int err = LocateParent(client, destination, &to, &name)) return err;
  }
  if (!InSameCluster(from, to)) return kErrPathInOtherCluster;
  if (IsRemoved(from) || IsRemoved(to)) return ENOENT;
  return Move(from, leaf, to, name, replaces);
}

}  // namespace

// What fails here is never tried again: what has the names by then is somebody else's.

int rename(const ClientLease& client, const std::string& source, const std::string& destination) {
  const int err = MoveTo(client, source, destination);
  if (err != 0) {
    KTRACE(LibHdfsApiSupport, Err, "rename: file %s, errno %d", source.c_str(), err);
  }
  return err;
}

int remove(const ClientLease& client, const std::string& path, bool recursive) {
  Located parent;
  std::string leaf;
  KivClntFileAttr entry;
  int err = LocateParent(client, path, &parent, &leaf);
  if (err == 0) err = LookUpEntry(parent, leaf, &entry);
  if (err == 0) {
    // The way to a volume ends at its root directory, which is not what has this name.
    KivClient& there = *parent.client;
    const bool isDirectory = entry.fileType == FTDirectory && !entry.volAttr;
    err = !isDirectory ? there.Unlink(parent.fid, leaf)
          : recursive  ? there.Rmdirs(parent.fid, leaf)
                       : there.Rmdir(parent.fid, leaf);
  }
  if (err != 0) {
    KTRACE(LibHdfsApiSupport, Err, "remove: File %s, rpc error, %s(%d)", path.c_str(),
           STRERROR(err), err);
  }
  return err;
}

int removeRecursive(const ClientLease& client, const std::string& path) {
  Located directory;
  const LocateOptions options{.resolveLast = false, .skipCache = true};
  if (int err = Locate(client, path, &directory, options)) return err;
  if (directory.attr.fileType != FTDirectory) return EINVAL;
  return directory.client->RmdirsBatched(directory.fid, "");
}

}  // namespace kivo::fs
