// The trace control program: lets a tool read and steer the process's tracers.
#pragma once

#include "fs/rpc/proto_service.h"

namespace kivo::fs {

class GTraceRequest;
class GTraceResponse;

// Exported with RpcThr::ExportProgram by processes that want to be traced from outside. Runs on any
// thread and keeps nothing between calls.
class GTraceProgram final : public ProtoService {
 public:
  GTraceProgram();

 private:
  int Control(const GTraceRequest& request, GTraceResponse* reply, RpcBinding* r,
              RpcCallContext* ctx);

  static const Procedure kProcedures[];
};

}  // namespace kivo::fs
