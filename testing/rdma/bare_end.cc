/*
 * Brings up one reliable RDMA connection, as a client through Connect or as a server through
 * Listen and then Accept. Both ways create the completion queue and queue pair on id_ before the
 * connection is requested or accepted. Register uses the protection domain of the same id_, so it
 * has to come later. All events arrive on one channel, and NextEvent blocks for each of them.
 * Posting work and polling are left to the user of qp() and cq().
 */
#include "testing/rdma/bare_end.h"

#include <arpa/inet.h>

#include "testing/rdma_network.h"

namespace kivo::fs::standin {
namespace {

sockaddr_in AddressWith(uint16_t port) {
  return {AF_INET, htons(port), {htonl(testing::RdmaIp())}, {}};
}

}  // namespace

BareEnd::BareEnd() : channel_(VERB(rdma_create_event_channel)()) {}

BareEnd::~BareEnd() {
  // The queue pair goes before the completion queue it uses, and the ids go before their channel.
  if (cq_) {
    VERB(rdma_disconnect)(id_);
    VERB(rdma_destroy_qp)(id_);
    VERB(ibv_destroy_cq)(cq_);
  }
  if (mr_) VERB(ibv_dereg_mr)(mr_);
  for (rdma_cm_id* id : {id_, listener_}) {
    if (id) VERB(rdma_destroy_id)(id);
  }
  VERB(rdma_destroy_event_channel)(channel_);
}

rdma_cm_event_type BareEnd::NextEvent() {
  rdma_cm_event* event;
  if (VERB(rdma_get_cm_event)(channel_, &event)) return RDMA_CM_EVENT_DEVICE_REMOVAL;
  const rdma_cm_event_type type = event->event;
  // A connection request carries a new id, distinct from listener_; this is how Accept gets the
  // one it works on. Both fields are copied before the acknowledgment, which frees the event.
  id_ = event->id;
  VERB(rdma_ack_cm_event)(event);
  return type;
}

void BareEnd::MakeQueues() {
  // Sends and receives complete into the same queue, so it has room for kDepth sends and the
  // single receive, 2049 in all.
  cq_ = VERB(ibv_create_cq)(id_->verbs, kDepth + 1, nullptr, nullptr, 0);
  ibv_qp_init_attr attr = {nullptr, cq_, cq_, nullptr, {kDepth, 1, 1, 1, 0}, IBV_QPT_RC, 0};
  VERB(rdma_create_qp)(id_, id_->pd, &attr);
}

bool BareEnd::Connect(uint16_t port, std::string_view privateData) {
  sockaddr_in address = AddressWith(port);
  VERB(rdma_create_id)(channel_, &id_, nullptr, RDMA_PS_TCP);
  VERB(rdma_resolve_addr)(id_, nullptr, reinterpret_cast<sockaddr*>(&address), 5000);
  NextEvent();
  VERB(rdma_resolve_route)(id_, 5000);
  NextEvent();
  MakeQueues();
  // One RDMA read at a time in each direction. The 7 is the number of transport retries; the 0
  // after it means that a send fails at once if the peer has no receive posted. The length of the
  // private data has to fit in a byte.
  rdma_conn_param param = {
      privateData.data(), static_cast<uint8_t>(privateData.size()), 1, 1, 0, 7, 0, 0, 0};
  return VERB(rdma_connect)(id_, &param) == 0 && NextEvent() == RDMA_CM_EVENT_ESTABLISHED;
}

void BareEnd::Listen(uint16_t port) {
  sockaddr_in address = AddressWith(port);
  VERB(rdma_create_id)(channel_, &listener_, nullptr, RDMA_PS_TCP);
  VERB(rdma_bind_addr)(listener_, reinterpret_cast<sockaddr*>(&address));
  VERB(rdma_listen)(listener_, 3);
}

void BareEnd::Accept() {
  // Waits for the request; the second NextEvent waits for the connection to stand.
  NextEvent();
  MakeQueues();
  rdma_conn_param param = {nullptr, 0, 1, 1, 0, 0, 0, 0, 0};
  VERB(rdma_accept)(id_, &param);
  NextEvent();
}

ibv_mr* BareEnd::Register(std::span<char> memory) {
  // Remote writing is only granted together with local writing.
  constexpr int kAll = IBV_ACCESS_LOCAL_WRITE | IBV_ACCESS_REMOTE_READ | IBV_ACCESS_REMOTE_WRITE;
  return mr_ = VERB(ibv_reg_mr)(id_->pd, memory.data(), memory.size(), kAll);
}

}  // namespace kivo::fs::standin
