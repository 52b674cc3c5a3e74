// Writes the binary row that a reducer makes.
#pragma once

#include <optional>

#include "fs/common/rowfmt/bytes.h"
#include "fs/common/rowfmt/merge/delete_list.h"
#include "fs/common/rowfmt/row_meta.h"

namespace kivo::fs {

// Holds a token back until it knows whether that is the last of its column, and everything before
// the columns until there is one.
class ReduceEmitterV2 {
 public:
  // The range and the meta may be null.
  void Init(PrinterCB cb, void* cbarg, int64_t baseTS, bool compressTime, DBTimeRange* cellTSRange,
            RowMeta* rowMeta);

  // The deletes of the whole row that are to be written; fill it first.
  RowColDeleteList* rowDeletes() { return &rowDelFoldedList_; }

  // A column that gets no value leaves no trace. A payload is as it was read, with its length.
  void EmitterAddField(StringRef name) { curField_ = name; }
  void EmitterAddValue(RowColValType type, const RowColTime& time, StringRef payload);
  void EmitterFlushValues();

  // With `isLast` it ends a row that has no columns.
  void EmitterFlushRowDel(bool isLast);

  StringRef column() const { return curField_; }
  bool overflowed() const { return out_.overflowed(); }

 private:
  struct Token {
    RowColValType type;
    RowColTime time;
    StringRef payload;
  };

  void EmitBaseTS();
  void EmitColumnHeader();
  void EmitterWriteValue(const Token& token, bool isLast);

  ByteWriter out_;
  int64_t baseTS_ = 0;
  bool compressTime_ = false;
  bool emittedBaseTS_ = false;
  bool emittedMap_ = false;
  DBTimeRange* cellTSRange_ = nullptr;
  RowMeta* rowMeta_ = nullptr;
  RowColDeleteList rowDelFoldedList_;
  StringRef curField_;
  std::optional<Token> curValue_;
};

}  // namespace kivo::fs
