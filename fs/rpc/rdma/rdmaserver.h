// The RDMA side of an RPC module, and the entries of the table by which the engine reaches it.
//
// Each instance has one RDMA thread. It serves the queue CpuQ_Rdma and the event and completion
// channels of all its servers, and owns their connections: nothing of those is locked.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <tuple>
#include <vector>

#include "fs/queues/intrusive_list.h"
#include "fs/rpc/local_addresses.h"
#include "fs/rpc/rdma/rdma_buffer_pool.h"
#include "fs/rpc/rdma/rdma_device.h"
#include "fs/rpc/rdma_helper.h"

namespace kivo::fs {

class QueuePair;
class RdmaConn;
class RdmaConnectInfo;
class RdmaDumpServerInfoResponse;
class RdmaListEndPointResponse;
class RpcServer;
struct RdmaStats;

// A module has at most one of each port type. One that has started is never destroyed.
class RdmaServer final : private RdmaChannel {
 public:
  using PeerKey = std::tuple<uint32_t, uint32_t, uint64_t>;  // address, RDMA port, host id

  RdmaServer(int iidIn, int serverIdIn, uint64_t hostIdIn, const rpc_rdma_attrs& attrs);
  ~RdmaServer();

  // Sets up the devices that carry these addresses, listens if it has a port, and has the RDMA
  // thread serve it. False, after a log line, when it cannot run.
  bool Start(std::span<const uint32_t> ips);

  // ---- From any thread

  // Peers may read and write the range of a client and only read that of a server. That of an ONC
  // server they cannot reach at all.
  void RegisterMemory(const iovec& range, bool isSecond);
  // Runs the step on the RDMA thread, soon.
  void Post(std::function<void()> step) const;

  bool isOnc() const { return rdmaAttrs.port_type == PT_ONC; }
  RpcServer& rpcServer() const;
  RdmaStats& stats() const;  // of the instance
  // An id that reports on its channel; null after a log line.
  Verbs<rdma_cm_id> CreateId() const;

  static constexpr int qid = GlobalDispatch::CpuQ_Rdma;
  static constexpr uint64_t rdmaEpoch = 1;
  const int iid;
  const int serverId;
  const uint64_t hostId;
  const rpc_rdma_attrs rdmaAttrs;
  const bool isServer;  // it listens
  uint16_t rdmaPort;    // without one of its own, the port of its first device
  RdmaMemoryRegion mr;
  RdmaMemoryRegion oncMr;  // the second range
  std::span<const std::unique_ptr<RdmaDevice>> devices() const { return dev_; }

  // ---- The rest: on the RDMA thread only

  // The device with this address, else the last one on its interface; null when there is none.
  RdmaDevice* DeviceFor(uint32_t localIp) const;
  // Whether KIVO_SUBNETS lets requests in on this address of the host.
  bool AcceptsOn(uint32_t localIp) const;

  // Gives up an id without a queue pair, which may be null: its events reach nobody any more.
  void RdmaDestroyId(rdma_cm_id* id) const;
  // Refuses a connect request, and gives up its id. Returns what rdma_reject does.
  int Reject(rdma_cm_id* id) const;

  // Has the completion queue polled for a while; then it waits for an event again.
  void SchedulePollDataEventCb(QueuePair* qp);

  void CountConnect();

  void DumpServerInfo(bool verbose, RdmaDumpServerInfoResponse* reply) const;
  void ListEndPoint(RdmaListEndPointResponse* reply) const;

  // RdmaConn::Init enters a connection, DeInit takes it out.
  std::map<PeerKey, RdmaConn*> rdmaConnHashTable;  // those that peers open
  List<RdmaConn, struct OfRdmaServer> rdmaListConnHashTable;

  RdmaBufferPools rdmaBufferPools;  // of an ONC server

  uint64_t rdmaSessionId = 0;  // the last one given
  uint64_t totalSubmits = 0;
  uint64_t inBytes = 0;
  uint64_t outBytes = 0;
  uint64_t numConnects = 0;
  uint64_t numDisconnects = 0;
  uint64_t numAddrResolved = 0;
  uint64_t numRouteResolved = 0;
  uint64_t numConnectRequest = 0;
  uint64_t numConnectEstablished = 0;

 private:
  bool OpenDevices(std::span<const uint32_t> ips);
  bool Listen();
  int TakeEvent() override;
  void PollDataEventCb();

  Verbs<rdma_event_channel> ech_;
  std::vector<std::unique_ptr<RdmaDevice>> dev_;
  Verbs<rdma_cm_id> listenId_;
  std::vector<Subnet> subnets_;

  List<QueuePair, struct PolledByServer> polled_;
  bool canSchedulePollDataEventCb_ = true;
  GlobalDispatchWA rdmaEventThrWA_;
};

// What g_RdmaHelper points to; rdma_helper.h tells how they are called.
class RdmaServerHelper {
 public:
  using Connection = RpcBinding::Connection;
  using Vectors = std::span<const iovec>;

  static void InitRdmaServer(int iid, int serverId, uint64_t hostId, std::span<const uint32_t> ips,
                             const rpc_rdma_attrs& attrs);
  // The regular server, else the ONC one; or that of one type. Null when there is none.
  static RdmaServer* GetRdmaServer(int iid, int serverId);
  static RdmaServer* GetRdmaServerOfType(int iid, int serverId, PortType type);
  // The first range of an instance, usually the client's own pages, is for all servers; the second
  // is for ONC calls alone, and further ones don't count.
  static void RegisterMemory(int iid, void* start, size_t length);
  static void GetRdmaMemory(int iid, void** start, size_t* length);

  static void DumpServerInfo(RpcAdminWA* wa, CallbackFunc done, void* arg, RpcWorkArea* rpcWA);
  static void ListEndPoint(RpcAdminWA* wa, CallbackFunc done, void* arg, RpcWorkArea* rpcWA);

  static void AddRdmaConnection(const Connection& connection);
  static void RemoveRdmaConnection(const Connection& connection);
  static void RdmaConnect(const Connection& connection);
  static void RdmaDisconnect(const Connection& connection);
  static void AwaitRdmaDisconnect(RpcBinding* binding, CallbackFunc done, void* arg);
  static void SetRdmaAccessInfo(RpcBinding* binding, const RdmaAccessInfo& info);
  static void GetRdmaAccessInfo(RpcBinding* binding, RdmaAccessInfo* info);

  // From any thread. Move up to 81 pieces between the registered memory and the peer's, over a
  // connection that the peer has opened; the local lengths count. `done` runs on the caller's
  // queue, or on the module's for a caller without one, with 0 or
  //   EPERM   the peer has no RDMA port, or the module no server (at once)
  //   EINVAL  the lists have different numbers of pieces that are not empty, or too many (at once)
  //   ESTALE  there is no connection, or the peer has not told its key for it
  //   EFAULT  a local piece is not registered
  //   EAGAIN  the transfer failed or was cut; or the error with which it could not be posted
  static void RdmaRead(const Connection& connection, Vectors local, Vectors remote,
                       CallbackFunc done, void* arg);
  static void RdmaWrite(RpcBinding* binding, Vectors local, Vectors remote, CallbackFunc done,
                        void* arg);
  static int IsRdmaReady(RpcBinding* binding);
  static int RdmaEndPointInfo(RpcBinding* binding, RdmaEPInfo* info);
  // Cuts both lists into pairs of equal length, at most local.size() + remote.size() - 1.
  static int PrepareRdmaIovecs(Vectors local, Vectors remote, iovec* localOut, iovec* remoteOut,
                               int* count);

  // On the RDMA thread. They accept or reject the request, and own its id.
  static void RdmaHandleConnectRequest(RdmaServer* server, const rdma_cm_event& request);
};

}  // namespace kivo::fs
