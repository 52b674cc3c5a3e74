// A call that a peer made to this process.
#pragma once

#include <cstdint>
#include <memory>
#include <source_location>
#include <span>
#include <string_view>
#include <vector>

#include "fs/common/net/ipaddr.h"
#include "fs/queues/dispatch.h"
#include "fs/queues/intrusive_list.h"

namespace kivo::fs {

class CredentialsMsg;
class RpcConnection;
class RpcPeer;
class RpcProgram;
class RpcWorkArea;
class Ticket;
struct OffloadedReply;
enum ServerKeyType : int;

// What a program gets with each call, and names it by when it answers (RpcBinding::SendReply or
// RejectCall), which ends the context. Until then any one thread at a time may read it.
class RpcCallContext : public ListNode<struct OfRpcConnection>, public ListNode<struct ActiveRpc> {
 public:
  RpcProgram* program() const { return program_; }
  uint16_t getProcedureId() const { return procedureId_; }
  std::string_view message() const { return message_; }  // the request, in the clear
  uint64_t arrTime() const { return arrTime_; }          // milliseconds since the epoch
  uint64_t sequenceNo() const { return sequenceNo_; }
  uint32_t bindingEpoch() const { return bindingEpoch_; }
  bool IsLocal() const { return localWA_; }  // the caller is this process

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

  int sock() const { return sock_; }  // that it came on, which may have closed since; else -1

  // The caller has left the bulk data in its memory, for RpcBinding::GetData to read by RDMA.
  bool hasRdmaPayload() const { return state_ == WaitingForRdmaDataRead; }

  // ---- Of an ONC call that came by RDMA; else null and 0. The reply is put into the transport's
  // buffer, behind the room for the transport's header.

  uint8_t* getReplyBuf() const { return replyBuf_.data(); }
  uint32_t getReplyBufLen() const { return replyBuf_.size(); }
  uint32_t getRdmaHeaderSize() const { return rdmaHeaderSize_; }
  void* getRdmaWA() const { return rdmaWA_; }

  // Contexts are freed when their calls end, so there is nothing to release but this line.
  static void ShrinkSlab();

 private:
  friend class RpcBinding;
  friend class RpcBindingInstance;
  friend class RpcConnection;
  friend class RpcPeer;

  // The numbers are those of the admin program's listing.
  enum States : uint8_t {
    HaveRequest = 10,         // without bulk data, or with all of it at hand
    WaitingForDataRead = 12,  // bulk data waits on the connection
    ReadingData = 15,
    HaveONCHeader = 20,           // by RDMA
    HaveONCPacket = 21,           // as HaveRequest
    WaitingForRdmaDataRead = 28,  // bulk data waits in the caller's memory
  };

  // Notes, for the admin program, the last place on the module's thread that handled the call.
  void Mark(std::source_location where = std::source_location::current()) { position_ = where; }

  std::source_location position_;
  uint64_t number_ = 0;  // tells it from the module's other calls
  RpcPeer* binding_ = nullptr;
  RpcProgram* program_ = nullptr;
  uint16_t procedureId_ = 0;
  std::vector<uint8_t> bytes_;  // the request, and bulk data that came along with it
  std::string_view message_;
  States state_ = HaveRequest;
  uint32_t dataLen_ = 0;  // bulk data behind the request
  uint64_t arrTime_ = 0;

  std::shared_ptr<const Ticket> ticket_;
  IpAddr peerIp_;
  IpAddr natIp_;
  uint16_t peerPort_ = 0;
  ServerKeyType keyType_{};
  bool isSecure_ = false;
  bool allowImpersonation_ = true;
  bool impersonationScoped_ = false;
  bool isTenantUser_ = false;

  // For the answer, whose header repeats what the caller knows its call by.
  RpcConnection* conn_ = nullptr;   // null once it has closed
  RpcWorkArea* localWA_ = nullptr;  // the call's own record, when the caller is this process
  uint32_t callId_ = 0;
  uint32_t connId_ = 0;
  uint64_t sequenceNo_ = 0;
  uint32_t peerEpoch_ = 0;
  uint32_t bindingEpoch_ = 0;  // of the binding when the call came
  uint32_t capabilities_ = 0;
  bool doNotTimeout_ = false;
  bool isAuthRequest_ = false;
  bool knowsSessionKey_ = false;
  int sock_ = -1;
  uint32_t rdmaHeaderSize_ = 0;
  std::span<uint8_t> replyBuf_;
  void* rdmaWA_ = nullptr;
  std::shared_ptr<OffloadedReply> offloaded_;

  GlobalDispatchWA globalWA_;
};

}  // namespace kivo::fs
