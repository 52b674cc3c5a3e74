// For code that uses TLS on a thread of the host program.
#pragma once

#include <csignal>

#include "fs/common/security/ossl_dynlib.h"

namespace kivo::fs {

// Empties the calling thread's list of OpenSSL's errors.
inline void ForgetOsslErrors() {
  while (ERR_get_error() != 0) continue;
}

// Takes from the calling thread what a transfer leaves there: the signal of a broken connection,
// which ends the process, and OpenSSL's list of errors, which the host program takes for its own.
class LeaveNoTrace {
 public:
  LeaveNoTrace() {
    sigemptyset(&pipe_);
    sigaddset(&pipe_, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &pipe_, &before_);
  }
  LeaveNoTrace(const LeaveNoTrace&) = delete;
  ~LeaveNoTrace() {
    ForgetOsslErrors();
    const timespec now = {};
    if (!sigismember(&before_, SIGPIPE)) sigtimedwait(&pipe_, nullptr, &now);
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
  }

 private:
  sigset_t pipe_;
  sigset_t before_;
};

}  // namespace kivo::fs
