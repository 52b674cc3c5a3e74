// The two ends of a connection between RPC peers.
//
// The caller connects and tells who it is; the callee accepts only a peer that it knows from TCP.
// Then the caller's headers bring the key of its memory, the callee's answer that the key is there,
// and from then on the callee reads and writes that memory.
#pragma once

#include "fs/rpc/rdma/rdma_conn.h"

namespace kivo::fs {

class OutboundConn final : public RdmaConn {
 public:
  OutboundConn(std::shared_ptr<RdmaEndPoint> epIn, RdmaServer::PeerKey peer)
      : RdmaConn(std::move(epIn), peer, true) {}

  // Unless it is connected: three attempts from now on, then it is Unusable. A disconnect ends
  // them.
  void Connect();
  void OnEvent(const rdma_cm_event& event) override;

 private:
  void RdmaCMConnectOne();
  [[nodiscard]] int RdmaEstablishConnection();
  [[nodiscard]] int RdmaPostProcessEstablishedConnection(const RdmaConnectInfo& peer);
  void AttemptFailed(int err);

  int nfailed_ = 0;
};

class InboundConn final : public RdmaConn {
 public:
  InboundConn(std::shared_ptr<RdmaEndPoint> epIn, RdmaServer::PeerKey peer)
      : RdmaConn(std::move(epIn), peer, false) {}

  // Takes the id, in place of any that it has.
  void Accept(rdma_cm_id* id, RdmaDevice* device, const RdmaConnectInfo& peer);
  void OnEvent(const rdma_cm_event& event) override;
};

}  // namespace kivo::fs
