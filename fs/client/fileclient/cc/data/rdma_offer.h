// A read or write may offer its shared pages to a remote server, which then reaches them by RDMA.
#pragma once

#include "fs/client/fileclient/cc/call/fscall.h"

namespace kivo::fs {

// One for each request. Only its first try can make the offer: all others go by TCP.
class RdmaOffer {
 public:
  // Whether this try may offer pages; then, if it has shared ones, it calls Make.
  bool IsPossible(KivClient& client, const FsTry& attempt) const;
  uint64_t Make(const RpcBinding& server);  // returns the request's `rdmabaseaddr`

  // After the try that made it, before its pages are used or freed: once this has ended, the server
  // can't reach them any more. Says in `reply` if the request is to go by TCP at once.
  Task<int> End(Op& op, const FsTry& attempt, FsReply* reply);

 private:
  bool rdmaAttempted_ = false;
  uint32_t closures_ = 0;  // of the server's end point, when the offer was made
};

}  // namespace kivo::fs
