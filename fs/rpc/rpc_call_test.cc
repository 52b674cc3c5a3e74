// Modules of one process call each other over real sockets.
#include "fs/rpc/rpc_call.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_program.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_workarea.h"

namespace kivo::fs {
namespace {

constexpr uint16_t kEcho = 1;

class EchoProgram final : public RpcProgram {
 public:
  EchoProgram() : RpcProgram(500) {}

  void RequestArrived(RpcBinding* r, RpcCallContext* ctx) override {
    struct Reply {
      AuthenticationReq message;
      RpcWorkArea wa;
    };
    auto* reply = new Reply;
    reply->message.ParseFromArray(ctx->message().data(), ctx->message().size());
    r->SendReply(
        ctx, &reply->message, [](void* arg, int) { delete static_cast<Reply*>(arg); }, reply,
        &reply->wa);
  }
};

// Runs a module until the process ends.
uint16_t StartModule(int module) {
  std::promise<uint16_t> port;
  std::thread([module, &port] {
    static thread_local RpcServer* server = new RpcServer(0, module);
    EXPECT_EQ(server->RpcServerInit(nullptr, false, 0), 0);
    server->ExportProgram(new EchoProgram, GlobalDispatch::GetRPCQid(module));
    port.set_value(server->ListenOn(0));
    server->Run();
  }).detach();
  return port.get_future().get();
}

RpcBinding* BindingTo(uint16_t port) {
  RpcBindingRequest request;
  request.add_ip()->set_host(0x7f000001);
  request.set_port(port);
  return RpcBinding::GetBindingTo(request);
}

TEST(RpcCall, RepliesComeBackOverTheSocket) {
  StartModule(0);
  RpcBinding* server = BindingTo(StartModule(1));
  AuthenticationReq request, reply;
  for (int i = 1; i < 100; i++) {
    request.set_challenge(i);
    ASSERT_EQ(RpcThr::SendRequest(server, 500, kEcho, &request, &reply), 0);
    EXPECT_EQ(reply.challenge(), i);
  }
}

}  // namespace
}  // namespace kivo::fs
