// Attributes, rights and space, by fid.
#include "fs/client/fileclient/cc/daemon/records.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/proto/common.pb.h"

using namespace kivo::fs;

namespace {

// Turns each fid request into one task, or a plain cache read, that a blocking entry point waits
// for or an asynchronous one starts on a queue. Within a blocking and asynchronous pair the work
// is shared, so the two differ mostly in which arguments they refuse, how they log and how they
// tell the result.
constexpr char kNoStat[] = "getAttrStat failed because stat buffer is not allocated";
constexpr char kNoFidForType[] = "inode_filetype_ll: fid is NULL ";
constexpr int kNotCached = 1;

// A miss gives kNotCached and leaves *attr alone; a hit gives what the conversion returns, so only
// 0 means that *attr was filled.
int FromCache(KivClient& client, const Fid& fid, FuseFileAttr* attr) {
  KivClntFileAttr known;
  if (!client.GetAttrFromCache(fid, &known)) return kNotCached;
  return fuseConvertToFuseFileAttrs(&known, attr);
}

// Hands back the task itself, so *attr must live until the caller has awaited it. Sources other
// than SERVER go to LookUpAttr; GetAttr deals with CACHE beforehand.
Task<int> Fetch(Op& op, Fid fid, int from, KivClntFileAttr* attr) {
  return from == SERVER ? ops::DoGetAttr(op, fid, attr) : LookUpAttr(op, fid, attr);
}

// `uniq`, if there is one, gets that of the whole fid.
Task<int> GetAttr(Op& op, Fid fid, int from, FuseFileAttr* attr, int* present, uint32_t* uniq) {
  // A miss is no error here: the result is 0 either way, and only *present, cleared by the entry
  // point, tells a hit from a miss.
  if (from == CACHE) {
    if (FromCache(op.client(), fid, attr) == 0 && present) *present = 1;
    co_return 0;
  }
  KivClntFileAttr known;
  Task<int> fetch = Fetch(op, fid, from, &known);
  if (int err = co_await std::move(fetch)) {
    if (!op.waits()) {
      OP_TRACE(op, Err, "getAttrStat failed: %s(%d) for file %s", STRERROR(err), err,
               fid.Text().c_str());
    }
    co_return err;
  }
  if (int err = fuseConvertToFuseFileAttrs(&known, attr)) {
    OP_TRACE(op, Err, "Failed to convert KivClntFileAttr to FuseFileAttr");
    co_return err;
  }
  // `fid` is a copy, so this tests the uniq that was passed in, even when `uniq` points into the
  // caller's own struct. With 0 given and 131 found, the caller's field becomes 131; a nonzero one
  // stays.
  if (uniq && fid.uniq == 0) *uniq = known.fid.uniq;
  co_return 0;
}

// Asks with DoGetAttr only when the cache has no entry. *mode gets the whole mode, not just the
// type bits, and is not written on an error.
Task<int> GetMode(Op& op, Fid fid, int* mode) {
  KivClntFileAttr known;
  if (!op.client().GetAttrFromCache(fid, &known)) {
    if (int err = co_await ops::DoGetAttr(op, fid, &known)) {
      OP_TRACE(op, Err, "%s: Failed on fid %swith error %d",
               op.waits() ? "inode_filetype_ll" : "GetInodeFileTypeDone", fid.Text().c_str(), err);
      co_return err;
    }
  }
  *mode = known.mode;
  co_return 0;
}

Task<int> SetAttr(Op& op, Fid fid, int mask, FuseFileAttr* in, bool perm, FuseFileAttr* out) {
  KivClntFileAttr change, after;
  fuseConvertToKivClntAttrs(in, mask, &change);
  change.mask = mask;
  if (int err = co_await ops::SetAttr(op, fid, change, perm, &after)) {
    OP_TRACE(op, Err, "setattr failed: %s(%d) for file %s", STRERROR(err), err, fid.Text().c_str());
    co_return err;
  }
  // `after` is a local of this coroutine and Describe gets its address, so Describe is awaited
  // here; handing its task to the caller would leave a dangling pointer.
  co_return co_await Describe(op, fid, &after, out);
}

// Turns the POSIX mask into Kivo rights, asks which are granted, and turns the answer back. A
// result of 0 means only that *allowed was filled: nothing here compares it with `mask`, so the
// caller must. On an error *allowed is untouched.
Task<int> Access(Op& op, Fid fid, int mask, bool isDirectory, int* allowed) {
  int granted = 0;
  const int wanted = posix2kivo_access(mask, isDirectory);
  const int err = co_await ops::GetUserPermission(op, fid, wanted, &granted);
  if (err == 0) {
    *allowed = kivo2posix_access(granted, isDirectory);
  } else if (!op.waits()) {
    OP_TRACE(op, Err, "access_async_ll: fid %s mask 0x%x, error %d", fid.Text().c_str(), mask, err);
  }
  co_return err;
}

Task<int> Statfs(Op& op, Fid fid, uint64_t* capacity, uint64_t* used) {
  const int err =
      co_await op.client().cidCache_->divas().GetDiskStatusForFid(op, fid, capacity, used);
  if (err != 0 && !op.waits()) {
    OP_TRACE(op, Err, "statfs async failed: rpc error %s(%d) for file %s", STRERROR(err), err,
             fid.Text().c_str());
  }
  co_return err;
}

}  // namespace

extern "C" {

KIVO_EXPORT int lookupattr(hdfsFS fs, FidMsg* fid, KivClntFileAttr* fattr) {
  Call call(fs, kCode, {fid, fattr});
  return call ? call.Wait(LookUpAttr(call.op(), *fid, fattr)) : call.refusal();
}

// Works from a client without an fs handle, so the client itself is one of the needs and a null
// one calls back with EINVAL. *fattr has to stay valid until the callback.
KIVO_EXPORT void lookup_attr_async(KivClient* client, FidMsg* fid, KivClntFileAttr* fattr,
                                   void* creds, CallbackFunc cb, void* cbArg, void*) {
  AsyncCall call({creds, cb, cbArg, client}, kCode,
                 {{fid, "lookupattr failed for NULL fid"},
                  {fattr, "lookupattr failed for NULL file attributes"},
                  client});
  if (call) call.StartOn(MyQueueOr(QueueOf(*fid)), LookUpAttr(call.op(), *fid, fattr));
}

KIVO_EXPORT int getattrcache_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr) {
  const Call call(fs, kMinusOne,
                  {{attr, "getattrcache failed because stat buffer is not allocated"}, f});
  return call ? call.Result(FromCache(call.client(), ToFid(f), attr)) : call.refusal();
}

KIVO_EXPORT int getattr_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr, int* present,
                           fetch_loc_t from) {
  // Cleared before the checks, so that a refused call leaves 0 too.
  if (present) *present = 0;
  Call call(fs, kMinusOne, {{attr, kNoStat}, f});
  if (!call) return call.refusal();
  // Only a cache hit sets *present, so the task gets null for it. f->uniq can be filled in place,
  // since `f` has passed the null check.
  if (from != CACHE) return call.Wait(GetAttr(call.op(), ToFid(f), from, attr, nullptr, &f->uniq));
  if (getattrcache_ll(fs, f, attr) == 0 && present) *present = 1;
  return 0;
}

KIVO_EXPORT void getattr_async_ll(hdfsFS fs, FuseFid* f, FuseFileAttr* attr, int* present,
                                  fetch_loc_t from, void* creds, CallbackFunc cb, void* cbArg,
                                  void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, kMinusOne, nullptr,
                 {{fs, kNoFs}, {f, "fid is NULL"}, {attr, kNoStat}});
  if (!call) return;
  // Has to come before Start: the task may run on another thread at once and set this to 1, which
  // a later clearing would wipe out.
  if (present) *present = 0;
  call.Start(ToFid(f), GetAttr(call.op(), ToFid(f), from, attr, present, nullptr));
}

KIVO_EXPORT int inode_filetype_ll(hdfsFS fs, FuseFid* f, int* mode) {
  Call call(fs, kMinusOne, {{f, kNoFidForType}, mode});
  return call ? call.Wait(GetMode(call.op(), ToFid(f), mode)) : call.refusal();
}

KIVO_EXPORT void inode_filetype_async_ll(hdfsFS fs, FuseFid* f, int* mode, void* creds,
                                         CallbackFunc cb, void* cbArg, void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, kMinusOne, nullptr, {{f, kNoFidForType}, mode});
  if (call) call.Start(ToFid(f), GetMode(call.op(), ToFid(f), mode));
}

KIVO_EXPORT int setattr_ll(hdfsFS fs, FuseFid* fuseFid, int mask, FuseFileAttr* inAttr, int16_t,
                           FuseFileAttr* outAttr, bool perm) {
  Call call(fs, kMinusOne, {fuseFid, inAttr});
  if (!call) return call.refusal();
  return call.Wait(SetAttr(call.op(), ToFid(fuseFid), mask, inAttr, perm, outAttr));
}

KIVO_EXPORT void setattr_async_ll(hdfsFS fs, FuseFid* fuseFid, int mask, FuseFileAttr* inAttr,
                                  int16_t, FuseFileAttr* outAttr, bool perm, void* creds,
                                  CallbackFunc cb, void* cbArg, void*) {
  // The two forms differ. A null inAttr calls back with EINVAL and sets errno to it; an error of
  // the task calls back with 1, and only errno holds the code.
  AsyncCall call(fs, {creds, cb, cbArg}, {kCodeAndErrno, kOne}, g_asyncWASlabs.setAttrLLWASlab_,
                 {{fs, kNoFs},
                  {inAttr, "inAttr is NULL"},
                  {outAttr, "outAttr is NULL"},
                  {fuseFid, "fuseFid is NULL"}});
  const Fid fid = ToFid(fuseFid);
  if (call) call.Start(fid, SetAttr(call.op(), fid, mask, inAttr, perm, outAttr));
}

KIVO_EXPORT int access_ll(hdfsFS fs, FuseFid* fid, int mask, bool isDirectory, int* allowedAccess) {
  Call call(fs, kMinusOne, {{fs, kNoFs}, fid, allowedAccess});
  if (!call) return call.refusal();
  return call.Wait(Access(call.op(), ToFid(fid), mask, isDirectory, allowedAccess));
}

KIVO_EXPORT void access_async_ll(hdfsFS fs, FuseFid* fid, int mask, bool isDirectory,
                                 int* allowedAccess, void* creds, CallbackFunc cb, void* cbArg,
                                 void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, kMinusOne, g_asyncWASlabs.accessLLWASlab_,
                 {{fs, kNoFs}, fid, allowedAccess});
  if (call) call.Start(ToFid(fid), Access(call.op(), ToFid(fid), mask, isDirectory, allowedAccess));
}

KIVO_EXPORT int statfs_ll(hdfsFS fs, FuseFid* f, uint64_t* cap, uint64_t* used) {
  // `f` is not among the needs: a null one becomes a default Fid in ToFid and goes on to the task.
  // statfs_async_ll refuses it instead.
  Call call(fs, kMinusOne, {{fs, "fs is NULL"}, cap, used});
  return call ? call.Wait(Statfs(call.op(), ToFid(f), cap, used)) : call.refusal();
}

KIVO_EXPORT void statfs_async_ll(hdfsFS fs, FuseFid* f, uint64_t* cap, uint64_t* used, void* creds,
                                 CallbackFunc cb, void* cbArg, void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, kCode, g_asyncWASlabs.statfsLLWASlab_,
                 {{fs, "fs is NULL"}, f, cap, used});
  if (call) call.Start(ToFid(f), Statfs(call.op(), ToFid(f), cap, used));
}

KIVO_EXPORT uint64_t getNameContainerSize_ll(hdfsFS fs, FuseFid* f) {
  const Call call(fs, kMinusOne);
  uint64_t size = 0;
  // The size is kept beside the int result, which is too narrow for it. For a refused call the 0
  // does not matter: Result tells the refusal that the call holds, and the caller gets UINT64_MAX.
  const int err = call ? call.client().GetNameContainerSize(ToFid(f), &size) : 0;
  if (err != 0) {
    KTRACE(LibHdfsApiSupport, Err, "getNameContainerSize failed: %s(%d) for file %s", STRERROR(err),
           err, ToFid(f).Text().c_str());
  }
  // Result comes after the log line, so that it has the last word on errno.
  return call.Result(err) == 0 ? size : UINT64_MAX;
}

}  // extern "C"
