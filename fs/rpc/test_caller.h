// For tests: a client of a secure module that says itself who it is and where it is found.
#pragma once

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <atomic>
#include <string>
#include <thread>

#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "testing/frame_socket.h"

namespace kivo::fs {

// What a client says of itself. The address is one that does not count as the host itself: a module
// knows such clients by their own words.
struct CallerPlace {
  uint32_t ip = 0x7f010001;
  uint16_t port = 1;
  std::string from = "127.1.0.1";  // where it really connects from
};

inline int ConnectFrom(const std::string& ip, uint16_t port) {
  sockaddr_storage from, to;
  const socklen_t size = standin::SocketAddress(ip, 0, &from);
  standin::SocketAddress("127.0.0.1", port, &to);
  const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
  const timeval patience = {.tv_sec = 20, .tv_usec = 0};
  setsockopt(fd, IPPROTO_IP, IP_BIND_ADDRESS_NO_PORT, &on, sizeof on);  // much faster
  setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  EXPECT_EQ(bind(fd, reinterpret_cast<sockaddr*>(&from), size), 0);
  EXPECT_EQ(::connect(fd, reinterpret_cast<sockaddr*>(&to), size), 0);
  return fd;
}

// One connection. Used by one thread, but for Serve.
class Caller {
 public:
  Caller(uint16_t server, const TicketAndKey& ticket, uint32_t connId,
         const CallerPlace& place = {})
      : Caller(ConnectFrom(place.from, server), ticket, connId, place) {}
  // On a connection that stands, which it owns from now on.
  Caller(int fd, const TicketAndKey& ticket, uint32_t connId, const CallerPlace& place)
      : socket_(fd, standin::Layout::kSecure, [this](auto) { return key_; }) {
    standin::FrameHeader& header = next_.header;
    header.request = true;
    header.connId = connId;
    header.port = header.myId = place.port;
    header.ipv4 = {place.ip};
    Show(ticket);
  }
  ~Caller() {
    shutdown(socket_.fd(), SHUT_RDWR);
    if (server_.joinable()) server_.join();
  }

  // With the next handshake.
  void Show(const TicketAndKey& ticket) {
    next_.ticket = ticket.encryptedticket();
    key_ = ticket.userkey().key();
  }
  // The handshake. Without a challenge the module refuses it.
  int Authenticate(bool hasChallenge = true) {
    AuthenticationReq request;
    AuthenticationResp reply;
    if (hasChallenge) request.set_challenge(1);
    if (int err = Call(SecureServerProgramId, ChallengeResponseProc, request, &reply)) return err;
    next_.header.sessionKey.clear();
    next_.ticket.clear();
    key_ = reply.sessionkey().key();
    return 0;
  }

  // Joins the session of another connection: the next call names its key beside the ticket.
  void Join(const std::string& sessionKey) { next_.header.sessionKey = sessionKey; }
  const std::string& key() const { return key_; }

  // The reason of a rejection is returned negated.
  int Call(uint16_t program, uint16_t procedure, const google::protobuf::MessageLite& request,
           google::protobuf::MessageLite* reply) {
    next_.header.program = program;
    next_.header.procedure = procedure;
    next_.header.sequence++;
    next_.header.callId++;
    next_.message = request.SerializeAsString();
    if (int err = Send(next_)) return err;
    if (!next_.header.sessionKey.empty() && program != SecureServerProgramId) {
      key_ = std::exchange(next_.header.sessionKey, {});
      next_.ticket.clear();
    }
    standin::Frame answer;
    do {
      if (int err = socket_.Receive(&answer)) return err;
    } while (Answer(&answer));
    if (answer.header.program == 1) return -answer.header.procedure;
    return reply->ParseFromString(answer.message) ? 0 : EBADMSG;
  }

  int Send(const standin::Frame& frame) {
    standin::Frame sealed = frame;
    sealed.key = key_;
    sent_ += EncodeFrame(sealed, standin::Layout::kSecure);
    return socket_.Send(sealed);
  }
  // Receives a frame that only others can open.
  void Skip() {
    const std::string key = std::exchange(key_, {});
    standin::Frame frame;
    EXPECT_EQ(socket_.Receive(&frame), EACCES);
    key_ = key;
  }
  // All that has left, for those who listen on the wire.
  const std::string& sent() const { return sent_; }
  standin::Frame& next() { return next_; }
  standin::FrameSocket& socket() { return socket_; }

  // What the module calls is answered with the message and the data of the call: while the caller
  // waits for a reply, and from now on by a thread of its own.
  void Serve() {
    server_ = std::jthread([this] {
      for (standin::Frame call; socket_.Receive(&call) == 0;) replies_ += !Answer(&call);
    });
  }

  int served() const { return served_; }
  int replies() const { return replies_; }  // that have come since Serve, to calls made elsewhere

  bool connected() const {
    char byte;
    return recv(socket_.fd(), &byte, 1, MSG_DONTWAIT | MSG_PEEK) == -1 && errno == EAGAIN;
  }

 private:
  bool Answer(standin::Frame* call) {
    if (!call->header.request) return false;
    served_++;
    call->header.request = false;
    call->key = key_;
    (void)socket_.Send(*call);
    return true;
  }

  std::string key_;  // the ticket's, then the session's
  standin::FrameSocket socket_;
  standin::Frame next_;
  std::string sent_;
  std::atomic<int> served_ = 0, replies_ = 0;
  std::jthread server_;
};

}  // namespace kivo::fs
