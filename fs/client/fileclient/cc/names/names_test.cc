/*
 * Checks the caches of names, files and paths through their public methods. Most tests move a fake
 * clock to just before a limit and then onto it, so that they show on which side the limit itself
 * falls. Answers that arrive late are played by taking a moment first and inserting with it after
 * a removal.
 */
#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/names/lookupcache.h"
#include "fs/client/fileclient/cc/names/namecaches.h"

namespace kivo::fs {
namespace {

using std::chrono::milliseconds;

const Fid kRoot(2049, 16, 2);
const Fid kA(2049, 32, 1), kB(2049, 33, 2), kC(2050, 34, 3);

class LookupCacheTest : public testing::Test {
 protected:
  void Insert(const Fid& parent, const char* name, const Fid& child, LinkType link = NO_LNK) {
    cache.Insert(parent, name, child, link, 500, cache.Now());
  }
  // The file to which the known part of a path leads, and the rest.
  std::pair<Fid, std::string> Lookup(std::string_view path, uint32_t uid = 500) {
    std::vector<Fid> way{kRoot};
    // LookupPath() only ever lowers this, so it starts at the greatest value.
    uint64_t learnt = ~uint64_t{0};
    volumeLinks = 0;
    cache.LookupPath(&path, uid, &way, &volumeLinks, &learnt);
    return {way.back(), std::string(path)};
  }

  FakeClock clock;
  LookupCache cache;
  int volumeLinks;
};

using Found = std::pair<Fid, std::string>;

TEST_F(LookupCacheTest, FollowsPathsAsFarAsItKnowsThem) {
  Insert(kRoot, "a", kA);
  Insert(kA, "b", kB, VOL_LNK);
  Insert(kB, "link", kC, SYM_LNK);
  // Doubled and trailing slashes are cut off along with the names.
  EXPECT_EQ(Lookup("a//b/"), Found(kB, ""));
  EXPECT_EQ(volumeLinks, 1);
  // The symbolic link is known, but has to be read first, so its name stays in the rest.
  EXPECT_EQ(Lookup("a/b/link/x"), Found(kB, "link/x"));
  // "b" is known in kA only, not in the root.
  EXPECT_EQ(Lookup("b/a"), Found(kRoot, "b/a"));
  EXPECT_EQ(Lookup("a", 501), Found(kRoot, "a"));

  clock.Advance(milliseconds(4999));
  EXPECT_EQ(Lookup("a"), Found(kA, ""));
  // Now the age is 5000, and the limit itself is already too old.
  clock.Advance(milliseconds(1));
  EXPECT_EQ(Lookup("a"), Found(kRoot, "a"));
}

TEST_F(LookupCacheTest, OldAnswersDontBringRemovedNamesBack) {
  // Holds the count 0, from before the removal below.
  const LookupCache::Moment asked = cache.Now();
  Insert(kRoot, "a", kA);
  cache.Remove(kRoot, "a");
  cache.Insert(kRoot, "a", kA, NO_LNK, 500, asked);
  // Nothing newer is known of "b", so the same old moment does it no harm.
  cache.Insert(kRoot, "b", kB, NO_LNK, 500, asked);
  EXPECT_EQ(Lookup("a"), Found(kRoot, "a"));
  EXPECT_EQ(Lookup("b"), Found(kB, ""));
  // This asks at count 1, which the removal's own 1 does not exceed.
  Insert(kRoot, "a", kC);  // a new file of that name
  EXPECT_EQ(Lookup("a"), Found(kC, ""));

  // An answer that took too long is not worth remembering, and so can't miss the removal.
  clock.Advance(milliseconds(5000));
  // Both entries are 5000 old and go, so below only the age of the answer can refuse it.
  cache.ScanStaleEntries();
  cache.Insert(kRoot, "a", kA, NO_LNK, 500, asked);
  EXPECT_EQ(Lookup("a"), Found(kRoot, "a"));
}

TEST_F(LookupCacheTest, ForgetsPaths) {
  Insert(kRoot, "a", kA);
  Insert(kA, "b", kB);
  Insert(kB, "c", kC);
  cache.RemovePath(kRoot, "/a/b/");
  EXPECT_EQ(Lookup("a"), Found(kRoot, "a"));
  // With "a" back, the walk reaches kA and stops at "b". That shows "b" was erased too, not just
  // out of reach.
  Insert(kRoot, "a", kA);
  EXPECT_EQ(Lookup("a/b/c"), Found(kA, "b/c"));
}

TEST(FidCache, KnowsPathsOfOneUserForAWhile) {
  FakeClock clock;
  FidCache cache;
  LookupCache names;
  const auto create = [&](const char* path) {
    // The entry depends on a single name, "a" in the root, whatever the path says.
    cache.CreateFidCacheEntry(path, {kA, 500, names.Now(), {LookupCache::MarkOf(kRoot, "a")}});
  };
  const auto knows = [&](const char* path, uint32_t uid = 500) {
    Fid fid;
    return cache.GetFidFromCache(path, uid, names, &fid) && fid == kA;
  };
  create("/a");
  EXPECT_TRUE(knows("/a"));
  // The key is the exact text of the path, so a slash more makes another one.
  EXPECT_FALSE(knows("/a/"));
  EXPECT_FALSE(knows("/a", 501));

  create("/a");
  // The same name in another directory has a mark of its own here, so the entry still counts.
  names.Remove(kB, "a");
  EXPECT_TRUE(knows("/a"));
  names.Remove(kRoot, "a");
  EXPECT_FALSE(knows("/a"));

  // Unused for 3 seconds, or 5 seconds old.
  create("/a");
  clock.Advance(milliseconds(2999));
  EXPECT_TRUE(knows("/a"));
  // The age is 4999, and the last use was 2000 ago, within the 3000 allowed.
  clock.Advance(milliseconds(2000));
  EXPECT_TRUE(knows("/a"));
  // Used 1 ms ago and still refused: at 5000 the lifetime of names ends it, before twice the idle
  // time, 6000, would.
  clock.Advance(milliseconds(1));
  EXPECT_FALSE(knows("/a"));
  create("/a");
  clock.Advance(milliseconds(3000));
  EXPECT_FALSE(knows("/a"));

  for (const char* path : {"/a", "/a/b", "/a/b/c", "/a/bc"}) create(path);
  const std::string purged[] = {"/a/b"};
  // "/a/b", "/a/b/c" and "/a/bc" go; "/a" is shorter than the prefix and stays.
  EXPECT_EQ(cache.PurgeFidCacheEntries(purged).size(), 3u);
  EXPECT_TRUE(knows("/a"));
  EXPECT_FALSE(knows("/a/b/c"));
}

TEST(PathCache, KeepsWhatWasUsedLast) {
  PathCache cache;
  const LookupCache names;
  std::string path;
  // Fills the cache exactly to its limit, with 1 at the front, the next to go.
  for (uint32_t i = 1; i <= 32778; ++i) cache.CreatePathCacheEntry({1, i, 1}, {std::to_string(i)});
  EXPECT_TRUE(cache.GetPathFromCache({1, 1, 1}, names, &path));
  EXPECT_EQ(path, "1");
  // Needs room: 1 was used, so it moves to the end and loses its flag; 2 comes to the front unused
  // and is erased.
  cache.CreatePathCacheEntry({2, 1, 1}, {"new"});
  EXPECT_TRUE(cache.GetPathFromCache({1, 1, 1}, names, &path));
  EXPECT_FALSE(cache.GetPathFromCache({1, 2, 1}, names, &path));
}

TEST(PathCache, ForgetsAlsoWhatIsUsedAllTheTime) {
  FakeClock clock;
  PathCache cache;
  const LookupCache names;
  std::string path;
  cache.CreatePathCacheEntry(kA, {"/a"});
  // Each use comes 450 seconds after the one before, well within the idle time of 900, up to an
  // age of 1350.
  for (int i = 1; i < 4; ++i) {
    clock.Advance(std::chrono::seconds(450));
    EXPECT_TRUE(cache.GetPathFromCache(kA, names, &path)) << i;
  }
  // At 1800 seconds, twice the idle time, the entry is too old however lately it was used.
  clock.Advance(std::chrono::seconds(450));
  EXPECT_FALSE(cache.GetPathFromCache(kA, names, &path));
}

}  // namespace
}  // namespace kivo::fs
