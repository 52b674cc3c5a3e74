// One process that serves several users.
#include <fcntl.h>
#include <gtest/gtest.h>

#include "include/kivo/hdfs.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/seal.h"

namespace {

using kivo::fs::standin::KivoHome;
using kivo::fs::standin::StandInCluster;

struct FsHandle : testing::Test {
  FsHandle() { home.GiveTickets({.mayActForOthers = true}); }

  StandInCluster cluster{{.serverKey = kivo::fs::standin::RandomBytes(32)}};
  KivoHome home{{&cluster}};
};

// Disabled: a handle keeps the leave to act for its user that it was made with, and fails with it.
TEST_F(FsHandle, DISABLED_ServesItsUserForLongerThanALeaveLasts) {
  const hdfsFS fs = hdfsConnectAsUser("default", 0, "daemon");
  ASSERT_TRUE(fs);
  EXPECT_EQ(hdfsCreateDirectory(fs, "/early"), 0);
  cluster.callers().EndLeaves();
  EXPECT_EQ(hdfsCreateDirectory(fs, "/late"), 0);
  hdfsDisconnect(fs);
}

// Disabled: a refused write counts as the file's own error, for all who have it open.
TEST_F(FsHandle, DISABLED_OnlyWhoMayNotWriteIsRefused) {
  const hdfsFS owner = hdfsConnectAsUser("default", 0, "daemon");
  const hdfsFS other = hdfsConnectAsUser("default", 0, "bin");
  const auto open = [](hdfsFS fs, int flags) { return hdfsOpenFile(fs, "/f", flags, 0, 0, 0); };
  ASSERT_EQ(hdfsCloseFile(owner, open(owner, O_WRONLY)), 0);
  ASSERT_EQ(hdfsChmod(owner, "/f", 0666), 0);
  const hdfsFile mine = open(owner, O_WRONLY | O_APPEND);
  const hdfsFile his = open(other, O_WRONLY | O_APPEND);
  ASSERT_TRUE(mine && his);
  cluster.habits.judgeData = 1;
  ASSERT_EQ(hdfsChmod(owner, "/f", 0600), 0);
  hdfsWrite(other, his, "no", 2);
  EXPECT_EQ(hdfsCloseFile(other, his), -1);
  EXPECT_EQ(hdfsWrite(owner, mine, "yes", 3), 3);
  EXPECT_EQ(hdfsCloseFile(owner, mine), 0);
  EXPECT_EQ(cluster.Contents("/f"), "yes");
  hdfsDisconnect(other);
  hdfsDisconnect(owner);
}

// Two clients of one process would neither see nor order each other's writes.
TEST(HdfsHandles, ShareTheirClientThoughOneDisconnects) {
  StandInCluster cluster;
  const KivoHome home{{&cluster}, {{"fs.kivo.stale.client.cleanup.interval", "1"}}};
  const hdfsFS first = hdfsConnect("default", 0);
  const hdfsFile file = hdfsOpenFile(first, "/file", O_WRONLY, 0, 0, 0);
  ASSERT_EQ(hdfsWrite(first, file, "buffered", 8), 8);
  ASSERT_EQ(hdfsDisconnect(hdfsConnect("default", 0)), 0);

  const hdfsFS later = hdfsConnect("default", 0);
  const hdfsFile end = hdfsOpenFile(later, "/file", O_WRONLY | O_APPEND, 0, 0, 0);
  EXPECT_EQ(hdfsTell(later, end), 8);
  EXPECT_EQ(hdfsCloseFile(later, end), 0);
  EXPECT_EQ(hdfsCloseFile(first, file), 0);
  EXPECT_EQ(hdfsDisconnect(first), 0);
  EXPECT_EQ(hdfsDisconnect(later), 0);
}

}  // namespace
