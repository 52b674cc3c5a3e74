/*
 * Sends tier commands for a closed file, a directory and a file still open for writing, then reads
 * the first file back. The files are made, written and read in both forms, while the commands
 * themselves are blocking calls in either.
 */
#include <fcntl.h>

#include "fs/client/fileclient/cc/daemon/test_daemon.h"
#include "testing/cluster/tier.h"

namespace kivo::fs {
namespace {

using DaemonTier = DaemonTest;
IN_BOTH_FORMS(DaemonTier);

TEST_P(DaemonTier, OffloadsAFileAndReadsIt) {
  cluster.tier().Enable();
  const std::string bytes(100'000, 'x');
  FuseFid fid = Create("f", bytes);
  // The order matters, as each command meets the state the one before left: "tierjobstatus" gives
  // ENOENT before the offload, then EEXIST, then 0.
  const std::pair<const char*, int> commands[] = {
      {"Offload", EINVAL}, {"tierjobstatus", ENOENT}, {"recall", EEXIST},  {"tierjobabort", EIO},
      {"offload", EEXIST}, {"tierjobstatus", EEXIST}, {"tierjobstatus", 0}};
  for (const auto& [word, result] : commands)
    EXPECT_EQ(tierop_ll(fs, &fid, "/d/f", word), result) << word;
  // A directory is refused because the command opens regular files only.
  EXPECT_EQ(tierop_ll(fs, &dir, "/d", "tierjobstatus"), EINVAL);

  // What was just written is offloaded, too.
  FuseFid fresh = Create("fresh");
  hdfsFile written = Open(fresh, O_WRONLY);
  EXPECT_EQ(Write(written, 0, std::string(9000, 'y')), 9000);
  EXPECT_EQ(tierop_ll(fs, &fresh, "/d/fresh", "offload"), EEXIST);
  EXPECT_EQ(Close(written), 0);
  EXPECT_EQ(cluster.tier().CountPurged("/d/f"), 2);

  hdfsFile file = Open(fid, O_RDONLY);
  EXPECT_TRUE(Read(file, 0, 128 << 10).text == bytes);
  EXPECT_EQ(Close(file), 0);
}

}  // namespace
}  // namespace kivo::fs
