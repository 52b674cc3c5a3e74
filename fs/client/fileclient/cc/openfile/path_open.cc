/*
 * Opens a file by path, or makes it first, and hands the caller an InodePlus on success. An open
 * locates the path, refuses directories, checks the rights and then opens the fid. A create puts
 * the name into its parent directory, with missing directories made on the way, and turns to the
 * open only when the name is taken. Stale parents and stale files have retries of their own, and a
 * file that vanishes between making and opening starts the create over.
 */
#include "fs/client/fileclient/cc/openfile/path_open.h"

#include "fs/client/fileclient/cc/namespace/options.h"
#include "fs/client/fileclient/cc/openfile/locate.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

int RightsFor(hdfsStreamType type) {
  return (type & INPUT_STREAM ? AccessRead : AccessZero) |
         (type & OUTPUT_STREAM ? AccessModify : AccessZero);
}

int OpenLocated(const Located& found, hdfsStreamType type, std::unique_ptr<InodePlus>* file) {
  InodeRef inode;
  if (int err = OpenWithRights(found, RightsFor(type), &inode)) return err;
  *file = std::make_unique<InodePlus>(found.client, std::move(inode), type);
  return 0;
}

}  // namespace

// Reads found.attr, so the file must have been located with its attributes. A directory gives
// EISDIR if the bits ask to modify and EINVAL otherwise, before any rights are checked.
int OpenWithRights(const Located& found, int accessBits, InodeRef* inode) {
  if (found.attr.fileType == FTDirectory) {
    if (accessBits & AccessModify) return EISDIR;
    KTRACE(Client, Err, "Open failed for file %s, attempt to open a directory", found.path.c_str());
    return EINVAL;
  }
  if (int err = found.client->hasAccess(found.fid, accessBits)) return err;
  return found.client->Open(found.fid, inode, /*failIfNotRegular=*/true);
}

int open(const ClientLease& client, const std::string& path, hdfsStreamType type,
         std::unique_ptr<InodePlus>* file) {
  Located found;
  return WithStaleRetry(client, path, &found, {},
                        [&](const Located& located) { return OpenLocated(located, type, file); });
}

// `make` may run twice, as a stale parent has all of this done again. It can use `parent`, which
// is filled by the time it is called.
int MakeInParent(const ClientLease& client, const std::string& path, const KivClntFileAttr& wanted,
                 Located* parent, const std::function<int(const std::string& leaf)>& make) {
  std::string parentPath, leaf;
  if (int err = SplitPath(path, &parentPath, &leaf)) return err;
  return TwiceIfStale(*parent, [&] {
    int err = Locate(client, parentPath, parent, {.needsAttr = false});
    if (err == ENOENT) {
      // A file of 0450 gets directories of 0450 | 0300 = 0750.
      const int mode = (wanted.mode & 07777) | 0300;  // or nothing could be made in them
      err = mkdirs(client, parentPath,
                   {.mode = mode, .mask = wanted.mask, .chunkSize = wanted.chunkSize});
      if (err == 0) err = Locate(client, parentPath, parent, {.needsAttr = false});
    }
    return err != 0 ? err : make(leaf);
  });
}

static int CreateOrOpen(const ClientLease& client, const std::string& path, hdfsStreamType type,
                        const CreateOptions& options, bool* isThere,
                        std::unique_ptr<InodePlus>* file) {
  KivClntFileAttr wanted;
  wanted.mode = options.mode;
  wanted.chunkSize = options.chunkSize;
  wanted.mask = options.chunkSize != 0 ? ChunkSizeBit : 0;
  Located parent;
  InodeRef inode;
  const int err = MakeInParent(client, path, wanted, &parent, [&](const std::string& leaf) {
    return parent.client->Create(parent.fid, leaf, wanted, &inode, options.nameSizeInBytes);
  });
  if (err == 0) {
    // A umask, or what the directory passes on, may deny a file to its own maker.
    const int needed = (type & INPUT_STREAM ? 0400 : 0) | (type & OUTPUT_STREAM ? 0200 : 0);
    // A file made with 0444 and opened for writing lacks 0200, so the rights are checked. With an
    // ACE the mode bits alone don't decide, and they are checked even if the bits suffice.
    if ((inode->fattr(&KivClntFileAttr::mode) & needed) != needed ||
        inode->fattr(&KivClntFileAttr::hasAce)) {
      if (int err = parent.client->hasAccess(inode->primaryFid_, RightsFor(type))) return err;
    }
    *file = std::make_unique<InodePlus>(parent.client, std::move(inode), type);
    return 0;
  }
  // From here on isThere is set, by which AgainIfRemoved tells a file that vanished from an ENOENT
  // met while making it, which is final.
  if (err != EEXIST) return err;

  *isThere = true;
  inode.Reset();
  Located found;
  // What the cache knows of this path may be older than the EEXIST just received.
  return WithStaleRetry(client, path, &found, {.skipCache = true}, [&](const Located& located) {
    if (int err = OpenLocated(located, type, file)) return err;
    if (options.keepContents) return 0;
    KivClntFileAttr empty;
    empty.mask = TruncateBit;
    const int err = located.client->SetAttr(located.fid, empty);
    if (err == 0) return 0;
    KTRACE(LibHdfsApiSupport, Err, "Unable to truncate file %s, error %s(%d)", path.c_str(),
           STRERROR(err), err);
    // The file is open but still has its old contents, so the caller must not get it.
    file->reset();
    return err;
  });
}

int create(const ClientLease& client, const std::string& path, hdfsStreamType type,
           const CreateOptions& options, std::unique_ptr<InodePlus>* file) {
  return AgainIfRemoved(
      [&](bool* isThere) { return CreateOrOpen(client, path, type, options, isThere, file); });
}

}  // namespace kivo::fs
