#include "fs/client/fileclient/cc/inode/idleflusher.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {

// Returns whether there is a thread.
bool IdleFlusherList::Start() {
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
  std::call_once(started_, [] {});
  isRunning_ = false;  // times are set at once from now on
  thread_.Stop();
  FlushIdleBuffers(UINT32_MAX);
  client_.itab_->WaitForBuffers();
  RunDeferredOps(UINT32_MAX);
}

void IdleFlusherList::RunIdleFlusher() {
  const KivClientInitParams& settings = ClientSettings();
  const uint32_t now = NowSecs();
  if (settings.idleFlusherEnabled) FlushIdleBuffers(now - settings.idleFlusherTimeout);
  RunDeferredOps(now);
}

// ---- Buffers

uint64_t IdleFlusherList::Append(Inode& inode) {
  Start();
  std::lock_guard lock(idleListLock_);
  idleBuffers_.emplace(++lastIdleId_, IdleBuffer{InodeRef::Of(inode), NowSecs()});
  return lastIdleId_;
}

void IdleFlusherList::Remove(uint64_t id) {
  std::lock_guard lock(idleListLock_);
  idleBuffers_.erase(id);
}

void IdleFlusherList::FlushIdleBuffers(uint32_t listedUntil) {
  for (;;) {
    std::unique_lock lock(idleListLock_);
    const auto oldest = idleBuffers_.begin();
    if (oldest == idleBuffers_.end() || oldest->second.timestamp > listedUntil) return;
    auto taken = idleBuffers_.extract(oldest);
    lock.unlock();
    if (Inode::FlushIdleBuffer(std::move(taken.mapped().inode), taken.key())) g_WriteQueue.Wait();
  }
}

// ---- Times

void IdleFlusherList::EnqueueInodeDeferredOp(Inode& inode, InodeDeferredOpType type,
                                             const CredentialsMsg& user) {
  constexpr uint32_t kDelaySecs = 3;
  {
    std::lock_guard lock(deferredOpLock_);
    Inode::DeferredOp& state = inode.deferredOps_[static_cast<size_t>(type)];
    if (state.pending != 0) return;  // that one is yet to be sent and covers this change, too
    state.pending = ++lastOpId_;
    deferredOps_.emplace(
        lastOpId_, InodeDeferredOp{InodeRef::Of(inode), type,
                                   std::make_shared<CredentialsMsg>(user), NowSecs() + kDelaySecs});
  }
  if (Start()) return;
  Op op(client_);
  (void)op.Wait(RunInodeDeferredOp(op, inode, type));  // else the file's close does it
}

Task<int> IdleFlusherList::RunInodeDeferredOp(Op& op, Inode& inode, InodeDeferredOpType type) {
  std::unique_lock lock(deferredOpLock_);
  const Inode::DeferredOp& state = inode.deferredOps_[static_cast<size_t>(type)];
  while (state.running != 0) (void)co_await opDone_.Wait(op, lock);
  if (state.pending == 0) co_return 0;
  co_return co_await Process(op, lock, deferredOps_.find(state.pending));
}

void IdleFlusherList::RunDeferredOps(uint32_t expiredBefore) {
  Op op(client_);
  for (;;) {
    std::unique_lock lock(deferredOpLock_);
    const auto oldest = deferredOps_.begin();
    if (oldest == deferredOps_.end() || oldest->second.expiryTime >= expiredBefore) return;
    if (op.Wait(Process(op, lock, oldest)) != 0) return;
  }
}

// Takes an operation off and carries it out. Releases the lock.
Task<int> IdleFlusherList::Process(Op& op, std::unique_lock<std::mutex>& lock,
                                   Ops::iterator pending) {
  InodeDeferredOp job = std::move(pending->second);
  deferredOps_.erase(pending);
  Inode::DeferredOp& state = job.inode->deferredOps_[static_cast<size_t>(job.type)];
  state.pending = 0;
  ++state.running;
  lock.unlock();
  const Op::ActingAs asUser(op, *job.user);
  if (job.type == InodeDeferredOpType::SETMTIME) {
    (void)co_await job.inode->SetMtime(op);
  } else {
    const bool isNeeded = co_await job.inode->isAtimeUpdateNeeded(op);
    if (isNeeded) (void)co_await job.inode->SetAtime(op);
  }
  lock.lock();
  --state.running;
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
  const int err = co_await ops::DoUpdateAtime(op, primaryFid_);
  if (err != 0) {
    KTRACE(Client, Err, "Update Atime for fid %s Failed with err %d", primaryFid_.Text().c_str(),
           err);
  }
  co_return err;
}

Task<int> Inode::isAtimeUpdateNeeded(Op& op) { return ops::IsAtimeUpdateNeeded(op, primaryFid_); }

}  // namespace kivo::fs
