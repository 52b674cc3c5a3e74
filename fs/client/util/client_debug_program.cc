/*
 * Answers a debugging tool's questions about the process's open file client. A request reaches its
 * handler through kProcedures. The four handlers that concern the container cache pass a lambda to
 * Ask, which finds the client and runs the lambda on its cidCache_. The handler's int carries the
 * outcome, while data goes into the reply. Export does not look at the environment itself, so its
 * caller has to ask IsWanted first.
 */
#include "fs/client/util/client_debug_program.h"

#include <cstdlib>

#include "fs/client/fileclient/cc/async/clientwadebug.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/clientdebug.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_call.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"

namespace kivo::fs {
namespace {

// The local shared_ptr keeps the client, and with it the cache, alive until the question is
// answered, even if other holders let go meanwhile.
template <class Question>
int Ask(Question question) {
  const std::shared_ptr<KivClient> client = KivClient::GetClientforDebug();
  return client ? question(*client->cidCache_) : ENOENT;
}

}  // namespace

const ProtoService::Procedure ClientDebugProgram::kProcedures[] = {
    {CidInfoProc, Serve<&ClientDebugProgram::GetCidInfo>},
    {CidCacheRefreshProc, Serve<&ClientDebugProgram::DoCidCacheRefresh>},
    {ServerInvalidProc, Serve<&ClientDebugProgram::DoServerInvalid>},
    {DivaInfoProc, Serve<&ClientDebugProgram::GetDivaInfo>},
    {GetClientAsyncWAsProc, Serve<&ClientDebugProgram::GetClientWAInfo>},
};

ClientDebugProgram::ClientDebugProgram() : ProtoService(ClientDebugProgramId, kProcedures) {}

bool ClientDebugProgram::IsWanted() {
  const char* wanted = getenv("KIVO_ENABLE_CLIENT_DEBUG_TOOL");
  // strtol stops at the first character that is no digit, so "01" and "1x" switch the program on,
  // while "true" reads as 0 and "10" as 10, which leave it off.
  return wanted && strtol(wanted, nullptr, 10) == 1;
}

void ClientDebugProgram::Export() {
  // The initialiser of the static runs for the first caller alone, and concurrent callers wait for
  // it, so no module gets the program twice. The modules must have their servers by then, as a
  // later call adds nothing.
  static const bool exported = [] {
    for (int module = 0; module < MAX_RPC_THREADS_PER_INSTANCE; ++module) {
      if (g_Server[0][module]) RpcThr::ExportProgram(new ClientDebugProgram, module);
    }
    KTRACE(Client, Info, "client debugging is enabled");
    return true;
  }();
  (void)exported;
}

int ClientDebugProgram::GetCidInfo(const GetCidInfoRequest& request, GetCidInfoResponse* reply,
                                   RpcBinding*, RpcCallContext*) {
  return Ask([&](CidCache& cache) { return cache.FillCidInfo(request.cid(), reply); });
}

int ClientDebugProgram::DoCidCacheRefresh(const CidCacheRefreshRequest& request,
                                          ClientDebugResponse*, RpcBinding*, RpcCallContext*) {
  return Ask([&](CidCache& cache) { return cache.ResetCidCacheEntry(request.cid()); });
}

int ClientDebugProgram::DoServerInvalid(const ServerInvalidRequest& request, ClientDebugResponse*,
                                        RpcBinding*, RpcCallContext*) {
  return Ask([&](CidCache& cache) { return cache.InvalidateServerEntry(request.index()); });
}

int ClientDebugProgram::GetDivaInfo(const GetDivaInfoRequest& request, GetDivaInfoResponse* reply,
                                    RpcBinding*, RpcCallContext*) {
  return Ask([&](CidCache& cache) { return cache.FillDivaInfo(request.index(), reply); });
}

// Lists the asynchronous operations under way: there is nothing that could start one.
int ClientDebugProgram::GetClientWAInfo(const PrintServerRequest&, PrintServerResponse* response,
                                        RpcBinding*, RpcCallContext*) {
  // Does not go through Ask, so it returns 0 even with no client open.
  FillClientWAInfo(response);
  return 0;
}

void ClientDebugProgram::NotServed(uint16_t procedureId) {
  RPC_LOG("ClientDebug: Got a request for proc %d", procedureId);
}

void ClientDebugProgram::NotParsed(uint16_t procedureId) {
  // The names of these two procedures lack the verb: CidInfoProc is logged as GetCidInfoProc,
  // whereas GetClientAsyncWAsProc already has it.
  const char* get = procedureId == CidInfoProc || procedureId == DivaInfoProc ? "Get" : "";
  RPC_LOG("ClientDebug: Unable to parse %s%s request", get,
          ClientDebugProg_Name(procedureId).c_str());
}

}  // namespace kivo::fs
