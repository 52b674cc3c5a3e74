/*
 * Runs each compression type through round trips, refusals and damaged input, then checks the type
 * rules and the LZF format by hand-made streams. The helpers Compress and Decompress build the
 * vectors from lengths or a cut, so a test chooses whether the data takes the direct path or the
 * one through the scratch buffers. Text and Noise give a chunk that shrinks and one that does not,
 * the same in each run because their seeds are fixed.
 */
#include "fs/common/compress/compress.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <random>
#include <string>
#include <vector>

#include "fs/common/compress/checksum.h"
#include "fs/common/compress/lzf.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr int kChunk = CompressChunkSize;

// A chunk that compresses to about a third.
std::string Text() {
  std::string text;
  std::mt19937 random(7);
  while (text.size() < kChunk) text += "row" + std::to_string(random() % 1000) + "=value;";
  return text.substr(0, kChunk);
}

std::string Noise() {
  std::string noise(kChunk, '\0');
  std::mt19937 random(7);
  for (char& c : noise) c = static_cast<char>(random());
  return noise;
}

// Compresses into vectors of the given lengths and returns the result as one string.
int Compress(uint32_t type, const std::string& in, const std::vector<size_t>& lengths,
             std::string* out) {
  std::vector<std::string> buffers;
  for (size_t length : lengths) buffers.emplace_back(length, '\0');
  // Pointers are taken only when all buffers exist: a growing vector moves its strings, and short
  // strings carry their bytes inside themselves.
  std::vector<iovec> vecs;
  for (std::string& buffer : buffers) vecs.push_back({buffer.data(), buffer.size()});
  uint16_t length = 0;
  uint32_t checksum = 0;
  int err = Compressor::Compress(type, in.data(), in.size(), vecs, &length, &checksum);
  out->clear();
  // The join includes unused bytes at the end, which the resize to the told length cuts off.
  for (const std::string& buffer : buffers) *out += buffer;
  if (err) return err;
  out->resize(length);
  EXPECT_EQ(checksum, XorCrc32::Compute(out->data(), out->size()));
  return 0;
}

// Expands a chunk that lies in two vectors, cut after `cut` bytes.
int Decompress(uint32_t type, std::string in, size_t cut, int outLen, std::string* out) {
  cut = std::min(cut, in.size());
  // `in` is a copy because an iovec wants a pointer that is not const.
  iovec vecs[] = {{in.data(), cut}, {in.data() + cut, in.size() - cut}};
  out->assign(outLen, '\0');
  // A cut at or behind the end gives one vector instead of a second, empty one.
  return Compressor::Decompress(type, {vecs, cut < in.size() ? 2u : 1u}, out->data(), outLen);
}

class CompressorTest : public testing::TestWithParam<uint32_t> {};

TEST_P(CompressorTest, ChunksComeBackFromAnyVectors) {
  const std::string text = Text();
  std::string whole, packed, out;
  ASSERT_EQ(Compress(GetParam(), text, {kChunk}, &whole), 0);
  EXPECT_LT(whole.size(), kChunk / 2u);
  // These first vectors are below the limit of 7168 bytes, so the result goes through the scratch
  // buffer, and it must equal the one written in place.
  for (size_t first : {1, 17, 2000}) {
    ASSERT_EQ(Compress(GetParam(), text, {first, kChunk}, &packed), 0);
    EXPECT_EQ(packed, whole);
    ASSERT_EQ(Decompress(GetParam(), packed, first, kChunk, &out), kChunk);
    EXPECT_EQ(out, text);
  }
  ASSERT_EQ(Decompress(GetParam(), packed, kChunk, 100, &out), 100);
  EXPECT_EQ(out, text.substr(0, 100));
  packed.resize(kChunk - 100, 'x');  // as a page holds it, with more behind
  if (GetParam() >= CompressionType::LZ4) {
    // A cut at 7500 is above 7168, so the first vector alone is read and must hold the whole
    // chunk.
    ASSERT_EQ(Decompress(GetParam(), packed, 7500, kChunk, &out), kChunk);
    EXPECT_EQ(out, text);
  }
}

TEST_P(CompressorTest, RefusesWhatDoesNotShrinkOrFit) {
  std::string packed;
  EXPECT_EQ(Compress(GetParam(), Noise(), {kChunk}, &packed), -E2BIG);
  // The short first vector sends the noise through the scratch buffer, which must refuse it as the
  // direct path does.
  EXPECT_EQ(Compress(GetParam(), Noise(), {100, kChunk}, &packed), -E2BIG);
  // The text shrinks enough, but the vectors hold only 200 bytes together, so scattering fails.
  EXPECT_EQ(Compress(GetParam(), Text(), {100, 100}, &packed), -E2BIG);
  EXPECT_EQ(Compress(GetParam(), "", {kChunk}, &packed), -E2BIG);
  EXPECT_EQ(Compress(GetParam(), Text(), {}, &packed), -E2BIG);
}

TEST_P(CompressorTest, CorruptChunksGiveErrorsWithinBounds) {
  std::string packed, out;
  ASSERT_EQ(Compress(GetParam(), Text(), {kChunk}, &packed), 0);
  EXPECT_LT(Decompress(GetParam(), packed.substr(0, packed.size() / 2), kChunk, kChunk, &out), 0);
  // To LZF this is a reference of 9 + 255 = 264 bytes from 8192 back, where nothing has been
  // produced yet.
  EXPECT_LT(Decompress(GetParam(), "\xff\xff\xff\xff", kChunk, kChunk, &out), 0);
  trace::g_levels[static_cast<size_t>(Module::FSCommon)] = 0;  // each would tell of itself
  // Seeded with the type, so a failure comes back in the next run.
  std::mt19937 random(GetParam());
  for (int i = 0; i < 2000; i++) {
    std::string broken = packed;
    for (int flips = 0; flips < 3; flips++) broken[random() % broken.size()] = random();
    int result = Decompress(GetParam(), broken, random() % broken.size() + 1, kChunk, &out);
    // Damage may change only the text and still give a full chunk, so success is allowed; a length
    // between 0 and a full chunk is not.
    ASSERT_TRUE(result == kChunk || result < 0) << result;
  }
}

// Types 0 and 1 run the same codec but have different names, as the test names must.
INSTANTIATE_TEST_SUITE_P(Types, CompressorTest, testing::Values(0, 1, 2, 3),
                         [](const auto& type) { return CompressionName(type.param); });

TEST(Compressor, KnowsItsTypes) {
  std::string packed, out;
  // 4 is the first type behind ZLIB. 256 would turn into 0, a valid type, if it were narrowed to 8
  // bits before the check.
  for (uint32_t type : {4u, 31u, 255u, 256u}) {
    EXPECT_EQ(Compress(type, Text(), {kChunk}, &packed), -EINVAL);
    EXPECT_EQ(Decompress(type, Text(), kChunk, kChunk, &out), -EINVAL);
  }
  EXPECT_STREQ(CompressionName(CompressionType::OFF), "unknown");
  EXPECT_TRUE(CompressionType::Equal(0, 1));
  EXPECT_TRUE(CompressionType::GreaterThan(2, 0));
}

TEST(Lzf, ReadsTheFormat) {
  using namespace std::string_literals;
  // In the first stream 0x80 has 4 in its upper three bits, so 4 + 2 = 6 bytes are copied, and the
  // 2 after it means 3 back. In the third, 9 + 255 = 264 bytes follow one literal, 265 in all.
  struct {
    std::string stream, text;
  } cases[] = {
      {"\x02"s + "abc\x80\x02", "abcabcabc"},               // 6 bytes from 3 back
      {"\x00"s + "a\xe0\x01\x00"s, "aaaaaaaaaaa"},          // 10 bytes from 1 back
      {"\x00"s + "a\xe0\xff\x00"s, std::string(265, 'a')},  // the longest reference
      {"\x20\x00"s, ""},                                    // from before the beginning
      {"\x05"s + "abc", ""},                                // cut in a run
      {"\x00"s + "a\xe0\x01", ""},                          // cut in a reference
      {"\x02"s + "abc\x1f" + std::string(32, 'x'), "abc"},  // no room for the run
  };
  for (const auto& c : cases) {
    // With room for 30, three bytes leave 27, too few for the run of 32. The stream then ends
    // there and keeps what it has.
    size_t room = c.text == "abc" ? 30 : 300;
    std::vector<uint8_t> out(room);
    size_t n = LzfDecompress(reinterpret_cast<const uint8_t*>(c.stream.data()), c.stream.size(),
                             out.data(), room);
    EXPECT_EQ(std::string(out.begin(), out.begin() + n), c.text);
  }
}

}  // namespace
}  // namespace kivo::fs
