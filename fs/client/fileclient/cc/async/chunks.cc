// The entries of YormComms for files and their chunks.
#include "fs/client/fileclient/cc/async/yormcomm.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

// Whether an error tells of the way to a file rather than of the file.
bool IsNoAnswer(int err) {
  // These codes leave open whether the file exists or has chunks, so SyncAll gives up on them. Any
  // other error from opening is taken as word about the file itself, and the sync goes on without
  // an opened inode.
  return err == EAGAIN || err == EIO || err == ENODEV || err == ECONNRESET || err == ETIMEDOUT;
}

// Syncs a file named by an inode, a fid or both. A fid is first turned into an inode, from the
// table or by opening it, and that inode takes the place of the one passed in. Where no inode is
// to be had, the sync goes by the bare fid.
Task<int> SyncAll(Op& op, InodeRef inode, std::optional<Fid> fid, SyncOptions options,
                  AttrMsg* respAttr) {
  // Cleared before anything can fail, so that an early return doesn't leave an older answer in it.
  if (respAttr) respAttr->Clear();
  // The options came in by value, so this doesn't reach the caller's copy.
  options.foldAttrs = true;
  const bool isByFid = fid.has_value();
  if (isByFid) {
    // A file in use may have bytes in its buffers, whatever it is and whatever its server says.
    InodeRef opened = op.client().itab_->Lookup(*fid);
    if (!opened) {
      // ETIMEDOUT here ends the whole call, for example, while EINVAL is only traced and the sync
      // is still tried with what is at hand.
      const int err = co_await ops::Open(op, *fid, &opened, /*failIfNotRegular=*/true);
      if (IsNoAnswer(err)) co_return err;  // it may well be a file with chunks
      if (err != 0)
        KTRACE(Client, Debug, "SyncConfirm: fid %s is not a primaryFid", fid->Text().c_str());
    }
    if (opened) inode = std::move(opened);
  }
  int err = 0;
  if (inode) {
    // Filled in even if the caller gave only an inode, because the error trace below dereferences
    // the fid.
    fid = inode->primaryFid_;
    (void)co_await inode->WaitOnPendingWrites(op);
    // Remembered from before the fid was filled in above: by now fid has a value on this path in
    // either case, so testing it here would send the buffers for callers with only an inode too.
    if (isByFid) {
      (void)co_await inode->SendBuffers(op);
      // The results of the two waits are dropped; what this returns decides. If it isn't 0, the
      // sync is skipped and that error is the answer.
      err = inode->TakeNews();
    }
    if (err == 0) err = co_await ops::SyncFileAndConfirm(op, *inode, options, respAttr);
  } else {
    // There must be a fid here. YormComms::SyncFileAndConfirm upholds this by refusing a call with
    // neither inode nor fid.
    err = co_await ops::SyncFileAndConfirm(op, *fid, options, respAttr);
  }
  if (err != 0) {
    KTRACE(Client, Err, "SyncFileConfirm failed with error %s(%d) for fid %s", STRERROR(err), err,
           fid->Text().c_str());
  }
  (void)co_await inode.Release(op);
  // The error is kept aside until the inode has been released, so a failed sync gives up its
  // reference too.
  co_return err;
}

}  // namespace

void YormComms::FileRead(KivClient& client, Inode& inode, uint64_t startOff,
                         std::span<const iovec> buffers, bool* eof, const ReadOptions& options,
                         const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                         FileReadWA* wa) {
  // Reads enter through EnterCounting where the other entries here use Enter. On false nothing may
  // be started on the work area.
  if (!EnterCounting(wa, client, creds, cb, cbArg)) return;
  wa->Start(QueueOf(inode.primaryFid_), ops::FileRead(*wa, inode, startOff, buffers, eof, options),
            cb, cbArg);
}

void YormComms::FetchFidsForChunks(KivClient& client, const Inode* inode, const Fid* primaryFid,
                                   uint64_t chunkIndex, std::span<Fid> fids, bool* eof,
                                   uint64_t* bitmap, uint32_t dispatchQid,
                                   const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                                   FetchFidsWA* wa) {
  // Refused before Enter, so the callback runs at once on the caller's own stack and the work area
  // stays untouched.
  if (!inode && !primaryFid) return cb(cbArg, EINVAL);
  if (!Enter(wa, client, creds, cb, cbArg)) return;
  // With both given, the fid wins over the inode's own, though the inode is still handed on.
  const Fid& file = primaryFid ? *primaryFid : inode->primaryFid_;
  // The caller picks the queue here, as in AllocateFid; the other entries derive it from a fid or
  // a container id.
  wa->Start(dispatchQid, ops::FetchFidsForChunks(*wa, inode, file, chunkIndex, fids, bitmap, eof),
            cb, cbArg);
}

void YormComms::AllocateFid(KivClient& client, const Inode& inode, uint64_t chunkIndex, Fid* newFid,
                            uint32_t dispatchQid, const CredentialsMsg* creds, CallbackFunc cb,
                            void* cbArg, AllocateFidWA* wa) {
  if (!Enter(wa, client, creds, cb, cbArg)) return;
  wa->Start(dispatchQid, ops::AllocateFid(*wa, inode, chunkIndex, newFid), cb, cbArg);
}

void YormComms::GetFidForIndex(KivClient& client, const Inode& inode, uint64_t idx, Fid* fid,
                               CallbackFunc cb, void* cbArg, GetFidForIndexWA* wa) {
  if (!Enter(wa, client, nullptr, cb, cbArg)) return;
  wa->Start(QueueOf(inode.primaryFid_), ops::GetFidForIndex(*wa, inode, idx, fid), cb, cbArg);
}

void YormComms::SyncFileAndConfirm(KivClient& client, Inode* inode, const Fid* fid,
                                   const SyncOptions& options, AttrMsg* respAttr, CallbackFunc cb,
                                   void* cbArg, SyncFileWA* wa) {
  if (!inode && !fid) return cb(cbArg, EINVAL);
  if (!Enter(wa, client, nullptr, cb, cbArg)) return;
  // The queue follows the fid if there is one, in step with SyncAll, which prefers it as well. The
  // fid is copied into the optional, so the task doesn't hold the caller's pointer.
  wa->Start(QueueOf(fid ? *fid : inode->primaryFid_),
            SyncAll(*wa, inode ? InodeRef::Of(*inode) : InodeRef(),
                    fid ? std::optional(*fid) : std::nullopt, options, respAttr),
            cb, cbArg);
}

void YormComms::CreateDangling(KivClient& client, uint32_t cid, const Fid* parent, FileType ftype,
                               FileSubType fsubtype, FileCompressionType compressType,
                               int64_t chunkIdx, int64_t chunkSize, Fid* retFid,
                               uint64_t* retSnapId, CallbackFunc cb, void* cbArg,
                               CreateDanglingWA* wa) {
  // Two file types are accepted and reduced to isFilelet below, so any other must be stopped here:
  // FTVolLink, for one, would otherwise be created as if it were FTRegular.
  if ((ftype != FTRegular && ftype != FTFilelet) || !FileSubType_IsValid(fsubtype) ||
      !FileCompressionType_IsValid(compressType)) {
    return cb(cbArg, EINVAL);
  }
  if (!Enter(wa, client, nullptr, cb, cbArg)) return;
  const DanglingOptions options{.subtype = fsubtype,
                                .chunkSize = static_cast<uint64_t>(chunkSize),
                                .parent = parent,
                                .isFilelet = ftype == FTFilelet,
                                .chunkIndex = chunkIdx,
                                .compressType = compressType,
                                .snapId = retSnapId};
  // The file has no fid yet, so the queue comes from the container id.
  wa->Start(GetYormCpuQid(cid), ops::CreateDangling(*wa, cid, options, retFid), cb, cbArg);
}

void YormComms::ImportFileChunks(KivClient& client, Inode& inode, std::span<const Fid> fids,
                                 uint64_t chunkSize, CallbackFunc cb, void* cbArg,
                                 ImportFileChunksWA* wa) {
  if (!Enter(wa, client, nullptr, cb, cbArg)) return;
  wa->Start(QueueOf(inode.primaryFid_), ops::ImportFileChunks(*wa, inode, fids, chunkSize), cb,
            cbArg);
}

}  // namespace kivo::fs
