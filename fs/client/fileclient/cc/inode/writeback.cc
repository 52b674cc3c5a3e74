// How writes leave an inode: handed over, sent in the order that matters, and waited for.
#include <algorithm>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/idleflusher.h"
#include "fs/client/fileclient/cc/inode/writebuffer.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

int Inode::AddClustersToBuffer(ChunkWrite* write, const WriteOptions& options) {
  if (wbufErr_ != 0) return wbufErr_;
  const bool flushInline = options.flushInline || ClientSettings().flushInline;
  bool queueIsFull = false;
  uint32_t writer;
  (void)client().GetCallerUid(nullptr, &writer);  // fails for names only

  Lock lock(flushMutex_);
  while (wbuf_ && (flushInline || wbuf_->writer() != writer || wbuf_->FlushRequired(*write))) {
    FlushOutstandingWbuf(lock, flushInline);
  }
  if (wbuf_) {
    if (wbuf_->AddClusters(write, options, false)) {
      queueIsFull = FlushWriteBuf(lock, std::move(wbuf_), false);
    }
  } else {
    // Nobody else sees the new buffer yet, so several writers can fill theirs at once.
    lock.unlock();
    int err;
    auto buffer = CreateNewBuffer(*write, options, &err);
    if (!buffer) return err;
    const bool isFull = buffer->AddClusters(write, options, flushInline);
    lock.lock();
    if (isFull || flushInline || wbuf_) {
      queueIsFull = FlushWriteBuf(lock, std::move(buffer), flushInline);
    } else {
      buffer->idleId_ = client().idleFlusherList_->Append(*this);
      wbuf_ = std::move(buffer);
    }
  }

  flushed_.wait(lock, [&] { return wbufErr_ != 0 || wbufCount_ <= NumWBufToWaitBehind; });
  lock.unlock();
  if (queueIsFull && wbufErr_ == 0) g_WriteQueue.Wait();
  return wbufErr_;
}

std::unique_ptr<KivClntWriteBuffer> Inode::CreateNewBuffer(const ChunkWrite& write,
                                                           const WriteOptions& options, int* err) {
  auto buffer = std::make_unique<KivClntWriteBuffer>(InodeRef::Of(*this), write, options);
  if ((*err = client().AddCredentials(buffer->creds())) != 0) {
    KTRACE(Client, Err, "CreateNewBuffer: %s, failed to add credentials, rc %d for fid %s",
           name().c_str(), *err, write.filelet.Text().c_str());
    return nullptr;
  }
  itab_.BufferMade();
  ++wbufCount_;
  return buffer;
}

// Hands a buffer over to be sent, on this thread if `doInline`. Returns whether too many are
// queued. It is listed at once: whoever needs its bytes on the server from now on, or writes over
// them, waits for it.
bool Inode::FlushWriteBuf(Lock& lock, std::unique_ptr<KivClntWriteBuffer> buffer, bool doInline) {
  client().idleFlusherList_->Remove(buffer->idleId_);
  const Outstanding mine{++lastTicket_, buffer->startPos(), buffer->endPos()};
  flushList_.push_back(mine);
  buffer->Seal(mine.ticket);
  CheckOverlapAndFlush(lock, mine.startPos, mine.endPos, mine.ticket);
  if (!doInline) return g_WriteQueue.Enq(std::move(buffer));

  lock.unlock();
  (void)buffer->FlushWrite();  // the inode keeps the error
  lock.lock();
  return false;
}

void Inode::FlushOutstandingWbuf(Lock& lock, bool doInline) {
  if (!wbuf_) return;
  if (FlushWriteBuf(lock, std::move(wbuf_), doInline) && wbufErr_ == 0) {
    lock.unlock();
    g_WriteQueue.Wait();
    lock.lock();
  }
}

// The idle flusher's turn: hands the buffer over if it is still there. Returns whether too many are
// queued.
bool Inode::FlushIdleBuffer(InodeRef inode, uint64_t idleId) {
  Lock lock(inode->flushMutex_);
  bool queueIsFull = false;
  if (inode->wbuf_ && inode->wbuf_->idleId_ == idleId) {
    queueIsFull = inode->FlushWriteBuf(lock, std::move(inode->wbuf_), false);
  }
  queueIsFull &= inode->wbufErr_ == 0;
  inode.ResetUnlessLast();
  return queueIsFull;
}

// Waits until the server has all bytes of the range that were handed over before the ticket.
void Inode::CheckOverlapAndFlush(Lock& lock, uint64_t startPos, uint64_t endPos, uint64_t ticket) {
  flushed_.wait(lock, [&] {
    return std::none_of(flushList_.begin(), flushList_.end(), [&](const Outstanding& buffer) {
      return buffer.ticket < ticket && buffer.startPos <= endPos && startPos <= buffer.endPos;
    });
  });
}

// The end of a buffer, however it went.
void Inode::MarkBufferClean(InodeRef inode, uint64_t ticket, int err) {
  InodeTab& table = inode->itab_;
  {
    Lock lock(inode->flushMutex_);
    if (inode->wbufErr_ == 0) inode->wbufErr_ = err;
    inode->lastWritten_ = ++table.changes_;
    auto& list = inode->flushList_;
    list.erase(std::ranges::lower_bound(list, ticket, {}, &Outstanding::ticket));
    --inode->wbufCount_;
    inode->flushed_.notify_all();
    inode.ResetUnlessLast();
  }
  inode.Reset();
  table.BufferDone();
}

int Inode::FlushBuffers(uint64_t flushToPos, bool wait) {
  const uint64_t endPos = flushToPos == 0 ? ~uint64_t{0} : flushToPos;
  {
    Lock lock(flushMutex_);
    const bool hadBuffers = wbufCount_ > 0;
    if (wbuf_ && wbuf_->startPos() <= endPos) FlushOutstandingWbuf(lock);
    if (!wait) return hadBuffers ? 0 : wbufErr();
    CheckOverlapAndFlush(lock, 0, endPos, lastTicket_ + 1);
  }
  client().idleFlusherList_->RunInodeDeferredOp(*this, InodeDeferredOpType::SETMTIME);
  return wbufErr_;
}

void Inode::CheckIfReadOverlapsWrite(uint64_t startPos, uint64_t endPos, uint64_t* version) {
  *version = this->version();
  if (wbufCount_ == 0) return;
  Lock lock(flushMutex_);
  if (wbuf_ && wbuf_->startPos() <= endPos && startPos <= wbuf_->endPos()) {
    FlushOutstandingWbuf(lock);
  }
  CheckOverlapAndFlush(lock, startPos, endPos, lastTicket_ + 1);
}

bool Inode::MaxBufPosition(uint64_t* position) const {
  Lock lock(flushMutex_);
  *position = wbuf_ ? wbuf_->endPos() + 1 : 0;
  for (const Outstanding& buffer : flushList_) *position = std::max(*position, buffer.endPos + 1);
  return *position > 0;
}

void Inode::FlushAtimeUpdates() {
  client().idleFlusherList_->RunInodeDeferredOp(*this, InodeDeferredOpType::SETATIME);
}

}  // namespace kivo::fs
