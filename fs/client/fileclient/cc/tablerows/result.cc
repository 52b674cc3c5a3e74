/*
 * Turns encoded rows into families of cells, and looks cells up by position or by family and
 * qualifier. Scanned rows, change data and gets send each family's bytes through AddFamily, which
 * decodes them into a reused ParsedRow and builds the cells; such families have only ids until
 * populateFamilyNames finds their names in a schema. Appends and increments go another way:
 * populateFamilyQualifierNames first lays out the asked columns, and the matching extractResult
 * then fills in the reply's values by position, so that order of calls is required.
 */
#include "fs/client/fileclient/cc/tablerows/result.h"

#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/scanner/row_buffer.h"
#include "fs/client/fileclient/cc/table/schema.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

int DecoderFailed() {
  KTRACE(LibHdfsApi, Err, "Decoder failed");
  return -EINVAL;
}

}  // namespace

KivoCResult::KivoCResult(StringRef nameSpace, StringRef table, StringRef key,
                         uint64_t schemaVersion, bool json)
    : schemaVn(schemaVersion), isJson(json) {
  Own(nameSpace, table, key, key.size());
}

// All three may lie in the bytes that it has so far.
void KivoCResult::Own(StringRef nameSpace, StringRef table, StringRef row, size_t keyLength) {
  const size_t size = nameSpace.size() + table.size() + row.size();
  // The two extra bytes are for the zeros after the names. Names "ab" and "t" with key "k" need 4
  // + 2 = 6 bytes: ab, 0, t, 0, k.
  auto bytes = size != 0 ? std::make_unique_for_overwrite<char[]>(size + 2) : nullptr;
  char* next = bytes.get();
  const auto keep = [&](StringRef part) {
    // The copy is evaluated first and writes at the old `next`; exchange then returns that
    // position as the part's start and moves `next` behind its end.
    return StringRef(std::exchange(next, std::ranges::copy(part, next).out), part.size());
  };
  // Callers print the names, so these end with a zero.
  const auto keepName = [&](StringRef name) {
    if (name.empty()) return StringRef();
    const StringRef kept = keep(name);
    *next++ = 0;
    return kept;
  };
  nsName = keepName(nameSpace);
  tableName = keepName(table);
  // All of the row is copied, yet rowKey shows just the key. The families of a scanned row follow
  // directly behind it, where parseScannedRow picks them up.
  rowKey = keep(row).substr(0, keyLength);
  // Comes last because the parts may lie in the old block, which this assignment frees.
  bytes_ = std::move(bytes);
}

// Each check that can fail stands before emplace_back, so a bad family adds nothing and those
// before it stay.
int KivoCResult::AddFamily(int id, StringRef bytes, ParsedRow& parsed, bool keepFamilyDeletes) {
  if (id == 0) return -EINVAL;
  if (isJson) {
    columnFamilies.emplace_back(StringRef(), id).jsonData = bytes;
    return 0;
  }
  parsed.Clear(bytes.data());
  if (decoder.Decode(bytes.data(), bytes.size(), &parsed) != 0) return -EINVAL;
  std::vector<KivoCKeyValue>& cells = columnFamilies.emplace_back(StringRef(), id).kvs;
  cells.reserve(parsed.vvalinfo.size());
  // The versions of all columns lie in one flat list. For columns with 2 and 1 versions the first
  // takes entries 0 and 1, then `next` moves by 2 and the second takes entry 2.
  const Valinfo* next = parsed.vvalinfo.data();
  for (const Colinfo& column : parsed.vcolinfo) {
    for (const Valinfo& version : std::span(next, column.versions)) {
      // A delete without a column name is that of the whole family. Skipping it does not upset the
      // walk, since `next` moves by the column's count and not by the cells made.
      if (column.clen == 0 && version.isDelete && !keepFamilyDeletes) continue;
      KivoCKeyValue& cell =
          cells.emplace_back(parsed.Name(column), parsed.Value(version), version.ts);
      cell.isDelete = version.isDelete;
      cell.isDeleteExact = version.isDeleteExact;
    }
    next += column.versions;
  }
  return 0;
}

// The last argument is ignored: the constructor's `isJson` decides.
int KivoCResult::parseScannedRow(const ScannedRow& srow, ParsedRow& prow, bool) {
  columnFamilies.clear();
  columnFamilies.reserve(srow.families);
  Own(nsName, tableName, {srow.data, srow.keyLength + srow.rowLength}, srow.keyLength);
  // Starts at the end of rowKey but still inside the owned block, so the cells do not depend on
  // the scanner's buffer.
  StringRef rest(rowKey.data() + srow.keyLength, srow.rowLength);
  for (int i = 0; i < srow.families; ++i) {
    const auto length = static_cast<size_t>(srow.fLengths[i]);
    // The length is checked before the bytes are cut off. A negative one has become huge by the
    // cast and fails here too.
    if (length > rest.size() || AddFamily(srow.fIds[i], rest.substr(0, length), prow, true) != 0) {
      return DecoderFailed();
    }
    rest.remove_prefix(length);
  }
  return 0;
}

int KivoCResult::extractResult(const char* startRow, const CompressedRow* crow) {
  columnFamilies.clear();
  ParsedRow parsed;
  uint64_t offset = crow->compressedkeylength();
  // The payload length includes the key: a key of 3 bytes and a family of 20 need at least 23.
  const uint64_t end = crow->has_payloadlength() ? crow->payloadlength() : UINT64_MAX;
  if (offset > end) return DecoderFailed();
  for (const FamilyValueIndex& family : crow->families()) {
    const StringRef bytes(startRow + offset, family.length());
    offset += family.length();
    // `offset` already stands at the family's end, so a family that reaches past the payload is
    // refused before it is decoded.
    if (int err = offset > end ? -EINVAL : AddFamily(family.id(), bytes, parsed, true)) {
      KTRACE(LibHdfsApi, Err, "decode record %s failed at FamilyValueIndex %zu with error %d",
             PrintableKey({startRow, crow->compressedkeylength()}).c_str(), getNumFam(), err);
      return err;
    }
  }
  return 0;
}

int KivoCResult::extractResult(const iovec& replyData, const GetResponse_Row& grow) {
  columnFamilies.clear();
  columnFamilies.reserve(grow.values_size());
  ParsedRow parsed;
  const StringRef all(static_cast<const char*>(replyData.iov_base), replyData.iov_len);
  uint64_t offset = grow.offset();
  for (const FamilyValueIndex& family : grow.values()) {
    if (offset + family.length() > all.size() ||
        AddFamily(family.id(), all.substr(offset, family.length()), parsed, false) != 0) {
      return DecoderFailed();
    }
    offset += family.length();
  }
  return 0;
}

void KivoCResult::populateFamilyQualifierNames(const KivoCRowConstraint& rc) {
  columnFamilies.clear();
  for (const KivoCColumnFamily& asked : rc.columnFamilies) {
    KivoCColumnFamily& family =
        columnFamilies.emplace_back(names_.emplace_front(asked.family), asked.id);
    for (const KivoCKeyValue& cell : asked.kvs) {
      family.kvs.emplace_back(names_.emplace_front(cell.qualifier));
    }
  }
}

int KivoCResult::extractResult(const AppendResponse& resp) {
  // The values carry no names here: the n-th belongs to the n-th cell counted over all families,
  // so the counts must agree.
  if (static_cast<size_t>(resp.newvalues_size()) != getCellCount()) return -EINVAL;
  int next = 0;
  for (KivoCColumnFamily& family : columnFamilies) {
    for (KivoCKeyValue& cell : family.kvs) {
      cell.updateValue(resp.newvalues(next++));
      cell.ts = resp.timestamp();
    }
  }
  return 0;
}

int KivoCResult::extractResult(const IncrementResponse& resp) {
  if (static_cast<size_t>(resp.cells_size()) != getCellCount()) return -EINVAL;
  int err = 0;
  int next = 0;
  for (size_t f = 0; f < columnFamilies.size(); ++f) {
    bool hasFailed = false;
    for (KivoCKeyValue& cell : columnFamilies[f].kvs) {
      if (const int status = resp.cells(next).status()) {
        KTRACE(JniCommon, Err, "Error in increment operation for cell %d", next);
        // A later failure replaces an earlier one: statuses 0, 5, 0, 7 return 7, with all four
        // cells filled.
        err = status;
        hasFailed = true;
      }
      cell.setLongValue(resp.cells(next++).newvalue());
      cell.ts = resp.timestamp();
    }
    if (hasFailed)
      KTRACE(LibHdfsApi, Err, "Error in increment operation for column family: %zu", f);
  }
  return err;
}

int KivoCResult::populateFamilyNames(Inode& table, SchemaRef* cache) {
  if (columnFamilies.empty()) return 0;
  const auto nameBy = [&](SchemaRef schema) {
    // The families' names are views into this schema, so the result keeps its own reference to it.
    schema_ = std::move(schema);
    bool knowsAll = true;
    for (KivoCColumnFamily& family : columnFamilies) {
      const SchemaFamily* known = schema_->FindFamily(family.id);
      family.family = known ? StringRef(known->name()) : StringRef();
      knowsAll &= known != nullptr;
    }
    return knowsAll;
  };
  if (cache && *cache && nameBy(*cache)) return 0;
  // Tries the schema that the table has now, and only if a family is missing there refreshes it
  // and tries once more.
  const bool isNamed =
      nameBy(table.schema()) || (table.UpdateSchema() == 0 && nameBy(table.schema()));
  if (cache) *cache = schema_;
  return isNamed ? 0 : ENOMEM;
}

size_t KivoCResult::getCellCount() const {
  size_t count = 0;
  for (const KivoCColumnFamily& family : columnFamilies) count += family.getCellCount();
  return count;
}

int KivoCResult::getCellAt(size_t position, KivoCCell* cell) const {
  for (const KivoCColumnFamily& family : columnFamilies) {
    // With families of 2 and 3 cells, position 3 passes the first, becomes 1 and finds the second
    // cell of the second family.
    if (position < family.getCellCount()) {
      cell->row = rowKey;
      return family.getCellAt(position, cell);
    }
    position -= family.getCellCount();
  }
  return ERANGE;
}

int KivoCResult::getCell(int familyId, StringRef qualifier, KivoCCell* cell) const {
  const auto family = std::ranges::find(columnFamilies, familyId, &KivoCColumnFamily::id);
  if (family == columnFamilies.end() || family->getCell(qualifier, cell) != 0) return ENOENT;
  cell->row = rowKey;
  return 0;
}

}  // namespace kivo::fs
