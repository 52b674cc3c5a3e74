/*
 * Checks where Arena places its pieces, by their addresses and MemoryUsage, and what it counts for
 * a tag.
 */
#include "fs/common/memory/arena.h"

#include <gtest/gtest.h>

namespace kivo::fs {
namespace {

TEST(Arena, SmallPiecesShareABlockAndLargeOnesHaveTheirOwn) {
  Arena arena;
  EXPECT_EQ(arena.Allocate(0), nullptr);
  EXPECT_EQ(arena.AllocateAligned(0), nullptr);
  // One byte more than a quarter of a default block, the smallest size that gets its own.
  arena.Allocate(1025);
  EXPECT_EQ(arena.MemoryUsage(), 1025u);
  byte_t* first = arena.Allocate(3);
  EXPECT_EQ(arena.MemoryUsage(), 1025u + Arena::kDefaultBlockSz);
  // Three bytes are taken, so five are skipped to reach a multiple of 8.
  EXPECT_EQ(arena.AllocateAligned(5), first + 8);
  arena.Allocate(5000);
  EXPECT_EQ(arena.Allocate(1024), first + 13) << "a large piece leaves the current block alone";
  arena.FreeMem();
  EXPECT_EQ(arena.MemoryUsage(), 0u);
  EXPECT_NE(arena.Allocate(1), nullptr);
}

TEST(Arena, CountsMemoryByOwnerOnRequest) {
  // Comes before the arena, whose construction is counted too.
  ArenaDbg::MemDebugEnabled = true;
  const ArenaDbg::MemoryUse& use = ArenaDbg::AllocCnt[ArenaDbg::TagSpill];
  {
    Arena arena(ArenaDbg::TagSpill);
    arena.Allocate(10);
    EXPECT_EQ(use.outstandingArenas, 1);
    // Ten bytes were asked for, but whole blocks are counted.
    EXPECT_EQ(use.outstandingBytes, 4096);
    EXPECT_EQ(use.sizes[12], 1);
  }
  EXPECT_EQ(use.outstandingArenas, 0);
  EXPECT_EQ(use.outstandingBytes, 0);
  EXPECT_EQ(use.totalBytes, 4096);
  EXPECT_STREQ(ArenaDbg::Names[ArenaDbg::TagSpill], "TagSpill");
  EXPECT_EQ(ArenaDbg::TagMax, 68);
}

}  // namespace
}  // namespace kivo::fs
