// Requests to file servers that nobody waits for. Many can be under way at once; each ends once, by
// its callback or in the caller's RpcEventQueue:
//
//   RpcEventQueue queue(JudgeEventsOf(*client));
//   event.cb = Done, event.request = ...;
//   client->SendAsyncRpcRequest(&queue, &event);
#pragma once

#include "fs/client/fileclient/cc/base/rpc_reply.h"
#include "fs/client/fileclient/cc/base/task_executor.h"
#include "fs/rpc/rpc_event_queue.h"

namespace kivo::fs {

class KivClient;

// The caller fills in what the request is: program, procedure, messages and callback of the base,
// and the first members here. The record, the queue and the client stay until it is done.
struct ClientRpcEvent : RpcEvent {
  Fid fid;
  bool isUpdate = false;
  bool forceSoftMount = false;
  uint64_t gatewayId = 0;  // for a tiering gateway: which of the container's it is

  int serverId = 0;
  uint64_t startTime = 0;  // of the present try, when somebody wants to know; in milliseconds
  KivClient* client = nullptr;
  AsyncTask task;
};

RpcEventQueue::Judge JudgeEventsOf(KivClient& client);

}  // namespace kivo::fs
