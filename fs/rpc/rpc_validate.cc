// Whether a frame may be believed, and opening it when it is sealed.
//
// A sealed frame of a client that opens a connection carries a ticket, which holds the key of the
// frame; every later one is sealed with a key that both sides know: the session key or, before
// there is one, the key of the ticket that this side presented. Session keys change now and then.
// The peer that has moved on to the next key is followed.
#include <cerrno>

#include "fs/common/errors.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/header_numbers.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_program.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/rpcheader.pb.h"

namespace kivo::fs {
namespace {

constexpr uint32_t kPlainMessage = 0x40;  // in the header's flags
constexpr uint32_t kChallenge = SecureServerProgramId << 16 | ChallengeResponseProc;

bool ReadHeader(std::span<const uint8_t> bytes, HeaderReader* reader) {
  const bool parsed = reader->Read(bytes);
  if (parsed && reader->header().version() == 1) return true;
  RPC_TRACE(2, "%s", parsed ? "Rpc header is incorrect" : "hdr parse failed");
  return false;
}

int OpenHeader(KeyBytes key, std::span<const uint8_t> sealed, HeaderReader* reader) {
  uint8_t clear[FramePrefix::kMaxHeader];
  int length = 0;
  if (int err =
          Security::Decrypt(key, sealed.data(), sealed.size(), clear, sizeof clear, &length)) {
    return err;
  }
  return ReadHeader({clear, static_cast<size_t>(length)}, reader) ? 0 : EFAULT;
}

}  // namespace

int RpcConnection::ValidateRpcHeader(Frame* frame) {
  const FramePrefix& prefix = frame->prefix;
  if (!prefix.encrypted) {
    if (ComputeXor(frame->header) != prefix.headerXor) {
      RPC_TRACE(2, "hdr xor failed");
      return EFAULT;
    }
    return ReadHeader(frame->header, &headerReader_) ? 0 : EFAULT;
  }
  int err = prefix.ticketSize ? OpenWithTicket(frame) : OpenWithSessionKey(frame);
  if (err) return err;
  const RpcHeader& header = headerReader_.header();
  frame->isAuthRequest = header.request() && header.program_proc() == kChallenge;
  return 0;
}

int RpcConnection::OpenWithTicket(Frame* frame) {
  auto ticket = std::make_shared<Ticket>();
  const Security* security = Security::GetSecurityInstance();
  const int length = frame->ticket.size();
  int err = security->DecryptTicket(frame->ticket.data(), length, ticket.get(), &ip_);
  if (err) {
    static LogThrottle throttle;
    if (int hits = throttle.Hit()) {
      RPC_LOG(
          "Unable to decrypt server ticket from sock %d using serverkey, ipAddr [%s]:%u, Err = %d "
          "hit %d times",
          socket_.get(), ip_.toString().c_str(), PeerPort(), err, hits);
    }
    if (err == EKEYREVOKED) {
      RPC_LOG("SecureServer: Ticket from %s for %u has been blacklisted",
              SocketAddr(ip_, PeerPort()).toString().c_str(), ticket->usercreds().uid());
    }
    return err == ENOENT ? kErrAuthenticateAgain : kErrInvalidTicket;
  }
  if (!ticket->usercreds().has_uid() || !ticket->has_userkey() ||
      Security::GetTicketKeyType(frame->ticket.data(), length, &frame->keyType) ||
      OpenHeader(ticket->userkey(), frame->header, &headerReader_)) {
    RPC_TRACE(2, "Ticket from %d does not open its frame. Invalid ticket", socket_.get());
    return kErrInvalidTicket;
  }
  frame->key = ticket->userkey();
  frame->openedTicket = std::move(ticket);
  return 0;
}

int RpcConnection::OpenWithSessionKey(Frame* frame) {
  if (!peer_) {
    RPC_TRACE(2, "Packet came with session key. However, the connection (%d) is not known",
              socket_.get());
    return EFAULT;
  }
  const auto keys = peer_->FrameKeys();
  for (const std::string* key : keys) {
    if (!key || key->empty() || OpenHeader(AsKey(*key), frame->header, &headerReader_)) continue;
    frame->knowsSessionKey = key != keys.back();
    if (key == &peer_->nextSessionKey_) {
      RPC_TRACE(2, "Changing session key for %s", peer_->GetPeerSockAddr().c_str());
      peer_->ChangeSessionKey();
      key = &peer_->sessionKey_;
    }
    frame->key = AsKey(*key);
    return 0;
  }
  RPC_TRACE(2,
            "Unable to decrypt packet data using session key. Packet from %s appears to be "
            "tampered",
            peer_->GetPeerSockAddr().c_str());
  return EFAULT;
}

int RpcConnection::ValidateEncryption(const Frame& frame, const RpcHeader& header) const {
  if (frame.prefix.encrypted == frame.secure) return 0;
  const uint32_t program = header.program_proc() >> 16;
  const uint16_t procedure = header.program_proc();
  const uint16_t port = peer_ ? peer_->port() : header.port();
  if (header.request()) {
    RPC_LOG(
        "Received an unencrypted request (%d.%d) on secure binding from [%s]:%u. Closing "
        "connection",
        program, procedure, ip_.toString().c_str(), port);
    return EFAULT;
  }
  // A rejection may come in the clear: the server may have found no key to seal it with. A caller
  // that has yet to show its key has been asked nothing.
  const bool isStranger = peer_->anon_ && connectState_ != RpcPeer::Connected;
  if (program == ReservedProgramId && frame.prefix.messageSize <= BlockPool::kBlockSize &&
      !isStranger) {
    return 0;
  }
  RPC_LOG(
      "Received an unencrypted response for %d.%d on secure binding from [%s]:%u. Closing "
      "connection",
      program, procedure, ip_.toString().c_str(), port);
  return EFAULT;
}

int RpcConnection::ValidateRequest(Frame* frame, const RpcHeader& header) {
  const uint32_t program = header.program_proc() >> 16;
  const uint16_t procedure = header.program_proc();
  if (peer_->flags() && header.myid() && peer_->peerId() && peer_->keepsId_ &&
      header.myid() != peer_->peerId()) {
    RPC_LOG(
        "peerid %lx in binding %lx, conn %x, ip [%s]:%u doesn't match peerid %lx in rpc hdr from "
        "[%s]:%u",
        peer_->peerId(), peer_->number_, myConnId_, ip_.toString().c_str(), peer_->port(),
        header.myid(), ip_.toString().c_str(), PeerPort());
    module_.RemoveIP(peer_, ip_);
    return ECONNRESET;
  }

  std::span<uint8_t>& message = frame->message;
  if (!frame->prefix.encrypted || header.flags() & kPlainMessage) {
    if (ComputeXor(message) != frame->prefix.messageXor) {
      RPC_TRACE(2, "proto xor failed, msgLen %zu expected %u found %u ", message.size(),
                frame->prefix.messageXor, ComputeXor(message));
      return EFAULT;
    }
  } else if (!message.empty()) {
    int length = Security::GetDecryptedSize(message.size());
    uint8_t* const clear = message.data() + 16;  // where it may be opened in place
    if (length < 0 ||
        Security::Decrypt(frame->key, message.data(), message.size(), clear, length, &length)) {
      RPC_TRACE(2, "Unable to decrypt message for prog %d, proc %d callid %u seqNo %lu", program,
                procedure, header.callid(), header.sequence());
      return EFAULT;
    }
    message = {clear, static_cast<size_t>(length)};
  }
  if (!frame->prefix.encrypted) return 0;

  const bool isFirst = !knowPeerId_;
  if (header.request()) {
    if (frame->openedTicket && !frame->isAuthRequest) {
      // The ticket alone proves nothing about this connection: it must name the session as well.
      if (!peer_->IsSessionKey(header.sessionkey().key())) {
        RPC_TRACE(2, "Peer %s sent an invalid session key. Closing connection",
                  peer_->GetPeerSockAddr().c_str());
        return EFAULT;
      }
      frame->knowsSessionKey = true;
    }
    if (IsReplayAttack(header)) return EFAULT;
    if (frame->openedTicket && peer_->anon_ && peer_->BelongsTo(frame->Holder())) {
      peerTicket_ = frame->openedTicket;
      peerKeyType_ = frame->keyType;
    }
  }
  // Where this side has connected, the answer to its handshake decides. Nothing guards replies
  // against repetition. A client may authenticate once more where it has shown the key.
  const bool isNews = connectState_ == RpcPeer::Authenticating || peerTicket_;
  if (!peer_->anon_ || !header.request() || !frame->knowsSessionKey || !isNews) return 0;
  if (int err = peer_->KeyShown(this, isFirst)) return err;
  return closed() ? ECONNRESET : 0;  // with the client's other connections
}

bool RpcConnection::IsReplayAttack(const RpcHeader& header) {
  if (!header.has_connid()) {
    RPC_TRACE(2, "Connection id missing in Rpc header from %d", socket_.get());
    return true;
  }
  if (!knowPeerId_) {
    if (!peer_->TakeConnId(header.connid())) {
      RPC_TRACE(2,
                "Connection from [%s]:%u has a connection id that matches the connection id of "
                "another known connection. This indicates a replay attack",
                ip_.toString().c_str(), peer_->port());
      return true;
    }
    knowPeerId_ = true;
    peerConnId_ = header.connid();
  }
  if (peerConnId_ != header.connid()) {
    RPC_TRACE(2, "Connection id is incorrect in Rpc header, expected %u, got %u", peerConnId_,
              header.connid());
    return true;
  }
  if (header.sequence() <= lastSeenSequence_) {
    RPC_TRACE(2, "Sequence number of request went back in time, last seen %lu, got %lu",
              lastSeenSequence_, header.sequence());
    return true;
  }
  lastSeenSequence_ = header.sequence();
  return false;
}

}  // namespace kivo::fs
