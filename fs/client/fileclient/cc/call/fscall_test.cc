#include "fs/client/fileclient/cc/call/fscall.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/call/async_events.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/gtrace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/eventually.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::KivoHome;
using standin::StandInCluster;

// Its text form, 2049.16.2, is what the log search for refusals looks for.
const Fid kRoot(2049, 16, 2);

int Getattr(KivClient& client, bool forceSoftMount = false) {
  GetattrRequest request;
  GetattrResponse response;
  kRoot.Put(request.mutable_node());
  // The last two values are isUpdate and forceSoftMount, given by position. Both are bool, so a
  // new order of the fields in FsCall would still compile here and change the meaning.
  return CallFileServer(client, {GetattrProc, "GetattrProc", kRoot, false, forceSoftMount},
                        &request, &response);
}

// Asks for the newer procedure; whether that or MkdirProc goes out depends on what the client has
// learned of its servers.
int Mkdir(KivClient& client, const char* name) {
  MkdirRequest request;
  MkdirResponse response;
  kRoot.Put(request.mutable_parent());
  request.set_name(name);
  request.mutable_sattr()->set_mode(0755);
  return CallFileServer(client, {MkdirSUProc, "MkdirSUProc", kRoot, true}, &request, &response);
}

// Members are built in this order and destroyed in reverse: the home takes the cluster's address,
// so the cluster must come first.
class CallFileServerTest : public testing::Test {
 protected:
  // Faults are used up one by one, in the order in which they were queued, so two calls in a row
  // make a sequence.
  void Fail(int procedure, Fault fault, int times = 1) {
    cluster.Inject(FileServerProgramId, procedure, fault, times);
  }
  // Counts refused calls too, as the test of the old procedures relies on.
  uint64_t calls(int procedure) { return cluster.calls(FileServerProgramId, procedure); }

  StandInCluster cluster{{.servers = 2, .replicas = 2}};
  KivoHome home{{&cluster}};
  const std::shared_ptr<KivClient> client = OpenTestClient();
  FakeClock clock;
};

using Sleeps = std::vector<int64_t>;

TEST_F(CallFileServerTest, TriesAgainAsTheServersWish) {
  EXPECT_EQ(Getattr(*client), 0);
  EXPECT_EQ(clock.TakeSleeps(), Sleeps{});

  // Three refusals, three growing waits, and the fourth try succeeds.
  Fail(GetattrProc, Fault::Status(kErrServerRetry), 3);
  EXPECT_EQ(Getattr(*client), 0);
  EXPECT_EQ(clock.TakeSleeps(), (Sleeps{1000, 2000, 3000}));

  // The same three refusals use up the three tries of a soft mount. That leaves two waits, which
  // do not grow, and the caller gets EAGAIN in place of the internal code.
  Fail(GetattrProc, Fault::Status(kErrServerRetry), 3);
  EXPECT_EQ(Getattr(*client, /*forceSoftMount=*/true), EAGAIN);
  EXPECT_EQ(clock.TakeSleeps(), (Sleeps{1000, 1000}));

  // The first ESTALE is worth another try at once, a second one is final. Had either call slept,
  // the first check of sleeps in the loop below would show it.
  Fail(GetattrProc, Fault::Status(ESTALE));
  EXPECT_EQ(Getattr(*client), 0);
  Fail(GetattrProc, Fault::Status(ESTALE), 2);
  EXPECT_EQ(Getattr(*client), ESTALE);
  for (const int times : {1, 2}) {  // the file may have moved while its server was busy
    Fail(GetattrProc, Fault::Status(kErrServerRetry));
    Fail(GetattrProc, Fault::Status(ESTALE), times);
    EXPECT_EQ(Getattr(*client), times == 1 ? 0 : ESTALE);
    EXPECT_EQ(clock.TakeSleeps(), Sleeps{1000});
  }
  // A negative status comes out as its positive code. INT_MIN has no positive counterpart in an
  // int, so it becomes EIO.
  for (const auto& [status, err] : {std::pair(EACCES, EACCES), {-EACCES, EACCES}, {INT_MIN, EIO}}) {
    Fail(GetattrProc, Fault::Status(status));
    EXPECT_EQ(Getattr(*client), err);
  }
  EXPECT_EQ(clock.TakeSleeps(), Sleeps{});
}

TEST_F(CallFileServerTest, AnOutageIsTwoLinesInTheLogOfEachServer) {
  ASSERT_EQ(Getattr(*client), 0);
  testing::internal::CaptureStderr();
  Fail(GetattrProc, Fault::Drop(), 3);
  // Uses up all three drops, so none is left over for the next call. IsFirst in handle_reply.cc is
  // false for a soft request, which keeps its failures out of the error lines.
  EXPECT_NE(Getattr(*client, /*forceSoftMount=*/true), 0);  // has no line, and takes nobody's
  Fail(GetattrProc, Fault::Drop(), 3);
  EXPECT_EQ(Getattr(*client), 0);
  Fail(GetattrProc, Fault::Drop(), 24);
  std::vector<std::future<int>> callers(12);  // in which an outage can end and begin anew
  for (auto& caller : callers) {
    caller = std::async(std::launch::async, [&] { return Getattr(*client); });
  }
  for (auto& caller : callers) EXPECT_EQ(caller.get(), 0);
  // GetCapturedStderr ends the capture, so the trace has to be dumped before it.
  GT.load()->Dump();
  const std::string log = testing::internal::GetCapturedStderr();
  const auto count = [&](const std::string& text) {
    int found = 0;
    for (size_t at = log.find(text); at != log.npos; at = log.find(text, at + 1)) ++found;
    return found;
  };
  // The single caller's outage gives one line. The bound leaves room for two more from the twelve
  // callers, whose drops may be split by an answer in between.
  EXPECT_TRUE(count("failed with err") >= 1 && count("failed with err") <= 3) << log;
  EXPECT_TRUE(count("answers again") >= 1 && count("answers again") <= 3) << log;
}

TEST_F(CallFileServerTest, ARefusalThatDoesNotEndIsALineAMinuteForAll) {
  ASSERT_EQ(Getattr(*client), 0);
  testing::internal::CaptureStderr();
  Fail(GetattrProc, Fault::Status(kErrServerRetry), 200);
  const uint64_t begin = NowMillis();
  std::vector<std::future<int>> callers(20);
  for (auto& caller : callers) {
    caller = std::async(std::launch::async, [&] { return Getattr(*client); });
  }
  for (auto& caller : callers) EXPECT_EQ(caller.get(), 0);
  // Whole minutes on the client's clock. If 150'000 ms have passed this is 2, and up to 3 lines
  // are allowed, the extra one for the minute that has only begun.
  const uint64_t minutes = (NowMillis() - begin) / 60'000;
  GT.load()->Dump();
  const std::string log = testing::internal::GetCapturedStderr();
  uint64_t lines = 0;
  for (size_t at = 0;
       (at = log.find("GetattrProc fid 2049.16.2 is tried again and again, 127.0.0.1:", at)) !=
       log.npos;
       ++at) {
    ++lines;
  }
  EXPECT_GE(lines, 1u) << log;
  EXPECT_LE(lines, minutes + 1) << log;
}

TEST_F(CallFileServerTest, OldServersGetOldProcedures) {
  // One rejection is enough: it turns the newer procedure off for the whole client. Directory "a"
  // costs one call of each kind and "b" goes straight to MkdirProc, hence 1 and 2 below.
  Fail(MkdirSUProc, Fault::Reject(2));
  EXPECT_EQ(Mkdir(*client, "a"), 0);
  EXPECT_EQ(Mkdir(*client, "b"), 0);
  EXPECT_EQ(calls(MkdirSUProc), 1u);
  EXPECT_EQ(calls(MkdirProc), 2u);
  EXPECT_EQ(clock.TakeSleeps(), Sleeps{});
}

TEST_F(CallFileServerTest, NoServerIsToBlameForARequestThatIsTooBig) {
  // 16 << 20 is 16,777,216 bytes. The small request after it must succeed without a sleep, which
  // shows that the server was not held to have failed.
  const std::string name(16 << 20, 'a');
  EXPECT_EQ(Mkdir(*client, name.c_str()), E2BIG);
  EXPECT_EQ(Mkdir(*client, "a"), 0);
  EXPECT_EQ(clock.TakeSleeps(), Sleeps{});
}

TEST_F(CallFileServerTest, AnUpdateFindsTheNewMaster) {
  EXPECT_EQ(Mkdir(*client, "a"), 0);
  cluster.server(0).Stop();
  // Only the container's master may do an update, so this succeeds only once server 1 has taken
  // over.
  EXPECT_EQ(Mkdir(*client, "b"), 0);
  EXPECT_EQ(cluster.server(1).connections(), 1);
}

// With a callback, a report of a failed server waits only 25 seconds for a new leave.
TEST(CallFileServer, GoesOnOnceThereIsALeaveToReportAFailedServer) {
  StandInCluster cluster{{.servers = 2, .replicas = 2}};
  const KivoHome home{{&cluster}};
  KivClientInitParams settings;
  settings.resolveUserAtServer = true;
  const auto client = OpenTestClient(TestClientOptions(nullptr, settings));
  // The first two reports of the failed server are refused, and the request has to outlast both.
  cluster.Inject(DivaProgramId, diva::ContainerOnFileServerFailProc, Fault::Status(ETIME), 2);
  cluster.server(0).Stop();
  GetattrRequest request;
  GetattrResponse response;
  kRoot.Put(request.mutable_node());
  std::promise<int> result;
  Op op;
  op.Enter(*client, {currentUserInfo{.userID = 1}, nullptr});
  // Getattr goes out with isUpdate set, so that it is judged as an update though it changes
  // nothing.
  op.Start(
      QueueOf(kRoot),
      CallFileServer(op, {GetattrProc, "GetattrProc", kRoot, true}, &request, &response),
      [](void* arg, int err) { static_cast<std::promise<int>*>(arg)->set_value(err); }, &result);
  // The request, the response and the promise live on this stack, so the test must not return
  // before the callback has run.
  EXPECT_EQ(result.get_future().get(), 0);
}

TEST_F(CallFileServerTest, ManyRequestsNeedNobodyToWait) {
  // The base class is given pointers to the object's own messages, so a Request must stay where it
  // was built. The vector below is made at its full size and does not grow.
  struct Request : ClientRpcEvent {
    Request() {
      rpcProgId = FileServerProgramId;
      rpcProcId = GetattrProc;
      fid = kRoot;
      kRoot.Put(getattr.mutable_node());
      request = &getattr;
      response = &reply;
    }
    GetattrRequest getattr;
    GetattrResponse reply;
  };
  RpcEventQueue queue(JudgeEventsOf(*client));
  std::vector<Request> requests(20);
  // Five of the calls are refused for a while and one for good. Whichever request meets EACCES
  // ends with it, the others are sent again until they succeed, so exactly one is refused.
  Fail(GetattrProc, Fault::Status(kErrServerRetry), 5);
  Fail(GetattrProc, Fault::Status(EACCES));
  GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_DBHelper1);  // which stands still while it waits
  for (Request& request : requests) client->SendAsyncRpcRequest(&queue, &request);
  std::vector<RpcEvent*> done(requests.size());
  ASSERT_EQ(queue.GetEvents(20, done), 20);
  GlobalDispatch::SetMyCpuQid(0);
  int refused = 0;
  for (const Request& request : requests) {
    EXPECT_EQ(request.err == 0, request.reply.has_attr());
    if (request.err == EACCES) ++refused;
  }
  EXPECT_EQ(refused, 1);

  // With a callback, what goes wrong is judged away from the RPC thread.
  std::promise<int> result;
  Request called;
  called.cb = [](void* arg, int err) { static_cast<std::promise<int>*>(arg)->set_value(err); };
  called.cbarg = &result;
  // Three refusals end a soft request with EAGAIN, here as in a call that waits.
  called.forceSoftMount = true;
  Fail(GetattrProc, Fault::Status(kErrServerRetry), 3);
  client->SendAsyncRpcRequest(&queue, &called);
  EXPECT_EQ(result.get_future().get(), EAGAIN);
}

// A thread whose fetch is of no use any more goes, whether it waits for a server or for another's
// look-up. Neither the server nor the other suffers.
TEST_F(CallFileServerTest, WhoIsStoppedEndsAtOnce) {
  // Caches the container's location and brings the call count to 1, which is why the stopped
  // request is awaited as call 2.
  ASSERT_EQ(Getattr(*client), 0);
  std::atomic<bool> stop;
  const auto stopSoon = [&](auto hasBegun) {
    stop = false;
    // Joined when the lambda returns, so the thread has ended with ECANCELED before the next step,
    // and `stop` can be used again.
    std::jthread fetching([&] {
      const StopsWith ends(&stop);
      EXPECT_EQ(Getattr(*client), ECANCELED);
    });
    EXPECT_TRUE(Eventually(hasBegun));
    // The flag must be set before the sleepers are woken, or one could look at it too early and go
    // back to sleep.
    stop = true;
    WakeSleepers();
  };
  Fail(GetattrProc, Fault::Deliver({.silent = true}));
  stopSoon([&] { return calls(GetattrProc) == 2; });
  EXPECT_EQ(cluster.calls(DivaProgramId, diva::ContainerOnFileServerFailProc), 0u);

  // Without the cached entry the next request has to look the container up. The delay keeps that
  // look-up running while a second thread joins it.
  client->cidCache_->RemoveEntryForCid(kRoot.cid);
  const uint64_t lookUps = cluster.calls(DivaProgramId, diva::ContainerLookupProc);
  cluster.Inject(DivaProgramId, diva::ContainerLookupProc,
                 Fault::Delay(std::chrono::milliseconds(500)));
  std::jthread other([&] { EXPECT_EQ(Getattr(*client), 0); });
  ASSERT_TRUE(Eventually(
      [&] { return cluster.calls(DivaProgramId, diva::ContainerLookupProc) == lookUps + 1; }));
  // Nothing outside shows that the thread has begun to wait for the look-up, so a pause of 50 ms,
  // well within the 500, stands in for a condition.
  stopSoon([] {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return true;
  });
  EXPECT_EQ(cluster.calls(DivaProgramId, diva::ContainerLookupProc), lookUps + 1);
}

// Requests that would be tried for ever end when the client closes.
TEST(KivClient, ClosesWhileCallsRun) {
  StandInCluster cluster;
  KivoHome home({&cluster});
  std::shared_ptr<KivClient> client = OpenTestClient();
  cluster.server(0).Stop();
  std::vector<std::thread> callers;
  std::atomic<int> failed = 0;
  for (int i = 0; i < 4; ++i) {
    // Each caller holds the client by its own shared_ptr, so the object outlives PutClient until
    // the last of them has returned.
    callers.emplace_back([&failed, client] {
      if (Getattr(*client) != 0) ++failed;
    });
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  // A weak pointer does not keep the client alive, so it expires only if closing and the callers
  // have all let go of it.
  const std::weak_ptr<KivClient> watch = client;
  KivClient::PutClient(std::move(client));
  for (std::thread& caller : callers) caller.join();
  EXPECT_EQ(failed, 4);
  EXPECT_TRUE(watch.expired());
}

}  // namespace
}  // namespace kivo::fs
