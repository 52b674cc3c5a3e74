/*
 * Answers administrative requests for one RPC module: its trace level, listings of bindings and
 * contexts, removal of connections, shutdown of the process and two RDMA reports. Most procedures
 * fill their reply and return a status, while the RDMA reports put request and reply in a heap
 * work area that lives until the reply is sent. A long listing of bindings is kept between
 * requests so that a client can fetch it page by page. Shutdown merely approves; the process ends
 * in ReplySent, after the reply.
 */
#include "fs/rpc/rpc_admin.h"

#include <unistd.h>

#include "fs/proto/common.pb.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_admin_wa.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/rpcadminserver.pb.h"

namespace kivo::fs {
namespace {

constexpr int MAX_CONNECTIONS_IN_PROTOBUF = 1000;
constexpr uint64_t kListingMillis = 2000;

// Adds one page of the listing to the reply, and where the next begins.
void AddPage(const QueryBindingsResponse& listing, int start, QueryBindingsResponse* reply) {
  // The sum is made in 64 bits because start comes from the request and may be close to the
  // largest int. A listing of 2500 gives pages from 0, 1000 and 2000; the last holds 500 and
  // clears hasmore. A start past the end gives an empty page.
  int end =
      std::min<int64_t>(listing.connections_size(), int64_t{start} + MAX_CONNECTIONS_IN_PROTOBUF);
  for (int i = start; i < end; i++) *reply->add_connections() = listing.connections(i);
  reply->set_hasmore(end < listing.connections_size());
  if (reply->hasmore()) reply->set_start(end);
}

// The host that a request names; empty when it names none.
template <class Request>
IpAddr HostOf(const Request& request) {
  // The numeric host field wins when a request carries both forms.
  IpAddr host;
  if (request.has_host()) {
    host.CopyFrom(static_cast<uint32_t>(request.host()));
  } else if (request.has_hostipaddr()) {
    host.CopyFrom(request.hostipaddr());
  }
  return host;
}

// Accepts root and the user as whom this process effectively runs.
bool IsOwner(uint32_t uid) { return uid == 0 || uid == geteuid(); }

// An address that is taken out of use stays so for the life of the process.
bool MayCloseConnections(const RpcServer& server, const RpcCallContext& ctx) {
  // The first test that applies decides. Without security, the client must have one of this
  // server's own addresses; with it, the address counts for nothing and the credentials must carry
  // the uid of an owner.
  if (ctx.IsLocal()) return true;
  if (!ctx.IsSecure()) return server.addresses_.IsLocalIP(ctx.ClientIp());
  const CredentialsMsg* creds = ctx.GetCredentials();
  return creds && creds->has_uid() && IsOwner(creds->uid());
}

// Has an entry of the RDMA table fill that reply of the work area, and sends it. False when the
// request does not parse.
template <auto kRequest, auto kReply>
bool AskRdma(decltype(RdmaHelper::DumpServerInfoFunc) collect, RpcBinding* r, RpcCallContext* ctx) {
  // Serves as the callback of the RDMA entry and is also called directly when that entry cannot be
  // used. The work area has to outlive SendReply, since the reply and rpcWA lie in it, so it is
  // deleted in the callback of the send.
  auto answer = [](void* arg, int status) {
    auto* wa = static_cast<RpcAdminWA*>(arg);
    (wa->*kReply).set_status(status);
    auto sent = [](void* wa, int) { delete static_cast<RpcAdminWA*>(wa); };
    wa->r->SendReply(wa->ctx, &(wa->*kReply), sent, wa, &wa->rpcWA);
  };
  auto* wa = new RpcAdminWA{.r = r, .ctx = ctx};
  // The result is kept in a local because the work area may already be gone when collect or answer
  // returns.
  const bool parsed = (wa->*kRequest).ParseFromArray(ctx->message().data(), ctx->message().size());
  if (parsed && collect) {
    collect(wa, answer, wa, &wa->rpcWA);
  } else {
    // A request that does not parse still gets a reply, and EINVAL takes precedence over a missing
    // entry.
    answer(wa, parsed ? EOPNOTSUPP : EINVAL);
  }
  return parsed;
}

}  // namespace

// The RDMA procedures bypass Serve because their reply may be sent after the function has
// returned.
const ProtoService::Procedure RpcAdminServer::kProcedures[] = {
    {TraceLevelProc, Serve<&RpcAdminServer::TraceLevel>},
    {QueryBindingProc, Serve<&RpcAdminServer::QueryBindings>},
    {RemoveIpFromBindingProc, Serve<&RpcAdminServer::RemoveBinding>},
    {QueryContextProc, Serve<&RpcAdminServer::QueryContexts>},
    {RpcShutdownProc, Serve<&RpcAdminServer::Shutdown>},
    {RdmaDumpServerInfoProc, RdmaDumpServerInfoServe},
    {RdmaListEndPointProc, RdmaListEndPointServe},
};

RpcAdminServer::RpcAdminServer(RpcBindingInstance* module)
    : ProtoService(RpcAdminServerProgramId, kProcedures), module_(*module) {}

int RpcAdminServer::TraceLevel(const RpcTraceRequest& request, RpcTraceResponse* reply, RpcBinding*,
                               RpcCallContext*) {
  int module = module_.server().moduleIdx_;
  // A negative level changes nothing and just reads the current one.
  if (request.level() >= 0) rpctrace::SetLevel(module, static_cast<uint16_t>(request.level()));
  reply->set_level(rpctrace::Level(module));
  return 0;
}

int RpcAdminServer::QueryBindings(const QueryBindingsRequest& request, QueryBindingsResponse* reply,
                                  RpcBinding*, RpcCallContext*) {
  if (request.start() != 0) {
    // Later pages come from the stored listing, so they agree with the first even if connections
    // have changed since. Once it has expired, the client gets EINVAL and has to begin again at 0.
    if (!listing_ || request.start() < 0) return EINVAL;
    AddPage(*listing_, request.start(), reply);
    return 0;
  }
  if (listing_) return EAGAIN;  // somebody else pages through it
  listing_ = std::make_unique<QueryBindingsResponse>();
  module_.QueryBindings(HostOf(request), request.verbose(), request.clearerrors(), listing_.get());
  AddPage(*listing_, 0, reply);
  if (listing_->connections_size() < MAX_CONNECTIONS_IN_PROTOBUF) {
    listing_.reset();
  } else {
    auto expire = [](void* self, int) { static_cast<RpcAdminServer*>(self)->listing_.reset(); };
    // The time runs from the first page and later pages do not extend it: all have to be fetched
    // within 2 seconds. Until then another request from 0 gets EAGAIN.
    GlobalDispatch::AddTimed(kListingMillis, expire, this, 0, &listingExpires_);
  }
  return 0;
}

int RpcAdminServer::RemoveBinding(const RemoveBindingRequest& request, RemoveBindingResponse*,
                                  RpcBinding*, RpcCallContext* ctx) {
  IpAddr host = HostOf(request);
  if (!MayCloseConnections(module_.server(), *ctx)) {
    RPC_LOG("rpcadmin: %s may not remove connections", ctx->ClientIp().toString().c_str());
    return EPERM;
  }
  RPC_LOG("rpcadmin: remove connection to %s", host.toString().c_str());
  return module_.RemoveConnections(host) ? 0 : ENOENT;
}

int RpcAdminServer::QueryContexts(const QueryContextsRequest& request, QueryContextsResponse* reply,
                                  RpcBinding*, RpcCallContext*) {
  if (request.start() < 0) return EINVAL;
  // A count of 0 stands for 1000, and a negative one such as -5 becomes 0.
  int count = request.count() == 0 ? 1000 : std::max(request.count(), 0);
  module_.QueryContexts(request.start(), count, reply);
  return 0;
}

int RpcAdminServer::Shutdown(const RpcShutdownRequest& request, RpcShutdownResponse*, RpcBinding* r,
                             RpcCallContext* ctx) {
  // Each refusal is logged with its reason, while the client gets just the error code.
  auto refuse = [](int err, const std::string& why) {
    RPC_LOG("rpcadmin failing shutdown: %s", why.c_str());
    return err;
  };
  if (!ctx->IsSecure()) return refuse(EINVAL, "not a secure cluster");
  const CredentialsMsg* creds = ctx->GetCredentials();
  if (!creds) return refuse(EINVAL, "credentials are missing");
  if (!request.has_servicename()) return refuse(EINVAL, "service name is missing");
  if (request.servicename() != RpcServer::GetProcessName()) {
    return refuse(EINVAL, "service name mismatch " + request.servicename() + " " +
                              RpcServer::GetProcessName());
  }
  if (!creds->has_uid()) return refuse(EINVAL, "uid is missing in creds");
  if (!IsOwner(creds->uid())) {
    return refuse(EPERM, "uid " + std::to_string(creds->uid()) + " is not allowed");
  }
  // Where the peer says it is found proves nothing.
  if (!r->IsPeerOnSameHost() || !module_.server().addresses_.IsLocalIP(ctx->ClientIp())) {
    return refuse(EINVAL, "non local request " + SocketAddr(ctx->ClientIp(), r->port()).toString());
  }
  return 0;
}

void RpcAdminServer::NotServed(uint16_t procedureId) {
  RPC_LOG("rpcadmin: Got a request for proc %d", procedureId);
}

void RpcAdminServer::NotParsed(uint16_t procedureId) {
  if (procedureId == RpcShutdownProc) RPC_LOG("rpcadmin: Unable to parse Shutdownproc request");
}

void RpcAdminServer::ReplySent(uint16_t procedureId, int status) {
  // A refused shutdown has a status other than 0 and leaves the process running.
  if (procedureId != RpcShutdownProc || status != 0) return;
  RPC_LOG("STOPPING the %s process on ShutdownProc", RpcServer::GetProcessName());
  // Ends the process at once: no destructors or exit handlers run, and buffered stdio output is
  // not flushed.
  _exit(0);
}

void RpcAdminServer::RdmaDumpServerInfoServe(ProtoService*, RpcBinding* r, RpcCallContext* ctx) {
  AskRdma<&RpcAdminWA::rdmaDumpServerInfoReq, &RpcAdminWA::rdmaDumpServerInfoResp>(
      g_RdmaHelper->DumpServerInfoFunc, r, ctx);
}

void RpcAdminServer::RdmaListEndPointServe(ProtoService*, RpcBinding* r, RpcCallContext* ctx) {
  // False means a parse failure alone, for which AskRdma has already started the EINVAL reply; a
  // missing table entry is not logged here.
  if (!AskRdma<&RpcAdminWA::rdmaListEndPointReq, &RpcAdminWA::rdmaListEndPointResp>(
          g_RdmaHelper->ListEndPointFunc, r, ctx)) {
    RPC_TRACE(1, "rpcadmin: Unable to parse rdma list end point proc request");
  }
}

}  // namespace kivo::fs
