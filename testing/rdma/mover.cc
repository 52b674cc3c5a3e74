/*
 * Has one engine move bulk data to or from another's memory on request. The client sends its
 * iovecs as raw bytes in the key of a message; the server pairs them with stretches of its own
 * Memory and then pulls, pushes or merely answers. An Answer accompanies the call through the
 * transfer and the reply. StartServer or StartClient comes first, and GetReady waits until RDMA
 * can be used.
 */
#include "testing/rdma/mover.h"

#include <cstring>

#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rdma/rdma_init.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_workarea.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "testing/rdma_network.h"

namespace kivo::fs::standin {
namespace {

using Request = Key;  // any message with bytes: they are the caller's vectors
using Reply = RemoveBindingResponse;

// Allocated per request, so that vectors, reply and work area outlive RequestArrived. The callback
// of SendReply deletes it.
struct Answer {
  RpcBinding* binding;
  RpcCallContext* context;
  std::vector<iovec> local = {}, remote = {};
  Reply reply = {};
  RpcWorkArea wa = {};
};

// Ends a transfer as its callback and is also called directly when there is nothing to move. The
// error becomes the reply's status, which Call returns on the client.
void Send(void* arg, int err) {
  auto* answer = static_cast<Answer*>(arg);
  answer->reply.set_status(err);
  auto sent = [](void* arg, int) { delete static_cast<Answer*>(arg); };
  answer->binding->SendReply(answer->context, &answer->reply, sent, answer, &answer->wa);
}

}  // namespace

std::span<char> Mover::Memory() {
  // Shared by all requests, each of which starts at the first byte: concurrent ones overlap, and
  // the pieces of one may not exceed 2 MiB together.
  alignas(4096) static char memory[2 << 20];
  return memory;
}

void Mover::RegisterMemory() {
  if (auto enter = g_RdmaHelper->RegisterMemoryFunc) enter(0, Memory().data(), Memory().size());
}

int Mover::StartServer(uint16_t rdmaPort, uint16_t port) {
  InitRdmaHelper(true);
  const int result =
      RpcThr::InitializeModule({.port = port, .rdmaPort = rdmaPort, .myHostId = kServerId}, 0);
  if (result > 0) g_Server[0][0].load()->ExportProgram(new Mover, GlobalDispatch::CpuQ_Rpc);
  return result;
}

RpcBinding* Mover::StartClient(int module, uint16_t serverPort, uint16_t rdmaPort) {
  InitRdmaHelper(true);
  RpcThr::InitializeModule({.myHostId = kClientId}, module);
  RpcBindingRequest request;
  request.add_ip()->set_host(testing::RdmaIp());
  request.set_port(serverPort);
  request.set_peerid(kServerId);
  request.set_serverid(module);
  RpcBinding* server = RpcBinding::GetBindingTo(request);
  server->SetRdmaPort(rdmaPort);
  return server;
}

int Mover::Call(RpcBinding* server, Procedure procedure, std::span<const iovec> pieces) {
  Request request;
  // The vectors are copied as they lie in memory, addresses included, so both ends need the same
  // layout of iovec. With 16 bytes each, two pieces make a key of 32 bytes.
  request.set_key(std::string(reinterpret_cast<const char*>(pieces.data()), pieces.size_bytes()));
  Reply reply;
  const int err = RpcThr::SendRequest(server, kId, procedure, &request, &reply,
                                      {.hasRdmaPayload = procedure == kPull});
  // A failure of the call itself comes before the status that the server reports.
  return err ? err : reply.status();
}

bool Mover::GetReady(RpcBinding* server) {
  // One call more: an answer that says so may be older than the present connection.
  return ComesTrue([&] {
    return Call(server, kPing) == 0 && g_RdmaHelper->IsRdmaReadyFunc(server) &&
           Call(server, kPing) == 0;
  });
}

void Mover::RequestArrived(RpcBinding* r, RpcCallContext* ctx) {
  lastCaller = r;
  auto* answer = new Answer{r, ctx};
  Request request;
  request.ParseFromArray(ctx->message().data(), ctx->message().size());
  char* next = Memory().data();
  for (size_t at = 0; at < request.key().size(); at += sizeof(iovec)) {
    iovec& piece = answer->remote.emplace_back();
    // Copied because the bytes of a string need not be aligned for an iovec.
    memcpy(&piece, &request.key()[at], sizeof piece);
    // The local stretches follow one another: pieces of 4096 and 100 bytes start at 0 and 4096.
    answer->local.push_back({std::exchange(next, next + piece.iov_len), piece.iov_len});
  }
  // After any of these calls `answer` may already be deleted, so nothing may touch it below.
  if (ctx->getProcedureId() == kPull) {
    r->GetData(ctx, answer->local, answer->remote, Send, answer, &answer->wa);
  } else if (ctx->getProcedureId() == kPush) {
    g_RdmaHelper->RdmaWriteFunc(r, answer->local, answer->remote, Send, answer);
  } else {
    Send(answer, 0);
  }
}

}  // namespace kivo::fs::standin
