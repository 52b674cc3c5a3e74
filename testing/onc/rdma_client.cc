/*
 * Plays the client side of RPC over RDMA: it builds calls with chunk lists, sends them and takes
 * the replies apart. One registered block of memory holds the receive slots, then the send slots,
 * then the area lent to the peer, so Connect must succeed before anything is lent or sent. No
 * thread runs in the background. Completions and connection events are gathered by Poll, which
 * Await repeats until the condition of Send, Receive or Expect holds, the connection breaks or
 * time runs out.
 */
#include "testing/onc/rdma_client.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <chrono>

#include "testing/onc/xdr.h"
#include "testing/rdma_network.h"

namespace kivo::fs::standin {
namespace {

constexpr uint64_t kSendId = UINT64_MAX;  // that of a receive is its slot

void Put(XdrWriter& out, const Segment& segment) {
  out.Words({segment.handle, segment.length}).Hyper(segment.offset);
}

void Put(XdrWriter& out, const Chunk& chunk) {
  out.Words({1, uint32_t(chunk.size())});
  for (const Segment& segment : chunk) Put(out, segment);
}

// The caller has already read the 1 that announces the chunk. A count larger than the data ends
// the loop through in.ok.
Chunk TakeChunk(XdrReader& in) {
  Chunk chunk;
  for (uint32_t left = in.Word(); left > 0 && in.ok; left--)
    chunk.push_back({in.Word(), in.Word(), in.Hyper()});
  return chunk;
}

}  // namespace

std::string RdmaCall(std::string_view call, const Chunks& chunks) {
  XdrWriter out;
  out.Words({XdrReader{call}.Word(), 1, 128, RdmaReply::kMessage});
  // All segments get the same position, the end of the call, and so form one read chunk.
  for (const Segment& segment : chunks.read) Put(out.Words({1, uint32_t(call.size())}), segment);
  out.Word(0);
  if (!chunks.write.empty()) Put(out, chunks.write);
  out.Word(0);
  chunks.reply.empty() ? void(out.Word(0)) : Put(out, chunks.reply);
  return out.Raw(call).bytes;
}

// The offsets are used as addresses in this process, which is what Lend puts there.
std::string Contents(const Chunk& chunk) {
  std::string bytes;
  for (const Segment& segment : chunk)
    bytes.append(reinterpret_cast<const char*>(segment.offset), segment.length);
  return bytes;
}

RdmaClient::RdmaClient(Options options)
    : options_(options), memory_((options.receives + options.sends) * kSlot + options.memory) {}

// The queue pair goes before the completion queue, which can't be destroyed while in use. Connect
// may have stopped at any step, hence the checks.
RdmaClient::~RdmaClient() {
  if (id_ && id_->qp) {
    VERB(rdma_disconnect)(id_);
    VERB(rdma_destroy_qp)(id_);
  }
  if (mr_) VERB(ibv_dereg_mr)(mr_);
  if (cq_) VERB(ibv_destroy_cq)(cq_);
  if (id_) VERB(rdma_destroy_id)(id_);
  if (channel_) VERB(rdma_destroy_event_channel)(channel_);
}

int RdmaClient::Connect(uint16_t port) {
  channel_ = VERB(rdma_create_event_channel)();
  if (!channel_ || fcntl(channel_->fd, F_SETFL, O_NONBLOCK)) return errno;
  if (VERB(rdma_create_id)(channel_, &id_, nullptr, RDMA_PS_TCP)) return errno;
  sockaddr_in to = {AF_INET, htons(port), {htonl(testing::RdmaIp())}, {}};
  if (VERB(rdma_resolve_addr)(id_, nullptr, reinterpret_cast<sockaddr*>(&to), 20000)) return errno;
  if (int err = Expect(RDMA_CM_EVENT_ADDR_RESOLVED)) return err;
  if (VERB(rdma_resolve_route)(id_, 20000)) return errno;
  if (int err = Expect(RDMA_CM_EVENT_ROUTE_RESOLVED)) return err;

  const uint32_t sends = options_.sends, receives = std::max<size_t>(options_.receives, 1);
  cq_ = VERB(ibv_create_cq)(id_->verbs, sends + receives, nullptr, nullptr, 0);
  if (!cq_) return errno;
  // The final 1 makes every send produce a completion; completed_ depends on that.
  ibv_qp_init_attr attr = {nullptr, cq_, cq_, nullptr, {sends, receives, 1, 1, 0}, IBV_QPT_RC, 1};
  if (VERB(rdma_create_qp)(id_, id_->pd, &attr)) return errno;
  mr_ = VERB(ibv_reg_mr)(id_->pd, memory_.data(), memory_.size(),
                         IBV_ACCESS_LOCAL_WRITE | IBV_ACCESS_REMOTE_READ | IBV_ACCESS_REMOTE_WRITE);
  if (!mr_) return errno;
  for (size_t slot = 0; slot < options_.receives; slot++)
    if (int err = PostReceive(slot)) return err;

  rdma_conn_param param = {};
  param.responder_resources = param.initiator_depth = 1;
  param.retry_count = 7;
  // With receives posted, a peer's send that finds none free fails at once; without any, 7 makes
  // the peer retry endlessly.
  param.rnr_retry_count = options_.receives ? 0 : 7;
  if (VERB(rdma_connect)(id_, &param)) return errno;
  return Expect(RDMA_CM_EVENT_ESTABLISHED);
}

uint16_t RdmaClient::localPort() const { return ntohs(id_->route.addr.src_sin.sin_port); }

Chunk RdmaClient::Lend(std::initializer_list<uint32_t> lengths, std::string_view contents) {
  constexpr size_t kGap = 3;
  Chunk chunk;
  for (uint32_t length : lengths) {
    if (lent_ + length > options_.memory) lent_ = 0;
    char* place = memory_.data() + memory_.size() - options_.memory + lent_;
    lent_ += length + kGap;
    std::fill_n(place, length, '?');
    contents.remove_prefix(contents.copy(place, length));
    chunk.push_back({mr_->rkey, length, reinterpret_cast<uint64_t>(place)});
  }
  return chunk;
}

int RdmaClient::PostReceive(size_t slot) {
  ibv_sge piece = {reinterpret_cast<uint64_t>(&memory_[slot * kSlot]), kSlot, mr_->lkey};
  ibv_recv_wr request = {slot, nullptr, &piece, 1}, *bad;
  return ibv_post_recv(id_->qp, &request, &bad);
}

// Returns how much has happened.
int RdmaClient::Poll() {
  int count = 0;
  for (ibv_wc wc; cq_ && ibv_poll_cq(cq_, 1, &wc) == 1; count++) {
    if (wc.status) {
      broken_ = true;
    } else if (wc.wr_id == kSendId) {
      completed_++;
    } else {
      // Copied before the slot is posted again, as the next message may then land in it.
      messages_.emplace_back(&memory_[wc.wr_id * kSlot], wc.byte_len);
      if (PostReceive(wc.wr_id)) broken_ = true;
    }
  }
  // Looked at only when no completion was waiting, so messages that came before a disconnect are
  // queued before it is noticed.
  for (rdma_cm_event* event; !count && VERB(rdma_get_cm_event)(channel_, &event) == 0; count++) {
    events_.push_back(event->event);
    if (event->event == RDMA_CM_EVENT_DISCONNECTED) broken_ = true;
    VERB(rdma_ack_cm_event)(event);
  }
  return count;
}

template <class Condition>
int RdmaClient::Await(Condition holds) {
  using namespace std::chrono;
  // The condition comes first, so messages already queued are still handed out after the
  // connection breaks.
  for (const auto limit = steady_clock::now() + 30s; !holds();) {
    if (Poll()) continue;
    if (broken_) return ECONNRESET;
    if (steady_clock::now() > limit) return ETIMEDOUT;
    pollfd events = {channel_->fd, POLLIN, 0};
    const timespec nap = {0, connected_ ? 200'000 : 100'000'000};  // completions wake nobody
    ppoll(&events, 1, &nap, nullptr);
  }
  return 0;
}

int RdmaClient::Expect(rdma_cm_event_type type) {
  const int err = Await([&] { return !events_.empty(); });
  if (err) return err == ECONNRESET ? ECONNREFUSED : err;  // a rejection flushes the receives
  const bool expected = events_.front() == type;
  events_.pop_front();
  connected_ = type == RDMA_CM_EVENT_ESTABLISHED;
  return expected ? 0 : ECONNREFUSED;
}

int RdmaClient::Send(std::string_view message) {
  if (int err = Await([&] { return sent_ - completed_ < options_.sends; })) return err;
  // Slots are used in turn and sends complete in order: with two slots, the third message reuses
  // the first, which the wait above has seen completed.
  char* place = &memory_[(options_.receives + sent_ % options_.sends) * kSlot];
  ibv_sge piece = {reinterpret_cast<uint64_t>(place), uint32_t(message.copy(place, kSlot)),
                   mr_->lkey};
  ibv_send_wr request = {}, *bad;
  request.wr_id = kSendId;
  request.sg_list = &piece;
  request.num_sge = !message.empty();
  request.opcode = IBV_WR_SEND;
  if (int err = ibv_post_send(id_->qp, &request, &bad)) return err;
  sent_++;
  return 0;
}

int RdmaClient::AwaitSends() {
  return Await([&] { return sent_ == completed_; });
}

int RdmaClient::Receive(RdmaReply* reply) {
  if (int err = Await([&] { return !messages_.empty(); })) return err;
  const std::string message = std::move(messages_.front());
  messages_.pop_front();
  XdrReader in{message};
  *reply = {in.Word(), in.Word(), in.Word(), in.Word(), {}, {}};
  if (reply->type != RdmaReply::kError) {
    // A read list or a second write chunk in a reply is refused.
    if (in.Word()) return EBADMSG;
    if (in.Word()) {
      reply->chunks.write = TakeChunk(in);
      if (in.Word()) return EBADMSG;
    }
    if (in.Word()) reply->chunks.reply = TakeChunk(in);
  }
  reply->rest = in.rest;
  return in.ok ? 0 : EBADMSG;
}

// Takes the next message whatever its transaction id, so earlier replies must have been received.
int RdmaClient::Call(std::string_view message, RdmaReply* reply) {
  const int err = Send(message);
  return err ? err : Receive(reply);
}

}  // namespace kivo::fs::standin
