/*
 * Drives a ScriptedPeer over sockets with FrameClient and checks how it answers, misbehaves on
 * request, freezes, stops and restarts. The Echo fixture registers its handler in the constructor,
 * so a TEST_F body starts with a peer that already returns message and data, and Ask sends one
 * call and reads the next frame. Faults are injected before the calls they are to hit; the test
 * then sees either a frame, whose header may carry a rejection, or an error number from the
 * socket. The secure test builds its own peer with a server key and uses tickets.
 */
#include "testing/scripted_peer.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "fs/proto/security.pb.h"
#include "testing/frame_client.h"
#include "testing/seal.h"
#include "testing/ticket.h"

namespace kivo::fs::standin {
namespace {

using std::chrono::milliseconds;

constexpr int kProgram = 40;
constexpr int kEcho = 1;

// Serves message and data back as they came.
struct Echo : testing::Test {
  Echo() {
    peer.Serve(kProgram, kEcho, [](Call& call) {
      call.reply.message = call.request.message;
      call.reply.data = call.request.data;
    });
  }

  // Returns the error number of the failed step, or 0 once a frame has arrived. A rejection is a
  // frame too and gives 0, so callers look at the header. The frame is simply the next one on the
  // connection, not matched to this call.
  int Ask(FrameClient& client, const std::string& message, Frame* reply, std::string data = {}) {
    Frame frame = client.Request(kProgram, kEcho, message);
    frame.data = Payload(std::move(data));
    if (const int err = client.socket().Send(frame)) return err;
    return client.socket().Receive(reply);
  }

  ScriptedPeer peer;
  Frame reply;
};

TEST_F(Echo, MessageAndDataTravelBothWays) {
  FrameClient client(peer.port());
  for (const size_t size : {0, 1, 16373, 100'000, 3'000'000}) {
    const std::string data(size, 'd');
    ASSERT_EQ(Ask(client, "hello", &reply, data), 0);
    EXPECT_EQ(reply.message, "hello");
    EXPECT_EQ(reply.data.text(), data);
    EXPECT_EQ(reply.header.callId, reply.header.sequence);
  }
  EXPECT_EQ(peer.calls(kProgram, kEcho), 5u);
}

TEST_F(Echo, ThousandsOfCallsInFlight) {
  FrameClient client(peer.port());
  // All 2000 requests are queued before the first reply is read, and the replies must then come in
  // the order of the requests.
  for (int i = 0; i < 2000; ++i) {
    ASSERT_EQ(client.socket().Queue(client.Request(kProgram, kEcho, std::to_string(i))), 0);
  }
  for (int i = 0; i < 2000; ++i) {
    ASSERT_EQ(client.socket().Receive(&reply), 0);
    ASSERT_EQ(reply.message, std::to_string(i));
  }
}

TEST_F(Echo, MisbehavesByScript) {
  FrameClient client(peer.port());
  // A fault hits one call unless a count is given. The argument of Reject comes back as the
  // procedure of a frame whose program is 1.
  peer.Inject(kProgram, kEcho, Fault::Reject(2));
  ASSERT_EQ(Ask(client, "a", &reply), 0);
  EXPECT_EQ(reply.header.program, 1);
  EXPECT_EQ(reply.header.procedure, 2);

  // Late replies do not hold up the ones behind them.
  peer.Inject(kProgram, kEcho, Fault::Delay(milliseconds(500)));
  // Sent without reading, so that two calls are open at once: the Ask below gets "soon" first, and
  // the delayed reply is fetched by the separate Receive.
  ASSERT_EQ(client.socket().Send(client.Request(kProgram, kEcho, "late")), 0);
  ASSERT_EQ(Ask(client, "soon", &reply), 0);
  EXPECT_EQ(reply.message, "soon");
  ASSERT_EQ(client.socket().Receive(&reply), 0);
  EXPECT_EQ(reply.message, "late");

  peer.Inject(kProgram, kEcho, Fault::Deliver({.pieceSize = 1}));
  ASSERT_EQ(Ask(client, "in pieces", &reply, "and data"), 0);
  EXPECT_EQ(reply.message + reply.data.text(), "in piecesand data");

  // Flips the lowest bit of the frame's last byte, which the receiving side must notice and report
  // as EBADMSG.
  peer.Inject(kProgram, kEcho,
              Fault::Deliver({.edit = [](std::string* frame) { frame->back() ^= 1; }}));
  EXPECT_EQ(Ask(client, "damaged", &reply), EBADMSG);

  peer.Inject(Procedures::kAny, Procedures::kAny, Fault::Reject(2), Procedures::kAlways);
  FrameClient other(peer.port());
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(Ask(other, "refused", &reply), 0);
    EXPECT_EQ(reply.header.program, 1);
  }
  // Without this the unlimited rejection above would still answer the next calls.
  peer.Heal();
  // The last two arguments make the fault hit one call after letting one pass: "served" gets its
  // reply, "dropped" loses the connection.
  peer.Inject(kProgram, kEcho, Fault::Drop(), 1, 1);
  ASSERT_EQ(Ask(other, "served", &reply), 0);
  EXPECT_EQ(Ask(other, "dropped", &reply), ECONNRESET);
  EXPECT_EQ(peer.connections(), 2);
}

TEST_F(Echo, LosesCallsBeforeTheyAreDone) {
  // Returns the calls of a hundred that a peer lost, each of which it had not begun.
  const auto lose = [](Fault fault, uint64_t seed) {
    ScriptedPeer peer;
    int done = 0;
    peer.Serve(kProgram, kEcho, [&](Call&) { ++done; });
    peer.InjectAtRandom(kProgram, kEcho, std::move(fault), 5, seed);
    std::vector<int> lost;
    Frame reply;
    for (int i = 0; i < 100; ++i) {
      // A client for each call, so that a connection broken by one loss does not fail the calls
      // after it.
      FrameClient client(peer.port());
      EXPECT_EQ(client.socket().Send(client.Request(kProgram, kEcho)), 0);
      if (client.socket().Receive(&reply) != 0) lost.push_back(i);
    }
    // A call is either counted by the handler or lost, never both, which shows that a lost call
    // did not reach the handler.
    EXPECT_EQ(done + lost.size(), 100u);
    return lost;
  };
  const std::vector<int> lost = lose(Fault::Lose(), 1);
  EXPECT_GT(lost.size(), 5u);
  EXPECT_LT(lost.size(), 50u);
  // The vectors hold the indexes of the lost calls, so the same seed must pick the same calls and
  // not just as many.
  EXPECT_EQ(lose(Fault::Lose(), 1), lost);
  EXPECT_NE(lose(Fault::Lose(), 2), lost);
}

TEST_F(Echo, FreezesAndGoesOnWhereItStopped) {
  const auto send = [](FrameClient& client, const std::string& message) {
    ASSERT_EQ(client.socket().Send(client.Request(kProgram, kEcho, message)), 0);
  };
  // Waits up to 100 ms. A closed connection also makes poll return 1, so false means that the
  // connection is open and silent.
  const auto hears = [](FrameClient& client) {
    pollfd ready{client.socket().fd(), POLLIN, 0};
    return poll(&ready, 1, 100) == 1;
  };
  FrameClient old(peer.port());
  ASSERT_EQ(Ask(old, "a", &reply), 0);
  peer.Freeze();
  FrameClient young(peer.port());
  for (FrameClient* client : {&old, &young}) {
    send(*client, "b");
    EXPECT_FALSE(hears(*client));
  }
  EXPECT_FALSE(peer.answers());
  peer.Thaw();
  // Requests sent during the freeze are kept and answered after it, on the connection from before
  // as well as on the one made meanwhile.
  for (FrameClient* client : {&old, &young}) {
    EXPECT_EQ(client->socket().Receive(&reply), 0);
    EXPECT_EQ(reply.message, "b");
  }
  // This freeze ends by itself: no Thaw follows, and Ask still gets its reply.
  peer.Freeze(milliseconds(50));
  EXPECT_EQ(Ask(old, "c", &reply), 0);

  peer.Inject(kProgram, kEcho, Fault::Ignore());
  send(old, "d");
  EXPECT_FALSE(hears(old));
  peer.Freeze();
  send(old, "e");
  // "e" was sent to a frozen peer. Stopping must discard it rather than serve it, so the count
  // stays the same.
  const uint64_t calls = peer.calls(kProgram, kEcho);
  peer.StopAndWait();
  EXPECT_EQ(peer.calls(kProgram, kEcho), calls);
}

TEST_F(Echo, UnknownProceduresAreRejected) {
  FrameClient client(peer.port());
  ASSERT_EQ(client.socket().Send(client.Request(kProgram, 99)), 0);
  ASSERT_EQ(client.socket().Receive(&reply), 0);
  EXPECT_EQ(reply.header.program, 1);
}

TEST_F(Echo, StopsAndStartsOnItsPort) {
  FrameClient client(peer.port());
  ASSERT_EQ(Ask(client, "a", &reply), 0);
  peer.Stop();
  EXPECT_EQ(Ask(client, "b", &reply), ECONNRESET);
  sockaddr_storage address;
  const unsigned size = SocketAddress(peer.ip(), peer.port(), &address);
  // A plain socket shows that nothing listens on the port while the peer is stopped.
  const int fd = socket(AF_INET, SOCK_STREAM, 0);
  EXPECT_EQ(connect(fd, reinterpret_cast<sockaddr*>(&address), size), -1);
  close(fd);
  peer.Start();
  FrameClient again(peer.port());
  EXPECT_EQ(Ask(again, "c", &reply), 0);
}

TEST(SecurePeer, AuthenticatesAndEncrypts) {
  const std::string serverKey = RandomBytes(kKeySize);
  ScriptedPeer peer({.serverKey = serverKey});
  // The handler's return value arrives as the status of the reply, here 7 because the ticket is
  // "x".
  peer.on<RefreshTicketReq, RefreshTicketResp>(kProgram, kEcho, [](auto& request, auto&, Call&) {
    return request.encryptedticket() == "x" ? 7 : 0;
  });
  RefreshTicketReq request;
  RefreshTicketResp reply;
  request.set_encryptedticket("x");

  FrameClient client(peer.port(), MakeTicket(serverKey, 1000));
  ASSERT_EQ(client.Authenticate(), 0);
  ASSERT_EQ(client.Call(kProgram, kEcho, request, &reply), 0);
  EXPECT_EQ(reply.status(), 7);

  // A ticket with the right key but a negative third argument, and one made with another key, fail
  // with the same code.
  FrameClient expired(peer.port(), MakeTicket(serverKey, 1000, -10));
  EXPECT_EQ(expired.Authenticate(), 20021);
  FrameClient foreign(peer.port(), MakeTicket(RandomBytes(kKeySize), 1000));
  EXPECT_EQ(foreign.Authenticate(), 20021);

  // Calls without Authenticate first, which costs the client its connection.
  FrameClient impatient(peer.port(), MakeTicket(serverKey, 1000));
  EXPECT_EQ(impatient.Call(kProgram, kEcho, request, &reply), ECONNRESET);
}

}  // namespace
}  // namespace kivo::fs::standin
