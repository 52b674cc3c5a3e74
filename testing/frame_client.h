// A client that speaks to any RPC server with the independent codec. Used by one thread.
#pragma once

#include "testing/frame_socket.h"

namespace google::protobuf {
class MessageLite;
}

namespace kivo::fs {
class TicketAndKey;
}

namespace kivo::fs::standin {

class FrameClient {
 public:
  // Ends the program when nobody listens.
  explicit FrameClient(uint16_t port, const std::string& ip = "127.0.0.1");

  // Speaks to a secure cluster's server. Authenticate comes first.
  FrameClient(uint16_t port, const TicketAndKey& ticket, const std::string& ip = "127.0.0.1");
  // Of client and server, the one with the higher id makes the next session keys.
  [[nodiscard]] int Authenticate(uint64_t exchangeId = 0);

  // Calls a procedure and waits for its reply. Returns an errno value when the connection fails,
  // EBADMSG when something else than this call's reply arrives, and what the library's callers
  // see when the call is rejected: 38, 20021, 20025.
  [[nodiscard]] int Call(int program, int procedure, const google::protobuf::MessageLite& request,
                         google::protobuf::MessageLite* reply, const Payload& data = {},
                         Payload* received = nullptr);

  // The next request's frame, for tests that send it themselves.
  Frame Request(int program, int procedure, std::string message = {});

  FrameSocket& socket() { return socket_; }

 private:
  std::string ticket_;  // goes with the next request
  std::string key_;     // the ticket's, then the session's
  FrameSocket socket_;
  uint32_t lastCall_ = 0;
};

}  // namespace kivo::fs::standin
