// ONC clients that come by RDMA. All of this lives on the RDMA thread.
#pragma once

#include <deque>
#include <memory>

#include "fs/rpc/rdma/rdma_buffer_pool.h"
#include "fs/rpc/rdma/rdma_conn.h"

namespace kivo::fs {

// One accepted connection, with a binding of its own; both end together and serve no other. Its
// calls keep the object, and so the pool, until the last of them has ended.
class OncConnection final : public RdmaConn {
 public:
  OncConnection(RdmaServer* server, RdmaAddress client);

  // Takes the id of a connect request, and accepts or rejects it.
  void Accept(rdma_cm_id* id, RdmaDevice* device);

  void OnEvent(const rdma_cm_event& event) override;
  void Received(void* tag, uint32_t length) override;
  void RdmaDisconnect() override;

  // A call that arrived is about to be answered, or dropped: posts a receive in its place. Returns
  // the credits that its reply grants.
  uint32_t Answered();

  // False when no registration holds all these bytes.
  bool OncGetRdmaLKey(const iovec& piece, uint32_t* lkey) const;
  uint32_t poolKey() const { return mr_->lkey; }  // while it is connected

 private:
  bool Prepare(RdmaDevice* device);
  bool OncRdmaPublishCredits();
  bool OncRdmaPublishOneCredit();

  const uint32_t sock_;  // what the engine knows it by
  RdmaBufferPools::Lease pool_;
  Verbs<ibv_mr> mr_;
  std::deque<RdmaBuffer> posted_;  // they are filled in this order
  uint32_t unanswered_ = 0;
};

// Accepts or rejects the request, and owns its id.
void OncRdmaHandleConnectRequest(RdmaServer* server, rdma_cm_id* id);

}  // namespace kivo::fs
