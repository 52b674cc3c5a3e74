// The RPC engine's side of a binding.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <source_location>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/net/ipaddr.h"
#include "fs/common/security/data_encryption.h"
#include "fs/queues/intrusive_list.h"
#include "fs/rpc/call_table.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_workarea.h"

namespace kivo::fs {

class AuthenticationReq;
class AuthenticationResp;
class QueryBindingsResponse;
class RpcConnection;
class RpcHeader;
class Ticket;
class TicketAndKey;
struct TicketRefresh;
enum ServerKeyType : int;

inline KeyBytes AsKey(const std::string& key) {
  return {reinterpret_cast<const uint8_t*>(key.data()), key.size()};
}

inline bool Contains(std::span<const IpAddr> ips, const IpAddr& ip) {
  return std::ranges::any_of(ips, [&](const IpAddr& other) { return other.Equals(ip); });
}

// How a call ends that was sent on a connection which this side closes for that reason. Callers
// take some errors for a sign that the server has not carried out the call.
int ErrorOfSentCall(int err);

// Every RpcBinding is one of these.
//
// A call waits on the queue until a connection takes it. While there is none the binding connects,
// to all its addresses at once; the first connection that stands serves the calls, the others join
// it. On a secure binding it authenticates before any call leaves. When the last connection is
// gone, every call left fails, and the next one connects again.
//
// The connections that a client of a secure cluster has opened are trusted one by one. Each is
// Connected, and so gets calls and has its own served, once a request on it has shown the session's
// key; until then it does nothing but the handshake.
class RpcPeer final : public RpcBinding,
                      public ListNode<struct OfModule>,
                      public ListNode<struct RpcToSend> {
 public:
  // Of a binding and of its connections. The numbers are those of the admin program's listing.
  enum ConnectState : uint8_t {
    Disconnect = 0,
    Connecting = 1,
    Connected = 2,
    Unusable = 4,   // a client that went away: it never connects again
    BlackList = 5,  // an address that the admin program has taken out of use
    Authenticating = 6,
    Program = 8,  // this process itself
  };

  explicit RpcPeer(RpcBindingInstance* module);
  ~RpcPeer();

  RpcBindingInstance& module() const { return module_; }

  // ---- Set before anyone sees the binding

  using RpcBinding::flags_;
  using RpcBinding::peerId_;
  using RpcBinding::peerLocal_;
  using RpcBinding::port_;
  using RpcBinding::rdmaPort_;
  using RpcBinding::secure_;
  uint64_t number_ = 0;         // tells it from the module's other bindings
  uint32_t statIdx_ = 0;        // its entry in the module's IPStats
  IpAddr natIp_;                // where a peer behind address translation came from
  uint16_t listenPort_ = 0;     // the port of this process that the peer is told as a rule
  uint16_t extListenPort_ = 0;  // the one it is told when it is outside
  bool isONC_ = false;
  std::optional<uint32_t> rdmaKey_;  // of an ONC client that came by RDMA

  std::vector<IpAddr> Addresses() const;  // a copy; takes the lock

  // ---- Guarded by wkBindingMtx of the module

  std::vector<IpAddr> addresses_;  // where the peer is found, and connected to
  std::string clusterName_;
  ServerKeyType keyType_{};
  std::atomic<bool> anon_ = false;  // a client: known only from its own connections
  // A process at its address with another id is not this peer: whoever asked for the binding has
  // named the id, or a server was given it. Those that processes make change as they start anew.
  std::atomic<bool> keepsId_ = false;
  mutable uint32_t lowestIp_ = 0;
  // Only the module's thread changes it, and reads it without the lock.
  std::string sessionKey_;

  // ---- On the module's thread only

  // The way of a call: NewCall, a connection's SendBatch, and then its reply or TimeoutCall.
  void NewCall(RpcWorkArea* wa);
  void NewCallCB(RpcWorkArea* wa);  // of a dispatcher queue
  void TimeoutCall(RpcWorkArea* wa);
  // Ends it with ECANCELED, if no connection has to close for that. Else it goes on.
  void StopCall(RpcWorkArea* wa);
  // The call ends without its reply. If it has lent memory, the peer may use that still.
  void KeepLoan(const RpcWorkArea& wa);
  // The peer has answered that call, or another one (0).
  void EndLoans(uint32_t answered);
  // What came on connections that have closed, to there, is under way for no longer than that.
  void LimitLoans(std::chrono::minutes longest, const IpAddr* to = nullptr);
  // Lets the connections take what waits.
  void Transmit();

  void NewReply(RpcWorkArea* wa);
  // The connection of the reply's call has closed: it goes over another, or ends with the error.
  void ReplyOnAnyConnection(RpcWorkArea* wa, int err);
  void QueueReply(RpcWorkArea* wa);  // what NewReply does once the message is ready
  void OncReply(RpcWorkArea* wa);
  void GetDataStart(RpcWorkArea* wa);
  void ReleaseResourcesInternal(RpcWorkArea* wa);
  void CloseIncomingConnectionCB(RpcWorkArea* wa);

  // Calls an entry of the RDMA table, if it is there and the peer has an RDMA port: for each
  // address, or for one.
  void TellRdma(void (*hook)(const Connection&));
  void TellRdma(void (*hook)(const Connection&), const IpAddr& ip);

  // Takes over a connection that the peer opened.
  void Adopt(std::unique_ptr<RpcConnection> conn);
  void ConnectionStands(RpcConnection* conn);
  void ConnectionClosed(RpcConnection* conn, int err);
  void CloseAllConnections(int err);
  void CloseBindingInRpc(RpcWorkArea* wa);
  // Of a client that has gone: what nobody asks for any more.
  void FreeBuffers();

  // Keys (rpc_auth.cc). What a frame is sealed with, and the ticket that goes in front of it.
  struct FrameKey {
    KeyBytes key;
    std::string_view ticket;
  };
  // Adds serialized fields to the header: the session's key, or its next one.
  [[nodiscard]] int ChooseKey(const RpcWorkArea& wa, bool firstRequest, FrameKey* with,
                              std::string* header);
  // The keys that may open a frame without a ticket, the likely one first. The last is that of the
  // ticket this side has shown: it seals the answer to the handshake.
  std::array<const std::string*, 3> FrameKeys() const;
  bool IsSessionKey(const std::string& key) const;
  void SetSessionKey(std::string key);
  void ChangeSessionKey();
  void TakeNextSessionKey(const RpcHeader& header);
  // A client has shown the session's key on a connection: with its first frame, or after the
  // handshake. An error closes that connection.
  [[nodiscard]] int KeyShown(RpcConnection* conn, bool isFirst);
  // Whether a new connection, whose first frame brought the holder's ticket, may join those of this
  // client.
  bool MayJoin(int64_t holder, uint32_t connId) const;
  bool HasRoom() const { return connections_.size() < MaxIps; }
  // False for a connection that the session has had: these are recorded bytes.
  [[nodiscard]] bool TakeConnId(uint32_t connId);
  // The user of a ticket that a key of that type has opened, with the right to act for others.
  static int64_t HolderOf(const Ticket& ticket, ServerKeyType type);
  // A client's tickets all have one holder, that of the first: whoever has one learns the session's
  // key, and so gets what the others may.
  bool BelongsTo(int64_t holder);
  // The ticket, opened with a key of that type, is the peer's: what it does is done for its user.
  // Another holder than before is refused.
  [[nodiscard]] int TakeTicket(std::shared_ptr<const Ticket> ticket, ServerKeyType type);
  [[nodiscard]] int AnswerChallenge(const AuthenticationReq& request, AuthenticationResp* reply);
  // Takes the cluster's present ticket into use and shows it to the peer.
  void RefreshTicket(TicketRefresh* refresh);

  using Clock = std::chrono::steady_clock;
  static inline std::atomic<int> sessionKeySeconds_ = 3300;  // then the key changes
  // How long a handshake waits alone. Then another connection tries one, too.
  static inline std::atomic<uint32_t> handshakeSeconds_ = 15;

  ConnectState connectState_ = Disconnect;
  uint32_t epoch_ = 0;  // a new one each time the binding connects
  // Which of RpcServer's further ports a secure server is told in its place, 0 for none. Chosen
  // when this side connects.
  std::optional<size_t> furtherPort_;
  std::vector<IpAddr> blackListed_;  // addresses that are not connected to any more
  uint32_t nextCallId_ = 0;
  List<RpcWorkArea, InRpcQueue> queue_;  // calls that no connection has taken, oldest first
  CallTable calls_;                      // calls that wait for their reply
  struct Loan {
    uint32_t callId;
    const RpcConnection* conn;  // null once it has closed
    IpAddr ip;                  // where it led
    // When the call ended. An hour later it counts as lost once the peer has answered another.
    RpcLoan::Clock::time_point since;
    bool wasStopped;  // by its caller: the peer need not be late
    std::shared_ptr<RpcLoan> loan;
  };
  std::vector<Loan> loans_;  // of calls that ended without their reply
  std::vector<std::unique_ptr<RpcConnection>> connections_;
  size_t nextXmitPeer_ = 0;    // the connection that took the last calls
  int contexts_ = 0;           // calls of the peer that are being served
  bool doNotTimeout_ = false;  // all calls wait for their replies without end
  bool served_ = false;        // programs have seen the binding

  // What all its headers tell about this process, serialized.
  const std::string& whoIAm();

  // Notes the source line for the admin program, which shows the last ten.
  void SetRpcDebugState(std::source_location where = std::source_location::current());

  // For the admin program (rpc_query.cc): an entry for each connection and each other address.
  void Describe(bool verbose, QueryBindingsResponse* reply);
  bool ConnectedTo(const IpAddr& ip) const;

  std::shared_ptr<const TicketAndKey> ticketAndKeyToUse_;  // presented to the peer from now on
  std::shared_ptr<const TicketAndKey> ticketShown_;        // the last one that was
  std::shared_ptr<const Ticket> ticketObtained_;           // presented by the peer
  ServerKeyType obtainedKeyType_{};
  bool allowImpersonation_ = false;
  bool impersonationScoped_ = false;
  bool isTenantUser_ = false;
  static constexpr int64_t kNobody = -1;
  std::atomic<int64_t> holder_ = kNobody;  // of a client's tickets
  std::vector<uint32_t> peerConnIds_;      // of all connections that the session has had
  std::string nextSessionKey_;
  std::string prevSessionKey_;
  bool sessionKeyServer_ = true;  // this side makes the next session key
  Clock::time_point keyRenewal_;  // when the session key is due for a change
  uint32_t keyNum_ = 0;

  Clock::time_point lastRequest_;
  // Of a peer that has kept the call waiting for so long, and has sent nothing at all meanwhile,
  // the log is told: once until it sends something.
  static constexpr uint64_t kSilentTicks = 100;
  void TellIfSilent(const RpcWorkArea& wa);
  uint64_t heardAt_ = 0;  // both in the module's ticks
  uint64_t silenceToldAt_ = 0;

  uint16_t errors_ = 0;  // connections that failed
  uint64_t inBytes_ = 0;
  uint64_t outBytes_ = 0;

 private:
  struct AuthenticationWA;

  void ConnectToPeer(RpcWorkArea* wa);
  [[nodiscard]] int Connect();
  void SetConnected();
  void CloseConnectionOf(const RpcCallContext& call);
  void OffloadSerialize(RpcWorkArea* wa, size_t size);
  // Has the transport send the reply to an ONC call, or read its data.
  void TransferByRdma(RpcWorkArea* wa);
  static void OncSendRdmaDone(void* wa, int err);
  void LogTimeout(const RpcWorkArea& wa) const;
  // What has to close when the call is given up: a connection, or all for the peer's RDMA.
  RpcConnection* HeldBy(const RpcWorkArea& wa) const;
  bool AbandonsMemory(const RpcWorkArea& wa);
  void GiveUp(RpcWorkArea* wa, int err);
  void MarkAuthenticated();
  void ForgetKeys();
  void Close(int err);

  // Makes the present ticket of the cluster ticketAndKeyToUse_. False, and that stays, without one.
  bool FetchTicket();
  [[nodiscard]] int TicketError() const;  // why that cannot be shown, or 0
  [[nodiscard]] int ChooseReplyKey(const RpcCallContext& call, FrameKey* with) const;
  [[nodiscard]] int OfferNextSessionKey(std::string* header);
  void StartAuthentication(RpcConnection* conn);
  void AwaitHandshake(RpcWorkArea* wa);
  bool GoesOnWithHandshake(RpcWorkArea* wa);
  void AuthenticateNext();
  void ConnectionAuthenticated(const AuthenticationWA& auth, int err);

  std::string whoIAm_;
  uint32_t whoIAmFlags_ = ~0u;                 // the flags that it was made for
  std::array<uint16_t, 10> lineDbgInfo_ = {};  // the oldest first
};

}  // namespace kivo::fs
