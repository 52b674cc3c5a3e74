// Reading frames from connections.
#include <google/protobuf/message_lite.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "fs/common/errors.h"
#include "fs/common/trace/stats.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_program.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/rpcheader.pb.h"

namespace kivo::fs {
namespace {

constexpr int kReadsAtOnce = 32;         // then the module's other sockets have their turn
constexpr size_t kDataAlongWith = 1536;  // bulk data up to this size comes with its request

// These read procedures have their buffers set up even when no data follows.
bool SetsUpWithoutData(const RpcWorkArea& wa) {
  return (wa.programId == 28 && (wa.procedureId == 22 || wa.procedureId == 122)) ||
         (wa.programId == 35 && wa.procedureId == 3);
}

// Runs once Decode() has refused the prefix. The lengths are tested one after the other and the
// first bad one is named. The last branch is reached when the total and the header size are each
// in range, so it prints all four lengths.
void LogBadLengths(const FramePrefix& prefix, const std::string& ip, uint16_t port) {
  if (prefix.total < FramePrefix::kMinTotal || prefix.total > FramePrefix::kMaxTotal) {
    RPC_LOG("totalLen bad, %d, received from [%s]:%u", prefix.total, ip.c_str(), port);
  } else if (prefix.headerSize < FramePrefix::kMinHeader ||
             prefix.headerSize > FramePrefix::kMaxHeader) {
    RPC_LOG("hdrlen bad, %d, secure %d, received from [%s]:%u", prefix.headerSize, prefix.encrypted,
            ip.c_str(), port);
  } else {
    RPC_LOG("lengths all wrong total=%d, ticket=%d, hdr=%d, msg=%d, received from [%s]:%u",
            prefix.total, prefix.ticketSize, prefix.headerSize, prefix.messageSize, ip.c_str(),
            port);
  }
}

}  // namespace

// Gives the reply to the caller as a parsed message or as raw bytes, then finds the buffers for
// its bulk data. True means that *buffers may be filled. False means that the call ends now with
// wa->err, which is EPROTO after a message that does not parse; the data is then skipped, as
// ReadFrame() has already set kDiscard.
bool TakeReply(RpcWorkArea* wa, std::span<const uint8_t> message, size_t dataLength,
               bool rdmaPayload, std::span<const iovec>* buffers) {
  const RpcCallOptions& options = wa->options;
  if (wa->replyMsg) {
    if (!wa->replyMsg->ParseFromArray(message.data(), message.size())) {
      wa->err = EPROTO;
      return false;
    }
  } else if (options.replyBytes) {
    options.replyBytes(message.size(), message.data(), options.replyBytesArg);
  }
  // Comes after the parsing, so the callback can already look at the reply message when it chooses
  // its buffers.
  if (options.iovSetup) {
    if (!dataLength && !SetsUpWithoutData(*wa)) return true;
    *buffers = options.iovSetup(options.iovSetupArg, dataLength, rdmaPayload);
    return true;
  }
  *buffers = options.replyData;
  return wa->replyMsg;  // who takes bytes has no buffers for the data
}

void RpcConnection::SocketReady(uint32_t events) {
  if (closed()) return;  // by a caller in the place of this thread, which learnt of the events late
  if (connectState_ == RpcPeer::Connecting) {
    if (!(events & (EPOLLOUT | EPOLLERR | EPOLLHUP))) return;
    NotifyConnected();
  }
  // Set before Receive(), which otherwise would stop at a short read and wait for another event.
  // With ends_ it reads on until readv returns 0 and SocketFailed() gets ECONNRESET.
  if (events & (EPOLLRDHUP | EPOLLHUP | EPOLLERR)) ends_ = true;
  if (events & ~EPOLLOUT) Receive();
  if (events & EPOLLOUT && std::exchange(full_, false)) peer_->Transmit();
}

// Takes turns between using up what is buffered and reading more. It stops when the connection
// closes or pauses, when a read has emptied the socket, or after 32 reads.
void RpcConnection::Receive() {
  bool drained = false;
  for (int reads = 0; !closed(); reads++) {
    // ReadData() and ReadFrame() return true when they may be called again at once, and false when
    // they need more bytes or the connection has closed.
    while (!Pauses() && (reading_ != kFrames ? ReadData() : isONC_ ? ReadRecord() : ReadFrame())) {
    }
    if (closed() || (paused_ = Pauses())) break;
    if (drained && !ends_) {
      WakeForMore();
      break;
    }
    if (reads == kReadsAtOnce) {
      ReceiveLater();
      break;
    }
    if (int err = Read(&drained)) SocketFailed(err);
  }
  in_.Rest();
}

void RpcConnection::WakeForMore() {
  constexpr size_t kMuch = 128 << 10;
  // Once ReadFrame() has asked for more, needed_ is above the buffered size, so the subtraction
  // does not wrap.
  const size_t missing = reading_ == kFrames ? needed_ - in_.bytes().size() : dataLeft_;
  // With 40000 bytes missing any byte wakes the connection, with 100000 it sleeps until all of
  // them are there, and with 3000000 it wakes at 131072.
  const int wakeAt = missing < kMuch / 2 ? 1 : std::min(missing, kMuch);
  if (wakeAt == std::exchange(wakeAt_, wakeAt)) return;
  setsockopt(socket_.get(), SOL_SOCKET, SO_RCVLOWAT, &wakeAt, sizeof wakeAt);
}

void RpcConnection::ReceiveLater() {
  if (closed() || std::exchange(receivesLater_, true)) return;
  auto receive = [](void* self, int) {
    // Cleared before Receive(), which may itself call ReceiveLater(); cleared afterwards, it would
    // wipe out the mark of the new entry, and receiveWA_ could be queued twice.
    static_cast<RpcConnection*>(self)->receivesLater_ = false;
    static_cast<RpcConnection*>(self)->Receive();
  };
  GlobalDispatch::Execute(receive, this, 0, &receiveWA_);
}

// Reads once, with the caller's buffers first in the vector and the stream buffer last. As readv
// fills the parts in order, what lies beyond the direct part is exactly what follows it in the
// stream. Returns an errno, or 0 also when there was nothing to read.
int RpcConnection::Read(bool* drained) {
  std::array<iovec, 64> parts;
  int count = 0;
  size_t direct = std::min(dataLeft_, room_ - filled_);  // bulk data goes where it belongs
  // Only 63 of the 64 entries are offered, which leaves one for the stream buffer.
  if (!buffers_.Map(filled_, direct, std::span(parts).first(63), &count)) {
    std::span<uint8_t> rest = in_.Room(needed_);
    if (expectsData_)
      rest = rest.first(std::min(rest.size(), dataLeft_ - direct + kRecordMark + kRecordHead));
    parts[count++] = {rest.data(), rest.size()};
  }
  ssize_t got;
  do {
    got = readv(socket_.get(), parts.data(), count);
  } while (got < 0 && errno == EINTR);
  if (got == 0) return ECONNRESET;
  if (got < 0 && errno != EAGAIN) return errno;
  *drained = got < static_cast<ssize_t>(SizeOf(std::span(parts).first(count)));
  // EAGAIN is no failure: got is -1, which is below any size, so *drained is already true.
  if (got < 0) return 0;
  StatsOf(module_.server().iid_).rpc.bytesRecd += got;
  if (peer_) peer_->heardAt_ = module_.ticks();
  // With 1000 bytes of data left and room for 600, a read of 900 puts 600 in the buffers and 300
  // in in_. dataLeft_ becomes 400, which still counts those 300; ReadData() takes them off.
  direct = std::min<size_t>(direct, got);
  filled_ += direct;
  dataLeft_ -= direct;
  in_.Filled(got - direct);
  return 0;
}

bool RpcConnection::ReadData() {
  std::span<const uint8_t> bytes = in_.bytes();
  bytes = bytes.first(std::min(bytes.size(), dataLeft_));
  // Data beyond the room is consumed without being copied, so the next frame is found even when
  // the buffers are too small.
  const size_t kept = std::min(bytes.size(), room_ - filled_);
  buffers_.CopyIn(bytes.data(), kept, filled_);
  filled_ += kept;
  dataLeft_ -= bytes.size();
  in_.Consume(bytes.size());
  if (dataLeft_ > 0) return false;

  // The state and the buffers are put in order before EndCall(), after which the caller may do
  // what it likes with its memory.
  reading_ = kFrames;
  UseBuffers({});
  if (RpcWorkArea* wa = std::exchange(reader_, nullptr)) EndCall(wa, wa->err);
  return true;
}

// Starts again at the prefix with each call until the whole frame is buffered. needed_ tells
// Read() and WakeForMore() how far the current attempt got: first the prefix, then ticket and
// header, then the message.
bool RpcConnection::ReadFrame() {
  Frame frame;
  // This decides the size of the prefix. A connection that has no peer yet goes by the setting of
  // the process.
  frame.secure = peer_ ? peer_->secure() : partOfSecureCluster.load(std::memory_order_relaxed);
  const size_t prefixSize = FramePrefix::Size(frame.secure);
  std::span<uint8_t> bytes = in_.bytes();
  needed_ = prefixSize;
  if (bytes.size() < needed_) return false;
  FramePrefix& prefix = frame.prefix;
  if (prefix.Decode(frame.secure, bytes.data())) {
    LogBadLengths(prefix, ip_.toString(), PeerPort());
    if (peer_ && seenRequests_ + seenReplies_ == 0) {
      RPC_LOG("What answers at [%s]:%u speaks another protocol", ip_.toString().c_str(),
              PeerPort());
    }
    CloseConnection(E2BIG);
    return false;
  }
  if (prefix.total == 0) {  // a wake-up
    in_.Consume(prefixSize);
    return true;
  }
  needed_ += prefix.ticketSize + prefix.headerSize;
  if (bytes.size() < needed_) return false;
  frame.ticket = bytes.subspan(prefixSize, prefix.ticketSize);
  frame.header = bytes.subspan(prefixSize + prefix.ticketSize, prefix.headerSize);
  size_t missing = prefix.messageSize;  // of a frame that is refused before its message is here
  int err = 0;
  if (bytes.size() >= needed_ + prefix.messageSize) {
    frame.message = bytes.subspan(needed_, prefix.messageSize);
    needed_ += std::exchange(missing, 0);
  } else {
    // Only a header that holds gets memory for a large message.
    RpcProgram* program;
    // The flag keeps the header from being checked anew with each piece of a large message.
    // Smaller messages simply wait, and FrameArrived() checks the header of each complete frame.
    if (prefix.messageSize > BlockPool::kBlockSize && !std::exchange(headerChecked_, true)) {
      err = HeaderArrived(&frame, &program);
    }
    if (!err) {
      needed_ += prefix.messageSize;
      return false;
    }
  }
  // The spans in frame still point at these bytes, so Consume() must leave them in place until the
  // frame has been handled.
  in_.Consume(std::exchange(needed_, 0));
  headerChecked_ = false;
  // For a complete frame missing is 0 and this is the bulk data alone. For one refused early it is
  // the whole message as well, including any part that is buffered.
  dataLeft_ = missing + prefix.dataSize(frame.secure);
  reading_ = dataLeft_ ? kDiscard : kFrames;  // unless somebody takes the data
  // Refuse() and FrameArrived() return 0 when the connection may go on, also after a refusal that
  // was sent as a reply.
  if ((err = err ? Refuse(err) : FrameArrived(&frame))) CloseConnection(err);
  return !closed();
}

int RpcConnection::HeaderArrived(Frame* frame, RpcProgram** program) {
  if (int err = ValidateRpcHeader(frame)) return err;
  const RpcHeader& header = headerReader_.header();
  // Program 501 with procedure 2 comes as 501 * 65536 + 2 = 32833538.
  const uint32_t programId = header.program_proc() >> 16;
  if (header.request() && !(*program = module_.server().LookupProgram(programId))) {
    RPC_LOG("prog: %d, proc %d, RpcProgram not found", programId, header.program_proc() & 0xffff);
    return ENOSYS;
  }
  // Only a peer that calls makes a connection; nobody answers what was never asked. And no answer
  // brings a ticket, which proves nothing about the session.
  if (!header.request() && (!peer_ || !frame->ticket.empty())) return EFAULT;
  return ValidateEncryption(*frame, header);
}

int RpcConnection::FrameArrived(Frame* frame) {
  RpcProgram* program = nullptr;
  if (int err = HeaderArrived(frame, &program)) return Refuse(err);
  const RpcHeader& header = headerReader_.header();
  // HeaderArrived() lets no reply through without a peer, so this is a request. From here on peer_
  // is set.
  if (!peer_ && !module_.Attach(this, header, frame->Holder())) {
    RPC_LOG("Unable to obtain binding for request from [%s]:%u. Closing connection",
            ip_.toString().c_str(), header.port());
    return EREMOTE;
  }
  if (int err = ValidateRequest(frame, header)) return err;
  if (header.has_rdmaaccessinfo()) TakeRdmaAccessInfo(header);
  peer_->inBytes_ += frame->message.size() + dataLeft_;
  if (!settled_) {
    peerCapabilities_ = header.capabilities();
    // The 17th request or the 17th reply, whichever comes first, settles the capabilities; until
    // then each frame overwrites them.
    settled_ = ++(header.request() ? seenRequests_ : seenReplies_) > 16;
  }
  if (header.request()) {
    StatsOf(module_.server().iid_).rpc.callsRecd++;
    RequestArrived(*frame, header, program);
    return 0;
  }
  return ReplyArrived(*frame, header);
}

// Answers the two ticket errors with a rejected call and returns 0, so the client learns the
// reason on a connection that stays. Other errors go back to the caller, which closes the
// connection.
int RpcConnection::Refuse(int err) {
  const bool again = err == kErrAuthenticateAgain;
  if (err != kErrInvalidTicket && !again) return err;
  if (!peer_) module_.AttachAnon(this);
  auto call = std::make_unique<RpcCallContext>();
  call->peerEpoch_ = module_.NextEpoch();
  Serve(call.get());
  peer_->RejectCall(module_.Keep(std::move(call), peer_), again ? 4 : 3, false);
  return 0;
}

void RpcConnection::RequestArrived(const Frame& frame, const RpcHeader& header,
                                   RpcProgram* program) {
  auto call = std::make_unique<RpcCallContext>();
  call->program_ = program;
  call->procedureId_ = header.program_proc();
  call->callId_ = header.callid();
  call->connId_ = header.connid();
  call->sequenceNo_ = header.sequence();
  call->peerEpoch_ = header.epoch();
  call->capabilities_ = header.capabilities();
  call->doNotTimeout_ = header.donottimeout();
  if (header.hasrdmapayload() && !dataLeft_) call->state_ = RpcCallContext::WaitingForRdmaDataRead;
  call->isAuthRequest_ = frame.isAuthRequest;
  call->knowsSessionKey_ = frame.knowsSessionKey;
  // The handshake comes with its ticket; later calls go by the one that it has shown.
  call->ticket_ = frame.isAuthRequest ? frame.openedTicket : peer_->ticketObtained_;
  call->keyType_ = frame.isAuthRequest ? frame.keyType : peer_->obtainedKeyType_;
  HandOver(std::move(call), frame.message);
}

void RpcConnection::HandOver(std::unique_ptr<RpcCallContext> call,
                             std::span<const uint8_t> message) {
  call->peerIp_ = ip_;
  call->bytes_.assign(message.begin(), message.end());
  call->dataLen_ = dataLeft_;
  // Data of 1536 bytes that is fully buffered travels behind the message. With 1537 bytes, or when
  // a part is still in the socket, it stays in the stream as kHeldData.
  if (dataLeft_ > 0 && dataLeft_ <= kDataAlongWith && in_.bytes().size() >= dataLeft_) {
    std::span<const uint8_t> data = in_.bytes().first(dataLeft_);
    call->bytes_.insert(call->bytes_.end(), data.begin(), data.end());
    in_.Consume(std::exchange(dataLeft_, 0));
  }
  // The view is made after the insert above, which may have moved the bytes.
  call->message_ = {reinterpret_cast<const char*>(call->bytes_.data()), message.size()};
  if (dataLeft_) call->state_ = RpcCallContext::WaitingForDataRead;
  reading_ = dataLeft_ ? kHeldData : kFrames;
  Serve(call.get());
  module_.DispatchNewCall(std::move(call), peer_);
}

int RpcConnection::ReplyArrived(const Frame& frame, const RpcHeader& header) {
  const bool isOfEpoch = header.epoch() == peer_->epoch_;  // else of another binding, or too late
  if (!peer_->loans_.empty()) peer_->EndLoans(isOfEpoch ? header.callid() : 0);
  bool rejected = header.program_proc() >> 16 == ReservedProgramId;
  int err = rejected ? RpcProgram::GetErrorFromReservedProc(header.program_proc()) : 0;
  if (rejected && err != ENOSYS) {  // no call of ours can succeed now
    // Calls sent on the others may have been carried out. What was never sent ends with the last
    // connection, and is told the reason.
    const auto isOther = [this](const auto& conn) { return conn.get() != this; };
    auto& all = peer_->connections_;
    // Each round searches from the start, because closing a connection may change the list.
    for (auto at = all.begin(); (at = std::ranges::find_if(all, isOther)) != all.end();) {
      (*at)->CloseConnection(ECONNRESET);
    }
    peer_->CloseAllConnections(err);
    return 0;
  }
  if (frame.prefix.encrypted) peer_->TakeNextSessionKey(header);
  RpcWorkArea* wa = isOfEpoch ? peer_->calls_.Find(header.callid()) : nullptr;
  if (!wa) {  // too late
    RPC_TRACE(1, "Dropping reply, seqno %lu binding epoch %u hdr epoch %u connid %u sock %d",
              header.sequence(), peer_->epoch_, header.epoch(), myConnId_, socket_.get());
    return 0;
  }
  peer_->calls_.Remove(wa);
  // The call has left calls_ already, so it has to be ended here before the connection closes.
  if (wa->seqNo != header.sequence() || (frame.secure && wa->connId != header.connid())) {
    RPC_LOG("Wrong call, closing connection");
    peer_->KeepLoan(*wa);
    EndCall(wa, EFAULT);
    return EFAULT;
  }
  // Buffers are set up from the parsed message, here and before anything else is read.
  if (module_.server().Offloads(frame.prefix.messageSize) && !err && wa->replyMsg && !dataLeft_ &&
      !SetsUpWithoutData(*wa) && wa->state_ == RpcWorkArea::WaitingForReply &&
      !wa->isAuthRequest_) {
    // There is no data to place and no buffer to set up, so reading can go on before the message
    // is parsed.
    module_.OffloadDeserialize(wa, frame.message);
    return 0;
  }
  std::span<const iovec> buffers;
  // Set first, because TakeReply() replaces it with EPROTO when the parsing fails.
  wa->err = err;
  if (!err && TakeReply(wa, frame.message, dataLeft_, header.hasrdmapayload(), &buffers) &&
      dataLeft_) {
    GetData(buffers, wa);
  } else {
    EndCall(wa, wa->err);
  }
  return 0;
}

}  // namespace kivo::fs
