#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::KivoHome;
using standin::StandInCluster;
using std::chrono::seconds;

// The order of the members matters: the clock and the cluster are there before the client opens,
// and outlive it.
class VolumeLookupTest : public testing::Test {
 protected:
  VolumeLookupTest() { cluster.AddVolume("users", "/users"); }

  // The volume's root container, or the error below 0. Asked for without a link, or with one of
  // that time in seconds.
  int64_t Find(const char* volume, VolLinkAttributeType type = VolLinkAttrTypeDefault,
               uint32_t linkTime = 0) {
    // The message is passed only if linkTime is not 0; otherwise the lookup gets no link time.
    AttrMsg attr;
    attr.mutable_mtime()->set_sec(linkTime);
    attr.mutable_mtime()->set_husec(0);
    uint32_t cid;
    // GetCidForVolume sets this on a hit only, so a value left from the last call would look like
    // one.
    fromCache = false;
    const int err =
        cache.GetCidForVolume(volume, type, &cid, linkTime ? &attr : nullptr, &link, &fromCache);
    // The result has 64 bits, so that a container number of 32 bits can never be mistaken for a
    // negative error.
    if (err != 0) return -err;
    return cid;
  }
  template <class Change>
  void AlterReply(Change change) {
    cluster.Inject(DivaProgramId, diva::ContainerRootLookupProc,
                   Fault::Alter<diva::ContainerRootLookupResponse>(
                       [change](auto& reply, auto&) { change(reply); }));
  }
  diva::ContainerRootLookupRequest LastRequest() {
    return cluster
        .requests<diva::ContainerRootLookupRequest>(DivaProgramId, diva::ContainerRootLookupProc)
        .back();
  }

  FakeClock clock;
  StandInCluster cluster;
  KivoHome home{{&cluster}};
  const std::shared_ptr<KivClient> client = OpenTestClient();
  CidCache& cache = *client->cidCache_;
  Fid link{2049, 40, 7};
  bool fromCache;  // whether the last answer was
};

TEST_F(VolumeLookupTest, WhatWasLearntCountsAsLongAsTheLinkSaysTheSame) {
  const int64_t cid = Find("users");
  EXPECT_GT(cid, 2049);
  EXPECT_FALSE(fromCache);
  EXPECT_EQ(Find("users"), cid);
  EXPECT_TRUE(fromCache);
  EXPECT_EQ(Find("none"), -ENOENT);
  // This type lies outside the known range, so the call fails before the name is looked at.
  EXPECT_EQ(Find("users", VolLinkAttributeType(3)), -ENOENT);

  // The entry bears the time it was learnt, not the link's 100,000 ms, so it is fetched again and
  // from now on bears the link's time.
  Find("users", VolLinkAttrTypeDefault, 100);
  EXPECT_FALSE(fromCache);
  clock.Advance(seconds(100'000));
  // With a link time, equality alone decides and age plays no part.
  Find("users", VolLinkAttrTypeDefault, 100);
  EXPECT_TRUE(fromCache);
  // Without one, the same entry is judged by age, and the link's time of 100 seconds is long past.
  Find("users");
  EXPECT_FALSE(fromCache);

  // The number does not match what is kept, so nothing is marked.
  cache.MarkVolumeStale("users", cid + 1);
  Find("users");
  EXPECT_TRUE(fromCache);
  cache.MarkVolumeStale("users", cid);
  Find("users");
  EXPECT_FALSE(fromCache);
  // Forgetting a container also forgets the volume names that led to it.
  cache.RemoveEntryForCid(cid);
  Find("users");
  EXPECT_FALSE(fromCache);
  cache.RemoveVolume("users");
  Find("users");
  EXPECT_FALSE(fromCache);
  cache.AddVolumeEntry("more", 4711);
  // The cluster was never told of this volume, so the number can only come from the added entry.
  EXPECT_EQ(Find("more"), 4711);
}

TEST_F(VolumeLookupTest, OneThreadAsksForAll) {
  // The count is compared with an earlier one, because opening the client looks up a volume as
  // well.
  const uint64_t before = cluster.calls(DivaProgramId, diva::ContainerRootLookupProc);
  // The delay keeps the first request under way while the other threads arrive and wait for its
  // answer.
  cluster.Inject(DivaProgramId, diva::ContainerRootLookupProc,
                 Fault::Delay(std::chrono::milliseconds(50)));
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      uint32_t cid;
      EXPECT_EQ(cache.GetCidForVolume("users", VolLinkAttrTypeWritable, &cid), 0);
    });
  }
  // Joins the threads, so that the count below is final.
  threads.clear();
  EXPECT_EQ(cluster.calls(DivaProgramId, diva::ContainerRootLookupProc), before + 1);
}

TEST_F(VolumeLookupTest, WhoeverKeepsNothingWaitsForNoOther) {
  client->dontCache_ = true;
  std::promise<std::function<void()>> held;
  cluster.Inject(DivaProgramId, diva::ContainerRootLookupProc, {.after = [&](standin::Call& call) {
                   held.set_value(call.Hold(seconds(10), [](standin::Call&) {}));
                 }});
  std::atomic<bool> isAnswered = false;
  std::jthread slow([&] {
    uint32_t cid;
    EXPECT_EQ(cache.GetCidForVolume("users", VolLinkAttrTypeWritable, &cid), 0);
    isAnswered = true;
  });
  // Waits until the slow thread's request has reached the cluster and is held, so that the lookup
  // below cannot be the one that gets held.
  const std::function<void()> answer = held.get_future().get();
  // A writable link is used so that the link's own container need not be looked up.
  EXPECT_GT(Find("users", VolLinkAttrTypeWritable), 0);
  EXPECT_FALSE(fromCache);
  EXPECT_FALSE(isAnswered);
  // Without this the slow thread would stay blocked when it is joined at the end.
  answer();
}

TEST_F(VolumeLookupTest, WithinAMirrorLinksLeadToMirrors) {
  // Container 2049 is no mirror yet, so this fills the entry for the volume itself, which the
  // writable link finds further down.
  Find("users");
  EXPECT_FALSE(LastRequest().wantmirror());
  // The link's own volume turns out to be a mirror, of a volume of another cluster.
  AlterReply([](auto& reply) {
    reply.set_ismirror(true);
    reply.set_srcclustername("far");
    reply.mutable_container()->set_containerid(2049);
    reply.mutable_container()->set_mirrorcontainer(1);
  });
  // The mirror has a key of its own, so the lookup goes out despite the entry above, and its
  // altered reply turns the link's container into a mirror.
  EXPECT_EQ(Find("users", VolLinkAttrTypeMirror), 2049);
  EXPECT_TRUE(cache.IsSnapOrMirror(2049));

  AlterReply([](auto& reply) {
    for (const int cid : {11, 12}) {
      *reply.add_mirrorcontainers() = reply.container();
      reply.mutable_mirrorcontainers()->rbegin()->set_containerid(cid);
      reply.add_mirrorvolprops();
    }
    // Container 12 gets a place and 11 has none, which puts 12 first although it was added last.
    reply.mutable_mirrorvolprops(1)->mutable_topology()->set_topologyrestricted("/data");
  });
  EXPECT_EQ(Find("users"), 12);
  EXPECT_TRUE(LastRequest().wantmirror());
  EXPECT_EQ(LastRequest().srcclustername(), "far");
  // A writable link ignores the mirror it lies in and finds the very first entry.
  Find("users", VolLinkAttrTypeWritable);
  EXPECT_TRUE(fromCache);

  // So do those within its snapshots, and when its container has to be looked up again.
  link.cid = 256'000'049;
  cache.AddSnapMapEntry(link.cid, 2049);
  // This is the lowest number that IsSnapshot accepts. It leads to 2049 and so to the same source
  // cluster, whose entry is still kept.
  EXPECT_EQ(Find("users"), 12);
  cache.RemoveEntryForCid(2049);
  cluster.Inject(DivaProgramId, diva::ContainerLookupProc,
                 Fault::Alter<diva::ContainerLookupResponse>([](auto& reply, auto&) {
                   reply.mutable_containers(0)->set_mirrorcontainer(1);
                 }));
  // The container's own lookup says that it is a mirror but not of which cluster, so a mirror is
  // asked for without a source.
  Find("users");
  EXPECT_TRUE(LastRequest().wantmirror());
  EXPECT_EQ(LastRequest().srcclustername(), "");
}

TEST_F(VolumeLookupTest, AReplyWithoutAContainerIsAFailure) {
  // The second round shows that a failure is not kept: its entry is gone, and the name is asked
  // for anew.
  for (int i = 0; i < 2; ++i) {
    AlterReply([](auto& reply) { reply.clear_container(); });
    EXPECT_EQ(Find("users"), -ENODEV);
  }
  EXPECT_GT(Find("users"), 0);
}

TEST_F(VolumeLookupTest, AnOpenClientKnowsWhereZooKeeperIs) {
  // With both of these calls refused, the answer has to come from what the opening lookup left
  // with the client.
  cluster.Inject(DivaProgramId, diva::GetZkConnectStringProc, Fault::Status(EACCES));
  cluster.Inject(DivaProgramId, diva::ClusterInfoProc, Fault::Status(EACCES), 2);
  EXPECT_EQ(client->getZkConnectString(/*cached=*/false), "127.0.0.1:5181");
}

TEST(VolumeLookup, OnlyAClientThatOpensWaitsForDivasToStart) {
  FakeClock clock;
  StandInCluster cluster({.divas = 2});
  const KivoHome home({&cluster});
  KivClientInitParams settings;
  settings.hardMount = false;
  const Fault starting = Fault::Status(ESRCH);
  // Opening gets through these errors because its lookup awaits the start.
  cluster.Inject(DivaProgramId, diva::ContainerRootLookupProc, starting, 20);
  const auto client = OpenTestClient(TestClientOptions(nullptr, settings));
  uint32_t cid;
  cluster.Inject(DivaProgramId, diva::ContainerRootLookupProc, starting, 20);
  // The same error now reaches the caller, turned from ESRCH into EAGAIN.
  EXPECT_EQ(client->cidCache_->GetCidForVolume("users", VolLinkAttrTypeWritable, &cid), EAGAIN);
}

}  // namespace
}  // namespace kivo::fs
