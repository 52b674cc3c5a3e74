/*
 * Runs the requests made for one peer and keeps an outgoing and an incoming connection to each of
 * its addresses. HandleRdmaWorkArea turns a work area into a connection change, news from RPC
 * headers or a transfer, and has it finished with RdmaEPModifyDone. Headers complete the
 * handshake: Announce collects news, GetRdmaAccessInfo hands it out, and SetRdmaAccessInfo turns
 * what the peer sent into keys and sessions. Transfers go over incoming connections, since
 * SetRdmaAccessInfo stores the peer's key only in those.
 */
#include "fs/rpc/rdma/rdma_endpoint.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/trace/stats.h"
#include "fs/rpc/rdma/rdma_connect.h"
#include "fs/rpc/rdma/rdmawa.h"

namespace kivo::fs {
namespace {

std::atomic<uint64_t> g_endPointsMade = 0;

// Puts each entry in the place of the one with its key, or behind the others.
template <class Entries, class Key>
void Merge(const Entries& news, Key key, Entries* into) {
  for (const auto& entry : news) {
    // The newest entry wins: session 5 of device 1 replaces session 4 of it, while a first entry
    // of device 2 is added.
    auto old = std::find_if(into->begin(), into->end(),
                            [&](const auto& other) { return (other.*key)() == (entry.*key)(); });
    (old == into->end() ? *into->Add() : *old) = entry;
  }
}

void Merge(const RdmaAccessInfo& news, RdmaAccessInfo* into) {
  Merge(news.rsi(), &RdmaSegmentInfo::devid, into->mutable_rsi());
  Merge(news.rci(), &RdmaConnectInfo::ipaddr, into->mutable_rci());
}

const char* NameOf(const RdmaWA& wa) {
  return wa.opType == RdmaOpType::Read ? "RdmaRead" : "RdmaWrite";
}

void TransferDone(void* arg, int err) {
  auto* wa = static_cast<RdmaWA*>(arg);
  if (wa->transfer.refused) RDMA_TRACE(Err, "%s failed", NameOf(*wa));
  // An error other than a refusal is reported as EAGAIN, whatever it was; a refusal keeps its own.
  wa->RdmaEPModifyDone(err && !wa->transfer.refused ? EAGAIN : err);
}

}  // namespace

RdmaEndPoint::RdmaEndPoint(RdmaServer* server, uint64_t bindingNumberIn)
    : rdmaServer(*server), bindingNumber(bindingNumberIn), number(++g_endPointsMade) {}

RdmaEndPoint::~RdmaEndPoint() = default;

void RdmaEndPoint::HandleRdmaWorkArea(RdmaWA* wa) {
  int err = 0;
  switch (wa->opType) {
    case RdmaOpType::None:
      break;
    case RdmaOpType::AddConnection:
      AddDestination(wa->ip, wa->port, wa->hostId);
      break;
    case RdmaOpType::DeleteConnection:
      RemoveDestination(wa->ip);
      break;
    case RdmaOpType::Connect:
      RdmaResolveAddr(wa->ip);
      break;
    case RdmaOpType::Disconnect:
      RdmaDisconnect();
      break;
    case RdmaOpType::SetRdmaAccessInfo:
      SetRdmaAccessInfo(wa->rdmaAccessInfo);
      break;
    case RdmaOpType::Read:
    case RdmaOpType::Write:
      // Once posted, the work area is finished by TransferDone, so it must not be finished here as
      // well.
      if ((err = Transfer(wa)) == 0) return;
      RDMA_TRACE(Err, "%s failed", NameOf(*wa));
  }
  wa->RdmaEPModifyDone(err);
}

// ---- Connections

bool RdmaEndPoint::HasAddress(uint32_t ip) const {
  return std::ranges::any_of(conns,
                             [&](const auto& conn) { return conn->peerInfo.ipaddr() == ip; });
}

// A peer that another binding stands for already gets no second pair.
void RdmaEndPoint::AddDestination(uint32_t ip, uint16_t port, uint64_t hostId) {
  if (ip == 0 || HasAddress(ip)) return;
  const RdmaServer::PeerKey peer = {ip, port, hostId};
  // The outgoing one goes first: its Init finds the key taken when another binding has this peer,
  // and then neither of the two stays.
  if (std::make_shared<OutboundConn>(shared_from_this(), peer)->Init()) {
    (void)std::make_shared<InboundConn>(shared_from_this(), peer)->Init();  // then it can't fail
  }
}

void RdmaEndPoint::RemoveDestination(uint32_t ip) {
  // DeInit erases from conns, so the loop runs over a copy.
  for (const auto& conn : std::vector(conns)) {
    if (conn->peerInfo.ipaddr() == ip) conn->DeInit();
  }
}

void RdmaEndPoint::RdmaResolveAddr(uint32_t ip) {
  for (const auto& conn : conns) {
    if (conn->sender && conn->peerInfo.ipaddr() == ip) static_cast<OutboundConn&>(*conn).Connect();
  }
}

void RdmaEndPoint::RdmaDisconnect() {
  for (const auto& conn : std::vector(conns)) {
    conn->RdmaDisconnect();
    // Whoever is reached next may have started anew, with other memory and sessions from 1.
    conn->peerMemInfo.Clear();
    // Otherwise the max in SetRdmaAccessInfo would keep an old 7 over a new 1, and RdmaConnForOp
    // would take session 1 as already announced.
    conn->peerSessionIdFromRpc = 0;
  }
}

void RdmaEndPoint::CountConnected() {
  // SetRdmaAccessInfo sets peerHasRkey only on connections that this side opened, so accepted ones
  // don't count.
  connected = std::ranges::count_if(conns, [](const auto& conn) {
    return conn->state == RdmaConn::Connected && conn->peerHasRkey;
  });
}

// ---- Access information

void RdmaEndPoint::Announce(const RdmaAccessInfo& news) {
  std::lock_guard lock(rdmaAccessLock_);
  Merge(news, &rdmaAccessInfo_);
  sendAccessInfo = kRepeats;
}

void RdmaEndPoint::Announce(const RdmaSegmentInfo& segment) {
  RdmaAccessInfo news;
  *news.add_rsi() = segment;
  Announce(news);
}

void RdmaEndPoint::SetRdmaConnectInfo(RdmaConn* conn) {
  conn->state = RdmaConn::Connected;
  RdmaAccessInfo news;
  *news.add_rci() = conn->myInfo;
  Announce(news);
}

// News does not wait for the repeats of what was told before: the peer refuses transfers until it
// knows the session of the present connection.
void RdmaEndPoint::GetRdmaAccessInfo(RdmaAccessInfo* info) {
  // With kRepeats at n, news goes out n + 1 times: once when it is fetched, then while repeats
  // falls from n to 0. News that arrives in between joins the entries still being repeated and
  // starts the count again.
  if (sendAccessInfo != 0) {
    if (repeats == 0) repeated_.Clear();
    std::lock_guard lock(rdmaAccessLock_);
    Merge(rdmaAccessInfo_, &repeated_);
    rdmaAccessInfo_.Clear();
    // Reset under the lock, so an Announce meanwhile is either in this copy or sets the count
    // again.
    repeats = sendAccessInfo.exchange(0);
  } else if (repeats > 0) {
    repeats--;
  } else {
    return info->Clear();
  }
  *info = repeated_;
}

void RdmaEndPoint::SetRdmaAccessInfo(const RdmaAccessInfo& info) {
  for (const auto& conn : conns) {
    const RdmaConnectInfo& peer = conn->peerInfo;
    for (const RdmaSegmentInfo& segment : info.rsi()) {
      if (conn->sender || !peer.has_devid() || !segment.has_devid()) continue;
      if (segment.devid() != peer.devid()) continue;
      // A header that was overtaken can't lower the session: 4 after 5 leaves 5.
      conn->peerSessionIdFromRpc = std::max(conn->peerSessionIdFromRpc, segment.sessionid());
      if (segment.has_baseaddr()) conn->peerMemInfo.set_baseaddr(segment.baseaddr());
      if (!segment.has_rkey()) continue;
      conn->peerMemInfo.set_rkey(segment.rkey());
      if (conn->state == RdmaConn::Authenticating) SetRdmaConnectInfo(conn.get());
    }
    for (const RdmaConnectInfo& entry : info.rci()) {
      // Stays set until a disconnect. A host id of 0 in peerInfo matches any; with 7, an entry of
      // host 5 is ignored.
      conn->peerHasRkey |= conn->sender && conn->myInfo.has_ipaddr() && entry.has_rdmaport() &&
                           entry.has_hostid() && entry.ipaddr() == peer.ipaddr() &&
                           (peer.hostid() == 0 || peer.hostid() == entry.hostid());
    }
  }
  CountConnected();
}

// ---- Transfers

RdmaConn* RdmaEndPoint::RdmaConnForOp(const char* name) const {
  RdmaConn* chosen = nullptr;
  // On a first connection, with epoch 0, no session is asked for. After a disconnect, a connection
  // whose peer session is 5 is passed over until RPC headers have brought 5 too.
  for (const auto& conn : conns) {
    if (conn->state != RdmaConn::Connected || !conn->peerMemInfo.has_rkey()) continue;
    if (!conn->map()) {
      RDMA_TRACE(Debug, "%s on %llx failed with map->curr 0", name, Hex(conn.get()));
    } else if (conn->epoch > 0 && conn->peerSessionIdFromRpc < conn->peerInfo.sessionid()) {
      // The calls that have arrived so far were made for an earlier connection.
      RDMA_TRACE(Debug, "%s failed due to rdma session %u > %u from rpc", name,
                 conn->peerInfo.sessionid(), conn->peerSessionIdFromRpc);
    } else if (!chosen || conn->totalSubmits < chosen->totalSubmits) {
      // The least used one wins, and the first among equals: of 10, 7 and 7 submits, the second.
      chosen = conn.get();
    }
  }
  if (!chosen) RDMA_TRACE(Err, "%s failed with Rdma Conn not found", name);
  return chosen;
}

int RdmaEndPoint::Transfer(RdmaWA* wa) {
  rdmaServer.stats().callsMade++;
  RdmaConn* conn = RdmaConnForOp(NameOf(*wa));
  const ibv_mr* mr = conn ? conn->map() : nullptr;
  if (!mr) return ESTALE;
  for (ibv_send_wr& wr : wa->transfer.chain) {
    ibv_sge& piece = *wr.sg_list;
    // The whole chain is checked before anything is posted, so EFAULT means that nothing was sent.
    if (!Covers(mr, reinterpret_cast<void*>(piece.addr), piece.length)) return EFAULT;
    piece.lkey = mr->lkey;
    wr.wr.rdma.rkey = conn->peerMemInfo.rkey();
  }
  // Set before Post, since the completion may come at any time after it; from then on the work
  // area is left to TransferDone.
  wa->transfer.done = TransferDone;
  wa->transfer.arg = wa;
  wa->dbgInfo.Record();
  conn->qp.Post(&wa->transfer);
  return 0;
}

}  // namespace kivo::fs
