/*
 * Checks the checksum against sums worked out by hand and byte by byte, and the hash against known
 * values.
 */
#include "fs/common/compress/checksum.h"

#include <gtest/gtest.h>

#include <numeric>
#include <string>
#include <vector>

namespace kivo::fs {
namespace {

TEST(XorCrc32, KnownSums) {
  // Five bytes at 0 give 0x04030201 ^ 0x05 = 0x04030204; at position 1 that is turned left by 8
  // bits, to 0x03020404.
  struct {
    std::string bytes;
    int off;
    uint32_t sum;
  } cases[] = {
      {"\1\2\3\4\5", 0, 0x04030204},
      {"\1\2\3\4\5", 1, 0x03020404},
      {"abc", 0, 0x00636261},
      {"abcd", 2, 0x62616463},
      {"", 3, 0},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(XorCrc32::Compute(c.bytes.data(), c.bytes.size(), c.off), c.sum) << c.bytes;
    // The base is moved back by the offset that ComputeUnalign adds again.
    EXPECT_EQ(XorCrc32::ComputeUnalign(c.bytes.data() - c.off, c.off, c.bytes.size()), c.sum);
  }
}

TEST(XorCrc32, PiecesOfABlockSumToTheWhole) {
  std::vector<uint8_t> block(1000);
  std::iota(block.begin(), block.end(), 7);
  uint32_t byByte = 0;
  for (size_t i = 0; i < block.size(); i++) byByte ^= block[i] << 8 * (i % 4);
  // These cuts include an empty first piece, each position modulo 4, and lengths on both sides of
  // the 64-byte loop.
  for (size_t cut = 0; cut <= 70; cut++) {
    iovec pieces[] = {{block.data(), cut},
                      {block.data() + cut, block.size() - cut}};  // at any address
    EXPECT_EQ(XorCrc32::Compute(pieces), byByte) << cut;
  }
}

TEST(MurmurHash64A, PublishedValues) {
  EXPECT_EQ(MurmurHash64A("", 0, 0), 0u);
  EXPECT_EQ(MurmurHash64A("hello world", 11, 0), 0xd3ba2368a832afceu);
}

}  // namespace
}  // namespace kivo::fs
