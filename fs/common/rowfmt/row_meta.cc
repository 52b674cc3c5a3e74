/*
 * Reads the time range of a spill's family, with a missing one becoming INT64_MIN to INT64_MAX,
 * which overlaps any range that is not empty.
 */
#include "fs/common/rowfmt/row_meta.h"

#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {

void DBTimeRange::PopulateFrom(const SpillMapEntry_FamilyEntry& family) {
  mints_ = family.has_timerange() ? family.timerange().mints() : INT64_MIN;
  maxts_ = family.has_timerange() ? family.timerange().maxts() : INT64_MAX;
}

}  // namespace kivo::fs
