/*
 * Carries out work that was put off: it sends write buffers that have lain idle and has servers
 * set file times. Both kinds wait in maps under growing numbers, so the first entry is the oldest
 * and a pass can end at the first that is too young. Jobs are taken out under a lock and started
 * after it is released, each with an Op of its own. For times, the inode's `pending` and `running`
 * tell under the same lock what is queued and what is under way.
 */
#include "fs/client/fileclient/cc/inode/idleflusher.h"

#include <algorithm>
#include <vector>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {

// So long a time that is to be set waits for further changes, and it must be over.
constexpr uint32_t kDelaySecs = 3;

// What the thread starts goes on without it: a server that does not answer holds up only its files.
constexpr StartOptions kAsIfWaiting{.asIfWaiting = true};

// Returns whether there is a thread.
bool IdleFlusherList::Start() {
  // The start is tried once. If it fails, this and all later calls return false, and times are set
  // without the thread.
  std::call_once(started_, [&] {
    if (int err =
            thread_.Start("IdleFlusher", std::chrono::seconds(1), [&] { RunIdleFlusher(); })) {
      KTRACE(Client, Err, "Error while starting idle flusher: %s(%d)", STRERROR(err), err);
    } else {
      isRunning_ = true;
    }
  });
  return isRunning_;
}

void IdleFlusherList::Close() {
  // Uses up the flag, so that no later Start can make a thread, and waits for one that is just
  // being made.
  std::call_once(started_, [] {});
  isRunning_ = false;  // times are set at once from now on
  thread_.Stop();
  // With 0 no entry is too young, so all go.
  FlushIdleBuffers(0);
  client_.itab_->WaitForBuffers();
  RunDeferredOps(0);
}

void IdleFlusherList::RunIdleFlusher() {
  const KivClientInitParams& settings = ClientSettings();
  // The parameter is unsigned: a timeout of -1 would become 4294967295, and no buffer would ever
  // be old enough.
  if (settings.idleFlusherEnabled) FlushIdleBuffers(std::max(settings.idleFlusherTimeout, 0));
  // Whole seconds are compared, so one more is needed. A change at 10.9 is noted as 10, and at
  // 13.0 the difference is 3 though only 2.1 seconds have passed.
  RunDeferredOps(kDelaySecs + 1);
}

// ---- Buffers

uint64_t IdleFlusherList::Append(Inode& inode) {
  // The result doesn't matter here: without a thread the entry stays until Remove or Close.
  Start();
  std::lock_guard lock(idleListLock_);
  idleBuffers_.emplace(++lastIdleId_, IdleBuffer{InodeRef::Of(inode), NowSecs()});
  return lastIdleId_;
}

void IdleFlusherList::Remove(uint64_t id) {
  std::lock_guard lock(idleListLock_);
  // Does nothing if the flusher has already taken the entry.
  idleBuffers_.erase(id);
}

void IdleFlusherList::FlushIdleBuffers(uint32_t minSecs) {
  for (;;) {
    std::unique_lock lock(idleListLock_);
    const auto oldest = idleBuffers_.begin();
    if (oldest == idleBuffers_.end() || NowSecs() - oldest->second.timestamp < minSecs) return;
    // Once extracted, the entry belongs to this thread alone, and a Remove with its number no
    // longer finds it.
    auto taken = idleBuffers_.extract(oldest);
    lock.unlock();
    InodeRef& inode = taken.mapped().inode;
    // Read before the call below, whose arguments may be evaluated in any order, one of them
    // moving the reference away.
    const uint32_t home = QueueOf(inode->primaryFid_);
    // Nobody waits for it here, so it lives on the heap and its callback deletes it.
    Op* op = new Op(client_);
    op->Start(home, Inode::FlushIdleBuffer(*op, std::move(inode), taken.key()), &Op::Delete, op,
              kAsIfWaiting);
  }
}

// ---- Times

void IdleFlusherList::EnqueueInodeDeferredOp(Inode& inode, InodeDeferredOpType type, Asker user) {
  {
    std::lock_guard lock(deferredOpLock_);
    Inode::DeferredOp& state = inode.deferredOps_[static_cast<size_t>(type)];
    if (state.pending != 0) return;  // that one is yet to be sent and covers this change, too
    state.pending = ++lastOpId_;
    deferredOps_.emplace(lastOpId_,
                         InodeDeferredOp{InodeRef::Of(inode), type, std::move(user), NowSecs()});
  }
  // Outside the lock, which RunInodeDeferredOp takes itself. The operation is queued even without
  // a thread, so that both ways go through Take.
  if (Start()) return;
  Op op(client_);
  (void)op.Wait(RunInodeDeferredOp(op, inode, type));  // else the file's close does it
}

Task<int> IdleFlusherList::RunInodeDeferredOp(Op& op, Inode& inode, InodeDeferredOpType type) {
  std::unique_lock lock(deferredOpLock_);
  const Inode::DeferredOp& state = inode.deferredOps_[static_cast<size_t>(type)];
  while (state.running != 0) (void)co_await opDone_.Wait(op, lock);
  // Looked at only after the wait, during which somebody else may have taken the operation.
  if (state.pending == 0) co_return 0;
  InodeDeferredOp job = Take(deferredOps_.find(state.pending));
  lock.unlock();
  Task<int> process = Process(op, std::move(job));
  co_return co_await std::move(process);
}

void IdleFlusherList::RunDeferredOps(uint32_t minSecs) {
  // Gathered first and started later, because Process needs the same lock when it ends.
  std::vector<InodeDeferredOp> due;
  {
    std::lock_guard lock(deferredOpLock_);
    for (auto next = deferredOps_.begin();
         next != deferredOps_.end() && NowSecs() - next->second.since >= minSecs;) {
      // Steps on before Take erases the entry, which invalidates no other iterator.
      const auto pending = next++;
      const InodeDeferredOp& job = pending->second;
      // A server that does not answer gets no second request for the same file, but at the close.
      const bool isUnderWay = job.inode->deferredOps_[static_cast<size_t>(job.type)].running != 0;
      // What is passed over stays pending, and the next pass looks at it again. At the close a
      // second one may start beside the first, which is why `running` is a count.
      if (!isUnderWay || minSecs == 0) due.push_back(Take(pending));
    }
  }
  for (InodeDeferredOp& job : due) {
    const uint32_t home = QueueOf(job.inode->primaryFid_);
    Op* op = new Op(client_);
    op->Start(home, Process(*op, std::move(job)), &Op::Delete, op, kAsIfWaiting);
  }
}

// Takes an operation off, with the lock held. The caller has it carried out.
IdleFlusherList::InodeDeferredOp IdleFlusherList::Take(Ops::iterator pending) {
  InodeDeferredOp job = std::move(pending->second);
  deferredOps_.erase(pending);
  Inode::DeferredOp& state = job.inode->deferredOps_[static_cast<size_t>(job.type)];
  // From here on a new change queues an operation of its own, since the one taken may reach the
  // server too early to cover it. Both fields change under one lock, so a waiter can't find the
  // operation neither pending nor running.
  state.pending = 0;
  ++state.running;
  return job;
}

Task<int> IdleFlusherList::Process(Op& op, InodeDeferredOp job) {
  // Lasts to the end of the task: the requests go out as the user who caused the change, whoever
  // runs them.
  const Op::ActingAs asUser(op, job.user);
  if (job.type == InodeDeferredOpType::SETMTIME) {
    (void)co_await job.inode->SetMtime(op);
  } else {
    const bool isNeeded = co_await job.inode->isAtimeUpdateNeeded(op);
    if (isNeeded) (void)co_await job.inode->SetAtime(op);
  }
  std::unique_lock lock(deferredOpLock_);
  // Reached after failures too, whose results are dropped above. Otherwise those who wait for
  // `running` to become 0 would wait forever.
  --job.inode->deferredOps_[static_cast<size_t>(job.type)].running;
  opDone_.NotifyAll();
  job.inode.ResetUnlessLast();
  lock.unlock();
  (void)co_await job.inode.Release(op);
  co_return 0;
}

Task<int> Inode::SetMtime(Op& op) {
  SetattrRequest request;
  SetattrResponse response;
  primaryFid_.Put(request.mutable_node());
  request.mutable_sattr()->set_setservermtime(true);
  request.mutable_sattr()->set_setserverctime(true);
  // The server's clock sets the time, so the client learns it from the reply alone.
  request.set_needrespattrs(true);
  request.set_checkpermsforowner(true);
  const FsCall call{SetattrSUProc, "SetattrSUProc", primaryFid_, true};
  if (int err = co_await CallFileServer(op, call, &request, &response)) {
    KTRACE(Client, Err, "Setting mtime for fid %s failed with err %d", primaryFid_.Text().c_str(),
           err);
    co_return err;
  }
  UpdateFattrMTime(response.attr());
  co_return 0;
}

Task<int> Inode::SetAtime(Op& op) {
  // The attributes here stay as they are; only the error is logged and passed on.
  const int err = co_await ops::DoUpdateAtime(op, primaryFid_);
  if (err != 0) {
    KTRACE(Client, Err, "Update Atime for fid %s Failed with err %d", primaryFid_.Text().c_str(),
           err);
  }
  co_return err;
}

Task<int> Inode::isAtimeUpdateNeeded(Op& op) { return ops::IsAtimeUpdateNeeded(op, primaryFid_); }

}  // namespace kivo::fs
