// Look-ups and opens with a callback.
#include <optional>

#include "fs/client/fileclient/cc/async/trail_path.h"
#include "fs/client/fileclient/cc/async/yormcomm.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// A null pointer becomes an empty optional, so "no fid given" stays distinct from a default Fid.
// The copy lets a task keep the value itself instead of the caller's pointer.
std::optional<Fid> Copy(const Fid* fid) { return fid ? std::optional(*fid) : std::nullopt; }

// The path and the start fid are taken by value, so they live in this task's frame for the whole
// walk. The results go through pointers that stay the caller's.
Task<int> Walk(Op& op, std::string path, std::optional<Fid> start, const char* username, Fid* fid,
               KivClntFileAttr* attr, char** trailpath, LookupOptions options) {
  // Credentials given with the request win over a user name. The switch of user has to come before
  // the look-up, which runs for this op. If it fails, the walk ends here with the fid, the
  // attributes and the trail path untouched.
  if (username && !op.givenCreds()) {
    if (int err = co_await op.ActAsUser(username)) {
      KTRACE(Client, Err, "PathWalk failed for path %s startfid %s GetCallerUid error %d",
             path.c_str(), start.value_or(Fid()).Text().c_str(), err);
      co_return err;
    }
  }
  // Points at this task's own copy, which lasts until the task ends. OptionsOf leaves the field
  // out because there is no such copy yet when it runs.
  if (start) options.start = &*start;
  std::string trail;
  const int err = co_await ops::LookupFid(op, path, fid, attr, &trail, options);
  // The trail reaches the caller for kErrPathInOtherCluster and ES3Bucket alone, as a strdup copy
  // that is the caller's to free. If that copy can't be made, ENOMEM replaces the error.
  co_return GiveTrailPath(err, trail, trailpath);
}

// `end` is the last character of the path, not the one after it: with start "/a/b" and end at
// start + 1, the result is "/a". An end before the start gives an empty path instead of a reversed
// range, and a null end reads up to the terminating zero.
std::string PathOf(const char* start, const char* end) {
  return end ? std::string(start, std::max(start, end + 1)) : std::string(start);
}

// Names each of the neighbouring flags, which the compiler would accept in any order.
// attrFromCache is handed on as the caller's pointer.
LookupOptions OptionsOf(bool resolveLast, bool* attrFromCache, bool isTable, bool skipCache,
                        bool abortAtS3Bucket) {
  return {.resolveLast = resolveLast,
          .skipCache = skipCache,
          .abortAtS3Bucket = abortAtS3Bucket,
          .isTable = isTable,
          .attrFromCache = attrFromCache};
}

// Opens into a local reference and moves it out on success alone, so after an error *inodePtr
// still holds what it held before. With a null inodePtr the outcome is just the error code, and
// the local reference goes away with the task.
Task<int> OpenInto(Op& op, Fid fid, bool failIfNotRegular, InodeRef* inodePtr) {
  InodeRef inode;
  const int err = co_await ops::Open(op, fid, &inode, failIfNotRegular);
  if (err == 0 && inodePtr) *inodePtr = std::move(inode);
  co_return err;
}

// `from` points into this frame's copy of the link. Awaiting the inner task here, instead of
// handing it back, keeps that copy alive until the inner one ends. The volume name and linkAttr
// are held as the caller's pointers.
Task<int> FindRoot(Op& op, const char* volume, VolLinkAttributeType type, const AttrMsg* linkAttr,
                   std::optional<Fid> link, Fid* root, KivClntFileAttr* attr) {
  const Fid* const from = link ? &*link : nullptr;
  co_return co_await ops::GetVolumeRootFidAndAttr(op, volume, type, linkAttr, from, root, attr);
}

// Unlike FindRoot, this keeps its own copy of the volume name. It awaits the overload that takes
// an Op, found through the op's client; the overload with a callback, further down, is the one
// that starts this task.
Task<int> FindCid(Op& op, std::string volume, VolLinkAttributeType type, const AttrMsg* linkAttr,
                  std::optional<Fid> link, uint32_t* cid, bool* fromCache) {
  const Fid* const from = link ? &*link : nullptr;
  co_return co_await op.client().cidCache_->GetCidForVolume(op, volume, type, cid, linkAttr, from,
                                                            fromCache);
}

}  // namespace

// A failed check is passed on as a null work area, so bad arguments and a missing work area take
// the same way through Enter. On false the caller must return without starting anything.
bool AsyncNames::Begin(bool isValid, const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                       Op* wa) {
  return Enter(isValid ? wa : nullptr, client(), creds, cb, cbArg);
}

void AsyncNames::LookupFid(const char* start, const char* end, char** trailpath, Fid* returnFid,
                           bool resolve_last, const Fid* startFid, KivClntFileAttr* fattr,
                           const char* username, bool* attrFromCache, bool isTable, bool skipCache,
                           bool abortAtS3Bucket, const CredentialsMsg* userCreds, CallbackFunc cb,
                           void* cbArg, LookupFidWA* wa) {
  // This has to come before Start, whose arguments dereference wa and build a string from `start`.
  if (!Begin(start && returnFid, userCreds, cb, cbArg, wa)) return;
  // A walk without a start fid goes to the queue of a default Fid.
  wa->Start(QueueOf(startFid ? *startFid : Fid()),
            Walk(*wa, PathOf(start, end), Copy(startFid), username, returnFid, fattr, trailpath,
                 OptionsOf(resolve_last, attrFromCache, isTable, skipCache, abortAtS3Bucket)),
            cb, cbArg, {.postFirst = true});
}

void AsyncNames::PathWalk(const char* start, const char* end, char** trailpath, Fid* returnFid,
                          bool resolve_last, const Fid* startFid, KivClntFileAttr* fattr,
                          const char* username, bool* attrFromCache, bool isTable, bool skipCache,
                          bool abortAtS3Bucket, const CredentialsMsg* creds, CallbackFunc cb,
                          void* cbArg, ClientPathWalkWA* wa) {
  if (!Begin(start && returnFid, creds, cb, cbArg, wa)) return;
  // Runs the same Walk as LookupFid, but the start fid's queue goes through MyQueueOr first and
  // postFirst is not asked for.
  wa->Start(MyQueueOr(QueueOf(startFid ? *startFid : Fid())),
            Walk(*wa, PathOf(start, end), Copy(startFid), username, returnFid, fattr, trailpath,
                 OptionsOf(resolve_last, attrFromCache, isTable, skipCache, abortAtS3Bucket)),
            cb, cbArg);
}

void AsyncNames::Open(const Fid& fid, bool failIfNotRegular, InodeRef* inodePtr,
                      const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, ClientOpenWA* wa) {
  // There is no argument to check: the fid is a reference, and OpenInto copes with a null
  // inodePtr.
  if (!Begin(true, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid), OpenInto(*wa, fid, failIfNotRegular, inodePtr), cb, cbArg);
}

// The return value is 0 on both paths, so it tells nothing about success. The outcome is the
// callback's result.
int AsyncNames::GetVolumeRootFidAndAttr(const char* volName, VolLinkAttributeType vtype,
                                        const AttrMsg* volLinkAttr, Fid* f, KivClntFileAttr* fattr,
                                        const Fid* pfid, const CredentialsMsg* creds,
                                        CallbackFunc cb, void* cbArg,
                                        GetVolumeRootFidAndAttrWA* wa) {
  if (!Begin(volName && f, creds, cb, cbArg, wa)) return 0;
  wa->Start(QueueOf(pfid ? *pfid : Fid()),
            FindRoot(*wa, volName, vtype, volLinkAttr, Copy(pfid), f, fattr), cb, cbArg,
            {.endOnExecutor = true});
  return 0;
}

// Null credentials make the open act for the calling thread. The checks and the choice of queue
// are left to Open.
void YormComms::OpenFid(KivClient& client, const Fid& fid, bool failIfNotRegular, InodeRef* inode,
                        CallbackFunc cb, void* cbArg, OpenFidWA* wa) {
  client.Open(fid, failIfNotRegular, inode, nullptr, cb, cbArg, wa);
}

// The two unnamed flags have no effect here. As with GetVolumeRootFidAndAttr, 0 comes back on both
// paths and the outcome goes to the callback.
int CidCache::GetCidForVolume(const char* volname, VolLinkAttributeType vtype,
                              const AttrMsg* volLinkAttr, uint32_t* volcid, const Fid* pfid, bool,
                              bool, bool* fromVolCache, const CredentialsMsg* creds,
                              CallbackFunc cb, void* cbArg, GetCidForVolumeWA* wa) {
  // The same null work area trick as in AsyncNames::Begin, written out because this class calls
  // Enter directly.
  if (!Enter(volname && volcid ? wa : nullptr, client_, creds, cb, cbArg)) return 0;
  wa->Start(QueueOf(pfid ? *pfid : Fid()),
            FindCid(*wa, volname, vtype, volLinkAttr, Copy(pfid), volcid, fromVolCache), cb, cbArg,
            {.endOnExecutor = true});
  return 0;
}

}  // namespace kivo::fs
