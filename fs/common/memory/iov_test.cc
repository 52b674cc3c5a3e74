/*
 * Checks that an iovec array takes borrowed and self-allocated buffers side by side, and that a
 * handler copies or maps byte ranges that straddle its vectors. The copy test spreads a counting
 * pattern over three vectors and reads it back around their borders. The map test compares
 * pointers instead of contents, so it shows where the bytes lie.
 */
#include "fs/common/memory/iov.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <numeric>

namespace kivo::fs {
namespace {

TEST(IovArray, BorrowsAndOwnsBuffers) {
  char borrowed[4];
  IovArray array;
  for (int i = 0; i < 20; i++) array.AddIov(borrowed, i % 4);
  array.AddIov(100);
  memset(array.iov(20).iov_base, 1, 100);
  ASSERT_EQ(array.niovs(), 21);
  EXPECT_EQ(array.iov(3).iov_len, 3u);
  // Reset keeps the count and drops the buffers; Clear brings the count to 0 as well.
  array.Reset();
  EXPECT_EQ(array.niovs(), 21);
  EXPECT_EQ(array.iov(3).iov_base, nullptr);
  array.Clear();
  EXPECT_EQ(array.niovs(), 0);
}

TEST(IOVHandler, CopiesAcrossVectors) {
  std::vector<uint8_t> data(20000);
  std::iota(data.begin(), data.end(), 0);
  IOVHandler handler;
  handler.AllocInit(data.size());
  ASSERT_EQ(handler.NVecs(), 3);
  EXPECT_EQ(handler.Vecs()[2].iov_len, 20000u - 2 * 8192);
  handler.CopyIn(data.data(), 9000, 0);
  handler.CopyIn(data.data() + 9000, 11000, 9000);

  struct {
    // 8150 + 100 crosses the border at 8192: 42 bytes come from the first vector, 58 from the
    // second.
    size_t offset, count;
  } ranges[] = {{8150, 100}, {8250, 7}, {0, 20000}, {20000, 0}, {8192, 8192}, {0, 0}};
  for (auto [offset, count] : ranges) {
    std::vector<uint8_t> out(count);
    handler.CopyOut(out.data(), count, offset);
    EXPECT_TRUE(std::equal(out.begin(), out.end(), data.begin() + offset)) << offset;
  }

  std::vector<uint8_t> a(10), b(15000);
  iovec into[] = {{a.data(), a.size()}, {b.data(), b.size()}};
  // The first 10 bytes fill a and cross 8192; the other 11800 leave b partly unused.
  EXPECT_EQ(handler.CopyOutIovec(into, 8190, 11810), 11810u);
  EXPECT_TRUE(std::equal(a.begin(), a.end(), data.begin() + 8190));
  EXPECT_TRUE(std::equal(b.begin(), b.begin() + 11800, data.begin() + 8200));
  handler.ReleaseMem();
  EXPECT_EQ(handler.NVecs(), 0);
}

TEST(IOVHandler, MapsARangeWithoutCopying) {
  char a[10], b[10];
  iovec vecs[] = {{a, 10}, {nullptr, 0}, {b, 10}};
  IOVHandler handler;
  handler.Init(vecs, 20);
  iovec out[2];
  int used;
  // Six bytes are left in a after offset 4 and two come from b; the empty vector takes no slot.
  ASSERT_EQ(handler.Map(4, 8, out, &used), 0);
  ASSERT_EQ(used, 2);
  EXPECT_EQ(out[0].iov_base, a + 4);
  EXPECT_EQ(out[1].iov_base, b);
  EXPECT_EQ(out[1].iov_len, 2u);
  EXPECT_EQ(handler.Map(4, 8, {out, 1}, &used), E2BIG);
  EXPECT_EQ(used, 1);
}

}  // namespace
}  // namespace kivo::fs
