// Java's natives for calls and for security, through the shared library.
#include <atomic>
#include <thread>

#include "fs/proto/gtrace.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/ip_stats.h"
#include "fs/rpc/rpc_stats.h"
#include "testing/frame_client.h"
#include "testing/java/java_test.h"
#include "testing/seal.h"
#include "testing/ticket.h"

namespace kivo::fs::standin {
namespace {

class JavaServerTest : public JavaTest, public ::testing::WithParamInterface<bool> {};

// A secure client takes only sealed replies.
TEST_P(JavaServerTest, AnswersEachCallOnce) {
  const std::string key(GetParam() ? kKeySize : 0, 'k');
  static IPStat peers[4];
  static struct {
    char header[DIVARpcStats::kOffset];
    DIVARpcStats calls;
  } segment;
  const int port = std::stoi(Java("Calls.listen", key, reinterpret_cast<intptr_t>(peers),
                                  sizeof peers, reinterpret_cast<intptr_t>(&segment)));
  std::thread server([&] { Java("Calls.serve", 4); });
  FrameClient client = GetParam() ? FrameClient(port, MakeTicket(key, 77)) : FrameClient(port);
  EXPECT_EQ(GetParam() ? client.Authenticate() : 0, 0);
  for (const auto& [procedure, err] : {std::pair(1, 0), {2, 0}, {3, ENOSYS}, {2, 0}}) {
    GTraceResponse request, reply;
    request.set_mode("echo");
    EXPECT_EQ(client.Call(600, procedure, request, &reply), err);
    EXPECT_EQ(reply.mode(), err ? "" : "echo");
  }
  server.join();
  CredentialsMsg caller;
  EXPECT_TRUE(caller.ParseFromString(FromHex(Java("Calls.caller"))));
  EXPECT_EQ(caller.uid(), GetParam() ? 77u : 0);
  const DIVARpcStat* rows = segment.calls.stats[0];
  EXPECT_EQ(std::tuple(rows[0].numRpcs.load(), rows[2].numRpcs.load(), rows[0].numRejects.load()),
            std::tuple(4u, 2u, 1u));
  EXPECT_EQ(std::pair(peers[1].in, peers[1].out), std::pair(4u + GetParam(), 0u));

  if (GetParam()) {
    EXPECT_EQ(Java("Calls.allowsImpersonation"), "false");
    server = std::thread([&] { Java("Calls.serve", 1); });
    GTraceResponse nothing;
    EXPECT_EQ(client.Call(600, 1, nothing, &nothing), 0);
    server.join();
    EXPECT_EQ(Java("Calls.allowsImpersonation"), "true");

    TicketAndKey external = MakeTicket(key, 77);  // no other kind is ever refused
    Ticket clear;
    ASSERT_EQ(OpenTicket(key, external.encryptedticket(), &clear), 0);
    clear.set_isexternal(true);
    external.mutable_encryptedticket()->replace(3, std::string::npos,
                                                Seal(key, clear.SerializeAsString()));
    for (const bool refused : {true, false}) {
      Java("Calls.blacklist", 77, refused);
      EXPECT_EQ(FrameClient(port, external).Authenticate() != 0, refused);
    }
    return;
  }
  Java("Calls.callsItself", port);
  EXPECT_EQ(std::tuple(peers[2].in, peers[2].port, peers[2].ip.ipv4()),
            std::tuple(2u, port, 0x7f000001u));
}
INSTANTIATE_TEST_SUITE_P(Secure, JavaServerTest, ::testing::Bool());

TEST_F(JavaTest, CallsAServer) {
  std::atomic<uint32_t> announced = 0;
  ScriptedPeer peer;
  peer.Serve(600, 1, [&](Call& call) {
    announced = call.request.header.port;
    call.reply.message = call.request.message;
  });
  peer.Serve(600, 2, [](Call&) {});
  Java("Calls.callsPeer", peer.port());
  EXPECT_EQ(peer.connections(), 3);
  EXPECT_EQ(announced, 4321u);
}

TEST_F(SecureJavaTest, ARenewedTicketStaysBoundToItsHost) {
  TicketAndKey renewed;
  ASSERT_TRUE(renewed.ParseFromString(
      FromHex(Java("Calls.renewed", cluster.options().serverKey, home.path() + "/ticket"))));
  const std::string sealed = Hex(renewed.encryptedticket());
  Ticket ticket;
  ASSERT_TRUE(ticket.ParseFromString(FromHex(Java("Calls.decrypted", sealed, 0x7f000001))));
  EXPECT_EQ(std::pair(ticket.usercreds().uid(), ticket.usercreds().gids(0)), std::pair(1234u, 9u));
  EXPECT_EQ(Java("Calls.decrypted", sealed, 0x0a000001), "");
}

TEST_F(JavaTest, EncryptsAndTellsWhatIsWrong) {
  Java("Calls.security");
  const std::string key(kKeySize, 'k');
  std::string plain;
  EXPECT_TRUE(Unseal(key, FromHex(Java("Calls.encrypt", key, "secret")), &plain));
  EXPECT_EQ(plain, "secret");
}

}  // namespace
}  // namespace kivo::fs::standin
