#include "fs/client/fileclient/cc/call/async_events.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/reply.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

// A callback runs on the queue from which the event was sent. Without one, that queue's thread may
// be the one that waits for the event.
void Finish(ClientRpcEvent* event) {
  if (!event->cb || event->cbQid == 0 || event->cbQid == GlobalDispatch::GetMyQid()) {
    return event->eventQueue->EventDone(event);
  }
  const auto done = [](void* arg, int) {
    auto* event = static_cast<ClientRpcEvent*>(arg);
    event->eventQueue->EventDone(event);
  };
  GlobalDispatch::ExecuteAt(event->cbQid, done, event, 0, &event->gWA);
}

int StatusOfReply(const ClientRpcEvent& event) {
  if (event.err != 0) return 0;
  // Requests about tiered data are judged by a table of their own.
  if (event.response) {
    const std::optional<int> status =
        StatusOf(ReplyReader::kTiering, event.rpcProgId, event.rpcProcId, *event.response);
    if (status) return PositiveCode(*status);
  }
  return KivClient::GetRespStatus(event.rpcProgId, event.rpcProcId, event.response);
}

void LogSlow(const ClientRpcEvent& event) {
  const int threshold = slowOpsTraceThreshold;
  if (threshold <= 0 || event.startTime == 0) return;
  const auto millis = static_cast<long>(NowMillis() - event.startTime);
  if (millis < threshold) return;
  KTRACE(Client, Err, "req to server %s rpc %d.%d fid %s took %ld msec err %d",
         event.binding->GetPeerSockAddr().c_str(), event.rpcProgId, event.rpcProcId,
         event.fid.Text().c_str(), millis, event.err);
}

}  // namespace

RpcEventQueue::Judge JudgeEventsOf(KivClient& client) {
  return [&client](RpcEvent* event) { client.AsyncRpcDone(static_cast<ClientRpcEvent*>(event)); };
}

void KivClient::SendAsyncRpcRequest(RpcEventQueue* queue, ClientRpcEvent* event) {
  event->eventQueue = queue;
  event->client = this;
  event->cbQid = GlobalDispatch::GetMyQid();
  event->numTries = 0;
  if (!SendAsyncEvent(event)) AsyncRpcDone(event);
}

// Sends one try. False when it has failed already; an event that no server can serve is finished.
bool KivClient::SendAsyncEvent(ClientRpcEvent* event) {
  const bool isForGateway = event->rpcProgId == TIRNGatewayServerProgramId;
  if (isForGateway) event->forceSoftMount = true;
  if (int err = isForGateway
                    ? cidCache_->GetTirnGwBinding(event->fid.cid, event->gatewayId, &event->binding,
                                                  &event->serverId)
                    : cidCache_->GetBinding(event->fid.cid, event->isUpdate, &event->binding,
                                            &event->serverId, event->forceSoftMount)) {
    KTRACE(Client, Err, "Async Rpc failed, %d.%d, no server found for fid %s", event->rpcProgId,
           event->rpcProcId, event->fid.Text().c_str());
    event->err = err;
    Finish(event);
    return true;
  }
  if (!cidCache_->IsServerAlive(event->serverId)) {
    if (!event->forceSoftMount) {
      event->err = EAGAIN;
      return false;
    }
    event->numTries = MaxTries(false);  // this try, and no other
  }
  KTRACE(Client, Debug, "Async req to fileserver %s rpc %d for fid %s",
         event->binding->GetPeerSockAddr().c_str(), event->rpcProcId, event->fid.Text().c_str());
  event->startTime = slowOpsTraceThreshold > 0 ? NowMillis() : 0;
  const uint16_t progId = event->rpcProgId, procId = event->rpcProcId;
  ClientStatsRpcStart(progId, procId);
  event->eventQueue->SendRequest(event);  // it may be done, and gone, when this returns
  ClientStatsRpcEnd(progId, procId);
  return true;
}

// A try has ended. What went wrong is judged where a wait, or a question to the location service,
// holds up nobody else.
void KivClient::AsyncRpcDone(ClientRpcEvent* event) {
  const int status = StatusOfReply(*event);
  if (event->err == 0 && status == 0) {
    LogSlow(*event);
    return Finish(event);
  }
  if (GlobalDispatch::GetMyQid() == 0) return RetryAsyncErrEvent(event);
  event->task.func = [](void* arg, int) {
    auto* event = static_cast<ClientRpcEvent*>(arg);
    event->client->RetryAsyncErrEvent(event);
  };
  event->task.arg = event;
  AsyncTaskExecutor::SubmitTask(&event->task, 0);
}

void KivClient::RetryAsyncErrEvent(ClientRpcEvent* event) {
  do {
    const int status = StatusOfReply(*event);
    event->err = HandleRpcReply({.progId = event->rpcProgId,
                                 .procId = event->rpcProcId,
                                 .fid = event->fid,
                                 .isUpdate = event->isUpdate,
                                 .forceSoftMount = event->forceSoftMount,
                                 .binding = event->binding,
                                 .serverId = event->serverId},
                                event->err, status, &event->numTries);
    LogSlow(*event);
    if (!TriesAgain(event->err, event->numTries, isHardMount(event->forceSoftMount))) {
      return Finish(event);
    }
  } while (!SendAsyncEvent(event));
}

}  // namespace kivo::fs
