// Runs the gateway against a stand-in, and looks at what it has left there.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/shm.h>

#include <filesystem>
#include <random>

#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/object_store.h"
#include "testing/cluster/tables/tables.h"
#include "testing/seal.h"

namespace kivo::fs::standin {
namespace {

struct Site {
  explicit Site(const StandInCluster::Options& options = {}) : cluster(options) {
    std::filesystem::copy(home.path() + "/hadoop/hadoop-3.3.4/etc/hadoop/core-site.xml",
                          home.path() + "/conf/quon-core-site.xml");
    setenv("KIVO_CLIENT_ADDITIONAL_SHMEM", "16777216", 1);
  }

  int Run(const std::string& arguments) { return system((GATEWAY " " + arguments).c_str()); }

  // Objects that have no name, or those of them that were confirmed.
  int Objects(bool confirmed = false) {
    const std::lock_guard lock(cluster.mutex);
    int count = 0;
    for (const auto& [cid, container] : cluster.containers) {
      for (const Node* node : cluster.tree.NodesOf(cid, 0)) {
        count += node->attr->subtype() == FSTRegS3Object && (node->confirmed || !confirmed);
      }
    }
    return count;
  }

  StandInCluster cluster;
  ObjectStores store{&cluster};
  KivoHome home{{&cluster}, {{"fs.kivo.io.remoteonly", "true"}}};
};

void RunALife(const std::string& serverKey) {
  Site site({.servers = 2, .serverKey = serverKey});
  // The library knows one port for a node's commands: tests take turns at it.
  const int turn = open("/tmp/kivo-hoststats.lock", O_CREAT | O_RDONLY | O_CLOEXEC, 0666);
  ASSERT_EQ(flock(turn, LOCK_EX), 0);
  {
    const ScriptedPeer node({.port = 1111, .serverKey = serverKey, .others = &site.cluster});
    ScriptedPeer index(
        {.port = static_cast<uint16_t>(5660 + getpid() % 32), .serverKey = serverKey});
    index.Serve(kIndexServers, 99, [](Call& call) { call.reply.message = call.request.message; });
    EXPECT_EQ(site.Run("life " + std::to_string(index.port())), 0);
  }
  close(turn);
  EXPECT_EQ(site.Objects(), 0);
  const std::lock_guard lock(site.cluster.mutex);
  EXPECT_TRUE(site.store.accounts.empty() && site.store.buckets.empty() &&
              site.store.volumes.empty());
  EXPECT_EQ(site.store.commands.size(), 4u);
  EXPECT_TRUE(site.cluster.Walk("/mine") && site.cluster.Walk("/mine")->entries.empty());
}

TEST(Gateway, AnAccountLivesAndLeavesNothing) { RunALife(""); }
TEST(Gateway, TheSameInASecureCluster) { RunALife(RandomBytes(kKeySize)); }

TEST(Gateway, ObjectsReadBackWhileServersHaveNoRest) {
  Site site({.servers = 3, .replicas = 3});
  StandInCluster& cluster = site.cluster;
  {
    const std::lock_guard lock(cluster.mutex);
    Node* root = cluster.Walk("/");
    cluster.tree.Link(root, "b", cluster.tree.Create(*root, FTDirectory, root->fid.cid));
  }
  cluster.tables().AddTable("/b/olt", {.families = {"oltdef"}});
  const std::jthread unrest([&](const std::stop_token& stop) {
    std::mt19937 random(1);  // NOLINT: the same unrest every time
    for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(300))) {
      cluster.tables().Stir(random);
      cluster.server(random() % 3).CloseConnections();
    }
  });
  EXPECT_EQ(site.Run("threads"), 0);
  EXPECT_GE(site.Objects(/*confirmed=*/true), 4 * 4);
}

TEST(Gateway, AWriteThatFailsUnheardFailsTheSyncAndTheClose) {
  for (const int procedure : {FileWriteMCProc, AllocateFidProc}) {
    Site site;
    site.cluster.Inject(kFileServers, procedure, Fault::Status(EDQUOT), Procedures::kAlways);
    EXPECT_EQ(site.Run("refused"), 0) << procedure;
    EXPECT_EQ(site.Objects(/*confirmed=*/true), 0);
  }
}

TEST(Gateway, ServesAndCallsAndCounts) {
  Site site;
  site.cluster.Serve(600, 5, [](Call& call) { call.reply.data = Payload("bulk"); });
  const int port = ScriptedPeer().port();
  ASSERT_EQ(site.Run("serve " + std::to_string(site.cluster.server(0).port()) + " " +
                     std::to_string(port)),
            0);
  const void* segment = shmat(shmget(0x4b000000 + getpid(), 0, 0), nullptr, SHM_RDONLY);
  ASSERT_NE(reinterpret_cast<intptr_t>(segment), -1);
  EXPECT_EQ(static_cast<const uint64_t*>(segment)[(6232 + 224) / 8], 4711u);
}

}  // namespace
}  // namespace kivo::fs::standin
