// For code that uses TLS on a thread of the host program.
#pragma once

#include "fs/common/no_sigpipe.h"
#include "fs/common/security/ossl_dynlib.h"

namespace kivo::fs {

// Empties the calling thread's list of OpenSSL's errors.
inline void ForgetOsslErrors() {
  while (ERR_get_error() != 0) continue;
}

// Takes from the calling thread what a transfer leaves there: the signal of a broken connection,
// and OpenSSL's list of errors, which the host program takes for its own.
class LeaveNoTrace {
 public:
  LeaveNoTrace() = default;
  LeaveNoTrace(const LeaveNoTrace&) = delete;
  ~LeaveNoTrace() { ForgetOsslErrors(); }

 private:
  const NoSigpipe noSigpipe_;
};

}  // namespace kivo::fs
