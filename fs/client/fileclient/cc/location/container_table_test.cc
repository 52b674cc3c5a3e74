/*
 * Checks through the public methods which containers a full table drops, and what survives when an
 * expired entry is looked up again.
 */
#include "fs/client/fileclient/cc/location/container_table.h"

#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/base/backoff.h"

namespace kivo::fs {
namespace {

TEST(ContainerTable, TheLeastRecentlyUsedContainerMakesRoom) {
  constexpr uint32_t kFull = ContainerTable::NumCacheEntries;
  const std::atomic<uint32_t> lifetimeSecs = 0;
  ContainerTable table(lifetimeSecs);
  const auto add = [&](uint32_t cid) {
    table.Fill({.cid = cid, .noDelete = cid == 2, .addedTime = NowSecs()}, false);
  };
  for (uint32_t cid = 1; cid <= kFull; ++cid) add(cid);
  // Looking it up makes container 1 as recent as the last one added, and 2 must not be deleted, so
  // the two additions push out 3 and 4.
  EXPECT_TRUE(table.Lookup(1));
  add(kFull + 1);
  add(kFull + 2);
  for (uint32_t cid = 1; cid <= 5; ++cid) {
    EXPECT_EQ(static_cast<bool>(table.Lookup(cid)), cid != 3 && cid != 4) << cid;
  }
}

TEST(ContainerTable, AMirrorKeepsItsSourceWhenItIsLookedUpAgain) {
  const std::atomic<uint32_t> lifetimeSecs = 10;
  ContainerTable table(lifetimeSecs);
  // Eleven seconds old with a lifetime of ten, so AllocateEntry hands over the turn.
  table.Fill({.cid = 1, .isMirror = true, .addedTime = NowSecs() - 11, .srcCluster = "a"}, false);
  Op op;
  LockedEntry known;
  ASSERT_EQ(op.Wait(table.AllocateEntry(op, 1, false, &known)), 0);
  ASSERT_FALSE(known);
  EXPECT_EQ(table.Fill({.cid = 1, .addedTime = NowSecs()}, true)->srcCluster, "a");
}

}  // namespace
}  // namespace kivo::fs
