#include "fs/client/fileclient/cc/location/cidcache.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <future>
#include <random>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/proto/clientdebug.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "testing/clock/clock.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::KivoHome;
using standin::Procedures;
using standin::StandInCluster;
using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr uint32_t kRoot = 2049;
// Means nothing to the cache until a test ties it to kRoot with AddSnapMapEntry.
constexpr uint32_t kSnapshot = 256'000'049;
const Fid kRootDir(kRoot, 16, 2);

// An update that takes the whole path of a request: it finds the master, reports a failure and
// tries again by itself, where GetBinding alone would only name a server.
int Chmod(KivClient& client, int mode) {
  SetattrRequest request;
  SetattrResponse response;
  kRootDir.Put(request.mutable_node());
  request.mutable_sattr()->set_mode(mode);
  return CallFileServer(client, {SetattrProc, "SetattrProc", kRootDir, true}, &request, &response);
}

class CidCacheTest : public testing::Test {
 protected:
  // A mode may be changed by the owner, so the root directory is given to the user who runs the
  // test.
  CidCacheTest() { cluster.Walk("/")->attr->set_uid(geteuid()); }  // for Chmod

  // The number of the server that a request goes to, or the error below 0.
  int ServerFor(uint32_t cid, bool isUpdate, bool forceSoftMount = false) {
    RpcBinding* binding;
    // Also leaves the cache's own id of the server in the fixture's `serverId`, for calls such as
    // RemoveServer. That id is not the number returned here, which counts the servers of the
    // cluster from 0.
    if (int err = cache.GetBinding(cid, isUpdate, &binding, &serverId, forceSoftMount)) return -err;
    for (int i = 0; i < cluster.options().servers; ++i) {
      if (cluster.server(i).port() == binding->port()) return i;
    }
    // A binding to a port that no server of the cluster has. It fails every comparison with a
    // server's number.
    return -1;
  }
  int Read(uint32_t cid) { return ServerFor(cid, false); }
  int Update(uint32_t cid) { return ServerFor(cid, true); }

  // Counts refused requests too, and those of every client of the cluster, from the start of the
  // test.
  uint64_t lookups() const { return cluster.calls(DivaProgramId, diva::ContainerLookupProc); }

  // Changes what the DIVA says of a container.
  template <class Change>
  void AlterLookups(Change change, int times = 1) {
    // The first `times` replies are altered, after which the DIVA tells the truth again. `change`
    // is captured by value because the fault runs when this function has long returned.
    cluster.Inject(DivaProgramId, diva::ContainerLookupProc,
                   Fault::Alter<diva::ContainerLookupResponse>(
                       [change](auto& reply, auto&) { change(reply.mutable_containers()); }),
                   times);
  }

  // The order of these members matters: the clock, the cluster and its configuration must be there
  // before the client opens, and are destroyed after it.
  FakeClock clock;
  StandInCluster cluster{{.servers = 3, .replicas = 3}};
  KivoHome home{{&cluster}};
  const std::shared_ptr<KivClient> client = OpenTestClient();
  CidCache& cache = *client->cidCache_;
  int serverId = 0;  // of the last request
  uint64_t volume = 0;
};

TEST_F(CidCacheTest, AContainerIsLookedUpWhenItIsNotKnownOrTooOld) {
  EXPECT_EQ(Read(0), -EINVAL);
  EXPECT_EQ(Update(kRoot), 0);  // known since the client opened
  EXPECT_EQ(lookups(), 0u);
  // The DIVA knows no such container. That answer costs one lookup, while the root came along when
  // the client was opened.
  EXPECT_EQ(Update(kRoot + 1), -ENOENT);
  EXPECT_EQ(lookups(), 1u);

  // The lifetime is 12 hours, or 43200 seconds. An entry of exactly that age still counts, and one
  // second more makes it too old, so the count goes from 1 to 2.
  clock.Advance(seconds(43200));
  EXPECT_EQ(Read(kRoot), 0);
  EXPECT_EQ(lookups(), 1u);
  clock.Advance(seconds(1));
  EXPECT_EQ(Read(kRoot), 0);
  EXPECT_EQ(lookups(), 2u);
  // An entry that may not be deleted outlives its age: 43201 seconds later the count is still 2.
  cache.SetNoDelete(kRoot, true);
  clock.Advance(seconds(43201));
  EXPECT_EQ(Read(kRoot), 0);
  EXPECT_EQ(lookups(), 2u);

  // The user's leave has ended while the DIVA was away.
  cache.SetNoDelete(kRoot, false);
  const ScopedIdentity user(getuid() + 1, 1001);
  // The entry is too old again now that nothing holds it. The first lookup is refused with ETIME
  // and the next one succeeds, which takes the count from 2 to 4.
  cluster.Inject(DivaProgramId, diva::ContainerLookupProc, Fault::Status(ETIME));
  EXPECT_EQ(Read(kRoot), 0);
  EXPECT_EQ(lookups(), 4u);
  uint64_t capacity;
  diva::VolumeContainersMapResponse page;
  for (const int procedure :
       {diva::VolumeLookupProc, diva::ClusterInfoProc, diva::VolumeContainersMapProc}) {
    // Each of these procedures is refused once in the same way, and the calls below must still end
    // with 0.
    cluster.Inject(DivaProgramId, procedure, Fault::Status(ETIME));
  }
  EXPECT_EQ(cache.divas().GetDiskStatusForFid(kRootDir, &capacity, nullptr), 0);
  EXPECT_EQ(cache.divas().getDiskStatus(&capacity, nullptr), 0);
  EXPECT_EQ(cache.divas().ListVolumeContainers(kRoot, 0, &page), 0);

  // Whoever means for ever may write a large number.
  cache.lifetimeSecs_ = UINT32_MAX;
  // Adding this lifetime to a time in 32 bits would wrap and make the entry look old. The count
  // stays at 4, so it still holds.
  EXPECT_EQ(Read(kRoot), 0);
  EXPECT_EQ(lookups(), 4u);

  // For a snapshot the container itself is asked for.
  cache.AddSnapMapEntry(kSnapshot, kRoot);
  // The DIVA does not know kRoot + 1, so the read below can only succeed by way of kRoot, the
  // container that was named first.
  cache.AddSnapMapEntry(kSnapshot, kRoot + 1);
  cache.AddSnapMapEntry(kRoot + 1, kRoot);
  EXPECT_EQ(Read(kSnapshot), 0);
  EXPECT_TRUE(cache.IsSnapOrMirror(kSnapshot));
  // The third entry has left no trace: 0 stands for a container that is not known as a snapshot's.
  EXPECT_EQ(cache.GetRWCid(kRoot + 1), 0u);
}

struct ThreeDivas : testing::Test {
  // The time-out is static and so holds for the whole process. The destructor puts 300 back for
  // the tests that follow.
  ThreeDivas() { RpcBinding::timeoutSeconds_ = 20; }
  ~ThreeDivas() override { RpcBinding::timeoutSeconds_ = 300; }

  uint64_t lookups() const { return cluster.calls(DivaProgramId, diva::ContainerLookupProc); }
  int LookUp() {
    RpcBinding* binding;
    int id;
    // Without its entry the cache has to ask a DIVA, so each call of LookUp causes at least one
    // lookup.
    cache.RemoveEntryForCid(kRoot);
    return cache.GetBinding(kRoot, false, &binding, &id);
  }

  int FindRoot(bool givesUpSoon = false) {
    currentUserInfo user;
    Op op;
    return op.Wait(divas.GetUserInfoFromDIVA(op, "root", 0, givesUpSoon, &user));
  }

  StandInCluster cluster{{.divas = 3}};
  KivoHome home{{&cluster}};
  const std::shared_ptr<KivClient> client = OpenTestClient();
  CidCache& cache = *client->cidCache_;
  DivaAccess& divas = cache.divas();
};

TEST_F(ThreeDivas, ASilentOneHoldsUpNoQuestionThatTheOthersCanAnswer) {
  // Freezes the very DIVA that a question without need of the master would go to, so that the
  // questions below meet silence first.
  const int port = divas.GetDivaBinding(/*needsMaster=*/false)->port();
  for (int i : {0, 1, 2}) {
    if (cluster.diva(i).port() == port) cluster.diva(i).Freeze();
  }
  const std::function<int()> questions[] = {
      [&] { return LookUp(); },
      [&] {
        diva::ContainerLookupResponse response;
        return cache.getContainerInfo(std::array{kRoot}, &response);
      },
      [&] {
        uint32_t cid;
        // ENOENT is a proper answer to this question. Any other result, success included, counts
        // as a failure.
        return cache.GetCidForVolume("unknown", VolLinkAttrTypeDefault, &cid) == ENOENT ? 0 : -1;
      },
      [&] { return divas.getZkConnectString().empty() ? -1 : 0; },
      [&] {
        diva::VolumePropertiesLookupResponse response;
        return divas.GetVolumeProperties(10, &response);
      },
      [&] { return FindRoot(); },
      [&] {
        uint32_t uid;
        return divas.GetUserCredsFromDIVA("root", nullptr, &uid, nullptr);
      },
  };
  const auto start = std::chrono::steady_clock::now();
  std::vector<std::future<int>> results;
  for (const auto& ask : questions) results.push_back(std::async(std::launch::async, ask));
  for (auto& result : results) {
    // All questions run at once. Every 10 ms of waiting moves the clock on by another 100 ms,
    // which shortens the waits for the silent DIVA.
    while (result.wait_for(milliseconds(10)) != std::future_status::ready) {
      AdvanceClock(milliseconds(100));
    }
    // Prints the question's place in the array above, counted from 0.
    EXPECT_EQ(result.get(), 0) << &result - results.data();
  }
  // The bound lies below the fixture's time-out of 20 seconds, which is what a question stuck with
  // the silent DIVA would have to sit out.
  EXPECT_LT(std::chrono::steady_clock::now() - start, seconds(15));
  GetDivaInfoResponse info;  // and is not left alone for being slow
  EXPECT_EQ(divas.FillDivaInfo(0, &info), 0);
  for (const DivaEntryInfo& diva : info.divainfo()) EXPECT_TRUE(diva.valid()) << diva.port();
}

TEST_F(ThreeDivas, SlowOnesAreAskedOnceMoreAndThenGivenTheirTime) {
  // Users may come from a slow directory, which says nothing of containers.
  cluster.Inject(DivaProgramId, diva::ResolveUserProc,
                 Fault::Delay(std::chrono::milliseconds(1500)), Procedures::kAlways);
  // Two questions make two calls: a delay of 1.5 seconds does not get a question about users asked
  // again.
  for (const bool givesUpSoon : {false, true}) EXPECT_EQ(FindRoot(givesUpSoon), 0);
  EXPECT_EQ(cluster.calls(DivaProgramId, diva::ResolveUserProc), 2u);
  cluster.Inject(DivaProgramId, diva::ContainerLookupProc,
                 Fault::Delay(std::chrono::milliseconds(1500)), Procedures::kAlways);
  EXPECT_EQ(LookUp(), 0);
  // One question has caused four lookups. As there are only three DIVAs, at least one of them was
  // asked twice before an answer was waited for.
  EXPECT_EQ(lookups(), 4u);
  // That the master is quick says nothing of them.
  diva::ClusterInfoResponse response;
  EXPECT_EQ(divas.getClusterInfo(&response, /*diskUsageOnly=*/true), 0);
  // Now a single lookup is enough, 5 in all: that the DIVAs are slow with containers is
  // remembered, and the quick answer to another procedure has not wiped it out.
  EXPECT_EQ(LookUp(), 0);
  EXPECT_EQ(lookups(), 5u);
  // Nor are they hurried where the time-out is short.
  RpcBinding::timeoutSeconds_ = 4;
  // The delay of 1.5 seconds fits into a time-out of 4, so this again adds just one lookup.
  EXPECT_EQ(LookUp(), 0);
  EXPECT_EQ(lookups(), 6u);
}

TEST_F(CidCacheTest, OneThreadLooksUpForAllWhoAsk) {
  cache.RemoveEntryForCid(kRoot);
  // Keeps the first lookup open for 50 ms, so that the other threads arrive while it is under way.
  cluster.Inject(DivaProgramId, diva::ContainerLookupProc,
                 Fault::Delay(std::chrono::milliseconds(50)));
  std::vector<std::jthread> threads;
  for (int i = 0; i < 16; ++i) {
    threads.emplace_back([&] {
      RpcBinding* binding;
      int id;
      EXPECT_EQ(cache.GetBinding(kRoot, false, &binding, &id), 0);
    });
  }
  // Destroying a jthread joins it. Only then have all 16 got their answer, and the count is final.
  threads.clear();
  EXPECT_EQ(lookups(), 1u);
}

TEST_F(CidCacheTest, AServerWithoutTheContainerIsAvoidedForAMinute) {
  EXPECT_EQ(Read(kRoot), 0);
  cache.HandleEnodevForCid(kRoot, false, serverId);
  // Server 0 is passed over for this container, which leaves two of three usable. At 59 seconds
  // that still holds, at 60 the server is back in its old place.
  EXPECT_EQ(Read(kRoot), 1);
  EXPECT_EQ(cache.ValidNumFileServers(kRoot), 2);
  clock.Advance(seconds(59));
  EXPECT_EQ(Read(kRoot), 1);
  clock.Advance(seconds(1));
  EXPECT_EQ(Read(kRoot), 0);

  // Once none of them had it, the DIVA is asked again.
  for (int server : {0, 1, 2}) {
    // The clock stands still here, so the marks pile up: reads go to 0, 1 and 2 without a lookup.
    // With all three marked, the next read asks the DIVA, and the fresh answer brings server 0
    // back without the minute's wait.
    EXPECT_EQ(Read(kRoot), server);
    EXPECT_EQ(lookups(), 0u);
    cache.HandleEnodevForCid(kRoot, false, serverId);
  }
  EXPECT_EQ(Read(kRoot), 0);
  EXPECT_EQ(lookups(), 1u);
}

TEST_F(CidCacheTest, AServerThatFailedIsLeftAloneForFiveMinutes) {
  EXPECT_EQ(Read(kRoot), 0);
  const int failed = serverId;
  cache.AddSnapMapEntry(kSnapshot, kRoot);
  // The failure is reported under the snapshot's number, yet it is kRoot's next read that goes
  // elsewhere, as both are on the same servers.
  cache.RemoveServer(kSnapshot, false, failed);
  EXPECT_FALSE(cache.IsServerAlive(failed));
  EXPECT_EQ(Read(kRoot), 1);
  EXPECT_EQ(lookups(), 0u);

  clock.Advance(seconds(299));
  // Forgetting the entry shows that the failure is kept with the server and not with the
  // container: the fresh answer lists server 0 as before, but it is used only once 300 seconds
  // have passed.
  cache.RemoveEntryForCid(kRoot);
  EXPECT_EQ(Read(kRoot), 1);
  clock.Advance(seconds(1));
  cache.RemoveEntryForCid(kRoot);
  EXPECT_EQ(Read(kRoot), 0);
  EXPECT_EQ(serverId, failed);
  EXPECT_TRUE(cache.IsServerAlive(failed));

  // When none is left, the master is tried all the same, and the others in their turn.
  for (int server : {0, 1, 2, 0, 0, 1, 0, 2}) {
    // The first three reads use the servers up in order. From the fourth on all have failed, and
    // of those five tries the master, 0, gets three while 1 and 2 get one each. The eight seconds
    // that go by are far too few for a failure to be forgotten.
    EXPECT_EQ(Read(kRoot), server);
    cache.RemoveServer(kRoot, false, serverId);
    clock.Advance(seconds(1));
  }
}

TEST_F(CidCacheTest, TheDivaNamesANewMasterForOneThatFailed) {
  EXPECT_EQ(Update(kRoot), 0);
  RpcBinding* master = cache.GetBindingAt(serverId);
  const auto report = [&] { return cache.ReportNodeFailure(kRoot, master, serverId); };
  {  // nobody else can count on this one
    const std::atomic<bool> stop = false;
    const StopsWith ends(&stop);
    EXPECT_EQ(report(), 0);
  }
  for (int i = 0; i < 3; ++i) EXPECT_EQ(report(), 0);  // the DIVA hears of it still
  // Four reports have made two calls. The one that may be stopped goes alone, and the three after
  // it share one, as the clock has not moved between them.
  EXPECT_EQ(cluster.calls(DivaProgramId, diva::ContainerOnFileServerFailProc), 2u);
  EXPECT_TRUE(cache.IsServerAlive(serverId));
  EXPECT_EQ(Update(kRoot), 0);

  cluster.server(0).Stop();
  clock.Advance(seconds(1));
  // A second later the shared answer no longer serves. This report reaches the DIVA, which now
  // names server 1 as master.
  EXPECT_EQ(report(), 0);
  EXPECT_FALSE(cache.IsServerAlive(serverId));
  EXPECT_EQ(Update(kRoot), 1);

  // For half an hour only the new master is sure to have the newest data.
  cluster.MoveContainer(kRoot, {1, 2, 0});
  EXPECT_EQ(Read(kRoot), 1);
  cache.HandleEnodevForCid(kRoot, false, serverId);
  // The preference yields when the new master itself says that it lacks the container.
  EXPECT_NE(Read(kRoot), 1);
}

TEST_F(CidCacheTest, ANewMasterIsPreferredForHalfAnHourAndNoLonger) {
  EXPECT_EQ(Update(kRoot), 0);
  cluster.server(0).Stop();
  EXPECT_EQ(cache.ReportNodeFailure(kRoot, cache.GetBindingAt(serverId), serverId), 0);
  cluster.MoveContainer(kRoot, {1, 2, 0});
  const auto refill = [&] {
    diva::ContainerLookupResponse told;
    ASSERT_EQ(cache.getContainerInfo(std::span(&kRoot, 1), &told), 0);
    // Turns the servers from {1, 2, 0} into {2, 0, 1} while the master stays 1. A read that goes
    // to 1 therefore follows the preference, and one that goes to 2 the plain order of the list.
    std::ranges::rotate(*told.mutable_containers(0)->mutable_aservers(),
                        told.mutable_containers(0)->mutable_aservers()->begin() + 1);
    EXPECT_TRUE(cache.AddContainerInfo(kRoot, told.containers(0), "test"));
  };
  refill();
  EXPECT_EQ(Read(kRoot), 1);
  clock.Advance(std::chrono::minutes(20));
  // The same record again after 20 minutes must not start the half hour anew. At 31 minutes the
  // preference is over and the read goes to 2, the first in the list.
  refill();
  EXPECT_EQ(Read(kRoot), 1);
  clock.Advance(std::chrono::minutes(11));
  EXPECT_EQ(Read(kRoot), 2);
}

TEST_F(CidCacheTest, AUserWhoseReportIsRefusedDoesNotWaitForAnothers) {
  EXPECT_EQ(Read(kRoot), 0);
  // With its master marked as failed, the container's next update has to report that to the DIVA
  // first, where the injected refusals wait.
  cache.RemoveServer(kRoot, /*isUpdate=*/false, serverId);
  cluster.Inject(DivaProgramId, diva::ContainerOnFileServerFailProc, Fault::Status(EACCES), 2);
  {
    const ScopedIdentity user(getuid() + 1, 1001);
    // The refusal goes to the user who met it. It is not kept as the answer for the process, whose
    // own update succeeds right after.
    EXPECT_EQ(Update(kRoot), -EACCES);
  }
  EXPECT_EQ(Update(kRoot), 0);  // the process itself goes on
}

// The DIVA still hears of the master, which the client cannot reach: it has moved.
TEST_F(CidCacheTest, AMasterThatLivesElsewhereIsLookedUp) {
  cluster.server(0).Stop();
  for (const int status : {EAGAIN, 0}) {
    cluster.MoveContainer(kRoot, {0, 1, 2});
    cache.RemoveEntryForCid(kRoot);
    // Fills the cache while the DIVA still names server 0. The move that follows happens behind
    // the cache's back, so the entry is out of date when Chmod uses it.
    EXPECT_EQ(Update(kRoot), 0);
    cluster.MoveContainer(kRoot, {1, 2});
    cluster.Inject(DivaProgramId, diva::ContainerOnFileServerFailProc,
                   Fault::Alter<diva::ContainerOnFileServerFailResponse>([=](auto& reply, auto&) {
                     // The reply names no new place, with either status. The client has to look
                     // the container up to find that server 1 has it.
                     reply.clear_container();
                     reply.set_status(status);
                   }),
                   Procedures::kAlways);
    EXPECT_EQ(Chmod(*client, 0700), 0) << status;
    EXPECT_EQ(Update(kRoot), 1);
  }
}

TEST_F(CidCacheTest, ServersThatHaveMovedAreAskedForAtOnce) {
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Read(kRoot), i);
    // Takes the server out of use by hand. After three rounds none is left, although the DIVA
    // would still name all three.
    EXPECT_EQ(cache.InvalidateServerEntry(serverId), 0);
  }
  // Empties the record of sleeps, so that the comparison below covers this one read. No sleep
  // means that the DIVA was asked without a pause before it.
  clock.TakeSleeps();
  EXPECT_EQ(Read(kRoot), 0);
  EXPECT_EQ(clock.TakeSleeps(), std::vector<int64_t>());
}

// While a cluster starts, or its servers elect a master, the DIVA has none to name.
TEST_F(CidCacheTest, AHardMountWaitsAMinuteForTheDivaToNameAServer) {
  const auto nameNoServer = [](auto* containers) { containers->Mutable(0)->clear_aservers(); };
  const auto nameNoMaster = [](auto* containers) { containers->Mutable(0)->clear_mserver(); };
  cache.RemoveEntryForCid(kRoot);
  // Four answers name no server and the fifth does. The read has to outlast them instead of
  // failing at the first.
  AlterLookups(nameNoServer, 4);
  EXPECT_EQ(Read(kRoot), 0);
  cache.RemoveEntryForCid(kRoot);
  AlterLookups(nameNoMaster, 4);
  EXPECT_EQ(Update(kRoot), 0);

  cache.RemoveEntryForCid(kRoot);
  AlterLookups(nameNoMaster, Procedures::kAlways);
  const auto secondsToFail = [&] {
    const uint64_t start = clock.NowMillis();
    EXPECT_EQ(Update(kRoot), -ENODEV);
    return (clock.NowMillis() - start) / 1000;
  };
  for (int hour : {0, 1}) {
    SCOPED_TRACE(hour);
    const uint64_t seconds = secondsToFail();
    EXPECT_GE(seconds, 60u);
    EXPECT_LE(seconds, 80u);
    // The first update has waited the minute out, so the second finds it used up and fails at
    // once. After an hour without trouble a new minute is granted, which the second round checks.
    EXPECT_EQ(secondsToFail(), 0u) << "all who wait share the minute";
    clock.Advance(std::chrono::hours(1));
  }
  EXPECT_EQ(Read(kRoot), 0);
  // The entry lacks a master but is kept, and it serves this second read without another lookup.
  const uint64_t before = lookups();
  EXPECT_EQ(Read(kRoot), 0);
  EXPECT_EQ(lookups(), before) << "to read takes no master";
}

// Those that nobody writes to: what only the master answers as a rule, another copy can.
TEST_F(CidCacheTest, MirrorsAndSnapshotsNeedNoMaster) {
  const auto isMirror = [](diva::ContainerInfo* info) { info->set_mirrorcontainer(7); };
  const auto isSnapshot = [](diva::ContainerInfo* info) { info->set_snapshotid(7); };
  const auto isNeither = [](diva::ContainerInfo*) {};
  const struct {
    const char* name;
    void (*mark)(diva::ContainerInfo*);
    uint32_t cid;
  } kCases[] = {{"mirror", isMirror, kRoot},
                {"snapshot", isSnapshot, kRoot},
                {"snapshot on another container's servers", isNeither, kSnapshot}};
  // Concerns the third case: the record of kRoot carries no mark there, and only this entry tells
  // that kSnapshot is a snapshot's container.
  cache.AddSnapMapEntry(kSnapshot, kRoot);
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    cache.RemoveEntryForCid(kRoot);
    AlterLookups(
        [mark = c.mark](auto* containers) {
          mark(containers->Mutable(0));
          containers->Mutable(0)->clear_mserver();
        },
        Procedures::kAlways);
    clock.TakeSleeps();
    GetattrRequest request;
    GetattrResponse response;
    kRootDir.Put(request.mutable_node());
    // As an update the call would go to the master, which no reply names; the last flag lets
    // another copy do. Only the call's fid differs between the cases, while the node in the
    // request stays the same.
    const FsCall call{.procedure = GetattrProc,
                      .name = "GetattrProc",
                      .fid = Fid(c.cid, 16, 2),
                      .isUpdate = true,
                      .anyCopyIfReadOnly = true};
    EXPECT_EQ(CallFileServer(*client, call, &request, &response), 0);
    // No sleep was recorded, so nobody waited for a master to be named.
    EXPECT_EQ(clock.TakeSleeps(), std::vector<int64_t>());
  }
}

TEST_F(CidCacheTest, AnAnswerThatComesLateTakesNothingBack) {
  EXPECT_EQ(Update(kRoot), 0);
  RpcBinding* master = cache.GetBindingAt(serverId);
  cache.RemoveEntryForCid(kRoot);
  cluster.Inject(DivaProgramId, diva::ContainerLookupProc,
                 Fault::Delay(std::chrono::milliseconds(100)));
  // This lookup must be under way before server 0 stops, hence the loop that waits for the count
  // to rise. Its answer is held back for 100 ms and can thus arrive after the report has made
  // server 1 the master. The last line checks that it does not bring server 0 back.
  std::jthread reader([&] { EXPECT_EQ(cache.GetVolIdForCid(kRoot, &volume), 0); });
  while (lookups() == 0) std::this_thread::yield();
  cluster.server(0).Stop();
  EXPECT_EQ(cache.ReportNodeFailure(kRoot, master, serverId), 0);
  reader.join();
  EXPECT_EQ(Update(kRoot), 1);
}

TEST_F(CidCacheTest, AClientThatKnowsItsServerNeedsNoDiva) {
  Server server;
  server.add_ips()->set_host(0x7f000001);
  server.mutable_ips(0)->set_port(cluster.server(0).port());
  const auto alone = OpenTestClient(
      {.clusterName = client->clusterName_, .rootCid = kRoot, .rootCidServer = &server});
  EXPECT_EQ(Chmod(*alone, 0700), 0);
  cluster.server(0).Stop();
  EXPECT_NE(Chmod(*alone, 0700), 0);
  cluster.server(0).Start();
  // The same client goes on once its server is back at the same port. It need not be opened again.
  EXPECT_EQ(Chmod(*alone, 0700), 0);

  // It trusts what it was told for ever, and no other client does.
  clock.Advance(seconds(43201));
  // The one lookup is that of the fixture's client, whose entry is over 12 hours old by now. Hence
  // the other client has made none, though its entry is as old.
  EXPECT_EQ(Read(kRoot), 0);
  EXPECT_EQ(lookups(), 1u);
}

// It reports a connection that breaks, but the DIVA may be of no help.
TEST_F(CidCacheTest, AKeyValueStoreClientWaitsForNoDiva) {
  Server server;
  server.add_ips()->set_host(0x7f000001);
  server.mutable_ips(0)->set_port(cluster.server(0).port());
  TestClientOptions options;
  options.isKvStoreClient = true;
  options.rootCid = kRoot;
  options.rootCidServer = &server;
  const auto alone = OpenTestClient(options);
  // Keeps the only record of where the root is, as no DIVA here could replace it.
  alone->cidCache_->SetNoDelete(kRoot, true);
  const struct {
    const char* name;
    std::function<void(standin::ScriptedPeer&)> happens;
  } kCases[] = {
      {"starting",
       [](auto& diva) {
         diva.Inject(DivaProgramId, Procedures::kAny, Fault::Status(ESRCH), Procedures::kAlways);
       }},
      {"silent", [](auto& diva) { diva.Freeze(); }},
      {"down", [](auto& diva) { diva.Stop(); }},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    c.happens(cluster.diva(0));
    // Breaks the connection at the next update, once. The client has to get over that and repeat
    // the request, whatever state its DIVA is in.
    cluster.Inject(FileServerProgramId, SetattrProc, Fault::Drop());
    EXPECT_EQ(Chmod(*alone, 0700), 0);
    // Undoes the first two cases, so that the next one does not begin with their trouble. The
    // stopped DIVA comes last.
    cluster.diva(0).Thaw();
    cluster.diva(0).Heal();
  }
}

TEST_F(CidCacheTest, ASoftMountGivesUpWithoutAServer) {
  cache.RemoveEntryForCid(kRoot);
  cache.hardMount_ = false;
  // One reply without a master is enough to fail a soft mount, where a hard one would go on asking
  // for a minute. The next update gets a true reply and succeeds.
  AlterLookups([](auto* containers) { containers->Mutable(0)->clear_mserver(); });
  EXPECT_EQ(Update(kRoot), -ENODEV);
  EXPECT_EQ(Update(kRoot), 0);

  for (int i : {0, 1, 2}) cluster.server(i).Stop();
  cluster.diva(0).Stop();
  clock.TakeSleeps();
  cache.RemoveEntryForCid(kRoot);
  // Here no DIVA answers at all, hence EAGAIN and not the ENODEV of an answer that names no usable
  // server.
  EXPECT_EQ(Read(kRoot), -EAGAIN);
}

TEST_F(CidCacheTest, AnswersQuestionsAboutContainers) {
  std::vector<std::string> hosts;
  std::vector<uint16_t> ports;
  std::string master;
  uint16_t masterPort;
  ASSERT_EQ(cache.GetHostsPortsForCid(kRoot, &hosts, &ports, &master, &masterPort), 0);
  EXPECT_EQ(hosts, (std::vector<std::string>{"standin0", "standin1", "standin2"}));
  EXPECT_EQ(ports[2], cluster.server(2).port());
  EXPECT_EQ(master, "standin0");
  EXPECT_EQ(masterPort, cluster.server(0).port());

  std::vector<IpAddr> ips;
  std::vector<int> ipPorts;
  ASSERT_EQ(cache.GetIpPortsForCid(kRoot, &ips, &ipPorts), 0);
  ASSERT_EQ(ips.size(), 3u);
  EXPECT_EQ(ips[0].toString(), "127.0.0.1");

  // A container that is known by its servers alone: its volume is asked for once.
  cache.RemoveEntryForCid(kRoot);
  // The addresses and the ports come from two different queries. They match because both list the
  // servers in the same order.
  cache.AddEntriesForCid(kRoot, ips, ports, "test");
  EXPECT_EQ(cache.GetVolIdForCid(kRoot, &volume), 0);
  EXPECT_GT(volume, 0u);
  EXPECT_EQ(cache.GetVolIdForCid(kRoot, &volume), 0);
  EXPECT_EQ(lookups(), 1u);

  RpcBinding* binding;
  // The first call accepts only ports that file servers use, which 5660 is and 5692 is not. The
  // other one takes a port like 80 too.
  EXPECT_EQ(cache.GetLocalYormBinding(5692, &binding), EINVAL);
  ASSERT_EQ(cache.GetLocalYormBinding(5660, &binding), 0);
  EXPECT_EQ(binding->port(), 5660);
  ASSERT_EQ(cache.GetLocalServiceBinding(80, &binding), 0);
}

TEST_F(CidCacheTest, RepliesThatMakeNoSenseDoNoHarm) {
  // On a soft mount a useless reply ends the request at once, so the altered reply shows in the
  // result.
  cache.hardMount_ = false;
  const struct {
    const char* name;
    std::function<void(google::protobuf::RepeatedPtrField<diva::ContainerInfo>*)> change;
    // What Read is to return: a server's number, or a negated error.
    int server;
  } kCases[] = {
      {"no container", [](auto* containers) { containers->Clear(); }, -ENODEV},
      {"no servers", [](auto* containers) { containers->Mutable(0)->clear_aservers(); }, -ENODEV},
      {"no addresses",
       [](auto* containers) {
         for (Server& server : *containers->Mutable(0)->mutable_aservers()) server.clear_ips();
       },
       -ENODEV},
      {"no ports",
       [](auto* containers) {
         for (Server& server : *containers->Mutable(0)->mutable_aservers()) {
           server.mutable_ips(0)->clear_port();
         }
       },
       -ENODEV},
      {"one without an address",
       [](auto* containers) { containers->Mutable(0)->mutable_aservers(0)->clear_ips(); }, 1},
      {"more unreachable servers than servers",
       [](auto* containers) {
         for (int i = 0; i < 100; ++i) {
           *containers->Mutable(0)->add_unreachableservers() = containers->Get(0).aservers(2);
         }
       },
       2},
      {"the master last of many",
       [](auto* containers) {
         diva::ContainerInfo* info = containers->Mutable(0);
         const Server other = info->aservers(2);
         // The list grows to 1003 places. After the swaps places 0 to 999 all hold server 2, while
         // server 0 is at 1000 and server 1 at 1001. A read goes to 2, but an update must still
         // find the master so far down.
         for (int i = 0; i < 1'000; ++i) *info->add_aservers() = other;
         info->mutable_aservers()->SwapElements(0, 1'000);
         info->mutable_aservers()->SwapElements(1, 1'001);
       },
       2},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    cache.RemoveEntryForCid(kRoot);
    AlterLookups(c.change);
    EXPECT_EQ(Read(kRoot), c.server);
    // Only one reply was altered. Whether the cache kept what was usable of it or has to ask
    // again, updates must reach the master.
    EXPECT_EQ(Update(kRoot), 0);
  }
}

TEST_F(CidCacheTest, RequestsOfManyThreadsSurviveWhateverServersDo) {
  constexpr int kThreads = 32, kRequests = 60;
  std::atomic<int> left = kThreads;
  std::vector<std::jthread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      for (int i = 0; i < kRequests; ++i) {
        GetattrRequest getattr;
        GetattrResponse attributes;
        kRootDir.Put(getattr.mutable_node());
        EXPECT_EQ(
            CallFileServer(*client, {GetattrProc, "GetattrProc", kRootDir}, &getattr, &attributes),
            0);
        // The modes run from 0700 to 0707, so the owner keeps full access whichever thread came
        // last.
        EXPECT_EQ(Chmod(*client, 0700 + t % 8), 0);
      }
      --left;
    });
  }
  // Its master dies and comes back, and it moves from server to server.
  for (int i = 0; left > 0; ++i) {
    // The victim is the master each time from the second round on. Round 0 stops server 0 and
    // leaves the container on {1, 0}, round 1 stops server 1 and leaves it on {2, 1}, and so on
    // until all threads are done.
    const int victim = i % 3;
    cluster.server(victim).Stop();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    cluster.server(victim).Start();
    cluster.MoveContainer(kRoot, {(victim + 1) % 3, victim});
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

// A server may come back at another port. The location service tells that it is the same.
TEST(CidCache, TheFirstContainerOfAServerThatHasMovedWaitsForAll) {
  FakeClock clock;
  StandInCluster cluster({.servers = 2});
  for (const char* volume : {"a", "b", "c", "d"}) {
    cluster.AddVolume(volume, std::string("/") + volume);
  }
  const KivoHome home({&cluster});
  const auto client = OpenTestClient();
  const auto ask = [&](bool isUpdate) {
    for (const auto& [id, volume] : cluster.volumes) {
      const Fid root(volume.cids[0], 16, 2);
      GetattrRequest request;
      GetattrResponse response;
      root.Put(request.mutable_node());
      EXPECT_EQ(CallFileServer(*client, {GetattrProc, "GetattrProc", root, isUpdate}, &request,
                               &response),
                0);
    }
  };
  const auto tellSameServer = [&](auto& reply, auto&) {
    const auto change = [&](diva::ContainerInfo* info) {
      // Both servers are passed off under the id of server 0, so that the client sees one server
      // that changes its port.
      for (Server& server : *info->mutable_aservers()) server.set_serverid(cluster.server(0).id());
      info->mutable_mserver()->set_serverid(cluster.server(0).id());
    };
    // One lambda serves two kinds of reply: a lookup carries a list of containers, a report of a
    // failure a single one.
    if constexpr (requires { reply.mutable_containers(); }) {
      for (diva::ContainerInfo& info : *reply.mutable_containers()) change(&info);
    } else {
      change(reply.mutable_container());
    }
  };
  cluster.Inject(DivaProgramId, diva::ContainerLookupProc,
                 Fault::Alter<diva::ContainerLookupResponse>(tellSameServer), Procedures::kAlways);
  cluster.Inject(DivaProgramId, diva::ContainerOnFileServerFailProc,
                 Fault::Alter<diva::ContainerOnFileServerFailResponse>(tellSameServer),
                 Procedures::kAlways);
  const auto moveTo = [&](int server) {
    if (!cluster.server(server).running()) cluster.server(server).Start();
    // There are two servers, so 1 - server is the other one. Just one of them runs after each
    // move, and the sleeps recorded so far are dropped.
    cluster.server(1 - server).Stop();
    for (const auto& [id, volume] : cluster.volumes)
      cluster.MoveContainer(volume.cids[0], {server});
    clock.TakeSleeps();
  };
  moveTo(0);
  ask(false);

  moveTo(1);
  ask(/*isUpdate=*/false);
  // A single sleep of one second for all the volumes: once the first request has learnt where the
  // server is now, the containers after it go there without a wait.
  EXPECT_EQ(clock.TakeSleeps(), std::vector<int64_t>{1000});
  moveTo(0);
  ask(/*isUpdate=*/true);
  EXPECT_EQ(clock.TakeSleeps(), std::vector<int64_t>()) << "the answer to its report tells where";
}

// What one thread learns or forgets of a container never leads another to a server without it.
TEST(CidCache, AnswersStayTrueWhileManyThreadsLearnAndForget) {
  constexpr int kThreads = 32, kSteps = 60;
  FakeClock clock;
  StandInCluster cluster({.servers = 5, .replicas = 3});
  cluster.AddVolume("users", "/users");
  const KivoHome home({&cluster});
  const auto client = OpenTestClient();
  CidCache& cache = *client->cidCache_;

  // A copy, as the main thread goes on changing the cluster's own map while the workers read this
  // one. It stays true, since the moves below only reorder the servers of a container.
  const std::map<uint32_t, StandInCluster::Container> containers = cluster.containers;
  const auto holds = [&](uint32_t cid, const RpcBinding* binding) {
    return std::ranges::any_of(containers.at(cid).servers, [&](int server) {
      return cluster.server(server).port() == binding->port();
    });
  };
  const auto learnAndForget = [&](std::minstd_rand random) {
    const auto& [cid, container] = *std::next(containers.begin(), random() % containers.size());
    const bool isUpdate = random() % 2;
    RpcBinding* binding;
    int serverId;
    ASSERT_EQ(cache.GetBinding(cid, isUpdate, &binding, &serverId), 0);
    EXPECT_TRUE(holds(cid, binding));
    EXPECT_EQ(cache.GetBindingAt(serverId), binding);
    uint64_t volume;
    EXPECT_EQ(cache.GetVolIdForCid(cid, &volume), 0);
    EXPECT_EQ(volume, container.volume);
    diva::ContainerLookupResponse told;
    // Each step ends by making the cache forget, doubt or relearn the container, so that other
    // threads meet every such change in the middle of their own lookups.
    switch (random() % 5) {
      case 0:
        return cache.RemoveServer(cid, isUpdate, serverId);
      case 1:
        return cache.HandleEnodevForCid(cid, isUpdate, serverId);
      case 2:
        return cache.RemoveEntryForCid(cid);
      case 3:
        EXPECT_EQ(cache.ReportNodeFailure(cid, binding, serverId), 0);
        return;
      case 4:
        ASSERT_EQ(cache.getContainerInfo(std::span(&cid, 1), &told), 0);
        EXPECT_TRUE(holds(cid, cache.AddContainerInfo(cid, told.containers(0), "test")));
    }
  };
  std::atomic<int> left = kThreads;
  std::vector<std::jthread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      // Every step has a seed of its own, from 1 to 1920, so its choices do not depend on how the
      // threads interleave.
      for (int i = 0; i < kSteps; ++i) learnAndForget(std::minstd_rand(t * kSteps + i + 1));
      --left;
    });
  }
  // Meanwhile each container has one master after the other.
  std::map<uint32_t, std::vector<int>> servers;
  // The body runs at least once, so the map of orders is filled for the final check even if the
  // workers finish early.
  do {
    for (const auto& [cid, container] : containers) {
      auto& order = servers.try_emplace(cid, container.servers).first->second;
      // Makes the next server the master: {0, 1, 2} becomes {1, 2, 0}, and then {2, 0, 1}.
      std::ranges::rotate(order, order.begin() + 1);
      cluster.MoveContainer(cid, order);
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  } while (left > 0);
  threads.clear();

  for (const auto& [cid, order] : servers) {
    // Starts from an empty entry, as the cached one may name an earlier master. The update must
    // then get the server that the last move put first.
    cache.RemoveEntryForCid(cid);
    RpcBinding* master;
    int serverId;
    ASSERT_EQ(cache.GetBinding(cid, true, &master, &serverId), 0);
    EXPECT_EQ(master->port(), cluster.server(order.front()).port()) << cid;
  }
}

}  // namespace
}  // namespace kivo::fs
