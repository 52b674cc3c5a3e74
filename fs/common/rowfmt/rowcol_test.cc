// Binary rows, written and read.
#include "fs/common/rowfmt/for_test.h"
#include "fs/common/rowfmt/parsed_row.h"
#include "fs/common/rowfmt/rowcol_encoder.h"

namespace kivo::fs {
namespace {

// Writes a reference row with the encoder under test. The results are or-ed together, so a single
// -1 survives to the check at the end.
std::string Encode(const ref::BinaryRow& row) {
  std::string bytes;
  RowColEncoder encoder;
  encoder.Init(StringPrinter, &bytes, row.base, row.base > 0);
  // The encoder writes no base-time token itself, so it is put together here: the type byte and
  // the eight bytes of the base as they lie in memory.
  const std::string base = "\x16" + std::string(reinterpret_cast<const char*>(&row.base), 8);
  // A base of zero copies no bytes, and the row then has plain times.
  int err = encoder.CopyEncodedBuffer(base.data(), row.base ? base.size() : 0);
  for (const ref::Column& column : row.columns) {
    err |= encoder.PutColumn(column.name.data(), column.name.size());
    for (const ref::Token& token : column.tokens) {
      const auto& [kind, time, value] = token;
      err |=
          encoder.PutValue({time.entry, time.cell, time.uniq, 0}, &token == &column.tokens.back());
      // Reads one of the three numbers of a file id, at bytes 0, 4 and 8. It is called for
      // external files only, as other values may be shorter.
      auto word = [&](int i) { return LoadNumber<uint32_t>(token.value.data() + 4 * i); };
      err |= kind == ref::Token::kValue         ? encoder.PutBinary(value.data(), value.size())
             : kind == ref::Token::kDeleteAll   ? encoder.PutDelete()
             : kind == ref::Token::kDeleteExact ? encoder.PutDeleteExact()
                                                : encoder.PutExtFile(word(0), word(1), word(2));
    }
  }
  EXPECT_EQ(err, 0);
  return bytes;
}

using Columns = std::vector<ref::Column>;
// Needs a column that has a token already. A row delete comes before the first column, so rows
// with one cannot be read through kToColumns.
ref::Token& Last(void* columns) { return static_cast<Columns*>(columns)->back().tokens.back(); }

// The entries stand in the order of TokenCallbacks. StartValue appends a token and the next
// callback completes it; GetBinary sets no kind and relies on the token's default.
constexpr RowColDecoder::TokenCallbacks kToColumns = {
    [](void* to, const char* name, size_t len) {
      static_cast<Columns*>(to)->push_back({{name, len}, {}});
    },
    [](void* to, const RowColTime* time, bool) {
      static_cast<Columns*>(to)->back().tokens.push_back(
          {.time = {time->CellTS(), time->EntryTS(), time->MsUniq()}});
    },
    [](void* to) { Last(to).kind = ref::Token::kDeleteAll; },
    [](void* to, uint32_t cid, uint32_t cinum, uint32_t uniq) {
      const uint32_t fid[] = {cid, cinum, uniq};
      Last(to).kind = ref::Token::kExternalFile;
      Last(to).value.assign(reinterpret_cast<const char*>(fid), sizeof fid);
    },
    [](void* to, const char* data, size_t len) { Last(to).value.assign(data, len); },
    [](void* to) { Last(to).kind = ref::Token::kDeleteExact; },
    nullptr};

int Decode(std::string_view bytes, const RowColDecoder::TokenCallbacks& callbacks, void* to) {
  RowColDecoder decoder;
  decoder.Init(&callbacks);
  return decoder.Decode(bytes.data(), bytes.size(), to);
}

// The seed is fixed, so a round that fails will fail again. Encoder and decoder are each held
// against the reference codec and not just against each other, where a mistake common to both
// would go unnoticed.
TEST(BinaryRow, AgreesWithTheReferenceCodecBothWays) {
  ref::RandomRows random(1);
  for (int round = 0; round < 400; round++) {
    const ref::BinaryRow row = random.AnyRow(round % 2);
    const std::string bytes = Encode(row);
    ref::BinaryRow read;
    ASSERT_TRUE(ref::DecodeRow(bytes, &read) && read == row) << round;
    ASSERT_TRUE(bytes == ref::EncodeRow(row)) << round;

    Columns columns;
    // The shift gives 1, 2 and 4 in turn, for example 1 << 2 = 4 in round 5, to try the decoder on
    // different length sizes.
    ASSERT_EQ(Decode(ref::EncodeRow(row, {.lengthBytes = 1 << round % 3}), kToColumns, &columns),
              0);
    ASSERT_TRUE(columns == row.columns) << round;
  }
}

TEST(BinaryRow, CompressedTimesTakeTheShortestForm) {
  constexpr int64_t kBase = int64_t{1} << 40;
  // After the descriptor come the times, lowest byte first, mostly as base minus time. A cell time
  // of kBase - 32767 gives 32767, or FF 7F; kBase + 32768 gives -32768, which still fits two bytes
  // as 00 80; kBase - 32768 gives 32768, which needs four. A distance of 2147483648 does not fit
  // four signed bytes, so the time itself is stored in eight. Equal entry and cell times are
  // stored once, as the last case shows.
  const std::pair<RowColTime, const char*> cases[] = {
      {{0, 0, 0, 0}, "00"},
      {{kBase, kBase, 0, 0}, "10"},
      {{0, kBase, 0, 0}, "04 00 00"},
      {{0, kBase - 32767, 255, 0}, "05 FF 7F FF"},
      {{0, kBase + 32768, 256, 0}, "06 00 80 00 01"},
      {{0, kBase - 32768, 65536, 0}, "0B 00 80 00 00 00 00 01 00"},
      {{kBase - 1, kBase + 2147483648, 0, 0}, "28 01 00 00 00 00 00 00 80"},
      {{0, kBase - 2147483648, 0, 0}, "0C 00 00 00 80 FF 00 00 00"},
      {{INT64_MIN, INT64_MIN, 0, 0}, "30 00 00 00 00 00 00 00 80"},
  };
  for (const auto& [time, hex] : cases) {
    char bytes[RowColTime::kMaxBufSz];
    EXPECT_EQ(std::string(bytes, time.Encode(kBase, bytes)), Hex(hex));
    RowColTime read;
    // The merge sequence is not in the bytes: -200 must come back just as it was passed in, and
    // Equals must not compare it.
    read.DecodeFrom(kBase, bytes[0], bytes + 1, -200);
    EXPECT_TRUE(read.Equals(time) && read.MergeSeq() == -200) << hex;
  }
}

TEST(BinaryRow, TheEncoderRefusesCallsOutOfOrderAndAFullBuffer) {
  char buffer[16];
  WriteContext sink(buffer, sizeof buffer);
  RowColEncoder encoder;
  encoder.Init(CopyEncBytes, &sink);
  EXPECT_EQ(encoder.PutValue(1, true), -1);
  EXPECT_EQ(encoder.PutDelete(), -1);
  // The name is too long, but the map token is written and the state has moved on. That is why
  // BuildRowDelete fails next and the bytes checked below begin with a single 84.
  EXPECT_EQ(encoder.PutColumn("", 65536), -1);
  EXPECT_EQ(encoder.BuildRowDelete(1), -1);
  EXPECT_EQ(encoder.PutColumn("abc", 3), 0);
  // Column "abc" has no last value yet.
  EXPECT_EQ(encoder.PutColumn("d", 1), -1);
  EXPECT_EQ(std::string(buffer, sink.i), Hex("84 03 00 61 62 63"));
  // Six bytes are used, and the token needs 1 for its type, 8 for the time, 1 for the length and 1
  // for the value: 17 in all, one more than the buffer holds.
  EXPECT_EQ(encoder.PutBinary("x", 1), -1);
  EXPECT_TRUE(sink.overflow);

  // Both need a fresh start: the sink for its position and overflow mark, the encoder for its
  // state. Reset keeps the printer.
  sink.Init(buffer, sizeof buffer);
  encoder.Reset();
  EXPECT_EQ(encoder.BuildRowDelete(7), 0);
  EXPECT_EQ(encoder.PutColumn("a", 1), -1);
  EXPECT_EQ(std::string(buffer, sink.i), Hex("81 07 00 00 00 00 00 00 00"));
}

TEST(BinaryRow, ParsedRowHoldsFamiliesOneAfterTheOther) {
  const std::string first = ref::EncodeRow(
      {.deletes = {{9}},
       .columns = {{"a", {{ref::Token::kDeleteExact, {8}}, {ref::Token::kValue, {7}, "seven"}}}}});
  // Both families lie in one buffer, since the parsed row is given a single start address for its
  // names and values.
  const std::string bytes =
      first + ref::EncodeRow({.columns = {{"b", {{ref::Token::kValue, {ref::kNoTime}, ""}}}}});
  ParsedRow row;
  row.Clear(bytes.data());
  ASSERT_EQ(Decode(StringRef(bytes).substr(0, first.size()), RowColToParsedRow, &row), 0);
  ASSERT_EQ(Decode(StringRef(bytes).substr(first.size()), RowColToParsedRow, &row), 0);
  std::string text;
  // The values of all columns form one list in column order, so this pointer runs on from column
  // to column and is not reset.
  const Valinfo* value = row.vvalinfo.data();
  for (const Colinfo& column : row.vcolinfo) {
    text += "|" + std::string(row.Name(column));
    for (int i = 0; i < column.versions; i++, value++) {
      text += " " + std::to_string(value->ts) + ":" + std::string(row.Value(*value)) +
              (value->isDelete ? "all" : "") + (value->isDeleteExact ? "exact" : "");
    }
  }
  // The row delete appears as a column with an empty name, and a cell without a time shows
  // INT64_MAX.
  EXPECT_EQ(text, "| 9:all|a 8:exact 7:seven|b 9223372036854775807:");
}

TEST(BinaryRow, MalformedRowsFail) {
  const std::string time(8, '\1'), column = Hex("84 01 00 61");
  // Among these are a row without any token, a name length cut in half, a name of ten bytes with
  // nine left, a base time of zero, and a column without values.
  const std::string cases[] = {
      "",
      Hex("84 00"),
      Hex("85") + time,
      Hex("84 0A 00") + "only nine",
      Hex("16 00 00 00 00 00 00 00 00 84"),
      column,
      column + "\x01" + time,                          // no last token
      column + "\x01" + time + "\x84",                 // a map token inside a column
      column + "\x88" + time + std::string(12, '\0'),  // no callback for an external file
      column + "\x92" + time + Hex("FF FF FF FF 00"),
  };
  ParsedRow row;
  for (const std::string& bytes : cases) {
    row.Clear(bytes.data());
    EXPECT_EQ(Decode(bytes, RowColToParsedRow, &row), -1) << &bytes - cases;
  }
  // A map token alone is a valid row without columns, because the end may follow any value flagged
  // last.
  EXPECT_EQ(Decode("\x84", RowColToParsedRow, &row), 0);
}

}  // namespace
}  // namespace kivo::fs
