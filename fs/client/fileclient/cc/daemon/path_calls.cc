// The entry points for daemons that name files by their paths.
#include "fs/client/fileclient/cc/daemon/daemon_file.h"
#include "fs/client/fileclient/cc/daemon/records.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_open.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_open.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/client/fileclient/cc/openfile/paths.h"

using namespace kivo::fs;

namespace {

// Waits for the open to finish, so the Op on the stack outlives the work that uses it.
int MakeHandle(const ClientLease& client, InodeRef* inode, int flags, hdfsFile* handle) {
  Op op(*client);
  return op.Wait(DaemonFile::Open(op, client, inode, {flags}, handle));
}

// Tries to create first if asked to, and falls back to opening what has the name already. isThere
// tells the caller that the name was found taken, so that an open which then finds the file gone
// can be told from a plain failure.
int OpenPath(const PathCall& call, int flags, int mode, bool creates, bool* isThere,
             hdfsFile* handle) {
  // Both access bits together are none of read, write or read and write.
  if ((flags & O_ACCMODE) == O_ACCMODE) return EINVAL;
  Located found;
  InodeRef inode;
  if (creates) {
    KivClntFileAttr wanted;
    wanted.mode = mode;
    AskForChunkSize(&wanted.mask, &wanted.chunkSize);
    const int err =
        MakeInParent(*call.client, call.path, wanted, &found, [&](const std::string& leaf) {
          return found.client->Create(found.fid, leaf, wanted, &inode);
        });
    // A new file is empty, so O_TRUNC is dropped. Nor are its rights checked: the creator may
    // write through this handle even if the mode given is 0444.
    if (err == 0) return MakeHandle(found.client, &inode, flags & ~O_TRUNC, handle);
    if (err != EEXIST || flags & O_EXCL) return err;
    *isThere = true;
    inode.Reset();
  }
  // The cache may still link the path with a file that another client has renamed since.
  // Truncating that one would destroy the wrong data, so the path is looked up afresh.
  const LocateOptions options{.skipCache = (flags & O_TRUNC) != 0};
  return WithStaleRetry(*call.client, call.path, &found, options, [&](const Located& file) {
    // Rights are checked before the handle is made, as flags may hold O_TRUNC and a user without
    // rights must not get that far.
    if (int err = OpenWithRights(file, fuseGetKivoAccessBits(flags), &inode)) return err;
    return MakeHandle(file.client, &inode, flags, handle);
  });
}

// The mask decides what is changed. A size is passed in any case and must not be negative; callers
// that change something else give 0.
int Change(hdfsFS fs, const char* path, int mask, tOffset size) {
  const PathCall call(fs, path);
  if (!call) return -1;
  KivClntFileAttr change;
  change.mask = mask;
  change.fileSize = size;
  return Report(size < 0 ? EINVAL : setattr(*call.client, call.path, change));
}

// For the calls that return the error, and have it in errno too.
int WithErrno(int err) { return Report(err) == 0 ? 0 : errno; }

}  // namespace

extern "C" {

KIVO_EXPORT hdfsFile fuseOpenFile(hdfsFS fs, const char* path, int flags, int mode,
                                  uint8_t createFile) {
  const PathCall call(fs, path);
  hdfsFile handle = nullptr;
  const auto open = [&](bool* isThere) {
    return OpenPath(call, flags, mode, createFile, isThere, &handle);
  };
  // Without a valid call the handle stays null, as it does after an error, which Report puts in
  // errno.
  if (call) Report(AgainIfRemoved(open));
  return handle;
}

KIVO_EXPORT hdfsFile fuseCreateFile(hdfsFS fs, const char* path, int flags, mode_t umask,
                                    mode_t mode) {
  // fuseOpenFile takes the mode as it is, so the umask is applied here: 0777 with 022 gives 0755.
  // Without O_EXCL an existing file is opened.
  return fuseOpenFile(fs, path, flags, mode & ~umask, 1);
}

KIVO_EXPORT int fuseTruncate(hdfsFS fs, const char* path, tOffset newSize) {
  return Change(fs, path, TruncateBit, newSize);
}

KIVO_EXPORT int fuseUtimens(hdfsFS fs, const char* path, const timespec*) {
  return Change(fs, path, ServerMtimeBit, 0);
}

KIVO_EXPORT int fuseChown(hdfsFS fs, const char* path, int uid, int gid) {
  return hdfsChown2(fs, path, uid, gid);
}

// Returns the error itself and leaves errno to its callers. The lease shares ownership of the
// client, which must therefore be held by a shared_ptr already.
KIVO_EXPORT int getAttrStat(KivClient* kivClnt, const char* name, bool, FuseFileAttr* ffa) {
  if (!kivClnt || !name || !ffa) return EINVAL;
  Located found;
  if (int err = lookupattr(ClientLease(kivClnt->shared_from_this()), name, &found)) return err;
  // The conversion sees only the attributes, so the fid has to be put in them first.
  found.attr.fid = found.fid;
  return fuseConvertToFuseFileAttrs(&found.attr, ffa);
}

KIVO_EXPORT int fuseGetAttr(hdfsFS fs, const char* path, FuseFileAttr* ffa) {
  if (fs && !ffa) return Refuse("NULL fuse file attrs");
  const PathCall call(fs, path);
  return call ? Report(getAttrStat(call.client->get(), call.path.c_str(), false, ffa)) : -1;
}

KIVO_EXPORT int fuseCreateDirectory(hdfsFS fs, const char* path, mode_t umask, mode_t mode) {
  return hdfsCreateDirectoryInternal(fs, path, nullptr, mode & ~umask);
}

KIVO_EXPORT int fuseCreateDevice(hdfsFS fs, const char* path, mode_t umask, mode_t mode,
                                 dev_t dev) {
  const PathCall call(fs, path);
  if (!call) return -1;
  KivClntFileAttr wanted;
  wanted.mode = mode & ~umask;
  FillDeviceAttrs(&wanted, &dev, wanted.mode);
  Located parent;
  return WithErrno(
      MakeInParent(*call.client, call.path, wanted, &parent, [&](const std::string& leaf) {
        // Regular files are made by Create and the other types by CreateDevice. The inode is let
        // go at once, since the caller gets no handle.
        if (!S_ISREG(wanted.mode)) return parent.client->CreateDevice(parent.fid, leaf, wanted);
        InodeRef file;
        return parent.client->Create(parent.fid, leaf, wanted, &file);
      }));
}

KIVO_EXPORT int fuseCreateSymlink(hdfsFS fs, const char* oldPath, const char* newPath, int mask) {
  if (fs && (!IsName(oldPath) || !IsName(newPath))) {
    return Refuse("Either oldPath or newPath is invalid");
  }
  const PathCall call(fs, newPath);
  if (!call) return -1;
  // There is no chunk size to go with its bit.
  const MkdirOptions parents{.mode = getModeBits(0777), .mask = mask & ~ChunkSizeBit};
  return Report(createSymlink(*call.client, oldPath, call.path, /*createParent=*/true, parents));
}

KIVO_EXPORT int fuseReadLink(hdfsFS fs, const char* path, char* buf, size_t bufsize) {
  // A size of 0 has to be refused here, as bufsize - 1 would wrap round below.
  if (fs && (!buf || bufsize == 0 || !path)) return Report(EINVAL);
  const PathCall call(fs, path);
  if (!call) return -1;
  std::string target;
  if (int err = kivo::fs::readlink(*call.client, call.path, &target)) return WithErrno(err);
  // A target that is too long is cut without an error: "0123456789" with a size of 3 becomes "01"
  // and the zero.
  buf[target.copy(buf, bufsize - 1)] = 0;
  return 0;
}

KIVO_EXPORT int fuseRename(hdfsFS fs, const char* oldPath, const char* newPath) {
  if (!GetKivClntFromFS(fs)) return -1;
  return hdfsRename(fs, oldPath, newPath) == 0 ? 0 : errno;
}

}  // extern "C"
