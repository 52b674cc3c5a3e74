// Tickets and keys of a binding, and the handshake in which two processes agree on them.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>

#include "fs/common/errors.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/rpcheader.pb.h"

namespace kivo::fs {
namespace {

// A longer key is the greater one.
bool Greater(const std::string& a, const std::string& b) {
  return a.size() != b.size() ? a.size() > b.size() : a > b;
}

}  // namespace

// ---- Who the peer is

int RpcPeer::TakeTicket(std::shared_ptr<const Ticket> ticket, ServerKeyType type) {
  if (!ticket) return EINVAL;
  const uint32_t uid = ticket->usercreds().uid();
  if (!BelongsTo(HolderOf(*ticket, type))) return EACCES;
  allowImpersonation_ = uid == getuid() || ticket->canuserimpersonate() || type == ClusterKey;
  impersonationScoped_ =
      allowImpersonation_ && ticket->impersonateduids_size() + ticket->impersonatedgids_size() > 0;
  isTenantUser_ |= ticket->istenant();
  obtainedKeyType_ = type;
  ticketObtained_ = std::move(ticket);
  return 0;
}

int64_t RpcPeer::HolderOf(const Ticket& ticket, ServerKeyType type) {
  Ticket rights;
  rights.set_istenant(ticket.istenant());
  rights.set_canuserimpersonate(ticket.canuserimpersonate() || type == ClusterKey);
  *rights.mutable_impersonateduids() = ticket.impersonateduids();
  *rights.mutable_impersonatedgids() = ticket.impersonatedgids();
  const uint64_t hash = std::hash<std::string>()(rights.SerializeAsString());
  return static_cast<int64_t>(hash >> 33 << 32 | ticket.usercreds().uid());
}

bool RpcPeer::BelongsTo(int64_t holder) {
  if (holder_ == kNobody) holder_ = holder;
  return holder_ == holder;
}

// ---- Which connections are the client's

bool RpcPeer::MayJoin(int64_t holder, uint32_t connId) const {
  return anon_ && holder != kNobody && holder_ == holder &&
         std::ranges::find(peerConnIds_, connId) == peerConnIds_.end();
}

bool RpcPeer::TakeConnId(uint32_t connId) {
  if (std::ranges::find(peerConnIds_, connId) != peerConnIds_.end()) return false;
  peerConnIds_.push_back(connId);
  return true;
}

int RpcPeer::KeyShown(RpcConnection* conn, bool isFirst) {
  // The blacklist may have grown since the ticket came, and a renewed one may have overtaken it.
  std::shared_ptr<const Ticket> ticket = std::move(conn->peerTicket_);
  if (!ticket || Security::IsTicketBlacklisted(*ticket)) return EACCES;
  if (!ticketObtained_ || ticketObtained_->expirytime() <= ticket->expirytime()) {
    if (int err = TakeTicket(std::move(ticket), conn->peerKeyType_)) return err;
  }
  if (std::exchange(conn->connectState_, Connected) == Connected) return 0;
  SetConnected();
  if (!isFirst) module_.CloseDuplicates(this, *conn);  // the binding may go with them
  return 0;
}

// ---- Which key a frame is sealed with

bool RpcPeer::FetchTicket() {
  std::string cluster;
  ServerKeyType type;
  {
    std::lock_guard lock(module_.wkBindingMtx);
    cluster = clusterName_;
    type = keyType_;
  }
  auto ticket = std::make_shared<TicketAndKey>();
  if (cluster.empty() || Security::GetSecurityInstance()->GetTicketAndKeyForCluster(
                             type, cluster.c_str(), ticket.get())) {
    return false;
  }
  ticketAndKeyToUse_ = std::move(ticket);
  return true;
}

int RpcPeer::TicketError() const {
  if (!ticketAndKeyToUse_) return kErrNoTicket;
  return Security::IsTicketAndKeyUsable(*ticketAndKeyToUse_) ? 0 : EKEYEXPIRED;
}

int RpcPeer::ChooseKey(const RpcWorkArea& wa, bool firstRequest, FrameKey* with,
                       std::string* header) {
  if (int err = OfferNextSessionKey(header)) return err;
  if (wa.isReply_) return ChooseReplyKey(*wa.context, with);
  if (anon_ && !sessionKey_.empty()) {  // a client that opened the session with its own ticket
    with->key = AsKey(sessionKey_);
    return 0;
  }

  if (TicketError()) FetchTicket();  // a renewed one may be there by now
  if (int err = TicketError()) return err;
  if (wa.isAuthRequest_ || firstRequest || sessionKey_.empty()) {
    ticketShown_ = ticketAndKeyToUse_;
    with->key = ticketAndKeyToUse_->userkey();
    with->ticket = ticketAndKeyToUse_->encryptedticket();
    if (!sessionKey_.empty()) {
      // The server moves on to a new key once it has seen a frame with it. Until then it only knows
      // the one before, and takes that afterwards, too.
      RpcHeader shown;
      shown.mutable_sessionkey()->set_key(prevSessionKey_.empty() ? sessionKey_ : prevSessionKey_);
      shown.AppendPartialToString(header);
    }
  } else {
    with->key = AsKey(sessionKey_);
  }
  return 0;
}

int RpcPeer::ChooseReplyKey(const RpcCallContext& call, FrameKey* with) const {
  if (call.isAuthRequest_ && call.ticket_) {
    with->key = call.ticket_->userkey();
  } else if (!sessionKey_.empty()) {
    with->key = AsKey(sessionKey_);
  } else if (ticketShown_ && !call.knowsSessionKey_) {
    with->key = ticketShown_->userkey();
  } else {
    RPC_TRACE(1, "Null key: Dropping reply (to be sent), seqno %lu", call.sequenceNo_);
    return ESTALE;
  }
  return 0;
}

// ---- Changing the session key

int RpcPeer::OfferNextSessionKey(std::string* header) {
  if (connectState_ != Connected || Clock::now() < keyRenewal_) return 0;
  // A peer that makes the keys could keep its session for ever. It has the lifetime of one key to
  // show a renewed ticket.
  const uint32_t leeway = sessionKeyServer_ ? 0 : sessionKeySeconds_.load();
  if (ticketObtained_ && Security::IsTicketExpired(*ticketObtained_, leeway)) return ETIME;
  if (!sessionKeyServer_) return 0;
  if (nextSessionKey_.empty()) {
    Key key;
    if (int err = Security::GenerateRandomKey(&key)) return err;
    nextSessionKey_ = key.key();
  }
  RpcHeader offer;
  offer.mutable_nextsessionkey()->set_key(nextSessionKey_);
  offer.set_keynum(keyNum_);
  offer.AppendPartialToString(header);
  return 0;
}

void RpcPeer::TakeNextSessionKey(const RpcHeader& header) {
  const std::string& offered = header.nextsessionkey().key();
  if (offered.empty() || !header.has_keynum() || header.keynum() < keyNum_) return;
  // When both sides offer one, the smaller one wins on both.
  if (!nextSessionKey_.empty() && !Greater(nextSessionKey_, offered)) return;
  RPC_TRACE(3, "Got new session key, changing session key for %s", GetPeerSockAddr().c_str());
  nextSessionKey_ = offered;
  ChangeSessionKey();
}

void RpcPeer::ChangeSessionKey() {
  prevSessionKey_ = sessionKey_;
  SetSessionKey(std::exchange(nextSessionKey_, {}));
  keyNum_++;
}

void RpcPeer::SetSessionKey(std::string key) {
  std::lock_guard lock(module_.wkBindingMtx);
  sessionKey_ = std::move(key);
  keyRenewal_ = Clock::now() + std::chrono::seconds(sessionKeySeconds_);
}

std::array<const std::string*, 3> RpcPeer::FrameKeys() const {
  return {&sessionKey_, nextSessionKey_.empty() ? &prevSessionKey_ : &nextSessionKey_,
          ticketShown_ ? &ticketShown_->userkey().key() : nullptr};
}

bool RpcPeer::IsSessionKey(const std::string& key) const {
  return !key.empty() && (key == sessionKey_ || key == prevSessionKey_);
}

// ---- The handshake

struct RpcPeer::AuthenticationWA {
  RpcPeer* peer;
  uint32_t epoch;
  AuthenticationReq request = {};
  AuthenticationResp response = {};
  RpcWorkArea rpcWA = {};
};

void RpcPeer::StartAuthentication(RpcConnection* conn) {
  auto* auth = new AuthenticationWA{.peer = this, .epoch = epoch_};
  auth->request.set_challenge(Security::GenerateRandomNumber());
  auth->request.set_exchangeid(module_.server().hostId_);
  RpcWorkArea& wa = auth->rpcWA;
  wa.callBinding = this;
  wa.isAuthRequest_ = wa.encryptMsg_ = true;
  wa.responseReceived_ = wa.doNotTimeout_ = false;
  wa.programId = SecureServerProgramId;
  wa.procedureId = ChallengeResponseProc;
  wa.message = &auth->request;
  wa.replyMsg = &auth->response;
  wa.callId = ++nextCallId_;
  wa.cbarg_ = auth;
  wa.srcCpuQid_ = module_.queue();
  wa.doneCB_ = [](void* arg, int err) {
    std::unique_ptr<AuthenticationWA> auth(static_cast<AuthenticationWA*>(arg));
    if (auth->peer->epoch_ == auth->epoch) auth->peer->ConnectionAuthenticated(*auth, err);
  };
  wa.options.timeoutSeconds = timeoutSeconds_;
  AwaitHandshake(&wa);
  conn->inHandshake_ = true;
  conn->Queue(&wa);
}

// Gives the handshake the next part of a call's time, of which its options hold the rest.
void RpcPeer::AwaitHandshake(RpcWorkArea* wa) {
  const uint32_t part = std::min(wa->options.timeoutSeconds, handshakeSeconds_.load());
  wa->options.timeoutSeconds -= part;
  module_.ForgetWA(wa);
  module_.RememberWA(wa, part * uint64_t{1000});
}

// The handshake has had a part of its time. Another connection may fare better by now.
bool RpcPeer::GoesOnWithHandshake(RpcWorkArea* wa) {
  if (wa->options.timeoutSeconds == 0) return false;
  AuthenticateNext();
  AwaitHandshake(wa);
  return true;
}

void RpcPeer::AuthenticateNext() {
  const auto next = std::ranges::find_if(connections_, [](const auto& conn) {
    return conn->connectState_ == Authenticating && !conn->inHandshake_;
  });
  if (next != connections_.end()) StartAuthentication(next->get());
}

void RpcPeer::ConnectionAuthenticated(const AuthenticationWA& auth, int err) {
  const auto found = std::ranges::find_if(
      connections_, [&](const auto& conn) { return conn.get() == auth.rpcWA.conn; });
  RpcConnection* const conn = found == connections_.end() ? nullptr : found->get();
  const bool isLate = connectState_ == Connected;  // others serve the calls, which it may join
  if (connectState_ != Authenticating && !(isLate && conn)) return;
  const AuthenticationResp& response = auth.response;
  if (!err) err = response.has_status() ? response.status() : EINVAL;
  if (!err && !(response.has_challengeresponse() && response.has_sessionkey())) err = EINVAL;
  if (!err && response.challengeresponse() != auth.request.challenge() + 1) err = EACCES;
  const std::string& key = response.sessionkey().key();
  if (!err && isLate && !IsSessionKey(key)) err = ESTALE;  // the server has made another session
  if (err) {
    RPC_TRACE(1, "Authentication to %s failed with %d", GetPeerSockAddr().c_str(), err);
    AuthenticateNext();  // one that stands, or has yet to, may fare better
    if (conn) conn->CloseConnection(err);
    return;
  }
  if (!isLate) {
    if (sessionKey_.empty() || Greater(sessionKey_, key)) {
      prevSessionKey_ = sessionKey_;
      SetSessionKey(key);
    }
    sessionKeyServer_ = !response.has_exchangeresponse() || response.exchangeresponse();
  }
  if (conn) conn->inHandshake_ = false;
  MarkAuthenticated();
}

int RpcPeer::AnswerChallenge(const AuthenticationReq& request, AuthenticationResp* reply) {
  if (sessionKey_.empty()) {
    Key key;
    if (int err = Security::GenerateRandomKey(&key)) return err;
    SetSessionKey(key.key());
  }
  // Of the two processes, the one with the higher id makes the next session keys.
  sessionKeyServer_ = !request.has_exchangeid() || module_.server().hostId_ >= request.exchangeid();
  reply->set_status(0);
  reply->set_challengeresponse(request.challenge() + 1);
  reply->set_exchangeresponse(!sessionKeyServer_);
  reply->mutable_sessionkey()->set_key(sessionKey_);
  return 0;
}

void RpcPeer::MarkAuthenticated() {
  RPC_TRACE(5, "Authentication complete for %s", GetPeerSockAddr().c_str());
  for (const auto& conn : connections_) {
    if (conn->connectState_ == Authenticating && !conn->inHandshake_) {
      conn->connectState_ = Connected;
    }
  }
  SetConnected();
}

// ---- Renewed tickets

struct TicketRefresh {
  CallbackFunc done;
  void* arg;
  int pending = 1;  // peers that have yet to answer, and the walk over them
  int err = 0;

  void OneIsDone(int result) {
    if (result) err = result;
    if (--pending > 0) return;
    std::unique_ptr<TicketRefresh> self(this);
    done(arg, err);
  }
};

void RpcBinding::RefreshTicketOnAllBinding(int module, CallbackFunc done, void* arg) {
  RpcBindingInstance* instance = RpcBindingInstance::Get(module);
  if (!instance) return done(arg, 0);
  instance->Post([=] {
    auto* refresh = new TicketRefresh{done, arg};
    instance->ForEachPeer([refresh](RpcPeer* peer) { peer->RefreshTicket(refresh); });
    refresh->OneIsDone(0);
  });
}

void RpcPeer::RefreshTicket(TicketRefresh* refresh) {
  constexpr int kRetries = 5;
  struct Call {
    RpcPeer* peer;
    TicketRefresh* refresh;
    int retryCount = 0;
    RefreshTicketReq request = {};
    RefreshTicketResp response = {};
    RpcWorkArea wa = {};

    void Send() {
      peer->SendRequest(SecureServerProgramId, RefreshTicketProc, &request, &response, Done, this,
                        &wa);
    }
    static void Done(void* arg, int err) {
      std::unique_ptr<Call> call(static_cast<Call*>(arg));
      const std::string peer = call->peer->GetPeerSockAddr();
      // One that does not answer may have it, or shows it when the connection has been made anew.
      if (err && err != ETIMEDOUT && ++call->retryCount <= kRetries) {
        RPC_LOG("Failed to refresh ticket to %s retry %d", peer.c_str(), call->retryCount);
        return call.release()->Send();
      }
      if (!err) err = call->response.status();
      if (err) RPC_LOG("Failed to update ticket to %s error %d", peer.c_str(), err);
      call->refresh->OneIsDone(err);
    }
  };
  if (!secure_ || !FetchTicket()) return;
  // Whoever connects later presents the new one then.
  if (connectState_ != Authenticating && connectState_ != Connected) return;
  auto* call = new Call{this, refresh};
  call->request.set_encryptedticket(ticketAndKeyToUse_->encryptedticket());
  refresh->pending++;
  call->Send();
}

// ---- Blacklisted users

namespace {

// What the modules have been told, for those that start later.
struct Blacklist {
  std::mutex mutex;  // held while the modules are told, too: all hear the same order
  std::map<uint32_t, uint64_t> times;
};

Blacklist& BlacklistOfMyInstance() {
  static auto* lists = new std::array<Blacklist, kMaxInstances>;
  return (*lists)[MyCpuQueue().instance];
}

}  // namespace

void RpcBindingInstance::LoadBlacklist() {
  Blacklist& list = BlacklistOfMyInstance();
  std::lock_guard lock(list.mutex);
  std::vector<BlacklistedAe> entries;
  for (const auto& [uid, time] : list.times) entries.push_back({uid, time});
  Security::UpdateBlacklistedAe(entries, true);
}

void RpcBinding::BlacklistUsersAndCloseConnections(std::span<const BlacklistedAe> users,
                                                   bool reinit) {
  std::vector<BlacklistedAe> entries(users.begin(), users.end());
  Blacklist& list = BlacklistOfMyInstance();
  std::lock_guard lock(list.mutex);
  if (reinit) list.times.clear();
  for (const auto& [uid, time] : users) list.times[uid] = std::max(list.times[uid], time);
  RpcBindingInstance::PostToAll([=](RpcBindingInstance* module) {
    Security::UpdateBlacklistedAe(entries, reinit);
    module->ForEachPeer([](RpcPeer* peer) {
      const Ticket* ticket = peer->ticketObtained_.get();
      if (!ticket || !Security::IsTicketBlacklisted(*ticket)) return;
      RPC_TRACE(1, "Closing connection to %s for uid %u because the ticket is blacklisted",
                peer->GetPeerSockAddr().c_str(), ticket->usercreds().uid());
      peer->CloseAllConnections(ECONNABORTED);
    });
  });
}

void RpcBinding::RemoveFromBlacklist(std::span<const uint32_t> uids) {
  std::vector<uint32_t> copy(uids.begin(), uids.end());
  Blacklist& list = BlacklistOfMyInstance();
  std::lock_guard lock(list.mutex);
  for (uint32_t uid : uids) list.times.erase(uid);
  RpcBindingInstance::PostToAll([=](RpcBindingInstance*) { Security::RemoveBlacklistedAe(copy); });
}

}  // namespace kivo::fs
