// Writing to a pipe or connection whose other end has closed, on a thread of the host program.
#pragma once

#include <cerrno>
#include <csignal>
#include <ctime>

namespace kivo::fs {

// Keeps SIGPIPE, which ends the process, from the calling thread: such a write only fails. The host
// sees neither the signal nor another mask afterwards.
class NoSigpipe {
 public:
  NoSigpipe() {
    sigset_t pending;
    sigpending(&pending);
    wasPending_ = sigismember(&pending, SIGPIPE);
    sigemptyset(&pipe_);
    sigaddset(&pipe_, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &pipe_, &before_);
  }
  NoSigpipe(const NoSigpipe&) = delete;
  ~NoSigpipe() {
    const int saved = errno;
    const timespec now = {};
    if (!wasPending_) sigtimedwait(&pipe_, nullptr, &now);
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    errno = saved;
  }

 private:
  sigset_t pipe_;
  sigset_t before_;
  bool wasPending_;
};

}  // namespace kivo::fs
