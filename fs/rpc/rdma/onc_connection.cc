/*
 * Accepts RDMA connections from ONC clients and keeps their receive queues filled. A connect
 * request that passes Admit becomes an OncConnection, whose Accept sets up device, buffers and
 * receives before it announces the connection to the RPC server under sock_. Received hands each
 * call to OncExchange together with a buffer for the reply, and Answered then makes room for the
 * next receive. RdmaDisconnect closes the connection and gives up its buffers and registration.
 */
#include "fs/rpc/rdma/onc_connection.h"

#include <atomic>
#include <cassert>
#include <cerrno>

#include "fs/rpc/rdma/onc_exchange.h"
#include "fs/rpc/rdma/rdma_endpoint.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs {
namespace {

// Bounds posted receives plus unanswered calls. With 128 posted, an arriving call makes it 127 +
// 1, so nothing is posted again until Answered brings the sum down to 127.
constexpr uint32_t kCredits = 128;

std::atomic<uint32_t> g_lastSock = 0;

IpAddr IpOf(uint32_t ipv4) {
  IpAddr ip;
  ip.CopyFrom(ipv4);
  return ip;
}

// The device on which the request is to be served; null, after a log line, when it is not.
RdmaDevice* Admit(const RdmaServer& server, uint32_t local, RdmaAddress client) {
  // The first check that fails names the reason in the log; a device is sought only for a request
  // that passed the others.
  if (!server.AcceptsOn(local)) {
    RDMA_TRACE(Err, "OncRdmaHandleConnectRequest rejects request on ip [%s]:%u not in KIVO_SUBNETS",
               IpOf(local).toString().c_str(), server.rdmaPort);
  } else if (!server.rpcServer().AcceptsONCFrom(IpOf(client.ip))) {
    RDMA_TRACE(Err, "OncRdmaHandleConnectRequest rejects request from %u.%u.%u.%u: not accepted",
               RDMA_IP(client.ip));
  } else if (server.rdmaConnHashTable.contains({client.ip, client.port, 0})) {
    RDMA_TRACE(Err,
               "OncRdmaHandleConnectRequest rejects request on ip %u.%u.%u.%u:%u connection "
               "already in hash",
               RDMA_IP(local), server.rdmaPort);
  } else if (RdmaDevice* device = server.DeviceFor(local)) {
    return device;
  } else {
    RDMA_TRACE(Err, "Listener device not found");
  }
  return nullptr;
}

}  // namespace

void OncRdmaHandleConnectRequest(RdmaServer* server, rdma_cm_id* id) {
  const uint32_t local = LocalAddressOf(id).ip;
  const RdmaAddress client = PeerAddressOf(id);
  RDMA_TRACE(Debug,
             "ONC RDMA_CM_EVENT_CONNECT_REQUEST source:%u.%u.%u.%u:%u, peer:%u.%u.%u.%u:%u, "
             "cm_id: %llx",
             RDMA_IP(local), server->rdmaPort, RDMA_IP(client.ip), client.port, Hex(id));
  RDMA_TRACE(Info,
             "OncRdmaHandleConnectRequest source:%u.%u.%u.%u:%u, peer:%u.%u.%u.%u:%u, cm_id: %llx",
             RDMA_IP(local), server->rdmaPort, RDMA_IP(client.ip), client.port, Hex(id));
  if (RdmaDevice* device = Admit(*server, local, client)) {
    // A shared_ptr has to own the connection, because Received calls shared_from_this().
    std::make_shared<OncConnection>(server, client)->Accept(id, device);
  } else {
    server->Reject(id);
  }
}

// The key ends in 0 just as in the lookup in Admit; the two have to stay alike for a repeated
// client address and port to match.
OncConnection::OncConnection(RdmaServer* server, RdmaAddress client)
    : RdmaConn(std::make_shared<RdmaEndPoint>(server), {client.ip, client.port, 0}, false),
      sock_(++g_lastSock) {}

void OncConnection::Accept(rdma_cm_id* id, RdmaDevice* device) {
  qp.Adopt(id);
  if (!Init() || !Prepare(device)) {
    _rdma_reject(id, nullptr, 0);
    return RdmaDisconnect();
  }
  // Set only now, so that a connection that failed earlier is torn down without a CloseRdmaOnc for
  // which there was no OpenRdmaOnc.
  state = Connected;
  server.CountConnect();
  RDMA_TRACE(Info, "Creating anon rdma iid:%d, serverId:%d", server.iid, server.serverId);
  server.rpcServer().OpenRdmaOnc(sock_, std::get<0>(key), server.rdmaPort, std::get<1>(key), ep);
}

bool OncConnection::Prepare(RdmaDevice* device) {
  if (int err = SetDevice(device)) {
    RDMA_TRACE(Err, "QP creation failed :%d errorno:%d ", -1, err);
    return false;
  }
  pool_ = server.rdmaBufferPools.GetRdmaBufferPool();
  if (!pool_) {
    RDMA_TRACE(Err, "Failed to allocate rdmaBufferPool, ONC to recieve requests");
    return false;
  }
  void* const base = pool_->getPoolBaseAddress();
  // One registration covers the whole pool, so its buffers share one lkey. Local write access lets
  // the adapter store incoming calls; the peer gets no remote access through it.
  mr_.reset(_ibv_reg_mr(dev->pd.get(), base, pool_->getPoolSize(), IBV_ACCESS_LOCAL_WRITE));
  if (!mr_) {
    RDMA_TRACE(Err, "Failed to register mr for rdmaBufferPool addr:%llx", Hex(base));
    return false;
  }
  RDMA_TRACE(Debug, "DevId %d rq buffer pool mrBase :%llx, mrSize:%zu, mr:%llx,key:%u\n",
             dev->devId, Hex(base), pool_->getPoolSize(), Hex(mr_.get()), mr_->lkey);
  // The receives come before rdma_accept, since the client may send at once and a message needs a
  // posted receive to land in.
  if (!OncRdmaPublishCredits()) return false;

  rdma_conn_param param = {};
  // Allows one outstanding RDMA read in each direction.
  param.responder_resources = param.initiator_depth = 1;
  if (_rdma_accept(qp.id(), &param)) {
    RDMA_TRACE(Err, "rdma_accept statechange failed\n");
    return false;
  }
  return true;
}

void OncConnection::OnEvent(const rdma_cm_event& event) {
  // Comes when the queue pair has left the timewait state after a disconnect, so it is only
  // logged.
  if (event.event == RDMA_CM_EVENT_TIMEWAIT_EXIT) {
    RDMA_TRACE(Debug, "ONC RDMA_CM_EVENT_TIMEWAIT_EXIT cm id:%llx", Hex(event.id));
  } else if (IsEnd(event)) {
    RDMA_TRACE(Debug,
               "ONC RDMA_CM_EVENT_DISCONNECTED source:%u.%u.%u.%u:%u, peer:%u.%u.%u.%u:%u, "
               "cm_id: %llx",
               RDMA_IP(LocalAddressOf(event.id).ip), server.rdmaPort, RDMA_IP(std::get<0>(key)),
               std::get<1>(key), Hex(event.id));
    RdmaDisconnect();
  } else {
    RDMA_TRACE(Err, "ONC Received unsupported event %d", event.event);
  }
}

void OncConnection::RdmaDisconnect() {
  if (state == Connected) server.rpcServer().CloseRdmaOnc(sock_);
  RdmaConn::RdmaDisconnect();
  // Posted receives name these buffers and the registration, so both are let go only after the
  // base class has disconnected.
  posted_.clear();
  mr_.reset();
  DeInit();
}

void OncConnection::Received([[maybe_unused]] void* tag, uint32_t length) {
  // Receives complete in the order in which they were posted, so the oldest buffer holds this
  // call.
  assert(tag == posted_.front().get());
  RdmaBuffer call = std::move(posted_.front());
  posted_.pop_front();
  unanswered_++;
  RdmaBuffer reply = pool_->getRdmaBuffer();
  if (!reply) {
    RDMA_TRACE(Err, "ONC client %u.%u.%u.%u:%u is far beyond its credits",
               RDMA_IP(std::get<0>(key)), std::get<1>(key));
    return RdmaDisconnect();
  }
  OncExchange::OncRdmaDataArrived(std::static_pointer_cast<OncConnection>(shared_from_this()),
                                  sock_, std::move(call), length, std::move(reply));
}

uint32_t OncConnection::Answered() {
  // Pairs with the increment in Received. The result counts the receives posted after the refill:
  // 123 when 5 calls are still open and every post succeeded.
  unanswered_--;
  OncRdmaPublishCredits();  // what fails now is made up for with the next reply
  return posted_.size();
}

bool OncConnection::OncRdmaPublishCredits() {
  // Fills the whole gap, so posts that failed earlier are made up for: a sum of 126 leads to two.
  // A failure keeps those already posted.
  while (posted_.size() + unanswered_ < kCredits) {
    if (!OncRdmaPublishOneCredit()) return false;
  }
  return true;
}

bool OncConnection::OncRdmaPublishOneCredit() {
  RdmaBuffer buffer = pool_->getRdmaBuffer();
  if (!buffer) {
    RDMA_TRACE(Err, "RdmaServer iid:%d qid:%d cm_id:%llx failed to get buffer from pool",
               server.iid, server.qid, Hex(qp.id()));
    return false;
  }
  RDMA_TRACE(Debug, "RdmaServer iid:%d qid:%d cm_id:%llx posting rdmaBuf:%llx in rq", server.iid,
             server.qid, Hex(qp.id()), Hex(buffer.get()));
  if (qp.PostRecv(buffer.get(), {Hex(buffer.get()), kMaxRdmaMessage, mr_->lkey})) {
    RDMA_TRACE(Debug, "RdmaServer iid:%d qid:%d cm_id:%llx Fail to post rdmaBuf:%llx", server.iid,
               server.qid, Hex(qp.id()), Hex(buffer.get()));
    return false;
  }
  // Added at the back only after a successful post, so that posted_ keeps the order of the receive
  // queue on which Received relies.
  posted_.push_back(std::move(buffer));
  return true;
}

bool OncConnection::OncGetRdmaLKey(const iovec& piece, uint32_t* lkey) const {
  for (const ibv_mr* mr : {map(), server.oncMr.On(*dev), static_cast<const ibv_mr*>(mr_.get())}) {
    // One region has to hold the whole piece; a piece that no single region covers fails and
    // leaves *lkey unchanged.
    if (!Covers(mr, piece.iov_base, piece.iov_len)) continue;
    *lkey = mr->lkey;
    return true;
  }
  RDMA_TRACE(Err, "Failed to get lkey for add:%llx", Hex(piece.iov_base));
  return false;
}

}  // namespace kivo::fs
