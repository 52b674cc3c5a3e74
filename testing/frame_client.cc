/*
 * Sends protobuf requests over one TCP connection and takes the next frame as the answer to each.
 * Call builds its frame with Request, hands it to the FrameSocket and compares the answer's
 * numbers with the request's before it parses the message. On a secure connection ticket_ and key_
 * go into each request; Authenticate runs on the ticket's key and then puts the session's in its
 * place, so it has to come before other calls.
 */
#include "testing/frame_client.h"

#include <google/protobuf/message_lite.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs::standin {
namespace {

// A failed socket() needs no check of its own: connect on -1 fails as well and ends in the same
// abort.
int Connect(const std::string& ip, uint16_t port) {
  sockaddr_storage address;
  const unsigned size = SocketAddress(ip, port, &address);
  const int fd = socket(address.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (connect(fd, reinterpret_cast<sockaddr*>(&address), size) != 0) {
    perror("connect");
    abort();
  }
  return fd;
}

int RejectionError(int reason) { return reason == 3 ? 20021 : reason == 4 ? 20025 : ENOSYS; }

}  // namespace

FrameClient::FrameClient(uint16_t port, const std::string& ip)
    : socket_(Connect(ip, port), Layout::kPlain) {}

// The lambda reads key_ when a frame arrives, so a key that Authenticate sets counts from the next
// frame on.
FrameClient::FrameClient(uint16_t port, const TicketAndKey& ticket, const std::string& ip)
    : ticket_(ticket.encryptedticket()),
      key_(ticket.userkey().key()),
      socket_(Connect(ip, port), Layout::kSecure, [this](auto) { return key_; }) {}

int FrameClient::Authenticate(uint64_t exchangeId) {
  AuthenticationReq request;
  AuthenticationResp reply;
  request.set_challenge(~0ull);
  request.set_exchangeid(exchangeId);
  if (const int err = Call(SecureServerProgramId, ChallengeResponseProc, request, &reply)) {
    return err;
  }
  // The reply was still opened with the ticket's key. From here on requests go without a ticket
  // and under the session key.
  ticket_.clear();
  key_ = reply.sessionkey().key();
  return reply.challengeresponse() == 0 ? reply.status() : EACCES;
}

Frame FrameClient::Request(int program, int procedure, std::string message) {
  Frame frame;
  frame.header.request = true;
  frame.header.epoch = 5;
  frame.header.program = program;
  frame.header.procedure = procedure;
  frame.header.callId = ++lastCall_;
  frame.header.sequence = lastCall_;
  frame.message = std::move(message);
  frame.key = key_;
  frame.ticket = ticket_;
  return frame;
}

int FrameClient::Call(int program, int procedure, const google::protobuf::MessageLite& request,
                      google::protobuf::MessageLite* reply, const Payload& data,
                      Payload* received) {
  Frame asked = Request(program, procedure, request.SerializePartialAsString());
  asked.data = data;
  if (const int err = socket_.Send(asked)) return err;
  Frame answer;
  if (const int err = socket_.Receive(&answer)) return err;
  const FrameHeader& header = answer.header;
  // Calls count from 1, so a rejection with call id 0 names none of them. It has to be taken
  // before the comparison, which would turn it into EBADMSG.
  if (header.program == 1 && header.callId == 0) return RejectionError(header.procedure);
  if (header.request || header.callId != asked.header.callId ||
      header.sequence != asked.header.sequence || header.epoch != asked.header.epoch) {
    return EBADMSG;
  }
  if (header.program == 1) return RejectionError(header.procedure);
  if (header.program != program || header.procedure != procedure) return EBADMSG;
  if (received) *received = std::move(answer.data);
  return reply->ParseFromString(answer.message) ? 0 : EBADMSG;
}

}  // namespace kivo::fs::standin
