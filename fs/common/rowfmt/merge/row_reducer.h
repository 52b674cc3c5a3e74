// Merging the stored versions of a row into one: what binary and JSON rows have in common.
#pragma once

#include "fs/common/rowfmt/bytes.h"
#include "fs/common/rowfmt/row_meta.h"
#include "fs/common/rowfmt/rowcol_time.h"
#include "fs/common/rowfmt/time_and_uniq.h"

namespace kivo::fs {

class Arena;
class Document;
struct JsonRCRV2Callbacks;

// A reducer keeps only its settings from one call to the next, and serves one thread at a time.
// The forms that are not for its kind of row return -1.
class RowColReducerV2 {
 public:
  static constexpr int64_t ReducerMinVersion = INT64_MIN;

  virtual ~RowColReducerV2() = default;

  // The arrays stay the caller's; `fieldForSI` may be null.
  void Init(int64_t minCellTS, int64_t minDelEntryTS, int64_t reqMinCellTS, int nField,
            const char* const* field, const size_t* fieldLen, const bool* fieldForSI,
            bool keepDeletes) {
    minCellTS_ = minCellTS;
    minDelEntryTS_ = minDelEntryTS;
    reqMinCellTS_ = reqMinCellTS;
    nField_ = nField;
    field_ = field;
    fieldLen_ = fieldLen;
    fieldForSI_ = fieldForSI;
    keepDeletes_ = keepDeletes;
    cellTSRange_ = nullptr;
  }

  // After Init: a range to widen by the times of the results.
  void SetTimeRange(DBTimeRange* range) { cellTSRange_ = range; }

  // The default times, one for each version, and `meta` may be null.
  [[nodiscard]] virtual int Reduce(int /*nBufs*/, const char* const* /*buf*/,
                                   const size_t* /*bufLen*/, const RowColTime* /*defTS*/, RowMeta*,
                                   PrinterCB, void* /*cbarg*/) {
    return -1;
  }
  [[nodiscard]] virtual int Reduce(Arena*, int /*nDocs*/, Document** /*docs*/,
                                   const TimeAndUniq* /*defV*/, RowMeta*, JsonRCRV2Callbacks*) {
    return -1;
  }
  [[nodiscard]] virtual int ReduceJson(Arena*, int /*nBufs*/, const char* const* /*buf*/,
                                       const size_t* /*bufLen*/, const RowColTime* /*defV*/,
                                       JsonRCRV2Callbacks*) {
    return -1;
  }

 protected:
  StringRef Field(int i) const { return {field_[i], fieldLen_[i]}; }

  int64_t minCellTS_ = 0;      // what is older has expired
  int64_t minDelEntryTS_ = 0;  // delete markers that are older are not kept
  int64_t reqMinCellTS_ = 0;   // what is older is not wanted
  int nField_ = 0;             // the columns or paths that are wanted; 0 for all
  const char* const* field_ = nullptr;
  const size_t* fieldLen_ = nullptr;
  const bool* fieldForSI_ = nullptr;
  bool keepDeletes_ = false;  // the result keeps delete markers, for later merges
  DBTimeRange* cellTSRange_ = nullptr;
};

}  // namespace kivo::fs
