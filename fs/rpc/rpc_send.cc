// Writing frames to connections.
#include <google/protobuf/message_lite.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/common/errors.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/stats.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/header_numbers.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_offload.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/rpcheader.pb.h"

namespace kivo::fs {
namespace {

constexpr uint32_t kPlainMessage = 0x40;  // in the header's flags: the frame is sealed, not this
// MakeHeader announces this bit to the peer, and SealsMessage looks for the same bit in what the
// peer has announced.
constexpr uint32_t kTakesPlain = 1;       // the capability of reading such a frame

// Returns the end. Compilers copy each byte by itself where the types of a std::copy differ.
uint8_t* Append(const auto& bytes, uint8_t* out) {
  // An empty span or view may hold a null pointer, which memcpy must not be given even for zero
  // bytes.
  if (!bytes.empty()) memcpy(out, bytes.data(), bytes.size());
  return out + bytes.size();
}

// One part of a frame in its place there: written in the clear, then sealed where it stands.
class Part {
 public:
  // An empty part is never sealed and takes no room at all. Any other sealed part grows by 32
  // bytes: 100 bytes in the clear take 132 on the wire.
  Part(size_t size, bool sealed)
      : size_(size), sealed_(sealed && size), wireSize_(sealed_ ? size + 32 : size) {}

  size_t wireSize() const { return wireSize_; }

  // Calls `write` with the place for the clear bytes; it must fill exactly the size given to the
  // constructor, since the check byte and the sealing both cover that many. The caller must have
  // wireSize() bytes free at `place`.
  template <class Write>
  [[nodiscard]] int Put(uint8_t* place, KeyBytes key, uint8_t* checkByte, Write write) const {
    // The clear text starts 16 bytes in, so that sealing in place leaves 16 bytes before it and 16
    // after it within wireSize_.
    uint8_t* clear = place + (sealed_ ? 16 : 0);
    write(clear);
    *checkByte = sealed_ ? 0 : ComputeXor({clear, size_});
    // The output begins at `place`, 16 bytes before the input, and overlaps it. A failure here
    // reaches WriteFrame, which then leaves the frame uncommitted.
    return sealed_ ? Security::Encrypt(key, clear, size_, place, wireSize_, nullptr) : 0;
  }

 private:
  // The order of these fields matters: members are initialized as declared, and wireSize_ is
  // worked out from sealed_.
  const size_t size_;
  const bool sealed_;
  const size_t wireSize_;
};

}  // namespace

struct RpcConnection::FrameHeader {
  size_t size() const { return numbers.bytes().size() + more.size() + whoIAm.size(); }
  // The innermost call runs first, so the order on the wire is numbers, more, whoIAm. It has to
  // write just what size() counts, because WriteFrame reserves the room by that.
  void Write(uint8_t* out) const { Append(whoIAm, Append(more, Append(numbers.bytes(), out))); }

  HeaderNumbers numbers;
  std::string more;         // fields that few have, serialized
  // Only a view: the binding's bytes must stay unchanged until WriteFrame has copied them.
  std::string_view whoIAm;  // of the binding, serialized
  RpcPeer::FrameKey with;   // seals the frame
};

// What follows the header: the message and the bulk data.
struct RpcConnection::Payload {
  const google::protobuf::MessageLite* message;  // null: the message is what `serialized` has
  std::span<const uint8_t> serialized;
  std::span<const iovec> data;
  bool sealMessage;
  const OffloadedReply* ready;  // whose message leaves from where it is, or null
};

// Decides where the message's bytes come from: an offloaded reply, a lone data buffer, a message
// object or bytes already serialized. It needs the key that MakeHeader has chosen for this very
// frame, so it can run only after that.
RpcConnection::Payload RpcConnection::ChoosePayload(const RpcWorkArea& wa, bool sealMessage,
                                                    KeyBytes key) {
  // What a compression thread has made can leave as it is, unless the key has changed since.
  const OffloadedReply* offloaded = wa.isReply_ ? wa.context->offloaded_.get() : nullptr;
  const std::span<const iovec> data = wa.options.requestData;
  if (offloaded) {
    // The key matters only for a sealed message. If it differs, `ready` is null and WriteFrame
    // seals the plain bytes afresh with the present key.
    const bool ready = !sealMessage || std::ranges::equal(AsKey(offloaded->key), key);
    return {nullptr, offloaded->plain(), data, sealMessage, ready ? offloaded : nullptr};
  }
  if (!wa.message && wa.serializedMsg.empty() && data.size() == 1) {
    // A single data buffer is the message.
    const auto* bytes = static_cast<const uint8_t*>(data[0].iov_base);
    // The data is left empty here, or the same buffer would go out twice, as the message and again
    // behind it.
    return {nullptr, {bytes, data[0].iov_len}, {}, sealMessage, nullptr};
  }
  return {wa.message, wa.serializedMsg, data, sealMessage, nullptr};
}

void RpcConnection::Queue(RpcWorkArea* wa) {
  wa->state_ = RpcWorkArea::WaitingToXmit;
  queue_.push_back(wa);
  module_.Transmit(peer_);
}

// Refills the output only once it is empty, then sends as much as the socket takes. True means
// that Send met no error; false also covers having nothing to send, a connection still being made
// and a full socket.
bool RpcConnection::SendBatch() {
  if (connectState_ == RpcPeer::Connecting || full_) return false;
  if (out_.empty()) {
    while (!closed() && !out_.full()) {
      RpcWorkArea* wa = queue_.pop_front();
      // The connection's own queue goes first, as its entries are bound to this connection. Those
      // waiting on the peer can go over any connection, but only one that is fully connected takes
      // them.
      if (!wa && connectState_ == RpcPeer::Connected) wa = peer_->queue_.pop_front();
      if (!wa) break;
      // Formatting can fail and close the connection, which is why the loop looks at closed()
      // before each entry.
      Xmit(wa);
    }
  }
  if (closed() || out_.empty()) return false;

  const uint64_t before = out_.sent();
  int err = out_.Send(socket_.get());
  peer_->outBytes_ += out_.sent() - before;
  StatsOf(module_.server().iid_).rpc.bytesSent += out_.sent() - before;
  // Both counts run on over the connection's frames. With frames of 100 and 50 bytes, sentAt_ is
  // 100 and 150 when counting from zero; at 120 bytes sent the first is done and the second stays.
  while (!sending_.empty() && sending_.front()->sentAt_ <= out_.sent()) {
    Sent(sending_.pop_front());
  }
  // EAGAIN is no failure: the rest stays in the output, and nothing more is tried while full_ is
  // set.
  full_ = err == EAGAIN;
  if (err && !full_) {
    RPC_LOG("ntrw: Hard error %d, sock %d ", err, socket_.get());
    SocketFailed(err);
  }
  return err == 0;
}

// Turns one queued entry into output. One that cannot be formatted is completed with its error at
// once and never reaches sending_, so Sent does not see it.
void RpcConnection::Xmit(RpcWorkArea* wa) {
  wa->conn = this;
  if (wa->isRaw_) {
    out_.Add(wa->options.requestData);
  } else if (int err = FormatMsg(wa)) {
    module_.Complete(wa, err);
    // An expired ticket concerns the whole binding, so all its connections go, not just this one.
    if (err == ETIME) {
      RPC_TRACE(1, "Closing the binding %s as ticket obtained for user %d got expired",
                peer_->GetPeerSockAddr().c_str(), peer_->ticketObtained_->usercreds().uid());
      peer_->CloseAllConnections(err);
    }
    // Without a valid ticket nothing else can leave here either.
    if (err == kErrNoTicket || err == EKEYEXPIRED) CloseConnection(err);
    return;
  }
  wa->state_ = RpcWorkArea::Xmitting;
  // Read after the frame and its data have been added, so it marks the end of this entry.
  // SendBatch relies on sending_ being in rising order of it.
  wa->sentAt_ = out_.added();
  sending_.push_back(wa);
  if (!wa->isReply_) {
    module_.server().ipStats_[peer_->statIdx_].out++;
    // Only requests are entered, since only they wait for an answer.
    peer_->calls_.Add(wa);
    if (paused_) ReceiveLater();
  }
  // Set after replies and raw frames too. MakeHeader passes its negation to ChooseKey, which so
  // learns whether anything has been put out here before.
  sentRequest_ = true;
}

// Runs when the last byte has been handed to the socket. A reply is finished then; a request is
// finished only if its answer has overtaken this point, and otherwise goes on waiting.
void RpcConnection::Sent(RpcWorkArea* wa) {
  RPC_TRACE(3, "%s ip [%s]:%u proc %d.%d seq %lu callId %u connid %u sock %d",
            wa->isReply_ ? "<ReplySent" : "<RequestSent", ip_.toString().c_str(), peer_->port(),
            wa->programId, wa->procedureId, wa->seqNo, wa->callId, wa->connId, socket_.get());
  if (peer_->rdmaPort() && CanRdmaConnect(*wa)) peer_->TellRdma(g_RdmaHelper->RdmaConnectFunc, ip_);
  if (wa->isReply_) {
    module_.Complete(wa, 0);
  } else if (wa->responseReceived_) {
    module_.Complete(wa, wa->err);
  } else {
    // If the reader is already taking in this call's data, the state has to say so rather than
    // fall back to waiting for the reply.
    wa->state_ = wa == reader_ ? RpcWorkArea::InDataRead : RpcWorkArea::WaitingForReply;
  }
}

// Until the capabilities are settled the peer counts as unable to read a plain message in a sealed
// frame, so the message is sealed even if the options do not ask for it.
bool RpcConnection::SealsMessage(const RpcWorkArea& wa) const {
  const bool takesPlain = settled_ && peerCapabilities_ & kTakesPlain;
  return wa.encryptMsg_ && (wa.options.encryptProtobuf || !takesPlain);
}

// The order is fixed: the header yields the key, the key decides whether an offloaded message can
// be used, and the bulk data must follow the frame.
int RpcConnection::FormatMsg(RpcWorkArea* wa) {
  const bool sealMessage = SealsMessage(*wa);
  FrameHeader header;
  if (int err = MakeHeader(wa, sealMessage, &header)) return err;
  const Payload payload = ChoosePayload(*wa, sealMessage, header.with.key);
  if (int err = WriteFrame(*wa, header, payload)) return err;
  wa->isReply_ ? out_.Add(payload.data) : out_.AddLent(payload.data);
  return 0;
}

int RpcConnection::MakeHeader(RpcWorkArea* wa, bool sealMessage, FrameHeader* header) {
  const RpcCallContext* answered = wa->isReply_ ? wa->context : nullptr;
  // A reply repeats the numbers of the call it answers, so that the caller can match it; a request
  // takes the next number of this connection.
  wa->seqNo = answered ? answered->sequenceNo_ : ++sequence_;
  wa->connId = answered ? answered->connId_ : myConnId_;
  const uint32_t flags =
      (peer_->flags() & 0xdf) | (wa->encryptMsg_ && !sealMessage ? kPlainMessage : 0);

  HeaderNumbers& numbers = header->numbers;
  numbers.Add(RpcHeader::kVersionFieldNumber, 1);
  numbers.AddFixed32(RpcHeader::kEpochFieldNumber, answered ? answered->peerEpoch_ : peer_->epoch_);
  // The program is in the upper 16 bits and the procedure in the lower: program 7, procedure 3
  // gives 0x00070003.
  numbers.AddFixed32(RpcHeader::kProgramProcFieldNumber,
                     uint32_t{wa->programId} << 16 | wa->procedureId);
  numbers.Add(RpcHeader::kSequenceFieldNumber, wa->seqNo);
  numbers.Add(RpcHeader::kCallidFieldNumber, answered ? answered->callId_ : wa->callId);
  numbers.Add(RpcHeader::kRequestFieldNumber, !answered);
  if (answered ? answered->doNotTimeout_ : wa->doNotTimeout_) {
    numbers.Add(RpcHeader::kDonottimeoutFieldNumber, true);
  }
  numbers.Add(RpcHeader::kConnidFieldNumber, wa->connId);
  numbers.Add(RpcHeader::kFlagsFieldNumber, flags);
  // Sent on requests until the peer's capabilities are known, and on replies to a caller that has
  // sent its own.
  if (!settled_ || (answered && answered->capabilities_)) {
    numbers.Add(RpcHeader::kCapabilitiesFieldNumber, kTakesPlain);
  }
  if (!answered && wa->options.hasRdmaPayload) {
    numbers.Add(RpcHeader::kHasrdmapayloadFieldNumber, true);
  }

  if (wa->encryptMsg_) {
    // May append fields to `more`, so it has to come before the header's size is taken.
    if (int err = peer_->ChooseKey(*wa, !sentRequest_, &header->with, &header->more)) return err;
  }
  if (const RdmaEndPointBase* ep = peer_->rdmaEndPoint(); ep && ep->HasAccessInfo()) {
    AddRdmaAccessInfo(*wa, numbers.bytes().size(), &header->more);
  }
  header->whoIAm = peer_->whoIAm();
  return 0;
}

int RpcConnection::WriteFrame(const RpcWorkArea& wa, const FrameHeader& header,
                              const Payload& payload) {
  const auto& [message, serialized, data, sealMessage, ready] = payload;
  const Part headerPart(header.size(), wa.encryptMsg_);
  // ByteSizeLong also stores the sizes that the serialization below relies on; the message must
  // not change in between.
  const Part messagePart(message ? message->ByteSizeLong() : serialized.size(), sealMessage);
  const size_t dataSize = SizeOf(data);
  if (headerPart.wireSize() > FramePrefix::kMaxHeader ||
      messagePart.wireSize() > FramePrefix::kMaxMessage ||
      header.with.ticket.size() > FramePrefix::kMaxTicket || dataSize > FramePrefix::kMaxData) {
    RPC_TRACE(1, "rpcbinding: message too big - RPC to %s program %d, procedure %d msglen %zu",
              peer_->GetPeerSockAddr().c_str(), wa.programId, wa.procedureId,
              messagePart.wireSize());
    return E2BIG;
  }

  FramePrefix prefix;
  prefix.encrypted = wa.encryptMsg_;
  prefix.ticketSize = header.with.ticket.size();
  prefix.headerSize = headerPart.wireSize();
  prefix.messageSize = messagePart.wireSize();
  const bool secure = peer_->secure();
  const size_t prefixSize = FramePrefix::Size(secure);
  // A ready message is sent from where it lies, so no room is reserved for it, though the prefix
  // still counts it.
  const size_t headSize = prefixSize + prefix.bodySize() - (ready ? prefix.messageSize : 0);
  // The total leaves out four bytes: a frame of 300 bytes, data included, has 296 here.
  prefix.total = prefixSize + prefix.bodySize() - 4 + dataSize;

  uint8_t* const head = out_.Reserve(headSize);
  uint8_t* place = Append(header.with.ticket, head + prefixSize);
  int err = headerPart.Put(place, header.with.key, &prefix.headerXor,
                           [&](uint8_t* out) { header.Write(out); });
  place += headerPart.wireSize();
  if (ready) {
    prefix.messageXor = sealMessage ? 0 : ready->checkByte;
  } else if (!err) {
    err = messagePart.Put(place, header.with.key, &prefix.messageXor, [&](uint8_t* out) {
      if (message) {
        message->SerializeWithCachedSizesToArray(out);
      } else {
        Append(serialized, out);
      }
    });
  }
  // Without Commit the reserved bytes are not part of the output, so a failed frame leaves no
  // trace there.
  if (err) return err;
  // Written last although it stands first, since the two check bytes are known only now.
  prefix.Encode(secure, head);
  out_.Commit(headSize);
  if (ready) {
    const std::span<const uint8_t> bytes = sealMessage ? ready->sealed() : ready->plain();
    const iovec piece = {const_cast<uint8_t*>(bytes.data()), bytes.size()};
    out_.Add({&piece, 1});
  }
  return 0;
}

}  // namespace kivo::fs
