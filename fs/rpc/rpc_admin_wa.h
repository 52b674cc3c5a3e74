// A call of the admin program that the RDMA transport answers.
#pragma once

#include "fs/rpc/rpc_workarea.h"
#include "fs/rpc/rpcadminserver.pb.h"

namespace kivo::fs {

// The admin program's, from the request until the reply has left.
struct RpcAdminWA {
  RpcBinding* r;
  RpcCallContext* ctx;
  RdmaDumpServerInfoRequest rdmaDumpServerInfoReq = {};
  RdmaDumpServerInfoResponse rdmaDumpServerInfoResp = {};
  RdmaListEndPointRequest rdmaListEndPointReq = {};
  RdmaListEndPointResponse rdmaListEndPointResp = {};
  RpcWorkArea rpcWA = {};
};

}  // namespace kivo::fs
