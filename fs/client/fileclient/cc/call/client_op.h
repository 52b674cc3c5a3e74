// Requests to file servers and table servers from dispatcher queues. Nothing here waits:
//
//   client.SendRequestToServer(to, request, &response, &Op::Answered, this, &wa_);
//
//   void Op::Answered(int err) {  // of the transport
//     client.HandleServerReply(err, response.status(), &Op::Judged, this, &wa_);
//   }
//   void Op::Judged(int err) {
//     if (TriesAgain(err, wa_.numTries, client.isHardMount(to.forceSoftMount))) ...
//   }
//
// All steps run on the queue from which the request was sent; the first at once, with EAGAIN, when
// the server is known to be down. A request that goes out by other means can have its reply judged
// all the same, once `to` is filled in.
#pragma once

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/base/rpc_reply.h"
#include "fs/rpc/rpc_workarea.h"

namespace kivo::fs {

class KivClient;

// Belongs to the caller, who leaves it alone from one step to the next. The client stays until the
// last step.
struct ClientOpWA {
  RpcTry to;         // the last try
  int numTries = 0;  // of the request, that went wrong

  // ---- On its way
  CallbackFunc cb;
  void* cbarg;
  Judgement judged;
  int instance;  // of the queue
  uint32_t queue;
  GlobalDispatchWA globWA;
  RpcWorkArea rpcWA;
  std::unique_ptr<Op> report;  // of a master that failed
};

}  // namespace kivo::fs
