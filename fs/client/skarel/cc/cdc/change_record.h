// One change of a table's row, told as a JSON object:
//
//   {"_id":"user1","$opType":"$RECORD_INSERT","$opTime":1600000000123,"$$document":{...}}
//   {"_id":..., "$opType":"$RECORD_UPDATE","$opTime":...,"$mutations":[{"$fieldPath":...},...]}
//   {"_id":..., "$opType":"$RECORD_DELETE","$opTime":...}
//
// This is the frame; binary_change.h and json_change.h fill it.
#pragma once

#include <cstdint>
#include <string>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class CfIdPathMap;
class CompressedRow;

enum ChangeDataRecordType { RECORD_INSERT = 1, RECORD_UPDATE, RECORD_DELETE };
enum ChangeOp { COP_NULL = 1, COP_SET, COP_MERGE, COP_DELETE, COP_DELETE_EXACT, COP_PUT };

// A value of a kind that JSON lacks is an object with one member, which has one of these names.
struct CDCRecordFormat {
  static constexpr StringRef TAG_BYTE = "$numberByte";
  static constexpr StringRef TAG_SHORT = "$numberShort";
  static constexpr StringRef TAG_INT = "$numberInt";
  static constexpr StringRef TAG_LONG = "$numberLong";
  static constexpr StringRef TAG_FLOAT = "$numberFloat";
  static constexpr StringRef TAG_DECIMAL = "$decimal";
  static constexpr StringRef TAG_DATE = "$dateDay";
  static constexpr StringRef TAG_TIME = "$time";
  static constexpr StringRef TAG_TIMESTAMP = "$date";
  static constexpr StringRef TAG_INTERVAL = "$interval";
  static constexpr StringRef TAG_BINARY = "$binary";
};

// It borrows all that it is made of, which may be any bytes, and is rendered once, by one thread.
class CDCRecord {
 public:
  // Paths repeat in every mutation, so a small change can ask for a text of any size.
  static constexpr size_t kMaxText = 256 << 20;

  CDCRecord(const CDCRecord&) = delete;
  CDCRecord& operator=(const CDCRecord&) = delete;
  virtual ~CDCRecord() = default;

  // Replaces `text`. EAGAIN for a family that the map lacks, EIO for all else that has no text.
  [[nodiscard]] int recAsJsonString(std::string* text);

  static StringRef recordTypeToString(ChangeDataRecordType type);
  static StringRef changeOpToString(ChangeOp op);

 protected:
  // `crowbuf` is the row's key, then the block of each family of `crow`.
  CDCRecord(const CfIdPathMap& families, const CompressedRow& crow, StringRef crowbuf)
      : idMapCFNamePath_(families), crow_(crow), crowbuf_(crowbuf) {}

  // Runs once the lengths and families are known to be good. It decodes, and calls appendRow.
  virtual void genJsonRecStr() = 0;
  // The values of "_id", "$$document" and, without the brackets, "$mutations".
  virtual void appendKeyStr() = 0;
  virtual void appendRowDoc() {}
  virtual void appendRowMuts() = 0;

  void appendRow(ChangeDataRecordType type, uint64_t opTime);

  // A mutation up to its operation. The caller adds the rest and the brace. False when the record
  // has failed, and nothing more is to be written.
  bool beginMutation(StringRef pathPrefix, StringRef name, ChangeOp op);
  void beginTagged(StringRef tag);  // the same for a value
  void appendBinary(StringRef bytes);
  void appendSeparator();  // a comma, unless a list or object has just begun

  void failToDecode(int err);
  StringRef key() const;

  const CfIdPathMap& idMapCFNamePath_;  // names for a binary table, paths for a JSON table
  const CompressedRow& crow_;
  const StringRef crowbuf_;
  std::string* out_ = nullptr;
  bool recHasErr_ = false;
};

}  // namespace kivo::fs
