// Coroutines that run in two ways: to their end on a thread that waits, or on a dispatcher queue,
// which they leave free whenever they have to wait.
//
//   Task<int> Fetch(Driver& op, Key key) {
//     if (int err = co_await Locate(op, key)) co_return err;
//     ...
//   }
//   int err = op.Wait(Fetch(op, key));            // blocks
//   op.Start(queue, Fetch(op, key), done, arg);   // calls back
//
// A task does nothing until it is awaited. So the task given to Start takes by value what its
// caller does not keep, and a plain function must not return a task that refers to its locals.
//
// g++ 12 translates several uses of co_await wrongly: it stands only as a whole right-hand side,
// after co_return or after (void), and a temporary with a destructor gets a name before it.
#pragma once

#include <atomic>
#include <coroutine>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <mutex>
#include <source_location>
#include <type_traits>
#include <utility>

#include "fs/common/callback.h"
#include "fs/common/memory/work_area_pool.h"
#include "fs/queues/dispatch.h"

namespace kivo::fs {

class Driver;

// What the frame of every task holds.
class TaskPromise {
 public:
  // The frame comes from the first Driver among the coroutine's arguments.
  template <class... Args>
  static void* operator new(size_t size, Args&... args) {
    Driver* driver = nullptr;
    ((driver = driver ? driver : AsDriver(args)), ...);
    return Allocate(driver, size);
  }
  static void operator delete(void* frame);

  std::suspend_always initial_suspend() noexcept { return {}; }
  struct End : std::suspend_always {
    void await_suspend(std::coroutine_handle<>) noexcept { promise->Ended(); }
    TaskPromise* promise;
  };
  End final_suspend() noexcept { return {{}, this}; }
  void unhandled_exception() { std::terminate(); }

  // Has the driver go on with this frame, and when that has ended with the one that awaits it.
  void Begin(Driver* driver, std::coroutine_handle<> self, std::coroutine_handle<> parent);
  Driver* driver() const { return driver_; }

 private:
  template <class Arg>
  static Driver* AsDriver(Arg& arg) {
    if constexpr (std::is_convertible_v<Arg*, Driver*>) return &arg;
    return nullptr;
  }
  static void* Allocate(Driver* driver, size_t size);
  void Ended();

  Driver* driver_ = nullptr;
  std::coroutine_handle<> parent_;
};

template <class T>
class [[nodiscard]] Task {
 public:
  struct promise_type : TaskPromise {
    Task get_return_object() { return Task(Frame::from_promise(*this)); }
    void return_value(T value) { result = std::move(value); }
    T result{};
  };

  Task() = default;
  // One that is over already, and costs no frame: for a plain function that finds its answer in a
  // cache and returns a coroutine's task otherwise.
  static Task Ready(T result) {
    Task task;
    task.result_ = std::move(result);
    return task;
  }
  Task(Task&& other) noexcept
      : frame_(std::exchange(other.frame_, {})), result_(std::move(other.result_)) {}
  Task& operator=(Task&& other) noexcept {
    std::swap(frame_, other.frame_);
    std::swap(result_, other.result_);
    return *this;
  }
  ~Task() {
    if (frame_) frame_.destroy();
  }

  bool await_ready() const noexcept { return !frame_; }
  template <class Promise>
  void await_suspend(std::coroutine_handle<Promise> parent) noexcept {
    frame_.promise().Begin(parent.promise().driver(), frame_, parent);
  }
  [[nodiscard]] T await_resume() {
    if (frame_) {
      result_ = std::move(frame_.promise().result);
      std::exchange(frame_, {}).destroy();
    }
    return std::move(result_);
  }

 private:
  friend class Driver;
  using Frame = std::coroutine_handle<promise_type>;
  explicit Task(Frame frame) : frame_(frame) {}

  Frame frame_;
  T result_{};
};

// Runs one operation, on one thread at a time; then it can run another.
class Driver {
 public:
  Driver() {}  // leaves the room for frames as it is
  Driver(const Driver&) = delete;
  Driver& operator=(const Driver&) = delete;

  // Runs the task to its end on the calling thread.
  [[nodiscard]] int Wait(Task<int> task);
  // Runs it here until it first parks, and from then on on the queue `home`; with `postFirst` all
  // of it there, and never inside this call. done(arg, result) comes where the task ends, once its
  // frame is gone: it may free the driver, or use it again.
  void Start(uint32_t home, Task<int> task, CallbackFunc done, void* arg, bool postFirst = false);

  // Whether a thread waits for the operation, and may be put to sleep.
  bool waits() const { return home_ == 0; }
  uint32_t home() const { return home_; }
  bool IsAtHome() const;

  // To be awaited: suspends the operation, then calls launch(), which sees to it that Wake or
  // Resume is called once. Their `err` is the result. From that call on the operation may be
  // running elsewhere, so `launch` touches nothing of it afterwards.
  template <class Launch>
  auto Park(Launch launch, std::source_location here = std::source_location::current()) {
    static_assert(std::is_trivially_copyable_v<Launch>, "capture by reference");
    dbgInfo.Record(here);
    return Parking<Launch>{{}, this, launch};
  }
  // Both are callbacks, whose argument is the Driver. Any thread may wake, with locks held. Resume
  // goes on inside the call: only for a callback that the home queue runs, or a thread without one.
  static void Wake(void* driver, int err);
  static void Resume(void* driver, int err);

  // For the operation's timer, while it is parked.
  GlobalDispatchWA* timer() { return &post_; }

  WADebugInfo dbgInfo;  // where it last parked

 protected:
  uint32_t home_ = 0;

 private:
  friend class TaskPromise;

  template <class Launch>
  struct Parking : std::suspend_always {
    void await_suspend(std::coroutine_handle<> frame) {
      driver->parked_ = frame;
      Launch copy = launch;  // this one is a part of the frame
      copy();
    }
    [[nodiscard]] int await_resume() const { return driver->wokenWith_; }

    Driver* driver;
    Launch launch;
  };

  // What to do next. It is on the stack of the thread that runs the operation, so that this thread
  // touches the driver no more once the operation is parked. Frames do not resume each other:
  // without optimisation that would grow the stack with every await.
  struct Step {
    std::coroutine_handle<> frame;
    bool ended = false;
  };
  // Heads every frame.
  struct alignas(std::max_align_t) Block {
    Driver* owner;  // null on the heap
    uint32_t below;
    bool isFree;
  };

  void SetRoot(Task<int> task);
  bool Run();  // until it parks, or ends: true then

  Step* step_ = nullptr;
  std::coroutine_handle<> parked_;
  int wokenWith_ = 0;
  std::atomic<uint32_t> woken_ = 0;  // what a waiting thread sleeps on
  CallbackFunc done_ = nullptr;
  void* doneArg_ = nullptr;
  GlobalDispatchWA post_;

  // Frames, last in, first out; the heap serves when it is full.
  uint32_t top_ = 0;  // where the newest begins
  uint32_t used_ = 0;
  alignas(Block) std::byte room_[4096];
  Task<int> root_;
};

// ---- Waiting for what others do

// A waiter in a list, which the list's owner guards with a lock. It stays until its callback
// starts.
struct WaiterWA {
  WaiterWA* next = nullptr;
  CallbackFunc cb = nullptr;
  void* cbarg = nullptr;
  uint32_t qid = 0;  // where cb runs; 0: inside WakeupAsyncWaiters
  GlobalDispatchWA globWA;
};
void AddAsyncWaiter(WaiterWA* waiter, WaiterWA** list, CallbackFunc cb, void* cbarg, uint32_t qid);
// Posts all waiters of a list that was taken from its owner, the newest first.
void WakeupAsyncWaiters(void* list, int err);

// A condition variable for operations of both kinds. One mutex guards it, held for every call.
//
//   while (busy_) (void)co_await idle_.Wait(op, lock);
class Condition {
 public:
  // Gives the lock up meanwhile, and may take it again on another thread.
  template <class Mutex>
  Task<int> Wait(Driver& op, std::unique_lock<Mutex>& lock,
                 std::source_location here = std::source_location::current()) {
    WaiterWA waiter;
    AddAsyncWaiter(&waiter, &waiters_, &Driver::Wake, &op, 0);
    Mutex* mutex = lock.mutex();  // the unique_lock would write to itself after unlocking
    (void)co_await op.Park([mutex] { mutex->unlock(); }, here);
    mutex->lock();
    co_return 0;
  }
  // For a thread that runs no operation.
  template <class Mutex, class Predicate>
  void WaitUntil(std::unique_lock<Mutex>& lock, Predicate isOver) {
    while (!isOver()) {
      Driver driver;
      (void)driver.Wait(Wait(driver, lock));
    }
  }

  void NotifyAll() {
    if (waiters_) WakeOldestFirst();
  }

  // For a waiter that something else may wake, too: cb(arg, 0) runs in NotifyAll, unless the waiter
  // is removed before.
  void Add(WaiterWA* waiter, CallbackFunc cb, void* arg) {
    AddAsyncWaiter(waiter, &waiters_, cb, arg, 0);
  }
  void Remove(WaiterWA* waiter);

 private:
  void WakeOldestFirst();

  WaiterWA* waiters_ = nullptr;
};

}  // namespace kivo::fs
