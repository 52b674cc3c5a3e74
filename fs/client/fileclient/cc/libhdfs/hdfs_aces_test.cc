#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/namespace/options.h"
#include "fs/client/fileclient/cc/openfile/path_operations.h"
#include "fs/proto/fileserver.pb.h"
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
  // This directory lies in the mounted volume, so the recursive call below has to cross the mount
  // to reach it.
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

  // A chain of eight links is followed, one of nine is not.
  kivo::fs::ClientLease client;
  ASSERT_EQ(connectCluster("default", 0, &client), 0);
  for (int i = 1; i <= 9; ++i) {
    // Link 1 leads to /beside and link i to link i-1, so /8 passes eight links before a directory
    // and /9 passes nine.
    const std::string target = i == 1 ? "/beside" : "/" + std::to_string(i - 1);
    ASSERT_EQ(createSymlink(client, target, "/" + std::to_string(i), false, {}), 0);
  }
  // The name /9 itself is found, so the EINVAL below does not come from a missing link.
  EXPECT_EQ(hdfsExists(fs, "/9"), 0);
  EXPECT_EQ(hdfsSetAces(fs, "/8", &aces, true, false), 0);
  EXPECT_EQ(hdfsSetAces(fs, "/9", &aces, true, false), EINVAL);
  EXPECT_EQ(hdfsGetAces(fs, "/9", buffer, sizeof buffer, &aces), EINVAL);
  hdfsDisconnect(fs);
}

TEST(HdfsAces, OfALaterReleaseStayAndPassForNoOther) {
  kivo::fs::standin::StandInCluster cluster;
  const kivo::fs::standin::KivoHome home{{&cluster}};
  const hdfsFS fs = hdfsConnect("default", 0);
  ASSERT_TRUE(fs);
  ASSERT_EQ(hdfsCreateDirectory(fs, "/d"), 0);
  char stored[] = "\n\5\x12\1p\b\x63\x18\1";  // "p" for the type 99, and preservemodebits
  ASSERT_EQ(hdfsSetXattr(fs, "/d", "ace", 3, stored, sizeof stored - 1), 0);
  char buffer[100], text[] = "p";
  hdfsFileAces aces{};
  ASSERT_EQ(hdfsGetAces(fs, "/d", buffer, sizeof buffer, &aces), 0);
  EXPECT_FALSE(aces.readAce);
  aces.readAce = text;
  // With isSet false the new expression is merged into what is stored: the entry of the unknown
  // type has to survive beside the new one for reading, which makes two.
  ASSERT_EQ(hdfsSetAces(fs, "/d", &aces, /*isSet=*/false, false), 0);
  kivo::fs::FileACEs merged;
  const int length = hdfsGetXattr(fs, "/d", "ace", buffer, sizeof buffer);
  ASSERT_TRUE(merged.ParseFromArray(buffer, length));
  EXPECT_EQ(merged.aces_size(), 2);
  EXPECT_FALSE(merged.has_preservemodebits());
  hdfsDisconnect(fs);
}

TEST(HdfsXattr, AnUnknownPolicyIsAuditedOnce) {
  kivo::fs::standin::StandInCluster cluster;
  const kivo::fs::standin::KivoHome home{{&cluster}};
  const hdfsFS fs = hdfsConnect("default", 0);
  ASSERT_TRUE(fs);
  ASSERT_EQ(hdfsCreateDirectory(fs, "/d"), 0);
  const char name[] = "security.kivo.policy";
  char value[] = "nobody";
  EXPECT_NE(hdfsSetXattr(fs, "/d", name, sizeof name - 1, value, sizeof value - 1), 0);
  // Though the call is refused, it has to leave one audit record, neither none nor a second one.
  EXPECT_EQ(cluster.calls(kivo::fs::standin::kFileServers, kivo::fs::ExternalAuditProc), 1u);
  hdfsDisconnect(fs);
}

}  // namespace
