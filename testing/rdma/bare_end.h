// One end of an RDMA connection, made of verbs alone. Used by one thread, which it blocks.
#pragma once

#include <rdma/rdma_cma.h>

#include <cstdint>
#include <span>
#include <string_view>

namespace kivo::fs::standin {

class BareEnd {
 public:
  static constexpr int kDepth = 2048;

  BareEnd();
  ~BareEnd();

  // To a port of the test's address. False when the request is not accepted.
  bool Connect(uint16_t port, std::string_view privateData = {});
  void Listen(uint16_t port);
  void Accept();

  // Open to the peer. Once, after the connection stands.
  ibv_mr* Register(std::span<char> memory);

  ibv_qp* qp() const { return id_->qp; }
  ibv_cq* cq() const { return cq_; }

 private:
  rdma_cm_event_type NextEvent();
  void MakeQueues();

  rdma_event_channel* const channel_;
  rdma_cm_id* listener_ = nullptr;
  rdma_cm_id* id_ = nullptr;
  ibv_cq* cq_ = nullptr;
  ibv_mr* mr_ = nullptr;
};

}  // namespace kivo::fs::standin
