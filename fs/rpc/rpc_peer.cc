#include "fs/rpc/rpc_peer.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/errors.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/stats.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_connect.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"

namespace kivo::fs {
namespace {

// Whether the peer may reach the caller's memory by RDMA to serve this call. If so, giving the call
// up must close all TCP connections: a server uses any RDMA connection of the call's binding, also
// a later one, and only so does the caller come back to the server as a new binding.
bool MayLendMemory(const RpcPeer& peer, const RpcWorkArea& wa) {
  constexpr uint16_t kOldFileRead = 22, kFileRead = 122;  // only their messages tell
  // What lies in a loan is not offered by RDMA as well.
  if (!peer.rdmaEndPoint() || wa.isReply_ || wa.options.loan) return false;
  return wa.options.hasRdmaPayload ||
         (wa.programId == FileServerProgramId &&
          (wa.procedureId == kOldFileRead || wa.procedureId == kFileRead));
}

}  // namespace

int ErrorOfSentCall(int err) {
  const bool tellsOfCall =
      err == ECONNREFUSED || err == ENOSYS || err == EKEYEXPIRED || err == kErrNoTicket;
  return tellsOfCall ? ECONNRESET : err;
}

RpcPeer::RpcPeer(RpcBindingInstance* module) : RpcBinding(module) {}
RpcPeer::~RpcPeer() = default;

std::vector<IpAddr> RpcPeer::Addresses() const {
  std::lock_guard lock(module_.wkBindingMtx);
  return addresses_;
}

void RpcPeer::NewCallCB(RpcWorkArea* wa) {
  if (connectState_ == Unusable) return module_.Complete(wa, EPROTO);
  NewCall(wa);
}

void RpcPeer::NewCall(RpcWorkArea* wa) {
  module_.CountNewCall();
  const bool isMarked = wa->procedureId & kRpcNeverTimesOut;
  wa->doNotTimeout_ = doNotTimeout_ || isMarked;
  wa->procedureId &= ~kRpcNeverTimesOut;
  const bool timesOut = !doNotTimeout_ && (!isMarked || wa->options.loan);
  if (timesOut && connectState_ != Program) {
    uint64_t millis = wa->options.timeoutSeconds * uint64_t{1000};
    if (millis == 0 && connectState_ != Connected)
      millis = std::max(0, connectTimeoutMillis_.load());
    if (millis == 0) millis = timeoutSeconds_ * uint64_t{1000};
    module_.RememberWA(wa, millis);
  }
  if (wa->options.stop && connectState_ != Program) module_.WatchStop(wa);
  wa->callId = ++nextCallId_;
  ConnectToPeer(wa);
}

void RpcPeer::ConnectToPeer(RpcWorkArea* wa) {
  if (const uint32_t threshold = inactiveThreshold100Millis_) {
    const auto now = Clock::now();
    const auto rested = now - std::exchange(lastRequest_, now);
    if (!anon_ && connectState_ == Connected && calls_.empty() && loans_.empty() &&
        contexts_ == 0 && rested > std::chrono::milliseconds(100) * threshold) {
      CloseAllConnections(ECONNRESET);
    }
  }
  if (connectState_ == Program) return module_.LocalRequest(wa);
  if (connectState_ == Unusable || isONC_) return module_.Complete(wa, EADDRNOTAVAIL);

  wa->state_ = RpcWorkArea::WaitingToXmit;
  queue_.push_back(wa);
  if (connectState_ == Connected) return module_.Transmit(this);
  if (connectState_ != Disconnect) return;
  if (int err = Connect()) Close(err);
}

int RpcPeer::Connect() {
  std::vector<IpAddr> addresses;
  {
    std::lock_guard lock(module_.wkBindingMtx);
    if (anon_) return EADDRNOTAVAIL;
    addresses = addresses_;
  }
  if (secure_) {
    FetchTicket();
    if (int err = TicketError()) {
      RPC_TRACE(1, "Unable to connect to the peer %s as ticket %s", GetPeerSockAddr().c_str(),
                err == kErrNoTicket ? "is not present" : "has expired");
      return err;
    }
    // If this process can open that ticket, it can open the peer's, too, and may serve its calls.
    module_.ChoosePort(
        this, Security::GetSecurityInstance()->HasKeyOf(ticketAndKeyToUse_->encryptedticket()));
    whoIAmFlags_ = ~0u;
  }
  SetRpcDebugState();
  if (addresses.empty()) return EREMOTEIO;
  std::erase_if(addresses, [&](const IpAddr& ip) { return Contains(blackListed_, ip); });
  int err = ECONNRESET;
  if (addresses.empty()) {
    RPC_LOG(
        "Unable to connect to the peer %s as no well known connection is present in its binding, "
        "err %d",
        GetPeerSockAddr().c_str(), err);
  }
  for (const IpAddr& ip : addresses) {
    TellRdma(g_RdmaHelper->AddRdmaConnectionFunc, ip);
    UniqueFd socket;
    err = ConnectTo(module_.server(), ip, port_, &socket);
    RPC_TRACE(3, "Connect to peer [%s]:%u, binding %p sock %d, err %d", ip.toString().c_str(),
              port_, this, socket.get(), err);
    if (err) continue;
    if (addresses.size() > 1) GiveUpEarly(socket.get());
    auto conn = std::make_unique<RpcConnection>(&module_, std::move(socket), ip, listenPort_);
    if ((err = rpctrace::SystemError("epoll-ctl-add pollout for connect", conn->Open()))) continue;
    conn->peer_ = this;
    conn->connectState_ = Connecting;
    connections_.push_back(std::move(conn));
  }
  if (connections_.empty()) return err;
  connectState_ = Connecting;
  return 0;
}

void RpcPeer::Adopt(std::unique_ptr<RpcConnection> conn) {
  conn->peer_ = this;
  ConnectionStands(connections_.emplace_back(std::move(conn)).get());
}

void RpcPeer::ConnectionStands(RpcConnection* conn) {
  if (connectState_ <= Connecting) epoch_ = module_.NextEpoch();
  SetRpcDebugState();
  conn->myConnId_ = module_.NextEpoch();
  if (!secure_ || (connectState_ == Connected && !anon_)) {
    conn->connectState_ = Connected;
    return SetConnected();
  }
  conn->connectState_ = Authenticating;
  if (connectState_ == Connected) return;  // KeyShown has the last word
  // The first one carries the handshake, which decides for those that come until it is over.
  const bool first = std::exchange(connectState_, Authenticating) != Authenticating;
  if (first && !anon_) StartAuthentication(conn);
}

void RpcPeer::SetConnected() {
  SetRpcDebugState();
  connectState_ = Connected;
  module_.Transmit(this);
}

const std::string& RpcPeer::whoIAm() {
  const uint32_t now = flags();
  if (std::exchange(whoIAmFlags_, now) != now) whoIAm_ = module_.WhoIAm(*this);
  return whoIAm_;
}

void RpcPeer::Transmit() {
  // A round in which no connection could take anything ends it.
  for (size_t idle = 0; idle < connections_.size();) {
    nextXmitPeer_ = (nextXmitPeer_ + 1) % connections_.size();
    idle = connections_[nextXmitPeer_]->SendBatch() ? 0 : idle + 1;
  }
}

void RpcPeer::LogTimeout(const RpcWorkArea& wa) const {
  auto text = [&](const IpAddr& ip) { return " [" + ip.toString() + "]:" + std::to_string(port_); };
  std::string ips, where = " " + GetPeerSockAddr();
  for (const IpAddr& ip : Addresses()) ips += text(ip);
  for (const auto& conn : connections_) {
    if (conn.get() == wa.conn) where = text(conn->ip_);
  }
  if (wa.state_ == RpcWorkArea::WaitingToXmit) {
    RPC_LOG("Timing out request %u.%u waiting to xmit \nbinding ips are:%s ", wa.programId,
            wa.procedureId, ips.c_str());
  } else if (wa.state_ == RpcWorkArea::InDataRead) {
    RPC_LOG("Timing out GetData %u.%u from%s request %d\nbinding ips are:%s ", wa.programId,
            wa.procedureId, where.c_str(), wa.callId == 0, ips.c_str());
  } else {
    RPC_LOG("Timing out request %u.%u %s to%s\nbinding ips are:%s ", wa.programId, wa.procedureId,
            wa.state_ == RpcWorkArea::Xmitting ? "xmitting" : "sent", where.c_str(), ips.c_str());
  }
}

void RpcPeer::TellIfSilent(const RpcWorkArea& wa) {
  const uint64_t now = module_.ticks();
  if (now - std::max(heardAt_, wa.rememberedAt_) < kSilentTicks || silenceToldAt_ > heardAt_)
    return;
  // Servers of streams hold a fetch until there are new messages.
  if (wa.callId == 0 || wa.programId == SkarelServerProgramId) return;
  silenceToldAt_ = now;
  const char* missing = connectState_ <= Connecting ? "connection to" : "answer from";
  KTRACE(RPC, Err, "No %s %s for 10 seconds", missing, GetPeerSockAddr().c_str());
}

RpcConnection* RpcPeer::HeldBy(const RpcWorkArea& wa) const {
  // The rest of its frame would come from buffers that its owner takes back.
  const bool lent = wa.state_ == RpcWorkArea::Xmitting &&
                    (!wa.options.requestData.empty() || (wa.isReply_ && wa.context->offloaded_));
  const bool spliced =
      wa.state_ == RpcWorkArea::WaitingForReply && wa.conn && wa.conn->MayHoldDataOf(wa);
  return lent || spliced ? wa.conn : nullptr;
}

bool RpcPeer::AbandonsMemory(const RpcWorkArea& wa) {
  return calls_.Find(wa.callId) == &wa && MayLendMemory(*this, wa);
}

void RpcPeer::GiveUp(RpcWorkArea* wa, int err) {
  SetRpcDebugState();
  if (calls_.Remove(wa)) KeepLoan(*wa);
  for (const auto& conn : connections_) conn->DiscardData(wa);
  module_.Complete(wa, err);
}

void RpcPeer::KeepLoan(const RpcWorkArea& wa) {
  if (!wa.options.loan) return;
  const auto loan = std::make_shared<RpcLoan>();
  *wa.options.loan = loan;
  const bool wasStopped = wa.options.stop && *wa.options.stop;  // then the peer need not be late
  loans_.push_back({wa.callId, wa.conn, wa.conn->ip_, RpcLoan::Clock::now(), wasStopped, loan});
  if (!wasStopped) isLateWithLoan_ = true;
}

void RpcPeer::LimitLoans(std::chrono::minutes longest, const IpAddr* to) {
  const auto end = RpcLoan::Clock::now() + longest;
  for (const Loan& lent : loans_) {
    if (lent.conn || (to && !lent.ip.Equals(*to))) continue;
    lent.loan->end = std::min(lent.loan->end.load(), end);
  }
}

void RpcPeer::EndLoans(uint32_t answered) {
  LimitLoans(std::chrono::hours(1));
  const auto now = RpcLoan::Clock::now();
  std::erase_if(loans_, [&](const Loan& lent) {
    if (lent.callId == answered) lent.loan->end = now;
    return lent.callId == answered || !lent.conn;
  });
  // Each lost loan has cost a caller a long wait, and costs the process its pages. After a few the
  // peer is lent nothing more.
  int lostToSpare = 4;
  isLateWithLoan_ = std::ranges::any_of(loans_, [&](const Loan& lent) {
    const bool isLost = now - lent.since >= std::chrono::hours(1);
    return isLost ? --lostToSpare < 0 : !lent.wasStopped;
  });
}

void RpcPeer::TimeoutCall(RpcWorkArea* wa) {
  if (wa->isAuthRequest_ && GoesOnWithHandshake(wa)) return;
  LogTimeout(*wa);
  RpcConnection* const broken = HeldBy(*wa);
  const bool abandonsMemory = AbandonsMemory(*wa);
  GiveUp(wa, ETIMEDOUT);
  if (abandonsMemory) return CloseAllConnections(ECONNRESET);
  if (broken) broken->CloseConnection(ETIMEDOUT);
}

void RpcPeer::StopCall(RpcWorkArea* wa) {
  if (!HeldBy(*wa) && !AbandonsMemory(*wa)) GiveUp(wa, ECANCELED);
}

void RpcPeer::CloseAllConnections(int err) {
  RPC_TRACE(1, "Closing all connections of %s with err %d", GetPeerSockAddr().c_str(), err);
  while (!connections_.empty()) connections_.back()->CloseConnection(err);
  if (rdmaKey_) module_.CloseRdmaOnc(this);
}

void RpcPeer::CloseBindingInRpc(RpcWorkArea* wa) {
  CloseAllConnections(ECONNRESET);
  module_.Complete(wa, 0);
}

void RpcPeer::ConnectionClosed(RpcConnection* closed, int err) {
  if (err) errors_++;
  SetRpcDebugState();
  // A stranger that names a client's address does not end what the client has from there.
  if (!anon_ || closed->connectState_ == Connected) {
    TellRdma(g_RdmaHelper->RdmaDisconnectFunc, closed->ip_);
  }
  bool abandonsMemory = false;
  calls_.TakeIf([&](RpcWorkArea* wa) {
    if (wa->conn != closed) return false;
    KeepLoan(*wa);
    abandonsMemory |= MayLendMemory(*this, *wa);
    module_.Complete(wa, ErrorOfSentCall(err));
    return true;
  });
  for (Loan& lent : loans_) {
    if (lent.conn == closed) lent.conn = nullptr;
  }
  if (abandonsMemory && !connections_.empty()) return CloseAllConnections(ECONNRESET);
  // As far as the best of the others has come.
  connectState_ = Disconnect;
  for (ConnectState state : {Connecting, Authenticating, Connected}) {
    for (const auto& conn : connections_) {
      if (conn->connectState_ == state) connectState_ = state;
    }
  }
  // Late handshakes don't hold up the calls of a server that has been reached: the next one
  // connects.
  if (!anon_ && closed->connectState_ == Connected && connectState_ == Authenticating) {
    return CloseAllConnections(err);
  }
  if (connectState_ == Connected) module_.Transmit(this);
  // Whoever is reached next may be a server that has started anew.
  if (connectState_ <= Connecting) ForgetKeys();
  if (connectState_ == Disconnect) Close(err);
}

void RpcPeer::ForgetKeys() {
  ticketObtained_.reset();
  holder_ = kNobody;
  peerConnIds_.clear();
  ticketShown_.reset();
  nextSessionKey_.clear();
  prevSessionKey_.clear();
  SetSessionKey({});
  keyNum_ = 0;
}

void RpcPeer::FreeBuffers() {
  calls_ = {};
  connections_.shrink_to_fit();
  peerConnIds_.shrink_to_fit();
  whoIAm_ = {};
  whoIAmFlags_ = ~0u;
}

void RpcPeer::Close(int err) {
  while (RpcWorkArea* wa = queue_.pop_front()) module_.Complete(wa, err);
  calls_.TakeIf([&](RpcWorkArea* wa) {
    module_.Complete(wa, err);
    return true;
  });
  if (anon_) module_.SetUnusable(this);
}

}  // namespace kivo::fs
