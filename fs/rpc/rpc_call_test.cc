// Modules of one process call each other over real sockets.
#include "fs/rpc/rpc_call.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <numeric>
#include <thread>

#include "fs/common/errors.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/test_module.h"
#include "testing/eventually.h"

namespace kivo::fs {
namespace {

constexpr auto kEcho = EchoProgram::kEcho;
constexpr auto kId = EchoProgram::kId;

// Byte i holds (i + 1) modulo 256, so the pattern repeats every 256 bytes. Pieces of 997 bytes do
// not line up with that, and swapped ones show up in a comparison.
std::string Pattern(size_t size) {
  std::string bytes(size, 0);
  std::iota(bytes.begin(), bytes.end(), 1);
  return bytes;
}

// Cuts the bytes into buffers of at most that size.
std::vector<iovec> Cut(std::string* bytes, size_t size) {
  std::vector<iovec> pieces;
  for (size_t at = 0; at < bytes->size(); at += size) {
    pieces.push_back({bytes->data() + at, std::min(size, bytes->size() - at)});
  }
  return pieces;
}

class RpcCall : public testing::Test {
 protected:
  // Runs before the first test of the suite, because CallsToItself and BothWays take the port of
  // module 0 from g_Server without starting it.
  static void SetUpTestSuite() { StartModule(0); }

  AuthenticationReq request_, reply_;
};

TEST_F(RpcCall, SmallCalls) {
  RpcBinding* server = BindingTo(StartModule(1));
  for (int i = 1; i < 100; i++) {
    // reply_ still holds the previous number, or 0 at first, so a reply that was never filled in
    // fails the comparison.
    request_.set_challenge(i);
    ASSERT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_), 0);
    ASSERT_EQ(reply_.challenge(), i);
  }
  EXPECT_EQ(RpcThr::SendRequest(server, kId, EchoProgram::kReject, &request_, &reply_), ENOSYS);
  // The timeout is given because 0 would mean the binding's own. The call after it shows that a
  // lost reply does not spoil the binding.
  EXPECT_EQ(RpcThr::SendRequest(server, kId, EchoProgram::kSilence, &request_, &reply_,
                                {.timeoutSeconds = 1}),
            ETIMEDOUT);
  EXPECT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_), 0);
  // The server closes the connection over a program that it does not know.
  EXPECT_EQ(RpcThr::SendRequest(server, 501, kEcho, &request_, &reply_), ECONNRESET);
  // The binding outlives its connection: the same pointer serves again after the reset.
  EXPECT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_), 0);
}

TEST_F(RpcCall, BulkDataTravelsBothWays) {
  RpcBinding* server = BindingTo(StartModule(1));
  for (size_t size : {1, 1536, 1537, 65536, 3 << 20}) {
    for (size_t piece : {size, size / 3 + 1, size_t{997}}) {
      std::string sent = Pattern(size), received(size, 0);
      // The receiving side is cut elsewhere than the sending side, so data has to cross buffer
      // borders. With 1536 bytes and pieces of 997, it leaves as 997 + 539 and lands in 1038 +
      // 498. For size 1 and piece 997 the unsigned subtraction wraps to a huge number, which
      // simply yields one buffer of one byte.
      std::vector<iovec> from = Cut(&sent, piece), to = Cut(&received, size - piece / 2);
      ASSERT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_,
                                    {.requestData = from, .replyData = to}),
                0)
          << size << " in pieces of " << piece;
      ASSERT_TRUE(sent == received) << size << " in pieces of " << piece;
    }
  }
}

// Callers may bring the request serialized, take the reply so, and give buffers when they know how
// many they need.
TEST_F(RpcCall, SerializedMessagesAndLateBuffers) {
  RpcBinding* server = BindingTo(StartModule(1));
  request_.set_challenge(7);
  request_.set_exchangeid(100000);  // bytes of data in the reply
  std::string bytes = request_.SerializeAsString(), back;
  const iovec serialized{bytes.data(), bytes.size()};
  // With no request message, the single vector is taken as the serialized request. With no reply
  // message, replyBytes gets the reply unparsed.
  RpcCallOptions options{.requestData = {&serialized, 1}, .replyBytesArg = &back};
  options.replyBytes = [](int length, const uint8_t* bytes, void* back) {
    static_cast<std::string*>(back)->assign(bytes, bytes + length);
  };
  EXPECT_EQ(RpcThr::SendRequest(server, kId, kEcho, nullptr, nullptr, options), 0);
  EXPECT_EQ(back, bytes);

  // The span that iovSetup returns refers to this buffer, so it must live until the call has
  // ended. An iovec local to the callback would be gone before the data is read.
  struct Late {
    std::string data;
    iovec buffer;
  } late;
  // The assignment resets every other field too, so nothing of the serialized call above carries
  // over.
  options = {.iovSetupArg = &late};
  options.iovSetup = [](void* arg, uint32_t length, bool) -> std::span<const iovec> {
    auto* late = static_cast<Late*>(arg);
    late->data.resize(length);
    // Set only after the resize, which may move the string's storage.
    late->buffer = {late->data.data(), length};
    return {&late->buffer, 1};
  };
  EXPECT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_, options), 0);
  EXPECT_EQ(late.data, std::string(100000, 'd'));

  // What does not fit is lost, the connection is not.
  std::string small(10, 0);
  const iovec buffer{small.data(), small.size()};
  options = {.replyData = {&buffer, 1}};
  // 100000 bytes come for a buffer of 10: the first 10 are delivered, and the call still fails.
  // Having no buffer at all, as in the next call, fails likewise.
  EXPECT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_, options), EPROTO);
  EXPECT_EQ(small, std::string(10, 'd'));
  EXPECT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_), EPROTO);
  request_.clear_exchangeid();
  EXPECT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_), 0);
}

TEST_F(RpcCall, CallsToItself) {
  RpcBinding* self = BindingTo(g_Server[0][0].load()->listenPort());
  std::string sent = Pattern(5000), received(5000, 0);
  const iovec from{sent.data(), sent.size()}, to{received.data(), received.size()};
  const RpcCallOptions options{.requestData = {&from, 1}, .replyData = {&to, 1}};
  request_.set_challenge(7);
  EXPECT_EQ(RpcThr::SendRequest(self, kId, kEcho, &request_, &reply_, options), 0);
  EXPECT_EQ(reply_.challenge(), 7);
  EXPECT_EQ(received, sent);
  EXPECT_EQ(RpcThr::SendRequest(self, kId, EchoProgram::kReject, &request_, &reply_), ENOSYS);
  // Over a connection the same unknown program ends with ECONNRESET, see SmallCalls; here there is
  // a plain ENOSYS.
  EXPECT_EQ(RpcThr::SendRequest(self, 501, kEcho, &request_, &reply_), ENOSYS);

  const std::string huge(16 << 20, 0);
  const iovec tooMuch{const_cast<char*>(huge.data()), huge.size()};
  EXPECT_EQ(RpcThr::SendRequest(self, kId, kEcho, nullptr, &reply_, {.requestData = {&tooMuch, 1}}),
            ENOSYS);

  // Whoever would have to serve the call cannot wait for it.
  EXPECT_EQ(RpcThr::RunOnModule(
                0, [&] { return RpcThr::SendRequest(self, kId, kEcho, &request_, &reply_); }),
            EDEADLK);
}

// A server that calls in its turn is known already.
TEST_F(RpcCall, BothWays) {
  const uint16_t ports[] = {g_Server[0][0].load()->listenPort(), StartModule(1)};
  RpcPeer* peers[2];
  for (int module : {0, 1}) {
    RpcBindingRequest request;
    for (const IpAddr& ip : RpcThr::GetLocalIpAddresses()) ip.toIPAddress(request.add_ip());
    if (request.ip_size() == 0) GTEST_SKIP() << "this host has no address but loopback ones";
    // Each module is pointed at the other: module 0 gets ports[1], module 1 gets ports[0].
    request.set_port(ports[1 - module]);
    request.set_serverid(module);
    peers[module] = static_cast<RpcPeer*>(RpcBinding::GetBindingTo(request));
  }
  // Taken before either call. One count does for both peers, since both requests list the same
  // local addresses; a caller taken for a stranger could add to them.
  const size_t addresses = peers[0]->addresses_.size();
  for (RpcPeer* peer : peers) {
    EXPECT_EQ(RpcThr::SendRequest(peer, kId, kEcho, &request_, &reply_), 0);
  }
  EXPECT_EQ(peers[0]->addresses_.size(), addresses);
  EXPECT_EQ(peers[1]->addresses_.size(), addresses);
}

TEST_F(RpcCall, TenThousandInFlight) {
  constexpr int kThreads = 32, kCalls = 320;
  RpcBinding* server = BindingTo(StartModule(1));
  struct Call {
    std::atomic<int>* left;
    AuthenticationReq request, reply;
    int err = -1;

    // err is stored before the counter drops, because the test reads all results as soon as left
    // is 0.
    static void Done(void* arg, int err) {
      auto* call = static_cast<Call*>(arg);
      call->err = err;
      --*call->left;
    }
  };
  std::atomic<int> left = kThreads * kCalls;
  // Has its full size from the start, 32 * 320 = 10240. The calls keep pointers to the elements,
  // so it must not grow.
  std::vector<Call> calls(left);
  std::vector<std::jthread> threads;
  for (int i = 0; i < kThreads; i++) {
    threads.emplace_back([&, i] {
      // Each thread has a slice of its own, thread 1 the calls 320 to 639, so that no element is
      // shared between threads.
      for (int j = i * kCalls; j < (i + 1) * kCalls; j++) {
        calls[j].left = &left;
        calls[j].request.set_challenge(j);
        RpcThr::SendRequest(server, kId, kEcho, &calls[j].request, &calls[j].reply, Call::Done,
                            &calls[j]);
      }
    });
  }
  while (left > 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  for (size_t i = 0; i < calls.size(); i++) {
    ASSERT_EQ(calls[i].err, 0);
    ASSERT_EQ(calls[i].reply.challenge(), i);
  }
}

// They send in the place of the RPC thread, look for their replies or sleep, and wake each other.
TEST_F(RpcCall, ManyThreadsWaitAtOnce) {
  RpcBinding* server = BindingTo(StartModule(1));
  for (int callers : {1, 2, 16}) {
    // Leaving this scope joins the threads, so one group is done before the next, larger one
    // starts.
    std::vector<std::jthread> threads;
    for (int i = 0; i < callers; i++) {
      threads.emplace_back([=] {
        AuthenticationReq request, reply;
        // ShortWait counts per thread and looks for an answer only after 16 quick calls in a row.
        // A new thread starts at zero, and 1000 calls leave room for both ways of waiting.
        for (int call = 1; call <= 1000; call++) {
          // Differs for every call of a group, so a reply that reaches the wrong caller is
          // noticed.
          request.set_challenge(i * 1000 + call);
          ASSERT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request, &reply), 0);
          ASSERT_EQ(reply.challenge(), request.challenge());
        }
      });
    }
  }
}

// A host may cancel a thread that starts a call. The call goes on, and so does the module.
TEST_F(RpcCall, FromACancelledThread) {
  RpcBinding* server = BindingTo(StartModule(1));
  std::atomic<int> answered = 0;
  const auto done = [](void* answered, int err) {
    *static_cast<std::atomic<int>*>(answered) += err == 0;
  };
  for (int calls = 1; calls <= 2; calls++) {  // the first one opens the connection
    std::thread([&] {
      // Cancellation is deferred by default: the request stays pending, and takes effect at the
      // first cancellation point that the thread reaches. What the call needs at its end is on the
      // heap, not on this thread's stack.
      pthread_cancel(pthread_self());
      RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_, done, &answered);
    }).join();
    // Only successes are counted, so a failed call shows as a timeout here. Waiting also keeps the
    // two rounds from using request_ and reply_ at once.
    ASSERT_TRUE(Eventually([&] { return answered == calls; })) << calls;
  }
}

TEST_F(RpcCall, FromADispatcherQueue) {
  RpcBinding* server = BindingTo(StartModule(1));
  // Done must run on the queue that the call was started from, so this thread first takes one and
  // then dispatches it below.
  GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_FS);
  struct Caller {
    RpcBinding* server;
    AuthenticationReq request = {}, reply = {};
    RpcWorkArea wa = {};
    int calls = 0;

    void Send() { server->SendRequest(kId, kEcho, &request, &reply, Done, this, &wa); }
    static void Done(void* arg, int err) {
      auto* self = static_cast<Caller*>(arg);
      ASSERT_EQ(err, 0);
      ASSERT_EQ(GlobalDispatch::GetMyQid(), GlobalDispatch::CpuQ_FS);
      if (++self->calls < 100) self->Send();  // the record can serve again
    }
  } caller{.server = server};
  // Starts the first call only; each of the other 99 is sent from Done of the one before. The
  // caller lives on this stack, so the loop below must last until the final call has ended.
  caller.Send();
  while (caller.calls < 100) GlobalDispatch::Dispatch(false);
}

TEST_F(RpcCall, ServedByAnotherThread) {
  RpcBinding* server = BindingTo(StartModule(1));
  RpcThr::ExportProgram(new RpcProgram(600), 1);
  std::thread serve([] {
    auto [client, call] = RpcThr::FetchNewCall(1);
    std::string data(RpcBinding::GetGetdataLen(call), 0);
    const iovec buffer{data.data(), data.size()};
    EXPECT_EQ(RpcThr::GetData(client, call, {&buffer, 1}), 0);
    AuthenticationReq reply;
    reply.set_challenge(8);
    // Sends the fetched bytes back from the same buffer, which is why the client can compare what
    // it received with what it sent.
    EXPECT_EQ(RpcThr::SendReply(client, call, &reply, {&buffer, 1}), 0);

    std::tie(client, call) = RpcThr::FetchNewCall(1);
    // Closing before the reply gives both ends their error: the waiting client gets ECONNRESET,
    // the reply ESTALE.
    RpcThr::CloseBinding(client);
    EXPECT_EQ(RpcThr::SendReply(client, call, &reply), ESTALE);  // nobody is there any more
  });
  std::string sent = Pattern(100000), received(100000, 0);
  const iovec from{sent.data(), sent.size()}, to{received.data(), received.size()};
  EXPECT_EQ(RpcThr::SendRequest(server, 600, 1, &request_, &reply_,
                                {.requestData = {&from, 1}, .replyData = {&to, 1}}),
            0);
  EXPECT_EQ(reply_.challenge(), 8);
  EXPECT_TRUE(received == sent);
  EXPECT_EQ(RpcThr::SendRequest(server, 600, 1, &request_, &reply_), ECONNRESET);
  // Must follow the second call, since the thread waits in FetchNewCall for it.
  serve.join();
}

// Not part of the RpcCall fixture, whose set-up would start module 0 before the fork. Here each
// process starts its own.
TEST(RpcProcesses, CallEachOther) {
  int ports[2][2];  // a pipe to each process
  ASSERT_EQ(pipe(ports[0]) + pipe(ports[1]), 0);
  const pid_t child = fork();  // before any module runs
  // Without it, a parent that dies early would leave the child in pause() for good.
  if (child == 0) prctl(PR_SET_PDEATHSIG, SIGKILL);
  // The parent is 0 and the child 1. Each reads from the pipe with its own number and writes to
  // the other's.
  const int me = child == 0, other = 1 - me;
  uint16_t port = StartModule(0);
  EXPECT_EQ(write(ports[other][1], &port, sizeof port), 2);
  // Blocks until the other process listens, and replaces the own port by the peer's.
  EXPECT_EQ(read(ports[me][0], &port, sizeof port), 2);
  AuthenticationReq request, reply;
  request.set_challenge(7);
  int err = RpcThr::SendRequest(BindingTo(port), kId, kEcho, &request, &reply);
  if (child == 0) {
    // The parent does not see a failed check in the child, so the child's result travels through
    // the pipe.
    EXPECT_EQ(write(ports[other][1], &err, sizeof err), 4);
    pause();  // serves until the parent has done with it
  }
  EXPECT_EQ(err, 0);
  EXPECT_EQ(reply.challenge(), 7);
  // Also tells that the child's call is over; only then may the child be killed.
  EXPECT_EQ(read(ports[me][0], &err, sizeof err), 4);
  EXPECT_EQ(err, 0);
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
}

}  // namespace
}  // namespace kivo::fs
