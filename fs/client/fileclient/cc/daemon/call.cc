/*
 * Checks an entry point's arguments, runs its task, and turns the outcome into a return value or
 * callback argument and errno. Blocking and asynchronous calls share the checks and the telling of
 * results. An accepted AsyncCall must be started: dropping it would discard the pending record
 * without a callback.
 */
#include "fs/client/fileclient/cc/daemon/call.h"

#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/client/fileclient/cc/client/process_init.h"

namespace kivo::fs {
namespace {

// The error of the first need that does not hold.
int Unmet(Needs needs, bool isAsync) {
  if (IsForkedChild()) return ENOTCONN;
  for (const Need& need : needs) {
    if (need.holds) continue;
    if (need.otherwise && isAsync) KTRACE(FuseSupportAsync, Err, "%s", need.otherwise);
    if (need.otherwise && !isAsync) KTRACE(LibHdfsApiSupport, Err, "%s", need.otherwise);
    return need.err;
  }
  return 0;
}

// The needs come first, so a listed null fs gives its own error and log line. The handle check can
// change errno, which is why both kinds of call save it beforehand.
int Unmet(hdfsFS fs, Needs needs, bool isAsync) {
  if (int err = Unmet(needs, isAsync)) return err;
  return GetKivClntFromFS(fs) ? 0 : errno;
}

bool Counts(ResultForm form) { return form == kCountOrMinusOne || form == kCountOrNegated; }

int TellError(ResultForm form, int err) {
  if (form != kCode) errno = err;
  if (form == kCode || form == kCodeAndErrno) return err;
  return form == kOne ? 1 : form == kCountOrNegated ? -err : -1;
}

// What the daemon gets for the result of a task.
int Tell(ResultForms forms, int result) {
  // Comes before the refusal test, so that a count above 1 << 30 is not taken for a refusal.
  if (Counts(forms.failed)) return result >= 0 ? result : TellError(forms.failed, -result);
  if (result == 0) return forms.failed == kCodeAndErrno ? errno = 0 : 0;
  // For example, AsRefusal(22) arrives as 1073741846 and is told as 22 in the refused form.
  if (result > kRefusalBit) return TellError(forms.refused, result - kRefusalBit);
  return TellError(forms.failed, PositiveCode(result));
}

}  // namespace

Call::Call(hdfsFS fs, ResultForms forms, Needs needs)
    : fs_(fs), forms_(forms), err_(Unmet(fs, needs, /*isAsync=*/false)) {}

int Call::Wait(Task<int> task) {
  // Blocking a client queue's own thread could hold up the very work it waits for. The error is
  // negative, as count forms expect.
  if (Counts(forms_.failed) && KivoThreadPool::IsOnClientQueue()) return Result(-EDEADLK);
  return Result(op().Wait(std::move(task)));
}

int Call::Result(int err) const {
  errno = errnoBefore_;
  return err_ != 0 ? TellError(forms_.refused, err_) : Tell(forms_, err);
}

AsyncCall::AsyncCall(hdfsFS fs, Caller caller, ResultForms forms, AsyncWASlabs::Slab* slab,
                     Needs needs) {
  const int errnoBefore = errno;
  const int err = Unmet(fs, needs, /*isAsync=*/true);
  errno = errnoBefore;
  if (err == 0 && !caller.client) caller.client = fs->client.get();
  Begin(err, {caller, forms, slab, nullptr});
}

AsyncCall::AsyncCall(Caller caller, ResultForms forms, Needs needs) {
  Begin(Unmet(needs, /*isAsync=*/true), {caller, forms, nullptr, nullptr});
}

void AsyncCall::Begin(int err, Pending pending) {
  const Caller caller = pending.caller;
  if (!caller.cb) {
    KTRACE(FuseSupportAsync, Err, "callback is NULL");
    return;
  }
  // This runs the callback inside the constructor, before the entry point returns.
  if (err != 0) return caller.cb(caller.cbArg, TellError(pending.forms.refused, err));
  pending.op = AllocateWA(pending.slab);
  if (KivClient* client = caller.client) {
    std::optional<ScopedIdentity> asProcess;
    if (!caller.creds) asProcess.emplace(std::nullopt);
    pending.op->Enter(*client, static_cast<const CredentialsMsg*>(caller.creds));
  }
  pending_ = std::make_unique<Pending>(std::move(pending));
}

void AsyncCall::StartOn(uint32_t queue, Task<int> task) {
  // Ended takes ownership and may run before Start returns, so `pending` must not be touched after
  // that.
  Pending* pending = pending_.release();
  pending->op->Start(queue, std::move(task), &Ended, pending, {.postFirst = true});
}

void AsyncCall::StartClose(hdfsFile handle, const Fid& file, Task<int> task) {
  Pending* pending = pending_.release();
  pending->closed.reset(handle);
  pending->op->Start(QueueOf(file), std::move(task), &Ended, pending);
}

void AsyncCall::Ended(void* arg, int result) {
  // Held until the end of the scope, so a closed handle outlives the callback, while the Op is
  // freed before it.
  const std::unique_ptr<Pending> pending(static_cast<Pending*>(arg));
  FreeWA(pending->slab, pending->op);
  pending->caller.cb(pending->caller.cbArg, Tell(pending->forms, result));
}

}  // namespace kivo::fs
