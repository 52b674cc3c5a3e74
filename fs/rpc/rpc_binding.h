// Peers of this process.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "fs/common/callback.h"
#include "fs/common/net/ipaddr.h"
#include "fs/rpc/rpc_call.h"

namespace kivo::fs {

class Key;
class RpcBindingInstance;
class RpcBindingRequest;
class RpcCallContext;
class RpcWorkArea;
struct BlacklistedAe;     // security.h
struct RdmaEndPointBase;  // rdma_helper.h

// One peer: a server that this process calls, or a client that called it, with up to 16 addresses
// and a connection to each. Connections open with the first call, and again after they failed.
//
// A binding belongs to one RPC module and is never freed, so a pointer to one can be kept and
// compared. That of a client who has gone is another peer's after 15 minutes, or earlier once the
// module holds 64 MiB of such bindings. Everything here may be called from any thread.
class RpcBinding {
 public:
  static constexpr int MaxIps = 16;
  static constexpr int MaxTimeout = 300;  // seconds

  // One address of a peer, as the RDMA transport is told it.
  struct Connection {
    RpcBinding* binding;
    IpAddr ip;
  };

  // Set them before the first call. The time-out of a call; the one of a call that finds no
  // connection yet, when above 0; and how long a binding may rest, in units of 100 ms, before its
  // next call opens new connections, 0 for ever.
  static inline std::atomic<int> timeoutSeconds_ = 300;
  static inline std::atomic<int> connectTimeoutMillis_ = 0;
  static inline std::atomic<uint32_t> inactiveThreshold100Millis_ = 0;

  // The binding for the server that the request describes. The same server always gives the same
  // binding; nothing connects yet. Null for a request without an address, or for a module that
  // does not run.
  static RpcBinding* GetBindingTo(const RpcBindingRequest& request);
  static RpcBinding* GetBindingTo(std::span<const IpAddr> ips, uint16_t port,
                                  const std::string& clusterName, uint32_t flags);

  // Starts a call on a dispatcher queue: done(arg, result) later runs on the calling thread's
  // queue. `wa` stays untouched until then. Results and options are those of rpc_call.h, whose
  // RpcThr::SendRequest serves all other threads. A call to a client that has gone ends with
  // EPROTO.
  void SendRequest(uint16_t programId, uint16_t procedureId,
                   const google::protobuf::MessageLite* request,
                   google::protobuf::MessageLite* response, CallbackFunc done, void* arg,
                   RpcWorkArea* wa, const RpcCallOptions& options = {});

  // ---- Who is there

  // "10.0.0.1:5660" or "[fd00::1]:5660", for log lines. Costs a lock.
  std::string GetPeerSockAddr() const;
  // The first address, with the port. False, and nothing is set, when there is none.
  bool GetPeer(IpAddr* ip, uint16_t* port) const;
  // The lowest IPv4 address at the first time of asking, or 0: with the port it names the node.
  uint32_t LowestPeerIp() const;

  uint16_t port() const { return port_; }
  uint64_t peerId() const { return peerId_; }  // the server's id, 0 when it has none
  uint32_t flags() const { return flags_.load(std::memory_order_relaxed); }
  int iid() const;
  int moduleIdx() const;
  bool secure() const { return secure_; }
  // Whether the peer runs on this host, reached at an address of the host itself.
  bool IsPeerOnSameHost() const { return peerLocal_ && !(flags() & 2); }

  // Whether it is late with the answer to a call that has lent it memory (RpcLoan), and that was
  // given up. It should be lent no more meanwhile: a frozen one keeps all that it gets. If it still
  // answers other calls after an hour, this one keeps its memory but counts no longer, unless there
  // are many.
  bool IsLateWithLoan() const { return isLateWithLoan_.load(std::memory_order_relaxed); }

  // Whether the flags of a binding contradict each other.
  static constexpr bool RedFlags(uint32_t flags) {
    return (flags & 0x0c) == 0x0c || (flags & 0x06) == 0x06 || (flags & 0x18) == 0x18;
  }

  // The key that this process shares with the peer; empty until they have authenticated.
  Key GetSessionKey() const;

  // A number that the binding's user may keep here. The container location cache does.
  uint16_t cookie() const { return cookie_.load(std::memory_order_relaxed); }
  void set_cookie(uint16_t cookie) { cookie_.store(cookie, std::memory_order_relaxed); }

  // ---- Serving the peer's calls. Each call ends with one reply or rejection, after which its
  // context is gone.

  // Reads the bulk data that follows a request, GetGetdataLen bytes, into the buffers; then
  // dataRecd(arg, err) runs on the calling thread's queue.
  void GetData(RpcCallContext* context, std::span<const iovec> buffers, CallbackFunc dataRecd,
               void* arg, RpcWorkArea* wa);
  // The same for a call that may have come by RDMA, and has then left its data with the peer. For
  // an ONC call the transport itself knows where that is.
  void GetData(RpcCallContext* context, std::span<const iovec> buffers,
               std::span<const iovec> remote, CallbackFunc dataRecd, void* arg, RpcWorkArea* wa);
  static uint32_t GetGetdataLen(const RpcCallContext* context);

  // replySent(arg, err) runs on the calling thread's queue. Message, data and `wa` stay untouched
  // until then.
  void SendReply(RpcCallContext* context, const google::protobuf::MessageLite* reply,
                 CallbackFunc replySent, void* arg, RpcWorkArea* wa,
                 std::span<const iovec> data = {}, bool encryptProtobuf = true);
  // The same with a reply that is serialized already. It is never encrypted.
  void SendSerializedReply(RpcCallContext* context, std::span<const uint8_t> reply,
                           CallbackFunc replySent, void* arg, RpcWorkArea* wa,
                           std::span<const iovec> data = {});

  // The caller's call ends with ENOSYS for status 2, kErrInvalidTicket for 3,
  // kErrAuthenticateAgain for 4.
  void RejectCall(RpcCallContext* context, uint16_t status = 2, bool encryptMsg = true);

  // Answers an ONC call with exactly these bytes; over TCP they begin with the record mark. Ends
  // with -ENOTCONN when the client has gone, -E2BIG from 2 GiB on. The replies and the rejection
  // above mean nothing to an ONC client: they close its connection, and end with ECONNABORTED.
  void SendONCReply(RpcCallContext* context, std::span<const iovec> reply, CallbackFunc replySent,
                    void* arg, RpcWorkArea* wa);
  void SendKafkaReply(RpcCallContext* context, std::span<const iovec> reply, CallbackFunc replySent,
                      void* arg, RpcWorkArea* wa) {
    SendONCReply(context, reply, replySent, arg, wa);
  }

  // End the call without an answer; data that nobody has read is skipped. A caller in this process
  // gets ECONNABORTED. `done` gets ESTALE when the binding has connected anew since the call came.
  void ReleaseResources(RpcCallContext* context, CallbackFunc done, void* arg, RpcWorkArea* wa);
  void KafkaRejectCall(RpcCallContext* context);

  // Closes the connection on which the call came. The call itself has yet to be ended.
  void CloseIncomingConnection(RpcCallContext* context, CallbackFunc done, void* arg,
                               RpcWorkArea* wa);

  // Connections pause by themselves while too many of their calls wait: the first does nothing. The
  // second undoes RpcServer::StopReadNotify.
  void StopIncomingRpcs(RpcCallContext*) {}
  void UnplugReads(const Connection& conn);

  // ---- RDMA (rdma_helper.h)

  // The first port that is told stays. The transport learns of the peer's addresses then.
  void SetRdmaPort(uint16_t rdmaPort);
  uint16_t rdmaPort() const { return rdmaPort_.load(std::memory_order_relaxed); }
  // Has the transport close all its connections to the peer, and open them again. down(arg, 0) runs
  // on a thread of the library once nothing can travel over the old ones any more.
  void RefreshRdmaConnections(CallbackFunc down = nullptr, void* arg = nullptr);
  // For the admin program: the peer has written so much into this process's memory, or read it.
  void CountRdmaBytes(uint64_t in, uint64_t out);

  // Null until the transport has given it one: once, on the module's thread.
  RdmaEndPointBase* rdmaEndPoint() const { return rdmaEndPoint_.load(std::memory_order_acquire); }
  void SetRdmaEndPoint(std::shared_ptr<RdmaEndPointBase> endPoint);

  // A new binding for an ONC client that has connected by RDMA; null when the module does not run.
  // Waits for the module's thread. The client's calls are handed in under `sockfd`, which is only a
  // number, until the binding is closed or the number is given here again.
  static Connection CreateAnonRdmaOnc(uint32_t sockfd, const IpAddr& ip, uint16_t listenPort,
                                      uint16_t peerPort, int moduleIdx, int iid);
  static Connection CreateAnonRdmaOnc(uint32_t sockfd, uint32_t ipv4, uint16_t listenPort,
                                      uint16_t peerPort, int moduleIdx, int iid);

  // ---- Tickets of this process

  // Lets every binding of the module use the present ticket of its cluster, and shows it to the
  // peers that are connected. done(arg, err) runs on the RPC thread once all of them have answered,
  // with the error of one that did not take it.
  static void RefreshTicketOnAllBinding(int module, CallbackFunc done, void* arg);

  // ---- Closing. Calls under way end with ECONNRESET; the next call connects again.

  void CloseBinding(CallbackFunc done, void* arg, RpcWorkArea* wa);

  // Puts users on the blacklist of every module, also of those that start later, after emptying it
  // when `reinit` is set, and closes the connections that they opened. Returns at once.
  static void BlacklistUsersAndCloseConnections(std::span<const BlacklistedAe> users, bool reinit);
  static void RemoveFromBlacklist(std::span<const uint32_t> uids);

 private:
  friend class RpcThr;

  void StartCall(uint16_t programId, uint16_t procedureId,
                 const google::protobuf::MessageLite* request,
                 google::protobuf::MessageLite* response, CallbackFunc done, void* arg,
                 uint32_t doneQueue, RpcWorkArea* wa, const RpcCallOptions& options);
  void Answer(RpcCallContext* context, uint16_t programId, uint16_t procedureId,
              CallbackFunc replySent, void* arg, RpcWorkArea* wa);

 protected:
  // The engine makes bindings, as RpcPeer.
  explicit RpcBinding(RpcBindingInstance* module) : module_(*module) {}
  ~RpcBinding() = default;
  RpcBinding(const RpcBinding&) = delete;
  RpcBinding& operator=(const RpcBinding&) = delete;

  // Who it is: set before anyone sees the binding.
  RpcBindingInstance& module_;
  uint64_t peerId_ = 0;
  uint16_t port_ = 0;
  bool secure_ = false;
  bool peerLocal_ = false;

  std::atomic<uint32_t> flags_ = 0;
  std::atomic<bool> isLateWithLoan_ = false;
  std::atomic<uint16_t> cookie_ = 0;
  std::atomic<uint16_t> rdmaPort_ = 0;
  std::atomic<RdmaEndPointBase*> rdmaEndPoint_ = nullptr;
  std::shared_ptr<RdmaEndPointBase> keptEndPoint_;
};

}  // namespace kivo::fs
