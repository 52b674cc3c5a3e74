/*
 * Lets a host serve ONC RPC programs through the process's RPC server. A request arrives at
 * HostProgram, which wraps it in a heap-allocated ServedCall and hands that to the host's
 * function. The host may fetch more data with GetData, then finishes with either SendONCReply or
 * ReleaseResources. Both end in ServedCall::End, which frees the call, so the pointer must not be
 * used after that. One work area in the call serves these steps, so one must have ended before the
 * next begins.
 */
#include <arpa/inet.h>

#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/libdb/check.h"
#include "fs/common/errors.h"
#include "fs/queues/dispatch.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_program.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_workarea.h"
#include "include/kivo/kivo_onc.h"

namespace kivo::fs {

struct ServedCall {
  RpcBinding* binding;
  RpcCallContext* context;
  RpcWorkArea wa = {};
  uint32_t mark = 0;
  // Both stay in the call because the first entry may point at the mark, which has to live until
  // End runs.
  std::vector<iovec> reply = {};  // with the mark, where it needs one
  CallbackFunc ended = nullptr;
  void* arg = nullptr;

  static void End(void* self, int err) {
    // Takes the call back into ownership, so it is freed after the callback returns. After
    // ReleaseResources without a reply `ended` is still null and nobody is told.
    const std::unique_ptr<ServedCall> call(static_cast<ServedCall*>(self));
    if (call->ended) call->ended(call->arg, PositiveCode(err));
  }
};

namespace {

class HostProgram final : public RpcProgram {
 public:
  HostProgram(uint32_t program, ServeFunc serve) : RpcProgram(program), serve_(serve) {}

  void RequestArrived(RpcBinding* binding, RpcCallContext* context) override {
    const std::string_view message = context->message();
    serve_(new ServedCall{binding, context}, context->getProcedureId(),
           reinterpret_cast<const uint8_t*>(message.data()), message.size());
  }

 private:
  const ServeFunc serve_;
};

// The module that serves ONC clients; null before the process has connected, and after a fork.
RpcServer* OncServer() { return IsForkedChild() ? nullptr : g_Server[0][0].load(); }

}  // namespace

int ExportProgram(uint32_t program, ServeFunc serve) {
  // Program numbers up to 65535 are refused; 65536 is the first that passes.
  if (program <= UINT16_MAX || !serve) return EINVAL;
  RpcServer* const server = OncServer();
  if (!server) return ENOTCONN;
  server->ExportProgram(new HostProgram(program, serve), GlobalDispatch::CpuQ_Rpc);
  return 0;
}

int ListenONC(uint16_t port, uint16_t rdmaPort) {
  RpcServer* const server = OncServer();
  return server ? server->ListenONC(port, rdmaPort) : -ENOTCONN;
}

int AcceptONCRequestsOnlyFrom(const char* subnets) {
  RpcServer* const server = OncServer();
  int result = ENOTCONN;
  const auto tell = [](void* arg, int err) { *static_cast<int*>(arg) = err; };
  if (server) server->AcceptONCRequestsOnlyFrom(subnets, tell, &result);
  return result;
}

uint32_t GetGetdataLen(const ServedCall* call) { return RpcBinding::GetGetdataLen(call->context); }

void GetData(ServedCall* call, const iovec* buffers, int numBuffers, CallbackFunc cb, void* arg) {
  call->binding->GetData(call->context, std::span(buffers, numBuffers), cb, arg, &call->wa);
}

void SendONCReply(ServedCall* call, const iovec* reply, int numVectors, CallbackFunc cb,
                  void* arg) {
  call->ended = cb;
  call->arg = arg;
  call->reply.assign(reply, reply + numVectors);
  const RpcCallContext& context = *call->context;
  if (context.getRdmaWA()) {
    // The transport sends the head from its own buffer, behind a header.
    const size_t header = context.getRdmaHeaderSize();
    // If header and first piece don't fit together, the piece keeps pointing at the caller's
    // memory.
    if (numVectors > 0 && header + reply[0].iov_len <= context.getReplyBufLen()) {
      call->reply[0].iov_base =
          memcpy(context.getReplyBuf() + header, reply[0].iov_base, reply[0].iov_len);
    }
  } else {
    constexpr uint32_t kLastFragment = 0x80000000;
    size_t size = 0;
    for (const iovec& piece : call->reply) size += piece.iov_len;
    // ONC over a stream puts a length before each fragment, with the top bit set on the last.
    // Pieces of 100 and 28 bytes give 0x80000080 in network order. The sum is taken before the
    // mark is inserted, so its own four bytes don't count.
    call->mark = htonl(kLastFragment | size);
    call->reply.insert(call->reply.begin(), {&call->mark, sizeof call->mark});
  }
  call->binding->SendONCReply(call->context, call->reply, ServedCall::End, call, &call->wa);
}

void ReleaseResources(ServedCall* call) {
  call->binding->ReleaseResources(call->context, ServedCall::End, call, &call->wa);
}

void CloseIncomingConnection(ServedCall* call) {
  auto* const wa = new RpcWorkArea;  // its own: the call's may be in use
  const auto forget = [](void* wa, int) { delete static_cast<RpcWorkArea*>(wa); };
  call->binding->CloseIncomingConnection(call->context, forget, wa, wa);
}

int RegisterMemory(void* start, size_t length) {
  if (!g_RdmaHelper->RegisterMemoryFunc) return EOPNOTSUPP;
  g_RdmaHelper->RegisterMemoryFunc(0, start, length);
  return 0;
}

}  // namespace kivo::fs
