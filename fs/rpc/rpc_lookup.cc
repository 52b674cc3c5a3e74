// Finding the binding of a peer, by the addresses that a caller names or that the peer tells.
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>

#include "fs/common/security/security.h"
#include "fs/common/words.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_connect.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/rpcheader.pb.h"

namespace kivo::fs {
namespace {

// Of RpcBindingRequest::flags. The low byte goes into the binding.
constexpr uint32_t kExternal = 0x02;
constexpr uint32_t kClient = 0x08;
constexpr uint32_t kKeepAddresses = 0x20;  // an anonymous request adds none to a binding
constexpr uint32_t kHonourPeerId = 0x80;
constexpr uint32_t kNeverLocal = 0x200;
constexpr uint32_t kStored = 0xbf;

// False when there is no room, or the address is there.
bool AddTo(std::vector<IpAddr>* ips, const IpAddr& ip) {
  if (!ip.has_address() || ips->size() >= RpcBinding::MaxIps || Contains(*ips, ip)) return false;
  ips->push_back(ip);
  return true;
}

bool IsThisHostAlone(std::span<const IpAddr> ips) {
  return ips.size() == 1 && ips.front().isLoopBack();
}

std::string TextOf(std::span<const IpAddr> ips) {
  std::string text;
  for (const IpAddr& ip : ips) text += " " + ip.toString();
  return text;
}

}  // namespace

struct RpcBindingInstance::Wanted {
  std::vector<IpAddr> ips = {};
  uint16_t port = 0;
  uint16_t listenPort = 0;
  IpAddr natIp = {};
  uint32_t flags = 0;
  uint64_t peerId = 0;
  bool isAnon = false;
  std::string cluster = {};
  bool isNamed = false;  // the caller says so
  ServerKeyType keyType = ServerKey;
  bool secure = false;
  int64_t holder = RpcPeer::kNobody;  // of a caller's ticket

  // Whether the binding, found at one of the addresses, stands for this peer.
  bool Fits(const RpcPeer& b) const {
    if (b.port() != port || b.listenPort_ != listenPort) return false;
    if ((natIp.has_address() || b.natIp_.has_address()) && !natIp.Equals(b.natIp_)) return false;
    return (b.flags() & kClient) == (flags & kClient) && FitsSecurity(b);
  }
  // Only a plain cluster believes what a caller says of itself. So a secure server never shares a
  // binding with a caller, whichever of them came first, nor do callers of two users.
  bool FitsSecurity(const RpcPeer& b) const {
    if (!secure && !b.secure()) return true;
    if (isAnon != b.anon_) return false;
    if (isAnon) return secure == b.secure() && holder == b.holder_;
    if (cluster.empty()) return !secure || b.secure();  // it does not say
    return secure == b.secure() && FitsCluster(b);
  }
  // Calls to a secure server go to any of its addresses. So only its own cluster finds it, for
  // others may list its address beside their own. The host itself is the same to all of them.
  bool FitsCluster(const RpcPeer& b) const {
    if (IsThisHostAlone(b.addresses_)) return IsThisHostAlone(ips);
    if (!b.clusterName_.empty()) return SameWord(b.clusterName_, cluster);
    return std::ranges::all_of(b.addresses_, [&](const IpAddr& ip) { return Contains(ips, ip); });
  }
  bool FitsPeerId(const RpcPeer& b) const {
    if ((peerId == 0 && isAnon) || !(flags & (kClient | kHonourPeerId))) return true;
    if (b.peerId() == peerId) return true;
    return !b.anon_ && !isAnon && (b.peerId() == 0 || peerId == 0);
  }
};

RpcBinding* RpcBinding::GetBindingTo(const RpcBindingRequest& request) {
  RpcBindingInstance* module = RpcBindingInstance::Get(request.serverid());
  return module ? module->GetBindingTo(request) : nullptr;
}

RpcBinding* RpcBinding::GetBindingTo(std::span<const IpAddr> ips, uint16_t port,
                                     const std::string& clusterName, uint32_t flags) {
  RpcBindingRequest request;
  for (const IpAddr& ip : ips) ip.toIPAddress(request.add_ip());
  request.set_port(port);
  request.set_clustername(clusterName);
  request.set_flags(flags);
  return GetBindingTo(request);
}

RpcPeer* RpcBindingInstance::GetBindingTo(const RpcBindingRequest& request) {
  Wanted wanted;
  bool isLocalIp = false;
  for (const IPAddress& address : request.ip()) {
    IpAddr ip;
    ip.CopyFrom(address);
    AddTo(&wanted.ips, ip);
    isLocalIp |= server_.addresses_.IsLocalIP(ip);
  }
  if (wanted.ips.empty()) return nullptr;
  wanted.port = request.port();
  wanted.listenPort = request.srcport() ? request.srcport() : server_.listenPort();
  if (request.has_natip()) wanted.natIp.CopyFrom(request.natip());
  wanted.flags = request.flags();
  wanted.peerId = request.peerid();
  wanted.isAnon = request.isanon();
  wanted.cluster = request.clustername();
  wanted.isNamed = !wanted.cluster.empty();
  wanted.keyType = request.keytype();
  wanted.secure = request.issecure() ||
                  (wanted.cluster.empty()
                       ? partOfSecureCluster.load()
                       : isSecurityEnabled || Security::GetSecurityInstance()->IsSecurityEnabled(
                                                  wanted.cluster.c_str()));
  // Others may list the servers of the process's own cluster, too.
  if (wanted.secure && wanted.cluster.empty()) wanted.cluster = server_.clusterName();

  std::lock_guard lock(wkBindingMtx);
  if (isLocalIp && !(wanted.flags & kNeverLocal) && wanted.port == wanted.listenPort &&
      wanted.port == server_.listenPort()) {
    if (!local_) {
      wanted.secure = false;  // it shows itself no ticket, and may act for others
      local_ = NewPeer(wanted);
      local_->connectState_ = RpcPeer::Program;
    }
    return local_;
  }
  RpcPeer* peer = FindOrCreate(wanted);
  Widen(peer, wanted);
  return peer;
}

RpcPeer* RpcBindingInstance::Lookup(const IpAddr& ip, const Wanted& wanted, bool withoutId) {
  auto place = wellKnown_.find(PlaceOf(ip, wanted.port));
  if (place == wellKnown_.end()) return nullptr;
  RpcPeer* found = nullptr;
  for (auto at = place->second.rbegin(); at != place->second.rend(); ++at) {  // newest first
    RpcPeer* const peer = *at;
    if (!Contains(peer->addresses_, ip) || !wanted.Fits(*peer)) continue;
    if (!(withoutId ? peer->peerId() == 0 : wanted.FitsPeerId(*peer))) continue;
    if (found && !peer->secure()) continue;
    found = peer;
    // Of the secure servers, whoever names no cluster gets the one that was there first.
    if (!peer->secure() || !wanted.cluster.empty() || wanted.isAnon) break;
  }
  return found;
}

RpcPeer* RpcBindingInstance::FindOrCreate(const Wanted& wanted) {
  RpcPeer* peer = nullptr;
  for (bool withoutId : {true, false}) {
    for (size_t i = 0; i < wanted.ips.size() && !peer; i++) {
      peer = Lookup(wanted.ips[i], wanted, withoutId);
    }
  }
  return peer ? peer : Create(wanted);
}

RpcPeer* RpcBindingInstance::Create(const Wanted& wanted) {
  RpcPeer* peer = NewPeer(wanted);
  for (const IpAddr& ip : peer->addresses_) wellKnown_[PlaceOf(ip, peer->port())].push_back(peer);
  return peer;
}

// The one place where a binding gets further addresses. One to a secure server takes them from its
// cluster alone, that of a client from the client's own user: see Wanted::FitsSecurity.
void RpcBindingInstance::Widen(RpcPeer* peer, const Wanted& wanted) {
  peer->flags_ |= wanted.flags & kStored;
  if (!wanted.cluster.empty() && peer->clusterName_ != wanted.cluster) {
    if (peer->clusterName_.empty()) {
      peer->clusterName_ = wanted.cluster;
      peer->keyType_ = wanted.keyType;
    } else {
      VerifyBinding(*peer, wanted);
    }
  }
  if (!wanted.isAnon) {
    peer->anon_ = false;
    const bool isGiven = peer->peerId() >> 56;  // see RpcServerInit
    if (isGiven || wanted.peerId == peer->peerId()) peer->keepsId_ = true;
  }
  if (wanted.isAnon ? wanted.flags & kKeepAddresses : peer->secure() && !wanted.isNamed) {
    return;
  }
  for (const IpAddr& ip : wanted.ips) {
    if (Lookup(ip, wanted, false) || !AddTo(&peer->addresses_, ip)) continue;
    wellKnown_[PlaceOf(ip, peer->port())].push_back(peer);
  }
}

RpcPeer* RpcBindingInstance::NewPeer(const Wanted& wanted) {
  RpcPeer* peer;
  if (spare_.empty()) {
    peer = new RpcPeer(this);
  } else {
    peer = spare_.front();
    spare_.pop_front();
    peer->connectState_ = RpcPeer::Disconnect;
  }
  peer->addresses_ = wanted.ips;
  peer->port_ = wanted.port;
  peer->listenPort_ = wanted.listenPort;
  peer->extListenPort_ = server_.extListenPort_ ? server_.extListenPort_ : wanted.listenPort;
  peer->natIp_ = wanted.natIp;
  peer->flags_ = wanted.flags & kStored;
  peer->peerId_ = wanted.peerId;
  peer->anon_ = wanted.isAnon;
  peer->clusterName_ = wanted.cluster;
  peer->keyType_ = wanted.keyType;
  peer->secure_ = wanted.secure;
  peer->holder_ = wanted.holder;
  peer->peerLocal_ = server_.addresses_.IsLocalIP(wanted.ips.front());
  peer->number_ = ++peersMade_;
  peer->statIdx_ = server_.ipStats_.Take(wanted.ips.front(), wanted.port);
  peers_.push_back(peer);
  return peer;
}

// Tells of a node that changed its cluster. Its binding serves on: calls go where they always went.
void RpcBindingInstance::VerifyBinding(const RpcPeer& peer, const Wanted& wanted) const {
  constexpr uint32_t kCompared = kExternal | kClient;
  auto added = std::ranges::find_if(
      wanted.ips, [&](const IpAddr& ip) { return !Contains(peer.addresses_, ip); });
  if (wanted.peerId != peer.peerId()) {
    RPC_LOG("Old peerId %lx new peerId %lx", peer.peerId(), wanted.peerId);
  } else if ((wanted.flags ^ peer.flags()) & kCompared) {
    RPC_LOG("%u %u ", peer.flags(), wanted.flags);
  } else if (added != wanted.ips.end()) {
    RPC_LOG("This node now has an IP address %sthat was not reported earlier",
            added->toString().c_str());
  } else {
    return;
  }
  RPC_LOG("This node was earlier reported as belonging to cluster %s, with the IP addresses:%s",
          peer.clusterName_.c_str(), TextOf(peer.addresses_).c_str());
  RPC_LOG("This node is now reported to belong to cluster %s and has the following IP addresses:%s",
          wanted.cluster.c_str(), TextOf(wanted.ips).c_str());
}

void RpcBindingInstance::ChoosePort(RpcPeer* server, bool mayServeIt) {
  if (server->listenPort_ != server_.listenPort()) return;  // the caller has chosen
  std::lock_guard lock(wkBindingMtx);
  // The old one again, if possible: the server may have yet to notice that the client has gone.
  size_t number = std::max<size_t>(server->furtherPort_.value_or(0), mayServeIt);
  const auto isTaken = [&](const IpAddr& ip) {
    const auto place = wellKnown_.find(PlaceOf(ip, server->port()));
    return place != wellKnown_.end() &&
           std::ranges::any_of(place->second, [&](const RpcPeer* other) {
             return other != server && other->port() == server->port() &&
                    Contains(other->addresses_, ip) &&
                    (other->anon_ ? number == 0 : other->furtherPort_ == number);
           });
  };
  while (std::ranges::any_of(server->addresses_, isTaken)) number++;
  server->furtherPort_ = number;
}

void RpcBindingInstance::Forget(RpcPeer* peer, const IpAddr& ip) {
  auto place = wellKnown_.find(PlaceOf(ip, peer->port()));
  if (place == wellKnown_.end()) return;
  std::erase(place->second, peer);
  if (place->second.empty()) wellKnown_.erase(place);
}

void RpcBindingInstance::RemoveIP(RpcPeer* peer, const IpAddr& ip) {
  peer->TellRdma(g_RdmaHelper->RemoveRdmaConnectionFunc, ip);
  std::lock_guard lock(wkBindingMtx);
  std::erase_if(peer->addresses_, [&](const IpAddr& other) { return other.Equals(ip); });
  Forget(peer, ip);
}

// ---- Connections that peers opened

void RpcBindingInstance::Accept(UniqueFd socket, uint16_t srcPort, bool isONC) {
  sockaddr_storage address = {};
  socklen_t length = sizeof address;
  auto* generic = reinterpret_cast<sockaddr*>(&address);
  if (getpeername(socket.get(), generic, &length)) {  // it has gone again
    RPC_LOG("GetPeerIp getpeername: error %d for socket %d", errno, socket.get());
    return;
  }
  IpAddr ip;
  ip.CopyFrom(generic);
  StartKeepalive(socket.get());
  const int on = 1;
  setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  auto conn = std::make_unique<RpcConnection>(this, std::move(socket), ip, srcPort);
  if (rpctrace::SystemError("epoll-ctl-add pollin for read events", conn->Open())) return;
  conn->isONC_ = isONC;
  conn->acceptedAt_ = RpcPeer::Clock::now();
  accepted_.push_back(conn.get());
  unbound_.push_back(std::move(conn));
  if (!watchesAccepted_) CloseStrangers();
}

// A peer that has not shown who it is within the time of a call loses its connection, unless that
// has joined those of a client that has: they may simply have served all calls so far.
void RpcBindingInstance::CloseStrangers() {
  using namespace std::chrono;
  watchesAccepted_ = false;
  while (RpcConnection* conn = accepted_.front()) {
    const auto left = conn->acceptedAt_ + seconds(std::max(1, RpcBinding::timeoutSeconds_.load())) -
                      RpcPeer::Clock::now();
    if (left > 0s) {
      auto again = [](void* self, int) {
        static_cast<RpcBindingInstance*>(self)->CloseStrangers();
      };
      GlobalDispatch::AddTimed(ceil<milliseconds>(left).count(), again, this, 0, &acceptedWA_);
      watchesAccepted_ = true;
      return;
    }
    accepted_.pop_front();
    const RpcPeer* peer = conn->peer_;
    if (!peer || (peer->secure() && peer->connectState_ != RpcPeer::Connected)) {
      conn->CloseConnection(ETIMEDOUT);
    } else if (conn->connectState_ != RpcPeer::Connected) {
      conn->acceptedAt_ = RpcPeer::Clock::now();
      accepted_.push_back(conn);
    }
  }
}

bool RpcBindingInstance::Attach(RpcConnection* conn, const RpcHeader& header, int64_t holder) {
  RpcPeer* peer = nullptr;
  const bool tellsAddresses = header.ipaddr_size() + header.ipv6addr_size() > 0;
  if (holder != RpcPeer::kNobody && header.has_sessionkey()) {
    ForEachPeer([&](RpcPeer* other) {  // a further connection of a client that has authenticated
      if (other->IsSessionKey(header.sessionkey().key()) &&
          other->MayJoin(holder, header.connid())) {
        peer = other;
      }
    });
  } else if (header.has_port() && tellsAddresses && !conn->ip_.isLoopBack()) {
    peer = FindExistingOrCreateAnon(*conn, header, holder);
    if (!peer) return false;
  }
  peer ? Attach(conn, peer) : AttachAnon(conn);
  return true;
}

RpcPeer* RpcBindingInstance::NewAnon(const IpAddr& ip, uint16_t listenPort, uint16_t peerPort,
                                     bool isONC) {
  std::lock_guard lock(wkBindingMtx);
  RpcPeer* peer = NewPeer({.ips = {ip},
                           .port = peerPort,
                           .listenPort = listenPort,
                           .isAnon = true,
                           .secure = !isONC && partOfSecureCluster});
  peer->isONC_ = isONC;
  return peer;
}

void RpcBindingInstance::AttachAnon(RpcConnection* conn) {
  Attach(conn, NewAnon(conn->ip_, conn->srcPort_, 0, conn->isONC_));
}

void RpcBindingInstance::Attach(RpcConnection* conn, RpcPeer* peer) {
  auto at = std::find_if(unbound_.begin(), unbound_.end(),
                         [&](const auto& unbound) { return unbound.get() == conn; });
  std::unique_ptr<RpcConnection> owned = std::move(*at);
  unbound_.erase(at);
  peer->Adopt(std::move(owned));
}

RpcPeer* RpcBindingInstance::FindExistingOrCreateAnon(const RpcConnection& conn,
                                                      const RpcHeader& header, int64_t holder) {
  Wanted wanted{.port = static_cast<uint16_t>(header.port()),
                .listenPort = conn.srcPort_,
                .flags = header.flags() | kHonourPeerId,
                .peerId = header.myid(),
                .isAnon = true,
                .secure = partOfSecureCluster};
  for (uint32_t ipv4 : header.ipaddr()) {
    IpAddr ip;
    ip.CopyFrom(ipv4);
    AddTo(&wanted.ips, ip);
  }
  for (const std::string& ipv6 : header.ipv6addr()) {
    IpAddr ip;
    if (ipv6.size() != sizeof(Ipv6Addr)) continue;
    ip.CopyFrom(reinterpret_cast<const uint8_t*>(ipv6.data()), ipv6.size());
    AddTo(&wanted.ips, ip);
  }
  if (wanted.ips.empty()) {
    RPC_LOG("Peer sent packet on IP %s sock %d. But, peer did not advertise any ips",
            conn.ip_.toString().c_str(), conn.socket());
    return nullptr;
  }
  if (!Contains(wanted.ips, conn.ip_) && !server_.ignoreNatIp_) wanted.natIp = conn.ip_;
  if ((wanted.flags & 3) == kExternal && server_.extListenPort_) {
    wanted.listenPort = server_.extListenPort_;
  }
  if (wanted.secure) wanted.holder = holder;

  for (bool again : {false, true}) {
    RpcPeer* peer;
    bool mayHaveDuplicates;  // a client of a secure cluster has yet to show that they are its own
    {
      std::lock_guard lock(wkBindingMtx);
      peer = FindOrCreate(wanted);
      // In a secure cluster a stranger that repeats what the client has said gets another binding.
      // So does the client itself, if it counts its connections anew or finds no room.
      if (peer->secure() && !(peer->MayJoin(holder, header.connid()) && peer->HasRoom())) {
        peer = Create(wanted);
      }
      Widen(peer, wanted);
      mayHaveDuplicates = peer->anon_ && !peer->secure();
    }
    // The binding may have gone with them.
    if (!again && mayHaveDuplicates && CloseDuplicates(peer, conn)) continue;
    if (peer->secure() || peer->HasRoom()) {
      peer->TellRdma(g_RdmaHelper->AddRdmaConnectionFunc);  // it may have more addresses now
      peer->SetRdmaPort(static_cast<uint16_t>(header.rdmaport()));
      return peer;
    }
    RPC_LOG(
        "Dropping connection as there are too many connection in BindingIt might be a case of "
        "duplicate Ips or slow connections");
    RPC_LOG("Connection in questions are::");
    for (const auto& other : peer->connections_)
      RPC_LOG("[%s]:%u", other->ip_.toString().c_str(), peer->port());
    break;
  }
  return nullptr;
}

bool RpcBindingInstance::CloseDuplicates(RpcPeer* peer, const RpcConnection& conn) {
  // Those that have joined later belong with it.
  const auto isOlder = [&](const RpcConnection& other) {
    return !conn.peer_ || other.myConnId_ < conn.myConnId_;
  };
  std::vector<RpcConnection*> same;
  for (const auto& other : peer->connections_) {
    if (isOlder(*other) && other->connectState_ == RpcPeer::Connected &&
        other->ip_.Equals(conn.ip_)) {
      same.push_back(other.get());
    }
  }
  const size_t allowed = server_.addresses_.GetLocalIpAddresses().size() +
                         server_.addresses_.GetExternalIPAddresses().size();
  if (same.empty() || same.size() < allowed) return false;
  for (RpcConnection* other : same) {
    RPC_LOG("Closing duplicate connection from [%s]:%u sock %d", other->ip_.toString().c_str(),
            peer->port(), other->socket());
    other->CloseConnection(ECONNRESET);
  }
  return true;
}

// ---- Clients that have gone

void RpcBindingInstance::SetUnusable(RpcPeer* peer) {
  std::unique_lock lock(wkBindingMtx);
  if (!peer->anon_) return;  // somebody has come to know it by name
  for (const IpAddr& ip : peer->addresses_) Forget(peer, ip);
  peer->ListNode<OfModule>::Unlink();
  peer->connectState_ = RpcPeer::Unusable;
  lock.unlock();
  peer->FreeBuffers();
  peer->TellRdma(g_RdmaHelper->RemoveRdmaConnectionFunc);
  lock.lock();
  RecycleUnusables();
  if (peer->served_) {
    unusable_.push_back({RpcPeer::Clock::now(), peer});
  } else {
    unusable_.push_front({{}, peer});
  }
}

void RpcBindingInstance::RecycleUnusables() {
  constexpr std::chrono::seconds kRest{900};  // programs may still look at it
  const auto now = RpcPeer::Clock::now();
  constexpr size_t kMost = (64 << 20) / sizeof(RpcPeer);
  for (size_t left = unusable_.size(); left > 0; left--) {
    if (unusable_.front().since + kRest >= now && unusable_.size() < kMost) break;
    RpcPeer* const peer = unusable_.front().peer;
    if (peer->contexts_ > 0) {
      unusable_.push_back({now, peer});
    } else {
      server_.ipStats_.GiveBack(peer->statIdx_);
      std::destroy_at(peer);
      std::construct_at(peer, this)->connectState_ = RpcPeer::Unusable;
      spare_.push_back(peer);
    }
    unusable_.pop_front();
  }
}

}  // namespace kivo::fs
