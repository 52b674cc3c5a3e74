// The event loop of an RPC module: one thread that serves the module's dispatcher queue and its
// sockets in turn, so that neither needs a lock.
#pragma once

#include <sys/epoll.h>

#include <array>
#include <mutex>

#include "fs/common/unique_fd.h"

namespace kivo::fs {

// The owner of a socket. Told of the socket's readiness on the loop's thread.
class SocketHandler {
 public:
  // events are epoll's: EPOLLIN, EPOLLOUT, EPOLLERR, EPOLLHUP, EPOLLRDHUP, often several at once.
  // Readiness is reported when it changes, not while it lasts: read until nothing is left, write
  // until the socket is full. The handler may remove and delete itself, or any other.
  virtual void SocketReady(uint32_t events) = 0;

 protected:
  ~SocketHandler() = default;
};

class EventLoop {
 public:
  [[nodiscard]] int Init();

  // Serves the calling thread's dispatcher queue and the sockets until the process ends. The queue
  // must have been bound with a wake-up that calls Wake.
  [[noreturn]] void Run();

  // Ends the loop's wait. From any thread.
  void Wake();

  // While the loop waits, and its queue sleeps, runs a step that belongs there on the calling
  // thread, which is quicker than to wake the loop's: see GlobalDispatch::RunInPlace. A socket that
  // it removes may still be reported once, before what it has posted runs. From any thread.
  bool RunInPlace(int instance, uint32_t queue, bool (*step)(void* arg), void* arg);

  // A socket is added once, for reading and writing alike, and stays until it is removed. Only
  // then may it be closed and its handler deleted: what was reported of it meanwhile is dropped.
  [[nodiscard]] int Add(int socket, SocketHandler* handler);
  // Reported for as long as there is something to read.
  [[nodiscard]] int AddLevelTriggered(int socket, SocketHandler* handler);
  void Remove(int socket, SocketHandler* handler);

 private:
  // Held by the loop's thread except while it waits, and by a thread that runs a step in its place.
  std::mutex awake_;
  UniqueFd epoll_;
  UniqueFd wakeUp_;  // an eventfd
  std::array<epoll_event, 64> events_;
  int ready_ = 0;  // how many of events_ the last wait has filled
};

}  // namespace kivo::fs
