// A call that a peer made to this process.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "fs/common/ipaddr.h"
#include "fs/rpc/dispatch.h"

namespace kivo::fs {

class CredentialsMsg;
class RpcProgram;
class Ticket;
enum ServerKeyType : int;

// What a program gets with each call, and names it by when it answers (RpcBinding::SendReply or
// RejectCall), which ends the context. Until then any one thread at a time may read it.
class RpcCallContext {
 public:
  RpcProgram* program() const { return program_; }
  uint16_t getProcedureId() const { return procedureId_; }
  std::span<const uint8_t> message() const { return message_; }  // the request, in the clear
  uint64_t arrTime() const { return arrTime_; }                  // milliseconds since the epoch

  // ---- Who calls. On a secure binding the ticket that authenticated the peer answers these.

  // Null when the caller is not known: always so on a plain binding.
  const CredentialsMsg* GetCredentials() const;
  const std::shared_ptr<const Ticket>& GetTicket() const { return ticket_; }
  ServerKeyType GetKeyType() const { return keyType_; }
  bool IsSecure() const { return isSecure_; }
  bool AllowImpersonation() const { return allowImpersonation_; }    // may act for other users
  bool ImpersonationScoped() const { return impersonationScoped_; }  // for those of its ticket only
  bool IsTenantUser() const { return isTenantUser_; }

  const IpAddr& ClientIp() const { return peerIp_; }
  uint16_t ClientPort() const { return peerPort_; }
  const IpAddr& natIp() const { return natIp_; }

 private:
  RpcProgram* program_ = nullptr;
  std::span<const uint8_t> message_;
  std::shared_ptr<const Ticket> ticket_;
  uint64_t arrTime_ = 0;
  IpAddr peerIp_;
  IpAddr natIp_;
  uint16_t peerPort_ = 0;
  uint16_t procedureId_ = 0;
  ServerKeyType keyType_{};
  bool isSecure_ = false;
  bool allowImpersonation_ = false;
  bool impersonationScoped_ = false;
  bool isTenantUser_ = false;
};

}  // namespace kivo::fs
