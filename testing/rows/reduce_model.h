// What merging the versions of a row must give, worked out in the slowest and plainest way.
#pragma once

#include <climits>

#include "testing/rows/binary_row.h"
#include "testing/rows/document.h"

namespace kivo::fs::standin::rows {

struct CellLimits {
  int64_t expired = 0;        // versions before it stay only to make `minVersions`
  int64_t from = 0;           // versions before it count, but are not shown
  int64_t until = INT64_MAX;  // exclusive
  int minVersions = 0;
  int maxVersions = INT_MAX;
};

// The values that a reader sees. Either all versions have entry times, or the first is the newest.
std::vector<Column> VisibleCells(const std::vector<BinaryRow>& versions, const CellLimits& limits);

// Does what each version says to a plain tree, the oldest first; no two have the same time. Nothing
// if the row is not there in the end.
std::optional<Field> ReplayHistory(const std::vector<Doc>& versions);

// What the paths lead to, with the maps and arrays on the way. "[]" is any element, or no step.
std::optional<Field> KeepPaths(const Field& root, const std::vector<std::string>& paths);

}  // namespace kivo::fs::standin::rows
