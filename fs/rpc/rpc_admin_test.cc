#include "fs/rpc/rpc_admin.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "fs/common/cluster/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/stats.h"
#include "fs/rpc/rpc_call.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "fs/rpc/test_caller.h"
#include "fs/rpc/test_module.h"
#include "testing/admin_client.h"
#include "testing/frame_client.h"
#include "testing/scripted_peer.h"
#include "testing/seal.h"
#include "testing/ticket.h"

namespace kivo::fs {
namespace {

using standin::FrameClient;

struct Admin : testing::Test {
  uint16_t port = RpcThr::Initialize({.processName = "served"}, 1);
  FrameClient client{port};

  std::string Run(std::vector<std::string> words, int err = 0) {
    std::string out;
    EXPECT_EQ(standin::RunAdminCommand(&client, words, &out), err) << words[0];
    return out;
  }
};

TEST_F(Admin, SetsTheTraceLevel) {
  EXPECT_EQ(Run({"rpctrace"}), "0\n");
  EXPECT_EQ(Run({"rpctrace", "70000"}), "4464\n");  // it has 16 bits
  EXPECT_EQ(Run({"rpctrace", "0"}), "0\n");
}

TEST_F(Admin, ListsAndClosesConnections) {
  EXPECT_NE(Run({"bindings"}).find("[127.0.0.1]"), std::string::npos);
  EXPECT_EQ(Run({"bindings", "10.1.1.1"}), "");
  BindingTo(7222, {0x0a010101, 0x0a010102});
  std::string both = Run({"bindings", "10.1.1.1"});
  EXPECT_EQ(std::ranges::count(both, '\n'), 2);
  Run({"drop", "10.1.1.3"}, ENOENT);
  Run({"drop", "10.1.1.1"});  // known, though not connected
  Run({"drop", "127.0.0.1"}, ECONNRESET);
}

TEST_F(Admin, ADroppedAddressStaysUnused) {
  standin::ScriptedPeer server({.ip = "127.0.0.2"});
  server.Serve(40, 1, [](standin::Call&) {});
  RpcBinding* binding = BindingTo(server.port(), {0x7f000002});
  AuthenticationReq request, reply;
  ASSERT_EQ(RpcThr::SendRequest(binding, 40, 1, &request, &reply), 0);
  Run({"drop", "127.0.0.2"});
  EXPECT_EQ(RpcThr::SendRequest(binding, 40, 1, &request, &reply), ECONNRESET);
  EXPECT_EQ(server.connections(), 1);
  EXPECT_EQ(StatsOf(0).rpc.err[RPC_ERR_TOTAL], 1u);
}

TEST_F(Admin, OnlyThisHostClosesConnections) {
  BindingTo(7222, {0x0a010101});
  RemoveBindingRequest request;
  RemoveBindingResponse reply;
  request.set_host(0x0a010101);
  standin::Frame frame =
      client.Request(RpcAdminServerProgramId, RemoveIpFromBindingProc, request.SerializeAsString());
  frame.header.ipv4 = {0x7f000001};  // so the stranger says
  frame.header.port = 1;
  standin::FrameSocket stranger(ConnectFrom("127.1.0.1", port), standin::Layout::kPlain);
  ASSERT_EQ(stranger.Send(frame), 0);
  ASSERT_EQ(stranger.Receive(&frame), 0);
  ASSERT_TRUE(reply.ParseFromString(frame.message));
  EXPECT_EQ(reply.status(), EPERM);
}

// A binding loses its address when another server answers there.
TEST_F(Admin, ListsErrorsOfABindingWithoutAddresses) {
  standin::ScriptedPeer server;
  server.Serve(40, 1, [](standin::Call& call) { call.reply.header.myId = 2; });
  RpcBindingRequest where;
  where.add_ip()->set_host(0x7f000001);
  where.set_port(server.port());
  where.set_peerid(1);
  where.set_flags(1);
  QueryBindingsRequest request;
  QueryBindingsResponse reply;
  ASSERT_EQ(RpcThr::SendRequest(RpcBinding::GetBindingTo(where), 40, 1, &request, &reply),
            ECONNRESET);
  request.set_clearerrors(true);
  ASSERT_EQ(client.Call(RpcAdminServerProgramId, QueryBindingProc, request, &reply), 0);
  EXPECT_EQ(reply.connections_size(), 0);
}

TEST_F(Admin, ListsManyBindingsInPages) {
  for (uint32_t i = 0; i < 2500; i++) BindingTo(7222, {0x0a000000 + i});
  QueryBindingsRequest request;
  auto ask = [&](int start, int err, int count, int next) {
    QueryBindingsResponse reply;
    request.set_start(start);
    ASSERT_EQ(client.Call(RpcAdminServerProgramId, QueryBindingProc, request, &reply), 0);
    EXPECT_EQ(reply.status(), err) << start;
    EXPECT_EQ(reply.connections_size(), count) << start;
    EXPECT_EQ(reply.start(), next) << start;
    EXPECT_EQ(reply.hasmore(), next > 0) << start;
  };
  ask(1000, EINVAL, 0, 0);  // of no listing
  ask(0, 0, 1000, 1000);
  ask(0, EAGAIN, 0, 0);
  ask(1000, 0, 1000, 2000);
  ask(2000, 0, 501, 0);  // with the test's own connection
  ask(3000, 0, 0, 0);
  ask(INT32_MAX, 0, 0, 0);
  ask(-1, EINVAL, 0, 0);
  QueryBindingsResponse reply;
  request.set_start(0);
  do {  // for two seconds
    ASSERT_EQ(client.Call(RpcAdminServerProgramId, QueryBindingProc, request, &reply), 0);
  } while (reply.status() == EAGAIN);
  EXPECT_EQ(reply.connections_size(), 1000);
}

TEST_F(Admin, ListsCallsThatWait) {
  g_Server[0][0].load()->ExportProgram(new EchoProgram, GlobalDispatch::CpuQ_Rpc);
  FrameClient caller(port);
  for (int i = 0; i < 3; i++) {
    ASSERT_EQ(caller.socket().Send(caller.Request(EchoProgram::kId, EchoProgram::kSilence)), 0);
  }
  std::string calls;
  while (std::ranges::count(calls, '\n') < 3) calls = Run({"calls"});
  EXPECT_NE(calls.find("procedure 3 state 10"), std::string::npos);
}

// Only over a secure connection from this host, for root or for the process's own user.
TEST(AdminShutdown, EndsTheProcessForWhoeverMay) {
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  auto shutdown = [](uint32_t uid, const char* name) {
    SetClusterConfParsingDone();  // from now on clusters are secure
    Key key;
    key.set_key(standin::RandomBytes(standin::kKeySize));
    if (Security::GetSecurityInstance()->SetKey(ServerKey, key)) abort();
    uint16_t port = RpcThr::Initialize({.processName = "served", .clusterName = "secure"}, 1);
    FrameClient client(port, standin::MakeTicket(key.key(), uid));
    if (client.Authenticate()) abort();
    std::string out;
    int err = standin::RunAdminCommand(&client, {"shutdown", name}, &out);
    if (err == 0) pause();  // until it ends
    _exit(err);
  };
  EXPECT_EXIT(shutdown(geteuid(), "served"), testing::ExitedWithCode(0), "STOPPING the served");
  EXPECT_EXIT(shutdown(geteuid(), "other"), testing::ExitedWithCode(EINVAL), "name mismatch");
  EXPECT_EXIT(shutdown(geteuid() + 1, "served"), testing::ExitedWithCode(EPERM), "not allowed");
  FrameClient plain(RpcThr::Initialize({.processName = "served"}, 1));
  std::string out;
  EXPECT_EQ(standin::RunAdminCommand(&plain, {"shutdown", "served"}, &out), EINVAL);
}

}  // namespace
}  // namespace kivo::fs
