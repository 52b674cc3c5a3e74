/*
 * Keeps one list of the operations that wait with a stop flag, and wakes those whose flag is set.
 */
#include "fs/client/fileclient/cc/base/stop_wait.h"

namespace kivo::fs {

static List<StoppableWaiter, StoppableWaiters>& Waiters() {
  static auto* list = new List<StoppableWaiter, StoppableWaiters>;
  return *list;
}

std::mutex& StoppableWaitersMutex() {
  static auto* mutex = new std::mutex;
  return *mutex;
}

bool ListStoppable(StoppableWaiter* waiter) {
  // Checked under the mutex that WakeStopped takes, so a flag set later finds the waiter listed
  // when WakeStopped runs.
  if (*waiter->stop) return false;
  Waiters().push_back(waiter);
  return true;
}

void StoppableWaiter::Leave() {
  std::lock_guard lock(StoppableWaitersMutex());
  ListNode<StoppableWaiters>::Unlink();
}

void WakeStopped() {
  std::lock_guard lock(StoppableWaitersMutex());
  for (StoppableWaiter* waiter = Waiters().front(); waiter; waiter = Waiters().next(waiter)) {
    if (*waiter->stop) StoppableWaiter::Wake(waiter, 0);
  }
}

}  // namespace kivo::fs
