// The library's own threads.
#pragma once

#include <pthread.h>

#include <functional>
#include <thread>

namespace kivo::fs {

// Starts a thread that runs `body`, named for debuggers and deaf to signals: those belong to the
// host's threads. Without `thread` to join it by, it runs until the process ends. Returns 0 or the
// system's error.
[[nodiscard]] int StartThread(const char* name, std::function<void()> body,
                              std::thread* thread = nullptr);

// Keeps the host from cancelling the calling thread until the end of the scope, where that would
// unwind a destructor or another function that must not throw. It ends afterwards.
class NotCancelled {
 public:
  NotCancelled() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_); }
  NotCancelled(const NotCancelled&) = delete;
  ~NotCancelled() { pthread_setcancelstate(before_, nullptr); }

 private:
  int before_;
};

}  // namespace kivo::fs
