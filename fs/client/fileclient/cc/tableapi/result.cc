/*
 * Lets C callers read one row of a table through an opaque handle. The entry points refuse null
 * arguments through Checked, then lend pointers into the row instead of copying, so these stay
 * good only until pelq_result_destroy. The cell array is built at its first use, and the pointer
 * list and the lookup by name both give out addresses inside it. populate_family_name stands
 * apart: it names a single cell by its family id and needs no result handle.
 */
#include "fs/client/fileclient/cc/tableapi/result.h"

#include <cstddef>

#include "fs/client/fileclient/cc/table/schema.h"
#include "fs/client/fileclient/cc/tableops/admin.h"
#include "include/kivo/hb.h"

// Compiled programs rely on it.
static_assert(sizeof(hb_cell_t) == 88 && offsetof(hb_cell_t, family) == 16 &&
              offsetof(hb_cell_t, qualifier) == 32 && offsetof(hb_cell_t, value) == 48 &&
              offsetof(hb_cell_t, ts) == 64 && offsetof(hb_cell_t, private_) == 80);

namespace kivo::fs {

// Copies addresses and lengths, not bytes, so the C cell is good only as long as the memory behind
// kivoCell. The C struct's pointers are not const, hence the const_cast.
void populate_hb_cell(const KivoCCell& kivoCell, hb_cell_t* hbCell) {
  const auto set = [](StringRef from, byte_t** bytes, size_t* length) {
    *bytes = reinterpret_cast<byte_t*>(const_cast<char*>(from.data()));
    *length = from.size();
  };
  set(kivoCell.row, &hbCell->row, &hbCell->row_len);
  set(kivoCell.family, &hbCell->family, &hbCell->family_len);
  set(kivoCell.qualifier, &hbCell->qualifier, &hbCell->qualifier_len);
  set(kivoCell.value, &hbCell->value, &hbCell->value_len);
  hbCell->ts = kivoCell.ts;
  hbCell->private_ = nullptr;
}

std::span<const hb_cell_t> KivoDBResultHandle::cells() {
  // An empty array means not yet built. A row without cells is therefore walked again at each
  // call, with the same empty result.
  if (!cells_.empty()) return cells_;
  // memory_ does not reuse blocks given back to it, so growing step by step would waste room_.
  cells_.reserve(result->getCellCount());
  for (const KivoCColumnFamily& family : result->columnFamilies) {
    for (const KivoCKeyValue& kv : family.kvs) {
      populate_hb_cell(
          {result->rowKey, family.family, kv.qualifier, kv.getValue(), family.id, kv.ts},
          &cells_.emplace_back());
    }
  }
  return cells_;
}

const hb_cell_t** KivoDBResultHandle::cellPointers() {
  if (cellsPtr_.empty()) {
    // cells() runs first here and fills cells_ for the loop below; the extra place is for the
    // null. With 8-byte pointers, two cells need 2 * 88 + 3 * 8 = 200 bytes, exactly the size of
    // room_.
    cellsPtr_.reserve(cells().size() + 1);
    for (const hb_cell_t& cell : cells_) cellsPtr_.push_back(&cell);
    cellsPtr_.push_back(nullptr);
  }
  return cellsPtr_.data();
}

// Works out the position in cells() from the row's own order: with 3 cells in the first family,
// the second cell of the next family is at 3 + 1 = 4. Where a qualifier occurs more than once, the
// first is taken. If GetFamilyId fails for a family that is not in the row, its error is returned
// and *cell stays unwritten; other misses give ENOENT and null.
int KivoDBResultHandle::FindCell(StringRef family, StringRef qualifier, const hb_cell_t** cell) {
  size_t before = 0;
  bool isInRow = false;
  for (const KivoCColumnFamily& held : result->columnFamilies) {
    // The assignment is meant: after the loop, isInRow tells a missing qualifier from a missing
    // family.
    if ((isInRow = held.family == family)) {
      const auto found = std::ranges::find(held.kvs, qualifier, &KivoCKeyValue::qualifier);
      if (found == held.kvs.end()) break;
      *cell = &cells()[before + (found - held.kvs.begin())];
      return 0;
    }
    before += held.kvs.size();
  }
  if (isInRow) {
    KTRACE(LibHdfsApi, Err, "Could not find cell with qualifier %s", NameText(qualifier).c_str());
  } else if (int id; int err = pelqInode->GetFamilyId(family, &id)) {
    KTRACE(LibHdfsApi, Err, "Invalid column family name %s. err=%d(%s)", NameText(family).c_str(),
           err, STRERROR(err));
    return err;
  }
  KTRACE(LibHdfsApi, Err, "Could not find cell with family %s, qualifier %s",
         NameText(family).c_str(), NameText(qualifier).c_str());
  *cell = nullptr;
  return ENOENT;
}

namespace {

constexpr char kNoResult[] = "result handle is NULL";

KivoDBResultHandle& ResultHandle(pelq_result_t result) {
  return *static_cast<KivoDBResultHandle*>(result);
}
const KivoCResult& Row(pelq_result_t result) { return *ResultHandle(result).result; }

// An empty field is lent as null with length 0, whatever its data() holds.
template <class Byte>
void Lend(StringRef from, const Byte** bytes, size_t* length) {
  *bytes = from.empty() ? nullptr : reinterpret_cast<const Byte*>(from.data());
  *length = from.size();
}

}  // namespace
}  // namespace kivo::fs

int kivo::db::populate_family_name(fs::KivClient*, fs::Inode* inode, fs::KivoCCell* cell) {
  return fs::Checked({{!inode || !cell, "cell handle is NULL"}}, [&] {
    // A cell owns nothing, and tables have few names among them.
    struct Names {
      std::mutex mutex;
      std::set<std::string> known;
    };
    // Never deleted, so the names stay valid even while the process exits. Elements of a std::set
    // do not move, and inserting a known name yields the one already stored, so earlier cells keep
    // their pointers.
    static auto& names = *new Names;
    auto name = fs::apiCommonGetFamilyName(*inode, cell->familyId);
    if (!name) return ENOMEM;
    const std::lock_guard lock(names.mutex);
    cell->family = *names.known.insert(std::move(*name)).first;
    return 0;
  });
}

using namespace kivo::fs;

extern "C" {

KIVO_EXPORT int32_t pelq_result_get_key(pelq_result_t result, const byte_t** row, size_t* length) {
  return Checked({{!result, kNoResult},
                  {!row, "row key pointer is NULL"},
                  {!length, "row key len pointer is NULL"}},
                 [&] { Lend(Row(result).rowKey, row, length); });
}

KIVO_EXPORT int32_t pelq_result_get_table(pelq_result_t result, const char** name, size_t* length) {
  return Checked({{!result, kNoResult},
                  {!name, "table name pointer is NULL"},
                  {!length, "table name len pointer is NULL"}},
                 [&] { Lend(Row(result).tableName, name, length); });
}

KIVO_EXPORT int32_t pelq_result_get_namespace(pelq_result_t result, const char** name,
                                              size_t* length) {
  return Checked({{!result, kNoResult},
                  {!name, "namespace pointer is NULL"},
                  {!length, "namespace len pointer is NULL"}},
                 [&] { Lend(Row(result).nsName, name, length); });
}

KIVO_EXPORT int32_t pelq_result_get_versionid(pelq_result_t result, const byte_t** version,
                                              size_t* length) {
  return Checked({{!result, kNoResult},
                  {!version, "versionId pointer is NULL"},
                  {!length, "versionId length pointer is NULL"}},
                 [&] { Lend(Row(result).braskVersionId, version, length); });
}

// For scanned rows this is the version that TakeRows read from the table when it handed the row
// out.
KIVO_EXPORT int32_t pelq_result_get_schemavn(pelq_result_t result, uint64_t* version) {
  return Checked({{!result, kNoResult}, {!version, "schemaVn ptr is NULL"}},
                 [&] { *version = Row(result).schemaVn; });
}

KIVO_EXPORT int32_t pelq_result_get_cell_count(pelq_result_t result, size_t* count) {
  return Checked({{!result, kNoResult}, {!count, "cell count pointer is NULL"}},
                 [&] { *count = Row(result).getCellCount(); });
}

// Empty names are refused, so a cell whose qualifier is empty is reached by position or through
// pelq_result_get_cells.
KIVO_EXPORT int32_t pelq_result_get_cell(pelq_result_t result, const byte_t* family,
                                         size_t familyLen, const byte_t* qualifier, size_t qualLen,
                                         const hb_cell_t** cell) {
  return Checked({{!result, kNoResult},
                  {!family, "family name is NULL"},
                  {familyLen == 0, "family name len is 0"},
                  {!qualifier, "qualifier is NULL"},
                  {qualLen == 0, "qualifier name len is 0"},
                  {!cell, "cell handle pointer is NULL"}},
                 [&] {
                   return ResultHandle(result).FindCell(Bytes(family, familyLen),
                                                        Bytes(qualifier, qualLen), cell);
                 });
}

KIVO_EXPORT int32_t pelq_result_get_cell_at(pelq_result_t result, size_t index,
                                            const hb_cell_t** cell) {
  return Checked({{!result, kNoResult}, {!cell, "cell handle pointer is NULL"}}, [&] {
    const std::span<const hb_cell_t> cells = ResultHandle(result).cells();
    // Indexes run through the families in turn; in an empty row even 0 is out of range.
    if (index >= cells.size()) {
      KTRACE(LibHdfsApi, Err, "Could not retrieve cell at %zu: %d(%s)", index, ERANGE,
             STRERROR(ERANGE));
      return ERANGE;
    }
    *cell = &cells[index];
    return 0;
  });
}

// The list ends with a null that the count leaves out: two cells give a count of 2 and three
// pointers.
KIVO_EXPORT int32_t pelq_result_get_cells(pelq_result_t result, const hb_cell_t*** cells,
                                          size_t* count) {
  return Checked({{!result, kNoResult},
                  {!cells, "cells pointer is NULL"},
                  {!count, "number of cells pointer is NULL"}},
                 [&] {
                   *cells = ResultHandle(result).cellPointers();
                   *count = ResultHandle(result).cells().size();
                 });
}

KIVO_EXPORT int32_t pelq_result_destroy(pelq_result_t result) {
  return Checked({{!result, kNoResult}}, [&] { delete &ResultHandle(result); });
}

KIVO_ALIAS(hb_result_get_key, pelq_result_get_key);
KIVO_ALIAS(hb_result_get_table, pelq_result_get_table);
KIVO_ALIAS(hb_result_get_namespace, pelq_result_get_namespace);
KIVO_ALIAS(hb_result_get_cell_count, pelq_result_get_cell_count);
KIVO_ALIAS(hb_result_get_cell, pelq_result_get_cell);
KIVO_ALIAS(hb_result_get_cell_at, pelq_result_get_cell_at);
KIVO_ALIAS(hb_result_get_cells, pelq_result_get_cells);
KIVO_ALIAS(hb_result_destroy, pelq_result_destroy);

}  // extern "C"
