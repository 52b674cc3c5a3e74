// How writes leave an inode: handed over, sent in the order that matters, and waited for.
#include <algorithm>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/base/sync_wrapper.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/idleflusher.h"
#include "fs/client/fileclient/cc/inode/writebuffer.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

// So many buffers of a file are sent at a time. They keep a fast connection busy, and what others
// ask of its server does not queue behind all that a writer is ahead.
constexpr int kMaxFlushing = 32;

Task<int> Inode::AddClustersToBuffer(Op& op, ChunkWrite* write, WriteOptions options) {
  const uint32_t writer = op.uid();
  Refusals* const refusals = options.refusals ? options.refusals->get() : nullptr;
  if (wbufErr_ != 0) co_return wbufErr();
  if (int err = refusals ? refusals->BeginWrite(writer) : 0) co_return err;
  const bool flushInline = options.flushInline || ClientSettings().flushInline;

  Lock lock(flushMutex_);
  while (wbuf_ && (flushInline || wbuf_->writer() != writer || wbuf_->FlushRequired(*write))) {
    (void)co_await FlushWriteBuf(op, lock, &wbuf_, flushInline);
  }
  std::unique_ptr<KivClntWriteBuffer> leaving;
  if (wbuf_) {
    if (wbuf_->AddClusters(write, options, false)) leaving = std::move(wbuf_);
  } else {
    // Nobody else sees the new buffer yet, so several writers can fill theirs at once.
    lock.unlock();
    if (int err = CreateNewBuffer(op, *write, options, &leaving)) co_return err;
    const bool isFull = leaving->AddClusters(write, options, flushInline && !confFastLocalDirectIO);
    lock.lock();
    if (!isFull && !flushInline && !wbuf_) {
      leaving->idleId_ = client().idleFlusherList_->Append(*this);
      wbuf_ = std::move(leaving);
    }
  }
  // Before anybody can cut the file behind these bytes. Those that are sent at once may be refused,
  // and count when the server has them.
  if (!flushInline) set_filesize(write->offsetInPrimary);
  if (leaving) (void)co_await FlushWriteBuf(op, lock, &leaving, flushInline);

  while (wbufErr_ == 0 && HasTooManyBuffers()) (void)co_await hasRoom_.Wait(op, lock);
  lock.unlock();
  co_return wbufErr_ != 0 || !refusals ? wbufErr() : refusals->Of(writer);
}

// While the process sends too much, each file may still have a few buffers under way: what fills
// the memory may be for a server that is silent.
bool Inode::HasTooManyBuffers() const {
  constexpr size_t kAlways = 2;
  return wbufCount_ > NumWBufToWaitBehind ||
         (flushList_.size() > kAlways && g_WriteQueue.SendsTooMany());
}

int Inode::CreateNewBuffer(Op& op, const ChunkWrite& write, const WriteOptions& options,
                           std::unique_ptr<KivClntWriteBuffer>* made) {
  auto buffer = std::make_unique<KivClntWriteBuffer>(InodeRef::Of(*this), write, options, op);
  if (int err = op.AddCredentials(buffer->creds())) {
    KTRACE(Client, Err, "CreateNewBuffer: table: %s, failed to add credentials, rc %d for fid %s",
           name().c_str(), err, write.filelet.Text().c_str());
    return err;
  }
  itab_.BufferMade();
  ++wbufCount_;
  *made = std::move(buffer);
  return 0;
}

// Takes a buffer and hands it over to be sent, by this operation if `doInline`. It is listed at
// once: operations that need its bytes on the server from now on, or write over them, wait.
Task<int> Inode::FlushWriteBuf(Op& op, Lock& lock, std::unique_ptr<KivClntWriteBuffer>* from,
                               bool doInline) {
  std::unique_ptr<KivClntWriteBuffer> buffer = std::move(*from);
  client().idleFlusherList_->Remove(buffer->idleId_);
  const Outstanding mine{++lastTicket_, buffer->startPos(), buffer->endPos()};
  flushList_.push_back(mine);
  buffer->Seal(mine.ticket);
  while (IsOnItsWay(mine)) (void)co_await flushed_.Wait(op, lock);
  lock.unlock();
  if (doInline) {
    (void)co_await buffer->Flush(op);  // the error is kept
  } else {
    g_WriteQueue.Enq(std::move(buffer));
  }
  lock.lock();
  co_return 0;
}

// Whether a buffer is to be sent now. Else it begins once another passes its turn on.
bool Inode::TakeTurn(KivClntWriteBuffer* buffer) {
  Lock lock(flushMutex_);
  if (numFlushing_ == kMaxFlushing) {
    toFlush_.push_back(buffer);
    return false;
  }
  ++numFlushing_;
  return true;
}

void Inode::PassTurn() {
  Lock lock(flushMutex_);
  if (toFlush_.empty()) {
    --numFlushing_;
    return;
  }
  KivClntWriteBuffer* const next = toFlush_.front();
  toFlush_.pop_front();
  lock.unlock();
  next->BeginFlush(/*postFirst=*/true);
}

// The idle flusher's turn: hands the buffer over if it is still there.
Task<int> Inode::FlushIdleBuffer(Op& op, InodeRef inode, uint64_t idleId) {
  Lock lock(inode->flushMutex_);
  if (inode->wbuf_ && inode->wbuf_->idleId_ == idleId) {
    (void)co_await inode->FlushWriteBuf(op, lock, &inode->wbuf_, false);
  }
  inode.ResetUnlessLast();
  lock.unlock();
  co_return co_await inode.Release(op);
}

// Whether the server lacks bytes of the range that were handed over before its ticket.
bool Inode::IsOnItsWay(const Outstanding& range) const {
  return std::ranges::any_of(flushList_, [&](const Outstanding& buffer) {
    return buffer.ticket < range.ticket && buffer.startPos <= range.endPos &&
           range.startPos <= buffer.endPos;
  });
}

// Hands the buffer over if it holds bytes of the range, and waits until the server has them all.
Task<int> Inode::CheckOverlapAndFlush(Op& op, uint64_t startPos, uint64_t endPos, bool wait) {
  Lock lock(flushMutex_);
  if (wbuf_ && wbuf_->startPos() <= endPos && startPos <= wbuf_->endPos()) {
    (void)co_await FlushWriteBuf(op, lock, &wbuf_, false);
  }
  const Outstanding range{lastTicket_ + 1, startPos, endPos};
  while (wait && IsOnItsWay(range)) (void)co_await flushed_.Wait(op, lock);
  co_return 0;
}

// The bytes of a buffer are lost. A refusal is for the open files that they came through to tell.
void Inode::KeepError(const KivClntWriteBuffer& buffer, int err) {
  Lock lock(flushMutex_);
  for (const std::shared_ptr<Refusals>& refusals : buffer.openFiles_) {
    if (refusals && Refusals::Is(err)) {
      refusals->Add(buffer.writer(), err);
      news_ = refusals;
    } else if (wbufErr_ == 0) {
      wbufErr_ = err;
    }
  }
}

// The end of a buffer, however it went. Lets go of the inode, unless nobody else has it.
void Inode::MarkBufferClean(InodeRef* holder, uint64_t ticket) {
  Lock lock(flushMutex_);
  lastWritten_ = ++itab_.changes_;
  flushList_.erase(std::ranges::lower_bound(flushList_, ticket, {}, &Outstanding::ticket));
  // Writes that wait go on with some room, so that they are not woken for each buffer.
  if (--wbufCount_ <= NumWBufToWaitBehind - NumWBufToWaitBehind / 8 || wbufErr_ != 0) {
    hasRoom_.NotifyAll();
  }
  flushed_.NotifyAll();
  holder->ResetUnlessLast();
}

Task<int> Inode::SendBuffers(Op& op, uint64_t endPos) {
  if (wbufCount_ > 0) (void)co_await CheckOverlapAndFlush(op, 0, endPos, /*wait=*/true);
  co_return co_await client().idleFlusherList_->RunInodeDeferredOp(op, *this,
                                                                   InodeDeferredOpType::SETMTIME);
}

Task<int> Inode::FlushBuffers(Op& op, uint64_t flushToPos, bool wait) {
  const uint64_t endPos = flushToPos == 0 ? ~uint64_t{0} : flushToPos;
  if (!wait) {
    if (wbufCount_ == 0) co_return wbufErr();
    co_return co_await CheckOverlapAndFlush(op, 0, endPos, wait);
  }
  (void)co_await SendBuffers(op, endPos);
  co_return wbufErr();
}

int Inode::TakeNews() {
  Lock lock(flushMutex_);
  const std::shared_ptr<Refusals> news = std::move(news_);
  lock.unlock();
  return wbufErr_ != 0 || !news ? wbufErr() : news->First();
}

bool Inode::MayWrite(uint32_t user) const {
  Lock lock(flushMutex_);
  return writers_.contains(user);
}

void Inode::LetWrite(uint32_t user) {
  Lock lock(flushMutex_);
  writers_.insert(user);
}

Task<int> Inode::CheckIfReadOverlapsWrite(Op& op, uint64_t startPos, uint64_t endPos,
                                          uint64_t* version) {
  *version = this->version();
  if (wbufCount_ == 0) return Task<int>::Ready(0);
  return CheckOverlapAndFlush(op, startPos, endPos, /*wait=*/true);
}

uint64_t Inode::BufferedTo() const {
  uint64_t end = wbuf_ ? wbuf_->endPos() + 1 : 0;
  for (const Outstanding& buffer : flushList_) end = std::max(end, buffer.endPos + 1);
  return end;
}

bool Inode::MaxBufPosition(uint64_t* position) const {
  Lock lock(flushMutex_);
  *position = BufferedTo();
  return *position > 0;
}

// ---- Writes with a callback

Inode::PendingWrite::PendingWrite(Inode& inode) : inode_(&inode) {
  Lock lock(inode.flushMutex_);
  ++inode.asyncWriteReqCnt_;
}

void Inode::PendingWrite::End::operator()(Inode* inode) const {
  Lock lock(inode->flushMutex_);
  if (--inode->asyncWriteReqCnt_ == 0) inode->writesDoneWaiters_.NotifyAll();
}

Task<int> Inode::WaitOnPendingWrites(Op& op) {
  Lock lock(flushMutex_);
  if (asyncWriteReqCnt_ != 0) (void)co_await writesDoneWaiters_.Wait(op, lock);
  co_return 0;
}

// ---- The entries

int Inode::AddClustersToBuffer(ChunkWrite* write, const WriteOptions& options) {
  Op op(client());
  return SyncWrapper::Run(op, primaryFid_, AddClustersToBuffer(op, write, options));
}

void Inode::AddClustersToBufferAsync(ChunkWrite* write, const WriteOptions& options,
                                     const CredentialsMsg* creds, CallbackFunc cb, void* cbarg,
                                     Op* wa) {
  if (!Enter(wa, client(), creds, cb, cbarg)) return;
  wa->Start(QueueOf(primaryFid_), AddClustersToBuffer(*wa, write, options), cb, cbarg);
}

int Inode::FlushBuffers(uint64_t flushToPos, bool wait) {
  Op op(client());
  return SyncWrapper::Run(op, primaryFid_, FlushBuffers(op, flushToPos, wait));
}

void Inode::FlushBuffers(uint64_t flushToPos, bool wait, CallbackFunc cb, void* cbArg, Op* wa) {
  if (!Enter(wa, client(), nullptr, cb, cbArg)) return;
  wa->Start(QueueOf(primaryFid_), FlushBuffers(*wa, flushToPos, wait), cb, cbArg,
            {.endOnExecutor = true});
}

void Inode::CheckIfReadOverlapsWrite(uint64_t startPos, uint64_t endPos, uint64_t* version) {
  Op op(client());
  (void)op.Wait(CheckIfReadOverlapsWrite(op, startPos, endPos, version));
}

Task<int> Inode::FlushAtimeUpdates(Op& op) {
  return client().idleFlusherList_->RunInodeDeferredOp(op, *this, InodeDeferredOpType::SETATIME);
}

}  // namespace kivo::fs
