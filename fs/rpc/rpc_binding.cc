// What users of a binding may do on any thread: every operation on a call fills its record and
// posts it to the module's thread.
#include "fs/rpc/rpc_binding.h"

#include "fs/proto/security.pb.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/rpc_program.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs {
namespace {

RpcPeer* PeerOf(RpcBinding* binding) { return static_cast<RpcPeer*>(binding); }

// Runs a step of the binding with the record on the module's thread.
template <void (RpcPeer::*kStep)(RpcWorkArea*)>
void Post(RpcBinding* binding, RpcWorkArea* wa, CallbackFunc done, void* arg,
          uint32_t doneQueue = GlobalDispatch::GetMyQid()) {
  wa->callBinding = PeerOf(binding);
  wa->doneCB_ = done;
  wa->cbarg_ = arg;
  wa->err = 0;
  wa->conn = nullptr;
  auto step = [](void* arg, int) {
    auto* wa = static_cast<RpcWorkArea*>(arg);
    (wa->callBinding->*kStep)(wa);
  };
  const RpcBindingInstance& module = wa->callBinding->module();
  RpcServer& server = module.server();
  wa->srcCpuQid_ = doneQueue;
  if constexpr (kStep == &RpcPeer::NewCall || kStep == &RpcPeer::NewCallCB) {
    const auto call = &RpcBindingInstance::CallAtOnce;
    if (!module.IsMyThread() && server.loop_.RunInPlace(server.iid_, module.queue(), call, wa))
      return;
  }
  GlobalDispatch::ExecuteAt(server.iid_, module.queue(), step, wa, 0, &wa->globalWA);
}

// For a record that ends the call of the context, and frees that.
void EndsCall(RpcWorkArea* wa, RpcCallContext* context, uint16_t programId, uint16_t procedureId) {
  wa->isReply_ = true;
  wa->isRaw_ = false;
  wa->callId = 0;
  wa->programId = programId;
  wa->procedureId = procedureId;
  wa->context = context;
}

void DeleteRecord(void* wa, int) { delete static_cast<RpcWorkArea*>(wa); }

}  // namespace

void RpcBinding::SendRequest(uint16_t programId, uint16_t procedureId,
                             const google::protobuf::MessageLite* request,
                             google::protobuf::MessageLite* response, CallbackFunc done, void* arg,
                             RpcWorkArea* wa, const RpcCallOptions& options) {
  StartCall(programId, procedureId, request, response, done, arg, GlobalDispatch::GetMyQid(), wa,
            options);
}

void RpcBinding::StartCall(uint16_t programId, uint16_t procedureId,
                           const google::protobuf::MessageLite* request,
                           google::protobuf::MessageLite* response, CallbackFunc done, void* arg,
                           uint32_t doneQueue, RpcWorkArea* wa, const RpcCallOptions& options) {
  wa->isReply_ = wa->isRaw_ = wa->isAuthRequest_ = wa->responseReceived_ = false;
  wa->programId = programId;
  wa->procedureId = procedureId;
  wa->message = request;
  wa->serializedMsg = {};
  wa->replyMsg = response;
  wa->options = options;
  wa->encryptMsg_ = secure_;
  if (options.hasRdmaPayload) wa->options.requestData = {};
  if (doneQueue) return Post<&RpcPeer::NewCallCB>(this, wa, done, arg, doneQueue);
  Post<&RpcPeer::NewCall>(this, wa, done, arg, doneQueue);
}

void RpcBinding::GetData(RpcCallContext* context, std::span<const iovec> buffers,
                         CallbackFunc dataRecd, void* arg, RpcWorkArea* wa) {
  wa->isReply_ = false;
  wa->callId = 0;
  wa->programId = context->program()->programId();
  wa->procedureId = context->getProcedureId();
  wa->context = context;
  wa->options = {.replyData = buffers};
  Post<&RpcPeer::GetDataStart>(this, wa, dataRecd, arg);
}

void RpcBinding::GetData(RpcCallContext* context, std::span<const iovec> buffers,
                         std::span<const iovec> remote, CallbackFunc dataRecd, void* arg,
                         RpcWorkArea* wa) {
  if (!context->hasRdmaPayload()) return GetData(context, buffers, dataRecd, arg, wa);
  if (buffers.empty()) return dataRecd(arg, 0);
  if (buffers.size() != remote.size()) return dataRecd(arg, EINVAL);
  if (!g_RdmaHelper->RdmaReadFunc) return dataRecd(arg, EOPNOTSUPP);
  g_RdmaHelper->RdmaReadFunc({this, context->peerIp_}, buffers, remote, dataRecd, arg);
}

uint32_t RpcBinding::GetGetdataLen(const RpcCallContext* context) { return context->dataLen_; }

void RpcBinding::SendReply(RpcCallContext* context, const google::protobuf::MessageLite* reply,
                           CallbackFunc replySent, void* arg, RpcWorkArea* wa,
                           std::span<const iovec> data, bool encryptProtobuf) {
  wa->message = reply;
  wa->serializedMsg = {};
  wa->options = {.requestData = data, .encryptProtobuf = encryptProtobuf};
  wa->encryptMsg_ = secure_;
  Answer(context, context->program()->programId(), context->getProcedureId(), replySent, arg, wa);
}

void RpcBinding::SendSerializedReply(RpcCallContext* context, std::span<const uint8_t> reply,
                                     CallbackFunc replySent, void* arg, RpcWorkArea* wa,
                                     std::span<const iovec> data) {
  wa->message = nullptr;
  wa->serializedMsg = reply;
  wa->options = {.requestData = data, .encryptProtobuf = false};
  wa->encryptMsg_ = secure_;
  Answer(context, context->program()->programId(), context->getProcedureId(), replySent, arg, wa);
}

void RpcBinding::RejectCall(RpcCallContext* context, uint16_t status, bool encryptMsg) {
  auto* wa = new RpcWorkArea;  // its own, until the rejection is sent
  wa->message = nullptr;
  wa->serializedMsg = {};
  wa->encryptMsg_ = encryptMsg && secure_;
  Answer(context, ReservedProgramId, status, DeleteRecord, wa, wa);
}

void RpcBinding::Answer(RpcCallContext* context, uint16_t programId, uint16_t procedureId,
                        CallbackFunc replySent, void* arg, RpcWorkArea* wa) {
  EndsCall(wa, context, programId, procedureId);
  Post<&RpcPeer::NewReply>(this, wa, replySent, arg);
}

void RpcBinding::SendONCReply(RpcCallContext* context, std::span<const iovec> reply,
                              CallbackFunc replySent, void* arg, RpcWorkArea* wa) {
  EndsCall(wa, context, context->program()->programId(), context->getProcedureId());
  wa->isRaw_ = true;
  wa->options = {.requestData = reply};
  Post<&RpcPeer::OncReply>(this, wa, replySent, arg);
}

void RpcBinding::ReleaseResources(RpcCallContext* context, CallbackFunc done, void* arg,
                                  RpcWorkArea* wa) {
  EndsCall(wa, context, 0, 0);
  Post<&RpcPeer::ReleaseResourcesInternal>(this, wa, done, arg);
}

void RpcBinding::KafkaRejectCall(RpcCallContext* context) {
  auto* wa = new RpcWorkArea;
  ReleaseResources(context, DeleteRecord, wa, wa);
}

void RpcBinding::CloseIncomingConnection(RpcCallContext* context, CallbackFunc done, void* arg,
                                         RpcWorkArea* wa) {
  wa->isReply_ = false;
  wa->context = context;
  Post<&RpcPeer::CloseIncomingConnectionCB>(this, wa, done, arg);
}

void RpcBinding::UnplugReads(const Connection& conn) {
  module_.Post([peer = PeerOf(this), ip = conn.ip] {
    for (const auto& conn : peer->connections_) {
      if (conn->ip_.Equals(ip)) conn->SetReadNotify(true);
    }
  });
}

void RpcBinding::CloseBinding(CallbackFunc done, void* arg, RpcWorkArea* wa) {
  wa->isReply_ = false;
  wa->callId = 0;
  Post<&RpcPeer::CloseBindingInRpc>(this, wa, done, arg);
}

// ---- Who is there

int RpcBinding::iid() const { return module_.server().iid_; }
int RpcBinding::moduleIdx() const { return module_.server().moduleIdx_; }

bool RpcBinding::GetPeer(IpAddr* ip, uint16_t* port) const {
  const auto* peer = static_cast<const RpcPeer*>(this);
  std::lock_guard lock(module_.wkBindingMtx);
  if (peer->addresses_.empty()) return false;
  *ip = peer->addresses_.front();
  *port = port_;
  return true;
}

std::string RpcBinding::GetPeerSockAddr() const {
  IpAddr ip;
  uint16_t port;
  return GetPeer(&ip, &port) ? SocketAddr(ip, port).toString() : "INVALID IP:PORT";
}

uint32_t RpcBinding::LowestPeerIp() const {
  const auto* peer = static_cast<const RpcPeer*>(this);
  std::lock_guard lock(module_.wkBindingMtx);
  if (peer->lowestIp_) return peer->lowestIp_;
  uint32_t lowest = 0;
  for (const IpAddr& ip : peer->addresses_) {
    if (!ip.has_ipv4()) return 0;
    if (!lowest || ip.ipv4() < lowest) lowest = ip.ipv4();
  }
  return peer->lowestIp_ = lowest;
}

Key RpcBinding::GetSessionKey() const {
  Key key;
  std::lock_guard lock(module_.wkBindingMtx);
  const std::string& bytes = static_cast<const RpcPeer*>(this)->sessionKey_;
  if (!bytes.empty()) key.set_key(bytes);
  return key;
}

}  // namespace kivo::fs
