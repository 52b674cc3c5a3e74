#include <gtest/gtest.h>
#include <sys/shm.h>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/base/large_page_pool.h"

namespace kivo::fs {
namespace {

TEST(Shmem, PagesThatAServerMayUseComeBackWhenItHasLeft) {
  FakeClock clock;
  Shmem segment;
  ASSERT_EQ(segment.Init(4, 0, 0), 0);
  iovec pages[4];
  const auto allocLater = [&] {
    clock.Advance(std::chrono::seconds(2));
    return segment.AllocIov(pages);
  };
  ASSERT_TRUE(segment.AllocIov(pages));
  segment.SetAside(pages);
  EXPECT_FALSE(allocLater());  // it may not have come to the request yet
  void* server = shmat(segment.GetShmid(), nullptr, 0);
  EXPECT_FALSE(allocLater());
  shmdt(server);
  EXPECT_TRUE(allocLater());

  // One that stays has long ended what it was asked for.
  server = shmat(segment.GetShmid(), nullptr, 0);
  segment.SetAside(pages);
  EXPECT_FALSE(allocLater());
  clock.Advance(std::chrono::minutes(5));
  EXPECT_TRUE(allocLater());
  shmdt(server);
}

TEST(LargePagePool, LendsTheLastPageFirstAndTakesBackOnlyItsOwn) {
  Shmem segment;
  ASSERT_EQ(segment.Init(60, 0, 50), 0);
  LargePagePool pool;
  pool.Init(50, segment);
  uint64_t base, size;
  pool.GetInfo(&base, &size);
  EXPECT_EQ(size, 3 * pool.kPageSize);

  using Pages = std::vector<uint64_t>;
  int err;
  const auto alloc = [&](int count) {
    Pages pages(count);
    int given = 0;
    pool.BulkAlloc(
        count, pages.data(), &given, [](void* to, int e) { *static_cast<int*>(to) = e; }, &err);
    pages.resize(given);
    return pages;
  };
  const uint64_t second = base + pool.kPageSize;
  EXPECT_EQ(alloc(5), (Pages{second + pool.kPageSize, second, base}));
  EXPECT_EQ(err, 0);
  EXPECT_EQ(alloc(1), Pages());
  EXPECT_EQ(err, ENOMEM);
  const uint64_t back[] = {base, base, 8, base + 1, base + size, second};
  pool.BulkFree(std::size(back), back);
  EXPECT_EQ(alloc(5), (Pages{second, base}));
}

}  // namespace
}  // namespace kivo::fs
