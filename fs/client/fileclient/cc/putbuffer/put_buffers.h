// The put buffers of all a client's tables. Its periodic flusher sends those that have grown old,
// and the client does not end before the last is done.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <unordered_set>

#include "fs/client/fileclient/cc/base/capability.h"
#include "fs/common/periodic_thread.h"

namespace kivo::fs {

class Inode;

class PutBuffers : public Capability<PutBuffers> {
 public:
  // Once; a later call tries again if the thread could not be had.
  void StartPeriodicFlusher();

  // ---- For the tables' writers. The first two are called under a writer's mutex.

  void PutBufferMade(Inode& table);
  void PutBuffersGone(Inode& table);
  void PutBufferDone();  // which has let go of its table

 protected:
  // When the client begins to close, all that is buffered is sent; at its end that is waited for.
  void BeginClosePutBuffers() { periodicFlusher_.Wake(); }
  void ClosePutBuffers();

 private:
  void PeriodicFlusher();

  std::mutex availMtx_;                 // guards what follows
  std::unordered_set<Inode*> writing_;  // the tables that have buffers, which hold them
  int numPutBuffers_ = 0;
  std::condition_variable noPutBuffers_;
  std::atomic<bool> periodicFlusherStarted_ = false;  // also read without it
  PeriodicThread periodicFlusher_;
};

}  // namespace kivo::fs
