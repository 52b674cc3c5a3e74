#include "fs/rpc/rpc_call.h"

#include <cerrno>

#include "fs/common/futex.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs {
namespace {

enum : uint32_t { kUnderWay, kOver, kSleeps };  // what RpcWorkArea::over_ holds

// Waits for the end of the call. The first thing that a woken thread does is to wake others, two
// at most: waking takes longer than all that the RPC thread does for a call.
int Wait(RpcWorkArea* wa) {
  uint32_t state = kUnderWay;
  wa->over_.compare_exchange_strong(state, kSleeps, std::memory_order_acquire);
  while (wa->over_.load(std::memory_order_acquire) != kOver) Futex(&wa->over_, FUTEX_WAIT, kSleeps);
  for (std::atomic<uint32_t>* other : wa->wakes_) {
    if (other) Futex(other, FUTEX_WAKE, 1);
  }
  return wa->err;
}

// A near server answers sooner than a thread falls asleep and is woken. So who has called such a
// server several times in a row first looks for the answer for a moment. Only one thread at a time
// does: more would keep each other, and the RPC thread, from work.
class ShortWait {
 public:
  explicit ShortWait(const RpcBinding* server) {
    if (std::exchange(lastServer_, server) != server) quickOnes_ = 0;
  }
  ~ShortWait() {
    const auto quick = looked_ ? kMoment : kMoment + kWaking;
    quickOnes_ = Clock::now() < start_ + quick ? quickOnes_ + 1 : 0;
  }

  void LookFor(const std::atomic<uint32_t>& over) {
    static std::atomic<bool> someoneLooks = false;
    if (quickOnes_ < kInARow || someoneLooks.exchange(true, std::memory_order_relaxed)) return;
    looked_ = true;
    while (over.load(std::memory_order_relaxed) != kOver && Clock::now() < start_ + kMoment) {
    }
    someoneLooks.store(false, std::memory_order_relaxed);
  }

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::microseconds kMoment{25}, kWaking{15};
  static constexpr uint32_t kInARow = 16;

  static inline thread_local const RpcBinding* lastServer_ = nullptr;
  static inline thread_local uint32_t quickOnes_ = 0;  // its last calls that were so short

  const Clock::time_point start_ = Clock::now();
  bool looked_ = false;
};

}  // namespace

void RpcThr::WakeCallers(List<RpcWorkArea, InRpcQueue>* callers) {
  RpcWorkArea* waker = callers->front();
  if (!waker) return;
  std::atomic<uint32_t>* const first = &waker->over_;
  for (RpcWorkArea* wa = waker; (wa = callers->next(wa));) {
    if (!waker->wakes_[0]) {
      waker->wakes_[0] = &wa->over_;
    } else {
      waker->wakes_[1] = &wa->over_;
      waker = callers->next(waker);
    }
  }
  // Once it is told, a thread may return, and its record be gone. Waking takes no more than the
  // address that it waited at, and nobody minds when it does so no longer. Those whom it wakes are
  // told before it is, since it may be awake: too early a wake-up would be their last.
  uint32_t before = kUnderWay;
  while (RpcWorkArea* wa = callers->back()) {
    wa->LeaveQueue();
    before = wa->over_.exchange(kOver, std::memory_order_acq_rel);
  }
  if (before == kSleeps) Futex(first, FUTEX_WAKE, 1);
}

int RpcThr::SendRequest(RpcBinding* binding, uint16_t programId, uint16_t procedureId,
                        const google::protobuf::MessageLite* request,
                        google::protobuf::MessageLite* response, const RpcCallOptions& options) {
  if (GlobalDispatch::GetMyQid() == GlobalDispatch::GetRPCQid(binding->moduleIdx())) return EDEADLK;
  RpcWorkArea wa;
  binding->StartCall(programId, procedureId, request, response, nullptr, nullptr, 0, &wa, options);
  ShortWait wait(binding);
  wait.LookFor(wa.over_);
  return Wait(&wa);
}

void RpcThr::SendRequest(RpcBinding* binding, uint16_t programId, uint16_t procedureId,
                         const google::protobuf::MessageLite* request,
                         google::protobuf::MessageLite* response, CallbackFunc done, void* arg,
                         const RpcCallOptions& options) {
  struct Call {
    Call(CallbackFunc done, void* arg) : done(done), arg(arg) {}
    CallbackFunc done;
    void* arg;
    RpcWorkArea wa;
  };
  auto* call = new Call(done, arg);
  auto end = [](void* arg, int err) {
    auto* call = static_cast<Call*>(arg);
    auto [done, doneArg] = std::pair(call->done, call->arg);
    delete call;
    done(doneArg, err);
  };
  // On no queue in particular: where the reply is read.
  binding->StartCall(programId, procedureId, request, response, end, call, 0, &call->wa, options);
}

int RpcThr::GetData(RpcBinding* binding, RpcCallContext* context, std::span<const iovec> buffers) {
  RpcWorkArea wa;
  binding->GetData(context, buffers, nullptr, nullptr, &wa);
  return Wait(&wa);
}

int RpcThr::SendReply(RpcBinding* binding, RpcCallContext* context,
                      const google::protobuf::MessageLite* reply, std::span<const iovec> data,
                      bool replyWithEBusy) {
  CountReply(binding, context, replyWithEBusy);
  RpcWorkArea wa;
  binding->SendReply(context, reply, nullptr, nullptr, &wa, data);
  return Wait(&wa);
}

void RpcThr::CloseBinding(RpcBinding* binding) {
  RpcWorkArea wa;
  binding->CloseBinding(nullptr, nullptr, &wa);
  Wait(&wa);
}

int RpcThr::RunOnModule(int module, const std::function<int()>& step) {
  const uint32_t queue = GlobalDispatch::GetRPCQid(module);
  if (GlobalDispatch::GetMyQid() == queue) return step();
  struct Step {
    const std::function<int()>& run;
    RpcWorkArea wa = {};
  } posted{.run = step};
  auto run = [](void* arg, int) {
    auto* posted = static_cast<Step*>(arg);
    posted->wa.err = posted->run();
    List<RpcWorkArea, InRpcQueue> caller;
    caller.push_back(&posted->wa);
    WakeCallers(&caller);
  };
  GlobalDispatch::ExecuteAt(queue, run, &posted, 0, &posted.wa.globalWA);
  return Wait(&posted.wa);
}

}  // namespace kivo::fs
