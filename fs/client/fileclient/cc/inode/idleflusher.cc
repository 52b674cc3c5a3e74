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
  const uint32_t egid = user.gids().empty() ? kNoGroup : user.gids(0);
  {
    std::lock_guard lock(deferredOpLock_);
    Inode::DeferredOp& state = inode.deferredOps_[static_cast<size_t>(type)];
    if (state.pending != 0) return;  // that one is yet to be sent and covers this change, too
    state.pending = ++lastOpId_;
    deferredOps_.emplace(lastOpId_, InodeDeferredOp{InodeRef::Of(inode), type, user.uid(), egid,
                                                    NowSecs() + kDelaySecs});
  }
  if (!Start()) RunInodeDeferredOp(inode, type);
}

void IdleFlusherList::RunInodeDeferredOp(Inode& inode, InodeDeferredOpType type) {
  std::unique_lock lock(deferredOpLock_);
  const Inode::DeferredOp& state = inode.deferredOps_[static_cast<size_t>(type)];
  opDone_.wait(lock, [&] { return state.running == 0; });
  if (state.pending != 0) Process(lock, deferredOps_.find(state.pending));
}

void IdleFlusherList::RunDeferredOps(uint32_t expiredBefore) {
  for (;;) {
    std::unique_lock lock(deferredOpLock_);
    const auto oldest = deferredOps_.begin();
    if (oldest == deferredOps_.end() || oldest->second.expiryTime >= expiredBefore) return;
    Process(lock, oldest);
  }
}

// Takes an operation off and carries it out. Releases the lock.
void IdleFlusherList::Process(std::unique_lock<std::mutex>& lock, Ops::iterator pending) {
  auto taken = deferredOps_.extract(pending);
  InodeDeferredOp& op = taken.mapped();
  Inode::DeferredOp& state = op.inode->deferredOps_[static_cast<size_t>(op.type)];
  state.pending = 0;
  ++state.running;
  lock.unlock();
  {
    const ScopedIdentity asUser(op.uid, op.egid);
    if (op.type == InodeDeferredOpType::SETMTIME) {
      op.inode->SetMtime();
    } else if (op.inode->isAtimeUpdateNeeded()) {
      op.inode->SetAtime();
    }
  }
  lock.lock();
  --state.running;
  opDone_.notify_all();
  op.inode.ResetUnlessLast();
  lock.unlock();
}

void Inode::SetMtime() {
  SetattrRequest request;
  SetattrResponse response;
  primaryFid_.Put(request.mutable_node());
  request.mutable_sattr()->set_setservermtime(true);
  request.mutable_sattr()->set_setserverctime(true);
  request.set_needrespattrs(true);
  request.set_checkpermsforowner(true);
  if (int err = CallFileServer(client(), {SetattrSUProc, "SetattrSUProc", primaryFid_, true},
                               &request, &response)) {
    KTRACE(Client, Err, "Setting mtime for fid %s failed with err %d", primaryFid_.Text().c_str(),
           err);
    return;
  }
  UpdateFattrMTime(response.attr());
}

void Inode::SetAtime() {
  if (int err = client().DoUpdateAtime(primaryFid_)) {
    KTRACE(Client, Err, "Update Atime for fid %s Failed with err %d", primaryFid_.Text().c_str(),
           err);
  }
}

bool Inode::isAtimeUpdateNeeded() {
  KivClntFileAttr attr;
  const int err = client().GetAttr(primaryFid_, &attr);
  if (err == 0) return attr.atimeUpdateNeeded;
  if (err != ESTALE) {
    KTRACE(Client, Err, "getattr failed: rpc error %s(%d) for file %s", STRERROR(err), err,
           primaryFid_.Text().c_str());
  }
  return false;
}

}  // namespace kivo::fs
