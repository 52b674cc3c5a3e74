/*
 * Carries what both directions of a connection share: entry in the tables of the server and the
 * end point, queues for one session, and the way down. Init enters the connection, SetDevice
 * readies an adopted id, RdmaDisconnect ends the session but leaves the object entered for
 * another, and DeInit ends both. The server holds bare pointers, so the connection has to leave
 * its tables before the end point lets go.
 */
#include "fs/rpc/rdma/rdma_conn.h"

#include <algorithm>

#include "fs/common/trace/stats.h"
#include "fs/rpc/rdma/rdma_endpoint.h"

namespace kivo::fs {
namespace {

std::atomic<uint64_t> g_connsMade = 0;

}  // namespace

RdmaConn::RdmaConn(std::shared_ptr<RdmaEndPoint> epIn, RdmaServer::PeerKey peer, bool senderIn)
    : ep(std::move(epIn)),
      server(ep->rdmaServer),
      key(peer),
      sender(senderIn),
      number(++g_connsMade) {
  peerInfo.set_ipaddr(std::get<0>(key));
  peerInfo.set_rdmaport(std::get<1>(key));
  peerInfo.set_hostid(std::get<2>(key));
}

RdmaConn::~RdmaConn() = default;

bool RdmaConn::Init() {
  // Connect requests are looked up by this key, so only the accepting side takes it. The opening
  // half of a pair, entered first, leaves it free for its partner.
  if (server.rdmaConnHashTable.contains(key)) return false;
  if (!sender) server.rdmaConnHashTable[key] = this;
  server.rdmaListConnHashTable.push_back(this);
  ep->conns.push_back(shared_from_this());
  return true;
}

void RdmaConn::DeInit() {
  if (!linked()) return;
  // Without this reference, erasing the end point's entry could destroy the object before
  // RdmaDisconnect runs.
  const auto self = shared_from_this();
  Unlink();
  if (!sender) server.rdmaConnHashTable.erase(key);
  std::erase(ep->conns, self);
  RdmaDisconnect();
}

void RdmaConn::RdmaDisconnect() {
  if (state == Disconnect && !qp.id()) return;
  if (state == Authenticating || state == Connected) {
    server.numDisconnects++;
    server.stats().numDisconnects++;
  }
  state = Disconnect;
  peerHasRkey = false;
  // A retry that was scheduled earlier compares this number and gives up.
  epoch++;
  ep->CountConnected();
  qp.Close();
  if (!sender) return;
  const auto isOpen = [](const auto& conn) { return conn->sender && conn->qp.isOpen(); };
  if (std::ranges::none_of(ep->conns, isOpen)) ep->closures++;
  ep->disconnects++;
}

bool RdmaConn::IsEnd(const rdma_cm_event& event) {
  switch (event.event) {
    case RDMA_CM_EVENT_ADDR_ERROR:
    case RDMA_CM_EVENT_ROUTE_ERROR:
    case RDMA_CM_EVENT_CONNECT_ERROR:
    case RDMA_CM_EVENT_UNREACHABLE:
    case RDMA_CM_EVENT_REJECTED:
    case RDMA_CM_EVENT_DISCONNECTED:
    case RDMA_CM_EVENT_DEVICE_REMOVAL:
    case RDMA_CM_EVENT_TIMEWAIT_EXIT:
      return true;
    default:
      return false;
  }
}

int RdmaConn::SetDevice(RdmaDevice* device) {
  dev = device;
  if (!dev) return ENODEV;
  if (int err = qp.Create(*dev)) return err;
  myInfo.set_rdmaport(server.rdmaPort);
  myInfo.set_ipaddr(dev->ip);
  myInfo.set_sessionid(static_cast<uint32_t>(++server.rdmaSessionId));
  myInfo.set_devid(dev->devId);
  myInfo.set_hostid(server.hostId);
  return 0;
}

}  // namespace kivo::fs
