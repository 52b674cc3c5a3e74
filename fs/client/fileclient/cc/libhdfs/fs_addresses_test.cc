// Where clients find the servers of a cluster.
#include <fcntl.h>
#include <gtest/gtest.h>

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
  cluster.diva(0).Stop();
  EXPECT_GT(hdfsGetCapacity(fs), 0);
  hdfsDisconnect(fs);
}

}  // namespace
