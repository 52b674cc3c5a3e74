// The authentication program: peers show it their tickets.
#pragma once

#include "fs/rpc/rpc_program.h"

namespace kivo::fs {

class RpcPeer;

// Every module serves one, for its own connections, on its own thread. With ChallengeResponseProc a
// peer makes a new connection usable (rpc_auth.cc has the other side), with RefreshTicketProc it
// replaces a ticket before it expires.
class SecureServer final : public RpcProgram {
 public:
  SecureServer();
  void RequestArrived(RpcBinding* r, RpcCallContext* ctx) override;

 private:
  void RespondToChallenge(RpcPeer* peer, RpcCallContext* ctx);
  void RefreshTicket(RpcPeer* peer, RpcCallContext* ctx);
};

}  // namespace kivo::fs
