/*
 * Checks the pool's reuse and page count against a lowered limit, then the ranges that CopyIovUpto
 * describes over three pages. The whole process shares the pool, so the first test's numbers need
 * at most 100 pages to exist beforehand, all free.
 */
#include "fs/client/fileclient/cc/base/page_pool.h"

#include <gtest/gtest.h>

#include <vector>

namespace kivo::fs {
namespace {

TEST(PagePool, KeepsPagesAndCountsThem) {
  std::vector<iovec> pages(100);
  AllocRegIov(pages);
  // The tenth page is freed last, so it tops the stack and the next allocation must return it.
  void* last = pages[9].iov_base;
  FreeRegIov(std::span(pages).first(10));
  EXPECT_EQ(pages[0].iov_base, nullptr);
  EXPECT_FALSE(CanAllocCachedPages(-1));
  maxCachedPages = 105;  // 100 there are, of which 10 are free
  EXPECT_TRUE(CanAllocCachedPages(15));
  EXPECT_FALSE(CanAllocCachedPages(16));
  unsigned char* page = AllocOnePage();
  EXPECT_EQ(page, last);
  FreeOnePage(page);
  FreeRegIov(pages);  // those that are gone are skipped
  EXPECT_TRUE(CanAllocCachedPages(100));
}

TEST(PagePool, DescribesRanges) {
  std::vector<iovec> pages(3), range(2);
  AllocRegIov(pages);
  // Three pages end at 24576, so a skip of 24000 leaves 576 of the 1000 bytes asked for.
  const struct {
    size_t skip, length, room;
    std::vector<size_t> sizes;
  } kCases[] = {{8192, 100, 2, {100}}, {8000, 400, 2, {192, 208}},
                {8000, 400, 1, {192}}, {3 * 8192, 1, 2, {}},
                {0, 0, 2, {}},         {24'000, 1000, 2, {576}}};
  for (const auto& test : kCases) {
    size_t copied = 0, sum = 0;
    const int used =
        CopyIovUpto(test.length, &copied, std::span(range).first(test.room), pages, test.skip);
    std::vector<size_t> sizes;
    for (int i = 0; i < used; ++i) sum += sizes.emplace_back(range[i].iov_len);
    EXPECT_EQ(sizes, test.sizes) << test.skip;
    EXPECT_EQ(copied, sum);
    if (used > 0) {
      EXPECT_EQ(range[0].iov_base,
                static_cast<char*>(pages[test.skip / 8192].iov_base) + test.skip % 8192);
    }
  }
  range[0].iov_len = 5;
  ResetRegIov(range);
  EXPECT_EQ(range[0].iov_len, 8192u);
  // The vectors in range merely point into these pages and are not given back.
  FreeRegIov(pages);
}

}  // namespace
}  // namespace kivo::fs
