/*
 * Drives a ReadPattern with reads of 128 KiB, eight to a window, and compares which of them ask
 * for more to be fetched, and where. Walk feeds whole windows in order or backwards and keeps the
 * advice by block; the tests add single jumps around it.
 */
#include "fs/client/fileclient/cc/daemon/read_pattern.h"

#include <gtest/gtest.h>

#include <map>

namespace kivo::fs {
namespace {

constexpr uint64_t kBlock = 128 << 10, kMiB = 1 << 20;
using Ahead = std::map<uint64_t, std::pair<uint64_t, int>>;  // by the block that was read

// With `i ^ 7` the blocks run backwards inside each window while the windows still go forward: 16
// to 23 become 23 to 16.
Ahead Walk(ReadPattern* pattern, uint64_t firstWindow, int windows, bool backwards = false) {
  Ahead ahead;
  for (uint64_t i = firstWindow * 8; i < (firstWindow + windows) * 8; ++i) {
    const uint64_t block = backwards ? i ^ 7 : i;
    const ReadPattern::Advice advice = pattern->Note(block * kBlock);
    if (advice.units != 0) ahead[block] = {advice.raOff, advice.units};
  }
  return ahead;
}

// Two windows go by first. In the third the fourth and the fifth read ask: blocks 19 and 20
// forwards, 20 and 19 backwards.
TEST(ReadPattern, FetchesTheNextWindowFromTheThirdOn) {
  const struct {
    uint64_t chunkSize;
    bool backwards;
    Ahead expected;
  } cases[] = {
      {0, false, {{19, {3 * kMiB, 2}}, {20, {7 * kMiB / 2, 2}}}},
      {0, true, {{20, {3 * kMiB, 2}}, {19, {7 * kMiB / 2, 2}}}},
      {4 * kMiB, false, {{19, {3 * kMiB, 2}}, {20, {7 * kMiB / 2, 1}}}},  // up to the chunk's end
      {kMiB, false, {}},
  };
  for (const auto& c : cases) {
    ReadPattern pattern(c.chunkSize);
    EXPECT_EQ(Walk(&pattern, 0, 3, c.backwards), c.expected) << c.chunkSize;
    EXPECT_FALSE(pattern.skipCache());
  }
}

TEST(ReadPattern, GivesUpAfterFourJumpsAndBeginsAnewAtAWindow) {
  ReadPattern pattern(0);
  // The extra byte keeps a jump from beginning a window, which would end the skipping.
  for (uint64_t window : {10, 20, 30}) EXPECT_FALSE(pattern.Note(window * kMiB + 1).skipCache);
  EXPECT_TRUE(pattern.Note(40 * kMiB + 1).skipCache);
  EXPECT_EQ(Walk(&pattern, 50, 2), Ahead());
  EXPECT_EQ(Walk(&pattern, 52, 1).size(), 2u);
  EXPECT_FALSE(pattern.skipCache());
}

}  // namespace
}  // namespace kivo::fs
