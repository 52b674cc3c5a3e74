// The DIVAs of a stand-in cluster, and what may go wrong with them.
#include "fs/client/fileclient/cc/diva/diva_access.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <thread>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/diva/util_key.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/cluster/cluster_options.h"
#include "fs/common/cluster/diva_ip_port_info.h"
#include "fs/common/errors.h"
#include "fs/common/security/security.h"
#include "fs/proto/clientdebug.pb.h"
#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/seal.h"
#include "testing/temp_home.h"
#include "testing/ticket.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::ScriptedPeer;
using standin::StandInCluster;

constexpr int kAny = standin::Procedures::kAny;
constexpr int kAlways = standin::Procedures::kAlways;
constexpr uint32_t kLoopback = 0x7f000001;
constexpr int kRootVolume = 10;
constexpr uint32_t kRootCid = 2049;

IpAddr Ip(uint32_t address) {
  IpAddr ip;
  ip.CopyFrom(address);
  return ip;
}

// A client opens, and goes on asking, whatever is wrong with one of the DIVAs.
TEST(Diva, AnyMayFail) {
  struct Trouble {
    const char* name;
    std::function<void(ScriptedPeer&)> happens;
  };
  // Only "starting" ends by itself, after three answers of ESRCH. The others last until the test
  // starts or heals the DIVA again, and that decides below whether a cluster with a single DIVA
  // can be opened.
  const Trouble kTroubles[] = {
      {"dead", [](ScriptedPeer& diva) { diva.Stop(); }},
      {"starting",
       [](ScriptedPeer& diva) { diva.Inject(DivaProgramId, kAny, Fault::Status(ESRCH), 3); }},
      {"readonly",
       [](ScriptedPeer& diva) { diva.Inject(DivaProgramId, kAny, Fault::Status(EROFS), kAlways); }},
      {"silent",
       [](ScriptedPeer& diva) {
         diva.Inject(DivaProgramId, kAny, Fault::Deliver({.silent = true}), kAlways);
       }},
  };
  // The trouble is a reference into kTroubles, so that table must outlive the cases. The cluster
  // is held by pointer so that its address stays the same when the vector grows, since `clusters`
  // keeps raw pointers to it.
  struct Case {
    const Trouble& trouble;
    std::unique_ptr<StandInCluster> cluster;
    int troubled;
  };
  std::vector<Case> cases;
  std::vector<StandInCluster*> clusters;
  for (const int divas : {1, 3, 5}) {
    for (const Trouble& trouble : kTroubles) {
      // The set drops the duplicate when there is one DIVA: {0, 0} gives one case, while three
      // DIVAs give 0 and 2. With four troubles that makes 4 + 8 + 8 = 20 clusters.
      for (const int troubled : std::set{0, divas - 1}) {
        const std::string name =
            trouble.name + std::to_string(troubled) + "of" + std::to_string(divas);
        cases.push_back({trouble,
                         std::make_unique<StandInCluster>(
                             StandInCluster::Options{.name = name, .divas = divas}),
                         troubled});
        clusters.push_back(cases.back().cluster.get());
      }
    }
  }
  // The home is given the clusters together, which is why they are built in a loop of their own
  // before the first case runs.
  const standin::KivoHome home(clusters);
  KivClientInitParams settings;
  // Without shuffling, the DIVAs keep their listed order, so a troubled index of 0 or divas - 1
  // really means the first or the last one.
  settings.shuffleDivaBindings = false;
  FakeClock clock;

  for (const Case& test : cases) {
    const std::string& name = test.cluster->options().name;
    SCOPED_TRACE(name);
    const TestClientOptions options(name.c_str(), settings);
    ScriptedPeer& troubled = test.cluster->diva(test.troubled);
    // The port is static and thus shared by the whole process. It has to point at this case's
    // cluster before the client opens, or commands would go to the cluster of an earlier case.
    HoststatsService::hoststatsPort_ = test.cluster->server(0).port();
    test.trouble.happens(troubled);
    // The name is a plain character pointer. Making one side a std::string compares the text and
    // not the addresses.
    const bool isSilent = test.trouble.name == std::string("silent");
    // A silent DIVA costs a full timeout in real time, as the fake clock does not shorten it. One
    // second keeps these cases quick, and the others don't get that far.
    RpcBinding::timeoutSeconds_ = isSilent ? 1 : 20;

    std::shared_ptr<KivClient> client;
    // With several DIVAs another one can answer. A lone DIVA that is dead, read-only or silent
    // leaves nobody to ask, but one that is starting recovers after three answers, and the client
    // waits for that.
    const bool isAnswered =
        test.cluster->options().divas > 1 || test.trouble.name == std::string("starting");
    EXPECT_EQ(KivClient::GetClient(options, &client) == 0, isAnswered);
    uint64_t capacity;
    if (isAnswered) {
      EXPECT_EQ(client->cidCache_->divas().getDiskStatus(&capacity, nullptr), 0);
    }

    RpcBinding::timeoutSeconds_ = 20;
    // Stopping and injected faults are undone separately: a stopped peer has to be started, and
    // Heal then removes whatever was injected. Both must happen before the client is opened or
    // used again.
    if (!troubled.running()) troubled.Start();
    troubled.Heal();
    if (!isAnswered) {
      // This has to be an ASSERT, because the client is dereferenced right below and would still
      // be null if opening failed a second time.
      ASSERT_EQ(KivClient::GetClient(options, &client), 0);
    }
    EXPECT_EQ(client->cidCache_->divas().getDiskStatus(&capacity, nullptr), 0);
    EXPECT_EQ(client->executeCommand(clustermetrics::VOLUME_CREATE, "name v"), 0);
    KivClient::PutClient(std::move(client));
  }
}

class DivaAccessTest : public ::testing::Test {
 protected:
  // Much of what is set here is static and outlives a test, so it is set anew for each one. The
  // RPC timeout, for instance, is put back to 20 seconds after tests that lower it to 1.
  DivaAccessTest() {
    EXPECT_EQ(ParseClusterOptions("standin", "secure=false"), 0);
    SetClusterConfParsingDone();
    SetHardMount(false);
    UnreachableDivas::directory = home_.path().c_str();
    RpcBinding::timeoutSeconds_ = 20;
    EXPECT_GT(RpcThr::Initialize({.isClient = true}, 1), 0);
  }

  // Hard mounting lives in two places: the client settings say whether it is allowed, and
  // hardMount_ says whether it is in force. Both are set alike here, and a test that wants them to
  // differ changes hardMount_ afterwards.
  void SetHardMount(bool allowed) {
    KivClientInitParams params;
    params.hardMount = allowed;
    params.shuffleDivaBindings = false;
    SetClientSettings(params);
    hardMount_ = allowed;
  }

  // A client that knows the first `divas` DIVAs, or all.
  std::unique_ptr<DivaAccess> Open(StandInCluster& cluster, int divas = INT_MAX) {
    // The access shares closing_ and hardMount_ with the fixture: tests change the one after Open
    // and see the access change the other. The access must therefore not outlive the fixture. The
    // plain flags, in contrast, are set by the tests before they call Open.
    auto access = std::make_unique<DivaAccess>(
        DivaAccess::Client{.clusterName = cluster.options().name,
                           .isKvStoreClient = isKvStoreClient_,
                           .isHostStatsLocal = isHostStatsLocal_,
                           .isHostStats = isHostStats_,
                           .addressClass = addressClass_,
                           .closing = closing_,
                           .hardMount = hardMount_,
                           .addCredentials = [](CredentialsMsg* creds) {
                             creds->set_uid(1000);
                             return 0;
                           }});
    DivaIpPortInfo info;
    // The default of INT_MAX is cut down to the number of DIVAs there are. Open(cluster, 1) on a
    // cluster of three makes a client that has yet to find out about the other two.
    for (int i = 0; i < std::min(divas, cluster.options().divas); ++i) {
      info.AddDiva(std::vector{Ip(kLoopback)}, cluster.diva(i).port());
    }
    access->InitDivaBindings(info);
    return access;
  }

  // The path is worked out at each call because it depends on isHostStatsLocal_, which a test may
  // change midway.
  std::string StateFile() const { return UnreachableDivas(isHostStatsLocal_).path(); }

  // Starting at index 0 lists them all, in the order in which the access keeps them, so tests can
  // compare order as well as content.
  static std::vector<int> Ports(const DivaAccess& access) {
    GetDivaInfoResponse info;
    EXPECT_EQ(access.FillDivaInfo(0, &info), 0);
    std::vector<int> ports;
    for (const DivaEntryInfo& diva : info.divainfo()) ports.push_back(diva.port());
    return ports;
  }

  testing::TempHome home_;
  // Waits of the client are recorded here in milliseconds instead of being slept through. Tests
  // collect them with TakeSleeps and let time pass with Advance. Network timeouts still take real
  // time.
  FakeClock clock_;
  bool isKvStoreClient_ = false;
  bool isHostStatsLocal_ = false;
  std::atomic<bool> isHostStats_ = false;
  std::atomic<int> addressClass_ = 1;
  std::atomic<bool> closing_ = false;
  std::atomic<bool> hardMount_ = false;
};

// What each kind of request does about an answer: the result, and the seconds that it waits.
TEST_F(DivaAccessTest, TriesAgainAsThePolicySays) {
  constexpr DivaPolicy kMaster{
      .procedure = diva::ClusterInfoProc, .name = "Test", .needsMaster = true};
  constexpr DivaPolicy kAnyDiva{.procedure = diva::ClusterInfoProc, .name = "Test"};
  // The policy is taken by value and the changes are applied to that copy from left to right, so
  // the two base policies stay as they are for the other rows.
  const auto with = [](DivaPolicy policy, auto... change) {
    (change(&policy), ...);
    return policy;
  };
  using Policy = DivaPolicy*;
  const Fault kNotReady = Fault::Status(ESRCH), kNotMaster = Fault::Status(EROFS),
              kLater = Fault::Status(kErrServerRetry), kAgain = Fault::Status(EAGAIN),
              kUnknown = Fault::Reject(2), kNoTicket = Fault::Reject(3),
              kWhoAreYou = Fault::Reject(4), kLost = Fault::Drop();
  // In the first row DIVA 0 answers ESRCH 11 times and the call waits 1, 2, 3 up to 11 seconds
  // before it succeeds. With maxNotReadySecs at 9 the growing wait stays at 9, and with hurries it
  // stays at 1.
  struct {
    // The row's own line goes into the trace, so a failure inside the loop names the row that
    // caused it.
    int line;
    DivaPolicy policy;
    bool hardMount;
    Fault fault;
    // Nine for each is more than a call that gives up will use, so such a row ends with the error
    // and not with a late success. A count like {1, 0} instead shows how the call recovers.
    int times[2];  // how often each of two DIVAs answers so
    // This is what Call returns, which need not be the status in the answer: with callerJudges an
    // answer of EAGAIN still gives 0, and the caller is left to look at the response.
    int result;
    std::vector<int> waits;
  } const kCases[] = {
      {__LINE__, kMaster, true, kNotReady, {11, 0}, 0, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}},
      {__LINE__,
       with(kMaster, [](Policy p) { p->maxNotReadySecs = 9; }),
       true,
       kNotReady,
       {11, 0},
       0,
       {1, 2, 3, 4, 5, 6, 7, 8, 9, 9, 9}},
      {__LINE__,
       with(kMaster, [](Policy p) { p->hurries = true; }),
       true,
       kNotReady,
       {3, 0},
       0,
       {1, 1, 1}},
      {__LINE__,
       with(kMaster, [](Policy p) { p->maxNotReady = 3; }),
       false,
       kNotReady,
       {9, 9},
       ESRCH,
       {1, 1}},
      {__LINE__, kAnyDiva, true, kNotReady, {1, 0}, 0, {}},

      {__LINE__, kAnyDiva, false, kNotMaster, {1, 0}, 0, {}},
      {__LINE__, kMaster, false, kNotMaster, {9, 9}, EROFS, {5}},
      {__LINE__, kAnyDiva, false, kLater, {1, 0}, kErrServerRetry, {}},
      {__LINE__,
       with(kAnyDiva, [](Policy p) { p->retryLater = true; }),
       false,
       kLater,
       {1, 0},
       0,
       {}},
      {__LINE__, kAnyDiva, false, kAgain, {1, 0}, EAGAIN, {}},
      {__LINE__,
       with(kAnyDiva, [](Policy p) { p->retryAgain = true; }),
       false,
       kAgain,
       {3, 0},
       0,
       {1, 1, 1}},
      {__LINE__,
       with(kAnyDiva, [](Policy p) { p->callerJudges = true; }),
       false,
       kAgain,
       {1, 0},
       0,
       {}},

      {__LINE__, kAnyDiva, false, kLost, {1, 0}, 0, {1}},
      {__LINE__, with(kAnyDiva, [](Policy p) { p->hurries = true; }), false, kLost, {1, 0}, 0, {}},
      {__LINE__,
       with(kAnyDiva, [](Policy p) { p->triesOnce = true; }),
       false,
       kLost,
       {1, 0},
       ECONNRESET,
       {1}},
      {__LINE__, kAnyDiva, false, kLost, {9, 9}, ECONNRESET, {1, 5}},
      {__LINE__,
       with(kAnyDiva, [](Policy p) { p->endsWithEagain = true; }),
       false,
       kLost,
       {9, 9},
       EAGAIN,
       {1, 5}},
      {__LINE__, kAnyDiva, true, kLost, {3, 3}, 0, {1, 5, 2, 1, 5, 4, 5, 5, 5, 6}},
      {__LINE__, kAnyDiva, false, kUnknown, {1, 0}, 0, {1}},
      {__LINE__,
       with(kAnyDiva, [](Policy p) { p->mayBeUnknown = true; }),
       false,
       kUnknown,
       {1, 0},
       ENOSYS,
       {}},
      {__LINE__, kAnyDiva, true, kNoTicket, {1, 0}, kErrInvalidTicket, {}},
      {__LINE__, kAnyDiva, false, kWhoAreYou, {1, 0}, 0, {}},
  };

  StandInCluster cluster({.divas = 2});
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    SetHardMount(test.hardMount);
    // If the file stayed, a DIVA that failed in the last row would be asked last in this one, and
    // the faults meant for DIVA 0 might never be met. It is no error if there is no such file.
    std::filesystem::remove(StateFile());  // what it says of the last case
    const auto access = Open(cluster);
    for (int i : {0, 1}) {
      if (test.times[i] == 0) continue;
      cluster.diva(i).Inject(DivaProgramId, diva::ClusterInfoProc, test.fault, test.times[i]);
    }
    diva::ClusterInfoResponse response;
    EXPECT_EQ(access->Call(test.policy, diva::ClusterInfoRequest(), &response), test.result);
    std::vector<int> waits;
    // Taking the sleeps also empties the record, so each row sees its own waits only.
    for (const int64_t millis : clock_.TakeSleeps()) waits.push_back(millis / 1000);
    EXPECT_EQ(waits, test.waits);
    // Rows that give up leave faults unused, and without healing they would spill over into the
    // next row, which uses the same cluster.
    for (int i : {0, 1}) cluster.diva(i).Heal();
  }
}

TEST_F(DivaAccessTest, ADivaThatIsNotReadyTurnsTheMountHard) {
  StandInCluster cluster;
  const auto access = Open(cluster);
  for (const bool allowed : {false, true}) {
    SetHardMount(allowed);
    // This puts the mount back to soft while the settings keep what SetHardMount allowed. A change
    // to hard can then come only from the DIVA's ESRCH, and it has to happen just where the
    // settings allow it.
    hardMount_ = false;
    cluster.diva(0).Inject(DivaProgramId, kAny, Fault::Status(ESRCH));
    EXPECT_EQ(access->getDiskStatus(nullptr, nullptr), 0);
    EXPECT_EQ(hardMount_, allowed);
  }
}

TEST_F(DivaAccessTest, AKeyValueStoreClientHasOneDiva) {
  StandInCluster cluster({.divas = 2});
  isKvStoreClient_ = true;
  const auto access = Open(cluster);
  const auto ask = [&] {
    diva::ClusterInfoResponse response;
    return access->Call({.procedure = diva::ClusterInfoProc, .name = "Test"},
                        diva::ClusterInfoRequest(), &response);
  };
  // With a lone DIVA, a lost connection, "not ready" and "not master" are treated alike. A soft
  // mount fails at once without waiting, and a hard mount sits out three faults with waits of 1, 2
  // and 3 seconds.
  for (const Fault& fault : {Fault::Drop(), Fault::Status(ESRCH), Fault::Status(EROFS)}) {
    SetHardMount(false);
    cluster.diva(0).Inject(DivaProgramId, kAny, fault);
    EXPECT_NE(ask(), 0);
    EXPECT_EQ(clock_.TakeSleeps(), std::vector<int64_t>());
    SetHardMount(true);
    cluster.diva(0).Inject(DivaProgramId, kAny, fault, 3);
    EXPECT_EQ(ask(), 0);
    EXPECT_EQ(clock_.TakeSleeps(), (std::vector<int64_t>{1000, 2000, 3000}));
  }
  // The second DIVA is not even connected to, although the cluster lists it and the first one said
  // that it was not the master.
  EXPECT_EQ(cluster.diva(1).connections(), 0);
}

TEST_F(DivaAccessTest, ASecureClusterWantsATicket) {
  // The cluster and the ticket made below must share this key, otherwise the DIVAs could not
  // accept the ticket.
  const std::string serverKey = standin::RandomBytes(standin::kKeySize);
  StandInCluster cluster({.name = "vault", .divas = 2, .serverKey = serverKey});
  const auto access = Open(cluster);
  EXPECT_EQ(access->getDiskStatus(nullptr, nullptr), kErrNoTicket);
  Security* security = Security::GetSecurityInstance();
  Key key;
  // No ticket has been set so far, so there is no user key to take over and the lookup still finds
  // nothing. The same call works further down, once the ticket is in place.
  SetUserKeyAsYormUtilKey("vault");
  EXPECT_EQ(security->GetKey(YormUtilKey, &key), ENOENT);

  const TicketAndKey ticket = standin::MakeTicket(serverKey, 1000);
  ASSERT_EQ(security->SetTicketAndKey(ServerKey, "vault", ticket), 0);
  EXPECT_EQ(access->getDiskStatus(nullptr, nullptr), 0);
  // With the first DIVA gone the second has to answer, which shows that one ticket serves for
  // both.
  cluster.diva(0).Stop();
  EXPECT_EQ(access->getDiskStatus(nullptr, nullptr), 0);
  SetUserKeyAsYormUtilKey("standin");  // has no keys
  EXPECT_EQ(security->GetKey(YormUtilKey, &key), ENOENT);
  SetUserKeyAsYormUtilKey("vault");
  EXPECT_EQ(security->GetKey(YormUtilKey, &key), 0);
  EXPECT_EQ(key.key(), ticket.userkey().key());
}

TEST_F(DivaAccessTest, RequestsSurviveDivasThatComeAndGo) {
  SetHardMount(true);
  StandInCluster cluster({.divas = 3});
  const auto access = Open(cluster);
  constexpr int kCallers = 8;
  std::atomic<int> running = kCallers;
  std::vector<std::thread> callers;
  for (int i = 0; i < kCallers; ++i) {
    callers.emplace_back([&] {
      for (int i = 0; i < 100; ++i) {
        // The value starts at 0 in each pass, so a call that reports success without filling it in
        // is caught by the comparison with 2^40.
        uint64_t capacity = 0;
        EXPECT_EQ(access->getDiskStatus(&capacity, nullptr), 0);
        EXPECT_EQ(capacity, uint64_t{1} << 40);
      }
      --running;
    });
  }
  // In round 0, DIVA 0 stops, DIVA 1 loses its connections and DIVA 0 starts again, while DIVA 2
  // is left alone; the roles move on by one each round. At most one DIVA is down at a time. The
  // pause grows by 20 microseconds a round, so round 500 waits 10 milliseconds.
  for (int round = 0; running > 0; ++round) {
    cluster.diva(round % 3).Stop();
    cluster.diva((round + 1) % 3).CloseConnections();
    cluster.diva(round % 3).Start();
    // Ever calmer, so that a request gets through also on a slow machine.
    std::this_thread::sleep_for(std::chrono::microseconds(20 * round));
  }
  for (std::thread& caller : callers) caller.join();
}

TEST_F(DivaAccessTest, AClosingClientStopsTrying) {
  SetHardMount(true);
  StandInCluster cluster({.divas = 2});
  for (int i : {0, 1}) cluster.diva(i).Stop();
  const auto access = Open(cluster);
  std::vector<std::thread> callers;
  for (int i = 0; i < 8; ++i) {
    callers.emplace_back([&] { EXPECT_NE(access->getDiskStatus(nullptr, nullptr), 0); });
  }
  while (clock_.TakeSleeps().empty()) std::this_thread::yield();
  // This is set only after a wait was recorded, so at least one caller is known to be in the
  // middle of trying again. Both DIVAs stay down and the mount is hard, so without it the callers
  // would go on trying and the joins below would hang.
  closing_ = true;
  for (std::thread& caller : callers) caller.join();
}

// A call that must not wait without end doesn't do so for the list of DIVAs either.
TEST_F(DivaAccessTest, SomeGiveUpOnAHardMount) {
  SetHardMount(true);
  StandInCluster cluster({.divas = 2});
  const auto access = Open(cluster);
  // The DIVAs stop after the client knows them, so both the request and the search for a newer
  // list meet nobody. The call has to end all the same, and endsWithEagain turns its last error
  // into EAGAIN.
  for (int i : {0, 1}) cluster.diva(i).Stop();
  diva::ClusterInfoResponse response;
  EXPECT_EQ(access->Call({.procedure = diva::ClusterInfoProc,
                          .name = "Test",
                          .givesUp = true,
                          .endsWithEagain = true},
                         diva::ClusterInfoRequest(), &response),
            EAGAIN);
}

// However long that takes: here five minutes for each.
TEST_F(DivaAccessTest, ASoftMountWaitsForEachSilentDivaOnce) {
  RpcBinding::timeoutSeconds_ = 1;
  StandInCluster cluster({.divas = 2});
  const auto access = Open(cluster);
  // For each call the fake clock jumps five minutes and no answer is sent. The client thus sees
  // ten minutes go by for two DIVAs, while the test really waits for two timeouts of one second. A
  // limit on the total time would cut off the second DIVA and leave the count at 1.
  const Fault silence{.after = [&](standin::Call& call) {
    clock_.Advance(std::chrono::minutes(5));
    call.delivery.silent = true;
  }};
  cluster.Inject(DivaProgramId, diva::ClusterInfoProc, silence, kAlways);
  EXPECT_EQ(access->getDiskStatus(nullptr, nullptr), ETIMEDOUT);
  EXPECT_EQ(cluster.calls(DivaProgramId, diva::ClusterInfoProc), 2u);
}

// Threads of the executor that find no DIVA don't wait for an operation that needs such a thread.
TEST_F(DivaAccessTest, ABusyExecutorHoldsNobodyUp) {
  SetHardMount(true);
  RpcBinding::timeoutSeconds_ = 1;
  StandInCluster cluster;
  const auto access = Open(cluster);
  ScriptedPeer& peer = cluster.diva(0);
  // Losing each request for the cluster's information drives the callers to ask for the list of
  // DIVAs, and the silence on that second procedure keeps the list from arriving. Both last until
  // Heal.
  peer.Inject(DivaProgramId, diva::ClusterInfoProc, Fault::Drop(), kAlways);
  peer.Inject(DivaProgramId, diva::ContainerRootLookupProc, Fault::Deliver({.silent = true}),
              kAlways);

  // One is counted for the asynchronous operation and one for each task that fills the pool. Each
  // of them calls `done` once, so 0 means that nobody got stuck.
  std::atomic<size_t> left = AsyncTaskExecutor::DefaultPoolSize() + 1;
  const CallbackFunc done = [](void* left, int err) {
    EXPECT_EQ(err, 0);
    --*static_cast<std::atomic<size_t>*>(left);
  };
  Op op;
  // This operation goes first and is seen asking for the list before any task is submitted. The
  // tasks then find a search already under way whose completion may need a thread of the pool that
  // they fill.
  op.Start(DivaQueue(true), access->getDiskStatus(op, nullptr, nullptr), done, &left);
  while (peer.calls(DivaProgramId, diva::ContainerRootLookupProc) == 0) std::this_thread::yield();

  std::function<void()> ask = [&] { done(&left, access->getDiskStatus(nullptr, nullptr)); };
  // There are as many tasks as the pool has threads. The tasks, `ask`, `op` and `left` are used by
  // other threads through pointers and must live until `left` is 0, which the last loop waits for.
  std::vector<AsyncTask> tasks(AsyncTaskExecutor::DefaultPoolSize());
  for (AsyncTask& task : tasks) {
    task.Init([](void* ask, int) { (*static_cast<std::function<void()>*>(ask))(); }, &ask);
    AsyncTaskExecutor::SubmitTask(&task, 0);
  }
  // Five requests per task can only come about if the tasks go on trying while the list is
  // outstanding: a pool of 8 would have to send 40. If they blocked on the search, this loop would
  // not end.
  while (peer.calls(DivaProgramId, diva::ClusterInfoProc) < 5 * tasks.size()) {
    std::this_thread::yield();
  }
  peer.Heal();
  while (left > 0) std::this_thread::yield();
}

void AddTo(google::protobuf::RepeatedPtrField<IPPort>* divas, int port,
           const std::vector<int>& additional = {}) {
  IPPort* diva = divas->Add();
  diva->add_hosts(kLoopback);
  diva->set_port(port);
  for (int more : additional) diva->add_additionalports(more);
}

TEST_F(DivaAccessTest, TakesOverTheListOfADiva) {
  StandInCluster cluster;
  const auto access = Open(cluster);
  diva::ContainerRootLookupResponse reply;
  // There are four DIVAs: port 1 with 2 and 3, port 4 with 5, and the external ones at 6 with 7
  // and at 8. Those at 4 and 8 are also reported as unreachable.
  AddTo(reply.mutable_ipports(), 1, {2, 3});
  AddTo(reply.mutable_ipports(), 4, {5});
  AddTo(reply.mutable_unreachableipports(), 4, {5});
  AddTo(reply.mutable_externalipports(), 6, {7});
  AddTo(reply.mutable_externalipports(), 8);
  AddTo(reply.mutable_unreachableextipports(), 8);
  using List = std::vector<int>;
  // The second argument works as a set of bits: 1 takes the internal DIVAs, 2 the external ones,
  // and 3 both.
  EXPECT_EQ(access->ProcessDIVAIPs(reply, 2), 0);
  EXPECT_EQ(Ports(*access), (List{6, 8}));
  EXPECT_EQ(access->ProcessDIVAIPs(reply, 3), 0);
  // Reachable DIVAs come first, here 2, 3, 1 and 6, followed by the unreachable ones with 5, 4 and
  // 8. A DIVA's additional ports go before its main port. Port 7 is absent, as additional ports of
  // external DIVAs are not taken over.
  EXPECT_EQ(Ports(*access), (List{2, 3, 1, 6, 5, 4, 8}));
  EXPECT_EQ(access->ProcessDIVAIPs(reply, 1), 0);
  EXPECT_EQ(Ports(*access), (List{2, 3, 1, 5, 4}));

  // A client that starts later knows how many ports there are.
  const int port = cluster.diva(0).port();
  // The list above had up to three ports for a DIVA, so a new client that is told of a single port
  // adds the two that follow it, and does not begin with the one it was given.
  EXPECT_EQ(Ports(*Open(cluster)), (List{port + 2, port, port + 1}));

  // Nothing that a DIVA lists does harm.
  EXPECT_EQ(access->ProcessDIVAIPs({}, 3), 0);
  reply.Clear();
  reply.add_ipports()->set_port(1);  // no address
  // Valid ports run from 1 to 65535, and these lie outside, both as main and as additional ports.
  // Together with the entry that has no address, nothing usable is left, so the client keeps the
  // list that it had.
  for (int wild : {0, -1, 1 << 16, 1 << 30}) AddTo(reply.mutable_ipports(), wild, {wild});
  EXPECT_EQ(access->ProcessDIVAIPs(reply, 1), 0);
  EXPECT_EQ(Ports(*access), (List{2, 3, 1, 5, 4}));
  AddTo(reply.mutable_ipports(), 1, List(1000, 2));
  for (int i = 0; i < 1000; ++i) {
    // The first entry is the one that had no address. Now it gets a thousand of them, next to
    // thousands of repeated entries and a DIVA with a thousand additional ports. However long the
    // list, the client ends up with 50 bindings.
    reply.mutable_ipports(0)->add_hosts(i + 1);
    AddTo(reply.mutable_ipports(), 3);
    AddTo(reply.mutable_unreachableipports(), 3);
    AddTo(reply.mutable_unreachableipports(), 3);
  }
  EXPECT_EQ(access->ProcessDIVAIPs(reply, 3), 0);
  EXPECT_EQ(access->numDivaBindings(), 50);
}

TEST_F(DivaAccessTest, AsksForTheListUntilItIsReady) {
  StandInCluster cluster;
  const auto access = Open(cluster);
  for (const int status : {EAGAIN, ENOENT}) {
    // Both statuses mean here that the list is not ready yet. Two such answers are passed over,
    // and the third request gets the list.
    cluster.diva(0).Inject(DivaProgramId, diva::ContainerRootLookupProc, Fault::Status(status), 2);
    EXPECT_EQ(access->UpdateDivaInfoFile(), 0) << status;
  }
}

TEST_F(DivaAccessTest, AsksUnreachableDivasLast) {
  StandInCluster cluster({.divas = 3});
  cluster.diva(0).Stop();
  // This short-lived client finds DIVA 0 dead and leaves a note of it in the file. The next one
  // reads that file when it opens and moves the DIVA to the end without having tried it.
  EXPECT_EQ(Open(cluster)->UpdateDivaInfoFile(), 0);
  const auto later = Open(cluster);
  EXPECT_EQ(Ports(*later).back(), cluster.diva(0).port());
  // This drops the waits of the first client, so the check below sees only those of the second.
  // There must be none, because a reachable DIVA is asked first.
  clock_.TakeSleeps();
  EXPECT_EQ(later->getDiskStatus(nullptr, nullptr), 0);
  EXPECT_EQ(clock_.TakeSleeps(), std::vector<int64_t>());
}

// It only tells the order.
TEST_F(DivaAccessTest, TheFileOfUnreachableDivasAddsNoAddress) {
  constexpr uint32_t kStranger = 0x7f010001;
  StandInCluster cluster({.divas = 3});
  const auto port = static_cast<uint16_t>(cluster.diva(0).port());
  const std::string name = cluster.options().name;
  DivaIpPortInfo unreachable;
  // The entry mixes a strange address with the real address and port of DIVA 0, so it still
  // matches that DIVA and sends it to the end of the order.
  unreachable.AddDiva(std::vector{Ip(kStranger), Ip(kLoopback)}, port);
  ASSERT_EQ(UnreachableDivas(isHostStatsLocal_).Write(name, unreachable), 0);
  EXPECT_EQ(Ports(*Open(cluster)).back(), port);
  const auto bindingTo = [&](const IpAddr& ip) {
    return RpcBinding::GetBindingTo({&ip, 1}, port, name, 0x2b);
  };
  // If the address from the file had been added to the DIVA's binding, both lookups would find the
  // same binding.
  EXPECT_NE(bindingTo(Ip(kStranger)), bindingTo(Ip(kLoopback)));
}

TEST_F(DivaAccessTest, DescribesItsDivas) {
  StandInCluster cluster({.divas = 3});
  const auto access = Open(cluster);
  diva::VolumePropertiesLookupResponse volume;
  cluster.diva(0).Stop();
  // The request fails at DIVA 0 and is answered by DIVA 1. That makes index 1 the current one
  // below and leaves index 0 marked invalid with a time, while DIVA 2, which was not needed, still
  // counts as valid.
  EXPECT_EQ(access->GetVolumeProperties(kRootVolume, &volume), 0);

  GetDivaInfoResponse info;
  EXPECT_EQ(access->FillDivaInfo(0, &info), 0);
  EXPECT_FALSE(info.has_masterdivainfo());
  EXPECT_EQ(info.curdivainfo().index(), 1);
  ASSERT_EQ(info.divainfo_size(), 3);
  EXPECT_FALSE(info.divainfo(0).has_valid());
  EXPECT_GT(info.divainfo(0).invalidtime(), 0u);
  EXPECT_EQ(info.divainfo(2).valid(), 1);
  EXPECT_EQ(static_cast<int>(info.divainfo(2).port()), cluster.diva(2).port());
  EXPECT_TRUE(Ip(kLoopback).Equals(info.divainfo(2).hostipaddr()));
  info.Clear();
  // The first argument is the index to start from: of three DIVAs, 2 leaves one entry. The index 3
  // is just past the end and gives ENOENT, as does a negative one.
  EXPECT_EQ(access->FillDivaInfo(2, &info), 0);
  EXPECT_EQ(info.divainfo_size(), 1);
  EXPECT_EQ(access->FillDivaInfo(3, &info), ENOENT);
  EXPECT_EQ(access->FillDivaInfo(-1, &info), ENOENT);
}

// Threads that find no DIVA all wait for one of them to ask for the list.
TEST_F(DivaAccessTest, OneThreadAsksForTheList) {
  StandInCluster cluster;
  const auto access = Open(cluster);
  // Only this procedure is refused, so the DIVA can still hand out its list. The callers fail
  // nevertheless, since the list names no DIVA that would do better.
  cluster.diva(0).Inject(DivaProgramId, diva::ClusterInfoProc, Fault::Reject(2), kAlways);
  std::vector<std::thread> callers;
  for (int i = 0; i < 4; ++i) {
    callers.emplace_back([&] { EXPECT_NE(access->getDiskStatus(nullptr, nullptr), 0); });
  }
  for (std::thread& caller : callers) caller.join();
  EXPECT_EQ(cluster.calls(DivaProgramId, diva::ContainerRootLookupProc), 1u);
  // Within a short time a new failure does not lead to another request for the list. After 31
  // seconds the next failing call asks again, which makes the count 2.
  clock_.Advance(std::chrono::seconds(31));
  EXPECT_NE(access->getDiskStatus(nullptr, nullptr), 0);
  EXPECT_EQ(cluster.calls(DivaProgramId, diva::ContainerRootLookupProc), 2u);
}

// Inside the cluster's network and outside of it.
TEST_F(DivaAccessTest, FindsNewDivasInTheClustersFile) {
  for (const bool isOutside : {false, true}) {
    SCOPED_TRACE(isOutside);
    StandInCluster cluster({.divas = 3, .isOutside = isOutside});
    const std::string file = home_.path() / "conf/kivo-clusters.conf";
    // `first` goes in front of the cluster's own DIVAs, and `second` becomes the file's
    // modification time. Setting it explicitly makes each version look newer than the last, even
    // if both are written within the same second. The line for "other" must not be mistaken for
    // this cluster's.
    const auto write = [&](int divas, int second, const std::string& first = "") {
      std::string line = "other 127.0.0.1:1\nstandin secure=false" + first;
      for (int i = 0; i < divas; ++i) {
        line += " 127.0.0.1:" + std::to_string(cluster.diva(i).port());
      }
      home_.Write("conf/kivo-clusters.conf", line + "\n");
      const timespec times[2] = {{second, 0}, {second, 0}};
      ASSERT_EQ(utimensat(AT_FDCWD, file.c_str(), times, 0), 0);
    };
    write(1, 1);
    const auto access = Open(cluster, 1);
    EXPECT_FALSE(access->rereadDivaInfo()) << "nothing new in it";

    // The only DIVA dies, and the file names another.
    cluster.diva(0).Stop();
    // DIVA 1 refuses to give its list, so the client can know of it only from the file. That is
    // why two ports are expected and not all three.
    cluster.diva(1).Inject(DivaProgramId, diva::ContainerRootLookupProc, Fault::Status(EIO));
    write(2, 2);
    EXPECT_EQ(access->getDiskStatus(nullptr, nullptr), 0);
    EXPECT_EQ(Ports(*access), (std::vector<int>{cluster.diva(0).port(), cluster.diva(1).port()}));

    // While all is well, the file is looked at every ten minutes. A new DIVA tells of all others.
    write(3, 3);
    EXPECT_EQ(access->getDiskStatus(nullptr, nullptr), 0);
    EXPECT_EQ(access->numDivaBindings(), 2);
    // The interval is ten minutes, and 601 seconds is just past it. Before this step the third
    // DIVA was in the file but the client still knew two. Now it learns of the third, and the dead
    // DIVA 0 moves to the end.
    clock_.Advance(std::chrono::seconds(601));
    EXPECT_EQ(access->getDiskStatus(nullptr, nullptr), 0);
    EXPECT_EQ(Ports(*access), (std::vector<int>{cluster.diva(1).port(), cluster.diva(2).port(),
                                                cluster.diva(0).port()}));

    // One that does not answer holds nobody up for long.
    standin::ScriptedPeer silent{standin::ScriptedPeer::Options()};
    silent.Freeze();
    write(3, 4, " 127.0.0.1:" + std::to_string(silent.port()));
    clock_.Advance(std::chrono::seconds(601));
    // Real time is measured here, as the fake clock would not show a hang. The RPC timeout is 20
    // seconds, so waiting a whole timeout for the frozen peer would break the limit of 10.
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(access->getDiskStatus(nullptr, nullptr), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
  }
}

// A port may be closed to this client, or no longer served, while its DIVA is fine.
TEST_F(DivaAccessTest, ADivaIsUsableAsLongAsOneOfItsPortsIs) {
  for (const int divas : {1, 3}) {
    for (const int open : {0, 1, 2}) {
      SCOPED_TRACE(std::to_string(divas) + " DIVAs, open port " + std::to_string(open));
      StandInCluster cluster({.divas = divas, .divaPorts = 3});
      const auto access = Open(cluster);
      // Open tells the client one port for each DIVA. The client has to learn of the other two
      // before ports are closed, or it could not fall back on them.
      ASSERT_EQ(access->UpdateDivaInfoFile(), 0);
      for (int i = 0; i < divas; ++i) {
        for (int port = 0; port < 3; ++port) {
          if (port != open) cluster.diva(i, port).Stop();
          // The first is the master.
          if (i > 0) {
            // The other DIVAs answer that they are not the master, so a request can succeed only
            // through the one open port of the first DIVA.
            cluster.diva(i, port).Inject(DivaProgramId, kAny, Fault::Status(EROFS), kAlways);
          }
        }
      }
      // One success would not be enough. The single port has to remain usable as time passes and
      // failed ports may come up for another try.
      for (int minute = 0; minute < 10; ++minute) {
        EXPECT_EQ(access->getDiskStatus(nullptr, nullptr), 0) << minute;
        clock_.Advance(std::chrono::minutes(1));
      }
    }
  }
}

TEST_F(DivaAccessTest, TellsOfClusterVolumesAndUsers) {
  StandInCluster cluster({.divas = 2});
  const auto access = Open(cluster);
  constexpr uint64_t kMb = 1 << 20;
  // `used` starts at 1, so the 0 expected below must have been written by the call.
  uint64_t capacity = 0, used = 1;
  const auto quota = [](uint64_t megabytes, uint64_t usedMb) {
    return Fault::Alter<diva::VolumeLookupResponse>([=](auto& reply, auto&) {
      reply.mutable_volinfo()->mutable_volproperties()->set_volumequotasizemb(megabytes);
      reply.mutable_volinfo()->mutable_volproperties()->set_ismirrorvol(true);
      reply.mutable_volinfo()->mutable_volquota()->set_volumequotasizemb(megabytes);
      reply.mutable_volinfo()->mutable_volquota()->set_volumeusedsizemb(usedMb);
    });
  };
  EXPECT_EQ(access->GetDiskStatusForFid({kRootCid, 16, 2}, &capacity, &used), 0);
  EXPECT_EQ(capacity, kMb * kMb);
  EXPECT_EQ(used, 0u);
  // The volume has a quota of 7 MB and uses 9. What is used is cut to the quota, so both values
  // are 7 * 2^20 = 7340032 bytes and used space never exceeds the capacity. Without a quota, as
  // above, the cluster's 2^40 bytes are told.
  cluster.Inject(DivaProgramId, diva::VolumeLookupProc, quota(7, 9));
  EXPECT_EQ(access->GetDiskStatusForFid({kRootCid, 16, 2}, &capacity, &used), 0);
  EXPECT_EQ(capacity, 7 * kMb);
  EXPECT_EQ(used, 7 * kMb);
  // Of a container that no volume has, the cluster's size is told, if that can be had.
  EXPECT_EQ(access->GetDiskStatusForFid({9, 16, 2}, &capacity, nullptr), 0);
  EXPECT_EQ(capacity, kMb * kMb);
  cluster.Inject(DivaProgramId, diva::ClusterInfoProc, Fault::Status(EACCES));
  EXPECT_EQ(access->GetDiskStatusForFid({9, 16, 2}, &capacity, &used), EACCES);

  bool isMirror = true;
  EXPECT_EQ(access->IsMirror(kRootCid, &isMirror), 0);
  EXPECT_FALSE(isMirror);
  // The quota of 0 does not matter here; the helper is used because it also marks the volume as a
  // mirror.
  cluster.Inject(DivaProgramId, diva::VolumeLookupProc, quota(0, 0));
  EXPECT_EQ(access->IsMirror(kRootCid, &isMirror), 0);
  EXPECT_TRUE(isMirror);

  Fid mount;
  std::string name;
  bool isRoot;
  cluster.AddVolume("projects", "/projects");
  // The added volume gets the number after the root volume, here 11.
  EXPECT_EQ(access->GetVolumeProp(kRootVolume + 1, &mount, &name, &isRoot), 0);
  EXPECT_EQ(mount.cid, kRootCid);
  EXPECT_EQ(name, "projects");
  EXPECT_FALSE(isRoot);
  EXPECT_EQ(access->GetVolumeProp(99, &mount, &name, &isRoot), -2);

  diva::ClusterInfoResponse info;
  cluster.diva(0).Inject(DivaProgramId, diva::ClusterInfoProc, Fault::Status(EACCES));
  // The injected fault serves one call, so the first returns EACCES to the caller without trying
  // again and the second succeeds. StatusOf tells the access where in this type of response the
  // status is.
  for (const int status : {EACCES, 0}) {
    EXPECT_EQ(access->MakeDIVARpcCall(diva::ClusterInfoProc, diva::ClusterInfoRequest(), &info,
                                      &StatusOf<diva::ClusterInfoResponse>),
              status);
  }

  diva::VolumeContainersMapResponse containers;
  cluster.diva(0).Inject(DivaProgramId, diva::VolumeContainersMapProc, Fault::Status(EIO));
  EXPECT_EQ(access->ListVolumeContainers(kRootCid, 0, &containers), EIO);
  // EIO just now went straight to the caller, while EROFS sends the request on to the other DIVA.
  // Asking twice shows that this also works when the first DIVA keeps refusing.
  cluster.diva(0).Inject(DivaProgramId, diva::VolumeContainersMapProc, Fault::Status(EROFS),
                         kAlways);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(access->ListVolumeContainers(kRootCid, 0, &containers), 0) << "from the next DIVA";
  }
  EXPECT_EQ(access->DeleteSnapshot(5, CredentialsMsg()), ENOENT);
  EXPECT_EQ(cluster.requests<diva::SnapshotRemoveRequest>(DivaProgramId, diva::SnapshotRemoveProc)
                .back()
                .snapshotid(),
            5);

  // ZooKeeper, also from DIVAs that know no request for it.
  EXPECT_EQ(access->getZkConnectString(), "127.0.0.1:5181");
  cluster.diva(0).Inject(DivaProgramId, diva::GetZkConnectStringProc, Fault::Reject(2));
  EXPECT_EQ(access->getZkConnectString(), "127.0.0.1:5181");

  currentUserInfo user;
  const auto find = [&](const char* name, uint32_t uid) {
    Op op;
    return op.Wait(access->GetUserInfoFromDIVA(op, name, uid, /*givesUpSoon=*/false, &user));
  };
  // A name takes precedence over the number, so "root" gives user 0 although 7 was passed. With an
  // empty name the number is looked up instead.
  EXPECT_EQ(find("root", 7), 0);
  EXPECT_EQ(user.userID, 0u);
  EXPECT_EQ(user.groups.front(), 0u);
  EXPECT_EQ(find("", 0), 0);
  EXPECT_EQ(user.userName, "root");
  EXPECT_EQ(find("nobody of that name", 0), EINVAL);
  // A user without any group is no use to the caller, so an answer with no group is reported as
  // ENOENT even though the DIVA found the user.
  cluster.Inject(DivaProgramId, diva::ResolveUserProc,
                 Fault::Alter<diva::ResolveUserResponse>(
                     [](auto& reply, auto&) { reply.mutable_creds()->clear_gids(); }));
  EXPECT_EQ(find("root", 0), ENOENT);
  uint32_t uid = 7, gid = 7;
  // With null as the first name, uid keeps its 7, and only gid is filled in from the second name.
  EXPECT_EQ(access->GetUserCredsFromDIVA(nullptr, "root", &uid, &gid), 0);
  EXPECT_EQ(uid, 7u);
  EXPECT_EQ(gid, 0u);
  cluster.Inject(DivaProgramId, diva::ResolveCredsProc, Fault::Status(ENOENT));
  EXPECT_EQ(access->GetUserCredsFromDIVA("root", nullptr, &uid, &gid), ENOENT);
}

// Commands go to the hosts of the DIVAs, here 127.0.0.1 to 127.0.0.3.
TEST_F(DivaAccessTest, ServicesOfTheNodesCarryOutCommands) {
  StandInCluster cluster;
  std::vector<std::unique_ptr<ScriptedPeer>> services;
  uint16_t port = 0;
  diva::ContainerRootLookupResponse reply;
  for (uint32_t i = 0; i < 3; ++i) {
    services.push_back(std::make_unique<ScriptedPeer>(
        ScriptedPeer::Options{.ip = "127.0.0." + std::to_string(i + 1), .port = port}));
    port = services[0]->port();
    services[i]->on<clustermetrics::ExecuteCommandRequest, clustermetrics::ExecuteCommandResponse>(
        HoststatsProgramId, clustermetrics::ExecuteCommandProc,
        [](auto&, auto&, standin::Call&) { return 0; });
    IPPort* diva = reply.add_ipports();
    diva->add_hosts(kLoopback + i);
    diva->set_port(1);
    // Each DIVA lists two ports, yet a host that refuses is not asked again for its second port:
    // the counts below go to {1, 1, 0}.
    diva->add_additionalports(2);
  }
  HoststatsService::hoststatsPort_ = port;
  const auto access = Open(cluster);
  const auto calls = [&] {
    std::vector<uint64_t> calls;
    for (const auto& service : services) {
      calls.push_back(service->calls(HoststatsProgramId, clustermetrics::ExecuteCommandProc));
    }
    return calls;
  };
  const auto refuse = [&](int i, int times) {
    services[i]->Inject(HoststatsProgramId, kAny, Fault::Status(EBUSY), times);
  };
  using Calls = std::vector<uint64_t>;
  HoststatsService& service = access->hoststats();
  // The client knows its DIVA by address already, but no list has been taken over yet, so the
  // command fails without reaching any service.
  EXPECT_EQ(service.executeCommand(clustermetrics::VOLUME_CREATE, "name v", false), -1);
  EXPECT_EQ(calls(), (Calls{0, 0, 0}));

  EXPECT_EQ(access->ProcessDIVAIPs(reply, 1), 0);
  refuse(0, 1);
  EXPECT_EQ(service.executeCommand(clustermetrics::VOLUME_CREATE, "name v", false), 0);
  EXPECT_EQ(calls(), (Calls{1, 1, 0}));
  EXPECT_EQ(service.executeCommand(clustermetrics::VOLUME_CREATE, "name v", false), 0);
  EXPECT_EQ(calls(), (Calls{1, 2, 0})) << "goes on with the one that accepted";
  for (int i : {0, 1, 2}) refuse(i, kAlways);
  EXPECT_EQ(service.executeCommand(clustermetrics::VOLUME_CREATE, "name v", true), -1);
  // Compared with {1, 2, 0} this is two more calls for each of the first two services and one for
  // the third, so the command gives up after five attempts.
  EXPECT_EQ(calls(), (Calls{3, 4, 1}));
  for (int i : {0, 1, 2}) services[i]->Heal();

  // Where the service runs on this host, it keeps the file of unreachable DIVAs.
  isHostStatsLocal_ = true;
  *reply.add_unreachableipports() = reply.ipports(2);
  // This client is not the service itself, so it passes the unreachable DIVAs on in a command,
  // which raises the first count from 3 to 4, and writes no file.
  EXPECT_EQ(Open(cluster)->ProcessDIVAIPs(reply, 1), 0);
  EXPECT_EQ(calls(), (Calls{4, 4, 1}));
  EXPECT_FALSE(std::filesystem::exists(StateFile()));
  // Now the client is the service itself. It writes the file directly and sends no command, so the
  // counts stay the same.
  isHostStats_ = true;
  EXPECT_EQ(Open(cluster)->ProcessDIVAIPs(reply, 1), 0);
  EXPECT_EQ(calls(), (Calls{4, 4, 1}));
  EXPECT_TRUE(std::filesystem::exists(StateFile()));
}

}  // namespace
}  // namespace kivo::fs
