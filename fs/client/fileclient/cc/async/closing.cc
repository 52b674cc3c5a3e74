// Flushing and closing with a callback, which comes on the executor.
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/data/data_ops.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"

namespace kivo::fs {
namespace {

constexpr StartOptions kOnExecutor{.endOnExecutor = true};

// The answer is 0 whatever the release met with, so a caller of ReleaseInode can't learn of a
// failure from its callback.
Task<int> Release(Op& op, InodeRef inode) {
  (void)co_await inode.Release(op);  // a file that can't be unlinked is logged
  co_return 0;
}

// Differs from the table's own flush in telling whether the inode was there and in setting its
// size afterwards.
Task<int> FlushAndResize(Op& op, Fid fid, uint64_t filesize, bool* found) {
  InodeRef inode = op.client().itab_->Lookup(fid);
  // Nothing known of the fid means nothing to flush, which counts as success. found isn't written
  // then, so the caller must have set it to false beforehand.
  if (!inode) co_return 0;
  if (found) *found = true;
  const int err = co_await op.client().itab_->FlushBuffers(op, fid);
  // Zero stands for no size given. Any other size is set even if the flush failed, and the flush's
  // error is still returned after the release.
  if (filesize != 0) inode->SetTruncatedSize(filesize);
  (void)co_await inode.Release(op);
  co_return err;
}

}  // namespace

void AsyncNames::FlushBuffers(const Fid& fid, const CredentialsMsg* creds, CallbackFunc cb,
                              void* cbArg, ClientFlushBuffersWA* wa) {
  if (!Begin(true, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid), client().itab_->FlushBuffers(*wa, fid), cb, cbArg, kOnExecutor);
}

void AsyncNames::FlushAndInvalidateReadPages(const Fid& fid, uint64_t filesize,
                                             const CredentialsMsg* creds, CallbackFunc cb,
                                             void* cbArg, InvalReadPagesWA* wa) {
  if (!Begin(true, creds, cb, cbArg, wa)) return;
  wa->Start(QueueOf(fid), client().itab_->FlushBuffers(*wa, fid, filesize), cb, cbArg, kOnExecutor);
}

int AsyncNames::Close(InodeRef inode, bool flush, const CredentialsMsg* creds, CallbackFunc cb,
                      void* cbArg, ClientCloseWA* wa) {
  // A null inode fails the check, and then nothing starts. The 0 returned on both paths says
  // nothing of how the close went; that comes with the callback.
  if (!Begin(inode.get(), creds, cb, cbArg, wa)) return 0;
  // Worked out in a statement of its own because the inode is moved away in the next call, where
  // the order in which arguments are evaluated isn't fixed.
  const uint32_t home = QueueOf(inode->primaryFid_);
  wa->Start(home, ops::Close(*wa, std::move(inode), flush), cb, cbArg, kOnExecutor);
  return 0;
}

void AsyncNames::ReleaseInode(InodeRef inode, const CredentialsMsg* creds, CallbackFunc cb,
                              void* cbArg, ReleaseInodeWA* wa) {
  if (!Begin(inode.get(), creds, cb, cbArg, wa)) return;
  // Read before the move, as in Close.
  const uint32_t home = QueueOf(inode->primaryFid_);
  wa->Start(home, Release(*wa, std::move(inode)), cb, cbArg, kOnExecutor);
}

void InodeTab::FlushBuffers(const Fid& fid, uint64_t filesize, bool* found,
                            const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                            ItabFlushBuffersWA* wa) {
  if (!Enter(wa, client_, creds, cb, cbArg)) return;
  // The task takes the fid by value, so the caller's reference needn't outlast this call, but
  // found is written later and must.
  wa->Start(QueueOf(fid), FlushAndResize(*wa, fid, filesize, found), cb, cbArg, kOnExecutor);
}

}  // namespace kivo::fs
