/*
 * Moves the transfers and receives of one connection through the adapter. Post puts a transfer on
 * waiting_, PostWaiting gives the adapter as much of it as there is room for, and it goes to
 * posted_ once its whole chain is out. Poll takes completions, finishes the transfers they cover
 * and fills the room they leave. The numbers in sent_ and completed_ tie requests to completions.
 * A failure ends in Break, which may close the queue pair, so callers check isOpen before they go
 * on.
 */
#include "fs/rpc/rdma/queue_pair.h"

#include <cerrno>

#include "fs/common/trace/stats.h"
#include "fs/rpc/rdma/rdma_conn.h"
#include "fs/rpc/rdma/rdma_endpoint.h"

namespace kivo::fs {
namespace {

// A request of the send queue has this bit and its number as its id, a receive its tag.
constexpr uint64_t kSendQueue = uint64_t{1} << 63;
// Most transfers are over sooner than a thread can go to sleep and be woken.
constexpr std::chrono::microseconds kPollTime{50};

// The dispatch uses a work area inside the transfer, which must therefore live until `done` runs.
void Finish(RdmaTransfer* transfer, int err) {
  transfer->Unlink();
  GlobalDispatch::Execute(transfer->done, transfer->arg, err, &transfer->globalWA);
}

}  // namespace

void QueuePair::Adopt(rdma_cm_id* id) {
  Close();
  id_ = id;
  id_->context = &owner_;
}

int QueuePair::Create(const RdmaDevice& dev) {
  // One queue serves both directions, so it needs an entry for each request that can be
  // outstanding: for 256 sends and 128 receives, 384.
  Verbs<ibv_cq> cq(
      _ibv_create_cq(dev.ctx, dev.cap.max_send_wr + dev.cap.max_recv_wr, this, dev.ch.get(), 0));
  if (!cq) {
    const int err = errno ? errno : ENOMEM;
    RDMA_TRACE(Err, "ibv_create_cq(rdmaCmId=0x%llx) failed with errno: %d", Hex(id_), err);
    return err;
  }
  ibv_qp_init_attr attr = {};
  attr.send_cq = attr.recv_cq = cq.get();
  attr.cap = dev.cap;
  attr.qp_type = IBV_QPT_RC;
  if (_rdma_create_qp(id_, dev.pd.get(), &attr)) return errno ? errno : ENOMEM;
  RDMA_TRACE(Debug, "QP created qp_num %d", id_->qp->qp_num);
  // isOpen goes by cq_, so it is set only when the queue pair exists. After a failure above, the
  // local cq is destroyed and the connection stays closed.
  cq_ = std::move(cq);
  // A device may grant more than was asked for, and than the completion queue holds.
  cap_ = attr.cap;
  // If 256 sends were asked for and 511 granted, 256 are used.
  cap_.max_send_wr = std::min(cap_.max_send_wr, dev.cap.max_send_wr);
  cap_.max_recv_wr = std::min(cap_.max_recv_wr, dev.cap.max_recv_wr);
  sent_ = completed_ = 0;
  receives_ = armed_ = false;
  return 0;
}

// It is the end of the queue pair that makes memory safe: a disconnect may fail, and then nothing
// would be flushed either.
void QueuePair::Close() {
  if (!id_) return;
  if (cq_) {
    _rdma_disconnect(id_);
    _rdma_destroy_qp(id_);
    // The completion queue cannot go before the queue pair that uses it. From here on isOpen is
    // false.
    cq_.reset();
  }
  Unlink();
  owner_.server.RdmaDestroyId(std::exchange(id_, nullptr));
  FailAll(IBV_WC_WR_FLUSH_ERR);
}

// Posted transfers come before waiting ones, so they fail in the order in which they were posted.
void QueuePair::FailAll(int err) {
  posted_.append(waiting_);
  while (RdmaTransfer* transfer = posted_.front()) Finish(transfer, err);
}

// The owners of the transfers hear of it only after this step, when the queue pair is gone.
void QueuePair::Break(int err) {
  // The reference keeps the owner, and this object within it, until the disconnect has returned.
  // FailAll runs first so that the transfers get this error and not the flush status that Close
  // would give them.
  const auto owner = owner_.shared_from_this();
  FailAll(err);
  owner->RdmaDisconnect();
}

size_t QueuePair::waiters() const {
  size_t count = 0;
  for (RdmaTransfer* at = waiting_.front(); at; at = waiting_.next(at)) count++;
  return count;
}

Task<int> QueuePair::Run(Driver& op, std::span<ibv_send_wr> chain) {
  // The transfer lives in the coroutine's frame, which stays until Resume has woken it.
  RdmaTransfer transfer;
  transfer.chain = chain;
  transfer.done = &Driver::Resume;
  transfer.arg = &op;
  co_return co_await op.Park([&] { Post(&transfer); });
}

void QueuePair::Post(RdmaTransfer* transfer) {
  transfer->refused = false;
  transfer->posted = 0;
  if (!isOpen()) return Finish(transfer, IBV_WC_WR_FLUSH_ERR);
  if (transfer->chain.empty()) return Finish(transfer, 0);
  waiting_.push_back(transfer);
  PostWaiting();
}

void QueuePair::PostWaiting() {
  while (RdmaTransfer* transfer = waiting_.front()) {
    // With max_send_wr 128, 300 sent and 200 completed, there is room for 28. A chain of 40 gets
    // 28 posted now and stays at the front, so no later transfer overtakes its other 12, which
    // follow from Poll.
    const size_t room = cap_.max_send_wr - (sent_ - completed_);
    std::span<ibv_send_wr> part = transfer->chain.subspan(transfer->posted);
    part = part.first(std::min(part.size(), room));
    if (part.empty()) return;
    for (ibv_send_wr& wr : part) {
      const bool isLast = &wr == &part.back();
      wr.wr_id = kSendQueue | ++sent_;
      wr.next = isLast ? nullptr : &wr + 1;
      // Only the last request of a part reports success. Requests complete in order, so it speaks
      // for those before it, and its number frees their room too.
      wr.send_flags = isLast ? IBV_SEND_SIGNALED : 0;
    }
    ibv_send_wr* bad;
    if (const int err = ibv_post_send(id_->qp, part.data(), &bad)) {
      transfer->refused = true;
      // This transfer is finished first, with the errno of the post; Break then fails all others
      // as flushed.
      Finish(transfer, err);
      return Break(IBV_WC_WR_FLUSH_ERR);  // those before the bad one are under way
    }
    owner_.totalSubmits++;
    owner_.server.totalSubmits++;
    KeepPolling();
    transfer->last = sent_;
    transfer->posted += part.size();
    if (transfer->posted == transfer->chain.size()) posted_.push_back(waiting_.pop_front());
  }
}

int QueuePair::PostRecv(void* tag, ibv_sge buffer) {
  if (!isOpen()) return ENOTCONN;
  ibv_recv_wr wr = {reinterpret_cast<uintptr_t>(tag), nullptr, &buffer, 1}, *bad;
  if (const int err = ibv_post_recv(id_->qp, &wr, &bad)) return err;
  owner_.totalSubmits++;
  owner_.server.totalSubmits++;
  // The first receive starts the polling. After that, Poll goes on or arms the event for as long
  // as receives_ is set.
  if (!std::exchange(receives_, true)) KeepPolling();
  return 0;
}

void QueuePair::KeepPolling() {
  pollUntil_ = Clock::now() + kPollTime;
  owner_.server.SchedulePollDataEventCb(this);
}

void QueuePair::Notified(ibv_cq* cq) {
  auto* self = static_cast<QueuePair*>(cq->cq_context);
  // An event uses up the request for it, so Poll has to arm the queue again.
  self->armed_ = false;
  self->KeepPolling();
}

bool QueuePair::Poll() {
  const auto owner = owner_.shared_from_this();
  const bool drained = TakeCompletions();
  if (isOpen()) PostWaiting();
  if (!isOpen()) return false;
  const bool transfers = sent_ != completed_;
  // Spins for kPollTime only while transfers are out. With receives alone it arms the event at
  // once, as a call may be long in coming.
  if (!drained || (transfers && Clock::now() < pollUntil_)) return true;
  // If armed_ is set, this is the further look after arming, and it found the queue quiet: polling
  // can stop until the event.
  if (armed_ || !(transfers || receives_)) return false;
  if (const int err = ibv_req_notify_cq(cq_.get(), 0)) {
    RDMA_TRACE(Err, "ibv_req_notify_cq(rdmaCmId=0x%llx) failed with errno: %d", Hex(id_), err);
    Break(IBV_WC_GENERAL_ERR);
    return false;
  }
  armed_ = true;
  return true;  // what completed just before sends no event
}

bool QueuePair::TakeCompletions() {
  constexpr int kBatch = 32;
  ibv_wc completions[kBatch];
  const int count = ibv_poll_cq(cq_.get(), kBatch, completions);
  if (count < 0) {
    RDMA_TRACE(Err, "ibv_poll_cq(rdmaCmId=0x%llx) failed with %d", Hex(id_), count);
    Break(IBV_WC_GENERAL_ERR);
  }
  // A completion may break the connection, and the rest of the batch is then not handed out.
  for (int i = 0; i < count && isOpen(); i++) DispatchRdmaEvent(completions[i]);
  return count < kBatch;
}

void QueuePair::DispatchRdmaEvent(const ibv_wc& wc) {
  if (wc.status != IBV_WC_SUCCESS) {
    // Receives are flushed whenever a peer goes.
    if (wc.status != IBV_WC_WR_FLUSH_ERR || wc.wr_id & kSendQueue) {
      RDMA_TRACE(Err,
                 "ibv_poll_cq port %d received completion for 0x%llx on completion queue 0x%llx "
                 "qid %d vendor_err %d status %d opcode %d cmId %llx",
                 owner_.server.rdmaPort, Hex(wc.wr_id), Hex(cq_.get()), RdmaServer::qid,
                 wc.vendor_err, wc.status, wc.opcode, Hex(id_));
    }
    return Break(wc.status);
  }
  if (!(wc.wr_id & kSendQueue)) {
    Count(wc.byte_len, 0);
    return owner_.Received(reinterpret_cast<void*>(wc.wr_id), wc.byte_len);
  }
  // A completion with number 9 also covers the unsignaled 7 and 8. A transfer whose last is 9 is
  // finished, one whose last is 12 stays.
  completed_ = wc.wr_id & ~kSendQueue;
  for (RdmaTransfer* transfer; (transfer = posted_.front()) && transfer->last <= completed_;) {
    // The bytes are added up before Finish, after which the chain belongs to its owner again.
    uint64_t in = 0, out = 0;
    for (const ibv_send_wr& wr : transfer->chain) {
      for (const ibv_sge& piece : std::span(wr.sg_list, wr.num_sge)) {
        (wr.opcode == IBV_WR_RDMA_READ ? in : out) += piece.length;
      }
    }
    Count(in, out);
    Finish(transfer, 0);
  }
}

void QueuePair::Count(uint64_t in, uint64_t out) {
  RdmaServer& server = owner_.server;
  if (in) {
    server.inBytes += in;
    server.stats().bytesRecd += in;
    owner_.ep->inBytes.fetch_add(in, std::memory_order_relaxed);
  }
  if (out) {
    server.outBytes += out;
    server.stats().bytesSent += out;
    owner_.ep->outBytes.fetch_add(out, std::memory_order_relaxed);
  }
}

}  // namespace kivo::fs
