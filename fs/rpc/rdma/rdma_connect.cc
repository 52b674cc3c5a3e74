/*
 * Sets up queue pairs between two peers over the RDMA connection manager, from both ends. The
 * caller's side is a chain of events: Connect creates an id, address and route are resolved in
 * turn, a request goes out with myInfo as private data, and the established event brings the
 * answer; a failed step ends in AttemptFailed, which closes the queue pair and may try again. The
 * callee's side looks up the identity in a request and lets the InboundConn entered for it take
 * the id. That side is Connected only once it has the caller's memory key, which RPC headers
 * bring.
 */
#include "fs/rpc/rdma/rdma_connect.h"

#include <cerrno>

#include "fs/common/trace/stats.h"
#include "fs/rpc/rdma/rdma_endpoint.h"

namespace kivo::fs {
namespace {

constexpr int kAttempts = 3;
constexpr int kResolveMillis = 5000;
// Times the failures so far. A peer that has yet to hear of the last disconnect rejects a request
// as a duplicate.
constexpr uint64_t kPauseMillis = 100;

// Private data arrives padded with zeros, which fail the parse once the fields are filled.
RdmaConnectInfo PeerInfoOf(const rdma_cm_event& event) {
  RdmaConnectInfo info;
  const rdma_conn_param& param = event.param.conn;
  if (param.private_data) (void)info.ParseFromArray(param.private_data, param.private_data_len);
  return info;
}

// The result points into the string, which must live until the connect or accept call has
// returned.
rdma_conn_param ParametersWith(const std::string& privateData) {
  rdma_conn_param param = {};
  param.private_data = privateData.data();
  param.private_data_len = privateData.size();
  param.responder_resources = param.initiator_depth = 1;
  return param;
}

// Callers take 0 for success, so a failure that left errno at 0 becomes EIO.
int LastError() { return errno ? errno : EIO; }

void TraceDisconnect(const rdma_cm_id* id) {
  const RdmaAddress local = LocalAddressOf(id), peer = PeerAddressOf(id);
  RDMA_TRACE(Debug, "RDMA_CM_EVENT_DISCONNECTED %u.%u.%u.%u:%u -> %u.%u.%u.%u:%u, cm_id: %llx",
             RDMA_IP(local.ip), local.port, RDMA_IP(peer.ip), peer.port, Hex(id));
}

}  // namespace

// ---- The side that connects

void OutboundConn::Connect() {
  nfailed_ = 0;
  // While Connecting, an event or a retry timer is still to come, so a second chain must not
  // start; the reset above just grants the running one three more failures.
  if (state == Connecting || state == Connected) return;
  state = Connecting;
  RdmaCMConnectOne();
}

void OutboundConn::RdmaCMConnectOne() {
  Verbs<rdma_cm_id> id = server.CreateId();
  if (!id) return AttemptFailed(LastError());
  qp.Adopt(id.release());
  sockaddr_in peer =
      SocketAddressOf({peerInfo.ipaddr(), static_cast<uint16_t>(peerInfo.rdmaport())});
  // With no source address given, the library chooses one by routing; RdmaEstablishConnection then
  // finds the device by it.
  if (_rdma_resolve_addr(qp.id(), nullptr, reinterpret_cast<sockaddr*>(&peer), kResolveMillis)) {
    AttemptFailed(LastError());
  }
}

void OutboundConn::AttemptFailed(int err) {
  qp.Close();
  // The first failure is followed by a pause of 100 ms and the second by one of 200 ms; the third
  // leaves the connection Unusable until Connect is called again.
  if (++nfailed_ == kAttempts) {
    RDMA_TRACE(Debug, "Max retries %d Done. Return err %d", kAttempts, err);
    RDMA_TRACE(Err, "RdmaConnect failed with %d", err);
    state = Unusable;
    return;
  }
  // Holds a reference, since the connection may leave its end point while the timer runs. The
  // callback frees it.
  struct Pause {
    std::shared_ptr<RdmaConn> conn;
    uint64_t epoch;
    GlobalDispatchWA timer = {};
  };
  auto over = [](void* arg, int) {
    const std::unique_ptr<Pause> pause(static_cast<Pause*>(arg));
    auto& conn = static_cast<OutboundConn&>(*pause->conn);
    // A disconnect in the meantime has raised the epoch, and the retry lapses.
    if (conn.epoch == pause->epoch) conn.RdmaCMConnectOne();
  };
  auto* pause = new Pause{shared_from_this(), epoch};
  GlobalDispatch::AddTimed(kPauseMillis * nfailed_, over, pause, 0, &pause->timer);
}

void OutboundConn::OnEvent(const rdma_cm_event& event) {
  int err = 0;
  // Once Connected, an end is a disconnect, and nothing here connects anew; before that it counts
  // as a failed attempt.
  if (IsEnd(event) && state == Connected) {
    TraceDisconnect(event.id);
    RdmaDisconnect();
  } else if (IsEnd(event)) {
    RDMA_TRACE(Debug, "Received event %d", event.event);
    err = ECONNRESET;
  } else if (event.event == RDMA_CM_EVENT_ADDR_RESOLVED) {
    server.numAddrResolved++;
    server.stats().numAddrResolved++;
    if (_rdma_resolve_route(qp.id(), kResolveMillis)) err = LastError();
  } else if (event.event == RDMA_CM_EVENT_ROUTE_RESOLVED) {
    server.numRouteResolved++;
    server.stats().numRouteResolved++;
    err = RdmaEstablishConnection();
  } else if (event.event == RDMA_CM_EVENT_ESTABLISHED) {
    server.numConnectEstablished++;
    server.stats().numConnectEstablished++;
    err = RdmaPostProcessEstablishedConnection(PeerInfoOf(event));
  } else {
    RDMA_TRACE(Err, "Received unsupported event %d", event.event);
  }
  if (err) AttemptFailed(err);
}

int OutboundConn::RdmaEstablishConnection() {
  const uint32_t local = LocalAddressOf(qp.id()).ip;
  RdmaDevice* device = server.DeviceFor(local);
  // Without a registration on this device there would be no key to announce, so the attempt fails
  // before queues are made.
  if (!device || !server.mr.On(*device)) return ENODEV;
  if (int err = SetDevice(device)) {
    RDMA_TRACE(Err,
               "rdma_create_qp(id=0x%llx) qp pd %llx pd %llxfailed with errno %d ip %x conn %llx",
               Hex(qp.id()), Hex(dev->pd.get()), Hex(qp.id()->pd), err, local, Hex(this));
    return err;
  }
  const std::string privateData = myInfo.SerializeAsString();
  rdma_conn_param param = ParametersWith(privateData);
  param.retry_count = 7;
  if (_rdma_connect(qp.id(), &param)) {
    const int err = LastError();
    RDMA_TRACE(Err, "rdma_connect to %u.%u.%u.%u:%u hostid 0x%llx failed with %d",
               RDMA_IP(peerInfo.ipaddr()), peerInfo.rdmaport(), Hex(peerInfo.hostid()), err);
    return err;
  }
  RDMA_TRACE(Debug,
             "Sent rdma_connect request to %u.%u.%u.%u:%u hostid 0x%llx "
             "conn_param.private_data_len = %u",
             RDMA_IP(peerInfo.ipaddr()), peerInfo.rdmaport(), Hex(peerInfo.hostid()),
             param.private_data_len);
  return 0;
}

int OutboundConn::RdmaPostProcessEstablishedConnection(const RdmaConnectInfo& peer) {
  const ibv_mr* mr = map();
  // An answer without private data leaves both fields 0 and fails the attempt here.
  if (peer.ipaddr() == 0 || peer.rdmaport() == 0 || !mr) return ECONNRESET;
  RdmaSegmentInfo segment;
  segment.set_devid(dev->devId);
  segment.set_rkey(mr->rkey);
  segment.set_baseaddr(reinterpret_cast<uintptr_t>(mr->addr));
  segment.set_sessionid(myInfo.sessionid());
  ep->Announce(segment);  // first: no call that finds it ready leaves without the session
  state = Connected;
  ep->CountConnected();
  server.CountConnect();
  RDMA_TRACE(Debug, "connection established id %llx conn %llx state %d peerHasRkey %d ep %llx",
             Hex(qp.id()), Hex(this), state, peerHasRkey, Hex(ep.get()));
  return 0;
}

// ---- The side that accepts

void RdmaServerHelper::RdmaHandleConnectRequest(RdmaServer* server, const rdma_cm_event& request) {
  server->numConnectRequest++;
  server->stats().numConnectRequest++;
  rdma_cm_id* const id = request.id;
  const RdmaAddress local = LocalAddressOf(id), source = PeerAddressOf(id);
  const RdmaConnectInfo peer = PeerInfoOf(request);
  RDMA_TRACE(Debug,
             "RDMA_CM_EVENT_CONNECT_REQUEST: %u.%u.%u.%u:%u <- %u.%u.%u.%u:%u peerSessionId %u "
             "peerDevId %u conn_param.private_data_len = %u",
             RDMA_IP(local.ip), local.port, RDMA_IP(source.ip), source.port, peer.sessionid(),
             peer.devid(), request.param.conn.private_data_len);
  if (!server->AcceptsOn(local.ip)) {
    RDMA_TRACE(
        Err, "RdmaHandleConnectRequest rejects request on ip [%u.%u.%u.%u]:%u not in KIVO_SUBNETS",
        RDMA_IP(local.ip), server->rdmaPort);
    server->Reject(id);
    return;
  }
  const auto found =
      server->rdmaConnHashTable.find({peer.ipaddr(), peer.rdmaport(), peer.hostid()});
  // Anybody can write a peer's identity into a request.
  const bool known =
      found != server->rdmaConnHashTable.end() && found->second->ep->HasAddress(source.ip);
  // An unknown peer may have no entry to look at, hence the order of the test. In any state but
  // Connected, the new request replaces what is there, for example an accept that is still
  // Authenticating.
  if (!known || found->second->state == RdmaConn::Connected) {
    server->stats().numRejects++;
    const int ret = server->Reject(id);
    RDMA_TRACE(Err, "%s%s connection request from %u.%u.%u.%u:%u hostid 0x%llx ret = %d",
               ret == 0 ? "Rejected" : "Ignored(couldn't reject)", known ? " duplicate" : "",
               RDMA_IP(peer.ipaddr()), peer.rdmaport(), Hex(peer.hostid()), ret);
  } else if (RdmaDevice* device = server->DeviceFor(local.ip)) {
    // The cast relies on Init entering only accepting connections in this table.
    static_cast<InboundConn*>(found->second)->Accept(id, device, peer);
  } else {
    server->Reject(id);
  }
}

void InboundConn::Accept(rdma_cm_id* id, RdmaDevice* device, const RdmaConnectInfo& peer) {
  // Closes the old id before the new one is adopted. On a first accept there is nothing to close
  // and epoch stays 0; by a later one it has risen, which makes RdmaConnForOp wait for the new
  // session.
  RdmaDisconnect();
  peerInfo = peer;
  qp.Adopt(id);
  int err = SetDevice(device);
  if (err) {
    RDMA_TRACE(Err,
               "qp creation failed in RDMA_CM_EVENT_CONNECT_REQUEST for %u.%u.%u.%u:%u hostid "
               "0x%llx id 0x%llx",
               RDMA_IP(peer.ipaddr()), peer.rdmaport(), Hex(peer.hostid()), Hex(id));
  } else {
    myInfo.set_ipaddr(LocalAddressOf(id).ip);  // the peer looks for the one that it connected to
    const std::string privateData = myInfo.SerializeAsString();
    rdma_conn_param param = ParametersWith(privateData);
    if ((err = _rdma_accept(id, &param))) RDMA_TRACE(Err, "rdma_accept statechange failed");
  }
  if (err) {
    // The id is needed to reject, so this precedes the disconnect. Unusable comes last, as
    // RdmaDisconnect sets the state to Disconnect. A later request may still revive the
    // connection.
    _rdma_reject(id, nullptr, 0);
    RdmaDisconnect();
    state = Unusable;
    return;
  }
  state = Authenticating;
  // The key may be known from an earlier connection; otherwise SetRdmaAccessInfo takes this step
  // when a header brings it.
  if (peerMemInfo.has_rkey()) ep->SetRdmaConnectInfo(this);
  server.CountConnect();
  RDMA_TRACE(Debug, "connection established id %llx conn %llx state %d hasPeerRkey %d ep %llx",
             Hex(id), Hex(this), state, peerMemInfo.has_rkey(), Hex(ep.get()));
}

void InboundConn::OnEvent(const rdma_cm_event& event) {
  // This side makes no attempts of its own: it waits for the peer's next request.
  if (IsEnd(event)) {
    TraceDisconnect(event.id);
    RdmaDisconnect();
  } else if (event.event != RDMA_CM_EVENT_ESTABLISHED) {
    RDMA_TRACE(Err, "Received unsupported event %d", event.event);
  }
}

}  // namespace kivo::fs
