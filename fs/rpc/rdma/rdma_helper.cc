// Fills the engine's table, and keeps the servers and the memory of the process.
#include <cerrno>
#include <cstring>
#include <mutex>

#include "fs/common/trace/standard_error.h"
#include "fs/rpc/rdma/iov_cursor.h"
#include "fs/rpc/rdma/onc_exchange.h"
#include "fs/rpc/rdma/rdma_endpoint.h"
#include "fs/rpc/rdma/rdma_init.h"
#include "fs/rpc/rdma/rdmaserver.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs {
namespace {

// Held to fill the table, to start a server and to register memory; guards the ranges.
std::mutex g_startMutex;
// Slots are filled under g_startMutex but read without it, hence the atomics. A filled slot is
// neither emptied nor replaced, so a pointer taken from it may be kept.
std::atomic<RdmaServer*> g_RdmaServer[kMaxInstances][MAX_RPC_THREADS_PER_INSTANCE][2];  // by type
// A null base marks a free slot. The first range goes to both types of server, the second is of
// use to ONC servers only.
iovec g_RdmaMemory[kMaxInstances][2];

bool IsInstance(int iid) { return iid >= 0 && iid < kMaxInstances; }
bool IsModule(int iid, int serverId) {
  return IsInstance(iid) && serverId >= 0 && serverId < MAX_RPC_THREADS_PER_INSTANCE;
}

// Needs the loaded libraries and g_startMutex. The flag set at the end keeps a later
// InitRdmaHelper from writing the entries again.
void Fill(RdmaHelper* table) {
  using Helper = RdmaServerHelper;
  table->InitRdmaServerFunc = Helper::InitRdmaServer;
  table->GetRdmaServerFunc = Helper::GetRdmaServer;
  table->RegisterMemoryFunc = Helper::RegisterMemory;
  table->GetRdmaMemoryFunc = Helper::GetRdmaMemory;
  table->AddRdmaConnectionFunc = Helper::AddRdmaConnection;
  table->RemoveRdmaConnectionFunc = Helper::RemoveRdmaConnection;
  table->RdmaConnectFunc = Helper::RdmaConnect;
  table->RdmaDisconnectFunc = Helper::RdmaDisconnect;
  table->AwaitRdmaDisconnectFunc = Helper::AwaitRdmaDisconnect;
  table->SetRdmaAccessInfoFunc = Helper::SetRdmaAccessInfo;
  table->GetRdmaAccessInfoFunc = Helper::GetRdmaAccessInfo;
  table->RdmaReadFunc = Helper::RdmaRead;
  table->RdmaWriteFunc = Helper::RdmaWrite;
  table->IsRdmaReadyFunc = Helper::IsRdmaReady;
  table->RdmaEndPointInfoFunc = Helper::RdmaEndPointInfo;
  table->PrepareRdmaIovecsFunc = Helper::PrepareRdmaIovecs;
  table->OncSendRdmaReplyFunc = OncExchange::OncSendRdmaReply;
  table->OncSendRdmaReadFunc = OncExchange::OncSendRdmaRead;
  table->OncSendRdmaErrReplyFunc = OncExchange::OncSendRdmaErrReply;
  table->OncDropRdmaCallFunc = OncExchange::OncDropRdmaCall;
  table->isRdmaLibrariesLoaded = true;
}

}  // namespace

void InitRdmaHelper(bool useStdErrForTrace) {
  const char* support = getenv("KIVO_RDMA_SUPPORT");
  if (!support || strcmp(support, "false") == 0) return;
  std::lock_guard lock(g_startMutex);
  RdmaHelper* table = g_RdmaHelper;
  // An entry is written once: threads may be reading it by the second call.
  if (!table->DumpServerInfoFunc) {
    table->DumpServerInfoFunc = RdmaServerHelper::DumpServerInfo;
    table->ListEndPointFunc = RdmaServerHelper::ListEndPoint;
  }
  // A failed load leaves the flag unset, so the next call tries again. The trace settings below
  // are not reached in that case.
  if (!table->isRdmaLibrariesLoaded) {
    if (!LoadRdmaLibraries()) return;
    Fill(table);
  }
  g_UseStdErrForTrace = useStdErrForTrace;
  const char* level = getenv("KIVO_RDMA_TRACE_LEVEL");
  if (level) PrintError("Env KIVO_RDMA_TRACE_LEVEL set to %s\n", level);
  // Text that does not start with a number gives level 0, as does an unset variable.
  g_TraceLevel = level ? static_cast<int>(strtol(level, nullptr, 10)) : 0;
}

// Publishes the server only once it has started and knows the ranges registered so far. The lock
// is held throughout, so a concurrent RegisterMemory either comes first and has its range picked
// up here, or comes later and finds the server in its slot.
void RdmaServerHelper::InitRdmaServer(int iid, int serverId, uint64_t hostId,
                                      std::span<const uint32_t> ips, const rpc_rdma_attrs& attrs) {
  if (!IsModule(iid, serverId)) return;
  std::lock_guard lock(g_startMutex);
  // A module can have one server of each type, so only one of the same type is in the way.
  if (const RdmaServer* running = GetRdmaServerOfType(iid, serverId, attrs.port_type)) {
    RDMA_TRACE(Err, "Not listening on rdma port %d: iid %d serverId %d has port %d already",
               attrs.rdmaPort, iid, serverId, running->rdmaPort);
    return;
  }
  auto server = std::make_unique<RdmaServer>(iid, serverId, hostId, attrs);
  if (!server->Start(ips)) return;
  for (const iovec& range : g_RdmaMemory[iid]) {
    // Comparing addresses tells the slots apart: isSecond is true for any range but the one at
    // index 0.
    if (range.iov_base) server->RegisterMemory(range, &range != g_RdmaMemory[iid]);
  }
  // The module may not exist yet. Only a regular server's port is passed on to it, as the ONC port
  // is not the one that its own peers use.
  if (RpcServer* module = g_Server[iid][serverId]; module && !server->isOnc()) {
    module->rdmaPort_ = server->rdmaPort;
  }
  g_RdmaServer[iid][serverId][attrs.port_type] = server.release();
}

RdmaServer* RdmaServerHelper::GetRdmaServerOfType(int iid, int serverId, PortType type) {
  return IsModule(iid, serverId) ? g_RdmaServer[iid][serverId][type].load() : nullptr;
}

// A module with both types yields its regular server; the ONC server is the answer only where
// there is no other.
RdmaServer* RdmaServerHelper::GetRdmaServer(int iid, int serverId) {
  RdmaServer* regular = GetRdmaServerOfType(iid, serverId, PT_Regular);
  return regular ? regular : GetRdmaServerOfType(iid, serverId, PT_ONC);
}

// The first call for an instance fills slot 0 and the second slot 1; further calls and a null
// start are ignored without notice. Servers already running get the range here, later ones get it
// in InitRdmaServer.
void RdmaServerHelper::RegisterMemory(int iid, void* start, size_t length) {
  std::lock_guard lock(g_startMutex);
  if (!IsInstance(iid) || !start) return;
  const bool isSecond = g_RdmaMemory[iid][0].iov_base;
  iovec& range = g_RdmaMemory[iid][isSecond];
  if (range.iov_base) return;
  range = {start, length};
  for (const auto& ofModule : g_RdmaServer[iid]) {
    for (RdmaServer* server : ofModule) {
      if (server) server->RegisterMemory(range, isSecond);
    }
  }
}

// Tells the first range only. Without one, or for an invalid instance, the caller gets null and 0.
void RdmaServerHelper::GetRdmaMemory(int iid, void** start, size_t* length) {
  std::lock_guard lock(g_startMutex);
  const iovec range = IsInstance(iid) ? g_RdmaMemory[iid][0] : iovec();
  *start = range.iov_base;
  *length = range.iov_len;
}

void RdmaServerHelper::GetRdmaAccessInfo(RpcBinding* binding, RdmaAccessInfo* info) {
  RdmaEndPoint* ep = RdmaEndPoint::Of(binding);
  // Clearing keeps a reused info from carrying the news of another binding.
  ep ? ep->GetRdmaAccessInfo(info) : info->Clear();
}

int RdmaServerHelper::IsRdmaReady(RpcBinding* binding) {
  const RdmaEndPoint* ep = RdmaEndPoint::Of(binding);
  return ep ? ep->connected.load() : 0;
}

int RdmaServerHelper::RdmaEndPointInfo(RpcBinding* binding, RdmaEPInfo* info) {
  const RdmaEndPoint* ep = RdmaEndPoint::Of(binding);
  // On ENOENT the caller's info is left as it was.
  if (!ep) return ENOENT;
  *info = {ep->connected, ep->inBytes, ep->outBytes};
  return 0;
}

// Cuts both lists into pairs of equal length, each in one piece on both sides, and stops when the
// shorter list ends. No array size is passed in, so both outputs must have room for the number of
// local plus remote vectors, less one.
int RdmaServerHelper::PrepareRdmaIovecs(Vectors local, Vectors remote, iovec* localOut,
                                        iovec* remoteOut, int* count) {
  *count = 0;
  for (IovCursor near(local), far(remote); !near.done() && !far.done(); ++*count) {
    // Measured on a copy of the cursor, because the local side may move only as far as the remote
    // piece reaches. With 50 bytes left here and 20 there, both advance by 20 and the other 30
    // wait for the next round.
    const size_t contiguous = IovCursor(near).Take(SIZE_MAX).iov_len;
    remoteOut[*count] = far.Take(contiguous);
    localOut[*count] = near.Take(remoteOut[*count].iov_len);
  }
  return 0;
}

}  // namespace kivo::fs
