/*
 * Checks the row and document codecs: they must give fixed bytes, read them back to an equal
 * value, and refuse bytes that are cut short. The first two tests compare with hex strings, which
 * ties encoder and decoder to a layout and not just to each other. The third sends one large
 * document through four styles and relies on the round trip.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "testing/rows/binary_row.h"
#include "testing/rows/document.h"

namespace kivo::fs::standin::rows {
namespace {

std::string Hex(const std::string& text) {
  std::istringstream in(text);
  std::string bytes;
  for (int byte; in >> std::hex >> byte;) bytes += static_cast<char>(byte);
  return bytes;
}

TEST(ReferenceRows, GiveTheKnownBytes) {
  const auto q = [](Token::Kind kind, CellTime time, std::string value = "") {
    return std::vector<Column>{{"q", {{kind, time, std::move(value)}}}};
  };
  const std::pair<BinaryRow, const char*> cases[] = {
      {{.columns = q(Token::kValue, {5}, "v")}, "84 01 00 71 90 05 00 00 00 00 00 00 00 01 76"},
      {{.columns = q(Token::kDeleteAll, {5})}, "84 01 00 71 81 05 00 00 00 00 00 00 00"},
      {{.columns = q(Token::kDeleteExact, {5})}, "84 01 00 71 94 05 00 00 00 00 00 00 00"},
      {{.deletes = {{5}}}, "81 05 00 00 00 00 00 00 00"},
      {{.base = 9, .deletes = {{9, 9}, {9}, {10, 7, 256}}},
       "16 09 00 00 00 00 00 00 00 01 10 01 04 00 00 81 26 02 00 00 00 ff ff 00 01"},
  };
  for (const auto& [row, hex] : cases) {
    const std::string bytes = Hex(hex);
    BinaryRow read;
    EXPECT_EQ(EncodeRow(row), bytes) << hex;
    EXPECT_TRUE(DecodeRow(bytes, &read) && read == row) << hex;
    EXPECT_FALSE(DecodeRow(bytes.substr(0, bytes.size() - 1), &read)) << hex;
  }
}

TEST(ReferenceDocuments, GiveTheKnownBytes) {
  Field element = Number(kBool, 1);
  // In the last case the index time lies 5 above the stamp of 1000, which is time code 1, so the
  // flags are 1 | 1 << 1 = 3, followed by 05 and the index byte 2a.
  element.index = {true, {1005, 0}, "\x2a"};
  const std::pair<Doc, const char*> cases[] = {
      {{.root =
            Map({Named("d", Map({Named("x", Number(kBool, 1))})), Named("a", Number(kInt32, 5))})},
       "00 00 06 01 00 00 61 05 00 00 00 10 61 00 00 64 02 81 00 00 78 00 00"},
      {{.root = {.updated = kParentTime, .deleted = kParentTime}}, "00 14 00"},
      {{.stamp = {1000, 5}, .root = {.created = {1000, 5}, .updated = {1300, 5}}},
       "03 e8 03 00 00 00 00 05 09 40 00 2c 01 00"},
      {{.root = Map({{.kind = kDecimal, .bytes = "\x04\xd2", .precision = 4, .scale = 2}})},
       "00 00 0a 50 00 00 25 04 02 04 d2 00"},
      {{.stamp = {1000, 0}, .root = Map({{.kind = kArray, .children = {element}}})},
       "01 e8 03 00 00 00 00 00 11 70 00 00 02 01 00 03 05 2a 00 00"},
  };
  // In the third case 1300 lies 300 above the stamp: code 2, moved to the bits of `updated` as 2
  // << 5 = 0x40, then the distance 2c 01.
  for (const auto& [doc, hex] : cases) {
    Doc read;
    EXPECT_EQ(EncodeDoc(doc), Hex(hex)) << hex;
    EXPECT_TRUE(DecodeDoc(Hex(hex), &read) && read == doc) << hex;
  }
  // A time other than the parent's needs a parent to be measured from, and this document has no
  // stamp.
  EXPECT_FALSE(EncodeDoc({.root = {.created = {7, 0}}}));
}

TEST(ReferenceDocuments, ComeBackInEveryStyleAndNeverWhenCut) {
  Field late = Named("late", Array({Real(kFloat, -1.5), Number(kDate, -1), Number(kInt16, -2)}));
  // Too far from the stamp for a 4-byte distance, so the time is written whole.
  late.updated = {uint64_t{1} << 40, 70000};
  // Above 251, the most that a size byte holds by itself, so two more bytes follow.
  late.order = 300;
  late.children[0].created = {late.updated.ms - 256, 70000};
  late.children[2].index = {true, {3, 1}, "abcd"};
  const Doc doc{.stamp = {1000, 5},
                .root = Map({late, Named("long", Text(std::string(20000, 'x') + "end")),
                             Named("zero", {.kind = kDecimal, .op = kIncrement})})};
  const DocStyle styles[] = {{.extensionBytes = 3, .shortDecimals = true},
                             {.compressor = 1},
                             {.compressor = 2, .chunkSize = 16384},
                             {.compressor = 3}};
  for (const DocStyle& style : styles) {
    const std::string bytes = EncodeDoc(doc, style).value();
    Doc read;
    EXPECT_TRUE(DecodeDoc(bytes, &read) && read == doc) << style.compressor;
    // The 20000 equal letters shrink below 1000 bytes in packed form and not otherwise.
    EXPECT_EQ(bytes.size() < 1000, style.compressor >= 0);
    // Tries each length up to 100, then moves in strides of about a hundredth of the length.
    for (size_t size = 0; size < bytes.size(); size += 1 + size / 100) {
      EXPECT_FALSE(DecodeDoc(bytes.substr(0, size), &read)) << size;
    }
  }
}

}  // namespace
}  // namespace kivo::fs::standin::rows
