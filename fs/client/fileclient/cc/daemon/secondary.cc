// Another daemon has changed a file: what is known of it here follows.
#include "fs/client/fileclient/cc/daemon/call.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/proto/common.pb.h"

using namespace kivo::fs;

namespace {

// The error is that of sending what was buffered, which the writers hear of in any case.
Task<int> FollowSetAttr(Op& op, Fid fid, int mask, uint64_t size) {
  // Three cases: a new size, new rights, or anything else, such as times. A new size goes first
  // and covers the rights if both have changed.
  InodeTab& itab = *op.client().itab_;
  const bool changesRights = mask & (SAUserBit | SAGroupBit | SAModeBit);
  if (mask & SATruncateBit) {
    (void)co_await itab.FlushBuffersOnTruncate(op, fid, size);
    // Follows the flush, so that entries made while it was awaited are dropped too. The version is
    // raised last.
    op.client().fidmap_->ClearAllEntriesForFid(fid);
    // The new size is passed on if only the size has changed, and 0 if the rights have too.
    itab.IncrementVersion(fid, changesRights ? 0 : size);
    co_return 0;
  }
  if (changesRights) co_return co_await itab.FlushBuffers(op, fid, 0);
  // For the remaining changes a file that is not open here has nothing buffered to send.
  const InodeRef inode = itab.Lookup(fid);
  if (!inode) co_return 0;
  (void)co_await inode->SendBuffers(op);
  co_return inode->wbufErr();  // refusals are left to the writers, and to a flush by fid
}

// `attr` may be null when the size is not selected, so it is read only under that bit. The checks
// of both callers require it otherwise.
uint64_t SizeIn(const struct stat* attr, int mask) {
  return mask & SATruncateBit ? attr->st_size : 0;
}

// The hidden name, if there is one, is for the daemon that made it to unlink.
void FollowUnlink(KivClient& client, const Fid& parent, const Fid& child) {
  // The reference that comes back is dropped at once, unlike in mark_delete, as no make_hidden
  // follows here.
  client.itab_->MarkDelete(child, parent);
  client.itab_->Invalidate(parent, /*force=*/false);
}

// Only the directory is looked up; the last part of the path need not exist any more.
int FindParent(KivClient& client, const char* path, Fid* parent) {
  std::string directory, leaf;
  if (int err = SplitPath(path, &directory, &leaf)) return err;
  return client.LookupFid(directory, parent);
}

}  // namespace

extern "C" {

// Of the errors only EDEADLK is passed on and the others count as success. Hence the wait is on
// the operation itself, and the result is set afterwards.
KIVO_EXPORT int setattr_ll_secondary(hdfsFS fs, FuseFid* cFid, int to_set, struct stat* attr) {
  Call call(fs, kMinusOne, {fs, cFid, attr || !(to_set & SATruncateBit)});
  if (!call) return call.refusal();
  const int err =
      call.op().Wait(FollowSetAttr(call.op(), ToFid(cFid), to_set, SizeIn(attr, to_set)));
  return call.Result(err == EDEADLK ? err : 0);
}

KIVO_EXPORT void setattr_async_ll_secondary(hdfsFS fs, FuseFid* cFid, int to_set, struct stat* attr,
                                            void* creds, CallbackFunc cb, void* cbArg, void*) {
  AsyncCall call(fs, {creds, cb, cbArg}, kCode, g_asyncWASlabs.setAttrSecondaryLLWASlab_,
                 {fs, cFid, attr || !(to_set & SATruncateBit)});
  const Fid fid = ToFid(cFid);
  // The size is read from `attr` here, so the task doesn't depend on the caller's struct once it
  // runs.
  if (call) call.Start(fid, FollowSetAttr(call.op(), fid, to_set, SizeIn(attr, to_set)));
}

KIVO_EXPORT int unlink_ll_secondary(hdfsFS fs, FuseFid* pFid, FuseFid* cFid) {
  const Call call(fs, kMinusOne, {fs, pFid, cFid});
  if (call) FollowUnlink(call.client(), ToFid(pFid), ToFid(cFid));
  return call.Result(0);
}

// Both directories are invalidated by force, whereas FollowUnlink does so without. The fid of the
// moved file is not needed.
KIVO_EXPORT int rename_ll_secondary(hdfsFS fs, FuseFid* spFid, FuseFid* dpFid) {
  const Call call(fs, kMinusOne, {fs, spFid, dpFid});
  if (!call) return call.refusal();
  call.client().itab_->Invalidate(ToFid(spFid), /*force=*/true);
  call.client().itab_->Invalidate(ToFid(dpFid), /*force=*/true);
  return 0;
}

KIVO_EXPORT int rename_async_ll_secondary(hdfsFS fs, FuseFid* spFid, FuseFid* dpFid, FuseCreds*,
                                          CallbackFunc, void*, void*) {
  return rename_ll_secondary(fs, spFid, dpFid);
}

// Here an error in sending the buffers is the result, unlike in setattr_ll_secondary.
KIVO_EXPORT int flush_ll_secondary(hdfsFS fs, FuseFid* cFid, uint64_t filesize) {
  Call call(fs, {kMinusOne, kCode}, {fs, cFid});
  if (!call) return call.refusal();
  return call.Wait(call.client().itab_->FlushBuffers(call.op(), ToFid(cFid), filesize));
}

KIVO_EXPORT int fuseIncrVersion(hdfsFS fs, FuseFid* fid, uint64_t offset) {
  const Call call(fs, kMinusOne);
  if (call) call.client().itab_->IncrementVersion(ToFid(fid), offset);
  return call.Result(0);
}

KIVO_EXPORT int invalidate_inode(hdfsFS fs, FuseFid* f, bool forced) {
  const Call call(fs, kCode, {{fs, "fs is NULL"}, {f, "fid is NULL"}});
  if (call) call.client().itab_->Invalidate(ToFid(f), forced);
  return call.Result(0);
}

// ---- By path

KIVO_EXPORT void* fuseGetFid(hdfsFS fs, const char* path) {
  const Call call(fs, kMinusOne, {fs, path});
  Fid fid;
  // The last part is not resolved, so a link gives its own fid. A refused call skips the lookup
  // and is left to Result below.
  const int err =
      call ? call.client().LookupFid(path, &fid, nullptr, nullptr, {.resolveLast = false}) : 0;
  if (call.Result(err) != 0) return nullptr;
  // The caller owns the message. fuseTruncateSecondary and fuseUnlinkSecondary delete it if told
  // to by `free`.
  auto* message = new FidMsg;
  fid.Put(message);
  return message;
}

KIVO_EXPORT void* fuseAsyncGetFid(hdfsFS fs, const char* path, FuseCreds*, CallbackFunc, void*,
                                  void*) {
  return fuseGetFid(fs, path);
}

// The file is found by the fid in `obj`; the path only has to be there.
KIVO_EXPORT int fuseTruncateSecondary(hdfsFS fs, const char* path, void* obj, uint64_t filesize,
                                      uint8_t free) {
  Call call(fs, kMinusOne, {path, obj, fs});
  if (!call) return call.refusal();
  auto* fid = static_cast<FidMsg*>(obj);
  const int result = call.Wait(FollowSetAttr(call.op(), *fid, SATruncateBit, filesize));
  // Deleted on success only. After an error the message still belongs to the caller, who may try
  // again with it.
  if (result == 0 && free) delete fid;
  return result;
}

KIVO_EXPORT int fuseUnlinkSecondary(hdfsFS fs, const char* path, void* obj, uint8_t free) {
  const Call call(fs, kMinusOne, {path, obj, fs});
  if (!call) return call.refusal();
  Fid parent;
  // An early return here leaves `obj` undeleted even if `free` is set.
  if (int err = FindParent(call.client(), path, &parent)) return call.Result(err);
  auto* fid = static_cast<FidMsg*>(obj);
  FollowUnlink(call.client(), parent, *fid);
  const std::string gone[] = {path};
  // The fid alone is not enough: the cache also leads from the path to the file, and that entry
  // would outlive the name.
  call.client().PurgeFidCacheEntries(gone);
  if (free) delete fid;
  return call.Result(0);
}

// The directory of the source has to be found, or nothing is done.
KIVO_EXPORT int fuseRenameSecondary(hdfsFS fs, const char* src, const char* dst) {
  const Call call(fs, kMinusOne, {src, dst, fs});
  if (!call) return call.refusal();
  KivClient& client = call.client();
  Fid parent;
  if (int err = FindParent(client, src, &parent)) return call.Result(err);
  client.itab_->Invalidate(parent, /*force=*/true);
  // A destination whose directory can't be found is passed over, and both paths are still purged.
  if (FindParent(client, dst, &parent) == 0) client.itab_->Invalidate(parent, /*force=*/true);
  const std::string changed[] = {src, dst};
  client.PurgeFidCacheEntries(changed);
  return call.Result(0);
}

}  // extern "C"
