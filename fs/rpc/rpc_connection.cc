/*
 * Takes a connection from its entry into the event loop to its close, and decides what becomes of
 * the records on it. Open registers the socket, NotifyConnected reads the outcome of a connect,
 * and CloseConnection passes the waiting records on: to another connection, back to the binding's
 * queue, or to their end with an error. In between, reading_, reader_ and room_ say where the next
 * bulk data goes, and unanswered_ weighs the peer's open calls so that reading can pause.
 */
#include "fs/rpc/rpc_connection.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <chrono>

#include "fs/common/trace/stats.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"

namespace kivo::fs {

RpcConnection::RpcConnection(RpcBindingInstance* module, UniqueFd socket, const IpAddr& ip,
                             uint16_t srcPort)
    : ip_(ip),
      srcPort_(srcPort),
      module_(*module),
      socket_(std::move(socket)),
      out_(module->blocks()),
      in_(module->blocks()) {}

RpcConnection::~RpcConnection() = default;

int RpcConnection::Open() {
  const RpcServer& server = module_.server();
  const bool isThisHost = ip_.isLoopBack() || (ip_.has_ipv4() && ip_.ipv4() >> 24 == 127) ||
                          server.addresses_.IsLocalIP(ip_);
  if (server.doVmSplice_ && (!isThisHost || SplicePipe::alsoToThisHost)) {
    out_.pipe().TurnOn(ip_, server.iid_);
  }
  StatsOf(module_.server().iid_).rpc.numConnects++;
  return module_.server().loop_.Add(socket_.get(), this);
}

uint16_t RpcConnection::PeerPort() const {
  sockaddr_in6 address = {};  // IPv4 has its port in the same place
  socklen_t length = sizeof address;
  getpeername(socket_.get(), reinterpret_cast<sockaddr*>(&address), &length);
  return ntohs(address.sin6_port);
}

void RpcConnection::NotifyConnected() {
  int err = 0;
  socklen_t length = sizeof err;
  // SO_ERROR holds the outcome of a connect that ran in the background; when it cannot be read,
  // that counts as a failed connect too.
  if (getsockopt(socket_.get(), SOL_SOCKET, SO_ERROR, &err, &length))
    err = rpctrace::SystemError("getsockopt", errno);
  if (err) {
    RPC_TRACE(1, "connect failed, ip %s, port %d, sock %d, err %d", ip_.toString().c_str(),
              peer_->port(), socket_.get(), err);
    // What is frozen or hangs still listens.
    if (err == ECONNREFUSED) peer_->LimitLoans(std::chrono::minutes(1), &ip_);
    return CloseConnection(err);
  }
  peer_->ConnectionStands(this);
}

void RpcConnection::SocketFailed(int err) {
  // This only buries the object, so its members can still be read below.
  CloseConnection(err);
  // The peer has ended it, or has gone; but what a frozen one never accepted, the kernel resets.
  if (seenReplies_ > 0 && (err == ECONNRESET || err == EPIPE)) {
    peer_->LimitLoans(std::chrono::hours(1));
  }
}

void RpcConnection::CloseConnection(int err) {
  // The socket is reset before any record is passed on, so a second close from within those calls
  // ends here.
  if (closed()) return;
  RPC_TRACE(3, "Closing connection [%s], binding %p, sock %d, err %d", ip_.toString().c_str(),
            peer_, socket_.get(), err);
  RpcStats& stats = StatsOf(module_.server().iid_).rpc;
  stats.numDisconnects++;
  if (err) stats.err[RPC_ERR_TOTAL]++;
  if (err == ECONNRESET) stats.err[RPC_ERR_ECONNRESET]++;
  // Comes before Reset, while the descriptor still names this socket; afterwards the system may
  // give its number to another.
  module_.server().loop_.Remove(socket_.get(), this);
  out_.pipe().Abandon(socket_.get());
  socket_.Reset();
  ListNode<NewlyAccepted>::Unlink();  // its binding may be deleted before it is
  module_.Bury(this);
  if (!peer_) return;
  while (RpcCallContext* call = calls_.pop_front()) call->conn_ = nullptr;
  // A reader whose request is still being sent is only marked by EndCall; the loop over sending_
  // below then completes it through Unsent.
  if (RpcWorkArea* wa = std::exchange(reader_, nullptr)) EndCall(wa, ErrorOfSentCall(err));
  while (RpcWorkArea* wa = queue_.pop_front()) {
    wa->isReply_ ? peer_->ReplyOnAnyConnection(wa, err) : module_.Complete(wa, err);
  }
  while (RpcWorkArea* wa = sending_.back()) Unsent(wa, err);
  peer_->ConnectionClosed(this, err);
}

void RpcConnection::Unsent(RpcWorkArea* wa, int err) {
  wa->LeaveQueue();
  if (wa->isReply_) return peer_->ReplyOnAnyConnection(wa, err);
  if (wa->responseReceived_) return module_.Complete(wa, wa->err);
  if (!peer_->calls_.Remove(wa)) {  // its reply is arriving on another connection
    wa->state_ = RpcWorkArea::InDataRead;
    return;
  }
  if (wa->isAuthRequest_) return module_.Complete(wa, err);
  wa->state_ = RpcWorkArea::WaitingToXmit;
  // CloseConnection takes the newest first: with A, B and C in sending_, C, B and A are put in
  // front in turn, and the binding's queue starts with A, B, C again.
  peer_->queue_.push_front(wa);
}

void RpcConnection::EndCall(RpcWorkArea* wa, int err) {
  if (wa->state_ != RpcWorkArea::Xmitting) return module_.Complete(wa, err);
  // The reply overtook the end of the request, whose buffers are still needed.
  wa->responseReceived_ = true;
  wa->err = err;
}

void RpcConnection::GetData(std::span<const iovec> buffers, RpcWorkArea* wa) {
  UseBuffers(buffers);
  if (room_ < dataLeft_) wa->err = EPROTO;  // what does not fit is lost
  reader_ = wa;
  if (wa->state_ != RpcWorkArea::Xmitting) wa->state_ = RpcWorkArea::InDataRead;
  if (reading_ == kHeldData) ReceiveLater();
  reading_ = kData;
}

void RpcConnection::UseBuffers(std::span<const iovec> buffers) {
  // With 5000 bytes to come, 8192 bytes of buffers give a room of 5000; 4096 give only 4096, for
  // which GetData sets EPROTO.
  room_ = std::min(SizeOf(buffers), dataLeft_);
  filled_ = 0;
  buffers_.Init(buffers, room_);
}

void RpcConnection::DiscardData(const RpcWorkArea* wa) {
  // Null matches only while there is no reader, and a record that is not the current reader
  // changes nothing.
  if (reader_ != wa || reading_ == kFrames) return;
  reader_ = nullptr;
  // There is no room now, but dataLeft_ stays, since the bytes must still be taken off the stream
  // before the next frame.
  UseBuffers({});
  if (reading_ == kHeldData) ReceiveLater();
  reading_ = kDiscard;
}

void RpcConnection::SetReadNotify(bool enabled) {
  readNotifyDisabled_ = !enabled;
  if (enabled) ReceiveLater();
}

// With its reply. Any ONC call may be a READ.
size_t RpcConnection::WeightOf(const RpcCallContext& call) const {
  // A call of 200 bytes weighs 200 + 16384 = 16584, or 200 + 131571 = 131771 on an ONC connection.
  // Neither isONC_ nor the size of bytes_ may change between Serve and Served, or unanswered_
  // drifts.
  return call.bytes_.size() + (isONC_ ? kMaxRecord : 16 << 10);
}

void RpcConnection::Serve(RpcCallContext* call) {
  call->conn_ = this;
  call->sock_ = socket();
  calls_.push_back(call);
  unanswered_ += WeightOf(*call);
}

void RpcConnection::Served(const RpcCallContext& call) {
  unanswered_ -= WeightOf(call);
  // Data that nobody has read must not block the connection.
  if (call.state_ == RpcCallContext::WaitingForDataRead) DiscardData(nullptr);
  if (paused_ && !Pauses()) ReceiveLater();
}

}  // namespace kivo::fs
