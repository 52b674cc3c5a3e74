// One row as the C interface hands it out. Filled by one thread; then any number may read it.
#pragma once

#include <forward_list>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/inode/table_inode.h"
#include "fs/client/fileclient/cc/tablerows/cells.h"

namespace kivo::fs {

class AppendResponse;

// It owns all that it shows, but for the cells of a get or of a CompressedRow: these point into the
// bytes that they came from, which `Hold` keeps. Bytes that make no row give -EINVAL, and leave the
// families before the bad one.
class KivoCResult final : public ApiCommonResult {
 public:
  // A JSON result of a get has no cells: its families have `jsonData`.
  explicit KivoCResult(StringRef nameSpace = {}, StringRef table = {}, StringRef key = {},
                       uint64_t schemaVersion = 0, bool json = false);
  KivoCResult(const KivoCResult&) = delete;
  KivoCResult& operator=(const KivoCResult&) = delete;

  // ---- Filling

  // Takes the row's key, too.
  int parseScannedRow(const ScannedRow& srow, ParsedRow& prow, bool isJson) override;
  // Of change data: the delete of a family shows as a cell with `isDelete` and no qualifier.
  int extractResult(const char* startRow, const CompressedRow* crow) override;
  // Of a get, which shows no such cell.
  [[nodiscard]] int extractResult(const iovec& replyData, const GetResponse_Row& grow);
  void Hold(std::shared_ptr<const void> bytes) { held_ = std::move(bytes); }

  // The families and columns of an append or increment, and then their new values and the reply's
  // time. The last returns the status of the last counter that failed, and fills all the same.
  void populateFamilyQualifierNames(const KivoCRowConstraint& rc);
  [[nodiscard]] int extractResult(const AppendResponse& resp);
  [[nodiscard]] int extractResult(const IncrementResponse& resp);

  // Names the families by their ids. An unknown one costs a refresh of the schema, in the calling
  // thread's name, and then gives ENOMEM. `cache`, null at first, spares the rows of a scan the
  // table's lock.
  [[nodiscard]] int populateFamilyNames(Inode& table, SchemaRef* cache = nullptr);

  // ---- Reading

  size_t getNumFam() const { return columnFamilies.size(); }
  int getCfId(size_t family) const { return columnFamilies[family].id; }
  const KivoCKeyValue* getKeyValue(size_t family, size_t cell) const {
    return &columnFamilies[family].kvs[cell];
  }
  size_t getCellCount() const;
  // Counted over all families; ERANGE beyond the last.
  [[nodiscard]] int getCellAt(size_t position, KivoCCell* cell) const;
  // The first version of a column, or ENOENT.
  [[nodiscard]] int getCell(int familyId, StringRef qualifier, KivoCCell* cell) const;

  StringRef nsName;
  StringRef tableName;
  StringRef rowKey;
  std::vector<KivoCColumnFamily> columnFamilies;
  uint64_t schemaVn;
  const bool isJson;
  std::string braskVersionId;  // that the server made for a put into the object store's index

 private:
  void Own(StringRef nameSpace, StringRef table, StringRef row, size_t keyLength);
  int AddFamily(int id, StringRef bytes, ParsedRow& parsed, bool keepFamilyDeletes);

  std::unique_ptr<char[]> bytes_;  // the two names, the key and, of a scanned row, the families
  std::forward_list<std::string> names_;  // of an append or increment
  SchemaRef schema_;                      // has the families' names
  std::shared_ptr<const void> held_;
};

}  // namespace kivo::fs
