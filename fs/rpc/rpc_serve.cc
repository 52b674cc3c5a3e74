// Serving calls: handing them to their programs, and sending what the programs answer. A call of
// this process to itself goes the same way, without a connection.
#include <google/protobuf/message_lite.h>

#include <cerrno>

#include "fs/common/memory/iov.h"
#include "fs/common/trace/stats.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_program.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/rpcheader.pb.h"

namespace kivo::fs {
namespace {

// Copies the data between two lists of buffers. EPROTO when there is no room for all of it.
int Copy(std::span<const iovec> from, std::span<const iovec> to) {
  // The whole source is asked for, so a shortfall shows in the count: 10 bytes into 8 bytes of
  // room give EPROTO.
  const size_t size = SizeOf(from);
  IOVHandler data;
  data.Init(from, size);
  return data.CopyOutIovec(to, 0, size) == size ? 0 : EPROTO;
}

}  // namespace

// The result points into the ticket and is good only as long as that is. Null means no ticket, or
// one without user credentials.
const CredentialsMsg* RpcCallContext::GetCredentials() const {
  return ticket_ && ticket_->has_usercreds() ? &ticket_->usercreds() : nullptr;
}

void RpcCallContext::ShrinkSlab() { RPC_LOG("RpcCallContext Shrink: Released memory 0 avail"); }

// Takes the call into the books of the module and the peer. Ownership leaves the unique_ptr here;
// FreeContext takes it back and undoes the counts.
RpcCallContext* RpcBindingInstance::Keep(std::unique_ptr<RpcCallContext> call, RpcPeer* peer) {
  activeContexts_.push_back(call.get());
  call->number_ = ++callsMade_;
  peer->contexts_++;
  // A load and a separate store, not an atomic increment: this is right only while one thread at a
  // time changes the count, though others may read it.
  activeCount_.store(activeCount() + 1, std::memory_order_relaxed);
  call->binding_ = peer;
  // Kept so that a later reply or release can tell whether the binding has moved on to another
  // epoch since the call came.
  call->bindingEpoch_ = peer->epoch_;
  call->Mark();
  return call.release();
}

// The call must have its program_ set already. All the fields are filled in before the hand-over,
// because the program may finish and free the call at once; nothing here may touch it after that.
void RpcBindingInstance::DispatchNewCall(std::unique_ptr<RpcCallContext> arrived, RpcPeer* peer) {
  RpcCallContext* call = Keep(std::move(arrived), peer);
  if (!call->isAuthRequest_) peer->served_ = true;
  server_.ipStats_[peer->statIdx_].in++;
  call->arrTime_ = GlobalDispatch::CurrentTimeMillis();
  call->peerPort_ = peer->port();
  call->natIp_ = peer->natIp_;
  call->isSecure_ = peer->secure();
  // Without a secure binding impersonation is allowed; with one, the peer's own setting decides.
  call->allowImpersonation_ = !peer->secure() || peer->allowImpersonation_;
  call->impersonationScoped_ = peer->secure() && peer->impersonationScoped_;
  call->isTenantUser_ = peer->isTenantUser_;
  RPC_TRACE(4, "<InCall: [%s]:%u c %p pro %p %d.%d e:%d seq:%lu len:%zu",
            call->peerIp_.toString().c_str(), call->peerPort_, call, call->program_,
            call->program_->programId(), call->procedureId_, call->peerEpoch_, call->sequenceNo_,
            call->message_.size());

  if (auto dispatch = call->program_->dispatchFunc()) return dispatch(peer, call);
  // It captures nothing, so it can pass as a plain function pointer; the call itself travels as
  // the argument.
  auto run = [](void* arg, int) {
    auto* call = static_cast<RpcCallContext*>(arg);
    call->program_->RequestArrived(call->binding_, call);
  };
  GlobalDispatch::ExecuteAt(server_.iid_, call->program_->CpuQ(call->procedureId_), run, call, 0,
                            &call->globalWA_);
}

void RpcBindingInstance::FreeContext(RpcCallContext* context) {
  // The call is destroyed on leaving, after the connection and the binding have been told, as both
  // are reached through it.
  std::unique_ptr<RpcCallContext> call(context);
  if (call->conn_) call->conn_->Served(*call);
  call->binding_->contexts_--;
  activeCount_.store(activeCount() - 1, std::memory_order_relaxed);
}

void RpcBindingInstance::Drop(const RpcCallContext& call) {
  // A local caller has no connection whose loss would wake it, so its call has to be ended here.
  if (call.localWA_) Complete(call.localWA_, ECONNABORTED);
  // NFS programs drop what a client has sent anew while they are still at work on it: an error
  // message would fail the client's call.
  if (call.rdmaWA_ && g_RdmaHelper->OncDropRdmaCallFunc)
    g_RdmaHelper->OncDropRdmaCallFunc(call.rdmaWA_);
}

void RpcPeer::ReleaseResourcesInternal(RpcWorkArea* wa) {
  module_.Drop(*wa->context);
  // The resources are let go in either case; ESTALE only tells the program that the binding's
  // epoch has changed since the call arrived.
  module_.Complete(wa, wa->context->bindingEpoch_ == epoch_ ? 0 : ESTALE);
}

void RpcPeer::CloseConnectionOf(const RpcCallContext& call) {
  if (call.conn_) call.conn_->CloseConnection(ECONNABORTED);
  if (rdmaKey_) module_.CloseRdmaOnc(this);
}

void RpcPeer::CloseIncomingConnectionCB(RpcWorkArea* wa) {
  CloseConnectionOf(*wa->context);
  module_.Complete(wa, 0);
}

// Fetches the bulk data of a call into the program's buffers. The order of the tests counts: RDMA,
// then a local caller, then data that has already arrived, and only then a read from the
// connection.
void RpcPeer::GetDataStart(RpcWorkArea* wa) {
  if (rdmaKey_)
    return connectState_ == Connected ? TransferByRdma(wa) : module_.Complete(wa, ENOTCONN);
  RpcCallContext* call = wa->context;
  std::span<const iovec> buffers = wa->options.replyData;
  if (call->localWA_)
    return module_.Complete(wa, Copy(call->localWA_->options.requestData, buffers));
  if (call->state_ == RpcCallContext::HaveRequest ||
      call->state_ == RpcCallContext::HaveONCPacket) {
    // The data lies right behind the message in the same buffer: with 500 bytes held and a message
    // of 100, it is the 400 from offset 100.
    const iovec data = {call->bytes_.data() + call->message_.size(),
                        call->bytes_.size() - call->message_.size()};
    return module_.Complete(wa, Copy({&data, 1}, buffers));
  }
  if (!call->conn_) return module_.Complete(wa, ENOTCONN);
  // Once more, and it would take the bytes of whatever call comes next.
  if (call->state_ != RpcCallContext::WaitingForDataRead) return module_.Complete(wa, EINVAL);
  // Changed before the read begins, so that a second request for the data gets EINVAL above.
  call->state_ = RpcCallContext::ReadingData;
  call->Mark();
  // Seconds become milliseconds, multiplied in 64 bits: 300 gives 300000.
  if (!call->doNotTimeout_) module_.RememberWA(wa, timeoutSeconds_ * uint64_t{1000});
  call->conn_->GetData(buffers, wa);
}

// Picks the way a reply takes: straight to a local caller, by way of serialization on another
// thread, or into a connection's queue.
void RpcPeer::NewReply(RpcWorkArea* wa) {
  RpcCallContext* call = wa->context;
  if (call->localWA_) return module_.LocalReply(wa);
  if (isONC_) {  // the client could not read a frame
    module_.Drop(*call);
    CloseConnectionOf(*call);
    return module_.Complete(wa, ECONNABORTED);
  }
  // The general question comes first to spare working out the size where nothing is offloaded. A
  // message above the limit is not offloaded either; it goes to the queue, and WriteFrame refuses
  // it with E2BIG.
  if (const RpcServer& server = module_.server(); server.Offloads() && wa->message) {
    const size_t size = wa->message->ByteSizeLong();
    if (server.Offloads(size) && size <= FramePrefix::kMaxMessage)
      return OffloadSerialize(wa, size);
  }
  QueueReply(wa);
}

void RpcPeer::QueueReply(RpcWorkArea* wa) {
  RpcCallContext* call = wa->context;
  call->Mark();
  if (!call->doNotTimeout_) module_.RememberWA(wa, timeoutSeconds_ * uint64_t{1000});
  // ESTALE is what the reply ends with if no other connection will do.
  if (!call->conn_) return ReplyOnAnyConnection(wa, ESTALE);
  call->conn_->Queue(wa);
}

// Queues the reply on the first fitting connection, or completes it with `err`. Replies to
// authentication requests, raw ones and those from an earlier epoch are not moved to another
// connection.
void RpcPeer::ReplyOnAnyConnection(RpcWorkArea* wa, int err) {
  const RpcCallContext& call = *wa->context;
  if (call.bindingEpoch_ == epoch_ && call.program_ && !call.isAuthRequest_ && !wa->isRaw_) {
    for (const auto& conn : connections_) {
      // On a secure binding the connection must also have been introduced.
      if (conn->connectState_ == Connected && (!secure_ || conn->IsIntroduced()))
        return conn->Queue(wa);
    }
  }
  module_.Complete(wa, err);
}

// ---- Calls of this process to itself

void RpcBindingInstance::LocalRequest(RpcWorkArea* wa) {
  RpcProgram* program = server_.LookupProgram(wa->programId);
  if (!program) return Complete(wa, ENOSYS);
  auto call = std::make_unique<RpcCallContext>();
  call->program_ = program;
  call->procedureId_ = wa->procedureId;
  call->localWA_ = wa;
  std::span<const iovec> data = wa->options.requestData;
  const size_t size = wa->message ? wa->message->ByteSizeLong() : SizeOf(data);
  if (size > FramePrefix::kMaxMessage + !wa->message) {
    RPC_LOG("localrpc: %s %zu too large", wa->message ? "msglen" : "iov data len", size);
    return Complete(wa, ENOSYS);
  }
  StatsOf(server_.iid_).rpc.localCallsRecd++;
  call->bytes_.resize(size);
  if (wa->message) {
    wa->message->SerializeWithCachedSizesToArray(call->bytes_.data());
    // Only the length is noted; the data stays with the caller until GetDataStart copies it.
    call->dataLen_ = SizeOf(data);
  } else {  // the data is the serialized request
    // The buffer has just been given the size of the data, so this copy has room for all of it.
    const iovec bytes = {call->bytes_.data(), call->bytes_.size()};
    (void)Copy(data, {&bytes, 1});
  }
  // A view into bytes_, taken only after the resize, which may move the storage.
  call->message_ = {reinterpret_cast<const char*>(call->bytes_.data()), call->bytes_.size()};
  DispatchNewCall(std::move(call), wa->callBinding);
}

// Completes two work areas: the caller's, with the outcome of the call, and the reply's, with 0
// whatever that outcome is.
void RpcBindingInstance::LocalReply(RpcWorkArea* reply) {
  RpcWorkArea* wa = reply->context->localWA_;
  // A reply under the reserved program carries no message, only an error encoded in its procedure
  // number.
  if (reply->programId == ReservedProgramId) {
    Complete(wa, RpcProgram::GetErrorFromReservedProc(reply->procedureId));
    return Complete(reply, 0);
  }
  std::span<const uint8_t> message = reply->serializedMsg;
  std::span<const iovec> data = reply->options.requestData, buffers;
  // Declared out here because `message` may point into it until TakeReply is done.
  std::string serialized;
  wa->err = 0;
  if (reply->message) {
    if (!reply->message->SerializePartialToString(&serialized)) {
      RPC_LOG("******* local serialize failed");
      wa->err = -1;
    }
    message = {reinterpret_cast<const uint8_t*>(serialized.data()), serialized.size()};
  } else if (message.empty() && data.size() == 1) {  // the data is the serialized reply
    message = {static_cast<const uint8_t*>(data[0].iov_base), data[0].iov_len};
    // Emptied so that the one buffer is not also counted and copied as bulk data.
    data = {};
  }
  // TakeReply gets the message and the size of the data, and names the buffers that the data is
  // then copied to.
  if (!wa->err && TakeReply(wa, message, SizeOf(data), false, &buffers)) {
    // An EPROTO from this copy stays as it is; only one left by TakeReply, for a reply without a
    // message object, becomes -2 below.
    wa->err = Copy(data, buffers);
  } else if (wa->err == EPROTO && !reply->message) {
    RPC_LOG("local reply: parse from IOV failed");
    wa->err = -2;
  }
  Complete(wa, wa->err);
  Complete(reply, 0);
}

}  // namespace kivo::fs
