// Where bindings meet the RDMA transport, and the ONC clients that come by it. Those have a binding
// without a connection: the transport hands their calls in, and takes the replies.
#include <cerrno>
#include <future>

#include "fs/rpc/onc_call.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"

namespace kivo::fs {

constinit RdmaHelper RdmaDefaultHelper;
RdmaHelper* const g_RdmaHelper = &RdmaDefaultHelper;

void RpcPeer::TellRdma(void (*hook)(const Connection&)) {
  if (!hook) return;
  for (const IpAddr& ip : Addresses()) hook({this, ip});
}

void RpcBinding::SetRdmaPort(uint16_t rdmaPort) {
  uint16_t unknown = 0;
  if (!rdmaPort || !rdmaPort_.compare_exchange_strong(unknown, rdmaPort)) return;
  auto* peer = static_cast<RpcPeer*>(this);
  if (!g_RdmaHelper->AddRdmaConnectionFunc) return;
  // At once where that can be: a client's binding may be gone by the time a posted step runs.
  if (module_.IsMyThread()) return peer->TellRdma(g_RdmaHelper->AddRdmaConnectionFunc);
  module_.Post([peer] { peer->TellRdma(g_RdmaHelper->AddRdmaConnectionFunc); });
}

void RpcBinding::RefreshRdmaConnections() {
  module_.Post([peer = static_cast<RpcPeer*>(this)] {
    peer->TellRdma(g_RdmaHelper->RdmaDisconnectFunc);
    peer->TellRdma(g_RdmaHelper->RdmaConnectFunc);
  });
}

// ---- ONC clients

RpcBinding::Connection RpcBinding::CreateAnonRdmaOnc(uint32_t sockfd, const IpAddr& ip,
                                                     uint16_t listenPort, uint16_t peerPort,
                                                     int moduleIdx, int iid) {
  RpcBindingInstance* module = RpcBindingInstance::Get(iid, moduleIdx);
  if (!module) return {nullptr, ip};
  auto create = [&] { return module->CreateAnonRdmaOnc(sockfd, ip, listenPort, peerPort); };
  if (module->IsMyThread()) return {create(), ip};
  auto task = std::make_shared<std::packaged_task<RpcPeer*()>>(create);
  auto made = task->get_future();
  module->Post([task] { (*task)(); });
  return {made.get(), ip};
}

RpcBinding::Connection RpcBinding::CreateAnonRdmaOnc(uint32_t sockfd, uint32_t ipv4,
                                                     uint16_t listenPort, uint16_t peerPort,
                                                     int moduleIdx, int iid) {
  IpAddr ip;
  ip.CopyFrom(ipv4);
  return CreateAnonRdmaOnc(sockfd, ip, listenPort, peerPort, moduleIdx, iid);
}

RpcPeer* RpcBindingInstance::CreateAnonRdmaOnc(uint32_t key, const IpAddr& ip, uint16_t listenPort,
                                               uint16_t peerPort) {
  if (auto earlier = rdmaOnc_.find(key); earlier != rdmaOnc_.end()) CloseRdmaOnc(earlier->second);
  RpcPeer* peer = NewAnon(ip, listenPort, peerPort, true);
  peer->rdmaKey_ = key;
  peer->rdmaPort_ = peerPort;
  peer->served_ = true;  // the transport knows it
  peer->epoch_ = NextEpoch();
  peer->connectState_ = RpcPeer::Connected;
  return rdmaOnc_[key] = peer;
}

void RpcBindingInstance::CloseRdmaOnc(RpcPeer* peer) {
  if (peer->connectState_ == RpcPeer::Unusable) return;
  rdmaOnc_.erase(*peer->rdmaKey_);
  peer->TellRdma(g_RdmaHelper->RdmaDisconnectFunc);
  SetUnusable(peer);
}

int RpcServer::HandleDataArrivedOnRdmaOnc(int iid, int qid, int sock,
                                          std::span<const uint8_t> received,
                                          std::span<uint8_t> replyBuf, uint32_t rdmaHeaderSize,
                                          void* rdmaWA) {
  RpcBindingInstance* module = RpcBindingInstance::Get(iid, qid);
  return module ? module->DataArrivedOnRdmaOnc(sock, received, replyBuf, rdmaHeaderSize, rdmaWA)
                : -1;
}

int RpcBindingInstance::DataArrivedOnRdmaOnc(uint32_t key, std::span<const uint8_t> received,
                                             std::span<uint8_t> replyBuf, uint32_t rdmaHeaderSize,
                                             void* rdmaWA) {
  OncCall header;
  if (!header.Decode(received, received.size())) return -1;
  RpcProgram* program = header.Program(server_);
  if (!program) return -1;

  struct Arrived {
    RpcBindingInstance* module;
    uint32_t key;
    std::unique_ptr<RpcCallContext> call = std::make_unique<RpcCallContext>();
  };
  auto* arrived = new Arrived{this, key};
  RpcCallContext& call = *arrived->call;
  call.program_ = program;
  call.procedureId_ = header.procedureId();
  call.message_ = {reinterpret_cast<const char*>(received.data()), received.size()};
  call.dataLen_ = received.size() & ~size_t{UINT16_MAX};
  call.state_ = RpcCallContext::HaveONCHeader;
  call.replyBuf_ = replyBuf;
  call.rdmaHeaderSize_ = rdmaHeaderSize;
  call.rdmaWA_ = rdmaWA;
  auto dispatch = [](void* arg, int) {
    std::unique_ptr<Arrived> arrived(static_cast<Arrived*>(arg));
    auto client = arrived->module->rdmaOnc_.find(arrived->key);
    if (client == arrived->module->rdmaOnc_.end()) return arrived->module->Drop(*arrived->call);
    arrived->call->peerIp_ = client->second->addresses_.front();  // an ONC client's never change
    arrived->module->DispatchNewCall(std::move(arrived->call), client->second);
  };
  GlobalDispatch::ExecuteAt(server_.iid_, queue_, dispatch, arrived, 0, &call.globalWA_);
  return 0;
}

void RpcPeer::TransferByRdma(RpcWorkArea* wa) {
  const auto hook =
      wa->isReply_ ? g_RdmaHelper->OncSendRdmaReplyFunc : g_RdmaHelper->OncSendRdmaReadFunc;
  if (!hook) {
    if (wa->isReply_) module_.Drop(*wa->context);
    return module_.Complete(wa, EOPNOTSUPP);
  }
  hook(wa->context->rdmaWA_, wa->isReply_ ? wa->options.requestData : wa->options.replyData,
       &OncSendRdmaDone, wa);
}

void RpcPeer::OncSendRdmaDone(void* arg, int err) {
  auto complete = [](void* arg, int err) {
    auto* wa = static_cast<RpcWorkArea*>(arg);
    wa->callBinding->module().Complete(wa, err);
  };
  auto* wa = static_cast<RpcWorkArea*>(arg);
  const RpcBindingInstance& module = wa->callBinding->module();
  GlobalDispatch::ExecuteAt(module.server().iid_, module.queue(), complete, wa, err, &wa->globalWA);
}

}  // namespace kivo::fs
