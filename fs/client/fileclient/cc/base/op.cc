/*
 * Drives a client operation, a coroutine, in one of two ways: Wait runs it to its end on the
 * calling thread, Start runs it from a home queue and calls back. Enter comes first and settles
 * the client and the user. Steps such as Delay, Send and RunBlocking ask waits() which way it is:
 * one blocks its thread, the other parks the coroutine. Driver::Wake then goes on at home,
 * Driver::Resume on the thread that calls it.
 */
#include "fs/client/fileclient/cc/base/op.h"

#include <algorithm>
#include <cerrno>
#include <vector>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/step_threads.h"
#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_workarea.h"

namespace kivo::fs {
namespace {

constexpr uint32_t kNoHomeYet = UINT32_MAX;  // between Enter and Start

}  // namespace

void Op::Enter(KivClient& client, const CredentialsMsg* creds) {
  client_ = &client;
  home_ = kNoHomeYet;
  if (creds) return ActAs(*creds);
  TakeThreadsIdentity();
}

void Op::Enter(KivClient& client, const Asker& asker) {
  client_ = &client;
  home_ = kNoHomeYet;
  actsForThread_ = false;
  asker_ = asker;
  hasAsked_ = false;
  filled_ = nullptr;
}

void Op::Enter(const Op& parent) {
  client_ = parent.client_;
  home_ = kNoHomeYet;
  if (parent.actsForThread_) return TakeThreadsIdentity();
  actsForThread_ = false;
  asker_ = parent.asker_;
  hasAsked_ = parent.hasAsked_;
  filled_ = nullptr;
}

// False means that the callback has already had its error, so the caller just returns.
// EnterCounting differs in giving that error as a negative number.
bool Enter(Op* wa, KivClient& client, const CredentialsMsg* creds, CallbackFunc cb, void* arg) {
  if (wa) {
    wa->Enter(client, creds);
  } else {
    cb(arg, EINVAL);
  }
  return wa;
}

bool EnterCounting(Op* wa, KivClient& client, const CredentialsMsg* creds, CallbackFunc cb,
                   void* arg) {
  if (!wa) cb(arg, -EINVAL);
  return wa && Enter(wa, client, creds, cb, arg);
}

void Op::TakeThreadsIdentity() {
  actsForThread_ = false;
  asker_ = {SaveThreadLocalUserInfo(), nullptr};
  hasAsked_ = false;
  filled_ = nullptr;
}

int Op::Wait(Task<int> task) {
  // Blocking a queue's thread could hold up the very work that it waits for. A task that is
  // already done needs no wait and passes.
  if (!task.await_ready() && KivoThreadPool::IsOnClientQueue()) return EDEADLK;
  stop_ = StopsWith::Current();
  return Driver::Wait(std::move(task));
}

void Op::Start(uint32_t home, Task<int> task, CallbackFunc cb, void* arg, StartOptions options) {
  // Taken here, on the caller's thread, since the task may run on others.
  if (actsForThread_) TakeThreadsIdentity();
  cbarg = arg;
  callback_ = {cb, arg};
  endsOnExecutor_ = options.endOnExecutor;
  asIfWaiting_ = options.asIfWaiting;
  readsAhead_ = options.readsAhead;
  stop_ = options.stop;
  if (client_) {
    client_->startedOps_.fetch_add(1, std::memory_order_relaxed);
    if (!task.await_ready() && !IsUserKnown()) task = LookUpUserFirst(std::move(task));
  }
  Driver::Start(home, std::move(task), &Ended, this, options.postFirst);
}

// The client is let go first: the callback may be its last user.
void Op::Ended(void* driver, int result) {
  auto* op = static_cast<Op*>(driver);
  if (op->client_) op->client_->startedOps_.fetch_sub(1, std::memory_order_release);
  if (op->endsOnExecutor_) return AsyncTaskExecutor::SubmitTask(&op->callback_, result);
  // The callback may delete the operation, as Delete does, so nothing of it is touched afterwards.
  op->callback_.func(op->callback_.arg, result);
}

int Op::StartAndWait(uint32_t home, Task<int> task) {
  if (KivoThreadPool::IsOnClientQueue()) return EDEADLK;
  // The operation runs on its queue while a second Driver parks on this thread and gets the result
  // through Wake. `sleep` captures by reference, which holds because Wait returns only after the
  // operation has ended.
  const auto sleep = [&](Driver& thread) -> Task<int> {
    const StartOptions options{.asIfWaiting = true, .stop = StopsWith::Current()};
    co_return co_await thread.Park(
        [&] { Start(home, std::move(task), &Driver::Wake, &thread, options); });
  };
  Driver thread;
  return thread.Wait(sleep(thread));
}

void Op::Delete(void* op, int) { delete static_cast<Op*>(op); }

uint32_t GetYormCpuQid(uint32_t hash) {
  return ClientCpuQYorm1 + hash % KivoThreadPool::NumFileQueues();
}

uint32_t DivaQueue(bool needsMaster) {
  KivoThreadPool::NumFileQueues();  // starts these, too
  return needsMaster ? ClientCpuQMasterDIVA : ClientCpuQSlaveDIVA;
}

uint32_t MyQueueOr(uint32_t other) {
  const CpuQueue mine = MyCpuQueue();
  return mine.instance == 0 && mine.queue != 0 ? mine.queue : other;
}

Task<int> GoHome(Op& op) {
  if (op.waits() || op.IsAtHome()) co_return 0;
  co_return co_await op.Park([&op] { Driver::Wake(&op, 0); });
}

Task<int> GoAside(Op& op) {
  if (!op.readsAhead()) co_return 0;
  co_return co_await op.Park([&op] {
    // Where no calculation thread takes it, it goes on at home.
    if (!RunCalculation({&Driver::Resume, static_cast<Driver*>(&op)})) Driver::Wake(&op, 0);
  });
}

Task<int> Delay(Op& op, std::chrono::milliseconds time, const std::atomic<bool>* stop, Here here) {
  using std::chrono::milliseconds;
  if (time.count() <= 0) co_return 0;
  // A wait without a flag of its own ends when the client closes.
  if (!stop && op.hasClient()) stop = &op.client().closeInProgress;
  if (op.waits()) {
    const StopsWith ends(op.stop());  // what stores may run on a thread that merely fetches
    SleepFor(time, stop);
    co_return 0;
  }
  if (!op.IsAtHome()) (void)co_await GoHome(op);
  if (SkipSleep(time, stop)) time = milliseconds(1);
  // A timer cannot be cut short, so `stop` is looked at between short ones.
  while (time.count() > 0 && !(stop && *stop) && !op.IsStopped()) {
    // 500 ms become 200, 200 and 100, so a stop is noticed at the end of the slice under way. The
    // result is 0 then, too.
    const milliseconds slice = std::min(time, milliseconds(200));
    time -= slice;
    (void)co_await op.Park(
        [&] { GlobalDispatch::AddTimed(slice.count(), &Driver::Resume, &op, 0, op.timer()); },
        here);
  }
  co_return 0;
}

Task<int> Send(Op& op, RpcBinding* binding, uint16_t programId, uint16_t procedureId,
               const google::protobuf::MessageLite* request,
               google::protobuf::MessageLite* response, RpcCallOptions options, Here here) {
  options.stop = op.stop();
  if (op.waits()) {
    co_return RpcThr::SendRequest(binding, programId, procedureId, request, response, options);
  }
  // The answer comes to the queue that sends. A thread without one need not go home first: then it
  // comes on the RPC thread, which passes it on.
  const bool hasQueue = GlobalDispatch::IsServed(GlobalDispatch::GetMyQid());
  if (hasQueue && !op.IsAtHome()) (void)co_await GoHome(op);
  const CallbackFunc answered = hasQueue || op.readsAhead() ? &Driver::Resume : &Driver::Wake;
  // In the coroutine's frame, so that it lives until the answer is in.
  RpcWorkArea wa;
  co_return co_await op.Park(
      [&] {
        binding->SendRequest(programId, procedureId, request, response, answered, &op, &wa,
                             options);
      },
      here);
}

Task<int> RunBlocking(Op& op, std::function<int()> step, bool othersWait, Here here) {
  auto run = [&] {
    const Op::OnThread asUser(op);
    const StopsWith ends(op.stop());
    return step();
  };
  if (op.waits()) co_return run();
  // Wake comes last: the coroutine may then go on at once on another thread, and its frame, which
  // holds both lambdas, may be gone.
  auto runAndWake = [&] { Driver::Wake(&op, run()); };
  const AsyncTask task{[](void* arg, int) { (*static_cast<decltype(runAndWake)*>(arg))(); },
                       &runAndWake};
  co_return co_await op.Park([&] { RunStep(task, othersWait); }, here);
}

namespace {

// What the children of one Parallel share. All of them run on their parent's queue.
struct Team {
  Task<int> Work(Op& op) {
    // No lock is needed, since the children take turns on one queue. With n = 5 and a width of 2
    // they begin 0 and 1, and the one that ends first takes 2. After an error no further index is
    // begun, but those under way still end, and the first error stays.
    while (err == 0 && next < n) {
      const int result = co_await (*each)(op, next++);
      if (err == 0) err = result;
    }
    co_return err;
  }
  static void Ended(void* arg, int) {
    auto* team = static_cast<Team*>(arg);
    // `parked` is null while the parent still starts children; it then sees for itself that none
    // is left.
    if (--team->running == 0 && team->parked) Driver::Wake(team->parked, 0);
  }

  const std::function<Task<int>(Op&, size_t)>* each;
  size_t n;
  size_t next = 0;
  size_t running = 0;
  int err = 0;
  Driver* parked = nullptr;
};

}  // namespace

Task<int> RunParallel(Op& op, size_t n, size_t width, std::function<Task<int>(Op&, size_t)> each,
                      Here here) {
  Team team{&each, n};
  // This also covers n = 0, which gives 0 without a call, and a width of 0, which counts as one.
  if (op.waits() || std::min(n, width) <= 1) co_return co_await team.Work(op);
  (void)co_await GoHome(op);
  // Never resized, as the children are known by address once started.
  std::vector<Op> children(std::min(n, width));
  // Set in full before the first start, as a child that ends early already counts it down.
  team.running = children.size();
  for (Op& child : children) {
    child.Enter(op);
    child.Start(op.home(), team.Work(child), &Team::Ended, &team,
                {.asIfWaiting = op.hasBlockingRules(), .stop = op.stop()});
  }
  team.parked = &op;
  if (team.running != 0) (void)co_await op.Park([] {}, here);
  co_return team.err;
}

}  // namespace kivo::fs
