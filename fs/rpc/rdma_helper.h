// All that the RPC engine and the client know of the RDMA transport: a table of functions. An entry
// is null while the transport does not offer it, so every caller tests it first. The transport
// fills the table before the first RPC module starts.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

#include "fs/common/callback.h"
#include "fs/common/export.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {

class RdmaAccessInfo;
class RdmaServer;
struct RpcAdminWA;

enum PortType { PT_Regular, PT_ONC };

// How an RDMA server is to listen. Depths and credits of 0 leave the choice to it.
struct rpc_rdma_attrs {
  PortType port_type = PT_Regular;
  bool use_srq = false;
  uint16_t rdmaPort = 0;
  uint16_t rpcPort = 0;
  uint32_t sq_depth = 0;
  uint32_t max_send_sge = 0;
  uint32_t rq_depth = 0;
  uint32_t max_recv_sge = 0;
  uint32_t credits = 0;
};

// What has gone by RDMA to and from one peer.
struct RdmaEPInfo {
  int connected = 0;
  uint64_t inBytes = 0;
  uint64_t outBytes = 0;
};

// What the engine sees of a peer's end point. Binding and transport share it, and either may keep
// it longer.
struct RdmaEndPointBase {
  static constexpr uint32_t kRepeats = 16;  // of new access information, after its first header

  bool HasAccessInfo() const { return repeats || sendAccessInfo.load(std::memory_order_relaxed); }

  std::atomic<uint32_t> sendAccessInfo = 0;  // not 0: there is news that no header has carried
  uint32_t repeats = 0;                      // headers that are to repeat it; the module thread's
  std::atomic<uint32_t> disconnects = 0;     // after each, a TCP connection may try RDMA again
  std::atomic<uint32_t> closures = 0;        // those that left the peer no way to this memory
  std::atomic<uint64_t> inBytes = 0;
  std::atomic<uint64_t> outBytes = 0;
};

// The engine calls the entries on the binding's module thread, and holds no lock then. A Connection
// lasts for the call only. A `done` runs once, on any thread; until then the vectors stay as they
// are.
struct RdmaHelper {
  using Connection = RpcBinding::Connection;
  using Vectors = std::span<const iovec>;

  void (*InitRdmaServerFunc)(int iid, int serverId, uint64_t hostId, std::span<const uint32_t> ips,
                             const rpc_rdma_attrs& attrs) = nullptr;
  RdmaServer* (*GetRdmaServerFunc)(int iid, int serverId) = nullptr;
  void (*DumpServerInfoFunc)(RpcAdminWA* wa, CallbackFunc done, void* arg,
                             RpcWorkArea* rpcWA) = nullptr;
  void (*ListEndPointFunc)(RpcAdminWA* wa, CallbackFunc done, void* arg,
                           RpcWorkArea* rpcWA) = nullptr;

  void (*RegisterMemoryFunc)(int iid, void* start, size_t length) = nullptr;
  void (*GetRdmaMemoryFunc)(int iid, void** start, size_t* length) = nullptr;

  void (*AddRdmaConnectionFunc)(const Connection& connection) = nullptr;
  void (*RemoveRdmaConnectionFunc)(const Connection& connection) = nullptr;
  void (*RdmaConnectFunc)(const Connection& connection) = nullptr;
  void (*RdmaDisconnectFunc)(const Connection& connection) = nullptr;
  void (*SetRdmaAccessInfoFunc)(RpcBinding* binding, const RdmaAccessInfo& info) = nullptr;
  void (*GetRdmaAccessInfoFunc)(RpcBinding* binding, RdmaAccessInfo* info) = nullptr;

  void (*RdmaReadFunc)(const Connection& connection, Vectors local, Vectors remote,
                       CallbackFunc done, void* arg) = nullptr;
  void (*RdmaWriteFunc)(RpcBinding* binding, Vectors local, Vectors remote, CallbackFunc done,
                        void* arg) = nullptr;
  int (*IsRdmaReadyFunc)(RpcBinding* binding) = nullptr;
  int (*RdmaEndPointInfoFunc)(RpcBinding* binding, RdmaEPInfo* info) = nullptr;  // 0: filled
  int (*PrepareRdmaIovecsFunc)(Vectors local, Vectors remote, iovec* localOut, iovec* remoteOut,
                               int* count) = nullptr;

  // For an ONC call that the transport has handed in with this record. Each such call ends with one
  // reply, one error reply or OncDropRdmaCallFunc, which gives record and buffers back.
  void (*OncSendRdmaReplyFunc)(void* recvRdmaWA, Vectors reply, CallbackFunc done,
                               void* arg) = nullptr;
  void (*OncSendRdmaReadFunc)(void* recvRdmaWA, Vectors buffers, CallbackFunc done,
                              void* arg) = nullptr;
  void (*OncSendRdmaErrReplyFunc)(void* recvRdmaWA) = nullptr;

  bool isRdmaLibrariesLoaded = false;

  // Calls `done` once the disconnects that were asked for before have taken effect.
  void (*AwaitRdmaDisconnectFunc)(RpcBinding* binding, CallbackFunc done, void* arg) = nullptr;
  // Ends an ONC call without a message: its client may send it again.
  void (*OncDropRdmaCallFunc)(void* recvRdmaWA) = nullptr;
};

extern RdmaHelper RdmaDefaultHelper;
KIVO_EXPORT extern RdmaHelper* const g_RdmaHelper;  // the one above

}  // namespace kivo::fs
