// The RPC admin program: trace level, peers, calls and shutdown of a running process.
#pragma once

#include <memory>

#include "fs/queues/dispatch.h"
#include "fs/rpc/proto_service.h"

namespace kivo::fs {

class QueryBindingsRequest;
class QueryBindingsResponse;
class QueryContextsRequest;
class QueryContextsResponse;
class RemoveBindingRequest;
class RemoveBindingResponse;
class RpcBindingInstance;
class RpcShutdownRequest;
class RpcShutdownResponse;
class RpcTraceRequest;
class RpcTraceResponse;

// Every module serves one, for itself alone, on its own thread.
class RpcAdminServer final : public ProtoService {
 public:
  explicit RpcAdminServer(RpcBindingInstance* module);

 private:
  int TraceLevel(const RpcTraceRequest& request, RpcTraceResponse* reply, RpcBinding* r,
                 RpcCallContext* ctx);
  int QueryBindings(const QueryBindingsRequest& request, QueryBindingsResponse* reply,
                    RpcBinding* r, RpcCallContext* ctx);
  int RemoveBinding(const RemoveBindingRequest& request, RemoveBindingResponse* reply,
                    RpcBinding* r, RpcCallContext* ctx);
  int QueryContexts(const QueryContextsRequest& request, QueryContextsResponse* reply,
                    RpcBinding* r, RpcCallContext* ctx);
  int Shutdown(const RpcShutdownRequest& request, RpcShutdownResponse* reply, RpcBinding* r,
               RpcCallContext* ctx);
  // These two answer once the RDMA transport has filled in the reply.
  static void RdmaDumpServerInfoServe(ProtoService* self, RpcBinding* r, RpcCallContext* ctx);
  static void RdmaListEndPointServe(ProtoService* self, RpcBinding* r, RpcCallContext* ctx);

  void NotServed(uint16_t procedureId) override;
  void NotParsed(uint16_t procedureId) override;
  void ReplySent(uint16_t procedureId, int status) override;

  static const Procedure kProcedures[];

  RpcBindingInstance& module_;

  // A long listing of bindings, from which follow-up requests get their pages for two seconds.
  std::unique_ptr<QueryBindingsResponse> listing_;
  GlobalDispatchWA listingExpires_;
};

}  // namespace kivo::fs
