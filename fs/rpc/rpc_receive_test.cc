// What clients of another making send to a module: good frames in odd pieces, and bad ones.
#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <thread>

#include "fs/common/trace/stats.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/test_module.h"
#include "testing/frame_client.h"

namespace kivo::fs {
namespace {

using standin::FrameClient;
using standin::Layout;

constexpr auto kEcho = EchoProgram::kEcho;
constexpr auto kId = EchoProgram::kId;

// The module is started while port_ is initialized, so it listens before a test body runs. Ask()
// expects a correct echo on a given connection; Send() passes raw bytes and tells how the module
// reacted.
class RpcReceive : public testing::Test {
 protected:
  // Errors are returned and not reported, so a test can expect them. The contents are checked
  // after success alone.
  int Ask(FrameClient& client, size_t dataSize = 0) {
    standin::Payload data(std::string(dataSize, 'd')), back;
    AuthenticationReq request, reply;
    request.set_challenge(7);
    if (int err = client.Call(kId, kEcho, request, &reply, data, &back)) return err;
    EXPECT_EQ(reply.challenge(), 7);
    EXPECT_EQ(back.text(), data.text());
    return 0;
  }

  // Sends the bytes on a new connection and waits for the reply, or the end of the connection.
  int Send(std::string_view bytes) {
    // Any reply counts as 0, whatever it says. ECONNRESET means that the module has closed the
    // connection.
    FrameClient client(port_);
    standin::Frame reply;
    if (int err = client.socket().SendBytes(bytes)) return err;
    return client.socket().Receive(&reply);
  }

  const uint16_t port_ = StartModule(0);
};

TEST_F(RpcReceive, FramesInPieces) {
  FrameClient client(port_);
  // 1536 is the largest size that may travel with its request and 1537 the smallest that may not.
  // 3000000 is beyond the 131072 bytes at which a waiting connection is woken.
  for (size_t size : {0, 1, 1536, 1537, 100000, 3000000}) EXPECT_EQ(Ask(client, size), 0) << size;

  standin::Frame reply;
  const std::string wakeUp(11, 0);
  const std::string frame = EncodeFrame(client.Request(kId, kEcho, ""), Layout::kPlain);
  // Byte by byte, ReadFrame() can find the prefix, the header and the message incomplete at any
  // place.
  for (char byte : wakeUp + frame) ASSERT_EQ(client.socket().SendBytes({&byte, 1}), 0);
  ASSERT_EQ(client.socket().Receive(&reply), 0);
  // Three frames with a wake-up between the first two; the last is cut after 20 bytes and
  // completed by the next send. Three replies must come, as a wake-up gets none.
  ASSERT_EQ(client.socket().SendBytes(frame + wakeUp + frame + frame.substr(0, 20)), 0);
  ASSERT_EQ(client.socket().SendBytes(frame.substr(20)), 0);
  for (int i = 0; i < 3; i++) ASSERT_EQ(client.socket().Receive(&reply), 0);
}

// Data that the program does not want does not hold up the next call.
TEST_F(RpcReceive, RejectedCallsWithData) {
  // The 10 bytes may be handed over with the call, while the 100000 stay in the stream and have to
  // be skipped. The Ask() on the same connection fails if the next frame is not found where it
  // begins.
  FrameClient client(port_);
  AuthenticationReq request, reply;
  for (size_t size : {10, 100000}) {
    standin::Payload data(std::string(size, 'd'));
    EXPECT_EQ(client.Call(kId, EchoProgram::kReject, request, &reply, data), ENOSYS);
    EXPECT_EQ(Ask(client), 0);
  }
}

TEST_F(RpcReceive, AReplyOutlivesItsConnection) {
  const std::vector<IpAddr> ips = RpcThr::GetLocalIpAddresses();
  if (ips.empty() || !ips[0].has_ipv4()) GTEST_SKIP() << "callers on loopback share no binding";
  // Both clients name this address and port 1 in their headers, so their connections come to share
  // this binding.
  BindingTo(1, {ips[0].ipv4()});
  RpcThr::ExportProgram(new RpcProgram(600));
  std::optional<FrameClient> clients[2];
  std::pair<RpcBinding*, RpcCallContext*> calls[2];
  for (int i : {0, 1}) {
    standin::Frame frame = clients[i].emplace(port_, ips[0].toString()).Request(600, 10 + i);
    frame.header.port = 1;
    frame.header.ipv4 = {ips[0].ipv4()};
    ASSERT_EQ(clients[i]->socket().Send(frame), 0);
    // Fetched before the next client sends, so calls[i] is the call of clients[i].
    calls[i] = RpcThr::FetchNewCall(0);
  }
  // The module must have noticed the end before the reply is sent, or it could still choose the
  // dead connection.
  clients[0].reset();
  while (StatsOf(0).rpc.numDisconnects == 0) std::this_thread::yield();
  AuthenticationReq answer;
  ASSERT_EQ(RpcThr::SendReply(calls[0].first, calls[0].second, &answer), 0);
  standin::Frame reply;
  ASSERT_EQ(clients[1]->socket().Receive(&reply), 0);
  // Procedure 10 is the call of the first client, answered on the connection of the second.
  EXPECT_EQ(reply.header.procedure, 10);
}

// A client that does not read its replies gets no further calls served, so it can't fill the
// memory.
TEST_F(RpcReceive, CallsWaitForASlowReader) {
  constexpr int kCalls = 30;
  RpcConnection::mostUnanswered_ = 64 << 10;  // a few of them
  FrameClient client(port_);
  AuthenticationReq request;
  request.set_exchangeid(1 << 20);  // bytes of data in the reply
  for (int i = 0; i < kCalls; i++) {
    ASSERT_EQ(client.socket().Queue(client.Request(kId, kEcho, request.SerializeAsString())), 0);
  }
  ASSERT_EQ(client.socket().Flush(), 0);
  // Waits until the count has stood still for 200 ms. Starting from -1 makes sure of at least one
  // wait.
  for (int before = -1; before != EchoProgram::calls;) {
    before = EchoProgram::calls;
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
  }
  EXPECT_LT(EchoProgram::calls, kCalls);
  FrameClient other(port_);
  EXPECT_EQ(Ask(other), 0);
  standin::Frame reply;
  // Reading the replies lets the remaining calls be served, and all 30 replies arrive complete and
  // in order.
  for (int i = 0; i < kCalls; i++) {
    ASSERT_EQ(client.socket().Receive(&reply), 0);
    ASSERT_EQ(reply.header.callId, i + 1u);
    ASSERT_EQ(reply.data.size(), size_t{1} << 20);
  }
}

// Its calls wait for their replies, and more of them lie before the answer.
TEST_F(RpcReceive, AClientWithManyCallsCanBeCalled) {
  RpcConnection::mostUnanswered_ = 64 << 10;
  RpcThr::ExportProgram(new RpcProgram(600));
  FrameClient client(port_);
  // Nobody answers these ten calls, and the client's reply comes behind them in the same stream.
  // The module has to read past them to find it.
  for (int i = 0; i < 10; i++) ASSERT_EQ(client.socket().Queue(client.Request(600, 1)), 0);
  ASSERT_EQ(client.socket().Flush(), 0);
  std::jthread answer([&] {
    standin::Frame call;
    ASSERT_EQ(client.socket().Receive(&call), 0);
    // The call goes back with its own ids and only the direction changed, so ReplyArrived() finds
    // the waiting call.
    call.header.request = false;
    ASSERT_EQ(client.socket().Send(call), 0);
  });
  AuthenticationReq request, reply;
  EXPECT_EQ(RpcThr::SendRequest(RpcThr::FetchNewCall(0).first, kId, kEcho, &request, &reply,
                                {.timeoutSeconds = 10}),
            0);
}

// A program may call a client back after it has gone, and thousands of others have come since.
TEST_F(RpcReceive, AClientThatHasGoneIsNobodyElse) {
  RpcThr::ExportProgram(new RpcProgram(600));
  std::deque<FrameClient> clients;
  ASSERT_EQ(clients.emplace_back(port_).socket().Send(clients[0].Request(600, 1)), 0);
  const auto [gone, call] = RpcThr::FetchNewCall(0);
  // Ends the call but keeps the pointer gone, which is used again at the end of the test.
  gone->RejectCall(call);
  const std::string frame =
      EncodeFrame(clients[0].Request(kId, EchoProgram::kReject), Layout::kPlain);
  size_t left = 0;
  for (size_t others : {9900, 200}) {
    while (others-- > 0) {
      ASSERT_EQ(clients.emplace_back(port_).socket().SendBytes(frame), 0);
      // Keeps 200 clients open, with both ends in this process, and lets up to 200 closed ones lag
      // behind with the module's end: about 600 sockets.
      if (clients.size() <= 200) continue;
      clients.pop_front();
      // The module closes its end a little later, and a process usually may have 1024 sockets.
      for (++left; StatsOf(0).rpc.numDisconnects + 200 < left;) std::this_thread::yield();
    }
    ASSERT_EQ(Ask(clients.emplace_back(port_)), 0);
    clients.clear();
    while (StatsOf(0).rpc.numDisconnects < StatsOf(0).rpc.numConnects) std::this_thread::yield();
  }
  for (int i = 0; i < 10; i++) ASSERT_EQ(Ask(clients.emplace_back(port_)), 0);
  AuthenticationReq request, reply;
  // An answer here would mean that the old binding now leads to one of the later clients.
  EXPECT_EQ(RpcThr::SendRequest(gone, kId, kEcho, &request, &reply, {.timeoutSeconds = 1}),
            EADDRNOTAVAIL);
}

TEST_F(RpcReceive, BadFramesEndTheirConnection) {
  FrameClient good(port_);
  standin::Frame frame = good.Request(kId, kEcho, "\x08\x07");
  const std::string bytes = EncodeFrame(frame, Layout::kPlain);
  // The unchanged frame gets a reply, so each reset below is due to the one change made.
  EXPECT_EQ(Send(bytes), 0);
  // Values with zero bytes are written as lists, because a literal would end at its first zero.
  // The lengths are big-endian: {2, 1} is 513.
  const struct {
    const char* what;
    size_t offset;
    std::string value;
  } cases[] = {
      {"shorter than any frame", 0, {0, 0, 0, 11}},
      {"longer than any frame", 0, "\x82\x01\x00\x08"},
      {"header too short", 4, {0, 9}},
      {"header too long", 4, {2, 1}},
      {"message longer than the frame", 6, "\xff\xff\xff"},
      {"damaged header", 12, "\xff"},
      {"damaged message", bytes.size() - 1, "\xff"},
  };
  for (const auto& test : cases) {
    std::string bad = bytes;
    bad.replace(test.offset, test.value.size(), test.value);
    EXPECT_EQ(Send(bad), ECONNRESET) << test.what;
  }
  // These frames are encoded anew after the change, so their lengths are right and the header
  // itself is what gets refused.
  auto sends = [&](auto change) {
    standin::Frame bad = frame;
    change(bad.header);
    return Send(EncodeFrame(bad, Layout::kPlain));
  };
  EXPECT_EQ(sends([](auto& header) { header.version = 2; }), ECONNRESET);
  EXPECT_EQ(sends([](auto& header) { header.program = 501; }), ECONNRESET);
  // A reply on a connection that has no peer yet is refused with EFAULT in HeaderArrived().
  EXPECT_EQ(sends([](auto& header) { header.request = false; }), ECONNRESET);
  EXPECT_EQ(Ask(good), 0);
}

TEST_F(RpcReceive, ABadHeaderIsRefusedBeforeItsMessageHasArrived) {
  FrameClient good(port_);
  std::string head =
      EncodeFrame(good.Request(kId, kEcho, std::string(15 << 20, 'm')), Layout::kPlain);
  // Prefix, header and at most a little of the 15 MiB message are sent. A module that waited for
  // the rest would leave Send() without an answer.
  head.resize(100);
  head[12] ^= 1;
  EXPECT_EQ(Send(head), ECONNRESET);
}

TEST_F(RpcReceive, SilentConnectionsEnd) {
  RpcBinding::timeoutSeconds_ = 2;
  FrameClient good(port_);
  EXPECT_EQ(Ask(good), 0);
  // Three bytes are less than a prefix, so the module waits for more until its time limit ends the
  // connection.
  EXPECT_EQ(Send(std::string(3, 0)), ECONNRESET);
  EXPECT_EQ(Ask(good), 0);
}

TEST_F(RpcReceive, RandomDamage) {
  FrameClient good(port_);
  // The fixed seed makes a failure repeatable.
  std::mt19937 random(1);
  standin::Frame frame = good.Request(kId, kEcho, std::string(100, 'm'));
  frame.header.ipv4 = {0x7f000001, 0x0a000001};
  frame.header.port = 1;
  frame.header.sessionKey = std::string(32, 'k');
  const std::string bytes = EncodeFrame(frame, Layout::kPlain) + std::string(100, 'd');
  for (int i = 0; i < 1000; i++) {
    std::string bad = bytes + bytes;
    // Changes one to eight bytes; the next line then cuts the stream at a random place.
    for (int j = random() % 8; j >= 0; j--) bad[random() % bad.size()] = random();
    bad.resize(random() % bad.size());
    FrameClient client(port_);
    ASSERT_EQ(client.socket().SendBytes(bad), 0);
  }
  // The damaged connections may end in any way; what counts is that the module still serves the
  // others.
  EXPECT_EQ(Ask(good), 0);
}

}  // namespace
}  // namespace kivo::fs
