// Looking names up, and making them.
#include <climits>
#include <cstring>

#include "fs/client/fileclient/cc/daemon/records.h"
#include "fs/client/fileclient/cc/daemon/special_files.h"
#include "fs/proto/common.pb.h"

using namespace kivo::fs;

namespace {

// The entry itself, also if it is a symbolic link.
Task<int> FindEntry(Op& op, const Fid& directory, const char* name, Fid* fid,
                    KivClntFileAttr* attr) {
  // Shared by Lookup and by Create, which needs it when the name is already taken.
  return ops::LookupFid(op, name, fid, attr, nullptr, {.start = &directory, .resolveLast = false});
}

Task<int> Lookup(Op& op, Fid directory, const char* name, FuseFid* child, FuseFileAttr* attr) {
  int err;
  // These two names are answered by LookUpSpecial and are not searched for among the directory's
  // entries.
  if (name == kDfsAttributes || name == kTierAttributes) {
    err = co_await LookUpSpecial(op, directory, name == kTierAttributes, child, attr);
  } else {
    Fid fid;
    KivClntFileAttr known;
    err = co_await FindEntry(op, directory, name, &fid, &known);
    if (err != 0) {
      // A name that is not there is an everyday answer, so it is traced at Debug and returns
      // before the Err trace below, which is left for failures in getting attributes.
      OP_TRACE(op, Debug, "lookup for %s in parent %s failed with error %d", name,
               directory.Text().c_str(), err);
      co_return err;
    }
    *child = ToFuseFid(fid);
    // The child is already set at this point, so a failure here leaves the caller with an
    // identifier but an error for the attributes.
    err = co_await Describe(op, fid, &known, attr);
  }
  if (err != 0) {
    OP_TRACE(op, Err, "get attr for %s in parent %s failed with error %d", name,
             directory.Text().c_str(), err);
  }
  co_return err;
}

Task<int> Walk(Op& op, const char* path, bool resolveLast, KivClntFileAttr* attr) {
  // Looks at no more than PATH_MAX + 1 characters, so an overlong path is not read to its end.
  // With a PATH_MAX of 4096, a path of 4096 characters passes and one of 4097 is refused.
  if (strnlen(path, PATH_MAX + 1) > PATH_MAX) co_return ENAMETOOLONG;
  Fid fid;
  const LookupOptions options{.resolveLast = resolveLast};
  if (int err = co_await ops::LookupFid(op, path, &fid, attr, nullptr, options)) {
    // Waiting callers, pathwalk and DescribeRoot, write their own trace.
    if (!op.waits()) {
      KTRACE(FuseSupportAsync, Err, "path_lookupattr async: File %s, rpc error = %d", path, err);
    }
    co_return err;
  }
  // Callers get the identifier only through attr, so it has to be stored there. The size comes
  // after the lookup because it adjusts the value the lookup filled in.
  attr->fid = fid;
  op.client().GetFileSizeFromCache(fid, &attr->fileSize);
  co_return 0;
}

// The message is filled only on success. A symbolic link at the end of the path is reported as
// itself.
Task<int> WalkToFidMsg(Op& op, const char* path, KivClntFileAttr* attr, FidMsg* fid) {
  const int err = co_await Walk(op, path, /*resolveLast=*/false, attr);
  if (err == 0) attr->fid.Put(fid);
  co_return err;
}

// Takes no path, as it only ever walks to "/"; its callers refuse other paths through IsRoot. The
// identifier is stored before the conversion, whose result becomes the result of the whole.
Task<int> DescribeRoot(Op& op, FuseFid* fid, FuseFileAttr* attr) {
  KivClntFileAttr known;
  if (int err = co_await Walk(op, "/", /*resolveLast=*/false, &known)) {
    if (op.waits()) {
      OP_TRACE(op, Err, "lookupattr failed for file /, rpc error %s(%d)", STRERROR(err), err);
    } else {
      OP_TRACE(op, Err, "getattr path failed with error %d", err);
    }
    co_return err;
  }
  *fid = ToFuseFid(known.fid);
  co_return fuseConvertToFuseFileAttrs(&known, attr);
}

// Only the exact text "/" counts: null, an empty path and "//" do not.
bool IsRoot(const char* path) { return path && strcmp(path, "/") == 0; }

// What to create, with the mask already taken out of mode. dev may be null. nameSizeInBytes is
// passed on for ordinary files only, so creating a device leaves it alone. Both pointers have to
// outlive the task.
struct NewFile {
  mode_t mode;
  dev_t* dev;
  uint64_t* nameSizeInBytes;
};

// A name that already exists is not a plain failure. With attr given, a successful Describe
// replaces EEXIST by 0, so the caller sees success; without attr, EEXIST is returned but child is
// still filled in. Other errors leave child untouched.
Task<int> Create(Op& op, Fid parent, const char* name, NewFile file, FuseFid* child,
                 FuseFileAttr* attr) {
  KivClntFileAttr wanted, made;
  wanted.mode = file.mode;
  InodeRef inode;
  int err;
  // S_ISREG looks at the type bits of the mode, so S_IFREG | 0644 makes an ordinary file even when
  // dev is given. The device branch gets no inode and so has nothing to close at the end.
  if (file.dev && !S_ISREG(file.mode)) {
    FillDeviceAttrs(&wanted, file.dev, file.mode);
    err = co_await ops::CreateDevice(op, parent, name, wanted, &made);
  } else {
    AskForChunkSize(&wanted.mask, &wanted.chunkSize);
    err = co_await ops::Create(op, parent, name, wanted, &inode, file.nameSizeInBytes);
    // The inode is tested and not the error, because creation may hand one over together with
    // EEXIST.
    if (inode) made = inode->fattr();
  }

  Fid fid = made.fid;
  const bool existed = err == EEXIST;
  // The name is taken and no inode came back, so the existing entry has to be found for its
  // identifier and attributes. If that fails, for instance because it was removed meanwhile, the
  // lookup's error replaces EEXIST.
  if (existed && !inode) {
    if (int gone = co_await FindEntry(op, parent, name, &fid, &made)) err = gone;
  }
  if (attr && (err == 0 || err == EEXIST)) err = co_await Describe(op, fid, &made, attr);
  if (err != 0 && err != EEXIST) {
    OP_TRACE(op, Err, "Create failed for file %s, error: %s(%d) in parent %s", name, STRERROR(err),
             err, parent.Text().c_str());
  } else if (child) {
    *child = ToFuseFid(fid);
  }
  // From here on an inode that was handed over must be closed whatever err is, which is why the
  // failures above do not return early.
  if (!inode) co_return err;
  // The inode is given away here and must not be used afterwards; fid and made are copies and stay
  // valid. Only a file that existed before is flushed.
  Task<int> close = ops::Close(op, std::move(inode), /*flush=*/existed);
  const int closed = co_await std::move(close);
  // An earlier error wins over one from closing. A failed close alone is reported to asynchronous
  // callers, while waiting ones get 0.
  co_return err != 0 || op.waits() ? err : closed;
}

// If describing the new directory fails, the error is returned although the directory exists and
// child already names it. Nothing is undone.
Task<int> Mkdir(Op& op, Fid parent, const char* name, MkdirOptions options, FuseFid* child,
                FuseFileAttr* attr) {
  // Changes the coroutine's own copy of the options, so it must come before they are passed to
  // ops::Mkdir.
  AskForChunkSize(&options.mask, &options.chunkSize);
  Fid fid;
  KivClntFileAttr made;
  int err = co_await ops::Mkdir(op, parent, name, options, &fid, &made);
  if (err == 0) {
    *child = ToFuseFid(fid);
    err = co_await Describe(op, fid, &made, attr);
  }
  if (err != 0) {
    OP_TRACE(op, Err, "mkdir for %s in parent %s failed with error %d", name, parent.Text().c_str(),
             err);
  }
  co_return err;
}

// Unlike Mkdir, this accepts a null child and fills it only after the attributes have been
// described, so a failure leaves it untouched.
Task<int> Symlink(Op& op, Fid parent, const char* target, const char* name, FuseFid* child,
                  FuseFileAttr* attr) {
  Fid fid;
  KivClntFileAttr made;
  if (int err = co_await ops::CreateSymlink(op, parent, target, name, &fid, &made)) {
    OP_TRACE(op, Err, "createsymlink failed for file %s, %serror %s(%d) in parent%s%s", name,
             op.waits() ? "rpc " : "", STRERROR(err), err, op.waits() ? "" : " ",
             parent.Text().c_str());
    co_return err;
  }
  const int err = co_await Describe(op, fid, &made, attr);
  if (err == 0 && child) *child = ToFuseFid(fid);
  // For waiting callers only the outcome of Describe goes through AsRefusal; a failed creation has
  // already returned its plain error above.
  co_return op.waits() ? AsRefusal(err) : err;
}

// A hard link shares the identifier of its file, so the attributes are described under file and no
// new identifier is handed back. The two forms differ in which side they ask about, and only the
// asynchronous one traces a failure here.
Task<int> Link(Op& op, Fid file, Fid parent, const char* name, FuseFileAttr* attr) {
  KivClntFileAttr linked;
  const ops::Ask ask = op.waits() ? ops::Ask::kDestination : ops::Ask::kSource;
  int err = co_await ops::Link(op, file, parent, name, &linked, ask);
  if (err == 0) err = co_await Describe(op, file, &linked, attr);
  if (err != 0 && !op.waits()) {
    OP_TRACE(op, Err, "link failed for file %s, error %s(%d) in parent %s", name, STRERROR(err),
             err, file.Text().c_str());
  }
  co_return err;
}

// A hard link cannot cross containers; EXDEV is the usual errno for linking across file systems.
// The list of needs is built in full before the call judges it, so this runs for null pointers too
// and ToFid has to cope with them.
Need InOneContainer(const FuseFid* file, const FuseFid* directory) {
  return {ToFid(file).cid == ToFid(directory).cid, nullptr, EXDEV};
}

Task<int> Readlink(Op& op, Fid fid, const char** target) {
  std::string text;
  int err = co_await ops::Readlink(op, fid, &text);
  // EINVAL is how readlink says that something is not a symbolic link. A table is such a case and
  // is given a made-up target from its identifier. For anything else a waiting call returns EINVAL
  // without a trace, while an asynchronous one prefers the error of the attribute lookup, if there
  // was one.
  if (err == EINVAL) {
    KivClntFileAttr attr;
    const int unknown = co_await LookUpAttr(op, fid, &attr);
    if (unknown == 0 && attr.fileType == FTKvstore) {
      text = "kivo::table::" + fid.Text();
      err = 0;
    } else if (op.waits()) {
      co_return EINVAL;
    } else if (unknown != 0) {
      err = unknown;
    }
  }
  if (err != 0) {
    OP_TRACE(op, Err, "readlink failed: rpc error %s(%d) for file %s", STRERROR(err), err,
             fid.Text().c_str());
    co_return err;
  }
  *target = strndup(text.c_str(), PATH_MAX - 1);
  // The text is a malloc copy of at most PATH_MAX - 1 characters that nothing here frees, so it is
  // the caller's to free. A null copy means there was no memory.
  co_return *target ? 0 : ENOMEM;
}

}  // namespace

extern "C" {

KIVO_EXPORT int lookup_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* retFid,
                          FuseFileAttr* attr) {
  // name is tested before it is compared because it may still be null here; the needs that refuse
  // a null name are judged only in the constructor.
  Call call(fs, name && name == kTierAttributes ? kCode : kCodeAndErrno,
            {{pFid, "pFid is NULL"}, {name, "name is NULL"}, retFid});
  return call ? call.Wait(Lookup(call.op(), ToFid(pFid), name, retFid, attr)) : call.refusal();
}

KIVO_EXPORT void lookup_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* retFid,
                                 FuseFileAttr* attr, void* creds, CallbackFunc cb, void* cbArg,
                                 void*) {
  AsyncCall call(
      fs, {creds, cb, cbArg}, kCode, g_asyncWASlabs.lookupLLWASlab_,
      {{fs, kNoFs}, {pFid && name, "lookup_async_ll failed for NULL pFid/name"}, retFid});
  // The task is built only for an accepted call, since its arguments read pFid. It keeps name,
  // retFid and attr as pointers, so the caller must leave them valid until the callback has run.
  // The same holds for the other asynchronous entry points below.
  if (call) call.Start(ToFid(pFid), Lookup(call.op(), ToFid(pFid), name, retFid, attr));
}

// Does a whole lookup and drops the identifier, so special names work here as well.
KIVO_EXPORT int getattr_by_name_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFileAttr* attr) {
  FuseFid fid;
  const int err = lookup_ll(fs, pFid, name, &fid, attr);
  if (err != 0) KTRACE(LibHdfsApiSupport, Err, "getattr: LookupFid failed with error %d", err);
  return Report(err);
}

KIVO_EXPORT int pathwalk(hdfsFS fs, const char* name, int resolve_symlink, pathwalk_resp_t* out) {
  Call call(fs, kMinusOne, {{fs, "Invalid client argument \n"}, name, out});
  if (!call) return call.refusal();
  KivClntFileAttr attr;
  // Any nonzero resolve_symlink follows a link at the end of the path. On failure out is not
  // written at all.
  if (int err = call.op().Wait(Walk(call.op(), name, resolve_symlink, &attr))) {
    KTRACE(LibHdfsApiSupport, Err, "Could not find the path %s, error %d \n", name, err);
    return call.Result(err);
  }
  out->clusterid = call.client().clusterId_;
  out->fid = ToFuseFid(attr.fid);
  return call.Result(fuseConvertToFuseFileAttrs(&attr, &out->attr));
}

// Finishes the walk before it returns: the answer is the return value, and the callback is not
// called.
KIVO_EXPORT int pathwalk_async(hdfsFS fs, const char* name, int resolve_symlink,
                               pathwalk_resp_t* out, FuseCreds*, CallbackFunc, void*, void*) {
  return pathwalk(fs, name, resolve_symlink, out);
}

KIVO_EXPORT void path_lookupattr(KivClient* client, const char* name, bool, KivClntFileAttr* fattr,
                                 FidMsg* fid, void* creds, CallbackFunc cb, void* cbArg, void*) {
  AsyncCall call({creds, cb, cbArg, client}, kCode, {client, name, fattr, fid});
  // No identifier is known before the path has been walked, so a queue is named outright instead
  // of being chosen from one as Start does.
  if (call) call.StartOn(MyQueueOr(GetYormCpuQid(0)), WalkToFidMsg(call.op(), name, fattr, fid));
}

KIVO_EXPORT int getattrpath_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr) {
  Call call(fs, kMinusOne, {IsRoot(path), fid, attr});
  return call ? call.Wait(DescribeRoot(call.op(), fid, attr)) : call.refusal();
}

KIVO_EXPORT void getattrpath_async_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr,
                                      void* creds, CallbackFunc cb, void* cbArg, void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, kCode, g_asyncWASlabs.getAttrPathLLWASlab_,
                 {fs, IsRoot(path), fid, attr});
  if (call) call.Start(ToFid(fid), DescribeRoot(call.op(), fid, attr));
}

KIVO_EXPORT int create_ll(hdfsFS fs, FuseFid* pFid, const char* name, int, mode_t mask, mode_t mode,
                          uint64_t* nameSizeInBytes, dev_t* dev, FuseFid* childFid,
                          FuseFileAttr* attr) {
  Call call(fs, kCodeAndErrno, {{pFid, "parentFid is NULL"}, {name, "name is NULL"}});
  // Clears the mask's bits from the mode: 0666 with a mask of 022 gives 0644.
  const NewFile file{mode & ~mask, dev, nameSizeInBytes};
  if (!call) return call.refusal();
  return call.Wait(Create(call.op(), ToFid(pFid), name, file, childFid, attr));
}

KIVO_EXPORT void create_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, int, mode_t mask,
                                 mode_t mode, uint64_t* nameSizeInBytes, dev_t* dev,
                                 FuseFid* childFid, FuseFileAttr* attr, void* creds,
                                 CallbackFunc cb, void* cbArg, void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, kCodeAndErrno, g_asyncWASlabs.createLLWASlab_,
                 {{fs, kNoFs}, {pFid, "parentFid is NULL"}, {name, "name is NULL"}});
  const NewFile file{mode & ~mask, dev, nameSizeInBytes};
  if (call) call.Start(ToFid(pFid), Create(call.op(), ToFid(pFid), name, file, childFid, attr));
}

KIVO_EXPORT int mkdir_ll(hdfsFS fs, FuseFid* pFid, const char* name, int mask, int mode,
                         bool compress, FuseFid* childFid, FuseFileAttr* attr) {
  Call call(fs, kMinusOne, {pFid, name, childFid, attr});
  // Mode and mask travel separately here, in contrast to create_ll, which combines them before the
  // call. Applying the mask here as well would change what is sent.
  const MkdirOptions options{.mode = mode, .mask = mask, .compress = compress};
  if (!call) return call.refusal();
  return call.Wait(Mkdir(call.op(), ToFid(pFid), name, options, childFid, attr));
}

KIVO_EXPORT void mkdir_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, int mask, int mode,
                                bool compress, FuseFid* childFid, FuseFileAttr* attr, void* creds,
                                CallbackFunc cb, void* cbArg, void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, {kCode, kOne}, g_asyncWASlabs.mkdirLLWASlab_,
                 {{fs, kNoFs}, pFid, name, childFid, attr});
  const MkdirOptions options{.mode = mode, .mask = mask, .compress = compress};
  if (call) call.Start(ToFid(pFid), Mkdir(call.op(), ToFid(pFid), name, options, childFid, attr));
}

KIVO_EXPORT int symlink_ll(hdfsFS fs, const char* target, FuseFid* parentFid, const char* linkname,
                           int, FuseFid* childFid, FuseFileAttr* attr) {
  // childFid and attr are not among the needs; Symlink itself allows for a null childFid.
  Call call(fs, {kMinusOne, kCodeAndErrno}, {parentFid, IsName(target), IsName(linkname)});
  if (!call) return call.refusal();
  return call.Wait(Symlink(call.op(), ToFid(parentFid), target, linkname, childFid, attr));
}

KIVO_EXPORT void symlink_async_ll(hdfsFS fs, const char* target, FuseFid* parentFid,
                                  const char* linkname, int, FuseFid* childFid, FuseFileAttr* attr,
                                  void* creds, CallbackFunc cb, void* cbArg, void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, {kMinusOne, kCodeAndErrno},
                 g_asyncWASlabs.symLinkLLWASlab_,
                 {{fs, kNoFs}, {parentFid, "parentFid is NULL"}, IsName(target), IsName(linkname)});
  const Fid parent = ToFid(parentFid);
  if (call) call.Start(parent, Symlink(call.op(), parent, target, linkname, childFid, attr));
}

KIVO_EXPORT int link_ll(hdfsFS fs, FuseFid* sFuseFid, FuseFid* tFuseFid, const char* linkname,
                        FuseFileAttr* attr) {
  // sFuseFid is the existing file and tFuseFid the directory that gets the new name. The container
  // check stands last, after the null checks it depends on for a meaningful answer.
  Call call(fs, kMinusOne, {fs, sFuseFid, tFuseFid, linkname, InOneContainer(sFuseFid, tFuseFid)});
  if (!call) return call.refusal();
  return call.Wait(Link(call.op(), ToFid(sFuseFid), ToFid(tFuseFid), linkname, attr));
}

KIVO_EXPORT void link_async_ll(hdfsFS fs, FuseFid* sFuseFid, FuseFid* tFuseFid, const char* name,
                               FuseFileAttr* attr, void* creds, CallbackFunc cb, void* cbArg,
                               void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, kCode, g_asyncWASlabs.linkLLWASlab_,
                 {fs, sFuseFid, tFuseFid, name, InOneContainer(sFuseFid, tFuseFid)});
  const Fid file = ToFid(sFuseFid);
  // Started under the file's identifier, where creating and looking up names use the parent
  // directory's.
  if (call) call.Start(file, Link(call.op(), file, ToFid(tFuseFid), name, attr));
}

KIVO_EXPORT const char* readlink_ll(hdfsFS fs, FuseFid* f) {
  const char* target = nullptr;
  Call call(fs, kMinusOne, {f});
  // The codes of both branches are dropped. The target is set only on success, so null tells the
  // caller of a refusal or a failure.
  call ? call.Wait(Readlink(call.op(), ToFid(f), &target)) : call.refusal();
  return target;
}

KIVO_EXPORT void readlink_async_ll(hdfsFS fs, FuseFid* f, const char** target, void* creds,
                                   CallbackFunc cb, void* cbArg, void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, kCode, g_asyncWASlabs.readLinkLLWASlab_,
                 {{fs, "readlink_async_ll failed for NULL fs"}, f, target});
  // Readlink writes the target only on success, so after an error the caller's pointer keeps its
  // old value and must not be freed as a result.
  if (call) call.Start(ToFid(f), Readlink(call.op(), ToFid(f), target));
}

}  // extern "C"
