// Makes what was written to a file durable.
#include "fs/client/fileclient/cc/base/sync_wrapper.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/data/chunk_range.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {
namespace {

constexpr size_t kSyncsAtOnce = 4;

// Those that hold bytes of the file, beside its own.
Task<int> ListChunkFids(Op& op, const Inode& inode, std::vector<Fid>* fids) {
  const KivClntFileAttr file = inode.fattr();
  if (file.fileType == FTFilelet) co_return 0;
  // Only the server knows where a file ends that was changed otherwise than by writing to it.
  const uint64_t end = file.valid ? file.fileSize : UINT64_MAX;
  for (uint64_t at = 0; at < end;) {
    const ChunkPiece piece = NextPiece(file.chunkSize, file.dataInPrimaryFid, at, end - at);
    Fid fid;
    bool eof = false;
    if (int err = co_await op.client().fidmap_->GetFidForOffset(op, inode, at, false, &fid, nullptr,
                                                                &eof)) {
      KTRACE(Client, Err, "GetNextChunkFid failed with error %s(%d) for fid %s", STRERROR(err), err,
             inode.primaryFid_.Text().c_str());
      co_return err;
    }
    if (eof) break;
    if (fid.cid != 0 && fid != inode.primaryFid_) fids->push_back(fid);
    at += piece.length;
  }
  co_return 0;
}

// Awaits sync(Op&, Fid) for each of them, a Task<int>. Fills `sum`, if any, anew.
template <class Sync>
Task<int> SyncChunks(Op& op, const Inode& inode, AttrMsg* sum, const Sync* sync) {
  for (bool isRetry = false;; isRetry = true) {
    if (sum) sum->Clear();
    std::vector<Fid> fids;
    if (int err = co_await ListChunkFids(op, inode, &fids)) co_return err;
    const auto each = [&](Op& child, size_t i) { return (*sync)(child, fids[i]); };
    const int err = co_await Parallel(op, fids.size(), kSyncsAtOnce, each);
    if (err != ESTALE || isRetry) co_return err;
    // Another client has cut the file since its chunks were looked up.
    op.client().fidmap_->ClearAllEntriesForFid(inode.primaryFid_);
  }
}

// Adds what the server of one fid told to what is known of the whole file.
void Fold(const AttrMsg& part, bool isPrimary, AttrMsg* whole) {
  if (part.has_lblocks()) whole->set_lblocks(whole->lblocks() + part.lblocks());
  if (part.has_nblocks()) whole->set_nblocks(whole->nblocks() + part.nblocks());
  // A chunk tells its own size. The file's own fid tells that of all, with holes and its own bytes.
  if (part.has_size()) {
    whole->set_size(isPrimary ? std::max(whole->size(), part.size()) : whole->size() + part.size());
  }
  if (part.has_mtime() &&
      (!whole->has_mtime() || TimeFromMsg(whole->mtime()) < TimeFromMsg(part.mtime()))) {
    *whole->mutable_mtime() = part.mtime();
  }
}

// One fid of the file `primary`. Only the request for that one itself has the options.
Task<int> SyncFid(Op& op, const Fid& fid, const Fid& primary, const SyncOptions& options,
                  AttrMsg* respAttr) {
  SyncFileAndConfirmRequest request;
  SyncFileAndConfirmResponse response;
  fid.Put(request.mutable_fid());
  if (respAttr || options.foldAttrs) request.set_needrespattrs(respAttr != nullptr);
  if (fid == primary) {
    request.set_confirmcreate(options.confirmCreate);
    if (options.rangeSync || options.maxOff != 0) {
      request.set_minoff(options.minOff);
      request.set_maxoff(options.maxOff);
    }
    if (options.verifyBlocks != 0) request.set_verifynumlogicalblocks(options.verifyBlocks);
    if (options.verifyParent) options.verifyParent->Put(request.mutable_verifyparent());
    if (options.sattr) *request.mutable_sattr() = *options.sattr;
  }
  const uint64_t asked = op.client().itab_->Now();
  const FsCall call{SyncFileAndConfirmProc, "SyncFileAndConfirmProc", fid, true};
  if (int err = co_await CallFileServer(op, call, &request, &response)) {
    KTRACE(Client, Err, "SyncFileAndConfirmProc, failed for fid %s, error %d(%s)",
           fid.Text().c_str(), err, STRERROR(err));
    if (fid == primary && op.waits()) {
      KTRACE(Client, Err, "SyncFileAndConfirmProc, failed for file, error %s(%d)", STRERROR(err),
             err);
    }
    if (options.foldAttrs) {
      KTRACE(Client, Err, "DoSyncFileChunk failed error %s(%d) for fid %s on  filelet %s",
             STRERROR(err), err, primary.Text().c_str(), fid.Text().c_str());
    }
    co_return err;
  }
  if (!respAttr || !response.has_postopattr()) co_return 0;
  if (options.foldAttrs) {
    Fold(response.postopattr(), fid == primary, respAttr);
  } else {
    *respAttr = response.postopattr();
    op.client().itab_->Refresh(fid, {*respAttr, asked});
  }
  co_return 0;
}

Task<int> SyncWithoutConfirming(Op& op, Fid fid) {
  SyncFileRequest request;
  SyncFileResponse response;
  fid.Put(request.mutable_node());
  request.set_invalcache(false);
  request.set_needrespattrs(false);
  const FsCall call{SyncFileProc, "SyncFileProc", fid, true};
  const int err = co_await CallFileServer(op, call, &request, &response);
  if (err != 0)
    KTRACE(Client, Err, "SyncFileProc, failed for file, error %s(%d)", STRERROR(err), err);
  co_return err;
}

}  // namespace

Task<int> ops::SyncFileAndConfirm(Op& op, Fid fid, SyncOptions options, AttrMsg* respAttr) {
  co_return co_await SyncFid(op, fid, fid, options, respAttr);
}

// The file's own fid comes last: it is confirmed only when all else is durable.
Task<int> ops::SyncFileAndConfirm(Op& op, Inode& inode, SyncOptions options, AttrMsg* respAttr) {
  // Bytes that were lost on their way are no less lost for a sync of the others.
  if (int lost = co_await inode.FlushBuffers(op)) co_return lost;
  const Fid& primary = inode.primaryFid_;
  if (!options.foldAttrs || !options.confirmCreate ||
      inode.fattr(&KivClntFileAttr::chunkSize) == 0) {
    AttrMsg* sum = options.foldAttrs ? respAttr : nullptr;
    const auto sync = [&](Op& child, const Fid& chunk) {
      return SyncFid(child, chunk, primary, options, sum);
    };
    if (int err = co_await SyncChunks(op, inode, sum, &sync)) co_return err;
  }
  const bool holdsData = inode.fattr(&KivClntFileAttr::dataInPrimaryFid) ||
                         inode.fattr(&KivClntFileAttr::fileType) == FTFilelet;
  if (options.foldAttrs && !holdsData) respAttr = nullptr;
  co_return co_await SyncFid(op, primary, primary, options, respAttr);
}

Task<int> ops::SyncFile(Op& op, const Inode& inode) {
  const auto sync = [](Op& child, const Fid& chunk) { return SyncWithoutConfirming(child, chunk); };
  if (int err = co_await SyncChunks(op, inode, nullptr, &sync)) co_return err;
  co_return co_await SyncWithoutConfirming(op, inode.primaryFid_);
}

int FileData::SyncFileAndConfirm(const Fid& fid, const SyncOptions& options, AttrMsg* respAttr) {
  Op op(client());
  return op.Wait(ops::SyncFileAndConfirm(op, fid, options, respAttr));
}

int FileData::SyncFileAndConfirm(Inode& inode, const SyncOptions& options, AttrMsg* respAttr) {
  Op op(client());
  return SyncWrapper::Run(op, inode.primaryFid_,
                          ops::SyncFileAndConfirm(op, inode, options, respAttr));
}

int FileData::SyncFile(const Inode& inode) {
  Op op(client());
  return op.Wait(ops::SyncFile(op, inode));
}

}  // namespace kivo::fs
