// A decoded binary row as two tables of positions in the caller's bytes.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/common/rowfmt/rowcol_decoder.h"

namespace kivo::fs {

// A delete of the whole row is a column without a name.
struct Colinfo {
  uint32_t coff;
  uint32_t clen;
  int versions;  // so many of the next values are this column's
};

struct Valinfo {
  uint32_t valoff;
  uint32_t isDelete;
  uint32_t isDeleteExact;
  uint32_t vallen;
  int64_t ts;
};

// Clear it, then decode the families of a row into it with RowColToParsedRow, one after the other.
// It keeps its memory from row to row.
struct ParsedRow {
  ParsedRow() { Clear(nullptr); }

  // The offsets count from `base`; all buffers must lie within 4 GiB after it.
  void Clear(const char* base);

  StringRef Name(const Colinfo& column) const { return {baseAddr + column.coff, column.clen}; }
  StringRef Value(const Valinfo& value) const { return {baseAddr + value.valoff, value.vallen}; }

  const char* baseAddr = nullptr;
  std::vector<Colinfo> vcolinfo;
  std::vector<Valinfo> vvalinfo;
  int currentVersions = 0;
  bool parseColumnCalled = false;  // a column is open
};

void RowColToParsedColumn(void* row, const char* name, size_t len);
void RowColToParsedVal(void* row, const RowColTime* time, bool isLast);
void RowColToParsedDel(void* row);
void RowColToParsedBin(void* row, const char* data, size_t len);
void RowColToParsedDelExact(void* row);

// The callbacks whose argument is a ParsedRow. A row with an external file fails to decode.
inline constexpr RowColDecoder::TokenCallbacks RowColToParsedRow = {
    .StartColumn = RowColToParsedColumn,
    .StartValue = RowColToParsedVal,
    .GetDelete = RowColToParsedDel,
    .GetExtFile = nullptr,
    .GetBinary = RowColToParsedBin,
    .GetDeleteExact = RowColToParsedDelExact,
    .GetJsonDoc = nullptr,
};

}  // namespace kivo::fs
