// The cells of the C interface, family by family: those that a mutation writes, the columns that a
// read selects, and what a result shows. They borrow all their bytes. For one thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tableops/requests.h"

namespace kivo::fs {

class RowColEncoder;
struct DBTimeRange;

// What ApiCommonPut::getType gives.
enum : char {
  TYPE_PUT_ROW = 0,  // also of appends and increments
  TYPE_PUT_ROW_ASYNC = 1,
  TYPE_PUT_ROW_BUFFERED = 2,
  TYPE_DELETE_ROW = 17,
  TYPE_DELETE_ROW_ASYNC = 18,
  TYPE_DELETE_CELLS = 20,  // as TYPE_DELETE_VERSIONS_ASYNC, but waited for
  // Each cell deletes its column, or without a qualifier its family, up to its time.
  TYPE_DELETE_COLUMNS_ASYNC = 24,
  TYPE_DELETE_CELLS_BUFFERED = 25,
  // The same, but a cell with `deleteColumn` deletes just the version of its time.
  TYPE_DELETE_VERSIONS_ASYNC = 28,
};

// A cell with all that it belongs to.
struct KivoCCell {
  StringRef row = {};
  StringRef family = {};
  StringRef qualifier = {};
  StringRef value = {};
  int familyId = 0;
  int64_t ts = 0;
};

// One version of one column.
class KivoCKeyValue final : public ApiCommonKeyValue {
 public:
  static constexpr int64_t kLatest = INT64_MAX;  // the server gives it its time
  static bool isLatestTimeStamp(int64_t ts) { return ts == kLatest; }

  explicit KivoCKeyValue(StringRef name, StringRef bytes = {}, int64_t time = kLatest)
      : qualifier(name), value(bytes), ts(time) {}

  // Of a counter these are the bytes of `longValue`, within the cell.
  StringRef getValue() const {
    return longValueSet ? StringRef(reinterpret_cast<const char*>(&longValue), 8) : value;
  }
  void setLongValue(int64_t number) {
    longValue = number;
    longValueSet = true;
  }
  void updateValue(const std::string& newValue) override;  // keeps a copy

  // What it becomes in a mutation of that type. The servers read a column in this order, and skip
  // a delete that stands behind one of the others.
  enum class Token : char { kDeleteAll, kDeleteExact, kValue };
  Token TokenOf(char type) const;
  // Whether a mutation of that type deletes the whole family with it.
  bool DeletesFamily(char type) const;
  // Writes it as that type asks, and widens the range, if any. Returns the encoder's result.
  [[nodiscard]] int readKeyValue(RowColEncoder* encoder, DBTimeRange* range, char type) const;
  void debugPrint() const;

  StringRef qualifier;
  StringRef value;
  int64_t ts;
  int64_t longValue = 0;
  bool longValueSet = false;

  // Of a mutation. The versions of a column may share its name: the first opens it, the last ends
  // it.
  bool firstCell = true;
  bool lastCell = true;
  bool deleteColumn = false;

  // Of a result
  bool isDelete = false;
  bool isDeleteExact = false;

 private:
  std::shared_ptr<const std::string> copy_;
};

class KivoCColumnFamily {
 public:
  explicit KivoCColumnFamily(StringRef name = {}, int familyId = 0) : family(name), id(familyId) {}

  uint32_t getCellCount() const { return kvs.size(); }
  // Both fill all but the row. ERANGE beyond the last; ENOENT, else the qualifier's first version.
  [[nodiscard]] int getCellAt(uint32_t index, KivoCCell* cell) const;
  [[nodiscard]] int getCell(StringRef qualifier, KivoCCell* cell) const;

  // By qualifier, and then newest first; equal cells keep their order.
  void Sort();
  // As the servers read the cells of a mutation of that type: those of a column by their tokens
  // first, and together under its name. Of a put's values for one version the last added stays.
  void SortForMutation(char type);

  // Writes its cells, or its part of a document. EINVAL without an id, else the encoder's result.
  [[nodiscard]] int encodeColumnFamily(RowColEncoder* encoder, DBTimeRange* range, char type) const;

  StringRef family;  // its name
  int id;            // 0 until it is looked up
  std::vector<KivoCKeyValue> kvs;
  StringRef jsonData;  // in a JSON table, in the place of cells: its encoded part of the document
};
using KivoColumnFamily = KivoCColumnFamily;

inline bool sortColumnFamilyFunc(const KivoCColumnFamily& a, const KivoCColumnFamily& b) {
  return a.id < b.id;
}
inline bool sortKeyValueFunc(const KivoCKeyValue& a, const KivoCKeyValue& b) {
  const int order = a.qualifier.compare(b.qualifier);
  return order != 0 ? order < 0 : a.ts > b.ts;
}

// What a read selects, or a mutation writes. Each family needs its id before it is encoded.
class KivoCRowConstraint final : public ApiCommonRowConstraint {
 public:
  static constexpr int64_t kNoMinStamp = -INT64_MAX;
  static constexpr int64_t kNoMaxStamp = INT64_MAX;

  // Selects a column, once; with an empty qualifier just the family, which is all of it as long as
  // it has no columns. The result lasts until the next family is added.
  KivoCColumnFamily& addColumn(StringRef family, StringRef qualifier = {});
  // Adds a cell, also beside one of the same column.
  void addCell(StringRef family, const KivoCKeyValue& cell) {
    addColumn(family).kvs.push_back(cell);
  }

  void setNumVersions(int versions) {
    numVersions = versions;
    setMaxVersions = true;
  }
  // From `min` up to, but without, `max`. The single time is not INT64_MAX.
  void setTimeRange(int64_t min, int64_t max) {
    minStamp = min;
    maxStamp = max;
  }
  void setTimeStamp(int64_t ts) { setTimeRange(ts, ts + 1); }

  // Families by id, their cells as KivoCColumnFamily sorts them: those of a mutation by its type.
  void Sort(std::optional<char> mutationType = {});
  size_t getCellCount() const;
  void debugPrint() const;

  void encodeRowConstraintMsg(RowConstraint* rowConstMsg, bool isJson, bool isSkarel) override;

  std::vector<KivoCColumnFamily> columnFamilies;
  int64_t minStamp = kNoMinStamp;
  int64_t maxStamp = kNoMaxStamp;
  int numVersions = 0;
};

}  // namespace kivo::fs
