// Reads of tiered files, in both forms.
#include <filesystem>
#include <fstream>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/tier/test_tier.h"
#include "fs/client/fileclient/cc/tier/tier_state.h"
#include "fs/client/fileclient/cc/tier/vol_cache.h"
#include "testing/cluster/tables/tables.h"
#include "testing/seal.h"

namespace kivo::fs::test {
namespace {

using tirngateway::GetVcdLocationsProc;
using tirngateway::GetVcdLocationsResponse;
using tirngateway::VcdDataReadProc;
using tirngateway::VcdDataReadRequest;
using tirngateway::VcdDataReadResponse;
using Sleeps = std::vector<int64_t>;

// Puts the library in place before InitForVcdReads runs, so that it can be found from then on.
// With a null `library` the directory stays empty.
void BecomeObjectStore(const standin::KivoHome& home, const char* library) {
  std::filesystem::create_directory(home.path() + "/lib");
  if (library) std::filesystem::copy(library, home.path() + "/lib/libKivoCloudSdk.so");
  g_isQuon = true;
  VolCache::InitForVcdReads();
}

// ---- Against a string

enum Kind { kPlain, kErasureCoded, kDirect };

// With a callback, the kind, encrypted.
class TierModel : public TierTest,
                  public testing::WithParamInterface<std::tuple<bool, Kind, bool>> {
 protected:
  // A chunk is one run and two clusters long, so the ends of runs and of chunks fall on different
  // offsets and both get crossed. Each kind also has a compressor number of its own, from 1 to 3.
  TierModel()
      : TierTest({.chunkSize = kRunSize + 2 * ClusterSize,
                  .dataInPrimaryFid = std::get<1>(GetParam()) != kErasureCoded,
                  .compressor = 1 + std::get<1>(GetParam()),
                  .serverKey =
                      std::get<2>(GetParam()) ? standin::RandomBytes(standin::kKeySize) : ""}) {}
};

// A random walk that makes each change to the file and to a string alike, moves clusters to the
// tier and back in between, and compares what reads return with the string.
TEST_P(TierModel, HoldsWhatAStringHolds) {
  const auto [withCallback, kind, encrypted] = GetParam();
  Enable({.erasureCoded = kind != kPlain, .sealsData = encrypted, .hasMapTable = kind == kDirect});
  if (kind == kDirect) BecomeObjectStore(home, CLOUD_LIBRARY);
  const File file = Create("/f");
  file->inode().encryptOnWire_ = encrypted;
  cluster.habits.endAtHoles = 1;
  std::string model;
  // The seed is fixed and differs for each of the twelve combinations, from 0 to 11, so a step
  // that fails can be repeated.
  std::mt19937 random(kind * 4 + withCallback * 2 + encrypted);
  const auto below = [&](uint64_t limit) { return random() % limit; };
  // Around the ends of the first cluster, of the first run and of the first chunk.
  const auto place = [&] {
    // Two thirds of the offsets fall between 200000 bytes before the end of the first run and
    // 400000 after it, the others in the first 200000 bytes.
    return below(3) ? kRunSize - 200'000 + below(600'000) : below(200'000);
  };

  for (int step = 0; step < 250 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    // A quarter of the offsets are rounded down to a block, which random ones would seldom hit.
    const uint64_t at = below(4) ? place() : place() / BlockSize * BlockSize;
    // The power of two is drawn first, from 8 to 262144, and then the size up to it. Small reads
    // and writes thus come up about as often as large ones.
    const size_t size = below(1 << (3 + below(16))) + 1;
    // Of twenty numbers, 0 to 3 write, 4 truncates, 5 to 8 offload, 9 recalls and 10 to 19 read. A
    // 4 whose offset is not beyond the first run falls through to offloading.
    const uint64_t action = below(20);
    if (action < 4) {
      const std::string bytes = SomeBytes(size + below(2) * 100'000, step + 1);
      ASSERT_EQ(file->pwrite(at, bytes.data(), bytes.size()), bytes.size());
      // Sends the bytes to the server, so that a later step offloads what the model holds.
      ASSERT_EQ(file->flushBuffers(), 0);
      // resize fills a gap before the write with zero bytes, which is what a hole in the file has
      // to read as.
      model.resize(std::max(model.size(), at + bytes.size()));
      model.replace(at, bytes.size(), bytes);
    } else if (action == 4 && at > kRunSize) {
      KivClntFileAttr attr;
      attr.mask = TruncateBit;
      attr.fileSize = at;
      ASSERT_EQ(client->SetAttr(file->inode().primaryFid_, attr), 0);
      // The new size may be larger than the old one as well; the string then grows by zeros, as
      // the file does.
      model.resize(at);
    } else if (action < 9) {
      tier.Offload("/f", at / ClusterSize, below(2) ? 1 : 8);
    } else if (action == 9) {
      tier.Recall("/f", at / ClusterSize, 1);
      tier.Configure([&](TierSettings& settings) { settings.scanLimit = below(3); });
    } else {
      // Now and then the gateway has to serve, in one of its forms.
      if (below(4) == 0) {
        // Lets the reads of backend containers fail with EIO and leaves those of ordinary data
        // alone. The container is looked up in the request, because both kinds go to the same
        // procedure.
        const auto spoil = [&](standin::Call& call) {
          ReadFileRequest request;
          ASSERT_TRUE(request.ParseFromString(call.request.message));
          if (std::ranges::count(tier.backendContainers(), request.fid().cid()) == 0) return;
          const auto fail = [](ReadFileResponse& reply, auto&) { reply.set_status(EIO); };
          Fault::Alter<ReadFileResponse>(fail).after(call);
        };
        cluster.Inject(kFileServers, FileReadMCProc, {0, spoil}, cluster.kAlways);
      }
      // An offset beyond the end is cut to the size, as substr would throw there; the expected
      // text is then empty. A read across the end expects only the bytes before it.
      EXPECT_BYTES(Read(withCallback, file->inode(), at, size, below(3) ? step : 0),
                   model.substr(std::min(at, model.size()), size));
      // The spoiled replies last for this one read; the next step starts with a backend that
      // answers.
      cluster.Heal();
    }
  }

  // From here on the file and the model no longer change, so the threads can share both without a
  // lock.
  tier.Offload("/f");
  std::vector<std::jthread> readers;
  for (int i = 0; i < 4; ++i) {
    readers.emplace_back([&, i] {
      for (uint64_t at = kRunSize - 200'000; at < model.size(); at += 90'000) {
        EXPECT_BYTES(Read(i % 2, file->inode(), at, 90'000), model.substr(at, 90'000));
      }
    });
  }
  // Destroying the threads joins them, so the counts below include all their requests.
  readers.clear();
  // Makes sure that the walk has really been through the gateway, and not just through the
  // backend.
  EXPECT_GT(cluster.calls(kGateways, VcdDataReadProc), 0);
  // Each read with a token must say whether the wire is encrypted just as the file does. Reads
  // without one are of data that is not in the tier and are passed over.
  for (const auto& request : cluster.requests<ReadFileRequest>(kFileServers, FileReadMCProc)) {
    if (request.has_tieredaccesstoken()) {
      ASSERT_EQ(request.wiresecurityenabled(), encrypted);
    }
  }
}
INSTANTIATE_TEST_SUITE_P(, TierModel,
                         testing::Combine(testing::Bool(),
                                          testing::Values(kPlain, kErasureCoded, kDirect),
                                          testing::Bool()));

// ---- Faults

// Four clusters, so far into the file that nothing is read ahead.
class TieredRead : public TierTest, public testing::WithParamInterface<bool> {
 protected:
  // The contents start with the third run and lie within it, so one scan can describe all four
  // clusters.
  static constexpr uint64_t kFirst = 2 * kClustersPerRun;
  static constexpr uint64_t kStart = kFirst * ClusterSize;

  void Offloaded(TierSettings settings = {}) {
    Enable(settings);
    // Moves the backend's containers to server 1 and all others to server 0. A test can then stop
    // server 1 and lose nothing but the backend.
    for (const auto& [cid, container] : cluster.containers) {
      cluster.MoveContainer(cid, {std::ranges::count(tier.backendContainers(), cid) != 0});
    }
    file = Create("/f", kStart, contents);
    tier.Offload("/f");
  }
  std::string ReadAll() { return Read(GetParam(), file->inode(), kStart, contents.size()); }
  std::string ReadCluster(int i) {
    return Read(GetParam(), file->inode(), kStart + i * ClusterSize, ClusterSize);
  }
  std::string Cluster(int i) const { return contents.substr(i * ClusterSize, ClusterSize); }

  // The clusters that each read has asked for since the last question: of the backend, then of
  // the gateway by object and by VCD.
  std::string TakeLog() {
    // Each entry is a letter and a number of clusters: "b4b1o1" is a backend read of four
    // clusters, one of a single cluster, and one object read at the gateway. Backend reads come
    // first whatever the order in time. exchange keeps the new count and returns the old, so only
    // requests since the last call are listed.
    std::string log;
    const auto reads = cluster.requests<ReadFileRequest>(kFileServers, FileReadMCProc);
    for (const auto& read : std::span(reads).subspan(std::exchange(seen[0], reads.size()))) {
      // Reads without a token fetch ordinary data and would only blur the log.
      if (read.has_tieredaccesstoken()) log += 'b' + std::to_string(read.count() / ClusterSize);
    }
    const auto asked = cluster.requests<VcdDataReadRequest>(kGateways, VcdDataReadProc);
    for (const auto& read : std::span(asked).subspan(std::exchange(seen[1], asked.size()))) {
      log += read.has_objlen() ? 'o' + std::to_string(read.objlen() / ClusterSize)
                               : 'v' + std::to_string(read.vcdlen(0) / ClusterSize);
    }
    return log;
  }

  const std::string contents = SomeBytes(4 * ClusterSize);
  File file;
  size_t seen[2] = {};
};
INSTANTIATE_TEST_SUITE_P(, TieredRead, testing::Bool());

// Erasure coding is on because the object read is tried for such tiers only; all four strategies
// can then be seen one after the other.
TEST_P(TieredRead, FetchesAgainOnlyWhatWasDamaged) {
  Offloaded({.erasureCoded = true});
  EXPECT_BYTES(ReadAll(), contents);
  EXPECT_EQ(TakeLog(), "b4");
  // The two forms differ here: the field is there just when the parameter is true.
  EXPECT_EQ(cluster.requests<ScanFileClustersRequest>(kFileServers, FileClusterScanProc)[0]
                .has_isfileop(),
            GetParam());

  // The first read brings three good clusters. Only the damaged one is asked for again, with the
  // checksum checked and then as an object: "b4b1o1".
  tier.FlipBit("/f", kFirst + 1, Tier::kBackend);
  EXPECT_BYTES(ReadAll(), contents);
  EXPECT_EQ(TakeLog(), "b4b1o1");

  // Cuts one byte off and adjusts the stated length to match, so the reply agrees with itself and
  // is only too short. The object read fails and the VCD read, which is not altered, gives the
  // cluster.
  const auto shorten = [](VcdDataReadResponse& reply, standin::Payload& data) {
    data = standin::Payload(data.text().substr(1));
    reply.set_totaldatalen(data.size());
  };
  cluster.Inject(kGateways, VcdDataReadProc, Fault::Alter<VcdDataReadResponse>(shorten));
  EXPECT_BYTES(ReadAll(), contents);
  EXPECT_EQ(TakeLog(), "b4b1o1v1");

  // Now neither copy of the cluster is good, so the whole read fails with EIO, while a read of its
  // neighbour still works. One scan has served all of this: damaged data does not make the client
  // forget the run.
  tier.FlipBit("/f", kFirst + 1, Tier::kGateway);
  EXPECT_EQ(ReadAll(), "error -5");
  EXPECT_BYTES(ReadCluster(2), Cluster(2));
  EXPECT_EQ(Scans(), 1);
}

// Without erasure coding the object strategy is skipped, so the gateway is asked by VCD, one
// cluster at a time.
TEST_P(TieredRead, TurnsToTheGatewayWhileTheBackendIsDown) {
  Offloaded();
  cluster.server(1).StopAndWait();
  EXPECT_BYTES(ReadAll(), contents);
  EXPECT_EQ(TakeLog(), "v1v1v1v1");
  cluster.server(1).Start();
  // The server is back, but its container is still remembered as offline, so the gateway serves
  // this read too.
  EXPECT_BYTES(ReadCluster(0), Cluster(0));
  EXPECT_EQ(TakeLog(), "v1");
  // One second more than the 300 for which offline containers are remembered. The cached location
  // of the container is dropped as well, so that the client looks it up anew.
  clock.Advance(std::chrono::seconds(301));
  client->cidCache_->RemoveEntryForCid(tier.backendContainers()[0]);
  EXPECT_BYTES(ReadAll(), contents);
  EXPECT_EQ(TakeLog(), "b4");
}

TEST_P(TieredRead, TurnsToTheGatewayWhileStripeletsAreRebuilt) {
  Enable({.erasureCoded = true});
  const std::string bytes = SomeBytes(3 << 20);
  file = Create("/f", 0, bytes);
  tier.Offload("/f");
  // Reads the bytes once with proper replies. The same read is repeated below with each file
  // server reply altered and must give the same result.
  EXPECT_BYTES(Read(GetParam(), file->inode(), 0, bytes.size()), bytes);
  const auto shrink = [](ReadFileResponse& reply, auto&) { reply.set_lblocks(3); };
  cluster.Inject(kFileServers, FileReadMCProc, Fault::Alter<ReadFileResponse>(shrink),
                 cluster.kAlways);
  EXPECT_BYTES(Read(GetParam(), file->inode(), 0, bytes.size()), bytes);
}

TEST_P(TieredRead, NeedsNoGatewayForWhatWasWrittenSince) {
  Offloaded();
  EXPECT_BYTES(ReadAll(), contents);
  tier.gateway(0).StopAndWait();
  const uint64_t end = kStart + contents.size();
  // The write begins at a cluster boundary and so shares no cluster with the offloaded bytes.
  // Reading it must not need the gateway, which is stopped.
  EXPECT_EQ(file->pwrite(end, "mine", 4), 4u);
  EXPECT_EQ(file->flushBuffers(), 0);
  EXPECT_EQ(Read(GetParam(), file->inode(), end, 9), "mine");
}

TEST_P(TieredRead, GetsNewTokens) {
  Offloaded({.tokenMillis = 100'000});
  EXPECT_BYTES(ReadAll(), contents);
  // The tokens last 100 seconds. After 102 the client fetches new ones by itself: the log shows
  // one read for each ReadAll and none that was refused.
  clock.Advance(std::chrono::seconds(102));
  EXPECT_BYTES(ReadAll(), contents);
  EXPECT_EQ(TakeLog(), "b4b4");
  // Revoked tokens look valid to the client, so the first backend read is refused and a second
  // follows with new ones. That makes the third request for locations.
  tier.RevokeTokens();
  EXPECT_BYTES(ReadAll(), contents);
  EXPECT_EQ(TakeLog(), "b4b4");
  EXPECT_EQ(Locations(), 3);

  // What was good stays so when the gateway refuses the rest.
  tier.FlipBit("/f", kFirst + 3, Tier::kBackend);
  // Three clusters arrive with the first read. The fourth goes through the backend twice and is
  // refused at the gateway; with new tokens the same three steps follow for it alone, hence three
  // times b1 and twice v1.
  cluster.Inject(kGateways, VcdDataReadProc, Fault::Status(EACCES));
  EXPECT_BYTES(ReadAll(), contents);
  EXPECT_EQ(TakeLog(), "b4b1b1b1v1v1");

  // For one cluster, two refusals lead to new tokens. In the third round a refusal just moves on
  // to the next strategy: b1 and b1, then b1, b1 and v1, and at last EIO.
  cluster.Inject(kFileServers, FileReadMCProc, Fault::Status(EACCES), cluster.kAlways);
  cluster.Inject(kGateways, VcdDataReadProc, Fault::Status(EACCES), cluster.kAlways);
  EXPECT_EQ(ReadCluster(0), "error -5");
  EXPECT_EQ(TakeLog(), "b1b1b1b1v1");
}

TEST_P(TieredRead, WaitsForGatewaysThatAreBusyOrHaveMoved) {
  Offloaded({.erasureCoded = true});
  // Damages the backend's copy for the whole test, so each case below begins with two failed
  // backend reads, "b1b1", and then needs the gateway.
  tier.FlipBit("/f", kFirst, Tier::kBackend);
  // Four refusals use up the three waits of ten seconds, and EAGAIN, which is 11, reaches the
  // reader.
  cluster.Inject(DivaProgramId, diva::VolumeTierGatewayProc, Fault::Status(EAGAIN), 4);
  clock.TakeSleeps();
  EXPECT_EQ(ReadAll(), "error -11");
  EXPECT_EQ(clock.TakeSleeps(), (Sleeps{10'000, 10'000, 10'000}));

  const auto expect = [&](const char* what, const Sleeps& sleeps, const std::string& log) {
    SCOPED_TRACE(what);
    EXPECT_BYTES(ReadCluster(0), Cluster(0));
    EXPECT_EQ(clock.TakeSleeps(), sleeps);
    EXPECT_EQ(TakeLog(), log);
  };
  // Five such answers, two for locations and three for data, cost four waits. The object is asked
  // for four times, and the last request is served.
  cluster.Inject(kGateways, GetVcdLocationsProc, Fault::Status(EAGAIN), 2);
  cluster.Inject(kGateways, VcdDataReadProc, Fault::Status(EAGAIN), 3);
  expect("again", {300, 600, 1000, 2000}, "b1b1o1o1o1o1");
  // After each of the first two failures the client waits and goes back to the backend read with
  // checksums. The third ends the waiting on a soft mount, and the VCD read is next.
  cluster.Inject(kGateways, VcdDataReadProc, Fault::Status(10033), 3);
  expect("can't rebuild", {1000, 1000}, "b1b1b1b1o1o1o1v1");
  // A hard mount has no limit of three tries, and the waits grow. The fourth object read succeeds,
  // so no VCD read is needed.
  client->cidCache_->hardMount_ = true;
  cluster.Inject(kGateways, VcdDataReadProc, Fault::Status(10033), 3);
  expect("on a hard mount", {1000, 2000, 3000}, "b1b1b1b1b1o1o1o1o1");
  // The old gateway turns the request away and the new one is asked at once, without a wait.
  tier.Configure([](TierSettings& settings) { settings.gateway = 1; });
  expect("moved", {}, "b1b1o1o1");
  tier.Configure([](TierSettings& settings) { settings.gateway = 0; });
  // The stopped gateway logs nothing, so a single object read shows up, after one wait of five
  // seconds.
  tier.gateway(1).StopAndWait();
  expect("stopped", {5000}, "b1b1o1");

  cluster.Inject(kGateways, VcdDataReadProc, Fault::Status(ENODEV), cluster.kAlways);
  EXPECT_EQ(ReadCluster(0), "error -5");
  // Both ways through the gateway, by object and by VCD, give up after 25 waits each.
  EXPECT_EQ(clock.TakeSleeps(), Sleeps(2 * 25, 5000));
}

TEST_P(TieredRead, NeverGivesZerosForWhatIsLostOrDescribedWrongly) {
  Offloaded();
  using Scan = ScanFileClustersResponse;
  // Clusters out of order, one from before the run, one block too many, and a block marked
  // compressed: each has to end in EPROTO, which is 71, rather than in wrong bytes.
  const std::function<void(Scan&)> wrongScans[] = {
      [](Scan& scan) { scan.mutable_clusters()->SwapElements(0, 1); },
      [](Scan& scan) { scan.mutable_clusters(0)->set_idx(kFirst - 1); },
      [](Scan& scan) { scan.mutable_clusters(0)->add_brep(); },
      [](Scan& scan) { scan.mutable_clusters(0)->mutable_brep(0)->set_compressed(true); },
  };
  for (const auto& change : wrongScans) {
    // Each change hits one scan only. That the next one is seen at all shows that a failed answer
    // is not remembered.
    cluster.Inject(kFileServers, FileClusterScanProc,
                   Fault::Alter<Scan>([&](Scan& scan, auto&) { change(scan); }));
    EXPECT_EQ(ReadAll(), "error -71");
  }
  using Located = GetVcdLocationsResponse;
  // A location too few or no tokens at all is a broken answer and gives EPROTO. An empty location
  // in its proper place says that this cluster is lost, which is EIO.
  const std::pair<std::function<void(Located&)>, const char*> wrongLocations[] = {
      {[](Located& reply) { reply.mutable_vcdlocationinfo()->RemoveLast(); }, "error -71"},
      {[](Located& reply) { reply.clear_stripeletaccesstokens(); }, "error -71"},
      {[](Located& reply) { reply.mutable_vcdlocationinfo(1)->Clear(); }, "error -5"},
  };
  for (const auto& wrong : wrongLocations) {
    cluster.Inject(kGateways, GetVcdLocationsProc,
                   Fault::Alter<Located>([&](Located& reply, auto&) { wrong.first(reply); }));
    EXPECT_EQ(ReadAll(), wrong.second);
  }

  tier.MarkCorrupt("/f", kFirst + 1);
  // Lets the remembered run expire, as runs are kept for 600 seconds; the next read then scans
  // again and learns of the corrupt cluster.
  clock.Advance(std::chrono::seconds(601));
  EXPECT_EQ(ReadAll(), "error -5");
  EXPECT_BYTES(ReadCluster(0), Cluster(0));
  EXPECT_BYTES(ReadCluster(2), Cluster(2));
}

TEST_P(TieredRead, AsksForTheBytesWhereAScanTellsNothingButThatThereIsMore) {
  Offloaded();
  using Scan = ScanFileClustersResponse;
  cluster.Inject(kFileServers, FileClusterScanProc,
                 Fault::Alter<Scan>([](Scan& scan, auto&) { scan.set_hasmore(true); }),
                 cluster.kAlways);
  const std::string hole(5000, 0);  // at the end of a run that has nothing else
  // The read starts 5000 bytes before the contents and so takes in the end of the run before,
  // where no cluster was written.
  EXPECT_BYTES(Read(GetParam(), file->inode(), kStart - 5000, 5000 + contents.size()),
               hole + contents);

  cluster.Heal();
  // Makes the client scan again; otherwise the remembered run would answer and the altered scan
  // would not be met.
  file->inode().OutdateTieredTokens();
  cluster.Inject(kFileServers, FileClusterScanProc, Fault::Alter<Scan>([](Scan& scan, auto&) {
                   scan.clear_clusters();
                   scan.set_hasmore(true);
                 }));
  EXPECT_BYTES(ReadAll(), contents);
}

// Each scan comes with one more cluster offloaded, and the first six requests for locations revoke
// the tokens. TieredChunkRead allows five new starts of each sort for four clusters, one more than
// there are clusters, and the read has to get through within that.
TEST_P(TieredRead, FollowsATierThatTakesOneClusterAfterTheOther) {
  Enable();
  file = Create("/f", kStart, contents);
  uint64_t next = kFirst;
  const auto take = [&](auto&) { tier.Offload("/f", next++, 1); };
  cluster.Inject(kFileServers, FileClusterScanProc, {0, take}, cluster.kAlways);
  cluster.Inject(kGateways, GetVcdLocationsProc, {0, [&](auto&) { tier.RevokeTokens(); }}, 6);
  // Offloads the first cluster before the read, so that the file is already tiered when it starts.
  tier.Offload("/f", next++, 1);
  EXPECT_BYTES(ReadAll(), contents);
}

TEST_P(TieredRead, SeesHolesThatThisClientPunchesAndFilesByName) {
  Offloaded();
  EXPECT_BYTES(ReadAll(), contents);
  Fid chunk;
  KivClntFileAttr attr;
  ASSERT_EQ(client->fidmap_->GetFidForOffset(file->inode(), kStart, false, &chunk), 0);
  // The clock is not moved, so the hole has to show at once and not only when the remembered run
  // expires.
  ASSERT_EQ(client->PunchHole(chunk, kFirst + 1, kFirst + 1, &attr), 0);
  EXPECT_BYTES(ReadCluster(1), std::string(ClusterSize, 0));

  Create("/g", 0, contents);
  tier.Offload("/g");
  // Filled with a character other than zero, so that bytes which the read leaves untouched would
  // not pass for a hole.
  std::string bytes(contents.size(), '?');
  const iovec into{bytes.data(), bytes.size()};
  bool eof;
  InodeRef opened;
  EXPECT_EQ(client->ReadRPC(client->GetRootFid(), "g", 0, {&into, 1}, &eof, &opened), bytes.size());
  EXPECT_BYTES(bytes, contents);
  EXPECT_TRUE(opened);
}

TEST_P(TieredRead, SeesWhatAnotherClientWrites) {
  Offloaded();
  EXPECT_BYTES(ReadAll(), contents);
  const std::shared_ptr<KivClient> other = OpenTestClient();
  File theirs;
  ASSERT_EQ(open(ClientLease(other), "/f", READ_WRITE_STREAM, &theirs), 0);
  const std::string more = SomeBytes(100'000, 2);
  ASSERT_EQ(theirs->pwrite(kStart + contents.size(), more.data(), more.size()), more.size());
  ASSERT_EQ(theirs->flushBuffers(), 0);
  // With this set, a read that goes beyond the known size first asks the server for the
  // attributes. Without it the read would end at the old size.
  client->isFuseClient_ = true;  // and its daemon has learnt of the new size
  const size_t size = contents.size() + more.size();
  EXPECT_BYTES(Read(GetParam(), file->inode(), kStart, size), contents + more);

  // And what was there. One daemon tells the other, which calls this.
  ASSERT_EQ(theirs->pwrite(kStart, more.data(), ClusterSize), ClusterSize);
  ASSERT_EQ(theirs->flushBuffers(), 0);
  // The remembered run still leads to the old bytes in the tier and could be used until its 600
  // seconds are over; the new version makes it out of date now.
  client->itab_->IncrementVersion(file->inode().primaryFid_, 0);
  EXPECT_BYTES(ReadCluster(0), more.substr(0, ClusterSize));
}

TEST_P(TieredRead, ScansOnceForAllReadersOfARun) {
  Offloaded();
  // Holds the scan back for 50 milliseconds so that many readers arrive while it is under way and
  // have to wait for it.
  cluster.Inject(kFileServers, FileClusterScanProc, Fault::Delay(std::chrono::milliseconds(50)));
  std::vector<std::jthread> readers;
  for (int i = 0; i < 64; ++i) {
    readers.emplace_back([&, i] {
      // Both forms are mixed whatever the parameter. The last reader starts at 252000, so all stay
      // within the four clusters.
      EXPECT_BYTES(Read(i % 2 == GetParam(), file->inode(), kStart + i * 4000, 100),
                   contents.substr(i * 4000, 100));
    });
  }
  readers.clear();
  EXPECT_EQ(Scans(), 1);
  EXPECT_EQ(Locations(), 1);

  tier.Recall("/f");
  // When the run has expired, the first read scans and the other three use its result: one more
  // scan, which makes two.
  clock.Advance(std::chrono::seconds(601));
  for (int i = 0; i < 4; ++i) {
    EXPECT_BYTES(ReadCluster(i), Cluster(i));
  }
  EXPECT_EQ(Scans(), 2);
}

TEST_F(TierTest, RunsThatWereReadThroughAreForgotten) {
  Enable();
  // With four spent runs kept there are six runs, five of which get read through. The file holds
  // nothing in them, so they read as zeros.
  constexpr uint64_t kRuns = StripeletTokenCache::kMaxSpent + 2, kStart = 2 * kRunSize;
  const File file = Create("/f", kStart + kRuns * kRunSize, "end");
  tier.Offload("/f");
  file->inode().isOffloaded_ = true;
  // Reads from the start of a run and returns how many scans that took: 0 if the run was
  // remembered.
  const auto scansFor = [&](uint64_t run, size_t size) {
    const uint64_t before = Scans();
    EXPECT_BYTES(Read(false, file->inode(), kStart + run * kRunSize, size), std::string(size, 0));
    return Scans() - before;
  };
  // Run 0 serves just 100 bytes and is not spent. Runs 1 to 5 are, and as only the last four of
  // those stay, run 1 is dropped. The three checks below look at one of each sort.
  for (uint64_t run = 0; run < kRuns; ++run) EXPECT_EQ(scansFor(run, run ? kRunSize : 100), 1);
  EXPECT_EQ(scansFor(0, 100), 0);
  EXPECT_EQ(scansFor(1, 100), 1);
  EXPECT_EQ(scansFor(2, 100), 0);
}

// Reads in another user's name until something is read ahead, and checks that all requests sent
// meanwhile carry her uid, also those sent in the background.
TEST_P(TieredRead, ReadsAheadInTheReadersName) {
  Enable({.erasureCoded = true});
  const std::string bytes = SomeBytes(2 << 20);
  file = Create("/f", 0, bytes);
  tier.Offload("/f");
  file->inode().isOffloaded_ = true;
  client->ImpersonationEnabled_ = true;
  CredentialsMsg ann;
  ann.set_uid(4711);
  ann.add_gids(4712);
  // The containers seem offline, so the gateway is asked, but for the first.
  for (const uint32_t cid : std::span(tier.backendContainers()).subspan(1)) {
    TierState::Of(file->inode())->offline.MarkContainerOffline(cid);
  }
  // Four reads in a row from the start, which the detector takes for reading through.
  for (uint64_t at = 0; at < 400'000; at += 128 << 10) {
    EXPECT_BYTES(Read(GetParam(), file->inode(), at, 128 << 10, 0, &ann),
                 bytes.substr(at, 128 << 10));
  }
  const auto advice = [&] {
    return cluster.requests<AdviseFileRequest>(kFileServers, AdviseFileProc);
  };
  const auto ahead = [&] {
    return cluster.requests<VcdDataReadRequest>(kGateways, VcdDataReadProc);
  };
  // Reading ahead goes on after the read has returned, so its requests have to be waited for.
  ASSERT_TRUE(Eventually([&] { return !advice().empty() && !ahead().empty(); }));
  EXPECT_TRUE(advice()[0].has_tieredaccesstoken());
  EXPECT_TRUE(ahead()[0].isreadahead());
  const auto expectHers = [](const auto& requests) {
    for (const auto& request : requests)
      EXPECT_EQ(request.creds().uid(), 4711) << request.GetTypeName();
  };
  expectHers(advice());
  expectHers(ahead());
  expectHers(cluster.requests<ScanFileClustersRequest>(kFileServers, FileClusterScanProc));
  expectHers(cluster.requests<tirngateway::GetVcdLocationsRequest>(kGateways, GetVcdLocationsProc));
  expectHers(cluster.requests<ReadFileRequest>(kFileServers, FileReadMCProc));

  // Her tokens are of no use to another, and those that she is refused are dropped.
  EXPECT_BYTES(Read(GetParam(), file->inode(), 0, 100), bytes.substr(0, 100));
  tier.RevokeTokens();
  EXPECT_BYTES(Read(GetParam(), file->inode(), 0, 100, 0, &ann), bytes.substr(0, 100));
}

TEST_P(TieredRead, NoCloseWaitsForWhatIsReadAhead) {
  Enable();
  const std::string bytes = SomeBytes(3 << 20);
  file = Create("/f", 0, bytes);
  tier.Offload("/f");
  file->inode().isOffloaded_ = true;
  // The file servers stay silent, so what is read ahead remains pending until the end of the test.
  cluster.Inject(kFileServers, AdviseFileProc, Fault::Deliver({.silent = true}), cluster.kAlways);
  for (uint64_t at = 0; at < bytes.size(); at += 128 << 10) {
    EXPECT_BYTES(Read(GetParam(), file->inode(), at, 128 << 10), bytes.substr(at, 128 << 10));
  }
  ASSERT_TRUE(Eventually([&] { return cluster.calls(kFileServers, AdviseFileProc) > 0; }));
  // Takes the real clock, since the time in question is what the closing thread spends waiting.
  const auto start = std::chrono::steady_clock::now();
  file.reset();
  client.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST_F(TierTest, AReadThatIsStoppedBlamesNoServer) {
  Enable();
  const File file = Create("/f", 0, "bytes");
  tier.Offload("/f");
  EXPECT_EQ(Read(false, file->inode(), 0, 9), "bytes");
  clock.Advance(std::chrono::seconds(3));  // the backend is asked about its file again
  {
    // The flag is set before the read begins, so it is stopped at its first wait. The block ends
    // the effect before the next read.
    const std::atomic<bool> stop = true;
    const StopsWith ends(&stop);
    EXPECT_EQ(Read(false, file->inode(), 0, 9), "error -125");
  }
  EXPECT_EQ(Read(false, file->inode(), 0, 9), "bytes");
  // Had the stopped read marked the container as offline, the read after it would have gone to the
  // gateway.
  EXPECT_EQ(cluster.calls(kGateways, VcdDataReadProc), 0);
}

TEST_F(TierTest, AVolumeThatTheDivaIsSilentAboutHoldsUpNoOther) {
  cluster.AddVolume("other", "/other");
  Enable();
  const File files[] = {Create("/f", 0, "first"), Create("/other/f", 0, "second")};
  tier.Offload("/f");
  tier.Offload("/other/f");
  std::promise<std::function<void()>> held;
  // Keeps the answer about the first volume back and hands the test a function that lets it go.
  const auto hold = [&](standin::Call& call) {
    held.set_value(call.Hold(std::chrono::minutes(1), [](auto&) {}));
  };
  cluster.Inject(DivaProgramId, diva::VolumeTierGatewayProc, {0, hold});
  auto first = std::async(std::launch::async, [&] { return Read(true, files[0]->inode(), 0, 9); });
  // Returns only when the first read has reached the held call, so the second surely runs while
  // the first is waiting.
  const std::function<void()> release = held.get_future().get();
  EXPECT_EQ(Read(true, files[1]->inode(), 0, 9), "second");
  // A wait of zero seconds just asks whether the first read is done; it must not be, or the call
  // was not held.
  EXPECT_EQ(first.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
  release();
  EXPECT_EQ(first.get(), "first");
}

// ---- In the object store

class DirectRead : public TierTest, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(, DirectRead, testing::Values("whole", "lacking", "missing", "mirror"));

TEST_P(DirectRead, DoesWithoutTheGatewayWhereItCan) {
  const std::string library = GetParam();
  Enable({.erasureCoded = true, .isMirror = library == "mirror", .hasMapTable = true});
  BecomeObjectStore(home, library == "missing"   ? nullptr
                          : library == "lacking" ? LACKING_LIBRARY
                                                 : CLOUD_LIBRARY);
  // 20 of the 24 clusters lie at the end of the third run and 4 in the next, so the read needs two
  // runs. That is where the counts of 2 below come from.
  const uint64_t start = 3 * kRunSize - 20 * ClusterSize, first = start / ClusterSize;
  const std::string bytes = SomeBytes(24 * ClusterSize);
  File file = Create("/f", start, bytes);
  tier.Offload("/f");
  tier.FlipBit("/f", first + 15, Tier::kBackend);  // it lies in two fragments
  CredentialsMsg ann;
  ann.set_uid(4711);
  ann.add_gids(4712);
  // Drops the callers noted so far, so that the check sees those of the read alone.
  cluster.callers().Take();
  EXPECT_BYTES(Read(true, file->inode(), start, bytes.size(), 0, &ann), bytes);
  // The map table may be read, but not under the user's uid.
  for (const auto& [caller, times] : cluster.callers().Take()) {
    EXPECT_FALSE(caller.program == standin::kTableServers && caller.uid == ann.uid()) << caller;
  }
  // With the whole library the client finds the locations by itself. In the other three cases, the
  // mirror among them, it asks the gateway once for each run.
  EXPECT_EQ(Locations(), library == "whole" ? 0 : 2);
  if (library != "whole") return;
  // One lookup in the table for each of the two runs.
  EXPECT_EQ(cluster.calls(standin::kTableServers, GetProc), 2);
  for (const auto& read : cluster.requests<VcdDataReadRequest>(kGateways, VcdDataReadProc)) {
    EXPECT_FALSE(read.requirecrccheck());
  }
  EXPECT_BYTES(Read(false, file->inode(), start, bytes.size(), 0, &ann), bytes);
  EXPECT_EQ(Locations(), 0);

  const std::pair<std::string, const char*> objects[] = {{"corrupt", "error -5"},
                                                         {"three", "error -71"},
                                                         {"error", "error -6"},
                                                         {std::string(256, 'k'), "error -2"}};
  for (const auto& [key, result] : objects) {
    // Gives the first cluster another key in the cloud, then has the run looked up again. Each key
    // must come out as its own error: EIO, EPROTO, ENXIO and ENOENT.
    tier.SetCloudId("/f", first, key);
    file->inode().OutdateTieredTokens();
    EXPECT_EQ(Read(true, file->inode(), start, 10), result);
  }

  // File and client are closed before the log is read, so that the line for the deletion is in it.
  // One creation and one deletion show that all the reads shared one connection.
  file.reset();
  client.reset();
  std::stringstream log;
  log << std::ifstream(home.path() + "/cloud.log").rdbuf();
  EXPECT_EQ(log.str(), "create 10 1 3 2 0 1048576 127 127\ndelete 10\n");
}

// ---- The parts that wait for nothing

TEST(TierTokens, PlansFollowCompressedLengthsAndFragments) {
  ScanFileClustersResponse scan;
  GetVcdLocationsResponse located;
  auto* told = scan.add_clusters();
  told->set_purged(true);
  // Two compressed blocks of 3000 and 4000 bytes and four stored in full. Block 2 therefore starts
  // at 7000 in the stored bytes, and block 4 at 7000 + 2 * 8192 = 23384.
  for (const int clen : {3000, 4000, 0, 0, 0, 0}) {
    told->add_brep()->set_compressed(clen != 0);
    told->mutable_brep()->rbegin()->set_clen(clen);
  }
  located.add_stripeletaccesstokens("t");
  auto* location = located.add_vcdlocationinfo();
  // The offset does not fit in 32 bits, so a plan that cuts it short would be noticed.
  location->mutable_firstfrag()->set_offset(uint64_t{5} << 32);
  location->mutable_firstfrag()->set_length(10'000);
  location->mutable_lastfrag()->set_length(20'000);
  ClusterRun run(0);
  ASSERT_EQ(run.Add(scan, located, false), 0);

  // Tells the plan as numbers: blocks, stored bytes, then offset and length for each fragment that
  // it touches.
  const auto plan = [&](uint64_t offset, uint32_t length) {
    const StripeletTokenParam token = PlanTokens(run, offset, length)[0];
    std::vector<uint64_t> told{token.numBlocks, token.totalLength};
    for (const auto& frag : std::span(token.frags).first(token.numFrags)) {
      told.insert(told.end(), {frag.offset, frag.length});
    }
    return told;
  };
  using Plan = std::vector<uint64_t>;
  constexpr uint64_t kFar = uint64_t{5} << 32;
  // Bytes 8000 to 8399 touch blocks 0 and 1, so both are fetched whole: 7000 bytes from the start
  // of the first fragment.
  EXPECT_EQ(plan(8000, 400), (Plan{2, 7000, kFar, 7000}));
  // Block 2 starts 7000 into the first fragment, which has 3000 bytes left; the other 5192 come
  // from the start of the last one.
  EXPECT_EQ(plan(16384, 8192), (Plan{1, 8192, kFar + 7000, 3000, 0, 5192}));
  // Only blocks 4 and 5 are there. They start at 23384 - 10000 = 13384 in the last fragment, where
  // 20000 - 13384 = 6616 bytes remain.
  EXPECT_EQ(plan(32768, 32768), (Plan{2, 16384, 13'384, 6616}));
  // Beyond the last block that was told there is nothing to fetch.
  EXPECT_EQ(plan(6 * BlockSize, 100), (Plan{0, 0}));
}

TEST(TierReadAhead, GrowsWithHitsAndStartsAgainAfterMisses) {
  constexpr uint64_t kMb = 1 << 20;
  RAState state;
  // Tracks one read and tells both windows in megabytes, that for tokens first: "3+2" is 2 MB from
  // 3 MB on, and "-" means nothing to do.
  const auto read = [&](uint32_t chunk, uint64_t offset, uint64_t length = 1) {
    state.TrackRead(chunk, offset, length);
    std::string told;
    for (const auto& range : {state.GetTokenRAParams(), state.GetAdviseRAParams()}) {
      told += range ? std::to_string(range->offset / kMb) + '+' +
                          std::to_string(range->length / kMb) + ' '
                    : "- ";
    }
    return told;
  };
  uint64_t offset = 0;
  // Each read moves on by 128 KB. The token window doubles at the fourth read and then covers up
  // to 5 MB, so the fifth asks for no tokens while the advice goes on.
  for (const char* expected : {"0+1 0+1 ", "1+1 1+1 ", "2+1 2+1 ", "3+2 3+1 ", "- 4+1 "}) {
    EXPECT_EQ(read(1, offset), expected);
    offset += kMb / 8;
  }
  // A jump back to the start is a miss, and both windows stop.
  EXPECT_EQ(read(1, 0), "- - ");
  EXPECT_TRUE(state.CarryOver(2 * kMb, true));
  EXPECT_FALSE(state.CarryOver(kMb, false));
  EXPECT_EQ(read(2, 0), "2+2 0+1 ");
  // Five misses at one place use up what the detector knew, so the next read at 0 starts again
  // with windows of 1 MB.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(read(2, 9 * kMb), "- - ");
  EXPECT_EQ(read(2, 0), "0+1 0+1 ");

  // Long reads move the window too.
  for (offset = 0; offset < 8 * kMb; offset += kMb) read(3, offset, kMb);
  EXPECT_NE(read(3, offset, kMb), "- - ");
}

TEST(TierOfflineRing, KeepsTheLastEightForFiveMinutes) {
  FakeClock clock;
  OfflineCidCache ring;
  for (uint32_t cid = 1; cid <= 9; ++cid) {
    if (cid == 9) clock.Advance(std::chrono::seconds(300));
    // Marked twice on purpose: a container that is there already must not take a second place, or
    // 2 would be pushed out as well.
    ring.MarkContainerOffline(cid);
    ring.MarkContainerOffline(cid);
  }
  EXPECT_FALSE(ring.IsContainerOffline(1));
  // At exactly 300 seconds the containers are still remembered, and the ninth has pushed out only
  // the oldest.
  EXPECT_TRUE(ring.IsContainerOffline(2));
  clock.Advance(std::chrono::seconds(1));
  // Container 9 was marked a second ago, but the time counts from the first one, so it is
  // forgotten with the rest.
  EXPECT_FALSE(ring.IsContainerOffline(9));
}

}  // namespace
}  // namespace kivo::fs::test
