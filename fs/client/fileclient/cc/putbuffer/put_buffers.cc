/*
 * Counts a client's put buffers and has a thread seal the old ones every second. A table stays in
 * writing_ until PutBuffersGone, but a buffer counts until PutBufferDone, so those still being
 * sent hold up ClosePutBuffers too. The thread is stopped once the count is zero.
 */
#include "fs/client/fileclient/cc/putbuffer/put_buffers.h"

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/putbuffer/table_writer.h"
#include "fs/client/fileclient/cc/table/table_settings.h"
#include "fs/common/errors.h"
#include "fs/common/futex.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

void PutBuffers::StartPeriodicFlusher() {
  if (periodicFlusherStarted_) return;
  std::lock_guard lock(availMtx_);
  // Another caller may have started the thread while this one waited for the lock.
  if (periodicFlusherStarted_) return;
  const int err =
      periodicFlusher_.Start("PutFlusher", std::chrono::seconds(1), [this] { PeriodicFlusher(); });
  periodicFlusherStarted_ = err == 0;
  if (err != 0) {
    KTRACE(Client, Err, "StartPeriodicFlusher: Flusher start failed %s (%d)", STRERROR(err), err);
  }
}

void PutBuffers::PeriodicFlusher() {
  std::vector<InodeRef> tables;
  {
    // The references outlast the lock. Sealing under it could deadlock, as writers call in here
    // holding their own mutex.
    std::lock_guard lock(availMtx_);
    for (Inode* table : writing_) tables.push_back(InodeRef::Of(*table));
  }
  const uint32_t interval = client().closeInProgress ? 0 : PUT_BUFFER_PERIODIC_FLUSH_INTERVAL();
  for (const InodeRef& table : tables) TableWriter::Of(*table).SealOlderThan(interval);
}

void PutBuffers::PutBufferMade(Inode& table) {
  std::lock_guard lock(availMtx_);
  writing_.insert(&table);
  ++numPutBuffers_;
}

void PutBuffers::PutBuffersGone(Inode& table) {
  std::lock_guard lock(availMtx_);
  writing_.erase(&table);
}

void PutBuffers::PutBufferDone() {
  std::lock_guard lock(availMtx_);
  if (--numPutBuffers_ == 0) noPutBuffers_.notify_all();
}

// A callback may put more rows meanwhile.
void PutBuffers::ClosePutBuffers() {
  std::unique_lock lock(availMtx_);
  while (numPutBuffers_ > 0) {
    // PeriodicFlusher locks this same mutex.
    lock.unlock();
    PeriodicFlusher();
    lock.lock();
    MayWaitHere();
    // The wait is short so that the next round seals buffers made meanwhile.
    noPutBuffers_.wait_for(lock, std::chrono::milliseconds(100),
                           [&] { return numPutBuffers_ == 0; });
  }
  lock.unlock();
  periodicFlusher_.Stop();
}

}  // namespace kivo::fs
