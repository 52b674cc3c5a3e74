// A tablet: the part of a table that holds one range of row keys.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/common/memory/string_ref.h"
#include "fs/common/rowfmt/row_meta.h"

namespace kivo::fs {

class TabletDesc;

// Whether a key lies from `start` on and before `end`. An empty end is that of the table.
inline bool InRange(StringRef start, StringRef end, StringRef key) {
  return start <= key && (end.empty() || key < end);
}

struct KeyRange {
  std::string startKey = {};
  std::string endKey = {};

  bool Holds(StringRef key) const { return InRange(startKey, endKey, key); }
  bool operator==(const KeyRange&) const = default;
};

// In a map from start keys to things whose ranges don't overlap: the entry whose range holds the
// key, else the first one behind the key. `rangeOf` gives a value's KeyRange.
template <class Map, class RangeOf>
auto FindFirstInRange(Map& map, StringRef key, RangeOf rangeOf) {
  const auto behind = map.upper_bound(key);
  if (behind == map.begin()) return behind;
  const auto before = std::prev(behind);
  return rangeOf(before->second).Holds(key) ? before : behind;
}

struct TabletEntry : KeyRange {
  TabletEntry() = default;
  explicit TabletEntry(const TabletDesc& desc);

  Fid fid;
  std::optional<DBTimeRange> skarelTimeRange;  // of a stream's tablet, when it was looked up
  // Only known after a look-up for an incremental bulk load.
  std::optional<std::vector<std::string>> partitionStartKeys;
};

inline bool TabletEquals(const TabletEntry& a, const TabletEntry& b) {
  return a.fid == b.fid && static_cast<const KeyRange&>(a) == b;
}

// A key as log lines show it, cut to 127 characters.
std::string PrintableKey(StringRef key);

}  // namespace kivo::fs
