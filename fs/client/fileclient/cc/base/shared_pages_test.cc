/*
 * Checks who gets pages back and when: small pages that were lent while in use, and large ones
 * from the pool at the end of the segment.
 */
#include <gtest/gtest.h>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/base/large_page_pool.h"

namespace kivo::fs {
namespace {

TEST(Shmem, NobodyGetsPagesThatAServerMayUse) {
  FakeClock clock;
  Shmem segment;
  ASSERT_EQ(segment.Init(4, 0, 0), 0);
  iovec pages[4];
  ASSERT_TRUE(segment.AllocIov(pages));
  const auto allocLater = [&](size_t count) {
    // Loans are looked at no more than once a second, so without this step an ended loan could go
    // unnoticed.
    clock.Advance(std::chrono::seconds(1));
    return segment.AllocIov(std::span(pages).first(count));
  };
  // The end of one page and the beginning of the next, then all of that one to another server.
  auto* const second = segment.GetShmBase() + Shmem::kPageSize;
  // Two bytes from the last one of page 0 touch pages 0 and 1, and the empty piece adds none. Page
  // 1 is thus lent twice.
  const iovec both[] = {{second - 1, 2}, {second, 0}}, one[] = {{second, Shmem::kPageSize}};
  const auto first = std::make_shared<RpcLoan>(), other = std::make_shared<RpcLoan>();
  segment.Lend(both, first);
  segment.Lend(one, other);
  segment.FreeIov(pages);
  EXPECT_FALSE(allocLater(3));
  // This releases page 0 only, as page 1 is still lent to the other. With pages 2 and 3 that makes
  // three, not four.
  first->end = RpcLoan::Clock::now();
  EXPECT_FALSE(allocLater(4));
  EXPECT_TRUE(allocLater(3));
  other->end = RpcLoan::Clock::now();
  EXPECT_TRUE(allocLater(1));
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
  // Only `base`, once, and `second` are taken back. The rest are a duplicate, an address outside,
  // one inside a page and one just behind the end.
  const uint64_t back[] = {base, base, 8, base + 1, base + size, second};
  pool.BulkFree(std::size(back), back);
  EXPECT_EQ(alloc(5), (Pages{second, base}));
}

}  // namespace
}  // namespace kivo::fs
