/*
 * Turns the cells that a front end has gathered into the row encoding of a mutation, or into the
 * selection of a read. A mutation must be sorted for its type first: that brings the cells into
 * the encoder's order and sets firstCell and lastCell, on which the writing relies.
 * encodeColumnFamily then passes them one by one through readKeyValue to the encoder. The type
 * code decides whether a cell is a value or some kind of delete, so sorting and encoding must be
 * given the same one.
 */
#include "fs/client/fileclient/cc/tablerows/cells.h"

#include <algorithm>

#include "fs/common/rowfmt/row_meta.h"
#include "fs/common/rowfmt/rowcol_encoder.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {
namespace {

bool IsPut(char type) {
  return type == TYPE_PUT_ROW || type == TYPE_PUT_ROW_ASYNC || type == TYPE_PUT_ROW_BUFFERED;
}

bool MayDeleteVersions(char type) {
  return type == TYPE_DELETE_CELLS || type == TYPE_DELETE_CELLS_BUFFERED ||
         type == TYPE_DELETE_VERSIONS_ASYNC;
}

// The column's name is written once, before its first cell, and the last cell closes the column.
// Versions 9 and 5 of "q" become the name, a value at 9, and a value at 5 marked as the last.
int Write(const KivoCKeyValue& cell, RowColEncoder* out, char type) {
  // A family delete is complete with its time: no column and no value follow.
  if (cell.DeletesFamily(type)) return out->BuildRowDelete(cell.ts);
  if (cell.firstCell) {
    if (int err = out->PutColumn(cell.qualifier.data(), cell.qualifier.size())) return err;
  }
  if (int err = out->PutValue(cell.ts, cell.lastCell)) return err;
  switch (cell.TokenOf(type)) {
    case KivoCKeyValue::Token::kDeleteAll:
      return out->PutDelete();
    case KivoCKeyValue::Token::kDeleteExact:
      return out->PutDeleteExact();
    default:
      return out->PutBinary(cell.value.data(), cell.value.size());
  }
}

// Tells a null name from an empty one, and builds no string from a null pointer.
std::string TextOf(StringRef name) { return name.data() ? std::string(name) : "(nil)"; }

// A stable sort wants memory even where there is nothing to do.
template <class T, class Less>
void SortStably(std::vector<T>& items, Less less) {
  if (!std::ranges::is_sorted(items, less)) std::ranges::stable_sort(items, less);
}

}  // namespace

// `value` only points into the copy. The copy is shared, so it stays in place when sorting moves
// the cell, and lives on while any copy of the cell holds it.
void KivoCKeyValue::updateValue(const std::string& newValue) {
  copy_ = std::make_shared<const std::string>(newValue);
  value = *copy_;
}

// deleteColumn changes its meaning with the type. Where versions are deleted, true means exactly
// one version and false all of them; in other types but TYPE_DELETE_COLUMNS_ASYNC, true makes the
// cell a delete instead of a value.
KivoCKeyValue::Token KivoCKeyValue::TokenOf(char type) const {
  if (type == TYPE_DELETE_COLUMNS_ASYNC) return Token::kDeleteAll;
  if (MayDeleteVersions(type)) return deleteColumn ? Token::kDeleteExact : Token::kDeleteAll;
  return deleteColumn ? Token::kDeleteAll : Token::kValue;
}

// An empty qualifier means the whole family just where the cell deletes everything. In a put it is
// a column with an empty name.
bool KivoCKeyValue::DeletesFamily(char type) const {
  return qualifier.empty() &&
         (type == TYPE_DELETE_COLUMNS_ASYNC || (MayDeleteVersions(type) && !deleteColumn));
}

int KivoCKeyValue::readKeyValue(RowColEncoder* encoder, DBTimeRange* range, char type) const {
  // Without a time of its own the cell gets one from the server, which nobody can tell now.
  if (range)
    range->Union(isLatestTimeStamp(ts) ? DBTimeRange{INT64_MIN, INT64_MAX} : DBTimeRange{ts, ts});
  // Other types write nothing, but their time has already been counted in the range.
  if (!IsPut(type) && !MayDeleteVersions(type) && type != TYPE_DELETE_COLUMNS_ASYNC) return 0;
  const int err = Write(*this, encoder, type);
  if (err == 0) return 0;
  if (IsPut(type)) {
    KTRACE(LibHdfsApi, Err, "Put row failed %d type %d", err, type);
  } else if (MayDeleteVersions(type)) {
    KTRACE(LibHdfsApi, Err, "Delete failed %d type %d qual %zu del %d", err, type, qualifier.size(),
           deleteColumn);
  } else {
    KTRACE(LibHdfsApi, Err, "Delete async failed %d type %d qual %zu", err, type, qualifier.size());
  }
  return err;
}

void KivoCKeyValue::debugPrint() const {
  // The size and not the contents, which may be any bytes.
  KTRACE(LibHdfsApi, Debug, "  KV: Column: %s, Value: %zu bytes", TextOf(qualifier).c_str(),
         getValue().size());
}

// The row is taken over from what the caller has in *cell, since a family does not know its row.
int KivoCColumnFamily::getCellAt(uint32_t index, KivoCCell* cell) const {
  if (index >= kvs.size()) {
    KTRACE(JniCommon, Err, "Invalid index %u, only %zu cells present", index, kvs.size());
    return ERANGE;
  }
  *cell = {cell->row, family, kvs[index].qualifier, kvs[index].getValue(), id, kvs[index].ts};
  return 0;
}

// Of several versions, the first in the present order is given.
int KivoCColumnFamily::getCell(StringRef qualifier, KivoCCell* cell) const {
  const auto found = std::ranges::find(kvs, qualifier, &KivoCKeyValue::qualifier);
  return found == kvs.end() ? ENOENT : getCellAt(found - kvs.begin(), cell);
}

void KivoCColumnFamily::Sort() { SortStably(kvs, &sortKeyValueFunc); }

void KivoCColumnFamily::SortForMutation(char type) {
  SortStably(kvs, [type](const KivoCKeyValue& a, const KivoCKeyValue& b) {
    // By column, then by kind of token, then the newest first: time 9 comes before 5.
    if (const int order = a.qualifier.compare(b.qualifier)) return order < 0;
    const auto tokens = std::pair(a.TokenOf(type), b.TokenOf(type));
    return tokens.first != tokens.second ? tokens.first < tokens.second : a.ts > b.ts;
  });
  if (type == TYPE_PUT_ROW_ASYNC) {
    const auto areOneVersion = [](const KivoCKeyValue& a, const KivoCKeyValue& b) {
      return !a.deleteColumn && !b.deleteColumn && a.ts == b.ts && a.qualifier == b.qualifier;
    };
    // Of puts of one version the one added last wins. The stable sort kept them in the order of
    // adding, and unique, running backwards, keeps the first it meets and packs the survivors at
    // the end, so the front is erased. With "x" and then "y" at time 5, "y" remains.
    kvs.erase(kvs.begin(), std::unique(kvs.rbegin(), kvs.rend(), areOneVersion).base());
  }
  for (size_t i = 0; i < kvs.size(); ++i) {
    // Uses the lastCell that the previous turn has just set, so the loop must run forwards. For q
    // at 9, q at 5 and r at 7, firstCell is 1, 0, 1 and lastCell 0, 1, 1.
    kvs[i].firstCell = i == 0 || kvs[i - 1].lastCell;
    kvs[i].lastCell = i + 1 == kvs.size() || kvs[i + 1].qualifier != kvs[i].qualifier ||
                      kvs[i].DeletesFamily(type);  // behind which the encoder takes nothing
  }
}

int KivoCColumnFamily::encodeColumnFamily(RowColEncoder* encoder, DBTimeRange* range,
                                          char type) const {
  // The id must have been filled in from the table before; a name is not enough.
  if (id == 0) return EINVAL;
  // A family that is already encoded is copied as it is: its cells are not looked at, and the time
  // range is not widened.
  if (!jsonData.empty()) return encoder->CopyEncodedBuffer(jsonData.data(), jsonData.size());
  encoder->Reset();
  for (size_t i = 0; i < kvs.size(); ++i) {
    if (int err = kvs[i].readKeyValue(encoder, range, type)) {
      KTRACE(LibHdfsApi, Err, "Encoding cf: %s failed %d at %zu\n", TextOf(family).c_str(), err, i);
      return err;
    }
  }
  return 0;
}

// Finds or adds the family, and adds the column unless it is there already. An empty qualifier
// adds no column. The reference is good until another family is added, which may move them all.
KivoCColumnFamily& KivoCRowConstraint::addColumn(StringRef family, StringRef qualifier) {
  const auto known = std::ranges::find(columnFamilies, family, &KivoCColumnFamily::family);
  KivoCColumnFamily& in =
      known != columnFamilies.end() ? *known : columnFamilies.emplace_back(family);
  if (!qualifier.empty() &&
      std::ranges::find(in.kvs, qualifier, &KivoCKeyValue::qualifier) == in.kvs.end()) {
    in.kvs.emplace_back(qualifier);
  }
  return in;
}

// Without a mutation type the cells are ordered for reading, and neither the flags are set nor
// duplicates removed.
void KivoCRowConstraint::Sort(std::optional<char> mutationType) {
  SortStably(columnFamilies, &sortColumnFamilyFunc);
  for (KivoCColumnFamily& family : columnFamilies) {
    mutationType ? family.SortForMutation(*mutationType) : family.Sort();
  }
}

size_t KivoCRowConstraint::getCellCount() const {
  size_t count = 0;
  for (const KivoCColumnFamily& family : columnFamilies) count += family.kvs.size();
  return count;
}

void KivoCRowConstraint::debugPrint() const {
  for (const KivoCColumnFamily& family : columnFamilies) {
    KTRACE(JniCommon, Debug, "ColumnFamily: Id: %d, Name: %s", family.id,
           TextOf(family.family).c_str());
    for (const KivoCKeyValue& cell : family.kvs) cell.debugPrint();
  }
}

// Limits that were not set are left out of the message. A family without columns still gets its
// entry, with no qualifiers in it. The two flags make no difference here.
void KivoCRowConstraint::encodeRowConstraintMsg(RowConstraint* rowConstMsg, bool, bool) {
  if (setMaxVersions) rowConstMsg->set_maxversions(numVersions);
  if (minStamp != kNoMinStamp) rowConstMsg->set_mintimestamp(minStamp);
  if (maxStamp != kNoMaxStamp) rowConstMsg->set_maxtimestamp(maxStamp);
  for (const KivoCColumnFamily& family : columnFamilies) {
    Qualifier& columns = *rowConstMsg->add_qualifiers();
    columns.set_family(family.id);
    for (const KivoCKeyValue& cell : family.kvs) columns.add_qualifiers()->assign(cell.qualifier);
  }
}

}  // namespace kivo::fs
