#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/bare_user.h"
#include "testing/java/java_test.h"

namespace kivo::fs::standin {
namespace {

// The master of a container, as the hexadecimal digits of its record.
std::string ServerOf(StandInCluster& cluster, uint32_t cid) {
  std::lock_guard lock(cluster.mutex);
  diva::ContainerInfo info;
  cluster.Describe(cluster.containers.at(cid), &info);
  return Hex(info.mserver().SerializeAsString());
}

TEST_F(JavaTest, KeepsStoresInTwoClustersWithoutALocationService) {
  other.AddVolume("stores", "/stores");
  const uint32_t otherRoot = other.FindVolume(0, "stores")->cids[0];
  cluster.diva(0).Stop();
  other.diva(0).Stop();
  const auto open = [&](StandInCluster& of, uint32_t root) {
    return Java("KvStores.open", of.options().name, std::to_string(root), ServerOf(of, root));
  };
  const std::string first = open(cluster, 2049), second = open(other, otherRoot);
  EXPECT_EQ(open(other, 2049), "0");
  EXPECT_EQ(open(cluster, 2049), first);
  Java("KvStores.close", first);  // one of two
  Java("KvStores.use", first);
  Java("KvStores.use", second);
  EXPECT_TRUE(cluster.Walk("/b/kv") && other.Walk("/stores/b/kv") && !other.Walk("/b"));

  // As when somebody else was faster.
  cluster.Inject(kFileServers, RenameProc, Fault::Alter<RenameResponse>([](auto& reply, auto&) {
                   reply.set_status(ENOENT);
                 }));
  EXPECT_EQ(Java("KvStores.rename", first, "/b/kv", "/moved"), "2");
  // No directory takes the place of another because that could not be looked up.
  const Fid root = FileTree::Root(2049);
  BareUser(&cluster).Mkdir(root, "empty");
  cluster.Inject(kFileServers, PathWalkPlusProc, Fault::Status(EIO));
  EXPECT_EQ(Java("KvStores.rename", first, "/b", "/empty"), "5");
  EXPECT_EQ(Java("KvStores.rename", first, "/b", "/empty"), "0");
  EXPECT_TRUE(cluster.Walk("/empty/b"));
  Java("KvStores.close", first);
  EXPECT_EQ(Java("KvStores.rename", first, "/moved", "/back"), "22");
  EXPECT_EQ(Java("KvStores.rename", open(cluster, 2049), "/moved", "/back"), "0");
}

}  // namespace
}  // namespace kivo::fs::standin
