/*
 * Takes one ONC call from its arrival to its answer. An arrived message is decoded and handed to
 * the engine, which comes back through the static entries; Begin moves each of them to the RDMA
 * thread as a step. A step that moves data builds a chain of requests and posts it, and the
 * completion of the chain runs the next step. A reply goes through OncRdmaWrite, WriteDone,
 * OncRdmaSend and SendDone, or skips the writes when nothing goes by chunk. The steps share
 * chain_, pieces_ and transfer_, so one must end before the next begins. SendDone and Drop end the
 * exchange.
 */
#include "fs/rpc/rdma/onc_exchange.h"

#include <cerrno>
#include <cstring>

#include "fs/rpc/rdma/iov_cursor.h"
#include "fs/rpc/rdma/onc_connection.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs {
namespace {

// Negative, so that it cannot be mistaken for an errno value or a completion status, which are
// what `done` gets otherwise.
constexpr int kGone = -1;

// The slab is made on first use and never destroyed, so an exchange still in use at exit does not
// lose it.
CWASlab<OncExchange>& Exchanges() {
  static CWASlab<OncExchange>& slab = *[] {
    auto* made = new CWASlab<OncExchange>("OncRdmaWA");
    made->SetMaxFreeCount(256);
    return made;
  }();
  return slab;
}

// Decodes the message again just for the trace, and reads a reply with the decoder for calls too.
// The chunk lists are shown only when decoding succeeded.
void OncPrintRdmaHeader(std::span<const uint8_t> message, const char* label) {
  if (!RdmaTraces(TraceLevel::Debug)) return;
  CallHeader header;
  const bool hasLists = DecodeCall(message, &header) == 0;
  RDMA_TRACE(Debug, "===============%s-Rdma Header START ===========", label);
  RDMA_TRACE(Debug, "rdma_xid:%u", header.xid);
  RDMA_TRACE(Debug, "rdma_vers:%d", header.vers);
  RDMA_TRACE(Debug, "rdma_credits:%d", header.credit);
  RDMA_TRACE(Debug, "rdma_type:%d", header.type);
  if (hasLists) {
    const RdmaChunk &reads = header.read_chunk, &writes = header.write_chunk,
                    &reply = header.reply_chunk;
    if (!reads.present) RDMA_TRACE(Debug, "read chunk: zero buffers");
    for (uint32_t i = 0; i < reads.count; i++) {
      RDMA_TRACE(Debug, "read chunk: postion:%u, handle:%u, length:%u, offset:%llx",
                 reads.position(i), reads[i].handle, reads[i].length, Hex(reads[i].offset));
    }
    if (!writes.present) RDMA_TRACE(Debug, "write chunk: zero buffers");
    for (uint32_t i = 0; i < writes.count; i++) {
      RDMA_TRACE(Debug, "wr chunk[%d]: handle:%u, length:%u, offset:%llx", i, writes[i].handle,
                 writes[i].length, Hex(writes[i].offset));
    }
    if (!reply.present) RDMA_TRACE(Debug, "reply chunk: zero buffers");
    for (uint32_t i = 0; i < reply.count; i++) {
      RDMA_TRACE(Debug, "reply chunk[%d]: handle:%u, length:%u, offset:%llx", i, reply[i].handle,
                 reply[i].length, Hex(reply[i].offset));
    }
    RDMA_TRACE(Debug, "Header size: %lld", static_cast<long long>(header.size));
  }
  RDMA_TRACE(Debug, "==============%s-Rdma Header END ===============", label);
}

void DumpSgList(std::span<const ibv_sge> list) {
  for (int i = 0; i < std::ssize(list); i++) {
    RDMA_TRACE(Debug, "Sg addr[%d]:%llx, length:%d, lkey:%u", i, Hex(list[i].addr), list[i].length,
               list[i].lkey);
  }
}

}  // namespace

void OncExchange::OncRdmaDataArrived(std::shared_ptr<OncConnection> conn, uint32_t sock,
                                     RdmaBuffer call, uint32_t length, RdmaBuffer reply) {
  // The server reference and the two spans are taken before conn, call and reply are moved into
  // the exchange. The moves change who owns the objects, not where they are, so all three stay
  // valid.
  const RdmaServer& server = conn->server;
  const std::span<const uint8_t> received(call.get(), length);
  const std::span<uint8_t> room(reply.get(), kMaxRdmaMessage);
  OncPrintRdmaHeader(received, "REQUEST");

  OncExchange* self = Exchanges().Allocate();
  self->conn_ = std::move(conn);
  self->recvRdmaBuf_ = std::move(call);
  self->replyRdmaBuf_ = std::move(reply);
  // A slab object still has the state of its last call. A bad header goes straight on to SendDone,
  // which would then run the old callback.
  self->doneCb_ = nullptr;
  self->inIov_.clear();
  self->plan_ = {};
  if (int err = DecodeCall(received, &self->header_)) return self->OncRdmaSend(err);
  const uint32_t size = self->header_.size;
  // The engine gets the bytes behind the header: of a message of 200 bytes with a header of 28,
  // the last 172. The same 28 tells it how much room to leave in the reply buffer. After a nonzero
  // result the exchange is freed at once, so the engine must not use it again.
  if (RpcServer::HandleDataArrivedOnRdmaOnc(server.iid, server.serverId, sock,
                                            received.subspan(size), room, size, self)) {
    self->Drop(0);
  }
}

// No reply leaves, but the call has used up a posted receive, which Answered replaces. The credits
// that it returns have no message to travel in.
void OncExchange::Drop(int) {
  if (conn_->state == RdmaConn::Connected) conn_->Answered();
  Free();
}

// The buffers go back before the connection is let go: this may be its last reference, and the
// pool that takes the buffers is leased by the connection.
void OncExchange::Free() {
  recvRdmaBuf_.reset();
  replyRdmaBuf_.reset();
  conn_.reset();
  Exchanges().Free(this);
}

// ---- The entries

template <OncExchange::Step kStep>
void OncExchange::Begin(void* recvRdmaWA, Vectors vectors, CallbackFunc done, void* arg, int err) {
  // Runs on the caller's thread. The vectors are copied, so the caller's array may go when this
  // returns, but the memory they point to must stay until `done`. There is one globalWA_ for each
  // exchange, so no second entry may be called while one is still queued.
  auto* self = static_cast<OncExchange*>(recvRdmaWA);
  self->inIov_.assign(vectors.begin(), vectors.end());
  self->doneCb_ = done;
  self->cbarg = arg;
  self->dbgInfo.Record();
  GlobalDispatch::ExecuteAt(self->conn_->server.iid, RdmaServer::qid, Call<kStep>, self, err,
                            &self->globalWA_);
}

void OncExchange::OncSendRdmaRead(void* recvRdmaWA, Vectors buffers, CallbackFunc done, void* arg) {
  Begin<&OncExchange::OncRdmaRead>(recvRdmaWA, buffers, done, arg, 0);
}

void OncExchange::OncSendRdmaReply(void* recvRdmaWA, Vectors reply, CallbackFunc done, void* arg) {
  Begin<&OncExchange::OncRdmaWrite>(recvRdmaWA, reply, done, arg, 0);
}

// The call reached the engine, so its header was good and the client gets the message of
// EncodeFailure. Without a callback, nobody is told how the send went.
void OncExchange::OncSendRdmaErrReply(void* recvRdmaWA) {
  Begin<&OncExchange::OncRdmaSend>(recvRdmaWA, {}, nullptr, nullptr, -1);
}

void OncExchange::OncDropRdmaCall(void* recvRdmaWA) {
  Begin<&OncExchange::Drop>(recvRdmaWA, {}, nullptr, nullptr, 0);
}

// ---- Chunks

// Makes the chain that moves the chunk's bytes, or as many as the cursor has left.
int OncExchange::OncRdmaPrepareSgList(ibv_wr_opcode opcode, const RdmaChunk& chunk,
                                      IovCursor* cursor) {
  // Each request takes at most this many pieces. Reads have a limit of their own on the device,
  // which may be lower than that of the queue pair.
  const int granted = conn_->qp.cap().max_send_sge;
  const int most =
      opcode == IBV_WR_RDMA_READ ? std::min<int>(granted, conn_->dev->maxSgeRd) : granted;
  chain_.clear();
  pieces_.clear();
  for (uint32_t i = 0; i < chunk.count && !cursor->done(); i++) {
    const xdr_rdma_segment segment = chunk[i];
    RDMA_TRACE(Debug, "Remote Buffer:%llx, legth:%u ", Hex(segment.offset), segment.length);
    // A request has one remote address and key, so each segment starts a new one, and so does a
    // full gather list. With most = 2 and pieces of 4096, 4096 and 1808 bytes for a segment of
    // 10000, the first request moves 8192 bytes and the second starts at offset + 8192. A segment
    // of length 0 makes no request.
    for (uint32_t moved = 0; moved < segment.length && !cursor->done();) {
      if (moved == 0 || chain_.back().num_sge == most) {
        ibv_send_wr& request = chain_.emplace_back();
        request.opcode = opcode;
        request.wr.rdma = {segment.offset + moved, segment.handle};
      }
      const iovec piece = cursor->Take(segment.length - moved);
      ibv_sge& sge = pieces_.emplace_back(ibv_sge{Hex(piece.iov_base), uint32_t(piece.iov_len), 0});
      // Nothing has been posted yet, so the caller can give up here without waiting for a
      // transfer.
      if (!conn_->OncGetRdmaLKey(piece, &sge.lkey)) return EFAULT;
      RDMA_TRACE(Debug, "Rdma: sg addr:%llx, length:%d, lkey:%u", Hex(sge.addr), sge.length,
                 sge.lkey);
      chain_.back().num_sge++;
      moved += sge.length;
    }
  }
  return 0;
}

// The requests of the chain have the pieces in their order.
void OncExchange::Post(CallbackFunc done) {
  // The gather lists are set only now, because pieces_ may have moved while it grew. With num_sge
  // of 2 and 1, the first request points at piece 0 and the second at piece 2.
  ibv_sge* next = pieces_.data();
  for (ibv_send_wr& request : chain_) request.sg_list = std::exchange(next, next + request.num_sge);
  transfer_.chain = chain_;
  transfer_.done = done;
  transfer_.arg = this;
  conn_->qp.Post(&transfer_);
}

void OncExchange::OncRdmaRead(int) {
  if (conn_->state != RdmaConn::Connected) {
    RDMA_TRACE(Err, "OncRdmaRead connection is not in connected state wa:%llx", Hex(this));
    return doneCb_(cbarg, kGone);
  }
  IovCursor cursor(inIov_);
  // ReadDone may run without a Post, which would clear the flag, and must not see that of an
  // earlier transfer.
  transfer_.refused = false;
  if (int err = OncRdmaPrepareSgList(IBV_WR_RDMA_READ, header_.read_chunk, &cursor))
    return ReadDone(err);
  // The cursor now stands behind the last byte that a request will fill. Of buffers with 4096
  // bytes and a chunk of 3000, the last 1096 are zeroed here, and no read touches them.
  while (!cursor.done()) {
    const iovec rest = cursor.Take(SIZE_MAX);
    memset(rest.iov_base, 0, rest.iov_len);
  }
  chain_.empty() ? ReadDone(0) : Post(Call<&OncExchange::ReadDone>);
}

// The exchange is not freed, even after an error: the engine still has to answer or drop the call.
void OncExchange::ReadDone(int err) {
  if (transfer_.refused) RDMA_TRACE(Err, "Rdma Read failed WA:%llx", Hex(this));
  if (err) RDMA_TRACE(Err, "Rdma read failed wa:%llx", Hex(this));
  doneCb_(cbarg, err);
}

void OncExchange::OncRdmaWrite(int) {
  // Cuts the header's room off a first vector that includes it: with a header of 28 bytes, 128
  // bytes from the start of the buffer become 100 bytes from 28 on. The minimum keeps a vector
  // shorter than the header from wrapping below zero.
  if (!inIov_.empty() && inIov_[0].iov_base == replyRdmaBuf_.get()) {
    const size_t room = std::min<size_t>(header_.size, inIov_[0].iov_len);
    inIov_[0] = {replyRdmaBuf_.get() + room, inIov_[0].iov_len - room};
  }
  if (int err = PlanReply(header_, inIov_, &plan_)) {
    RDMA_TRACE(Err, "ONC reply is too large for the chunks of its call wa:%llx", Hex(this));
    return OncRdmaSend(err);
  }
  // Nothing goes by chunk, so the message carries the whole reply.
  if (plan_.writtenBytes == 0) return OncRdmaSend(0);
  if (conn_->state != RdmaConn::Connected) {
    RDMA_TRACE(Err, "OncRdmaWrite connection is not in connected state wa:%llx", Hex(this));
    svdErr_ = kGone;
    return SendDone(0);
  }
  IovCursor cursor(plan_.written);
  transfer_.refused = false;
  const int err = OncRdmaPrepareSgList(IBV_WR_RDMA_WRITE, plan_.chunk, &cursor);
  err ? WriteDone(err) : Post(Call<&OncExchange::WriteDone>);
}

// The message is made only now: it overwrites the reply buffer, from which the writes may have
// read.
void OncExchange::WriteDone(int err) {
  if (transfer_.refused) RDMA_TRACE(Err, "Rdma Write failed WA:%llx", Hex(this));
  if (err) RDMA_TRACE(Err, "Rdma write failed wa:%llx", Hex(this));
  // A failed transfer has taken the connection down, and OncRdmaSend then just passes the error
  // on. After EFAULT nothing was posted, the connection still stands, and the client gets an error
  // message.
  OncRdmaSend(err);
}

// ---- The answer

// With an error it sends an error message.
void OncExchange::OncRdmaSend(int err) {
  // Kept for SendDone, because an error message that is sent well completes with 0.
  svdErr_ = err;
  if (conn_->state != RdmaConn::Connected) {
    RDMA_TRACE(Err, "RdmaSend connection is not in connected state wa:%llx", Hex(this));
    if (!err) svdErr_ = kGone;
    return SendDone(0);
  }
  // The new receive is posted before the reply leaves, so that it is there when the client uses
  // the credits to send its next call.
  const uint32_t credits = conn_->Answered();
  const RdmaMessage out(replyRdmaBuf_.get(), kMaxRdmaMessage);
  // An error has two forms: a header that could be decoded has a size and gets EncodeFailure, one
  // that could not has size 0 and gets EncodeBadHeader.
  const uint32_t length = !err           ? EncodeReply(header_, plan_, credits, out)
                          : header_.size ? EncodeFailure(header_, credits, out)
                                         : EncodeBadHeader(header_, credits, out);
  pieces_.assign(1, {Hex(out.data()), length, conn_->poolKey()});
  chain_.assign(1, {});
  chain_[0].opcode = IBV_WR_SEND;
  chain_[0].num_sge = 1;
  if (RdmaTraces(TraceLevel::Debug)) {
    PrintRdmaWA();
    DumpSgList(pieces_);
    OncPrintRdmaHeader(out.first(length), "REPLY");
  }
  Post(Call<&OncExchange::SendDone>);
}

void OncExchange::SendDone(int err) {
  if (err && transfer_.refused) RDMA_TRACE(Err, "Rdma Send failed WA:%llx", Hex(this));
  // The first error counts, not that of the send which reported it. The callback comes before
  // Free, since it is kept in the object that Free gives back.
  if (doneCb_) doneCb_(cbarg, svdErr_ ? svdErr_ : err);
  Free();
}

void OncExchange::PrintRdmaWA() const {
  constexpr int kPostSend = 9;
  RDMA_TRACE(Debug,
             "RdmaWa:%llx, alloc:%d, isRdmaOnc:%d, isWriteChunk:%d, isReplyChunk:%d, "
             "isReadChunk:%d, recvRdmaHSize:%d, replyRdmaHSize:%d, replyNfsHSize:%d, type:%d, "
             "svdErr:%d",
             Hex(this), 1, 1, plan_.isWriteChunk, plan_.isReplyChunk, header_.read_chunk.present,
             header_.size, plan_.headerSize, inIov_.empty() ? 0 : int(inIov_[0].iov_len), kPostSend,
             svdErr_);
  for (int i = 0; i < std::ssize(inIov_); i++) {
    RDMA_TRACE(Debug, "iovec:%d, base:%llx, len:%zu", i, Hex(inIov_[i].iov_base),
               inIov_[i].iov_len);
  }
  for (int i = 0; i < std::ssize(plan_.written); i++) {
    RDMA_TRACE(Debug, "data_iovec:%d, base:%llx, len:%zu", i, Hex(plan_.written[i].iov_base),
               plan_.written[i].iov_len);
  }
}

}  // namespace kivo::fs
