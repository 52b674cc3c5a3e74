// ONC RPC over TCP: the second framing that a connection may have. Each record is a call, behind a
// word with its length. Programs write their replies whole, with that word.
#include <arpa/inet.h>

#include <cerrno>
#include <cstring>

#include "fs/common/trace/stats.h"
#include "fs/rpc/onc_call.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"

namespace kivo::fs {
namespace {

// The top bit of the mark; the 31 bits below it hold the length.
constexpr uint32_t kLastFragment = 0x80000000;

// The index counts words of four bytes, which the caller has checked are there. The copy allows
// for bytes at any alignment.
uint32_t Word(std::span<const uint8_t> bytes, size_t index) {
  uint32_t word;
  memcpy(&word, &bytes[4 * index], sizeof word);
  return ntohl(word);
}

bool IsNfsWrite(const OncCall& call) {
  return call.program == 100003 && call.version == 3 && call.procedure == 7;
}

}  // namespace

// Takes the words after the first, which is the xid, and fails if fewer than kSize bytes are
// there. wholeLength is that of the record, of which start may be only the head.
bool OncCall::Decode(std::span<const uint8_t> start, size_t wholeLength) {
  if (start.size() < kSize) return false;
  *this = {wholeLength,    Word(start, 1), Word(start, 2),
           Word(start, 3), Word(start, 4), Word(start, 5)};
  RPC_TRACE(5, "ONC: len %zu, msgtype %d, rpcvers %d, prog %d, proc %d", length, type, rpcVersion,
            program, procedure);
  return true;
}

RpcProgram* OncCall::Program(const RpcServer& server) const {
  // Numbers up to 65535 are not looked up, and end as not found.
  RpcProgram* found = program > UINT16_MAX ? server.LookupProgram(program) : nullptr;
  if (!found) Log("prog not found");
  return found;
}

void OncCall::Log(const char* fault) const {
  RPC_LOG("***ONC %s, len %zu, msgtype %d, rpcvers %d, prog %d, proc %d", fault, length, type,
          rpcVersion, program, procedure);
}

// False means either that the connection was closed or that needed_ bytes have not come yet.
// Nothing is consumed until the call is accepted, so the next try starts again at the mark.
bool RpcConnection::ReadRecord() {
  auto refuse = [this](int err) {
    CloseConnection(err);
    return false;
  };
  const std::span<const uint8_t> bytes = in_.bytes();
  needed_ = kRecordMark;
  if (bytes.size() < needed_) return false;
  // A mark of 0x80000064 gives a length of 100, with the flag set.
  const uint32_t length = Word(bytes, 0) & ~kLastFragment;
  if (length > kMaxRecord) {
    RPC_LOG("*****ONC: total Len too long, %d", length);
    return refuse(E2BIG);
  }
  if (length < OncCall::kSize) {
    RPC_LOG("*****ONC: total Len too short, %d", length);
    return refuse(ESPIPE);
  }
  if (!(Word(bytes, 0) & kLastFragment)) {  // its rest would be read as the next call
    RPC_LOG("*****ONC: no support for records in fragments, %d", length);
    return refuse(E2BIG);
  }
  // Only the head has to be there; what follows it in a long record is left to dataLeft_.
  needed_ += std::min<size_t>(length, kRecordHead);
  if (bytes.size() < needed_) return false;
  const std::span<const uint8_t> head = bytes.subspan(kRecordMark, needed_ - kRecordMark);

  OncCall header;
  header.Decode(head, length);
  // In ONC RPC type 0 is a call, 1 a reply, and the protocol's version is 2.
  if (header.type != 0 || header.rpcVersion != 2) {
    header.Log("bad call");
    return refuse(ENOSYS);
  }
  RpcProgram* program = header.Program(module_.server());
  if (!program) return refuse(ENOSYS);
  if (length > head.size() && !IsNfsWrite(header)) {
    RPC_LOG("***ONC: no support for >1k packets, except NFSv3 write");
    return refuse(E2BIG);
  }

  // Only an accepted call gets the connection a peer, which the counting below needs.
  if (!peer_) module_.AttachAnon(this);
  in_.Consume(std::exchange(needed_, 0));
  dataLeft_ = length - head.size();
  expectsData_ = dataLeft_ > BlockPool::kBlockSize / 4;
  // Counts the whole record without its mark, though its data may still be on the way.
  peer_->inBytes_ += length;
  StatsOf(module_.server().iid_).rpc.callsRecd++;

  auto call = std::make_unique<RpcCallContext>();
  call->program_ = program;
  call->procedureId_ = header.procedureId();
  call->state_ = RpcCallContext::HaveONCPacket;
  HandOver(std::move(call), head);
  return true;
}

void RpcPeer::OncReply(RpcWorkArea* wa) {
  RpcCallContext* call = wa->context;
  call->Mark();
  RPC_TRACE(4, "Sending reply, seq %lu, callid %d", call->sequenceNo_, call->callId_);
  const size_t size = SizeOf(wa->options.requestData);
  // By TCP the call's own connection must still be there; a client by RDMA must be connected.
  const bool reachable = call->conn_ || (rdmaKey_ && connectState_ == Connected);
  if (size > INT32_MAX || !reachable) {
    module_.Drop(*call);
    return module_.Complete(wa, size > INT32_MAX ? -E2BIG : -ENOTCONN);
  }
  if (rdmaKey_) return TransferByRdma(wa);
  // An empty reply puts nothing on the wire and counts as done.
  if (size == 0) return module_.Complete(wa, 0);
  // Without rdmaKey_, the check above has made sure of conn_. The timeout goes from seconds to
  // milliseconds, 60 to 60000.
  module_.RememberWA(wa, timeoutSeconds_ * uint64_t{1000});
  call->conn_->Queue(wa);
}

}  // namespace kivo::fs
