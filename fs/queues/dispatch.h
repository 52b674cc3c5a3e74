// The dispatcher: numbered queues on which every callback and timer of the library runs.
//
// One thread serves a queue, and only that thread runs the queue's callbacks, so what a queue
// owns needs no lock. Any thread may post. Posting allocates nothing, cannot fail, and keeps the
// order of each poster; the record belongs to the poster, as a rule inside its own work area:
//
//   GlobalDispatch::ExecuteAt(GlobalDispatch::CpuQ_FS, &Step, this, 0, &wa_);
//
// A callback must not block: what waits posts itself again, or sets a timer.
#pragma once

#include <sys/time.h>

#include <cstdint>
#include <span>

#include "fs/common/callback.h"
#include "fs/common/cpu_queue.h"

namespace kivo::fs {

// One posted or delayed callback. The poster leaves it alone until the callback has started; from
// then on it may be posted again, or freed.
struct GlobalDispatchWA {
  GlobalDispatchWA* next;
  CallbackFunc cb;
  void* arg;
  int err;
};

class GlobalDispatch {
 public:
  // Queue 0 is no queue: it is what a thread bound to none reads.
  enum CpuQid : uint32_t {
    CpuQ_Min = 1,
    CpuQ_Rpc = 1,  // RPC module 0
    CpuQ_IOMgr1,
    CpuQ_FS,
    CpuQ_IOMgr,
    CpuQ_DBMain,
    CpuQ_DBHelper1,
    CpuQ_DBHelper2,
    CpuQ_DBHelper3,
    CpuQ_DBHelperMax = CpuQ_DBHelper3,
    CpuQ_DBFlush1,
    CpuQ_DBFlush2,
    CpuQ_DBFlush3,
    CpuQ_DBFlush4,
    CpuQ_DBFlush5,
    CpuQ_DBFlush6,
    CpuQ_DBFlushMax = CpuQ_DBFlush6,
    CpuQ_Compress1,
    CpuQ_Compress2,
    CpuQ_Compress3,
    CpuQ_Compress4,
    CpuQ_Compress5,
    CpuQ_CompressMax = CpuQ_Compress5,
    CpuQ_SysCalls,
    CpuQ_SysCalls1,
    CpuQ_SysCalls2,
    CpuQ_SysCallsMAX = CpuQ_SysCalls2,
    CpuQ_ExtInstance,
    CpuQ_Rpc1,  // RPC modules 1 to 3
    CpuQ_Rpc2,
    CpuQ_Rpc3,
    CpuQ_Kafka,
    CpuQ_Rdma,
    CpuQ_RdmaLstn,
    CpuQ_RdmaFreen,
    CpuQ_Max,
  };

  // Runs cb(arg, err) on a queue of the calling thread's instance, or of the instance named.
  static void ExecuteAt(uint32_t queue, CallbackFunc cb, void* arg, int err, GlobalDispatchWA* wa);
  static void ExecuteAt(int instance, uint32_t queue, CallbackFunc cb, void* arg, int err,
                        GlobalDispatchWA* wa);
  // Also tells the calling thread's queue, so that the answer can come back to it.
  static void SaveCpuQidAndExecuteAt(uint32_t queue, uint16_t* callersQueue, CallbackFunc cb,
                                     void* arg, int err, GlobalDispatchWA* wa);
  // Posts records that the caller has filled and linked, in their order.
  static void ExecuteBatch(uint32_t queue, GlobalDispatchWA* first, GlobalDispatchWA* last);

  // On the calling thread's own queue: soon, or once the delay is over, never before.
  // Timers due at the same time run in the order they were added.
  static void Execute(CallbackFunc cb, void* arg, int err, GlobalDispatchWA* wa);
  static void AddTimed(uint64_t delayMillis, CallbackFunc cb, void* arg, int err,
                       GlobalDispatchWA* wa);

  // Binds the calling thread to a queue, which no other thread may serve; queue 0 only labels it
  // with the instance. A thread that sleeps in an event wait of its own passes wake: a post that
  // finds the queue asleep calls wake(arg) on the poster's thread.
  static void SetMyCpuQid(uint32_t queue, int instance = 0, void (*wake)(void* arg) = nullptr,
                          void* arg = nullptr);
  static CpuQid GetMyQid(int* instance = nullptr);
  // Whether what is posted to the queue of a thread ever runs. Flushers serve no queue though they
  // are bound to one, and no more do threads that are bound to none.
  static bool IsServed(uint32_t queue) {
    return queue != 0 && (queue < CpuQ_DBFlush1 || queue > CpuQ_DBFlushMax);
  }

  // Serves the calling thread's queue, for ever or until nothing is left to run; false then.
  // A thread with a wake of its own comes back in any case: true says that more is to run, false
  // that the queue now counts as asleep.
  static bool Dispatch(bool forever);
  // How long the event wait after that may last, in milliseconds; -1 without timers.
  static int TimeTillFirstEvent();
  // The event wait is over: posts need no wake-up until the queue has run dry again.
  static void MarkInDispatch();
  // If another thread's queue sleeps, runs the step on the calling thread in its place. The caller
  // holds a lock without which that thread can't leave its event wait. What the step posts is left
  // to the queue's thread. False when nothing has run; else what the step returns.
  static bool RunInPlace(int instance, uint32_t queue, bool (*step)(void* arg), void* arg);

  // The callbacks that a queue of the calling thread's instance ran last, oldest first.
  static int GetDispatchHistory(uint32_t queue, std::span<CallbackFunc> history);

  // The time of day in milliseconds.
  static uint64_t CurrentTimeMillis(timeval* now = nullptr);

  // The queue of an RPC module, 0 to 3, and the module of a queue: 0 for all but the RPC queues.
  static CpuQid GetRPCQid(int module);
  static int GetRPCServerIdx(uint32_t queue);
};

}  // namespace kivo::fs
