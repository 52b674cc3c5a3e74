// The RDMA side of a binding.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "fs/rpc/rdma.pb.h"
#include "fs/rpc/rdma_helper.h"

namespace kivo::fs {

class RdmaConn;
class RdmaServer;
struct RdmaWA;

// Made by make_shared. It knows nothing of its binding, which may be deleted before it is.
//
// For each address of an RPC peer it has a connection that this side may open, to let the peer at
// its memory, and one that the peer may open, over which this side reads and writes. That of an ONC
// client has the client's one connection.
class RdmaEndPoint final : public RdmaEndPointBase,
                           public std::enable_shared_from_this<RdmaEndPoint> {
 public:
  // The number is that of the binding in the admin program's listings.
  explicit RdmaEndPoint(RdmaServer* server, uint64_t bindingNumberIn = 0);
  ~RdmaEndPoint();

  static RdmaEndPoint* Of(const RpcBinding* binding) {
    return static_cast<RdmaEndPoint*>(binding->rdmaEndPoint());
  }

  RdmaServer& rdmaServer;
  const uint64_t bindingNumber;
  const uint64_t number;
  // Connections that this side has opened, and whose peer has the key.
  std::atomic<int> connected = 0;

  // On the module's thread: what the next header is to tell, if anything.
  void GetRdmaAccessInfo(RdmaAccessInfo* info);

  // ---- On the RDMA thread

  // Carries the operation out, and sees to it that it is completed.
  void HandleRdmaWorkArea(RdmaWA* wa);

  // Has the next headers tell the peer of this side's memory, or that the connection is usable.
  void Announce(const RdmaSegmentInfo& segment);
  void SetRdmaConnectInfo(RdmaConn* conn);
  void CountConnected();
  bool HasAddress(uint32_t ip) const;

  std::vector<std::shared_ptr<RdmaConn>> conns;  // see RdmaConn::Init

 private:
  void AddDestination(uint32_t ip, uint16_t port, uint64_t hostId);
  void RemoveDestination(uint32_t ip);
  void RdmaResolveAddr(uint32_t ip);
  void RdmaDisconnect();
  void SetRdmaAccessInfo(const RdmaAccessInfo& info);
  RdmaConn* RdmaConnForOp(const char* name) const;
  [[nodiscard]] int Transfer(RdmaWA* wa);
  void Announce(const RdmaAccessInfo& news);

  std::mutex rdmaAccessLock_;      // a leaf
  RdmaAccessInfo rdmaAccessInfo_;  // guarded by it: what no header has told yet
  RdmaAccessInfo repeated_;        // the module thread's
};

}  // namespace kivo::fs
