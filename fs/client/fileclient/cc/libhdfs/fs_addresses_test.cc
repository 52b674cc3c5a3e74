// Where clients find the servers of a cluster.
#include <fcntl.h>
#include <gtest/gtest.h>

#include <chrono>
#include <fstream>
#include <thread>

#include "include/kivo/hdfs.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace {

using kivo::fs::standin::KivoHome;
using kivo::fs::standin::StandInCluster;

TEST(FsAddresses, LeadClientsIntoTheClusterFromOutside) {
  StandInCluster cluster({.servers = 2, .divas = 2, .isOutside = true});
  const KivoHome home({&cluster}, {{"fs.kivo.io.remoteonly", "true"}});
  const hdfsFS fs = hdfsConnect("default", 0);
  ASSERT_TRUE(fs);
  const hdfsFile file = hdfsOpenFile(fs, "/f", O_WRONLY, 0, 0, 0);
  EXPECT_EQ(hdfsWrite(fs, file, "hello", 5), 5);
  EXPECT_EQ(hdfsCloseFile(fs, file), 0);
  EXPECT_EQ(cluster.Contents("/f"), "hello");
  // One of the two divas is gone; the connection that already exists must still get its answer.
  cluster.diva(0).Stop();
  EXPECT_GT(hdfsGetCapacity(fs), 0);
  hdfsDisconnect(fs);
}

// All servers restart, and it takes a while until the location service has any to name; not all of
// its own ports are open.
TEST(FsAddresses, AreWaitedForWhileAClusterRestarts) {
  StandInCluster cluster({.servers = 3, .divas = 2, .divaPorts = 2, .replicas = 3});
  const KivoHome home({&cluster});
  const hdfsFS fs = hdfsConnect("default", 0);
  ASSERT_TRUE(fs);
  const hdfsFile file = hdfsOpenFile(fs, "/f", O_WRONLY, 0, 0, 0);
  // These five bytes are not flushed, so the close after the restart has to bring them to the
  // cluster.
  EXPECT_EQ(hdfsWrite(fs, file, "hello", 5), 5);
  cluster.habits.absentMillis = 3000;
  for (int i = 0; i < 3; ++i) cluster.server(i).Stop();
  cluster.diva(0, 0).Stop();
  cluster.diva(1, 1).Stop();
  // Of the four pairs of diva and port, two are stopped and this one is silent for two seconds;
  // only (0, 1) is left untouched.
  cluster.diva(1, 0).Freeze(std::chrono::seconds(2));
  // The servers return a second later, so the directory below is asked for while they are all
  // down. The thread is joined before the cluster it refers to is destroyed.
  std::jthread restart([&cluster] {
    std::this_thread::sleep_for(std::chrono::seconds(1));
    for (int i = 0; i < 3; ++i) cluster.server(i).Start();
  });
  EXPECT_EQ(hdfsCreateDirectory(fs, "/d"), 0);
  EXPECT_EQ(hdfsCloseFile(fs, file), 0);
  EXPECT_EQ(cluster.Contents("/f"), "hello");
  hdfsDisconnect(fs);
}

// The default cluster may know where others are, but is not waited for.
TEST(FsAddresses, OfOtherClustersNeedNoAnswerOfTheDefaultOne) {
  StandInCluster silent({.name = "silent"}), other({.name = "other"});
  const KivoHome home({&silent});
  silent.diva(0).Freeze();
  const auto start = std::chrono::steady_clock::now();
  // This is the port of a server, not of a diva, and the clusters file has no line for it.
  EXPECT_FALSE(hdfsConnect("127.0.0.1", silent.server(0).port())) << "nobody names it";
  // The temporary stream closes with the statement, so the line is in the file before the next
  // connect.
  std::ofstream(home.path() + "/conf/kivo-clusters.conf", std::ios::app)
      << "other secure=false 127.0.0.1:" << other.diva(0).port() << std::endl;
  const hdfsFS fs = hdfsConnect("127.0.0.1", other.diva(0).port());
  EXPECT_TRUE(fs);
  // The limit covers both connects, the failed one as well.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
  silent.diva(0).Thaw();
  hdfsDisconnect(fs);
}

}  // namespace
