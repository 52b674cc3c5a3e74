/*
 * Drives a chain of coroutines from one flat loop. Run resumes whatever frame its Step names;
 * Begin puts an awaited task there, Ended its parent, and parking leaves it empty, which ends the
 * loop. Wake then makes Run go on, through a futex for a blocked thread or a post of Resume to the
 * home queue.
 */
#include "fs/queues/task.h"

#include <new>

#include "fs/common/futex.h"
#include "fs/common/memory/sanitizer.h"
#include "fs/common/thread.h"

namespace kivo::fs {

void* TaskPromise::Allocate(Driver* driver, size_t size) {
  using Block = Driver::Block;
  // Rounds up and adds a header: with a Block of 16 bytes, a frame of 100 takes 112 + 16 = 128.
  size = (size + 2 * sizeof(Block) - 1) / sizeof(Block) * sizeof(Block);
  if (kChecksAddresses || !driver || size > sizeof(driver->room_) - driver->used_) {
    return new (::operator new(size)) Block{nullptr, 0, false} + 1;
  }
  Block* block = new (driver->room_ + driver->used_) Block{driver, driver->top_, false};
  driver->top_ = driver->used_;
  driver->used_ += size;
  return block + 1;
}

void TaskPromise::operator delete(void* frame) {
  Driver::Block* block = static_cast<Driver::Block*>(frame) - 1;
  Driver* driver = block->owner;
  if (!driver) return ::operator delete(block);
  // A frame that isn't the newest is only marked; its room comes back once all frames above it are
  // freed, too.
  block->isFree = true;
  while (driver->used_ != 0) {
    const auto* top = reinterpret_cast<Driver::Block*>(driver->room_ + driver->top_);
    if (!top->isFree) break;
    driver->used_ = std::exchange(driver->top_, top->below);
  }
}

void TaskPromise::Begin(Driver* driver, std::coroutine_handle<> self,
                        std::coroutine_handle<> parent) {
  driver_ = driver;
  parent_ = parent;
  if (parent) driver->step_->frame = self;
}

void TaskPromise::Ended() { *driver_->step_ = {parent_, !parent_}; }

void Driver::SetRoot(Task<int> task) {
  root_ = std::move(task);
  parked_ = root_.frame_;
  if (parked_) root_.frame_.promise().Begin(this, parked_, {});
}

#pragma GCC diagnostic push
#ifndef __clang__
#pragma GCC diagnostic ignored "-Wdangling-pointer"  // every Run sets step_ anew
#endif
bool Driver::Run() {
  // A task that was ready from the start has no frame and counts as ended at once. After a park
  // only this local may be read: another thread may already run the operation.
  Step step{parked_, !parked_};
  step_ = &step;
  while (const auto frame = std::exchange(step.frame, {})) frame.resume();
  return step.ended;
}
#pragma GCC diagnostic pop

int Driver::Wait(Task<int> task) {
  const NotCancelled untilTheEnd;  // coroutines can't be unwound
  home_ = 0;
  SetRoot(std::move(task));
  // A wake-up that comes before the sleep leaves woken_ at 1, and the futex, which expects 0,
  // returns at once.
  while (!Run()) {
    while (!woken_.exchange(0, std::memory_order_acquire)) Futex(&woken_, FUTEX_WAIT, 0);
  }
  return root_.await_resume();
}

void Driver::Start(uint32_t home, Task<int> task, CallbackFunc done, void* arg, bool postFirst) {
  const NotCancelled untilItParks;
  home_ = home;
  done_ = done;
  doneArg_ = arg;
  SetRoot(std::move(task));
  postFirst ? Wake(this, 0) : Resume(this, 0);
}

bool Driver::IsAtHome() const { return MyCpuQueue() == CpuQueue{0, static_cast<int16_t>(home_)}; }

void Driver::Wake(void* arg, int err) {
  auto* driver = static_cast<Driver*>(arg);
  if (!driver->waits()) {
    return GlobalDispatch::ExecuteAt(0, driver->home_, &Resume, driver, err, &driver->post_);
  }
  driver->wokenWith_ = err;
  // The address is taken first: after the store the waiting thread may finish and destroy the
  // driver.
  std::atomic<uint32_t>* woken = &driver->woken_;
  woken->store(1, std::memory_order_release);
  Futex(woken, FUTEX_WAKE, 1);
}

void Driver::Resume(void* arg, int err) {
  auto* driver = static_cast<Driver*>(arg);
  driver->wokenWith_ = err;
  if (!driver->Run()) return;
  const int result = driver->root_.await_resume();
  // Must precede done_, which may free the driver or start it again with a new home.
  driver->home_ = 0;
  driver->done_(driver->doneArg_, result);
}

void AddAsyncWaiter(WaiterWA* waiter, WaiterWA** list, CallbackFunc cb, void* cbarg, uint32_t qid) {
  waiter->cb = cb;
  waiter->cbarg = cbarg;
  waiter->qid = qid;
  waiter->next = std::exchange(*list, waiter);
}

void WakeupAsyncWaiters(void* list, int err) {
  for (auto* next = static_cast<WaiterWA*>(list); next;) {
    WaiterWA* waiter = next;
    // Read before the callback, which may end the waiter's life.
    next = std::exchange(waiter->next, nullptr);
    if (waiter->qid == 0) {
      waiter->cb(waiter->cbarg, err);
    } else {
      GlobalDispatch::ExecuteAt(0, waiter->qid, waiter->cb, waiter->cbarg, err, &waiter->globWA);
    }
  }
}

void Condition::Remove(WaiterWA* waiter) {
  WaiterWA** link = &waiters_;
  while (*link && *link != waiter) link = &(*link)->next;
  if (*link) *link = waiter->next;
}

// So operations of one queue that wait their turn keep their order.
void Condition::WakeOldestFirst() {
  WaiterWA* oldest = nullptr;
  // Turns 3, 2, 1 into 1, 2, 3 and empties waiters_ before any callback runs, so whoever waits
  // anew is left for the next NotifyAll.
  while (WaiterWA* waiter = waiters_) {
    waiters_ = std::exchange(waiter->next, oldest);
    oldest = waiter;
  }
  WakeupAsyncWaiters(oldest, 0);
}

}  // namespace kivo::fs
