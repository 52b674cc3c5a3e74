/*
 * Tests the server through real modules and sockets on this host: program lookup, the port limit,
 * the white list and recovery from a shortage of descriptors. Apart from the lookup test, each
 * starts a module and checks with an Echo call whether a connection is served.
 */
#include "fs/rpc/rpc_server.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <future>

#include "fs/rpc/rpc_call.h"
#include "fs/rpc/test_module.h"
#include "testing/frame_client.h"

namespace kivo::fs {
namespace {

using standin::Frame;
using standin::FrameClient;

int Echo(FrameClient* client) {
  AuthenticationReq request, reply;
  return client->Call(EchoProgram::kId, EchoProgram::kEcho, request, &reply);
}

TEST(RpcServer, FindsTheProgramExportedLast) {
  RpcServer server(0, 0);
  RpcProgram first(28), other(8001), last(28);
  for (RpcProgram* program : {&first, &other, &last}) server.ExportProgram(program, 7);
  EXPECT_EQ(server.LookupProgram(28), &last);
  EXPECT_EQ(server.LookupProgram(8001), &other);
  EXPECT_EQ(server.LookupProgram(35), nullptr);
  EXPECT_EQ(last.CpuQ(1), 7);
}

TEST(RpcServer, ListensOnFourPorts) {
  std::promise<std::vector<int>> listened;
  std::thread([&] {
    // Never deleted: Run does not return, and the detached thread outlives the test.
    auto* server = new RpcServer(0, 0);
    ASSERT_EQ(server->RpcServerInit(nullptr, false, 0), 0);
    server->ExportProgram(new EchoProgram, GlobalDispatch::CpuQ_Rpc);
    std::vector<int> ports;
    // One more than MaxPorts, so the fifth result is the error.
    for (int i = 0; i < 5; i++) ports.push_back(server->ListenOn(0));
    EXPECT_EQ(server->listenPort(), ports[0]);
    // Clients may connect before Run starts, as the sockets are already listening and the backlog
    // holds them.
    listened.set_value(ports);
    server->Run();
  }).detach();
  std::vector<int> ports = listened.get_future().get();
  EXPECT_EQ(ports.back(), -E2BIG);
  ports.pop_back();
  for (int port : ports) {
    FrameClient client(port);
    EXPECT_EQ(Echo(&client), 0);
  }
}

TEST(RpcServer, AdmitsOnlyTheWhiteList) {
  const int number = RpcThr::InitializeModule({.whiteList = "10.0.0.0/8"}, 1);
  g_Server[0][1].load()->ExportProgram(new EchoProgram, GlobalDispatch::CpuQ_Rpc1);
  StartModule(0);  // which knows the addresses
  FrameClient welcome(number);
  EXPECT_EQ(Echo(&welcome), 0);
  for (const IpAddr& ip : RpcThr::GetLocalIpAddresses()) {  // the connection leaves from there
    // Skips addresses that the list admits. A host with no others checks no stranger here.
    if (IpInGivenSubnets(ip, ExtractSubnets("10.0.0.0/8,::1/8"))) continue;
    FrameClient stranger(number, ip.toString());
    EXPECT_EQ(Echo(&stranger), ECONNRESET);
  }
}

// A host that is out of descriptors must lose neither its module nor a processor to it.
TEST(RpcServer, AcceptsAgainOnceThereAreDescriptors) {
  uint16_t port = StartModule(0);
  FrameClient early(port);
  EXPECT_EQ(Echo(&early), 0);
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  // dup returns the lowest free number. If that is 40, the limit becomes 41, and closing it leaves
  // exactly one descriptor to be had.
  UniqueFd last(dup(0));
  rlimit scarce = {.rlim_cur = static_cast<rlim_t>(last.get()) + 1, .rlim_max = before.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &scarce), 0);
  last.Reset();
  FrameClient client(port);  // takes it, and is connected as far as it can tell

  clock_t busy = clock();
  std::this_thread::sleep_for(std::chrono::milliseconds(250));
  // clock() counts processor time, not elapsed time. Retrying every 100 ms costs next to nothing
  // in these 250 ms, while a spinning accept loop would use far more than the 100 ms allowed.
  EXPECT_LT(clock() - busy, CLOCKS_PER_SEC / 10);
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &before), 0);
  // The client has waited in the backlog, and the listener's next timed retry accepts it.
  EXPECT_EQ(Echo(&client), 0);
}

}  // namespace
}  // namespace kivo::fs
