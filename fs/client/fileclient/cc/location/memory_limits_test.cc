/*
 * Checks the arithmetic of both ways to set limits, then what ReadMemoryLimits makes of the
 * environment, which has to start without NFS4_HEAPSIZE and with no percentage in the settings.
 */
#include "fs/client/fileclient/cc/location/memory_limits.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>

namespace kivo::fs {
namespace {

TEST(MemoryLimitsTest, FollowTheHeapOrTheHost) {
  EXPECT_EQ(MemoryLimits::ForHeap(2048), (MemoryLimits{2097152, 2306867, 2726297}));
  EXPECT_EQ(MemoryLimits::ForHost(50, 16384, 0), (MemoryLimits{5033164, 6710886, 8388608}));
  // Half of 4096 MB is 2097152 KB, so the floor decides; in the next line it is 4000001 * 3 / 2.
  EXPECT_EQ(MemoryLimits::ForHost(50, 4096, 0).highMemThresholdKBToDie, 4194304u);
  EXPECT_EQ(MemoryLimits::ForHost(50, 4096, 4'000'001).highMemThresholdKBToDie, 6000001u);

  MemoryLimits limits;
  EXPECT_EQ(ReadMemoryLimits(&limits), 0);
  EXPECT_EQ(limits, MemoryLimits());
  setenv("NFS4_HEAPSIZE", "2048", 1);
  EXPECT_EQ(ReadMemoryLimits(&limits), 0);
  EXPECT_EQ(limits, MemoryLimits::ForHeap(2048));
  // One more than 2^32, so a size cut to 32 bits would show up as 1 MB.
  setenv("NFS4_HEAPSIZE", "4294967297", 1);
  EXPECT_EQ(ReadMemoryLimits(&limits), 0);
  EXPECT_EQ(limits, MemoryLimits::ForHeap(4294967297));
  setenv("NFS4_HEAPSIZE", "abc", 1);
  EXPECT_EQ(ReadMemoryLimits(&limits), EINVAL);
}

}  // namespace
}  // namespace kivo::fs
