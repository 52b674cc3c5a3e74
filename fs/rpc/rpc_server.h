// The server of an RPC module: its event loop, its ports, the programs it serves.
//
// A process runs up to four modules, each on one thread that does everything the module owns: it
// reads and writes the sockets, runs the module's dispatcher queue and the programs served there.
// RpcThr::Initialize starts them.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "fs/common/cpu_queue.h"
#include "fs/common/export.h"
#include "fs/common/unique_fd.h"
#include "fs/queues/dispatch.h"
#include "fs/rpc/compression_service.h"
#include "fs/rpc/event_loop.h"
#include "fs/rpc/ip_stats.h"
#include "fs/rpc/local_addresses.h"
#include "fs/rpc/rpc_program.h"

namespace kivo::fs {

struct RdmaEndPointBase;
struct rpc_rdma_attrs;

inline constexpr int MAX_RPC_THREADS_PER_INSTANCE = 4;

class RpcServer {
 public:
  static constexpr int MaxPorts = 4;

  RpcServer(int instanceId, int moduleIdx);
  ~RpcServer();

  // Start-up, on the thread that then runs the module: settings and addresses, ports, loop.
  // clusterName is the process's own cluster, null for none. hostId names the process to its
  // peers, 0 lets one be made.
  [[nodiscard]] int RpcServerInit(const char* clusterName, bool populateHostNames, uint64_t hostId);
  // Returns the port, which is the system's choice for port 0, or a negative error. With its first
  // port the module becomes usable, and gets its RDMA server if the transport is loaded: one that
  // only connects out for an `rdmaPort` of 0.
  int ListenOn(uint16_t port, uint16_t rdmaPort = 0);
  // Keeps a port of this host for the module's outgoing connections. Tries again every second.
  void BindToEphemeralPort(int attempts = 20);
  [[noreturn]] void Run();

  // The process's own cluster, also if it becomes known after the start. From any thread.
  void SetCluster(const std::string& name);
  std::string clusterName() const;

  // From any thread. The program exported last under a number gets its calls.
  void ExportProgram(RpcProgram* program, int queue);
  RpcProgram* LookupProgram(uint32_t programId) const;

  // From then on only these subnets and the host itself may connect. Before the module listens.
  void InitWhiteList(std::string_view subnets);

  // See RpcStartOptions. Before the module listens.
  void DisableVmSpliceForced() { doVmSplice_ = false; }
  void SetOffloading(uint32_t minLenForDeserialization, int compressionThreads);
  // Whether any message, and whether one of this size, goes to a compression thread.
  bool Offloads() const { return offloadFrom_ != SIZE_MAX; }
  bool Offloads(size_t size) const { return size >= offloadFrom_; }

  // ---- ONC RPC, for programs with numbers above 65535. From any thread.

  // Opens a port for ONC clients, as ListenOn does, and with `rdmaPort` has the RDMA transport open
  // one too. -EINVAL before the module listens. Waits for the module's thread.
  int ListenONC(uint16_t port, uint16_t rdmaPort = 0);
  // From the next connection on only these subnets may connect: the host itself for null, everybody
  // for an empty text. cb(cbarg, err) runs at once; after EINVAL the list is what it was.
  void AcceptONCRequestsOnlyFrom(const char* subnetStr, CallbackFunc cb, void* cbarg);
  bool AcceptsONCFrom(const IpAddr& ip) const;

  // RpcBinding::CreateAnonRdmaOnc for threads that must not wait, and the end of that binding. Both
  // take effect in order with the calls that the same thread hands in.
  void OpenRdmaOnc(uint32_t sock, uint32_t ipv4, uint16_t listenPort, uint16_t peerPort,
                   std::shared_ptr<RdmaEndPointBase> endPoint);
  void CloseRdmaOnc(uint32_t sock);

  // The RDMA transport hands in a call of the client that it has named `sock`
  // (RpcBinding::CreateAnonRdmaOnc). After 0 record and buffers are the call's, until one of the
  // table's two replies. After -1, for what is no call of a served program, they are still its own.
  static int HandleDataArrivedOnRdmaOnc(int iid, int qid, int sock,
                                        std::span<const uint8_t> received,
                                        std::span<uint8_t> replyBuf, uint32_t rdmaHeaderSize,
                                        void* rdmaWA);

  // ---- Sockets. From any thread, once the module listens.

  // Datagrams on the socket, which stays the caller's, wake the loop and are dropped.
  void ListenOnUdpSocket(int sock);
  // Pauses the reading of a connection (RpcCallContext::sock), and goes on. Replies still leave.
  void StopReadNotify(int sock);
  void ResumeReadNotify(int sock);

  // Ends the event loop's wait.
  void Poke();

  // The first port listened on, 0 before.
  uint16_t listenPort() const { return listenPort_.load(std::memory_order_relaxed); }
  // The port that outgoing connections are to leave from, 0 for any.
  uint16_t clientBindPort() const { return clientBindPort_.load(std::memory_order_relaxed); }
  // Other ports that the module listens on, by their number from 1. Each is opened when it is first
  // asked for, on the module's thread. 0 for number 0, and while the host has none to give.
  uint16_t FurtherPort(size_t number);

  // What peers are told, 0 without RDMA. The transport sets it while the module starts.
  uint16_t rdmaPort_ = 0;

  // The rest is set by RpcServerInit and then only read.
  const int iid_;
  const int moduleIdx_;
  uint64_t hostId_ = 0;
  uint16_t extListenPort_ = 0;  // where peers outside reach this module, 0 when unknown
  bool ignoreNatIp_ = false;    // KIVO_RPC_IGNORE_NATIP: what peers tell of their own NAT address
  bool doVmSplice_ = true;      // see splice_pipe.h; not with KIVO_DISABLE_VMSPLICE=1
  LocalAddresses addresses_;
  EventLoop loop_;
  Compression compression_;
  IPStats ipStats_;

  // The name that the process goes by: of its threads, and for the admin program's shutdown.
  static const char* GetProcessName();
  static void SetProcessName(const char* name);

 private:
  class Listener;
  class UdpSink;
  struct ProgramEntry;

  void StartRdmaServer(const rpc_rdma_attrs& attrs);

  mutable std::mutex clusterNameMtx_;
  std::string clusterName_;  // guarded by the mutex above
  std::vector<Subnet> whiteList_;
  std::vector<std::unique_ptr<Listener>> listeners_;
  std::vector<std::unique_ptr<Listener>> furtherListeners_;
  std::vector<std::unique_ptr<Listener>> oncListeners_;
  std::vector<std::unique_ptr<UdpSink>> udpSinks_;
  mutable std::mutex acceptSubnetsMtx_;
  std::vector<Subnet> acceptSubnets_;  // guarded by the mutex above
  size_t offloadFrom_ = SIZE_MAX;
  std::atomic<uint16_t> listenPort_ = 0;
  UniqueFd clientBindSock_;  // keeps clientBindPort_ ours
  GlobalDispatchWA clientBindWA_;
  std::atomic<uint16_t> clientBindPort_ = 0;
  std::atomic<ProgramEntry*> programs_ = nullptr;  // the latest export first, none ever removed
};

// The server of each instance and module, null while it does not run.
extern std::atomic<RpcServer*> g_Server[kMaxInstances][MAX_RPC_THREADS_PER_INSTANCE];

// The connection layer's part of a module. OpenConnections runs on the module's thread once it
// listens, before g_Server tells of it: tables, call timer, the process's binding to itself.
void OpenConnections(RpcServer* server);

// Whether this process's own cluster is secure: decides how frames of unknown peers are read.
extern std::atomic<bool> partOfSecureCluster;
// Set by a host to whom every cluster is secure, whatever the clusters file says.
KIVO_EXPORT extern std::atomic<bool> isSecurityEnabled;

}  // namespace kivo::fs
