// Work requests: from their posting to the peer's memory, and back as completions.
#include <algorithm>
#include <cstring>

#include "testing/verbs/adapter.h"

namespace kivo::testing::verbs {
namespace {

constexpr int kRetryForEver = 7;

// Summed in 64 bits, since several 32-bit lengths can exceed 32 bits.
uint64_t Length(const std::vector<ibv_sge>& pieces) {
  uint64_t length = 0;
  for (const ibv_sge& piece : pieces) length += piece.length;
  return length;
}

}  // namespace

int QueuePair::PostSend(const ibv_send_wr& wr) {
  const bool known =
      wr.opcode == IBV_WR_SEND || wr.opcode == IBV_WR_RDMA_WRITE || wr.opcode == IBV_WR_RDMA_READ;
  // A queue pair in error still takes work, so that the program gets a flushed completion for it.
  // A negative num_sge becomes a huge unsigned number and is refused as well.
  if (!known || (state != IBV_QPS_RTS && state != IBV_QPS_ERR) ||
      static_cast<uint32_t>(wr.num_sge) > cap_.max_send_sge) {
    return EINVAL;
  }
  // Slots are not freed when work ends: EndSend hands their number to the completion queue along
  // with a completion.
  if (usedSlots_ == cap_.max_send_wr) return ENOMEM;
  Work work = {wr, {wr.sg_list, wr.sg_list + wr.num_sge}};
  if (wr.send_flags & IBV_SEND_INLINE) {
    if (wr.opcode == IBV_WR_RDMA_READ || Length(work.pieces) > cap_.max_inline_data) return EINVAL;
    // Inline bytes are copied now, so the program may reuse its buffer at once, and their keys are
    // not looked at. The emptied list keeps Gather from adding them twice.
    for (const ibv_sge& piece : std::exchange(work.pieces, {})) {
      work.inlined.append(reinterpret_cast<const char*>(piece.addr), piece.length);
    }
  }
  ++usedSlots_;
  sends_.push_back(std::move(work));
  if (state == IBV_QPS_ERR) {
    Fail();
  } else if (unsent() == 1) {
    TheAdapter().Wake();
  }
  return 0;
}

int QueuePair::PostReceive(const ibv_recv_wr& wr) {
  if (state == IBV_QPS_RESET || static_cast<uint32_t>(wr.num_sge) > cap_.max_recv_sge)
    return EINVAL;
  if (receives_.size() == cap_.max_recv_wr) return ENOMEM;
  receives_.push_back({{}, {wr.sg_list, wr.sg_list + wr.num_sge}});
  receives_.back().wr.wr_id = wr.wr_id;
  if (state == IBV_QPS_ERR) Fail();
  // The list is emptied first, because Arrived stalls a packet whenever the list is not empty.
  // With two stalled sends and one new receive, the first is served and the second stalls again.
  for (auto& [packet, bytes] : std::exchange(stalled_, {})) Arrived(packet, bytes);
  return 0;
}

ibv_wc_status QueuePair::Gather(const Work& work, std::string* bytes) {
  *bytes = work.inlined;
  for (const ibv_sge& piece : work.pieces) {
    if (piece.length == 0) continue;
    const char* from = TheAdapter().Reach(pd, piece.lkey, piece.addr, piece.length, 0);
    if (!from) return IBV_WC_LOC_PROT_ERR;
    bytes->append(from, piece.length);
  }
  return IBV_WC_SUCCESS;
}

ibv_wc_status QueuePair::Scatter(const Work& work, std::string_view bytes) {
  // Checked before anything is written, so a message that is too long leaves the memory unchanged.
  if (bytes.size() > Length(work.pieces)) return IBV_WC_LOC_LEN_ERR;
  for (const ibv_sge& piece : work.pieces) {
    // Pieces are filled in order: 4 bytes into pieces of 3 and 100 go as 3 and 1. Pieces left
    // without bytes are not checked.
    const size_t size = std::min<size_t>(piece.length, bytes.size());
    if (size == 0) continue;
    char* to = TheAdapter().Reach(pd, piece.lkey, piece.addr, piece.length, IBV_ACCESS_LOCAL_WRITE);
    if (!to) return IBV_WC_LOC_PROT_ERR;
    memcpy(to, bytes.data(), size);
    bytes.remove_prefix(size);
  }
  return IBV_WC_SUCCESS;
}

void QueuePair::Transmit() {
  // The first sent_ entries of sends_ wait for their answers, and the rest are still to go. A
  // faulty request stops the loop, so nothing posted after it overtakes it.
  for (; id && sent_ < sends_.size() && !sends_[sent_].fault; ++sent_) {
    Work& work = sends_[sent_];
    Packet packet = {work.wr.opcode == IBV_WR_SEND ? Packet::kSend : Packet::kWrite};
    packet.address = work.wr.wr.rdma.remote_addr;
    packet.key = work.wr.wr.rdma.rkey;
    packet.length = Length(work.pieces) + work.inlined.size();
    std::string bytes;
    if (work.wr.opcode == IBV_WR_RDMA_READ) {
      packet.kind = Packet::kRead;
      if (!id->mine.initiator_depth) work.fault = IBV_WC_LOC_QP_OP_ERR;
    } else {
      work.fault = Gather(work, &bytes);
    }
    if (TheAdapter().Fails("transfer")) work.fault = IBV_WC_RETRY_EXC_ERR;
    if (work.fault) break;
    id->Send(packet, bytes);
  }
  // Completions keep the order of posting. If the third request is faulty, its error waits until
  // the two before it are answered, when the adapter's loop comes here again.
  if (sent_ == 0 && !sends_.empty() && sends_.front().fault) Fail(sends_.front().fault);
}

void QueuePair::Arrived(const Packet& packet, std::string_view bytes) {
  // A queue pair in error answers nothing: the peer's request hangs until the peer disconnects.
  if (state != IBV_QPS_RTS) return;
  if (packet.kind != Packet::kAnswer) {
    // Once one request stalls, later ones queue behind it, which keeps them in order.
    if (!stalled_.empty() || !Serve(packet, bytes)) stalled_.emplace_back(packet, bytes);
    return;
  }
  // Answers carry no number: they come in the order of the requests, so each belongs to the front
  // one. Only a read brings bytes to scatter.
  const ibv_wc_status status = packet.status ? packet.status : Scatter(sends_.front(), bytes);
  if (status) return Fail(status);
  --sent_;
  EndSend(IBV_WC_SUCCESS);
}

// False if it has to wait for a receive.
bool QueuePair::Serve(const Packet& packet, std::string_view bytes) {
  Packet answer = {Packet::kAnswer};
  std::string_view read;
  if (packet.kind == Packet::kSend && receives_.empty()) {
    // This end's own retry count decides whether the send waits for a receive or is answered with
    // an error.
    if (id->mine.rnr_retry_count == kRetryForEver) return false;
    answer.status = IBV_WC_RNR_RETRY_EXC_ERR;
  } else if (packet.kind == Packet::kSend) {
    const ibv_wc_status status = Scatter(receives_.front(), bytes);
    EndReceive(status, bytes.size());
    if (status) {
      answer.status = status == IBV_WC_LOC_LEN_ERR ? IBV_WC_REM_INV_REQ_ERR : IBV_WC_REM_OP_ERR;
    }
  } else if (packet.kind == Packet::kRead && !id->mine.responder_resources) {
    answer.status = IBV_WC_REM_INV_REQ_ERR;
  } else if (packet.length > 0) {
    const bool write = packet.kind == Packet::kWrite;
    char* memory = TheAdapter().Reach(pd, packet.key, packet.address, packet.length,
                                      write ? IBV_ACCESS_REMOTE_WRITE : IBV_ACCESS_REMOTE_READ);
    if (!memory) {
      answer.status = IBV_WC_REM_ACCESS_ERR;
    } else if (write) {
      memcpy(memory, bytes.data(), bytes.size());
    } else {
      read = {memory, packet.length};
    }
  }
  // The answer has to leave before Fail. A missing receive is an error for the sender alone, so
  // this end stays usable.
  id->Send(answer, read);
  if (answer.status && answer.status != IBV_WC_RNR_RETRY_EXC_ERR) Fail();
  return true;
}

// As with a device, the opcode of a failed completion says nothing.
void QueuePair::EndSend(ibv_wc_status status) {
  const Work& work = sends_.front();
  // Work without a completion is counted and settled by the next one: after two unsignalled sends,
  // a signalled one hands over 3.
  ++unsignalled_;
  if (status || signalAll_ || (work.wr.send_flags & IBV_SEND_SIGNALED)) {
    ibv_wc wc = {};
    wc.wr_id = work.wr.wr_id;
    wc.status = status;
    wc.qp_num = qp_num;
    if (!status && work.wr.opcode == IBV_WR_RDMA_WRITE) wc.opcode = IBV_WC_RDMA_WRITE;
    if (!status && work.wr.opcode == IBV_WR_RDMA_READ) {
      wc.opcode = IBV_WC_RDMA_READ;
      wc.byte_len = Length(work.pieces);
    }
    static_cast<CompletionQueue*>(send_cq)->Add({wc, std::exchange(unsignalled_, 0)});
  }
  sends_.pop_front();
}

void QueuePair::EndReceive(ibv_wc_status status, uint32_t size) {
  ibv_wc wc = {};
  wc.wr_id = receives_.front().wr.wr_id;
  wc.status = status;
  wc.qp_num = qp_num;
  if (!status) {
    wc.opcode = IBV_WC_RECV;
    wc.byte_len = size;
  }
  static_cast<CompletionQueue*>(recv_cq)->Add({wc, 0});
  receives_.pop_front();
}

// The oldest send gets the given status, and everything else is flushed: with three sends the
// completions are the status and two IBV_WC_WR_FLUSH_ERR. Answers still under way are then ignored
// because of the state.
void QueuePair::Fail(ibv_wc_status status) {
  state = IBV_QPS_ERR;
  sent_ = 0;
  stalled_.clear();
  while (!sends_.empty()) EndSend(std::exchange(status, IBV_WC_WR_FLUSH_ERR));
  while (!receives_.empty()) EndReceive(IBV_WC_WR_FLUSH_ERR, 0);
}

}  // namespace kivo::testing::verbs
