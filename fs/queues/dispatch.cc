/*
 * Runs callbacks on queues found by instance and queue number. A callback for the caller's own
 * queue goes straight to its ready list; one for another queue is pushed onto that queue's
 * lock-free inbox, and the push that finds the queue asleep wakes it. Dispatch moves the inbox and
 * the due timers to the ready list, runs them in batches, then sleeps or returns to a host loop
 * that gave a waker. SetMyCpuQid binds a thread to its queue and so belongs before the calls that
 * use it. Callers supply the records, which are linked in place and not copied.
 */
#include "fs/queues/dispatch.h"

#include <unistd.h>

#include <cassert>
#include <climits>
#include <queue>

#include "fs/common/futex.h"
#include "fs/queues/thread_id_db.h"

namespace kivo::fs {
namespace {

using Clock = std::chrono::steady_clock;

constexpr int kBatch = 256;  // callbacks of one pass: a backlog must not hold up timers and sockets
constexpr int kHistory = 8;

constexpr GlobalDispatch::CpuQid kRpcQueues[] = {
    GlobalDispatch::CpuQ_Rpc, GlobalDispatch::CpuQ_Rpc1, GlobalDispatch::CpuQ_Rpc2,
    GlobalDispatch::CpuQ_Rpc3};

// Records in the order they will run; tail counts only while there is a head.
struct Fifo {
  GlobalDispatchWA* head = nullptr;
  GlobalDispatchWA* tail = nullptr;

  void Append(Fifo other) {
    if (!other.head) return;
    (head ? tail->next : head) = other.head;
    tail = other.tail;
  }
  void Append(GlobalDispatchWA* wa) {
    wa->next = nullptr;
    Append({wa, wa});
  }
  GlobalDispatchWA* Pop() { return std::exchange(head, head->next); }
};

struct Timer {
  Clock::time_point due;
  uint64_t order;  // of adding, among equal times
  GlobalDispatchWA* wa;

  // Compares due, then order, so equal times run in the order of adding; order is unique within a
  // queue and wa never decides.
  auto operator<=>(const Timer&) const = default;
};

// One queue. All but Post and the history belongs to the thread that serves it.
class DispatchThreaded {
 public:
  void Post(GlobalDispatchWA* wa) {
    GlobalDispatchWA* top = inbox_.load(std::memory_order_relaxed);
    do {
      wa->next = top == &asleep_ ? nullptr : top;
    } while (!inbox_.compare_exchange_weak(top, wa, std::memory_order_acq_rel,
                                           std::memory_order_relaxed));
    if (top == &asleep_) Wake();
  }

  int History(std::span<CallbackFunc> copy) const {
    // The next slot to be written holds the oldest entry once the ring is full: after 10 callbacks
    // it is slot 2, followed by 3 to 7, 0 and 1. Before that the empty slots are null and passed
    // over.
    uint32_t oldest = ran_.load(std::memory_order_relaxed);
    size_t copied = 0;
    for (uint32_t i = 0; i < kHistory && copied < copy.size(); i++) {
      CallbackFunc cb = history_[(oldest + i) % kHistory].load(std::memory_order_relaxed);
      if (cb) copy[copied++] = cb;
    }
    return static_cast<int>(copied);
  }

  void Append(GlobalDispatchWA* wa) { ready_.Append(wa); }

  void AddTimed(uint64_t delayMillis, GlobalDispatchWA* wa) {
    constexpr uint64_t kLongest = uint64_t{1} << 40;  // 35 years; the clock overflows at 292
    timers_.push({Clock::now() + std::chrono::milliseconds(std::min(delayMillis, kLongest)),
                  timersAdded_++, wa});
  }

  void SetWaker(void (*wake)(void*), void* arg) {
    wake_ = wake;
    wakeArg_ = arg;
  }

  bool Dispatch(bool forever) {
    for (int left = kBatch;;) {
      if (RunPass(&left)) {
        // Work is left over after a full batch: a host loop gets control back to look at its
        // sockets, while a queue without a waker starts the next batch. Of 300 ready callbacks,
        // 256 run first and 44 in the next pass.
        if (wake_) return true;
        left = kBatch;
      } else if (!wake_ && !forever) {
        return false;
      } else if (GoToSleep()) {
        // The queue is now marked asleep, so the next post calls the waker and the host may block.
        // If the mark failed, a post came in and the loop takes it up.
        if (wake_) return false;
        Sleep();
      }
    }
  }

  void MarkAwake() {
    GlobalDispatchWA* asleep = &asleep_;
    inbox_.compare_exchange_strong(asleep, nullptr, std::memory_order_acq_rel);
  }

  bool RunInPlace(bool (*step)(void*), void* arg) {
    GlobalDispatchWA* asleep = &asleep_;
    // Works only on a sleeping queue: otherwise step does not run and the answer is false, the
    // same as when step itself returns false.
    if (!inbox_.compare_exchange_strong(asleep, nullptr, std::memory_order_acq_rel)) return false;
    const uint64_t timersBefore = timersAdded_;
    const bool result = step(arg);
    // The queue's thread still waits by the old state, so it must be woken if step left callbacks
    // or timers, or if a post arrived while the mark was off and so woke nobody.
    if (ready_.head || timersAdded_ != timersBefore || !GoToSleep()) Wake();
    return result;
  }

  int TimeTillFirstEvent() const {
    if (timers_.empty()) return -1;
    // Rounded up, since 0.4 ms cut to 0 would make the caller poll again before the timer is due.
    auto wait = std::chrono::ceil<std::chrono::milliseconds>(timers_.top().due - Clock::now());
    return static_cast<int>(std::clamp<int64_t>(wait.count(), 0, INT_MAX));
  }

 private:
  // Runs up to so many callbacks. Returns whether there are more.
  bool RunPass(int* left) {
    TakeInbox();
    TakeDueTimers();
    [[maybe_unused]] const MustNotWait serving;
    for (; *left > 0 && ready_.head; --*left) {
      // Taken off the list before its callback runs, since the callback may queue the same record
      // again.
      GlobalDispatchWA* wa = ready_.Pop();
      uint32_t ran = ran_.load(std::memory_order_relaxed);
      history_[ran % kHistory].store(wa->cb, std::memory_order_relaxed);
      ran_.store(ran + 1, std::memory_order_relaxed);
      wa->cb(wa->arg, wa->err);
    }
    return ready_.head;
  }

  void TakeInbox() {
    if (!inbox_.load(std::memory_order_relaxed)) return;
    GlobalDispatchWA* newest = inbox_.exchange(nullptr, std::memory_order_acq_rel);
    if (newest == &asleep_) return;
    // The newest post becomes the tail. With A, B, C posted, the chain C, B, A is relinked step by
    // step to A, B, C.
    Fifo posted{nullptr, newest};
    while (newest) {  // the inbox is a stack: turn it over
      GlobalDispatchWA* older = std::exchange(newest->next, posted.head);
      posted.head = std::exchange(newest, older);
    }
    ready_.Append(posted);
  }

  void TakeDueTimers() {
    if (timers_.empty()) return;
    for (auto now = Clock::now(); !timers_.empty() && timers_.top().due <= now; timers_.pop()) {
      ready_.Append(timers_.top().wa);
    }
  }

  // False when something was posted meanwhile.
  bool GoToSleep() {
    GlobalDispatchWA* empty = nullptr;
    return inbox_.compare_exchange_strong(empty, &asleep_, std::memory_order_acq_rel);
  }

  void Sleep() {
    std::unique_lock lock(mutex_);
    // poked_ stays set if Wake comes before the wait begins, so that wake-up is not lost.
    auto poked = [this] { return poked_; };
    if (timers_.empty()) {
      cond_.wait(lock, poked);
    } else {
      cond_.wait_until(lock, timers_.top().due, poked);
    }
    poked_ = false;
  }

  void Wake() {
    if (wake_) return wake_(wakeArg_);
    std::lock_guard lock(mutex_);
    poked_ = true;
    cond_.notify_one();
  }

  Fifo ready_;
  std::priority_queue<Timer, std::vector<Timer>, std::greater<>> timers_;
  uint64_t timersAdded_ = 0;
  void (*wake_)(void*) = nullptr;  // set before the queue first sleeps
  void* wakeArg_ = nullptr;
  std::array<std::atomic<CallbackFunc>, kHistory> history_{};
  std::atomic<uint32_t> ran_ = 0;

  // What was posted, newest first; asleep_ alone while the thread waits, or is about to. So the
  // one post that finds it there wakes the thread, and no other has to.
  alignas(64) std::atomic<GlobalDispatchWA*> inbox_ = nullptr;
  static inline GlobalDispatchWA asleep_;

  std::mutex mutex_;  // guards poked_
  std::condition_variable cond_;
  bool poked_ = false;
};

// Made on first use and never destroyed: threads serve their queues until the process is gone.
DispatchThreaded& Queue(int instance, uint32_t queue) {
  static std::atomic<DispatchThreaded*> g_DispThr[kMaxInstances][kMaxCpuQueues];
  assert(instance >= 0 && instance < kMaxInstances);
  assert(queue >= GlobalDispatch::CpuQ_Min && queue < GlobalDispatch::CpuQ_Max);
  std::atomic<DispatchThreaded*>& slot = g_DispThr[instance][queue];
  if (DispatchThreaded* made = slot.load(std::memory_order_acquire)) return *made;
  auto fresh = std::make_unique<DispatchThreaded>();
  DispatchThreaded* other = nullptr;
  // When two threads race for an empty slot, the loser's queue is deleted and it uses the one now
  // in other.
  return slot.compare_exchange_strong(other, fresh.get()) ? *fresh.release() : *other;
}

DispatchThreaded& MyQueue() {
  CpuQueue mine = MyCpuQueue();
  return Queue(mine.instance, mine.queue);
}

GlobalDispatchWA* Fill(GlobalDispatchWA* wa, CallbackFunc cb, void* arg, int err) {
  wa->cb = cb;
  wa->arg = arg;
  wa->err = err;
  return wa;
}

std::atomic<YormTidDB*> shmYormTidDB = nullptr;

}  // namespace

void ThreadIdDBInit(void* record, int numInstances) {
  // Filled in before the pointer is published, so a thread that sees the record sees the count
  // too.
  static_cast<YormTidDB*>(record)->numInstances = numInstances;
  shmYormTidDB = static_cast<YormTidDB*>(record);
}

void ThreadIdDBSetYormPID(pid_t pid) {
  if (YormTidDB* record = shmYormTidDB) record->yormPid = pid;
}

void GlobalDispatch::ExecuteAt(uint32_t queue, CallbackFunc cb, void* arg, int err,
                               GlobalDispatchWA* wa) {
  ExecuteAt(MyCpuQueue().instance, queue, cb, arg, err, wa);
}

void GlobalDispatch::ExecuteAt(int instance, uint32_t queue, CallbackFunc cb, void* arg, int err,
                               GlobalDispatchWA* wa) {
  Fill(wa, cb, arg, err);
  DispatchThreaded& target = Queue(instance, queue);
  if (MyCpuQueue() == CpuQueue{instance, static_cast<int16_t>(queue)}) {
    target.Append(wa);
  } else {
    target.Post(wa);
  }
}

// The caller's queue is stored before posting, because the callback may run on another thread at
// once and read it.
void GlobalDispatch::SaveCpuQidAndExecuteAt(uint32_t queue, uint16_t* callersQueue, CallbackFunc cb,
                                            void* arg, int err, GlobalDispatchWA* wa) {
  *callersQueue = static_cast<uint16_t>(GetMyQid());
  ExecuteAt(queue, cb, arg, err, wa);
}

void GlobalDispatch::ExecuteBatch(uint32_t queue, GlobalDispatchWA* first, GlobalDispatchWA* last) {
  while (GlobalDispatchWA* wa = first) {
    // next is read first because ExecuteAt rewrites it and may hand the record to another thread.
    // The batch ends at last, whatever last->next holds.
    first = wa == last ? nullptr : wa->next;
    ExecuteAt(queue, wa->cb, wa->arg, wa->err, wa);
  }
}

void GlobalDispatch::Execute(CallbackFunc cb, void* arg, int err, GlobalDispatchWA* wa) {
  MyQueue().Append(Fill(wa, cb, arg, err));
}

void GlobalDispatch::AddTimed(uint64_t delayMillis, CallbackFunc cb, void* arg, int err,
                              GlobalDispatchWA* wa) {
  MyQueue().AddTimed(delayMillis, Fill(wa, cb, arg, err));
}

void GlobalDispatch::SetMyCpuQid(uint32_t queue, int instance, void (*wake)(void*), void* arg) {
  SetMyCpuQueue({instance, static_cast<int16_t>(queue)});
  if (YormTidDB* record = shmYormTidDB) record->tid[instance][queue] = gettid();
  if (wake) MyQueue().SetWaker(wake, arg);
}

GlobalDispatch::CpuQid GlobalDispatch::GetMyQid(int* instance) {
  CpuQueue mine = MyCpuQueue();
  if (instance) *instance = mine.instance;
  return static_cast<CpuQid>(mine.queue);
}

bool GlobalDispatch::Dispatch(bool forever) { return MyQueue().Dispatch(forever); }
int GlobalDispatch::TimeTillFirstEvent() { return MyQueue().TimeTillFirstEvent(); }
void GlobalDispatch::MarkInDispatch() { MyQueue().MarkAwake(); }

bool GlobalDispatch::RunInPlace(int instance, uint32_t queue, bool (*step)(void*), void* arg) {
  const CpuQueue mine = MyCpuQueue();
  // While step runs, this thread passes for the borrowed queue's, so Execute and AddTimed inside
  // it land there.
  SetMyCpuQueue({instance, static_cast<int16_t>(queue)});
  const bool result = MyQueue().RunInPlace(step, arg);
  SetMyCpuQueue(mine);
  return result;
}

int GlobalDispatch::GetDispatchHistory(uint32_t queue, std::span<CallbackFunc> history) {
  return Queue(MyCpuQueue().instance, queue).History(history);
}

uint64_t GlobalDispatch::CurrentTimeMillis(timeval* now) {
  timeval here;
  if (!now) now = &here;
  gettimeofday(now, nullptr);
  return now->tv_sec * 1000 + now->tv_usec / 1000;
}

GlobalDispatch::CpuQid GlobalDispatch::GetRPCQid(int module) {
  assert(module >= 0 && module < static_cast<int>(std::size(kRpcQueues)));
  return kRpcQueues[module];
}

int GlobalDispatch::GetRPCServerIdx(uint32_t queue) {
  // CpuQ_Rpc1 gives 1; CpuQ_Rpc and any queue outside the range give 0.
  return queue >= CpuQ_Rpc1 && queue <= CpuQ_Rpc3 ? queue - CpuQ_Rpc1 + 1 : 0;
}

}  // namespace kivo::fs
