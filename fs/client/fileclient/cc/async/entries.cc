// Entries of directories are made and renamed with a callback.
#include "fs/client/fileclient/cc/async/trail_path.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// The parent and the attributes are copies held by the task, but name and path are bare pointers,
// which must stay good until it has used them.
Task<int> CreateInto(Op& op, Fid parent, const char* name, KivClntFileAttr wanted, const char* path,
                     InodeRef* inodePtr, KivClntFileAttr* attr, uint64_t* nameSizeInBytes) {
  InodeRef file;
  const int err = co_await ops::Create(op, parent, name, wanted, &file, nameSizeInBytes, path);
  // EEXIST together with a file is passed on as it is, with the outputs filled, so a caller can go
  // on with the file that was there. EEXIST without one turns into EINVAL, and other errors stay
  // as they are.
  if (!file) co_return err == EEXIST ? EINVAL : err;  // with EEXIST the caller counts on a file
  // Has to come before the move below, which empties file.
  if (attr) *attr = file->fattr();
  if (inodePtr) *inodePtr = std::move(file);
  co_return err;
}

// Holds the parent and the attributes by value while the creation waits, so the caller's
// references may end sooner.
Task<int> MakeDevice(Op& op, Fid parent, const char* name, KivClntFileAttr wanted, const char* path,
                     KivClntFileAttr* made) {
  co_return co_await ops::CreateDevice(op, parent, name, wanted, made, path);
}

Task<int> MakeDirectory(Op& op, Fid parent, const char* name, MkdirOptions options, Fid* child,
                        KivClntFileAttr* attr, char** trailpath) {
  std::string trail;
  const int err = co_await ops::Mkdir(op, parent, name, options, child, attr, &trail);
  // The trail is gathered in a local string and handed over together with the error, and what
  // GiveTrailPath returns is the result of the whole call.
  co_return GiveTrailPath(err, trail, trailpath);
}

// The size must be at least 1, since size - 1 would wrap around at 0; AsyncNames::Readlink sees to
// that.
Task<int> ReadlinkInto(Op& op, Fid link, char* buffer, size_t size) {
  std::string target;
  if (int err = co_await ops::Readlink(op, link, &target)) co_return err;
  // Copying adds no terminator, so the rest of the buffer is filled with zeros. With a size of 8,
  // "abc" takes 3 bytes and 5 zeros follow; a target of 10 characters is cut to 7 and one zero,
  // and the result is still 0.
  std::fill(buffer + target.copy(buffer, size - 1), buffer + size, '\0');
  co_return 0;
}

Task<int> LinkAtSource(Op& op, Fid file, Fid directory, const char* name, KivClntFileAttr* attr) {
  const int err = co_await ops::Link(op, file, directory, name, attr, ops::Ask::kSource);
  if (err != 0) {
    // The name traced is that of the new link, not of the file it leads to.
    KTRACE(Client, Err, "link async_client failed for file %s, error %s(%d)", name, STRERROR(err),
           err);
  }
  co_return err;
}

// By the file a rename is known to be done whose reply was lost.
Task<int> RenameAtSource(Op& op, Fid from, Fid to, const char* src, const char* dst) {
  Fid moved;  // or none: the rename tells what is wrong
  // The last part isn't resolved, so renaming a symbolic link finds the link's own fid and not
  // that of its target. The start points at this task's copy of from, which lives as long as the
  // lookup.
  const LookupOptions itself{.start = &from, .resolveLast = false};
  (void)co_await ops::LookupFid(op, src, &moved, nullptr, nullptr, itself);
  // Goes ahead even if the lookup failed, so the caller sees the error of the rename and not that
  // of the lookup.
  co_return co_await ops::Rename(op, from, to, src, dst, ops::Ask::kSource, moved);
}

}  // namespace

void AsyncNames::Create(const Fid& parent, const char* name, const KivClntFileAttr& fattr,
                        const char* parentPath, InodeRef* inodePtr, KivClntFileAttr* respFattr,
                        uint64_t* nameSizeInBytes, const CredentialsMsg* creds, CallbackFunc cb,
                        void* cbArg, CreateWA* wa) {
  if (!Begin(name, creds, cb, cbArg, wa)) return;
  // Work that changes a directory is queued by the parent's fid, here and in the entries for
  // devices, directories and symbolic links.
  wa->Start(QueueOf(parent),
            CreateInto(*wa, parent, name, fattr, parentPath, inodePtr, respFattr, nameSizeInBytes),
            cb, cbArg);
}

void AsyncNames::CreateDevice(const Fid& parent, const char* name, const KivClntFileAttr& fattr,
                              const char* parentPath, KivClntFileAttr* respFattr,
                              const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                              CreateDeviceWA* wa) {
  if (!Begin(name, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(parent), MakeDevice(*wa, parent, name, fattr, parentPath, respFattr), cb,
            cbArg);
}

void AsyncNames::Mkdir(const Fid& parentFid, const char* name, int mask, int mode, Fid* childFid,
                       bool compress, uint64_t chunkSize, char** trailpath,
                       uint64_t* nameSizeInBytes, KivClntFileAttr* childAttr, bool isBucketDir,
                       const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, MkDirWA* wa) {
  // Filled by position, with mode ahead of mask although the parameters come the other way round.
  // Both are ints, so a swap would compile without a word.
  const MkdirOptions options{mode, mask, compress, chunkSize, isBucketDir, nameSizeInBytes};
  // The new directory's fid is a required output here, whereas Create lets its inode pointer be
  // null.
  if (!Begin(name && childFid, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(parentFid),
            MakeDirectory(*wa, parentFid, name, options, childFid, childAttr, trailpath), cb,
            cbArg);
}

void AsyncNames::CreateSymlink(const Fid& parentFid, const char* target, const char* linkname,
                               Fid* childFid, KivClntFileAttr* childAttrs,
                               const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                               SymlinkWA* wa) {
  if (!Begin(target && linkname, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(parentFid),
            ops::CreateSymlink(*wa, parentFid, target, linkname, childFid, childAttrs), cb, cbArg);
}

void AsyncNames::Readlink(const Fid& fid, char* path, int len, const CredentialsMsg* creds,
                          CallbackFunc cb, void* cbArg, ReadLinkWA* wa) {
  // Rejects a length of 0 or less before it turns into a size_t, where -1 would become a huge
  // buffer size.
  if (!Begin(path && len >= 1, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid), ReadlinkInto(*wa, fid, path, len), cb, cbArg);
}

void AsyncNames::Link(const Fid& file, const Fid& directory, const char* name,
                      KivClntFileAttr* fattr, const CredentialsMsg* creds, CallbackFunc cb,
                      void* cbArg, LinkWA* wa) {
  if (!Begin(name, creds, cb, cbArg, wa)) return;
  // Queued by the file being linked, not by the directory that gets the entry.
  wa->Start(QueueOf(file), LinkAtSource(*wa, file, directory, name, fattr), cb, cbArg);
}

void AsyncNames::Rename(const Fid& srcParentFid, const Fid& dstParentFid, const char* src,
                        const char* dst, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                        RenameWA* wa) {
  if (!Begin(src && dst, creds, cb, cbArg, wa)) return;
  // The source's parent decides the queue, even when the entry moves to another directory.
  wa->Start(QueueOf(srcParentFid), RenameAtSource(*wa, srcParentFid, dstParentFid, src, dst), cb,
            cbArg);
}

void AsyncNames::MakeHidden(const Fid& parentFid, const Fid& childFid, const char* path,
                            Fid* destFilesDirFid, const CredentialsMsg* creds, CallbackFunc cb,
                            void* cbArg, MakeHiddenWA* wa) {
  // Traced only if there is a work area, but the check below fails without credentials in either
  // case.
  if (wa && !creds) KTRACE(Client, Err, "MakeHidden: failed, creds is NULL");
  // Credentials are required here and in GetPhantomFilesDirFid; the other entries hand theirs to
  // Begin without making null a failure of the check.
  if (!Begin(creds && path && destFilesDirFid, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(parentFid),
            ops::MakeHidden(*wa, parentFid, childFid, path, destFilesDirFid, ops::Ask::kSource), cb,
            cbArg);
}

void AsyncNames::GetPhantomFilesDirFid(const Fid& fid, Fid* phantomFilesDirFid,
                                       const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                       GetPhantomFilesDirFidWA* wa) {
  if (wa && !creds) KTRACE(Client, Err, "GetPhantomFilesDirFid: failed, creds is NULL");
  if (!Begin(creds && phantomFilesDirFid, creds, cb, cbArg, wa)) return;
  // The queue comes from the fid asked about, as the directory's own fid is what the call is to
  // find.
  wa->Start(QueueOf(fid), ops::GetPhantomFilesDirFid(*wa, fid, phantomFilesDirFid), cb, cbArg);
}

}  // namespace kivo::fs
