// The description of a spill as a tablet stores it, and what a read compares it with.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs/common/rowfmt/row_meta.h"

namespace kivo::fs {

class KvMsg;
class SpillMapEntry;

// The families that a read wants.
struct ReadConstraint {
  // The caller keeps the hint from one search to the next, and starts it at 0.
  const FamilyConstraint* FindFamily(int id, int* hint) const;

  std::span<const FamilyConstraint> families;
};

// The cell times that it wants of each.
struct TimeConstraint {
  struct Info {
    int familyId = 0;
    DBTimeRange timeRange = {};
    bool overlaps = false;  // one of the spills seen so far has such cells
  };
  Info* GetByIndex(int i) { return &families_[i]; }

  std::vector<Info> families_;
};

// Applies a stored record to the entry of spill number `index`: first its main record, then the
// extension, if it has one. False for a record that is damaged or of another spill.
[[nodiscard]] bool FillSpillMapEntry(const KvMsg& kv, uint32_t index, SpillMapEntry* e);

}  // namespace kivo::fs
