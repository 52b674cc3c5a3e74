// The cells of one family of a binary table's row as plain values, and their bytes. Written from
// the description of the format alone, so that it and the library cannot share a mistake.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::fs::standin::rows {

inline constexpr int64_t kNoTime = INT64_MAX;  // a cell time that the reader is to fill in

struct CellTime {
  int64_t cell = 0;
  int64_t entry = 0;  // this and uniq travel only in a row with a base time
  uint32_t uniq = 0;

  bool operator==(const CellTime&) const = default;
};

struct Token {
  enum Kind { kDeleteAll = 1, kExternalFile = 8, kValue = 16, kDeleteExact = 20 };

  Kind kind = kValue;
  CellTime time = {};
  std::string value = {};  // of an external file its fid, 12 bytes

  bool operator==(const Token&) const = default;
};

struct Column {
  std::string name;
  std::vector<Token> tokens;  // at least one

  bool operator==(const Column&) const = default;
};

struct BinaryRow {
  int64_t base = 0;                    // above 0: times are compressed against it
  std::vector<CellTime> deletes = {};  // of the whole row
  std::vector<Column> columns = {};

  bool operator==(const BinaryRow&) const = default;
};

// Forms that readers accept and the library never writes.
struct RowStyle {
  bool columnsAfterDelete = false;  // the last row delete stands in place of the map token
  int lengthBytes = 1;              // the least that the length of a value takes: 1, 2 or 4
};

std::string EncodeRow(const BinaryRow& row, const RowStyle& style = {});

// False for what is no whole row. Takes a base time only at the front.
[[nodiscard]] bool DecodeRow(std::string_view bytes, BinaryRow* row);

}  // namespace kivo::fs::standin::rows
