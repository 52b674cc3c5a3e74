// For tests: RPC modules of this process, and a program that they serve.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_call.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_program.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_workarea.h"

namespace kivo::fs {

// Echoes the message of a call, an AuthenticationReq. The reply's bulk data is the request's, or as
// many bytes as `exchangeid` says.
class EchoProgram final : public RpcProgram {
 public:
  enum : uint16_t { kEcho = 1, kReject = 2, kSilence = 3 };
  static constexpr uint32_t kId = 500;
  static inline std::atomic<int> calls = 0;  // that have arrived

  EchoProgram() : RpcProgram(kId) {}

  void RequestArrived(RpcBinding* r, RpcCallContext* ctx) override {
    calls++;
    if (ctx->getProcedureId() == kReject) return r->RejectCall(ctx);
    if (ctx->getProcedureId() == kSilence) return;
    auto* answer = new Answer{.binding = r, .context = ctx};
    answer->message.ParseFromArray(ctx->message().data(), ctx->message().size());
    answer->data.resize(RpcBinding::GetGetdataLen(ctx));
    answer->buffer = {answer->data.data(), answer->data.size()};
    if (answer->data.empty()) return Reply(answer, 0);
    r->GetData(ctx, {&answer->buffer, 1}, Reply, answer, &answer->wa);
  }

 private:
  struct Answer {
    RpcBinding* binding;
    RpcCallContext* context;
    AuthenticationReq message = {};
    std::vector<uint8_t> data = {};
    iovec buffer = {};
    RpcWorkArea wa = {};
  };

  static void Reply(void* arg, int err) {
    auto* answer = static_cast<Answer*>(arg);
    if (err) return answer->binding->RejectCall(answer->context), delete answer;
    if (answer->message.has_exchangeid()) answer->data.assign(answer->message.exchangeid(), 'd');
    answer->buffer = {answer->data.data(), answer->data.size()};
    auto sent = [](void* arg, int) { delete static_cast<Answer*>(arg); };
    answer->binding->SendReply(answer->context, &answer->message, sent, answer, &answer->wa,
                               {&answer->buffer, answer->data.size() ? 1u : 0u});
  }
};

// Starts a module that serves the EchoProgram. Returns its port.
inline uint16_t StartModule(int module) {
  const uint64_t id = 100 + module;
  int port = RpcThr::InitializeModule({.clusterName = "test", .myHostId = id}, module);
  EXPECT_GT(port, 0);
  g_Server[0][module].load()->ExportProgram(new EchoProgram, GlobalDispatch::GetRPCQid(module));
  return port;
}

// A binding of module 0 to a server on this host.
inline RpcBinding* BindingTo(uint16_t port, std::vector<uint32_t> ips = {0x7f000001},
                             const char* cluster = "") {
  RpcBindingRequest request;
  for (uint32_t ip : ips) request.add_ip()->set_host(ip);
  request.set_port(port);
  request.set_clustername(cluster);
  return RpcBinding::GetBindingTo(request);
}

}  // namespace kivo::fs
