#include "fs/rpc/event_loop.h"

#include <poll.h>
#include <sys/eventfd.h>

#include "fs/common/futex.h"
#include "fs/common/thread.h"
#include "fs/queues/dispatch.h"
#include "fs/rpc/rpc_trace.h"

namespace kivo::fs {

int EventLoop::Init() {
  epoll_.Reset(epoll_create1(EPOLL_CLOEXEC));
  if (!epoll_) return rpctrace::SystemError("epoll create", errno);
  wakeUp_.Reset(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  if (!wakeUp_) return errno;
  return Add(wakeUp_.get(), nullptr);
}

int EventLoop::Add(int socket, SocketHandler* handler) {
  epoll_event event{.events = EPOLLIN | EPOLLOUT | EPOLLRDHUP | EPOLLET, .data = {.ptr = handler}};
  return epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, socket, &event) ? errno : 0;
}

int EventLoop::AddLevelTriggered(int socket, SocketHandler* handler) {
  epoll_event event{.events = EPOLLIN | EPOLLRDHUP, .data = {.ptr = handler}};
  return epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, socket, &event) ? errno : 0;
}

void EventLoop::Remove(int socket, SocketHandler* handler) {
  // Closing would not do: while a child that the host has forked holds the socket, epoll does too.
  epoll_ctl(epoll_.get(), EPOLL_CTL_DEL, socket, nullptr);
  for (int i = 0; i < ready_; i++) {
    if (events_[i].data.ptr == handler) events_[i].data.ptr = nullptr;
  }
}

// Every write is an edge, so nobody has to read the eventfd. A host's thread that ended here would
// leave the loop asleep for good: the next ones that post take it for awake.
void EventLoop::Wake() {
  const NotCancelled untilItIsAwake;
  eventfd_write(wakeUp_.get(), 1);
}

bool EventLoop::RunInPlace(int instance, uint32_t queue, bool (*step)(void*), void* arg) {
  const NotCancelled inTheLoopsPlace;
  const std::unique_lock lock(awake_, std::try_to_lock);
  return lock && GlobalDispatch::RunInPlace(instance, queue, step, arg);
}

void EventLoop::Run() {
  [[maybe_unused]] const MustNotWait serving;
  for (std::unique_lock lock(awake_);;) {
    const int wait = GlobalDispatch::Dispatch(true) ? 0 : GlobalDispatch::TimeTillFirstEvent();
    lock.unlock();
    const int ready = epoll_wait(epoll_.get(), events_.data(), events_.size(), wait);
    if (ready < 0 && errno != EINTR) {
      RPC_LOG("*** epoll failed %d, error %d %s", ready, errno, strerror(errno));
      poll(nullptr, 0, 100);  // it will fail again: spare the host a busy thread
    }
    lock.lock();
    ready_ = ready;
    GlobalDispatch::MarkInDispatch();
    for (int i = 0; i < ready_; i++) {
      if (void* handler = events_[i].data.ptr) {
        static_cast<SocketHandler*>(handler)->SocketReady(events_[i].events);
      }
    }
    ready_ = 0;
  }
}

}  // namespace kivo::fs
