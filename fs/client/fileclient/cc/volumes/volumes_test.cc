// Snapshots and listings. namespace/model_test.cc has mounts and links.
#include <future>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

using standin::Fault;
using standin::kFileServers;
using standin::StandInCluster;

constexpr int kVolume = 10;
constexpr uint32_t kCid = 2049;
const Fid kRoot(kCid, 16, 2);

class VolumesTest : public testing::Test {
 protected:
  int Snap(KivClient& by, const std::string& name) {
    return by.createSnapshot("root", kVolume, kCid, name, false, 0, nullptr);
  }
  auto Snapshots() {
    std::lock_guard lock(cluster.mutex);
    return cluster.snapshots;
  }
  void StallSnapshots(int count) {
    std::lock_guard lock(cluster.mutex);
    cluster.snapshotsToStall = count;
  }
  template <class Reply, class Change>
  void Alter(int program, int procedure, Change change, int times = 1) {
    cluster.Inject(program, procedure,
                   Fault::Alter<Reply>([=](Reply& reply, auto&) { change(reply); }), times);
  }

  FakeClock clock;
  StandInCluster cluster{{.servers = 2, .replicas = 2}};
  standin::KivoHome home{{&cluster}};
  const std::shared_ptr<KivClient> client = OpenTestClient();
};

TEST_F(VolumesTest, ASnapshotIsMadeOnceAndFinished) {
  const auto other = OpenTestClient();
  EXPECT_EQ(Snap(*client, "first"), 0);
  EXPECT_EQ(Snap(*other, "first"), EEXIST) << "in the same instant";

  cluster.Inject(kFileServers, SnapVolumeV2Proc, Fault::Drop());
  EXPECT_EQ(Snap(*client, "unanswered"), 0);

  // The master begins it, and stops without a word.
  StallSnapshots(1);
  cluster.server(0).Inject(kFileServers, SnapVolumeV2Proc, Fault::Deliver({.silent = true}));
  std::future<int> made =
      std::async(std::launch::async, [&] { return Snap(*client, "unfinished"); });
  while (Snapshots().size() < 3) std::this_thread::yield();
  cluster.server(0).Stop();
  EXPECT_EQ(made.get(), 0);
  EXPECT_EQ(cluster.calls(DivaProgramId, diva::SnapshotRemoveProc), 1u);
  ASSERT_EQ(Snapshots().size(), 3u);
  for (const auto& [id, snapshot] : Snapshots()) EXPECT_FALSE(snapshot.inProgress) << snapshot.name;

  SnapshotList list;
  ASSERT_EQ(client->GetSnapshotList(kCid, &list), 0);
  ASSERT_EQ(list.snapshotinfo_size(), 4);
  EXPECT_EQ(list.snapshotinfo(3).snapid(), 1u);
  int err;
  for (const SnapCidInfo& info : list.snapshotinfo()) {
    EXPECT_EQ(client->GetRWContainerId(info.snapcid(), &err), kCid);
  }
  EXPECT_EQ(client->GetRWContainerId(2147483600, &err), 0u);
  EXPECT_EQ(err, ENOENT);

  Alter<GetSnapshotListResponse>(
      kFileServers, GetSnapshotListProc, [](auto& reply) { reply.set_eod(false); },
      StandInCluster::kAlways);
  EXPECT_EQ(client->GetSnapshotList(kCid, &list), EPROTO);
}

TEST_F(VolumesTest, ASnapshotThatNeverGetsFinishedIsGivenUpWithTheClient) {
  Alter<SnapVolumeResponse>(
      kFileServers, SnapVolumeV2Proc, [](auto& reply) { reply.set_status(EEXIST); },
      StandInCluster::kAlways);
  cluster.server(0).Inject(kFileServers, SnapVolumeV2Proc, Fault::Drop());
  StallSnapshots(INT_MAX);
  std::future<int> made = std::async(std::launch::async, [&] { return Snap(*client, "never"); });
  while (cluster.calls(DivaProgramId, diva::SnapshotRemoveProc) < 3) std::this_thread::yield();
  KivClient::PutClient(client);
  EXPECT_NE(made.get(), 0);
}

TEST_F(VolumesTest, ListingsComeInPagesThatFitAndMoveOn) {
  cluster.Fill({kCid, 16, 2}, 4);  // beside the root, /kivo and one link
  MiniInodeMsg inodes[2];
  uint32_t count = 0, all = 0;
  bool eof = false;
  for (uint64_t next = 0; !eof; next = inodes[count - 1].cinum() + 1, all += count) {
    ASSERT_EQ(client->GetInodesLight(kCid, next, &(count = 2), &eof, inodes), 0);
  }
  EXPECT_EQ(all, 7u);
  Alter<ContainerGetInodesResponse>(kFileServers, ContainerGetInodesProc, [](auto& reply) {
    reply.add_inode();
    reply.set_eof(true);
  });
  EXPECT_EQ(client->GetInodesLight(kCid, 0, &(count = 2), &eof, inodes), 0);
  EXPECT_TRUE(count == 2 && !eof);

  InodeIteratorCookie cookie;
  InodeListMsg page;
  for (all = 0; !eof; all += page.inodemetadata_size()) {
    ASSERT_EQ(client->GetInodes(kCid, 0, &cookie, &eof, &page), 0);
  }
  EXPECT_EQ(all, 7u);
  Alter<GetInodeAttributesResponse>(kFileServers, GetInodeAttributesProc,
                                    [](auto& reply) { reply.set_eod(false); });
  EXPECT_EQ(client->GetInodes(kCid, 0, &cookie, &eof, &page), EPROTO);

  using Map = diva::VolumeContainersMapResponse;
  int cid, asked = 1, start = 0;
  bool hasMore;
  Alter<Map>(DivaProgramId, diva::VolumeContainersMapProc, [](Map& reply) {
    reply.add_containers()->set_containerid(3000);
    reply.set_hasmorecontainers(false);
  });
  EXPECT_EQ(client->GetContainerList(kVolume, false, &cid, &asked, nullptr, &start, &hasMore), 0);
  EXPECT_EQ(std::tuple(cid, asked, start, hasMore), std::tuple(2049, 1, 2050, true));
  diva::ContainersInfo records;
  Alter<Map>(DivaProgramId, diva::VolumeContainersMapProc,
             [](Map& reply) { reply.clear_containers(); });
  EXPECT_EQ(client->GetContainerList(kVolume, true, nullptr, &asked, &records, &start, &hasMore),
            EPROTO);
  while (hasMore) {
    ASSERT_EQ(client->GetContainerList(kVolume, true, nullptr, &asked, &records, &start, &hasMore),
              0);
  }
  EXPECT_EQ(records.containers_size(), 2);
  EXPECT_EQ(client->GetContainerList(99, true, nullptr, &asked, &records, &start, &hasMore),
            ENOENT);
}

TEST_F(VolumesTest, AVolumeThatAnotherClientMovedIsFoundAtItsNewPlace) {
  cluster.MakeVolume("vol");
  ASSERT_EQ(client->MountVolume(kRoot, "old", "/old", "vol", "nobody", 0755), 0);
  EXPECT_EQ(cluster.requests<VolMountRequest>(kFileServers, VolMountProc).back().sattr().uid(),
            65534u);
  Fid root, directory;
  std::string path;
  ASSERT_EQ(client->LookupFid("/old", &root), 0);
  ASSERT_EQ(client->Mkdir(root, "a", {}, &directory), 0);
  EXPECT_EQ(client->GetMountPath(root, &path, {.skipFSCall = true}), ENOENT);
  EXPECT_EQ(client->GetMountPath(root, &path), 0);

  const auto other = OpenTestClient();
  ASSERT_EQ(other->UnmountVolume(kRoot, "old", "vol", nullptr), 0);
  ASSERT_EQ(other->MountVolume(kRoot, "new", "/new", "vol", nullptr, 0755), 0);
  EXPECT_EQ(client->GetMountPath(directory, &path), 0);
  EXPECT_EQ(path, "/new/a");
}

}  // namespace
}  // namespace kivo::fs
