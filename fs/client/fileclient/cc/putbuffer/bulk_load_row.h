// One row for a bulk load (bulkload/bulkloader.h). It points at its maker's bytes.
#pragma once

#include <cstdint>

#include "fs/common/memory/string_ref.h"
#include "fs/common/rowfmt/row_meta.h"

namespace kivo::fs {

class BulkLoadRow {
 public:
  static constexpr int kMaxFamilies = 64;

  struct FamilyInfo {
    int32_t id = 0;
    int32_t len = 0;             // for the row's maker, which may know it before `data`
    StringRef data = {};         // the family's cells, encoded
    DBTimeRange timeRange = {};  // of those cells; empty, or all of time, when one has no time
  };

  StringRef key;
  int32_t nFam = 0;
  FamilyInfo famInfos[kMaxFamilies];
};

}  // namespace kivo::fs
