// Calls to a server that speaks the frame format by a codec of its own, and misbehaves at will.
#include "fs/rpc/rpc_peer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <sys/socket.h>

#include <random>
#include <sstream>
#include <thread>

#include "fs/common/errors.h"
#include "fs/rpc/test_caller.h"
#include "fs/rpc/test_module.h"
#include "testing/clock/clock.h"
#include "testing/eventually.h"
#include "testing/frame_socket.h"
#include "testing/scripted_peer.h"

namespace kivo::fs {
namespace {

using standin::Call;
using standin::Fault;
using standin::Procedures;
using std::chrono::milliseconds;

constexpr int kProgram = 40;
constexpr int kEcho = 1;

// Each test has a scripted server that echoes message and data, and a binding to its port. An
// injected fault changes how the next call is answered, or the next several when a count is given.
class RpcToPeer : public testing::Test {
 protected:
  RpcToPeer() {
    StartModule(0);
    peer_.Serve(kProgram, kEcho, [](Call& call) {
      call.reply.message = call.request.message;
      call.reply.data = call.request.data;
    });
    request_.set_challenge(7);
    binding_ = BindingTo(peer_.port());
  }

  // Echoes a message with some data.
  int Ask(uint32_t timeout = 5) {
    std::string data = "bulk data", back(data.size(), 0);
    const iovec from{data.data(), data.size()}, to{back.data(), back.size()};
    // The same reply object serves many calls; without this a challenge left by an earlier one
    // could pass for an answer.
    reply_.Clear();
    int err = RpcThr::SendRequest(
        binding_, kProgram, kEcho, &request_, &reply_,
        {.requestData = {&from, 1}, .replyData = {&to, 1}, .timeoutSeconds = timeout});
    if (!err) {
      EXPECT_EQ(reply_.challenge(), 7);
      EXPECT_EQ(back, data);
    }
    return err;
  }

  standin::ScriptedPeer peer_;
  RpcBinding* binding_;
  AuthenticationReq request_, reply_;
};

TEST_F(RpcToPeer, ReplyInPiecesLateOrNever) {
  ASSERT_EQ(Ask(), 0);
  for (size_t piece : {1, 2, 7}) {
    peer_.Inject(kProgram, kEcho, Fault::Deliver({.pieceSize = piece}));
    EXPECT_EQ(Ask(), 0);
  }
  peer_.Inject(kProgram, kEcho, Fault::Delay(milliseconds(50)));
  EXPECT_EQ(Ask(), 0);
  // A reply that comes too late disturbs nobody.
  peer_.Inject(kProgram, kEcho, Fault::Delay(milliseconds(2500)), 2);
  // Both calls get the delay of 2.5 seconds. This one may not time out and gets its reply despite
  // a timeout of one second; Ask gives up, and its reply later finds no call waiting. The messages
  // are the thread's own, as Ask uses the fixture's meanwhile.
  std::thread patient([this] {
    AuthenticationReq request, reply;
    EXPECT_EQ(RpcThr::SendRequest(binding_, kProgram, kEcho | kRpcNeverTimesOut, &request, &reply,
                                  {.timeoutSeconds = 1}),
              0);
  });
  EXPECT_EQ(Ask(1), ETIMEDOUT);
  patient.join();
  EXPECT_EQ(Ask(), 0);
  EXPECT_EQ(peer_.connections(), 1);
}

TEST_F(RpcToPeer, Refusals) {
  // Reasons 3 and 4 have errors of their own in GetErrorFromReservedProc; 2 stands for the rest,
  // which become ENOSYS.
  for (auto [reason, err] :
       {std::pair(2, ENOSYS), {3, kErrInvalidTicket}, {4, kErrAuthenticateAgain}}) {
    peer_.Inject(kProgram, kEcho, Fault::Reject(reason));
    EXPECT_EQ(Ask(), err);
    EXPECT_EQ(Ask(), 0);
  }
}

// A caller repeats what was refused, or asks an older procedure instead. So a call that may have
// been carried out must not end like one.
TEST_F(RpcToPeer, OnlyTheRefusedCallIsRefused) {
  standin::ScriptedPeer second({.ip = "127.0.0.2", .port = peer_.port(), .others = &peer_});
  binding_ = BindingTo(peer_.port(), {0x7f000001, 0x7f000002});
  while (second.calls(kProgram, kEcho) < 10) ASSERT_EQ(Ask(), 0);
  peer_.Inject(kProgram, kEcho, Fault::Deliver({.silent = true}));
  const uint64_t before = peer_.calls(kProgram, kEcho);
  // This call stays without a reply, and the server may have carried it out. It must therefore end
  // with a broken connection's error, not with that of the call refused beside it.
  std::thread other([this] {
    AuthenticationReq request, reply;
    EXPECT_EQ(RpcThr::SendRequest(binding_, kProgram, kEcho, &request, &reply), ECONNRESET);
  });
  while (peer_.calls(kProgram, kEcho) == before) std::this_thread::yield();
  peer_.Inject(kProgram, kEcho, Fault::Reject(4));
  EXPECT_EQ(Ask(), kErrAuthenticateAgain);
  other.join();

  // The server asks for a program that this process does not have.
  standin::Frame call;
  // A request takes the place of the reply. The call must end with ECONNRESET: ENOSYS would say
  // that it was refused, though the server did receive it.
  call.header.request = true;
  call.header.program = 501;
  peer_.Inject(kProgram, kEcho, Fault::Deliver({.edit = [&](std::string* frame) {
                 *frame = EncodeFrame(call, standin::Layout::kPlain);
               }}));
  EXPECT_EQ(Ask(), ECONNRESET);
}

TEST_F(RpcToPeer, ConnectionBreaksWithinReply) {
  size_t size = 0;
  // This edit changes nothing; it only notes the length of a whole reply.
  peer_.Inject(kProgram, kEcho,
               Fault::Deliver({.edit = [&](std::string* frame) { size = frame->size(); }}));
  ASSERT_EQ(Ask(), 0);
  // Covers each length short of the whole frame: at 0 nothing of the reply arrives, at size - 1
  // only the last byte is missing.
  for (size_t cut = 0; cut < size; cut++) {
    peer_.Inject(kProgram, kEcho, Fault::Deliver({.cut = cut}));
    ASSERT_EQ(Ask(), ECONNRESET) << cut;
    ASSERT_EQ(Ask(), 0) << cut;
  }
}

TEST_F(RpcToPeer, DamagedReply) {
  size_t size = 0;
  peer_.Inject(kProgram, kEcho,
               Fault::Deliver({.edit = [&](std::string* frame) { size = frame->size(); }}));
  ASSERT_EQ(Ask(), 0);
  // Nothing guards bulk data, nor its length.
  for (size_t at = 4; at < size - 9; at++) {
    for (uint8_t bit : {1, 128}) {
      // A flipped bit leaves the frame's size as it was, so the cut comes after its last byte. A
      // length damaged upwards then meets the end of the connection instead of waiting for more
      // until the timeout.
      peer_.Inject(
          kProgram, kEcho,
          Fault::Deliver({.cut = size, .edit = [=](std::string* frame) { (*frame)[at] ^= bit; }}));
      ASSERT_NE(Ask(), 0) << at;
      ASSERT_EQ(Ask(), 0) << at;
    }
  }
}

// As when somebody mistakes the port.
TEST_F(RpcToPeer, TheLogTellsOfAnotherProtocol) {
  peer_.Inject(kProgram, kEcho, Fault::Deliver({.edit = [](std::string* frame) {
                 *frame = "HTTP/1.1 400 Bad Request\r\n\r\n";
               }}));
  testing::internal::CaptureStderr();
  EXPECT_NE(Ask(), 0);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::HasSubstr(" [127.0.0.1]:" + std::to_string(peer_.port()) +
                                 " speaks another protocol\n"));
}

TEST_F(RpcToPeer, PeerGoesAndComesBack) {
  for (int i = 0; i < 3; i++) {
    ASSERT_EQ(Ask(), 0);
    peer_.Inject(kProgram, kEcho, Fault::Deliver({.silent = true}));
    // Each round brings two calls to the server, the echoed one and the silent one; the refused
    // one never arrives. So the count to wait for is 2, then 4, then 6. Stopping earlier could
    // forestall the silent call.
    std::thread stop([&] {
      while (peer_.calls(kProgram, kEcho) < i * 2u + 2) std::this_thread::yield();
      peer_.Stop();
    });
    EXPECT_EQ(Ask(), ECONNRESET);
    stop.join();
    EXPECT_EQ(Ask(), ECONNREFUSED);
    peer_.Start();
  }
}

// Callers tell their ids. A program makes a new one each time that it starts; a file server keeps
// the one that it was given, which has a high byte.
TEST_F(RpcToPeer, ACallerStartsAnewUnderAnotherId) {
  constexpr uint32_t kIp = 0x7f010001;  // does not count as this host
  standin::ScriptedPeer caller({.ip = "127.1.0.1"});
  std::atomic<uint64_t> id;
  caller.Serve(kProgram, kEcho, [&](Call& call) {
    call.reply.header.myId = id;
    call.reply.message = call.request.message;
    call.reply.data = call.request.data;
  });
  for (const uint64_t first : {uint64_t{1}, uint64_t{1} << 56}) {
    id = first;
    {
      // Here the test itself plays the caller: it connects to this process's server from the
      // caller's address and tells its port and id. The later Ask goes the other way, to that
      // port.
      standin::FrameSocket socket(ConnectFrom(caller.ip(), g_Server[0][0].load()->listenPort()),
                                  standin::Layout::kPlain);
      standin::Frame frame;
      standin::FrameHeader& header = frame.header;
      header.program = EchoProgram::kId;
      header.procedure = EchoProgram::kEcho;
      header.request = true;
      header.port = caller.port();
      header.ipv4 = {kIp};
      header.myId = id;
      ASSERT_EQ(socket.Send(frame), 0);
      // The reply shows that the server has read the header, so the binding asked for next already
      // knows the id.
      ASSERT_EQ(socket.Receive(&frame), 0);
      binding_ = BindingTo(caller.port(), {kIp});
    }
    int err;
    while ((err = Ask()) == ECONNRESET) continue;  // sent just before the end was noticed
    EXPECT_EQ(err, 0);
    // From 1 to 2 counts as a restart and is accepted; from 1 << 56 to the next number is not,
    // since an id with a high byte is one that its owner keeps.
    id++;
    EXPECT_EQ(Ask(), first == 1 ? 0 : ECONNRESET);
  }

  // Whoever names the server's id gets no other one.
  RpcBindingRequest named;
  named.add_ip()->set_host(kIp);
  named.set_port(caller.port());
  // After the loop the caller answers with (1 << 56) + 1, while the binding asks for (1 << 56) +
  // 2, so the ids cannot match.
  named.set_peerid(id + 1);
  named.set_flags(8);
  binding_ = RpcBinding::GetBindingTo(named);
  EXPECT_EQ(Ask(), ECONNRESET);
}

TEST_F(RpcToPeer, SeveralAddresses) {
  standin::ScriptedPeer second({.ip = "127.0.0.2", .port = peer_.port(), .others = &peer_});
  binding_ = BindingTo(peer_.port(), {0x7f000001, 0x7f000002, 0x7f000003});  // nobody at the third
  while (second.calls(kProgram, kEcho) < 10) ASSERT_EQ(Ask(), 0);
  EXPECT_GT(peer_.calls(kProgram, kEcho), 0u);

  // While one is left, calls go there. At most one finds out that the other has gone.
  second.Stop();
  // One call may still be sent on the connection whose end has not been noticed; the other nine
  // must go to the server that is left.
  int failed = 0;
  for (int i = 0; i < 10; i++) failed += Ask() != 0;
  EXPECT_LE(failed, 1);
}

// Servers that do anything but answer wrongly, and come and go. Each call ends, and what it was
// lent is its caller's again; the sanitizers see to that.
TEST_F(RpcToPeer, CallsEndWhateverHappens) {
  constexpr int kThreads = 8;
  standin::ScriptedPeer second({.ip = "127.0.0.2", .port = peer_.port(), .others = &peer_});
  binding_ = BindingTo(peer_.port(), {0x7f000001, 0x7f000002});
  peer_.Serve(kProgram, kEcho, [](Call& call) {
    static std::atomic<unsigned> calls;
    // Several faults may meet in one call: n = 0 is hit by all five conditions, n = 132 by the
    // first two. For n = 13 the pieces have 1 + 91 = 92 bytes, and for n = 14 the cut comes at
    // 13958.
    const unsigned n = calls++;
    call.reply.message = call.request.message;
    call.reply.data = call.request.data;
    if (n % 11 == 0) call.delivery.silent = true;
    if (n % 12 == 0) call.delivery.delay = milliseconds(n % 1500);
    if (n % 13 == 0) call.delivery.pieceSize = 1 + n * 7 % 5000;
    if (n % 14 == 0) call.delivery.cut = n * 997 % 100000;
    if (n % 15 == 0) std::this_thread::sleep_for(milliseconds(n % 1200));  // the socket fills up
  });
  std::atomic<int> good = 0, callers = kThreads;
  std::vector<std::jthread> threads;
  for (int t = 0; t < kThreads; t++) {
    threads.emplace_back([&, t] {
      std::mt19937 random(t);
      for (int i = 0; i < 30; i++) {
        // About two in three calls carry less than 2000 bytes, the others up to 399999. The letter
        // changes with each call, so data from the call before would show.
        std::string data(random() % 3 ? random() % 2000 : random() % 400000, 'a' + i % 26);
        std::string back(data.size(), 0);
        const iovec from{data.data(), data.size()}, to{back.data(), back.size()};
        AuthenticationReq request, reply;
        request.set_challenge(random());
        if (RpcThr::SendRequest(
                binding_, kProgram, kEcho, &request, &reply,
                {.requestData = {&from, 1}, .replyData = {&to, 1}, .timeoutSeconds = 1})) {
          continue;
        }
        good++;
        EXPECT_EQ(reply.challenge(), request.challenge());
        // Compared within EXPECT_TRUE, so a failure does not print hundreds of thousands of bytes.
        EXPECT_TRUE(back == data);
      }
      callers--;
    });
  }
  // Keeps breaking connections until the last caller is done: the two servers' in turn, and in
  // each fifth round the client's own too. The pauses run 0, 37, 74 up to 185 ms, then 22.
  for (int i = 0; callers > 0; i++) {
    std::this_thread::sleep_for(milliseconds(i * 37 % 200));
    (i % 2 ? second : peer_).CloseConnections();
    if (i % 5 == 0) RpcThr::CloseBinding(binding_);
  }
  EXPECT_GT(good, 0);
}

TEST_F(RpcToPeer, StoppedCallsEndAndDisturbNoOther) {
  ASSERT_EQ(Ask(), 0);
  const auto stopped = [this](const RpcCallOptions& options) {
    return RpcThr::SendRequest(binding_, kProgram, kEcho | kRpcNeverTimesOut, &request_, &reply_,
                               options);
  };
  std::atomic<bool> stop = false;
  peer_.Inject(kProgram, kEcho, Fault::Deliver({.silent = true}));
  std::jthread owner([&] {
    std::this_thread::sleep_for(milliseconds(50));
    stop = true;
  });
  EXPECT_EQ(stopped({.stop = &stop}), ECANCELED);
  EXPECT_EQ(stopped({.stop = &stop}), 0) << "its reply is quicker than the look at the flag";
  EXPECT_EQ(Ask(), 0);
  // A stopped call gives up only itself: the connection it was sent on carries the later calls.
  EXPECT_EQ(peer_.connections(), 1);
}

TEST_F(RpcToPeer, TellsHowLongMemoryIsLent) {
  ASSERT_EQ(Ask(), 0);
  // Returns the loan of a call that ended before its reply. The same procedure flag and timeout
  // waited 2.5 seconds in ReplyInPiecesLateOrNever; with a loan asked for, the call returns
  // ETIMEDOUT instead, and the loan tells when its memory is free again.
  const auto lend = [this](Fault fault) {
    peer_.Inject(kProgram, kEcho, std::move(fault));
    std::shared_ptr<const RpcLoan> loan;
    EXPECT_EQ(RpcThr::SendRequest(binding_, kProgram, kEcho | kRpcNeverTimesOut, &request_, &reply_,
                                  {.timeoutSeconds = 1, .loan = &loan}),
              ETIMEDOUT);
    return loan;
  };
  const auto late = lend(Fault::Delay(milliseconds(2000)));
  EXPECT_TRUE(binding_->IsLateWithLoan());
  EXPECT_TRUE(Eventually([&] { return late->IsOver(); }));
  EXPECT_FALSE(binding_->IsLateWithLoan());

  lend(Fault::Ignore());
  RpcThr::CloseBinding(binding_);
  ASSERT_EQ(Ask(), 0);
  EXPECT_FALSE(binding_->IsLateWithLoan()) << "no answer can come any more";

  peer_.Inject(kProgram, kEcho, Fault::Ignore(), 5);
  for (int i = 0; i < 5; ++i) {
    const std::atomic<bool> stop = true;
    std::shared_ptr<const RpcLoan> loan;
    EXPECT_EQ(RpcThr::SendRequest(binding_, kProgram, kEcho | kRpcNeverTimesOut, &request_, &reply_,
                                  {.loan = &loan, .stop = &stop}),
              ECANCELED);
  }
  ASSERT_EQ(Ask(), 0);
  EXPECT_FALSE(binding_->IsLateWithLoan()) << "their caller had no patience";
  AdvanceClock(std::chrono::hours(1));
  ASSERT_EQ(Ask(), 0);
  EXPECT_TRUE(binding_->IsLateWithLoan()) << "it has lost too many";
  RpcThr::CloseBinding(binding_);

  // This loan stays open over several steps: an answer to a later call, an hour, and a closed
  // binding each leave it unfinished, because none proves that the peer has stopped using the
  // memory.
  const auto lost = lend(Fault::Ignore());
  ASSERT_EQ(Ask(), 0);
  EXPECT_TRUE(binding_->IsLateWithLoan()) << "the peer may have begun with the others";
  AdvanceClock(std::chrono::hours(1));
  EXPECT_TRUE(binding_->IsLateWithLoan()) << "it may be frozen since then";
  ASSERT_EQ(Ask(), 0);
  EXPECT_FALSE(binding_->IsLateWithLoan());
  EXPECT_FALSE(lost->IsOver()) << "a disk may hang for days";
  RpcThr::CloseBinding(binding_);
  AdvanceClock(std::chrono::hours(1));
  EXPECT_FALSE(lost->IsOver()) << "it may be frozen since then";
  ASSERT_EQ(Ask(), 0);

  // Once the peer refuses connections, the time until a loan ends depends on its history: a minute
  // is enough for this new one, the older one needs the further hour.
  const auto gone = lend(Fault::Ignore());
  peer_.Stop();
  EXPECT_TRUE(Eventually([&] { return Ask() == ECONNREFUSED; }));
  for (const auto& loan : {lost, gone}) EXPECT_FALSE(loan->IsOver()) << "it may be at work on it";
  AdvanceClock(std::chrono::minutes(1));
  EXPECT_TRUE(gone->IsOver());
  EXPECT_FALSE(lost->IsOver()) << "it was at work then";
  AdvanceClock(std::chrono::hours(1));
  EXPECT_TRUE(lost->IsOver());
}

// As if the socket's host had lost its power: nothing is acknowledged any more.
int DropAllThatComes(int socket) {
  // A program of one instruction that returns 0, the number of bytes to keep of a packet. Linux
  // runs it before TCP handles the segment, so the sender gets no acknowledgement.
  sock_filter nothing = {BPF_RET | BPF_K, 0, 0, 0};
  const sock_fprog program = {.len = 1, .filter = &nothing};
  return setsockopt(socket, SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program);
}

TEST_F(RpcToPeer, CallsWithoutATimeoutEndWithTheHost) {
  if (DropAllThatComes(UniqueFd(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)).get()) != 0) {
    GTEST_SKIP() << "this user may not filter what a socket gets";
  }
  RpcBinding::timeoutSeconds_ = 2;
  for (const int callers : {1, 2}) {  // the second call is never acknowledged
    sockaddr_storage address;
    socklen_t size = standin::SocketAddress("127.0.0.1", 0, &address);
    const UniqueFd listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(bind(listener.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
    ASSERT_EQ(listen(listener.get(), 1), 0);
    getsockname(listener.get(), reinterpret_cast<sockaddr*>(&address), &size);
    binding_ = BindingTo(ntohs(reinterpret_cast<sockaddr_in*>(&address)->sin_port));
    const auto call = [this] {
      AuthenticationReq request, reply;
      EXPECT_EQ(
          RpcThr::SendRequest(binding_, kProgram, kEcho | kRpcNeverTimesOut, &request, &reply),
          ETIMEDOUT);
    };
    std::jthread first(call);
    // Waits until the first request has arrived, so the host appears to die while it is at work on
    // it.
    const UniqueFd server(accept(listener.get(), nullptr, nullptr));
    char request[1000];
    ASSERT_GT(recv(server.get(), request, sizeof request, 0), 0);
    ASSERT_EQ(DropAllThatComes(server.get()), 0);
    if (callers == 2) call();
    first.join();
  }
}

// However many wait for it.
TEST_F(RpcToPeer, TheLogTellsOnceOfAPeerThatIsSilent) {
  RpcBinding::timeoutSeconds_ = 12;
  constexpr int kSilence = 2;
  peer_.Inject(Procedures::kAny, kSilence, Fault::Ignore(), Procedures::kAlways);
  // A backlog of 0 leaves room for one connection, which the second socket takes and nobody
  // accepts. Linux then drops further attempts instead of refusing them, so the client is left
  // waiting for a connection.
  const UniqueFd full(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));  // takes one connection
  const UniqueFd only(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  sockaddr_storage address;
  socklen_t size = standin::SocketAddress("127.0.0.1", 0, &address);
  auto* const place = reinterpret_cast<sockaddr*>(&address);
  ASSERT_EQ(bind(full.get(), place, size), 0);
  ASSERT_EQ(listen(full.get(), 0), 0);
  ASSERT_EQ(getsockname(full.get(), place, &size), 0);
  ASSERT_EQ(connect(only.get(), place, size), 0);
  RpcBinding* const unreachable =
      BindingTo(ntohs(reinterpret_cast<sockaddr_in*>(&address)->sin_port));

  const struct {
    const char* name;
    RpcBinding* server;
    int program;
    bool answersOthers;
    const char* missing;  // none: the log says nothing
  } cases[] = {{"silent", binding_, kProgram, false, "answer from"},
               {"silent again", binding_, kProgram, false, "answer from"},
               {"unreachable", unreachable, kProgram, false, "connection to"},
               {"answers others", binding_, kProgram, true, nullptr},
               {"holds a fetch", binding_, SkarelServerProgramId, false, nullptr}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // An answer between the cases ends the earlier silence, so the second silent case has to be
    // reported again.
    ASSERT_EQ(Ask(), 0);
    testing::internal::CaptureStderr();
    std::atomic<int> waiting = 20;
    std::vector<std::jthread> callers;
    // The count is read once, before the first thread starts, so 20 are started even if some have
    // already finished.
    for (int i = waiting; i > 0; --i) {
      callers.emplace_back([&] {
        AuthenticationReq request, reply;
        EXPECT_EQ(RpcThr::SendRequest(c.server, c.program, kSilence, &request, &reply), ETIMEDOUT);
        --waiting;
      });
    }
    while (waiting > 0) {
      AdvanceClock(milliseconds(100));
      if (c.answersOthers) {
        EXPECT_EQ(Ask(), 0);
      }
    }
    const std::string log = testing::internal::GetCapturedStderr();
    std::vector<std::string> told;
    std::istringstream lines(log);
    for (std::string line; std::getline(lines, line);) {
      // Cuts off what the logger puts in front. Twenty callers wait, yet at most a single line is
      // expected.
      if (line.ends_with(" for 10 seconds")) told.push_back(line.substr(line.find("No ")));
    }
    std::vector<std::string> expected;
    if (c.missing) {
      expected = {std::string("No ") + c.missing + ' ' + c.server->GetPeerSockAddr() +
                  " for 10 seconds"};
    }
    EXPECT_EQ(told, expected) << log;
  }
}

TEST_F(RpcToPeer, ConnectsAnewAfterALongRest) {
  // One unit is 100 ms, so the rest of 150 ms below is too long for the old connection.
  RpcBinding::inactiveThreshold100Millis_ = 1;
  ASSERT_EQ(Ask(), 0);
  std::this_thread::sleep_for(milliseconds(150));
  EXPECT_EQ(Ask(), 0);
  EXPECT_EQ(peer_.connections(), 2);
}

}  // namespace
}  // namespace kivo::fs
