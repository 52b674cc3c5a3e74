// What all RDMA connections have in common.
#pragma once

#include <cstdint>
#include <memory>

#include "fs/rpc/rdma.pb.h"
#include "fs/rpc/rdma/queue_pair.h"
#include "fs/rpc/rdma/rdmaserver.h"

namespace kivo::fs {

class RdmaEndPoint;

// A connection to one address of a peer, up or down; the context of its id. On the RDMA thread
// only. Made by make_shared; its end point keeps it from Init to DeInit, and whoever calls one of
// the virtual functions keeps it for that call.
class RdmaConn : public ListNode<OfRdmaServer>, public std::enable_shared_from_this<RdmaConn> {
 public:
  // The numbers are those of the admin program's listing.
  enum RdmaConnState { Disconnect, Filling, Connecting, Authenticating, Connected, Unusable };

  // `senderIn`: this side opens it.
  RdmaConn(std::shared_ptr<RdmaEndPoint> epIn, RdmaServer::PeerKey peer, bool senderIn);
  virtual ~RdmaConn();

  // Enters it in its end point and its server. False when the server expects that peer already.
  [[nodiscard]] bool Init();
  // Disconnects, and takes it out again. Does nothing a second time, also from RdmaDisconnect.
  void DeInit();

  // An event of its id, which is acknowledged afterwards.
  virtual void OnEvent(const rdma_cm_event& event) = 0;
  // A message has arrived in the buffer that was posted with this tag.
  virtual void Received(void* /*tag*/, uint32_t /*length*/) {}
  // Closes the queue pair and leaves the state Disconnect. For the engine, the peer and every
  // failure alike; in any state, any number of times.
  virtual void RdmaDisconnect();

  // Whether the event tells that the connection is over, or will never stand.
  static bool IsEnd(const rdma_cm_event& event);

  // Makes the queues of the adopted id on the device, and fills myInfo with a new session. Returns
  // 0 or an errno value.
  [[nodiscard]] int SetDevice(RdmaDevice* device);
  // The registration of the instance's memory on its device; null when there is none.
  const ibv_mr* map() const { return dev ? server.mr.On(*dev) : nullptr; }

  const std::shared_ptr<RdmaEndPoint> ep;
  RdmaServer& server;
  const RdmaServer::PeerKey key;
  const bool sender;
  const uint64_t number;  // tells it from the others in the listing

  RdmaConnState state = Disconnect;
  RdmaDevice* dev = nullptr;
  QueuePair qp{this};
  uint64_t epoch = 0;  // its disconnects
  uint64_t totalSubmits = 0;

  RdmaConnectInfo myInfo;
  RdmaConnectInfo peerInfo;
  // What RPC headers have told: to the side that accepted, the peer's memory and session; to the
  // other, that the peer has its key.
  RdmaSegmentInfo peerMemInfo;
  uint32_t peerSessionIdFromRpc = 0;
  bool peerHasRkey = false;
};

}  // namespace kivo::fs
