#include <gtest/gtest.h>

#include "include/kivo/hdfs.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace {

TEST(HdfsAces, ReachAllBelowADirectoryAndInTheVolumesMountedThere) {
  kivo::fs::standin::StandInCluster cluster;
  const kivo::fs::standin::KivoHome home{{&cluster}};
  const hdfsFS fs = hdfsConnect("default", 0);
  ASSERT_TRUE(fs);
  ASSERT_EQ(hdfsCreateDirectory(fs, "/top"), 0);
  cluster.AddVolume("other", "/top/volume");
  ASSERT_EQ(hdfsCreateDirectory(fs, "/top/volume/a"), 0);
  ASSERT_EQ(hdfsCreateDirectory(fs, "/beside"), 0);

  char text[] = "p";
  hdfsFileAces aces{};
  aces.lookupAce = text;
  EXPECT_EQ(hdfsSetAces(fs, "/top", &aces, true, true), 0);
  char buffer[100];
  for (const auto& [path, reached] : {std::pair("/top", true),
                                      {"/top/volume", true},
                                      {"/top/volume/a", true},
                                      {"/beside", false}}) {
    hdfsFileAces found{};
    EXPECT_EQ(hdfsGetAces(fs, path, buffer, sizeof buffer, &found), 0) << path;
    EXPECT_EQ(found.lookupAce != nullptr, reached) << path;
  }
  hdfsDisconnect(fs);
}

}  // namespace
