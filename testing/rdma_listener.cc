#include "testing/rdma_listener.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <poll.h>
#include <rdma/rdma_cma.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "fs/rpc/rdma.pb.h"
#include "testing/procedures.h"
#include "testing/rdma_network.h"

namespace kivo::fs::standin {
namespace {

constexpr size_t kDepth = 256;  // of the send queue
constexpr int kRepeats = 17;    // so many replies tell a client that its key has arrived

}  // namespace

RdmaLink::~RdmaLink() {
  if (id_->qp) VERB(rdma_destroy_qp)(id_);
  if (registration_) VERB(ibv_dereg_mr)(registration_);
  if (cq_) VERB(ibv_destroy_cq)(cq_);
  if (completions_) VERB(ibv_destroy_comp_channel)(completions_);
  VERB(rdma_destroy_id)(id_);
}

bool RdmaLink::Accept(const std::string& privateData) {
  completions_ = VERB(ibv_create_comp_channel)(id_->verbs);
  if (completions_) cq_ = VERB(ibv_create_cq)(id_->verbs, kDepth, nullptr, completions_, 0);
  ibv_qp_init_attr attr = {nullptr, cq_, cq_, nullptr, {kDepth, 1, 1, 1, 0}, IBV_QPT_RC, 0};
  rdma_conn_param param = {};
  param.private_data = privateData.data();
  param.private_data_len = privateData.size();
  param.responder_resources = param.initiator_depth = 1;
  return cq_ && VERB(rdma_create_qp)(id_, id_->pd, &attr) == 0 &&
         VERB(rdma_accept)(id_, &param) == 0;
}

// This also flushes a transfer that waits.
void RdmaLink::Disconnect() { VERB(rdma_disconnect)(id_); }

int RdmaLink::Write(std::span<const Range> to, std::string_view bytes) {
  std::lock_guard lock(mutex_);
  if (!Reserve(bytes.size())) return EAGAIN;
  bytes.copy(buffer_.data(), bytes.size());
  return Transfer(IBV_WR_RDMA_WRITE, to);
}

int RdmaLink::Read(std::span<const Range> from, std::string* bytes) {
  std::lock_guard lock(mutex_);
  size_t size = 0;
  for (const Range& range : from) size += range.size;
  if (!Reserve(size)) return EAGAIN;
  if (const int err = Transfer(IBV_WR_RDMA_READ, from)) return err;
  bytes->assign(buffer_, 0, size);
  return 0;
}

bool RdmaLink::Reserve(size_t size) {
  if (failed_) return false;
  if (registration_ && size <= buffer_.size()) return true;
  if (registration_) VERB(ibv_dereg_mr)(registration_);
  buffer_.resize(std::max<size_t>(size, 256 << 10));
  registration_ = VERB(ibv_reg_mr)(id_->pd, buffer_.data(), buffer_.size(), IBV_ACCESS_LOCAL_WRITE);
  return registration_;
}

int RdmaLink::Transfer(int opcode, std::span<const Range> ranges) {
  auto local = reinterpret_cast<uint64_t>(buffer_.data());
  while (!ranges.empty()) {
    const size_t count = std::min(ranges.size(), kDepth);
    std::vector<ibv_sge> pieces(count);
    std::vector<ibv_send_wr> chain(count);
    for (size_t i = 0; i < count; local += ranges[i++].size) {
      pieces[i] = {local, ranges[i].size, registration_->lkey};
      chain[i].next = i + 1 < count ? &chain[i + 1] : nullptr;
      chain[i].sg_list = &pieces[i];
      chain[i].num_sge = 1;
      chain[i].opcode = static_cast<ibv_wr_opcode>(opcode);
      chain[i].wr.rdma = {ranges[i].address, key_};
    }
    chain.back().send_flags = IBV_SEND_SIGNALED;
    ibv_send_wr* bad;
    failed_ = ibv_post_send(id_->qp, chain.data(), &bad) != 0 || !AwaitSuccess();
    if (failed_) {
      Disconnect();
      return EAGAIN;
    }
    ranges = ranges.subspan(count);
  }
  return 0;
}

bool RdmaLink::AwaitSuccess() {
  for (ibv_wc wc;;) {
    ibv_req_notify_cq(cq_, 0);
    if (const int count = ibv_poll_cq(cq_, 1, &wc)) return count > 0 && wc.status == IBV_WC_SUCCESS;
    ibv_cq* cq;
    void* owner;
    if (VERB(ibv_get_cq_event)(completions_, &cq, &owner) == 0) VERB(ibv_ack_cq_events)(cq, 1);
  }
}

RdmaListener::RdmaListener(uint32_t ip, uint64_t hostId)
    : ip_(ip),
      hostId_(hostId),
      events_(VERB(rdma_create_event_channel)(), VERB(rdma_destroy_event_channel)),
      stop_(eventfd(0, EFD_CLOEXEC)) {
  sockaddr_in address = {AF_INET, 0, {htonl(ip)}, {}};
  if (!events_ || VERB(rdma_create_id)(events_.get(), &id_, nullptr, RDMA_PS_TCP) != 0 ||
      VERB(rdma_bind_addr)(id_, reinterpret_cast<sockaddr*>(&address)) != 0 ||
      VERB(rdma_listen)(id_, 16) != 0) {
    perror("listening for RDMA");
    abort();
  }
  fcntl(events_->fd, F_SETFL, O_NONBLOCK);
  port_ = ntohs(VERB(rdma_get_src_port)(id_));
  thread_ = std::thread([this] { Run(); });
}

RdmaListener::~RdmaListener() {
  eventfd_write(stop_, 1);
  thread_.join();
  close(stop_);
  Disconnect();
  VERB(rdma_destroy_id)(id_);
}

void RdmaListener::Disconnect() {
  std::unique_lock lock(mutex_);
  const auto gone = std::exchange(clients_, {});
  lock.unlock();  // the end of a link waits for the thread that takes its events
  for (const auto& [name, client] : gone) {
    if (client.link) client.link->Disconnect();
  }
}

void RdmaListener::Run() {
  pollfd ready[] = {{events_->fd, POLLIN, 0}, {stop_, POLLIN, 0}};
  while (poll(ready, std::size(ready), -1) < 0 || !ready[1].revents) {
    rdma_cm_event* event;
    if (VERB(rdma_get_cm_event)(events_.get(), &event) != 0) continue;
    const std::shared_ptr<RdmaLink> dropped = Handle(*event);
    VERB(rdma_ack_cm_event)(event);
  }
}

std::shared_ptr<RdmaLink> RdmaListener::Handle(const rdma_cm_event& event) {
  if (event.event == RDMA_CM_EVENT_ESTABLISHED) return nullptr;
  std::lock_guard lock(mutex_);
  if (event.event != RDMA_CM_EVENT_CONNECT_REQUEST) {
    for (auto& [name, client] : clients_) {
      if (!client.link || client.link->id_ != event.id) continue;
      client.link->Disconnect();
      return std::exchange(client, {}).link;
    }
    return nullptr;
  }
  RdmaConnectInfo peer;  // the padding fails the parse, behind the fields
  (void)peer.ParseFromArray(event.param.conn.private_data, event.param.conn.private_data_len);
  auto link = std::make_shared<RdmaLink>(events_, event.id);
  const auto known = clients_.find({peer.hostid(), peer.rdmaport()});
  if (known == clients_.end() || known->second.link ||
      peer.ipaddr() != ntohl(event.id->route.addr.dst_sin.sin_addr.s_addr) ||
      !link->Accept(MyInfo())) {
    VERB(rdma_reject)(event.id, nullptr, 0);
    return link;
  }
  known->second = {.link = std::move(link), .session = peer.sessionid()};
  return nullptr;
}

std::string RdmaListener::MyInfo() const {
  RdmaConnectInfo info;
  info.set_rdmaport(port_);
  info.set_ipaddr(ip_);
  info.set_devid(0);
  info.set_hostid(hostId_);
  return info.SerializeAsString();
}

void RdmaListener::Greet(Call* call) {
  const FrameHeader& header = call->request.header;
  RdmaAccessInfo told;
  if (header.rdmaPort == 0 || !told.ParseFromString(header.rdmaAccessInfo)) return;
  std::lock_guard lock(mutex_);
  Client& client = clients_[{header.myId, header.rdmaPort}];
  for (const RdmaSegmentInfo& segment : told.rsi()) {
    if (!client.link || client.keyedOn >= 0 || segment.sessionid() != client.session) continue;
    client.link->key_ = segment.rkey();
    client.keyedOn = call->connection;
    client.repliesToTell = kRepeats;
  }
  // What still arrives on an older TCP connection, the client may have given up long ago.
  if (client.keyedOn < 0 || call->connection < client.keyedOn) return;
  call->rdma = client.link;
  if (client.repliesToTell == 0) return;
  --client.repliesToTell;
  RdmaAccessInfo answer;
  answer.add_rci()->ParseFromString(MyInfo());
  call->reply.header.rdmaAccessInfo = answer.SerializeAsString();
}

}  // namespace kivo::fs::standin
