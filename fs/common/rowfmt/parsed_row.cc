/*
 * Turns the decoder's callbacks into the two tables of a ParsedRow. A column adds an entry, its
 * values are counted as they come, and the last one stores the count. The callbacks for bytes and
 * deletes change the newest value, so they must follow the one that starts it.
 */
#include "fs/common/rowfmt/parsed_row.h"

namespace kivo::fs {
namespace {

ParsedRow& Row(void* arg) { return *static_cast<ParsedRow*>(arg); }

uint32_t OffsetOf(const char* bytes, const ParsedRow& row) {
  // The subtraction is done on integers because the bytes may be in another buffer than the base.
  return reinterpret_cast<uintptr_t>(bytes) - reinterpret_cast<uintptr_t>(row.baseAddr);
}

}  // namespace

void ParsedRow::Clear(const char* base) {
  constexpr size_t kUsualEntries = 10;
  vcolinfo.clear();
  vvalinfo.clear();
  vcolinfo.reserve(kUsualEntries);
  vvalinfo.reserve(kUsualEntries);
  baseAddr = base;
  currentVersions = 0;
  parseColumnCalled = false;
}

void RowColToParsedColumn(void* arg, const char* name, size_t len) {
  ParsedRow& row = Row(arg);
  row.vcolinfo.push_back({OffsetOf(name, row), static_cast<uint32_t>(len), 0});
  row.currentVersions = 0;
  row.parseColumnCalled = true;
}

void RowColToParsedVal(void* arg, const RowColTime* time, bool isLast) {
  ParsedRow& row = Row(arg);
  row.vvalinfo.push_back({0, 0, 0, 0, time->CellTS()});
  row.currentVersions++;
  if (row.parseColumnCalled && !isLast) return;
  // A value with no open column is a delete of the whole row. It gets a nameless column of its
  // own, with one version.
  if (!row.parseColumnCalled) row.vcolinfo.emplace_back();
  row.vcolinfo.back().versions = row.currentVersions;
  row.currentVersions = 0;
  row.parseColumnCalled = false;
}

void RowColToParsedBin(void* arg, const char* data, size_t len) {
  Valinfo& value = Row(arg).vvalinfo.back();
  value.valoff = OffsetOf(data, Row(arg));
  value.vallen = len;
}

void RowColToParsedDel(void* arg) { Row(arg).vvalinfo.back().isDelete = 1; }

void RowColToParsedDelExact(void* arg) { Row(arg).vvalinfo.back().isDeleteExact = 1; }

}  // namespace kivo::fs
