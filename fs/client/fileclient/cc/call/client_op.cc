#include "fs/client/fileclient/cc/call/client_op.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

// On the request's queue.
void GoOn(void* arg, int) {
  auto* wa = static_cast<ClientOpWA*>(arg);
  wa->numTries = wa->judged.numTries;
  wa->to.binding = nullptr;  // the next try chooses its server again
  if (wa->judged.delay.count() > 0) {
    GlobalDispatch::AddTimed(wa->judged.delay.count(), wa->cb, wa->cbarg, wa->judged.err,
                             &wa->globWA);
  } else {
    wa->cb(wa->cbarg, wa->judged.err);
  }
}

}  // namespace

void KivClient::SendRequestToServer(const RpcTry& to, const google::protobuf::MessageLite& request,
                                    google::protobuf::MessageLite* response, CallbackFunc cb,
                                    void* cbarg, ClientOpWA* wa, const RpcCallOptions& options) {
  wa->to = to;
  if (!cidCache_->IsServerAlive(to.serverId)) return cb(cbarg, EAGAIN);
  to.binding->SendRequest(to.progId, to.procId, &request, response, cb, cbarg, &wa->rpcWA, options);
}

void KivClient::HandleServerReply(int err, int status, CallbackFunc cb, void* cbarg,
                                  ClientOpWA* wa) {
  wa->cb = cb;
  wa->cbarg = cbarg;
  wa->judged = JudgeAndMend(wa->to, err, status, wa->numTries, /*waits=*/false);
  if (wa->judged.repair != Repair::kReportFailure) return GoOn(wa, 0);

  // For a new master the location service has to be asked, and that can take a while.
  wa->queue = GlobalDispatch::GetMyQid(&wa->instance);
  wa->report = std::make_unique<Op>(*this);
  const auto reported = [](void* arg, int) {
    auto* wa = static_cast<ClientOpWA*>(arg);
    GlobalDispatch::ExecuteAt(wa->instance, wa->queue, &GoOn, wa, 0, &wa->globWA);
  };
  Op& op = *wa->report;
  op.Start(wa->instance == 0 ? wa->queue : DivaQueue(/*needsMaster=*/true),
           ReportAndJudge(op, wa->to, err != 0 ? err : status, /*waits=*/false, &wa->judged),
           reported, wa);
}

}  // namespace kivo::fs
