// Merges the versions of one column family of a binary row.
#pragma once

#include "fs/common/rowfmt/merge/row_reducer.h"

namespace kivo::fs {

// A value as a filter sees it. The reducer knows no row key, family name or entry time to give.
struct KeyValue {
  StringRef key_, family_, qualifier_, value_;
  int64_t version_ = 0;
  int familyId_ = 0;
  RowColEntryTime entryTm_;
};

// True drops the value.
using PushDownFilterCB = bool (*)(void* arg, KeyValue* value);

// Each input has its columns in ascending order, and in each column first the deletes of all
// versions, then the exact ones, then the values, newest first. So has the output, which is empty
// if nothing is left. Without entry times an earlier input is the newer one.
class BinaryRowColReducerV2 : public RowColReducerV2 {
 public:
  // A column keeps up to `maxNumValues` versions below `maxCellTS`, and those below `minCellTS`
  // only to reach `minNumValues`. Those below `reqMinCellTS` count but are not written. The fields
  // are the columns that are wanted, ascending.
  void Init(int familyId, int64_t minCellTS, int64_t maxCellTS, int64_t reqMinCellTS,
            int64_t minDelEntryTS, int minNumValues, int maxNumValues, int nField,
            const char* const* field, const size_t* fieldLen, bool keepDeletes, bool compressTime);

  // After Init. `newest` is raised to the latest entry time that is met.
  void SetMaxEntryTm(RowColEntryTime* newest) { maxEntryTm_ = newest; }
  void SetFilterKeyValueCB(PushDownFilterCB filter, void* arg) {
    filterKeyValueCB_ = filter;
    filterKeyValueArg_ = arg;
  }

  // Returns -1 for a malformed input or a full WriteContext; part of the row is written then.
  using RowColReducerV2::Reduce;
  [[nodiscard]] int Reduce(int nBufs, const char* const* buf, const size_t* bufLen,
                           const RowColTime* defTS, RowMeta* meta, PrinterCB cb,
                           void* cbarg) override;
  [[nodiscard]] int Reduce(int nBufs, const char* const* buf, const size_t* bufLen, PrinterCB cb,
                           void* cbarg) {
    return Reduce(nBufs, buf, bufLen, nullptr, nullptr, cb, cbarg);
  }

 private:
  class Merge;

  int familyId_ = 0;
  int64_t maxCellTS_ = 0;
  int minNumValues_ = 0;
  int maxNumValues_ = 0;
  bool compressTime_ = false;
  RowColEntryTime* maxEntryTm_ = nullptr;
  PushDownFilterCB filterKeyValueCB_ = nullptr;
  void* filterKeyValueArg_ = nullptr;
};

}  // namespace kivo::fs
