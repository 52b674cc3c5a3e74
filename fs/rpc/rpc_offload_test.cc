// Peers cannot tell when messages go by way of compression threads.
#include <thread>

#include "fs/common/cluster/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/rpc/compression_service.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "fs/rpc/test_module.h"
#include "testing/frame_client.h"
#include "testing/scripted_peer.h"
#include "testing/seal.h"
#include "testing/ticket.h"

namespace kivo::fs {
namespace {

constexpr auto kEcho = EchoProgram::kEcho;
constexpr auto kId = EchoProgram::kId;

// In a plain and in a secure cluster.
class Offloading : public testing::TestWithParam<bool> {
 protected:
  Offloading() {
    if (GetParam()) SetClusterConfParsingDone();
    Key key;
    key.set_key(serverKey_);
    Security* security = Security::GetSecurityInstance();
    EXPECT_EQ(security->SetKey(ServerKey, key), 0);
    EXPECT_EQ(security->SetTicketAndKey(ServerKey, "test", standin::MakeTicket(serverKey_, 1)), 0);
    // Two threads, as many as HandsOver has holders. With more, a job would find a free thread and
    // could finish unseen.
    service_.Initialize(2, "test", 0, false);
  }

  // It asks for more threads than there are.
  static uint16_t Start(int module, uint32_t threshold = 1) {
    const int port = RpcThr::InitializeModule(
        {.clusterName = "test", .minLenForDeserialization = threshold, .compressionThreads = 5},
        module);
    g_Server[0][module].load()->ExportProgram(new EchoProgram, GlobalDispatch::GetRPCQid(module));
    return port;
  }

  // A message of that size, from 131 bytes on, which the echo keeps as an unknown field.
  static std::string Message(size_t size, char fill = 'm') {
    // The tag of field 15, length-delimited, then the length as a varint, seven bits at a time
    // with the lowest first. For size 4096 the length is 4093, written as fd 1f, and 3 + 4093
    // gives 4096 again.
    std::string message = "\x7a";
    const size_t length = size - (size < 16387 ? 3 : 4);
    for (size_t left = length; left > 0; left >>= 7)
      message += static_cast<char>((left & 127) | (left > 127) << 7);
    return message.append(length, fill);
  }

  static int Ask(RpcBinding* server, const std::string& message) {
    AuthenticationReq request, reply;
    EXPECT_TRUE(request.ParseFromString(message));
    const int err = RpcThr::SendRequest(server, kId, kEcho, &request, &reply);
    // A failed call leaves no reply to compare, so the caller judges the error.
    EXPECT_TRUE(err || reply.SerializeAsString() == message);
    return err;
  }

  std::unique_ptr<standin::FrameClient> Connect(uint16_t port) {
    if (!GetParam()) return std::make_unique<standin::FrameClient>(port);
    auto client = std::make_unique<standin::FrameClient>(port, standin::MakeTicket(serverKey_, 1));
    EXPECT_EQ(client->Authenticate(), 0);
    return client;
  }

  // Whether a job is handed over while `step` runs, which then ends with 0. The threads are held
  // until one waits for them, or the step is over.
  bool HandsOver(const std::function<int()>& step) {
    // Static, so that the holders' lambda needs no capture and still converts to a plain function
    // pointer.
    static std::atomic<bool> hold;
    hold = true;
    CompressionWA holders[2];
    RpcThr::RunOnModule(0, [&] {
      for (auto& wa : holders)
        service_.RunWorker(nullptr, [](void*, auto*) { hold.wait(true); }, nullptr, nullptr, &wa);
      return 0;
    });
    std::atomic<bool> over = false;
    std::jthread run([&] {
      EXPECT_EQ(step(), 0);
      over = true;
    });
    while (!over && service_.InFlightOps() == 2) std::this_thread::yield();
    // The wait ends in one of two ways. Either a third job is in flight, which cannot finish while
    // both threads are held, so the step is still waiting for it; or the step has ended with just
    // the holders in flight.
    const bool handedOver = !over;
    // The release must precede the join, since a step whose job is queued would otherwise never
    // return. The wait after it keeps the holders, which live on this stack, until the workers are
    // done with them.
    hold = false;
    hold.notify_all();
    run.join();
    while (service_.InFlightOps() > 0) std::this_thread::yield();
    return handedOver;
  }

  const std::string serverKey_ = standin::RandomBytes(standin::kKeySize);
  Compression service_;
};
INSTANTIATE_TEST_SUITE_P(Secure, Offloading, testing::Bool());

TEST_P(Offloading, BeginsAtTheThreshold) {
  auto client = Connect(Start(0, 4096));
  standin::ScriptedPeer peer({.serverKey = GetParam() ? serverKey_ : ""});
  peer.Serve(kId, kEcho, [](standin::Call& call) { call.reply.message = call.request.message; });
  RpcBinding* server = BindingTo(peer.port(), {0x7f000001}, "test");
  // The calls to the scripted peer shrink the message by 32 bytes in a secure cluster, which the
  // seal adds again: 4064 bytes arrive as 4096 and reach the threshold, 4063 arrive as 4095 and do
  // not.
  for (size_t size : {4095, 4096, 3000000}) {
    const std::string message = Message(size);
    standin::Frame reply;
    EXPECT_EQ(HandsOver([&] {
                const int err = client->socket().Send(client->Request(kId, kEcho, message));
                return err ? err : client->socket().Receive(&reply);
              }),
              size >= 4096);
    EXPECT_TRUE(reply.message == message) << size;
    // What arrives counts as it was sent.
    EXPECT_EQ(HandsOver([&] { return Ask(server, Message(size - 32 * GetParam())); }),
              size >= 4096);
  }
  // The cut message announces 8997 bytes but only 7997 follow, so parsing fails. At 8000 bytes it
  // is over the threshold, so the error has to find its way back from a worker.
  peer.Serve(kId, kEcho,
             [](standin::Call& call) { call.reply.message = Message(9000).substr(0, 8000); });
  EXPECT_EQ(Ask(server, ""), EPROTO);
}

TEST_P(Offloading, KeysChangeAndConnectionsClose) {
  // In the secure run a reply may thus be sealed on a worker with one key and leave when another
  // is in use.
  RpcPeer::sessionKeySeconds_ = 0;  // with every frame
  Start(0);
  const uint16_t port = Start(1);
  RpcBinding* server = BindingTo(port, {0x7f000001}, "test");
  // The threads join at the end of each round, so no binding is closed while the first round still
  // demands that every call succeeds.
  for (bool closing : {false, true}) {
    std::vector<std::jthread> callers;
    for (char fill : {'a', 'b', 'c', 'd'}) {
      callers.emplace_back([=] {
        for (int i = 0; i < 100; i++) {
          const int err = Ask(server, Message(200 + i * 50, fill));
          EXPECT_TRUE(err == 0 || (closing && err == ECONNRESET)) << err;
          // Staggers the closing: the caller with 'a' closes at calls 0, 25, 50 and 75, the one
          // with 'b' at 1, 26, 51 and 76.
          if (closing && i % 25 == fill - 'a') RpcThr::CloseBinding(server);
        }
      });
    }
  }
  // Each client goes away without reading its reply, so its connection may close while the large
  // message is still with a worker.
  for (int i = 0; i < 20; i++) {
    auto client = Connect(port);
    ASSERT_EQ(client->socket().Send(client->Request(kId, kEcho, Message(500000))), 0);
  }
  // Asks until at most one context is listed, which allows for that of the query itself. A context
  // that an abandoned call left behind would keep the loop going.
  QueryContextsResponse listing;
  do {
    ASSERT_EQ(RpcThr::SendRequest(server, RpcAdminServerProgramId, QueryContextProc,
                                  &QueryContextsRequest::default_instance(), &listing),
              0);
  } while (listing.contexts_size() > 1);
}

}  // namespace
}  // namespace kivo::fs
