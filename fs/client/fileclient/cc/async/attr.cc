// Attributes, permissions and free space with a callback.
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

// A callback carries only an error, so the yes or no that the inner task returns goes to the
// output and the result is 0. `fid` is taken by value because the coroutine may run on after the
// caller's variable is gone; `op` and `needUpdate` must last until the callback.
Task<int> AskIfAtimeIsDue(Op& op, Fid fid, bool* needUpdate) {
  *needUpdate = co_await ops::IsAtimeUpdateNeeded(op, fid);
  co_return 0;
}

}  // namespace

void AsyncNames::GetAttr(const Fid& fid, KivClntFileAttr* fattr, const char*, bool* inodeCreated,
                         bool isTable, bool forceSoftMount, const CredentialsMsg* creds,
                         CallbackFunc cb, void* cbArg, GetAttrWA* wa) {
  // A hit ends inside the call and leaves the work area untouched. *inodeCreated is not written
  // then, so the caller has to set it beforehand. A null `wa` or `fattr` skips the shortcut and is
  // refused by Begin.
  if (wa && fattr && client().itab_->FillFattrFromInodeCache(fid, fattr, client().isFuseClient_)) {
    return cb(cbArg, 0);  // without a copy of the credentials
  }
  // The cache has just been tried without success, so the task is told not to look there again.
  const GetAttrOptions options{.forceSoftMount = forceSoftMount,
                               .skipCacheRead = true,
                               .isTable = isTable,
                               .inodeCreated = inodeCreated};
  // When Begin returns false, the callback has already run and the caller may have freed its work
  // area, so nothing may follow but the return. This check also has to come before `*wa` is used
  // to build the task. The other methods keep the same order.
  if (!Begin(fattr, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid), ops::GetAttr(*wa, fid, fattr, options), cb, cbArg);
}

// Unlike GetAttr this doesn't try the inode cache before starting the task, so the callback
// doesn't come early because of a cached inode.
void AsyncNames::DoGetAttr(const Fid& fid, KivClntFileAttr* fattr, const char*, bool forceSoftMount,
                           const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                           DoGetAttrWA* wa) {
  if (!Begin(fattr, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid), ops::DoGetAttr(*wa, fid, fattr, {.forceSoftMount = forceSoftMount}), cb,
            cbArg);
}

void AsyncNames::SetAttr(const Fid& fid, const KivClntFileAttr* fattr, bool perm,
                         KivClntFileAttr* retAttr, bool flush, const CredentialsMsg* creds,
                         CallbackFunc cb, void* cbArg, SetAttrWA* wa) {
  // `fattr` is checked here since it is dereferenced when the task is made. `retAttr` is not part
  // of the check.
  if (!Begin(fattr, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid), ops::SetAttr(*wa, fid, *fattr, perm, retAttr, flush), cb, cbArg);
}

void AsyncNames::DoSetAttr(SetattrRequest* req, SetattrResponse* resp, int, CallbackFunc cb,
                           void* cbArg, DoSetAttrWA* wa) {
  // `req` is tested first because this line runs before Begin can refuse a null request. Null
  // credentials make Begin take the thread's user.
  const CredentialsMsg* creds = req && req->has_creds() ? &req->creds() : nullptr;
  if (!Begin(req && resp, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(req->node()), ops::DoSetAttr(*wa, req, resp), cb, cbArg);
}

void AsyncNames::CheckAndUpdateAtime(Inode& inode, const CredentialsMsg* creds, CallbackFunc cb,
                                     void* cbArg, CheckAtimeUpdateWA* wa) {
  // The inode is a reference, so only a missing work area can be refused here. The task keeps
  // using the inode after this method has returned.
  if (!Begin(true, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(inode.primaryFid_), ops::CheckAndUpdateAtime(*wa, inode), cb, cbArg);
}

void AsyncNames::DoUpdateAtime(const Fid& fid, const CredentialsMsg* creds, CallbackFunc cb,
                               void* cbArg, SetAttrWA* wa) {
  if (!Begin(true, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid), ops::DoUpdateAtime(*wa, fid), cb, cbArg);
}

void AsyncNames::GetUserPermission(const Fid& fid, int accessBitsIn, int* accessBitsOut,
                                   const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                   GetUserPermissionWA* wa) {
  if (!Begin(accessBitsOut, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid), ops::GetUserPermission(*wa, fid, accessBitsIn, accessBitsOut), cb, cbArg);
}

void AsyncNames::GetDiskStatusForFid(const Fid& fid, uint64_t* capacity, uint64_t* used,
                                     const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                     GetDiskStatForFidWA* wa) {
  // Both outputs are needed here, whereas GetDiskStatus below is content with one of them and
  // refuses only when both are null.
  if (!Begin(capacity && used, creds, cb, cbArg, wa)) return;
  wa->Start(MyQueueOr(QueueOf(fid)),
            client().cidCache_->divas().GetDiskStatusForFid(*wa, fid, capacity, used), cb, cbArg);
}

void AsyncNames::GetDiskStatus(uint64_t* capacity, uint64_t* used, const CredentialsMsg* creds,
                               CallbackFunc cb, void* cbArg, GetDiskStatusWA* wa) {
  if (!Begin(capacity || used, creds, cb, cbArg, wa)) return;
  // There is no fid to choose a queue by, so a caller that runs on no queue gets a fixed one.
  wa->Start(MyQueueOr(GetYormCpuQid(0)),
            client().cidCache_->divas().getDiskStatus(*wa, capacity, used), cb, cbArg);
}

void AsyncNames::GetClusterInfo(diva::ClusterInfoResponse* resp, bool diskUsageOnly,
                                const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                GetClusterInfoWA* wa) {
  if (!Begin(resp, creds, cb, cbArg, wa)) return;
  wa->Start(MyQueueOr(GetYormCpuQid(0)),
            client().cidCache_->divas().getClusterInfo(*wa, resp, diskUsageOnly), cb, cbArg);
}

void Inode::SetMtime(const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, SetMtimeWA* wa) {
  // The inode uses Enter, to which it hands its client, where the methods above use Begin. The
  // SetMtime that is started next is the overload that takes only the work area and returns the
  // task.
  if (!Enter(wa, client(), creds, cb, cbArg)) return;
  wa->Start(QueueOf(primaryFid_), SetMtime(*wa), cb, cbArg);
}

void Inode::SetAtime(const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, SetAtimeWA* wa) {
  if (!Enter(wa, client(), creds, cb, cbArg)) return;
  // Stays on the caller's queue if there is one, while SetMtime above goes to the file's queue in
  // any case.
  wa->Start(MyQueueOr(QueueOf(primaryFid_)), SetAtime(*wa), cb, cbArg);
}

void Inode::isAtimeUpdateNeeded(bool* needUpdate, const CredentialsMsg* creds, CallbackFunc cb,
                                void* cbArg, NeedAtimeUpdateWA* wa) {
  // Enter has no parameter for the validity of other arguments, so a missing output is passed on
  // as a missing work area and ends in the same EINVAL.
  if (!Enter(needUpdate ? wa : nullptr, client(), creds, cb, cbArg)) return;
  wa->Start(MyQueueOr(QueueOf(primaryFid_)), AskIfAtimeIsDue(*wa, primaryFid_, needUpdate), cb,
            cbArg);
}

}  // namespace kivo::fs
