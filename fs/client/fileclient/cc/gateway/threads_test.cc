// Calls that need one of the threads of fsAsyncInit, of which a host may have few.
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <future>

#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/proto/common.pb.h"
#include "include/kivo/gni.h"
#include "testing/clock/clock.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/object_store.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/eventually.h"

extern "C" GniFileClientCalls gniFileClientCalls;

namespace kivo::fs {
namespace {

using standin::KivoHome;
using standin::StandInCluster;
using namespace std::chrono_literals;

// So many calls have called back with 0, or at all.
struct Calls {
  static void Done(void* self, int err) {
    EXPECT_EQ(err, 0);
    Ended(self, err);
  }
  static void Ended(void* self, int) { ++static_cast<Calls*>(self)->back; }
  std::atomic<int> back = 0;
};

class GatewayThreads : public testing::Test {
 public:
  // A directory with a file "f", both in that container.
  standin::Fid Make(const char* name, uint32_t cid) {
    const std::lock_guard lock(cluster.mutex);
    standin::Node* root = cluster.Walk("/");
    standin::Node* directory = cluster.tree.Create(*root, FTDirectory, cid);
    cluster.tree.Link(root, name, directory);
    cluster.tree.Link(directory, "f", cluster.tree.Create(*directory, FTRegular, cid));
    return directory->fid;
  }
  // And closes it.
  void Open(const char* path, Calls* calls) {
    struct File {
      Calls* calls;
      uint64_t handle;
    };
    const auto close = [](void* arg, int err) {
      const std::unique_ptr<File> file(static_cast<File*>(arg));
      if (err != 0) return Calls::Done(file->calls, err);
      gniFileClientCalls.fileClose(file->handle, &Calls::Done, file->calls);
    };
    auto* file = new File{calls, 0};
    calls_.fileOpen(fs, path, O_RDONLY, 0, &file->handle, close, file);
  }

  // Files in it that have no name.
  std::vector<GniFid> MakeUnnamed(const standin::Fid& directory, size_t count) {
    const std::lock_guard lock(cluster.mutex);
    const standin::Node& parent = *cluster.tree.Find(directory);
    std::vector<GniFid> made(count);
    for (GniFid& fid : made) {
      const standin::Fid& file = cluster.tree.Create(parent, FTRegular, directory.cid)->fid;
      fid = {file.cid, file.cinum, file.uniq};
    }
    return made;
  }

  const GniFileClientCalls& calls_ = gniFileClientCalls;
  StandInCluster cluster{{.servers = 2}};
  standin::ObjectStores stores{&cluster};
  KivoHome home{{&cluster}};
  const std::shared_ptr<KivClient> client = OpenTestClient();
  const uint64_t fs = reinterpret_cast<uint64_t>(client.get());
};

constexpr uint32_t kOnServer0 = 3001, kOnServer1 = 3000;

TEST_F(GatewayThreads, NoneIsNeededToRefuseAFileOfNoKind) {
  int err = 0;
  GniFid fid;
  calls_.createDanglingFid(
      fs, kOnServer0, nullptr, FTRegular, FSTMax, FCT_LZ4, 0, 0, &fid, nullptr,
      [](void* told, int err) { *static_cast<int*>(told) = err; }, &err);
  EXPECT_EQ(err, EINVAL);
}

#if defined(__has_feature)
constexpr bool kHasSanitizersThread = __has_feature(thread_sanitizer);
#else
constexpr bool kHasSanitizersThread = false;
#endif

// In a child, as a user who may start the executor's only thread and no more.
TEST(GatewayThreadLimit, AHostWithNoMoreThreadsGetsItsCallbacks) {
  if (geteuid() != 0) GTEST_SKIP() << "needs a user of its own";
  if (kHasSanitizersThread) GTEST_SKIP() << "the thread sanitizer starts one that counts, too";
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [] {
    const auto threads = std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
    const rlim_t most = threads + 1;
    const rlimit limit{most, most};
    const uid_t nobodyElse = 20'000 + getpid() % 20'000;
    if (setuid(nobodyElse) != 0 || setrlimit(RLIMIT_NPROC, &limit) != 0) _exit(1);
    if (gniFileClientCalls.fsAsyncInit(1) != 0) _exit(2);
    std::promise<int> status;
    const auto tell = [](void* to, int err) {
      static_cast<std::promise<int>*>(to)->set_value(err);
    };
    uint64_t file;
    gniFileClientCalls.fileOpen(0, "no/cluster", O_RDONLY, 0, &file, tell, &status);
    std::future<int> told = status.get_future();
    _exit(told.wait_for(30s) == std::future_status::ready ? told.get() : 3);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(EINVAL), "");
}

// The look-up of a container re-reads the clusters file then, and all opens wait for it.
TEST_F(GatewayThreads, ABurstAfterAnIdleWhileGetsThrough) {
  Make("d", kOnServer0);
  const standin::Fid fid = Make("other", kOnServer1);
  const GniFid other{fid.cid, fid.cinum, fid.uniq};
  ASSERT_EQ(calls_.fsAsyncInit(4), 0);
  for (int burst = 1; burst <= 4; ++burst) {
    AdvanceClock(1h);  // the containers are to be looked up again, too
    Calls calls;
    uint64_t blocks, stored, mtime, size;
    calls_.statFid(fs, &other, &blocks, &stored, &mtime, &size, &Calls::Done, &calls);
    for (int i = 0; i < 16; ++i) Open("/other/f", &calls);
    ASSERT_TRUE(Eventually([&] { return calls.back == 17; })) << calls.back << " of " << burst;
  }
}

// One of two file servers takes all requests and answers none.
class GatewaySilentServer : public GatewayThreads {
 public:
  void RemoveBucket(const char* name, Calls* calls) {
    static char* error;
    calls_.removeBucket(fs, name, "sales", &error, &Calls::Ended, calls);
  }

  // Starts the threads, and then calls that wait for that server. Others come back.
  void CallBoth(int threads, int deletions, int opensAndRemovals) {
    const standin::Fid silent = Make("silent", kOnServer1);
    const std::vector<GniFid> unnamed = MakeUnnamed(silent, deletions);
    Make("d", kOnServer0);
    {
      const std::lock_guard lock(cluster.mutex);
      silent.Put(stores.buckets[{"sales", "silent"}].mutable_bucketdirfid());
    }
    ASSERT_EQ(calls_.fsAsyncInit(threads), 0);
    Calls warm;
    Open("/silent/f", &warm);
    Open("/d/f", &warm);
    ASSERT_TRUE(Eventually([&] { return warm.back == 2; }));

    server.Inject(standin::Procedures::kAny, standin::Procedures::kAny,
                  standin::Fault::Deliver({.silent = true}), standin::Procedures::kAlways);
    for (const GniFid& fid : unnamed) calls_.deleteFid(fs, &fid, 0, &Calls::Done, &late);
    for (int i = 0; i < opensAndRemovals; ++i) {
      Open("/silent/f", &late);
      RemoveBucket("silent", &late);
    }
    const auto start = std::chrono::steady_clock::now();
    Open("/d/f", &calls);
    RemoveBucket("unknown", &calls);
    EXPECT_TRUE(Eventually([&] { return calls.back == 2; })) << calls.back;
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);  // 2 to 3 s on an idle machine
    EXPECT_EQ(late.back, 0);
    numLate = deletions + 2 * opensAndRemovals;
  }

  void TearDown() override {
    server.Heal();
    server.StopAndWait();
    server.Start();
    EXPECT_TRUE(Eventually([&] { return late.back == numLate; })) << late.back;
  }

  standin::ScriptedPeer& server = cluster.server(1);
  Calls late, calls;
  int numLate = 0;
};

TEST_F(GatewaySilentServer, DoesNotStopAHostWithOneThread) { CallBoth(1, 1, 1); }

// Also when a callback waits for a further call.
TEST_F(GatewaySilentServer, HoldsUpOnlyItsOwnCalls) {
  CallBoth(8, 2000, 24);

  // As many callbacks at once as there are threads, each of which opens a file.
  struct Walk {
    static void Done(void* arg, int err) {
      auto* walk = static_cast<Walk*>(arg);
      EXPECT_EQ(err, 0);
      Calls inner;
      walk->test->Open("/d/f", &inner);
      EXPECT_TRUE(Eventually([&] { return inner.back == 1; }));
      Calls::Done(walk->calls, err);
    }
    GatewaySilentServer* test;
    Calls* calls;
    GniPathWalkResultWA result = {};
  };
  std::vector<Walk> walks(40, Walk{this, &calls});
  for (Walk& walk : walks) {
    calls_.pathWalk(fs, "/d", 1, 0, 0, 0, &walk.result, nullptr, &Walk::Done, &walk);
  }
  EXPECT_TRUE(Eventually([&] { return calls.back == 42; })) << calls.back;
}

}  // namespace
}  // namespace kivo::fs
