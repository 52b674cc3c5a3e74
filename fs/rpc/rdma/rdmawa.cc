// The entries of the table that become operations on an end point.
#include "fs/rpc/rdma/rdmawa.h"

#include <cerrno>

#include "fs/rpc/rdma/rdma_endpoint.h"
#include "fs/rpc/rdma/rdmaserver.h"
#include "fs/rpc/rpc_peer.h"

namespace kivo::fs {
namespace {

using Vectors = RdmaServerHelper::Vectors;

RdmaServer* ServerFor(const RpcBinding* binding) {
  if (binding->rdmaPort() == 0) return nullptr;
  return RdmaServerHelper::GetRdmaServerOfType(binding->iid(), binding->moduleIdx(), PT_Regular);
}

// The end point may be null.
RdmaWA* Prepare(RdmaOpType opType, const RpcBinding* binding, CallbackFunc done = nullptr,
                void* arg = nullptr) {
  // The record still holds what its last operation wrote, so later code may rely only on fields
  // set here or by the caller; a read, for example, leaves ip as it was.
  RdmaWA* wa = rdmaWASlab().Allocate();
  wa->opType = opType;
  // This share keeps the end point alive while the record travels, even if the binding lets go of
  // its own.
  if (RdmaEndPoint* ep = RdmaEndPoint::Of(binding)) wa->ep = ep->shared_from_this();
  wa->doneCb = done;
  wa->cbarg = arg;
  wa->srcCpuQid = MyCpuQueue();
  // A queue that nobody serves could not run the callback, so the module's RPC queue takes it
  // instead.
  if (!GlobalDispatch::IsServed(wa->srcCpuQid.queue)) {
    wa->srcCpuQid = {binding->iid(),
                     static_cast<int16_t>(GlobalDispatch::GetRPCQid(binding->moduleIdx()))};
  }
  return wa;
}

// Needs an end point. globalWA is the record's own queue entry and carries it back too, so a
// record can wait in one queue at a time, and the caller must not touch it afterwards.
void Dispatch(RdmaWA* wa) {
  auto rdmaEPModify = [](void* arg, int) {
    auto* wa = static_cast<RdmaWA*>(arg);
    wa->ep->HandleRdmaWorkArea(wa);
  };
  wa->dbgInfo.Record();
  GlobalDispatch::ExecuteAt(wa->ep->rdmaServer.iid, RdmaServer::qid, rdmaEPModify, wa, 0,
                            &wa->globalWA);
}

void FreeRdmaWA(void* arg, int err) {
  auto* wa = static_cast<RdmaWA*>(arg);
  const CallbackFunc done = wa->doneCb;
  void* const doneArg = wa->cbarg;
  // The callback was copied out first because the record may be taken again as soon as it is
  // freed, even by the callback itself. Without this reset a free record would keep its end point
  // alive.
  wa->ep.reset();
  rdmaWASlab().Free(wa);
  if (done) done(doneArg, err);
}

void ChangeConnection(RdmaOpType opType, const RpcBinding::Connection& connection) {
  const RpcBinding* binding = connection.binding;
  if (!binding->rdmaEndPoint()) return;
  RdmaWA* wa = Prepare(opType, binding);
  wa->ip = connection.ip.has_ipv4() ? connection.ip.ipv4() : 0;
  wa->port = binding->rdmaPort();
  wa->hostId = binding->peerId();
  Dispatch(wa);
}

// Makes a request of each pair of pieces that are not empty. False when they do not pair up.
bool PrepareIbvSendWR(ibv_wr_opcode opcode, Vectors local, Vectors remote, RdmaWA* wa) {
  auto isFilled = [](const iovec& piece) { return piece.iov_len != 0; };
  auto far = remote.begin();
  size_t count = 0;
  for (const iovec& near : local) {
    if (!isFilled(near)) continue;
    // Empty pieces are skipped on each side separately: local lengths 4096, 0, 512 and remote
    // lengths 0, 4096, 512 give two requests, of 4096 and 512 bytes. Remote lengths are not
    // compared.
    far = std::find_if(far, remote.end(), isFilled);
    // With 81 requests made, another filled piece fails here, before anything is written past the
    // arrays. The length test keeps the 32-bit cast below from cutting a size.
    if (far == remote.end() || count == RdmaWA::kMaxVectors || near.iov_len > UINT32_MAX) {
      return false;
    }
    wa->sge[count] = {reinterpret_cast<uintptr_t>(near.iov_base),
                      static_cast<uint32_t>(near.iov_len), 0};
    ibv_send_wr& wr = wa->wr[count];
    wr.opcode = opcode;
    wr.sg_list = &wa->sge[count++];
    wr.num_sge = 1;
    wr.wr.rdma.remote_addr = reinterpret_cast<uintptr_t>(far++->iov_base);
  }
  // Requests left from an earlier use stay out of the chain.
  wa->transfer.chain = std::span(wa->wr).first(count);
  return std::none_of(far, remote.end(), isFilled);
}

void Transfer(RdmaOpType opType, const RpcBinding* binding, Vectors local, Vectors remote,
              CallbackFunc done, void* arg) {
  RdmaWA* wa = Prepare(opType, binding, done, arg);
  // These early ends run the callback before Transfer returns, whereas ESTALE goes through the
  // caller's queue. A transfer with nothing to move succeeds even without an end point.
  if (!ServerFor(binding)) return FreeRdmaWA(wa, EPERM);
  const auto opcode = opType == RdmaOpType::Read ? IBV_WR_RDMA_READ : IBV_WR_RDMA_WRITE;
  if (!PrepareIbvSendWR(opcode, local, remote, wa)) return FreeRdmaWA(wa, EINVAL);
  if (wa->transfer.chain.empty()) return FreeRdmaWA(wa, 0);
  wa->ep ? Dispatch(wa) : wa->RdmaEPModifyDone(ESTALE);
}

}  // namespace

CWASlab<RdmaWA>& rdmaWASlab() {
  static auto* slab = [] {
    auto* made = new CWASlab<RdmaWA>("RdmaWA");
    made->SetMaxFreeCount(128);
    return made;
  }();
  return *slab;
}

// With a callback the record travels back through globalWA; without one it is freed at once on the
// calling thread. Either way the caller has lost it.
void RdmaWA::RdmaEPModifyDone(int err) {
  if (!doneCb) return FreeRdmaWA(this, err);
  GlobalDispatch::ExecuteAt(srcCpuQid.instance, srcCpuQid.queue, FreeRdmaWA, this, err, &globalWA);
}

void RdmaServerHelper::AddRdmaConnection(const Connection& connection) {
  auto* peer = static_cast<RpcPeer*>(connection.binding);
  RdmaServer* server = ServerFor(peer);
  if (!server) return;
  // A later address of the same peer reuses the end point. It must exist before the next step,
  // since ChangeConnection drops an operation without one.
  if (!peer->rdmaEndPoint()) {
    peer->SetRdmaEndPoint(std::make_shared<RdmaEndPoint>(server, peer->number_));
  }
  ChangeConnection(RdmaOpType::AddConnection, connection);
}

void RdmaServerHelper::RemoveRdmaConnection(const Connection& connection) {
  ChangeConnection(RdmaOpType::DeleteConnection, connection);
}

void RdmaServerHelper::RdmaConnect(const Connection& connection) {
  RdmaEndPoint* ep = RdmaEndPoint::Of(connection.binding);
  if (ep && !ep->rdmaServer.mr.IsRegistered()) {
    ep->disconnects++;  // there is nothing to offer yet: a later call asks again
  } else {
    ChangeConnection(RdmaOpType::Connect, connection);
  }
}

void RdmaServerHelper::RdmaDisconnect(const Connection& connection) {
  ChangeConnection(RdmaOpType::Disconnect, connection);
}

// A disconnect is over when the RDMA thread turns to the next operation.
void RdmaServerHelper::AwaitRdmaDisconnect(RpcBinding* binding, CallbackFunc done, void* arg) {
  // ChangeConnection queues nothing when there is no end point, so there is nothing to wait for
  // and the answer is 0.
  RdmaWA* wa = Prepare(RdmaOpType::None, binding, done, arg);
  wa->ep ? Dispatch(wa) : wa->RdmaEPModifyDone(0);
}

void RdmaServerHelper::SetRdmaAccessInfo(RpcBinding* binding, const RdmaAccessInfo& info) {
  if (!binding->rdmaEndPoint()) return;
  RdmaWA* wa = Prepare(RdmaOpType::SetRdmaAccessInfo, binding);
  wa->rdmaAccessInfo = info;
  Dispatch(wa);
}

void RdmaServerHelper::RdmaRead(const Connection& connection, Vectors local, Vectors remote,
                                CallbackFunc done, void* arg) {
  Transfer(RdmaOpType::Read, connection.binding, local, remote, done, arg);
}

void RdmaServerHelper::RdmaWrite(RpcBinding* binding, Vectors local, Vectors remote,
                                 CallbackFunc done, void* arg) {
  Transfer(RdmaOpType::Write, binding, local, remote, done, arg);
}

}  // namespace kivo::fs
