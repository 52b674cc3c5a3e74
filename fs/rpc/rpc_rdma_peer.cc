// Where bindings meet the RDMA transport, and the ONC clients that come by it. Those have a binding
// without a connection: the transport hands their calls in, and takes the replies.
#include <cerrno>
#include <future>

#include "fs/proto/common.pb.h"
#include "fs/rpc/onc_call.h"
#include "fs/rpc/rdma.pb.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/rpcheader.pb.h"

namespace kivo::fs {

// Set up at compile time, so static initialisers elsewhere can already go through g_RdmaHelper.
// Hooks may be null, and the code below checks each before the call.
constinit RdmaHelper RdmaDefaultHelper;
RdmaHelper* const g_RdmaHelper = &RdmaDefaultHelper;

void RpcPeer::TellRdma(void (*hook)(const Connection&)) {
  if (!hook || !rdmaPort()) return;
  for (const IpAddr& ip : Addresses()) hook({this, ip});
}

void RpcPeer::TellRdma(void (*hook)(const Connection&), const IpAddr& ip) {
  if (rdmaPort() && hook) hook({this, ip});
}

void RpcBinding::SetRdmaEndPoint(std::shared_ptr<RdmaEndPointBase> endPoint) {
  keptEndPoint_ = std::move(endPoint);
  // The shared pointer owns the end point; this plain one lets other threads reach it without a
  // lock. Release order has it appear only after the object is complete.
  rdmaEndPoint_.store(keptEndPoint_.get(), std::memory_order_release);
}

void RpcBinding::CountRdmaBytes(uint64_t in, uint64_t out) {
  RdmaEndPointBase* ep = rdmaEndPoint();
  if (ep && in) ep->inBytes.fetch_add(in, std::memory_order_relaxed);
  if (ep && out) ep->outBytes.fetch_add(out, std::memory_order_relaxed);
}

void RpcBinding::SetRdmaPort(uint16_t rdmaPort) {
  uint16_t unknown = 0;
  // Only the first port other than 0 is taken: once 5000 is stored, a later 5001 changes nothing
  // and announces nothing, and of two threads one goes on.
  if (!rdmaPort || !rdmaPort_.compare_exchange_strong(unknown, rdmaPort)) return;
  auto* peer = static_cast<RpcPeer*>(this);
  if (!g_RdmaHelper->AddRdmaConnectionFunc) return;
  // At once where that can be: a client's binding may be gone by the time a posted step runs.
  if (module_.IsMyThread()) return peer->TellRdma(g_RdmaHelper->AddRdmaConnectionFunc);
  module_.Post([peer] { peer->TellRdma(g_RdmaHelper->AddRdmaConnectionFunc); });
}

void RpcBinding::RefreshRdmaConnections(CallbackFunc down, void* arg) {
  module_.Post([peer = static_cast<RpcPeer*>(this), down, arg] {
    peer->TellRdma(g_RdmaHelper->RdmaDisconnectFunc);
    const auto await = g_RdmaHelper->AwaitRdmaDisconnectFunc;
    // With an awaiting hook, that one gets the callback to run; without it, the callback runs here
    // with 0. Either way the connect comes after the disconnect hooks.
    if (down) await ? await(peer, down, arg) : down(arg, 0);
    peer->TellRdma(g_RdmaHelper->RdmaConnectFunc);
  });
}

// ---- Connections

bool RpcConnection::rdmaConnectTried() const {
  // A try is remembered as the number of disconnects at that time. Tried at 3, it counts as tried
  // while the number is 3; at 4, one more try is open.
  const RdmaEndPointBase* ep = peer_->rdmaEndPoint();
  return ep && rdmaConnectTried_ == ep->disconnects.load(std::memory_order_relaxed);
}

// True also spends the try, so this is to be asked only when the caller will connect.
bool RpcConnection::CanRdmaConnect(const RpcWorkArea& wa) {
  constexpr uint16_t kFileRead = 122, kFileWrite = 123, kTestProgram = 1234;
  const bool movesData = wa.programId == kTestProgram ||
                         (wa.programId == FileServerProgramId &&
                          (wa.procedureId == kFileRead || wa.procedureId == kFileWrite));
  // The end point may come a moment after the port: the one try is not spent before.
  const RdmaEndPointBase* ep = peer_->rdmaEndPoint();
  if (wa.isReply_ || !settled_ || !movesData || !ep || rdmaConnectTried()) return false;
  rdmaConnectTried_ = ep->disconnects.load(std::memory_order_relaxed);
  return true;
}

// Keys to memory go to nobody who has yet to authenticate, and come from nobody.
void RpcConnection::AddRdmaAccessInfo(const RpcWorkArea& wa, size_t numbersSize,
                                      std::string* header) {
  if (connectState_ != RpcPeer::Connected || wa.encryptMsg_ != peer_->secure()) return;
  RdmaAccessInfo info;
  if (g_RdmaHelper->GetRdmaAccessInfoFunc) g_RdmaHelper->GetRdmaAccessInfoFunc(peer_, &info);
  if (info.ByteSizeLong() == 0) return;
  // A message with this one field, whose bytes are appended to a header already serialized: a
  // protobuf parser merges the two, so the header need not be built again.
  RpcHeader added;
  info.SerializeToString(added.mutable_rdmaaccessinfo());
  const size_t seal = wa.encryptMsg_ ? 32 : 0;
  // All parts of the header share one limit, including 32 bytes kept for an encrypted message.
  // What does not fit is left out rather than failing the send.
  const size_t others = numbersSize + header->size() + peer_->whoIAm().size() + seal;
  if (others + added.ByteSizeLong() < FramePrefix::kMaxHeader) {
    added.AppendPartialToString(header);
  } else {
    peer_->rdmaEndPoint()->repeats = RdmaEndPointBase::kRepeats;  // a later header may have room
  }
}

void RpcConnection::TakeRdmaAccessInfo(const RpcHeader& header) {
  if (connectState_ != RpcPeer::Connected || !g_RdmaHelper->SetRdmaAccessInfoFunc) return;
  RdmaAccessInfo info;
  if (info.ParseFromString(header.rdmaaccessinfo()))
    g_RdmaHelper->SetRdmaAccessInfoFunc(peer_, info);
}

// ---- ONC clients

void RpcServer::OpenRdmaOnc(uint32_t sock, uint32_t ipv4, uint16_t listenPort, uint16_t peerPort,
                            std::shared_ptr<RdmaEndPointBase> endPoint) {
  // Runs on the module's thread, so CreateAnonRdmaOnc makes the binding there and then. The copied
  // shared pointer keeps the end point alive until that step.
  RpcBindingInstance::Get(iid_, moduleIdx_)->Post([=, this] {
    RpcBinding::CreateAnonRdmaOnc(sock, ipv4, listenPort, peerPort, moduleIdx_, iid_)
        .binding->SetRdmaEndPoint(endPoint);
  });
}

void RpcServer::CloseRdmaOnc(uint32_t sock) {
  RpcBindingInstance* module = RpcBindingInstance::Get(iid_, moduleIdx_);
  module->Post([=] { module->CloseRdmaOnc(sock); });
}

RpcBinding::Connection RpcBinding::CreateAnonRdmaOnc(uint32_t sockfd, const IpAddr& ip,
                                                     uint16_t listenPort, uint16_t peerPort,
                                                     int moduleIdx, int iid) {
  RpcBindingInstance* module = RpcBindingInstance::Get(iid, moduleIdx);
  if (!module) return {nullptr, ip};
  auto create = [&] { return module->CreateAnonRdmaOnc(sockfd, ip, listenPort, peerPort); };
  // On the module's own thread a posted task could not run while this waits for it.
  if (module->IsMyThread()) return {create(), ip};
  auto task = std::make_shared<std::packaged_task<RpcPeer*()>>(create);
  auto made = task->get_future();
  module->Post([task] { (*task)(); });
  // Waits for the task, which also keeps valid the parameters that create holds by reference.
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
  // A key may come again; its former client is closed first, or the map would lose sight of it.
  CloseRdmaOnc(key);
  RpcPeer* peer = NewAnon(ip, listenPort, peerPort, true);
  peer->rdmaKey_ = key;
  peer->rdmaPort_ = peerPort;
  peer->served_ = true;  // the transport knows it
  peer->epoch_ = NextEpoch();
  peer->connectState_ = RpcPeer::Connected;
  return rdmaOnc_[key] = peer;
}

void RpcBindingInstance::CloseRdmaOnc(uint32_t key) {
  if (auto client = rdmaOnc_.find(key); client != rdmaOnc_.end()) CloseRdmaOnc(client->second);
}

void RpcBindingInstance::CloseRdmaOnc(RpcPeer* peer) {
  // A peer closed before has left the map, and its key may belong to a newer client, which the
  // erase would take out.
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

// Returns 0 once the call is queued, and -1 if the header cannot be decoded or names no program
// known here.
int RpcBindingInstance::DataArrivedOnRdmaOnc(uint32_t key, std::span<const uint8_t> received,
                                             std::span<uint8_t> replyBuf, uint32_t rdmaHeaderSize,
                                             void* rdmaWA) {
  OncCall header;
  if (!header.Decode(received, received.size())) return -1;
  RpcProgram* program = header.Program(server_);
  if (!program) return -1;

  // Carries the key rather than the peer: the client may be closed before the queue gets to the
  // call, so it is looked up again then.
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
  // Rounds down to a multiple of 65536: 70000 bytes give 65536, and 5000 give 0.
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
  // From here the queue holds the raw pointer; dispatch puts it back under a unique_ptr, which
  // frees the call if the client has gone. The queue's work area lies within the call, so the call
  // must live until then.
  GlobalDispatch::ExecuteAt(server_.iid_, queue_, dispatch, arrived, 0, &call.globalWA_);
  return 0;
}

// A reply sends out its requestData; otherwise the transport reads the client's data into
// replyData. Either way wa must live until OncSendRdmaDone gets it back.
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

// Passes the completion on to the module's queue, instead of completing wa on the thread that the
// transport calls from.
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
