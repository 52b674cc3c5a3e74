/*
 * Serves the two procedures by which a peer proves who it is and renews its ticket; other
 * procedures are rejected. A challenge is answered only if the ticket of the call fits the peer,
 * and is rejected otherwise. A refresh always gets a reply, whose status tells of failure. Replies
 * are sent asynchronously, so each lives on the heap with its work area until the callback frees
 * both.
 */
#include "fs/rpc/secure_server.h"

#include <cerrno>

#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/rpc_trace.h"

namespace kivo::fs {
namespace {

template <class Message>
bool Parse(const RpcCallContext& ctx, Message* message) {
  return message->ParseFromArray(ctx.message().data(), ctx.message().size());
}

// Replaces the ticket of the peer by the one that the call brings.
int TakeNewTicket(RpcPeer* peer, const RpcCallContext& ctx) {
  RefreshTicketReq request;
  if (!Parse(ctx, &request)) {
    RPC_TRACE(1, "SecureServer: Unable to parse refreshTicket request");
    return EINVAL;
  }
  const std::string& sealed = request.encryptedticket();
  if (sealed.empty()) {
    RPC_TRACE(1, "SecureServer: missing ticket in refreshTicket request");
    return EINVAL;
  }
  auto ticket = std::make_shared<Ticket>();
  ServerKeyType type;
  if (Security::GetTicketKeyType(sealed.data(), sealed.size(), &type) ||
      Security::GetSecurityInstance()->DecryptTicket(sealed.data(), sealed.size(), ticket.get(),
                                                     &ctx.ClientIp())) {
    RPC_TRACE(1, "SecureServer: unable to decrypt ticket");
    return EINVAL;
  }
  // A call that came without a ticket of its own cannot bring in a new one. TakeTicket is the only
  // source of EACCES here, which the caller relies on to tell a changed peer from a bad request.
  return ctx.GetTicket() ? peer->TakeTicket(std::move(ticket), type) : EINVAL;
}

}  // namespace

SecureServer::SecureServer() : RpcProgram(SecureServerProgramId) {}

void SecureServer::RequestArrived(RpcBinding* r, RpcCallContext* ctx) {
  auto* peer = static_cast<RpcPeer*>(r);
  switch (ctx->getProcedureId()) {
    case ChallengeResponseProc:
      return RespondToChallenge(peer, ctx);
    case RefreshTicketProc:
      return RefreshTicket(peer, ctx);
    default:
      peer->RejectCall(ctx);
  }
}

void SecureServer::RespondToChallenge(RpcPeer* peer, RpcCallContext* ctx) {
  // Reply and work area belong to the engine until the callback runs, so they cannot be locals of
  // this function.
  struct Answer {
    AuthenticationResp reply = {};
    RpcWorkArea wa = {};
  };
  AuthenticationReq request;
  auto answer = std::make_unique<Answer>();
  // Each failed condition falls through to the one rejection at the end, where the unique_ptr
  // still frees the answer. The order matters: the ticket is tested before it is dereferenced, and
  // AnswerChallenge, which returns 0 on success, comes last.
  if (!Parse(*ctx, &request)) {
    RPC_LOG("SecureServer: Unable to parse authentication request");
  } else if (!request.has_challenge()) {
    RPC_LOG("SecureServer: Missing challenge in authentication request");
  } else if (peer->anon_ && ctx->GetTicket() &&  // a server that this process calls has answered
             peer->BelongsTo(RpcPeer::HolderOf(*ctx->GetTicket(), ctx->GetKeyType())) &&
             !peer->AnswerChallenge(request, &answer->reply)) {
    auto sent = [](void* answer, int) { delete static_cast<Answer*>(answer); };
    // From here the callback owns the answer, and the unique_ptr must not free it as well.
    Answer* a = answer.release();
    return peer->SendReply(ctx, &a->reply, sent, a, &a->wa);
  }
  peer->RejectCall(ctx, 3, false);
}

void SecureServer::RefreshTicket(RpcPeer* peer, RpcCallContext* ctx) {
  struct Answer {
    // Set only for EACCES: the peer to disconnect once the reply is done with.
    RpcPeer* impostor;
    RefreshTicketResp reply = {};
    RpcWorkArea wa = {};
  };
  const int err = TakeNewTicket(peer, *ctx);
  // Tickets can be seen on the wire. A peer that has become another user, or has other rights, has
  // to connect anew, and to show that it holds the key as well.
  auto* answer = new Answer{.impostor = err == EACCES ? peer : nullptr};
  if (err) {
    // The peer reads EINVAL for every failure, EACCES included. That case differs only in the
    // closing that follows.
    answer->reply.set_status(EINVAL);
  } else {
    RPC_LOG("Secureserver: Updated ticket for %s", peer->GetPeerSockAddr().c_str());
  }
  auto sent = [](void* arg, int) {
    std::unique_ptr<Answer> answer(static_cast<Answer*>(arg));
    // Closing waits for the callback, since closing before the send would take away the connection
    // that carries the reply.
    if (answer->impostor) answer->impostor->CloseAllConnections(EACCES);
  };
  peer->SendReply(ctx, &answer->reply, sent, answer, &answer->wa);
}

}  // namespace kivo::fs
