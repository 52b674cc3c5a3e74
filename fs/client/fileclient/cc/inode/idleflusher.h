// What a client does about files that nobody is busy with: it sends writes that have gathered for a
// while, and has servers set times. One thread, from the first such thing on.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/periodic_thread.h"

namespace kivo::fs {

// The times of a file that the client has its server set: the time of the last change, which a
// write to a further chunk does not change, and that of the last access.
enum class InodeDeferredOpType : uint8_t { SETMTIME, SETATIME };

class IdleFlusherList {
 public:
  explicit IdleFlusherList(KivClient& client) : client_(client) {}
  // The client closes. Returns when everything that was written is sent. Operations that set times
  // may still be under way: the client waits for them.
  void Close();

  // ---- Buffers that more may be written to

  // Notes that an inode has one. Returns a number by which to take it off again.
  uint64_t Append(Inode& inode);
  void Remove(uint64_t id);

  // ---- Times

  // Has the server set a time in a while, in the name of the user who caused it: once for all that
  // happens until then.
  void EnqueueInodeDeferredOp(Inode& inode, InodeDeferredOpType type, Asker user);
  // Has it set now if that is pending, and returns when no request to do so is under way.
  Task<int> RunInodeDeferredOp(Op& op, Inode& inode, InodeDeferredOpType type);

  // What the thread does every second.
  void RunIdleFlusher();

 private:
  struct IdleBuffer {
    InodeRef inode;
    uint32_t timestamp;  // in seconds
  };
  struct InodeDeferredOp {
    InodeRef inode;
    InodeDeferredOpType type;
    Asker user;
    uint32_t since;  // in seconds
  };
  using Ops = std::map<uint64_t, InodeDeferredOp>;

  bool Start();
  // Start with what has waited for so long.
  void FlushIdleBuffers(uint32_t minSecs);
  void RunDeferredOps(uint32_t minSecs);
  InodeDeferredOp Take(Ops::iterator pending);
  Task<int> Process(Op& op, InodeDeferredOp job);

  KivClient& client_;
  std::once_flag started_;
  PeriodicThread thread_;
  std::atomic<bool> isRunning_ = false;

  std::mutex idleListLock_;  // guards the buffers, by their numbers: the oldest first
  std::map<uint64_t, IdleBuffer> idleBuffers_;
  uint64_t lastIdleId_ = 0;

  std::mutex
      deferredOpLock_;  // guards what is pending, the oldest first, and what inodes have of it
  Ops deferredOps_;
  uint64_t lastOpId_ = 0;
  Condition opDone_;
};

}  // namespace kivo::fs
