// What one RPC module knows of its peers and calls.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "fs/common/net/ipaddr.h"
#include "fs/common/unique_fd.h"
#include "fs/queues/dispatch.h"
#include "fs/queues/intrusive_list.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/rpc_workarea.h"
#include "fs/rpc/socket_buffer.h"

namespace kivo::fs {

class QueryBindingsResponse;
class QueryContextsResponse;
class RpcBindingRequest;
class RpcHeader;
class RpcServer;
struct NewlyAccepted;

// One for each RPC module, made when the module starts and kept for ever.
//
// Connections, calls and keys belong to the module's thread, so nothing of them is locked. Other
// threads post to it; only the lookup of bindings runs on theirs. The engine calls its users back
// in one place, where no other step of it is under way: a callback may do what it likes.
class RpcBindingInstance {
 public:
  explicit RpcBindingInstance(RpcServer* server);
  ~RpcBindingInstance();

  // Of the calling thread's instance; null while the module does not run.
  static RpcBindingInstance* Get(int module) { return Get(MyCpuQueue().instance, module); }
  static RpcBindingInstance* Get(int instance, int module);

  RpcServer& server() const { return server_; }
  int queue() const { return queue_; }
  bool IsMyThread() const;

  // ---- From any thread

  // Runs the step on the module's thread, or on that of every module, soon.
  void Post(std::function<void()> step);
  static void PostToAll(std::function<void(RpcBindingInstance*)> step);

  RpcPeer* GetBindingTo(const RpcBindingRequest& request);

  // See RpcServer::HandleDataArrivedOnRdmaOnc.
  int DataArrivedOnRdmaOnc(uint32_t key, std::span<const uint8_t> received,
                           std::span<uint8_t> replyBuf, uint32_t rdmaHeaderSize, void* rdmaWA);

  // The calls of peers that have not been answered.
  int activeCount() const { return activeCount_.load(std::memory_order_relaxed); }

  // Guards the tables of peers, and what RpcPeer says it guards.
  mutable std::mutex wkBindingMtx;

  // ---- The rest: on the module's thread only

  // Ends the call with ETIMEDOUT when its time is over.
  void RememberWA(RpcWorkArea* wa, uint64_t timeoutMillis);
  // Ends the call soon after its `stop` is set.
  void WatchStop(RpcWorkArea* wa);
  void ForgetWA(RpcWorkArea* wa);
  // In tenths of a second; stands still while no call can time out.
  uint64_t ticks() const { return rpcStartEra_; }

  // Has a compression thread parse the reply to the call, which ends then.
  void OffloadDeserialize(RpcWorkArea* wa, std::span<const uint8_t> message);

  // The call is over. Takes it from the list that it is on and tells its owner soon. No call table
  // has it any more.
  void Complete(RpcWorkArea* wa, int err);

  // The binding has something to send. It leaves soon, with what else comes up until then.
  void Transmit(RpcPeer* peer);
  // RpcPeer::NewCall for a caller whose thread runs in the place of the module's: the call leaves
  // now. False, and nothing has happened, while the binding has others under way, since the
  // module's thread sends those together. No user is called back: all but sending is left to it.
  static bool CallAtOnce(void* wa);

  // Hands a new call to its program. Until it is answered, the call is the program's.
  void DispatchNewCall(std::unique_ptr<RpcCallContext> call, RpcPeer* peer);
  RpcCallContext* Keep(std::unique_ptr<RpcCallContext> call, RpcPeer* peer);
  void FreeContext(RpcCallContext* call);
  // The call gets no answer. Tells those who would hold on to something for ever.
  void Drop(const RpcCallContext& call);

  // Serves a call of this process itself.
  void LocalRequest(RpcWorkArea* wa);
  void LocalReply(RpcWorkArea* reply);

  // Connections that peers opened. The first frame finds the binding: false when there is none.
  void Accept(UniqueFd socket, uint16_t srcPort, bool isONC);
  bool Attach(RpcConnection* conn, const RpcHeader& header, int64_t holder);
  void AttachAnon(RpcConnection* conn);
  // Takes a closed connection from its binding.
  void Bury(RpcConnection* conn);
  void SetReadNotify(int socket, bool enabled);

  // ONC clients that come by RDMA, each known by a number of the transport's.
  RpcPeer* CreateAnonRdmaOnc(uint32_t key, const IpAddr& ip, uint16_t listenPort,
                             uint16_t peerPort);
  void CloseRdmaOnc(RpcPeer* peer);
  void CloseRdmaOnc(uint32_t key);

  // For the admin program. A host without an address means all of them.
  void QueryBindings(const IpAddr& host, bool verbose, bool clearErrors,
                     QueryBindingsResponse* reply);
  void QueryContexts(int start, int count, QueryContextsResponse* reply);
  // Closes the connections to the host, and keeps its bindings from opening new ones. False when
  // no binding knows it.
  bool RemoveConnections(const IpAddr& host);

  // Takes over the users that were blacklisted before the module started.
  void LoadBlacklist();

  // A server knows a peer by its addresses and the port that it tells, and answers and calls on any
  // of its connections. But in a secure cluster this process may be several peers to it: a server
  // that it calls, and a client under each name of its cluster. So each client tells its own port.
  void ChoosePort(RpcPeer* server, bool mayServeIt);

  // The peer is not, or no longer, at this address.
  void RemoveIP(RpcPeer* peer, const IpAddr& ip);
  // A client that comes back may have lost its connections without a word. Once there are as many
  // from the new one's address as this host has addresses, they are closed, and the result is true.
  bool CloseDuplicates(RpcPeer* peer, const RpcConnection& conn);
  // A client whose last connection has closed.
  void SetUnusable(RpcPeer* peer);

  // Of clients, those that are there.
  template <class Step>
  void ForEachPeer(Step step);

  uint32_t NextEpoch() { return ++lastEpoch_; }
  void CountNewCall() { newCalls_++; }
  BlockPool* blocks() { return &blocks_; }

  // What every header tells the peer about this process, serialized.
  std::string WhoIAm(const RpcPeer& peer) const;

 private:
  static constexpr uint64_t kTickMillis = 100;
  static constexpr size_t kWheelSlots = RpcBinding::MaxTimeout * 1000 / kTickMillis;

  struct Wanted;
  struct UnusablePeer {
    RpcPeer::Clock::time_point since;
    RpcPeer* peer;
  };

  void RunFinished();
  void StartCallTimer();
  void KeepCallTimer();
  void RunCallTimer();
  void LookForSilence();
  void RunToSend();

  static uint64_t PlaceOf(const IpAddr& ip, uint16_t port) { return ip.hash() + port; }
  RpcPeer* Lookup(const IpAddr& ip, const Wanted& wanted, bool withoutId);
  RpcPeer* FindOrCreate(const Wanted& wanted);
  RpcPeer* Create(const Wanted& wanted);
  void Widen(RpcPeer* peer, const Wanted& wanted);
  RpcPeer* NewPeer(const Wanted& wanted);
  RpcPeer* NewAnon(const IpAddr& ip, uint16_t listenPort, uint16_t peerPort, bool isONC);
  void VerifyBinding(const RpcPeer& peer, const Wanted& wanted) const;
  void Forget(RpcPeer* peer, const IpAddr& ip);
  void Attach(RpcConnection* conn, RpcPeer* peer);
  RpcPeer* FindExistingOrCreateAnon(const RpcConnection& conn, const RpcHeader& header,
                                    int64_t holder);
  void RecycleUnusables();
  void CloseStrangers();

  RpcServer& server_;
  const int queue_;

  // By address and port, the newest last. Guarded by wkBindingMtx.
  std::unordered_map<uint64_t, std::vector<RpcPeer*>> wellKnown_;
  uint64_t peersMade_ = 0;
  List<RpcPeer, OfModule> peers_;  // without the clients that have gone. Guarded too
  RpcPeer* local_ = nullptr;       // this process itself

  List<RpcWorkArea, InRpcQueue> finished_;
  GlobalDispatchWA finishedWA_;
  List<RpcPeer, RpcToSend> toSend_;
  GlobalDispatchWA toSendWA_;
  uint64_t newCalls_ = 0;  // that the statistics do not have yet

  // The call timer. It rests while no call can time out or be stopped.
  uint64_t rpcStartEra_ = 0;  // the next tick
  int timed_ = 0;             // calls in running_
  bool callTimerRuns_ = false;
  std::array<List<RpcWorkArea, OnRpcTimer>, kWheelSlots> running_;  // by the tick that ends them
  List<RpcWorkArea, RpcStoppable> stoppable_;
  GlobalDispatchWA callTimerWA_;

  std::vector<std::unique_ptr<RpcConnection>> unbound_;  // accepted; the first frame is not here
  std::unordered_map<uint32_t, RpcPeer*> rdmaOnc_;
  // Connections accepted less than a call's time-out ago, the oldest first.
  List<RpcConnection, NewlyAccepted> accepted_;
  bool watchesAccepted_ = false;
  GlobalDispatchWA acceptedWA_;
  List<RpcCallContext, ActiveRpc> activeContexts_;
  std::atomic<int> activeCount_ = 0;  // how many; only this thread writes it
  uint64_t callsMade_ = 0;
  std::deque<UnusablePeer> unusable_;  // the longest dead first
  // Bindings of clients long gone, for new peers. Hosts may have kept a pointer: none is freed.
  // Guarded too.
  std::deque<RpcPeer*> spare_;

  uint32_t lastEpoch_;
  BlockPool blocks_;
};

template <class Step>
void RpcBindingInstance::ForEachPeer(Step step) {
  std::vector<RpcPeer*> peers;  // none is ever freed, but a step may end one
  {
    std::lock_guard lock(wkBindingMtx);
    for (RpcPeer* peer = peers_.front(); peer; peer = peers_.next(peer)) peers.push_back(peer);
  }
  for (RpcPeer* peer : peers) step(peer);
}

}  // namespace kivo::fs
