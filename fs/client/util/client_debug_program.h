// The client debug program: lets a tool look into a running file client, and make it forget what it
// knows of a container or a server. Served only where KIVO_ENABLE_CLIENT_DEBUG_TOOL is 1.
#pragma once

#include "fs/rpc/proto_service.h"

namespace kivo::fs {

class CidCacheRefreshRequest;
class ClientDebugResponse;
class GetCidInfoRequest;
class GetCidInfoResponse;
class GetDivaInfoRequest;
class GetDivaInfoResponse;
class PrintServerRequest;
class PrintServerResponse;
class ServerInvalidRequest;

// Speaks of the oldest client of the process; ENOENT while there is none.
class ClientDebugProgram final : public ProtoService {
 public:
  // Whether the environment asks for the program.
  static bool IsWanted();
  // Serves it on all RPC modules, once per process.
  static void Export();

 private:
  void NotServed(uint16_t procedureId) override;
  void NotParsed(uint16_t procedureId) override;

  ClientDebugProgram();

  int GetCidInfo(const GetCidInfoRequest& request, GetCidInfoResponse* reply, RpcBinding*,
                 RpcCallContext*);
  int DoCidCacheRefresh(const CidCacheRefreshRequest& request, ClientDebugResponse*, RpcBinding*,
                        RpcCallContext*);
  int DoServerInvalid(const ServerInvalidRequest& request, ClientDebugResponse*, RpcBinding*,
                      RpcCallContext*);
  int GetDivaInfo(const GetDivaInfoRequest& request, GetDivaInfoResponse* reply, RpcBinding*,
                  RpcCallContext*);
  int GetClientWAInfo(const PrintServerRequest&, PrintServerResponse*, RpcBinding*,
                      RpcCallContext*);

  static const Procedure kProcedures[];
};

}  // namespace kivo::fs
