#include "fs/client/fileclient/cc/openfile/client_registry.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/openfile/client_options.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_server.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

// The order of the members matters: home is built from cluster, and host reads the port that
// cluster listens on. Destruction runs the other way, so the files go before the servers.
class ClientRegistry : public testing::Test {
 protected:
  standin::StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  const std::string host = "127.0.0.1:" + std::to_string(cluster.diva(0).port());
};

TEST_F(ClientRegistry, GivesAllUsersOfAClusterOneClient) {
  ClientLease first, other;
  ASSERT_EQ(connectCluster("Default", 0, &first), 0);
  // Four spellings of one cluster: by name in the path, by default, by host and port, and a URI
  // with an empty host. Each must lead to the client that "Default" gave, whose capital letter
  // makes no difference.
  for (const std::string& uri : {std::string("/kivo/standin/a"), std::string("/a"),
                                 "kivofs://" + host + "/a", std::string("kivofs:///a")}) {
    EXPECT_EQ(connectPath(uri.c_str(), &other), 0) << uri;
    EXPECT_EQ(other.get(), first.get()) << uri;
  }
  EXPECT_EQ(connectPath("other://host/a", &other), EINVAL);
  EXPECT_EQ(connectQuonToCluster("standin", nullptr, &other), 0);
  EXPECT_EQ(other.get(), first.get());
  // Counts the leases that are alive, not the connects. Six connects have succeeded by now, but
  // five of them went into `other`, each replacing the one before, so two leases remain.
  EXPECT_EQ(first->numConnected_, 2u);
  EXPECT_EQ(GetKivClient("", &other), EINVAL);

  // The lease in `first` still owns the removed client, so its memory can't be reused and the
  // comparison of addresses below means something.
  RemoveAndPurgeClient(first->shared_from_this());
  ASSERT_EQ(connectCluster("default", 0, &other), 0);
  EXPECT_NE(other.get(), first.get());
}

TEST_F(ClientRegistry, AClientOfOnesOwnEndsWithItsUser) {
  ClientLease shared, own;
  ASSERT_EQ(connectCluster("default", 0, &shared), 0);
  ASSERT_EQ(connectCluster("default", 0, &own, {.newInstance = true}), 0);
  EXPECT_NE(own.get(), shared.get());
  // Weak pointers watch both clients without keeping them alive, which a shared_ptr here would do.
  const auto ownClient = own->weak_from_this();
  const auto sharedClient = shared->weak_from_this();
  // Empties `shared`, then copies the empty lease into `own`. The shared client has no lease
  // either now, yet must live on for the next user.
  own = shared = {};
  EXPECT_TRUE(ownClient.expired());
  EXPECT_FALSE(sharedClient.expired());
}

TEST_F(ClientRegistry, FindsAClusterThatHasMovedSinceTheStart) {
  ClientLease client;
  // With newInstance both connects have to open a client. Otherwise the second could be given the
  // existing one and would prove nothing about the new address.
  ASSERT_EQ(connectCluster("default", 0, &client, {.newInstance = true}), 0);
  cluster.diva(0).Stop();
  standin::StandInCluster moved;
  // Opening the file this way truncates it, so the old address is gone. The stream is a temporary
  // and closes at the end of the statement, before the next connect reads the file.
  std::ofstream(home.path() + "/conf/kivo-clusters.conf")
      << "standin secure=false 127.0.0.1:" << moved.diva(0).port() << "\n";
  EXPECT_EQ(connectCluster("default", 0, &client, {.newInstance = true}), 0);
}

TEST_F(ClientRegistry, AHostThatFailedMayGetALine) {
  // Starts the library before the lines are added, so that they are news to a running process.
  ASSERT_EQ(init(), 0);
  const std::string conf = home.path() + "/conf/";
  // Each round has a cluster of its own, so the second can't profit from the line that the first
  // one added.
  for (const bool forTables : {false, true}) {
    standin::StandInCluster other;
    const std::string port = std::to_string(other.diva(0).port());
    const auto connect = [&](ClientLease* client) {
      return forTables ? connectKivoDBCluster(("127.0.0.1:" + port).c_str(), client)
                       : connectCluster("127.0.0.1", other.diva(0).port(), client);
    };
    ClientLease client;
    EXPECT_NE(connect(&client), 0) << "unknown clusters are secure, and there is no ticket";
    std::ofstream(conf + "kivo-clusters.conf", std::ios::app)
        << "late" << port << " secure=false 127.0.0.1:" << port << "\n";
    EXPECT_EQ(connect(&client), 0);
  }
}

TEST_F(ClientRegistry, OneThreadWaitsForASilentClusterForAll) {
  FakeClock clock;
  ASSERT_EQ(init(), 0);
  RpcBinding::timeoutSeconds_ = 1;
  // From here on the cluster takes DIVA calls and never answers, so a connect can only end by its
  // timeout.
  cluster.Inject(DivaProgramId, cluster.kAny, standin::Fault::Ignore(), cluster.kAlways);
  std::vector<std::jthread> users;
  for (int i = 0; i < 4; ++i) {
    users.emplace_back([] {
      ClientLease client;
      EXPECT_EQ(connectCluster("default", 0, &client), ETIMEDOUT);
    });
  }
  // Destroying a jthread joins it, so all four results are in before the calls are counted. Had
  // each thread asked for itself, there would be 8 calls instead of 2.
  users.clear();
  // For the root, and for the list of DIVAs.
  EXPECT_EQ(cluster.calls(DivaProgramId, diva::ContainerRootLookupProc), 2u);
  // The timeout must not stick to the cluster: once it answers, the next connect succeeds.
  cluster.Heal();
  ClientLease client;
  EXPECT_EQ(connectCluster("default", 0, &client), 0);
}

TEST(ClientRegistryStart, OneClusterDoesNotWaitForAnother) {
  standin::StandInCluster slow{{.name = "slow"}};
  standin::StandInCluster quick{{.name = "quick"}};
  const standin::KivoHome home{{&slow, &quick}};
  ASSERT_EQ(init({.confFile = (home.path() + "/conf/kivo-clusters.conf").c_str(),
                  .logFile = (home.path() + "/log").c_str()}),
            0);
  EXPECT_TRUE(std::filesystem::exists(home.path() + "/log"));

  std::promise<void> asked, released;
  // Holds the slow cluster's answer back until the test releases it, after telling that the call
  // has come in.
  slow.Inject(standin::Procedures::kAny, standin::Procedures::kAny, {.after = [&](standin::Call&) {
                asked.set_value();
                released.get_future().wait();
              }});
  // Declared after the promises, so it is joined before they are destroyed.
  std::jthread waits([] {
    ClientLease client;
    EXPECT_EQ(connectCluster("slow", 0, &client), 0);
  });
  // Without this wait the quick cluster might be connected before the slow one was even asked.
  asked.get_future().wait();
  ClientLease client;
  // The release comes only after this connect. If it waited for the slow cluster, the test would
  // hang here.
  EXPECT_EQ(connectCluster("quick", 0, &client), 0);
  released.set_value();
}

// One who has forgotten something finds the file in question in the log. The process goes on: what
// is put right later is found.
TEST(ClientRegistryStart, TheLogNamesWhatIsMissing) {
  standin::StandInCluster cluster{{.name = "closed", .serverKey = std::string(32, 'k')}};
  standin::KivoHome home{{&cluster}};
  const std::string clusters = home.path() + "/conf/kivo-clusters.conf";
  const std::string ticket = home.path() + "/ticket";
  const std::string tables = home.path() + "/conf/dbclient.conf";
  const std::string secure =
      "The cluster closed is secure, as " + clusters + " does not say secure=false for it. ";
  // Moved aside rather than deleted, as the second case puts it back.
  std::filesystem::rename(clusters, clusters + ".later");
  std::filesystem::remove(ticket);
  std::filesystem::remove(tables);

  const auto nothing = [] {};
  const auto toDefault = [](ClientLease* client) { return connectCluster("default", 0, client); };
  // The cases build on each other and can't be reordered: `change` alters the files that the case
  // before left, `connect` must then fail, and `told` must appear in the log.
  const struct {
    std::function<void()> change;
    std::function<int(ClientLease*)> connect;
    std::string told;
  } cases[] = {
      {nothing, toDefault, "No cluster is known: " + clusters + " can't be read: No such file"},
      {[&] { std::filesystem::rename(clusters + ".later", clusters); }, toDefault,
       secure + "There is no ticket in " + ticket + ": No such file"},
      {[&] { std::ofstream(ticket) << "closed damaged\n"; }, toDefault, ticket + ": it is damaged"},
      {[&] { std::ofstream(ticket, std::ios::trunc); }, toDefault,
       ticket + ": none is for this cluster"},
      {nothing, [](ClientLease* client) { return connectCluster("127.0.0.1", 1, client); },
       "No line of " + clusters + " is for 127.0.0.1:1, and neither"},
      {nothing, [](ClientLease* client) { return connectPath("/kivo/other/a", client); },
       "No line of " + clusters + " is for other, and neither"},
      {nothing, [](ClientLease* client) { return connectKivoDBCluster("default", client); },
       "Tables can't be connected to without " + tables},
  };
  ClientLease client;
  for (const auto& c : cases) {
    c.change();
    // Captured anew for each case, so a message from an earlier one can't satisfy this one.
    testing::internal::CaptureStderr();
    EXPECT_NE(c.connect(&client), 0) << c.told;
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_NE(log.find(c.told), log.npos) << c.told << "\nin: " << log;
  }
  EXPECT_TRUE(partOfSecureCluster) << "strangers could call this process";
  home.GiveTickets();
  EXPECT_EQ(toDefault(&client), 0);
  RemoveAndPurgeClient(client->shared_from_this());  // which has an eye on the ticket
}

// Who names a host and has a ticket for it needs no clusters file. Once there is one, it counts.
TEST(ClientRegistryStart, AHostIsReachedBeforeThereIsAClustersFile) {
  standin::StandInCluster cluster{{.name = "closed", .serverKey = std::string(32, 'k')}};
  standin::KivoHome home{{&cluster}};
  const std::string clusters = home.path() + "/conf/kivo-clusters.conf";
  std::filesystem::rename(clusters, clusters + ".later");
  const uint16_t port = cluster.diva(0).port();
  std::string name, ticket;
  std::ifstream(home.path() + "/ticket") >> name >> ticket;
  // Files the cluster's ticket a second time under host and port, the only name known without a
  // clusters file. The line for "closed" stays for later.
  std::ofstream(home.path() + "/ticket", std::ios::app)
      << "127.0.0.1:" << port << ' ' << ticket << '\n';

  ClientLease client;
  // A set, because the same client may come back more than once and is to be removed once.
  std::set<std::shared_ptr<KivClient>> opened;
  ASSERT_EQ(connectCluster("127.0.0.1", port, &client), 0);
  opened.insert(client->shared_from_this());
  EXPECT_EQ(client->clusterName_, "127.0.0.1:" + std::to_string(port));
  EXPECT_FALSE(partOfSecureCluster) << "that host's cluster need not be the process's own";

  // The file exists now but names no cluster, so the default path still has to work without the
  // name "closed".
  std::ofstream(clusters) << "# somebody is just writing it\n";
  EXPECT_EQ(connectPath("/a", &client), 0);
  EXPECT_NE(client->clusterName_, "closed");
  opened.insert(client->shared_from_this());
  // Replaces the unfinished file in one step. From then on both spellings must give the name in
  // the file, also for the host that was connected under its address.
  std::filesystem::rename(clusters + ".later", clusters);
  for (const std::string& uri :
       {std::string("/a"), "kivofs://127.0.0.1:" + std::to_string(port) + "/a"}) {
    EXPECT_EQ(connectPath(uri.c_str(), &client), 0) << uri;
    EXPECT_EQ(client->clusterName_, "closed") << uri;
    opened.insert(client->shared_from_this());
  }
  EXPECT_TRUE(partOfSecureCluster);
  for (const auto& each : opened) RemoveAndPurgeClient(each);  // they have an eye on the ticket
}

TEST_F(ClientRegistry, UsersOfTablesNeedTheirSettings) {
  const std::string conf = home.path() + "/conf/dbclient.conf";
  std::filesystem::remove(conf);
  ClientLease client, same;
  EXPECT_EQ(connectKivoDBCluster("default", &client), ENOENT);
  EXPECT_EQ(connectKivoDBClusterDefault(nullptr, &client), 0);
  // One line ends in \r\n and the other in \n; both values must be read properly.
  std::ofstream(conf)
      << "db.kivo.scan.disable.background.fetch=true\r\ndb.kivo.table.threshold.sec=7\n";
  // Writing the file changes nothing yet; the settings count after the connect for tables below.
  EXPECT_TRUE(IsScanBackGroundFetchEnabled());
  // Nothing is expected at port 1. The second host is enough to find the cluster, and with it the
  // client that is already open.
  EXPECT_EQ(connectKivoDBCluster(("127.0.0.1:1," + host).c_str(), &same), 0);
  EXPECT_EQ(same.get(), client.get());
  EXPECT_FALSE(IsScanBackGroundFetchEnabled());
  EXPECT_EQ(getTableOpenThresholdSec(), 7u);
}

TEST(ClientRegistryCleanup, AClientThatGivesUpEarlyIsNotHandedOut) {
  FakeClock clock;
  standin::StandInCluster cluster;
  const standin::KivoHome home{{&cluster}, {{"fs.kivo.stale.client.cleanup.interval", "1"}}};
  ClientLease lease;
  ASSERT_EQ(connectPath("/kivo/standin/a", &lease), 0);  // as a link to this cluster does
  // Keeps the object readable after the lease has ended, without being a lease itself.
  const std::shared_ptr<KivClient> idle = lease->shared_from_this();
  lease = {};
  ASSERT_TRUE(idle->isHardMount());
  // Lets the client go unused for 31 minutes of fake time. The loop then polls in real time until
  // it has stopped being a hard mount, the state in which it must not be handed out again.
  clock.Advance(std::chrono::minutes(31));
  while (idle->isHardMount()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  ASSERT_EQ(connectPath("/kivo/standin/a", &lease), 0);
  EXPECT_TRUE(lease->isHardMount());
}

}  // namespace
}  // namespace kivo::fs
