/*
 * Turns the cells of a row into bytes and parses such bytes back. EncodeRow and DecodeRow walk the
 * same order: an optional base time, the row deletes, a map token, then columns with their tokens,
 * where the high bit of a type byte marks the last of a run. PutTime and TakeTime mirror each
 * other and both depend on the base, so it must travel first. A Cursor remembers its first
 * failure, and DecodeRow reports it at the end.
 */
#include "testing/rows/binary_row.h"

#include <algorithm>

#include "testing/rows/cursor.h"

namespace kivo::fs::standin::rows {
namespace {

constexpr int kMapStart = 4;
constexpr int kBaseTime = 22;
constexpr int kLast = 0x80;
constexpr int kFidSize = 12;

// The detour through unsigned makes an overflow wrap instead of being undefined, and Minus(b,
// Minus(b, x)) gives x back.
int64_t Minus(int64_t a, int64_t b) { return static_cast<uint64_t>(a) - static_cast<uint64_t>(b); }

void PutTime(std::string* out, const CellTime& time, int64_t base) {
  if (base == 0) return Put(out, time.cell, 8);
  const int64_t entry = Minus(base, time.entry);
  const int64_t cell = Minus(base, time.cell);
  // With base 9, a cell of 10, an entry of 7 and a uniq of 256 give distances -1 and 2, so the
  // kinds are 1 and 2 and the uniq code is 2: the byte 0x26, then 4, 2 and 2 bytes.
  const int entryKind = time.entry == 0                        ? 0
                        : entry == 0                           ? 1
                        : entry == static_cast<int32_t>(entry) ? 2
                                                               : 3;
  const int cellKind = time.cell == time.entry              ? 0
                       : cell == static_cast<int16_t>(cell) ? 1
                       : cell == static_cast<int32_t>(cell) ? 2
                                                            : 3;
  const int uniqWidth = time.uniq == 0 ? 0 : WidthOf(time.uniq);
  Put(out, entryKind << 4 | cellKind << 2 | CodeOfWidth(uniqWidth), 1);
  // The width is 1 << kind; kind 3 holds the time itself, as its distance outgrew 4 bytes.
  if (entryKind > 1) Put(out, entryKind == 3 ? time.entry : entry, 1 << entryKind);
  if (cellKind > 0) Put(out, cellKind == 3 ? time.cell : cell, 1 << cellKind);
  Put(out, time.uniq, uniqWidth);
}

CellTime TakeTime(Cursor* in, int64_t base) {
  if (base == 0) return {.cell = in->Signed(8)};
  const auto relative = [&](int kind) {
    return kind == 3 ? in->Signed(8) : Minus(base, in->Signed(1 << kind));
  };
  const int kinds = in->Number(1);
  in->Require(kinds >> 6 == 0);
  const int entryKind = kinds >> 4 & 3;
  const int cellKind = kinds >> 2 & 3;
  CellTime time;
  time.entry = entryKind == 0 ? 0 : entryKind == 1 ? base : relative(entryKind);
  time.cell = cellKind == 0 ? time.entry : relative(cellKind);
  time.uniq = in->Number(WidthOfCode(kinds));
  return time;
}

}  // namespace

std::string EncodeRow(const BinaryRow& row, const RowStyle& style) {
  std::string out;
  if (row.base != 0) {
    Put(&out, kBaseTime, 1);
    Put(&out, row.base, 8);
  }
  // A row without deletes needs the map token even if it has no columns, since nothing else could
  // carry kLast.
  const bool map = row.deletes.empty() || (!row.columns.empty() && !style.columnsAfterDelete);
  for (const CellTime& time : row.deletes) {
    Put(&out, Token::kDeleteAll | (!map && &time == &row.deletes.back() ? kLast : 0), 1);
    PutTime(&out, time, row.base);
  }
  if (map) Put(&out, kMapStart | kLast, 1);
  for (const Column& column : row.columns) {
    Put(&out, column.name.size(), 2);
    out += column.name;
    for (const Token& token : column.tokens) {
      // Widths 1, 2 and 4 add 0, 1 and 2 to the kind, so a value of 300 bytes has type 17 and a
      // 2-byte length. Other kinds get width 0 and no length.
      const int width = token.kind == Token::kValue
                            ? std::max(style.lengthBytes, WidthOf(token.value.size()))
                            : 0;
      Put(&out, (token.kind + width / 2) | (&token == &column.tokens.back() ? kLast : 0), 1);
      PutTime(&out, token.time, row.base);
      Put(&out, token.value.size(), width);
      out += token.value;
    }
  }
  return out;
}

bool DecodeRow(std::string_view bytes, BinaryRow* row) {
  *row = {};
  Cursor in(bytes);
  int type = in.Number(1);
  if (type == kBaseTime) {
    row->base = in.Signed(8);
    in.Require(row->base > 0);
    type = in.Number(1);
  }
  // Ends at the map token or, by the break, after a delete with kLast; what follows is a column or
  // the row's end.
  for (; in.ok() && type != (kMapStart | kLast); type = in.Number(1)) {
    in.Require((type & ~kLast) == Token::kDeleteAll);
    row->deletes.push_back(TakeTime(&in, row->base));
    if (type & kLast) break;
  }
  while (!in.rest().empty()) {
    Column& column = row->columns.emplace_back();
    column.name = in.Bytes(in.Number(2));
    do {
      type = in.Number(1);
      const int kind = type & ~kLast;
      Token& token = column.tokens.emplace_back();
      token.time = TakeTime(&in, row->base);
      if (kind >= Token::kValue && kind <= Token::kValue + 2) {
        token.value = in.Bytes(in.Number(1 << (kind - Token::kValue)));
      } else if (kind == Token::kExternalFile) {
        token.kind = Token::kExternalFile;
        token.value = in.Bytes(kFidSize);
      } else {
        in.Require(kind == Token::kDeleteAll || kind == Token::kDeleteExact);
        token.kind = kind == Token::kDeleteAll ? Token::kDeleteAll : Token::kDeleteExact;
      }
    } while (in.ok() && !(type & kLast));
  }
  return in.ok();
}

}  // namespace kivo::fs::standin::rows
