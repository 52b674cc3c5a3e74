// How an operation that is of no use any more leaves a condition that others may not fulfil soon.
#pragma once

#include <atomic>
#include <mutex>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/queues/intrusive_list.h"

namespace kivo::fs {

// An operation that waits for a condition or for its own `stop`, whichever comes first.
struct StoppableWaiter : ListNode<struct StoppableWaiters> {
  explicit StoppableWaiter(Op& op) : op(&op), stop(op.stop()) {}
  static void Wake(void* waiter, int) {
    auto* self = static_cast<StoppableWaiter*>(waiter);
    if (!self->isWoken.exchange(true)) Driver::Wake(self->op, 0);
  }
  void Leave();

  Driver* const op;
  const std::atomic<bool>* const stop;
  std::atomic<bool> isWoken = false;
  WaiterWA inCondition;
};

// Guards the list of all that wait so. It comes after the mutex of any condition.
std::mutex& StoppableWaitersMutex();
// With that mutex held. False, and the waiter is not listed, when its flag is set already.
bool ListStoppable(StoppableWaiter* waiter);
// A part of WakeSleepers.
void WakeStopped();

// As condition.Wait, but gives ECANCELED, with the lock held, once the operation's `stop` is set.
template <class Mutex>
Task<int> WaitUnlessStopped(Op& op, Condition& condition, std::unique_lock<Mutex>& lock,
                            Here here = Here::current()) {
  if (!op.stop()) co_return co_await condition.Wait(op, lock, here);
  StoppableWaiter me(op);
  std::mutex& list = StoppableWaitersMutex();
  list.lock();
  if (!ListStoppable(&me)) {
    list.unlock();
    co_return ECANCELED;
  }
  condition.Add(&me.inCondition, &StoppableWaiter::Wake, &me);
  Mutex* mutex = lock.mutex();
  const auto leaveLocks = [mutex, &list] {
    list.unlock();
    mutex->unlock();
  };
  (void)co_await op.Park(leaveLocks, here);
  mutex->lock();
  condition.Remove(&me.inCondition);
  me.Leave();
  co_return op.IsStopped() ? ECANCELED : 0;
}

}  // namespace kivo::fs
