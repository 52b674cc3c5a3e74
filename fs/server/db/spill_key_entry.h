// What a spill's key index holds for a row. In versions 1 and 2, all little-endian:
//
//   32 bits       the number of values (bits 0-9) and of inline bytes (10-19)
//   12 bytes      for each value: id (bits 0-29), hasRowIndex, inlined; offset; length
//   inline bytes
//   row indexes   32 bits of length for each value that has one, then their bytes
//   row meta      32 bits of length for every value, then their bytes; if the entry goes on
//
// Version 0 is a SpillKeyEntry message, without the last two.
#pragma once

#include <array>
#include <cstdint>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

struct SpillKeyEntryDesc {
  static constexpr int kMaxValues = 64;
  static constexpr uint32_t kMaxId = (1 << 30) - 1;
  static constexpr size_t EstimateSize(size_t values) { return 4 + 12 * values; }

  struct FamilyValue {
    uint32_t id = 0;
    bool hasRowIndex = false;
    bool inlined = false;
    uint32_t offset = 0;  // in the inline bytes, else in the family's data
    uint32_t length = 0;
    // Within the bytes that were parsed, and only if row indexes were asked for.
    StringRef rowIndex = {};
    StringRef rowMetaInfo = {};
  };

  // Writes EstimateSize(nFam) bytes and returns their end.
  char* Encode(char* to) const;

  int nFam = 0;
  uint32_t inlineBufLen = 0;
  bool hasRowMetaInfo = false;
  std::array<FamilyValue, kMaxValues> values;
};

}  // namespace kivo::fs
