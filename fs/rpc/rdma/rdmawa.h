// An operation on an end point, on its way to the RDMA thread and back.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "fs/common/memory/work_area_pool.h"
#include "fs/rpc/rdma.pb.h"
#include "fs/rpc/rdma/queue_pair.h"

namespace kivo::fs {

class RdmaEndPoint;

enum class RdmaOpType : uint32_t {
  None,  // only waits for those before it
  AddConnection,
  DeleteConnection,
  Connect,
  Disconnect,
  Read,
  Write,
  SetRdmaAccessInfo,
};

// Comes from rdmaWASlab as its last operation left it.
struct RdmaWA {
  static constexpr size_t kMaxVectors = 81;

  // Has doneCb, if there is one, called on the caller's queue, and frees the record.
  void RdmaEPModifyDone(int err);

  WADebugInfo dbgInfo;
  GlobalDispatchWA globalWA;
  RdmaOpType opType;
  std::shared_ptr<RdmaEndPoint> ep;

  CallbackFunc doneCb;
  void* cbarg;
  CpuQueue srcCpuQid;

  // The peer, for what concerns one of its addresses.
  uint32_t ip;
  uint16_t port;
  uint64_t hostId;
  RdmaAccessInfo rdmaAccessInfo;

  // A read or a write, a request for each piece; the RDMA thread adds the keys.
  RdmaTransfer transfer;
  std::array<ibv_send_wr, kMaxVectors> wr;
  std::array<ibv_sge, kMaxVectors> sge;

  RdmaWA* anext;
  RdmaWA* aprev;
};

CWASlab<RdmaWA>& rdmaWASlab();

}  // namespace kivo::fs
