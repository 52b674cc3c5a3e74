// The range of cell times that each column family has in one spill.
#pragma once

#include <cstdint>
#include <iterator>
#include <span>
#include <vector>

#include "fs/common/rowfmt/row_meta.h"

namespace kivo::fs {

// The first element from *hint on, around the end, that has the id; null if none has. The hint
// moves behind it, so that families asked for in their own order cost one look each.
template <class List, class IdOf>
auto FindFamilyFrom(List& list, int id, int* hint, IdOf idOf) -> decltype(&list[0]) {
  const int size = static_cast<int>(std::size(list));
  for (int tries = 0, i = *hint; tries < size; ++tries, ++i) {
    if (i < 0 || i >= size) i = 0;
    if (idOf(list[i]) != id) continue;
    *hint = i + 1;
    return &list[i];
  }
  return nullptr;
}

class FamilyInfoBuilder {
 public:
  struct Info {
    int familyId = 0;
    DBTimeRange timeRange = {};
    RowColEntryTime maxEntryTm = {};
  };

  // Each family starts with an empty range.
  void InitWithFamilyIds(std::span<const uint32_t> ids) {
    Release();
    for (const uint32_t id : ids) families_.push_back({static_cast<int>(id)});
  }
  void Release() { *this = {}; }

  // Null for a family that is not there.
  Info* Get(int id) {
    return FindFamilyFrom(families_, id, &hint_, [](const Info& info) { return info.familyId; });
  }

  std::span<const Info> families() const { return families_; }
  int nFamilies() const { return static_cast<int>(families_.size()); }
  Info* GetByIndex(int i) { return &families_[i]; }
  bool wantCellTSRange() const { return true; }
  bool wantMaxEntryTm() const { return false; }

 private:
  std::vector<Info> families_;
  int hint_ = 0;
};

}  // namespace kivo::fs
