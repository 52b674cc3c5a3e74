// What tools for administration do with an open table, where that takes several requests.
#pragma once

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class ExtendedError;
class Inode;
class TableAces;
class TableAttr;
class TableBasicStats;
class TabletLookupResponse;
enum SecurityPolicyOperation : int;

// Changes the attributes and tells all tablets. A stream's `compactionconfig` first turns its log
// compaction on or off, which stays so also when the rest fails.
[[nodiscard]] int ChangeTableAttr(Inode& table, TableAttr attr, const TableAces& aces, bool genUuid,
                                  SecurityPolicyOperation op, ExtendedError* eerror);

// In what follows, a range includes the tablet that starts at its end key; an empty end key is the
// table's end.

// With `prefetchTabletMap` those of the range, from the table's cached map, each with an even share
// of its usage. Else 50 at most from the start key on, of which those in the range are asked.
[[nodiscard]] int ListTablets(Inode& table, StringRef startKey, StringRef endKey,
                              bool needSpaceUsage, bool prefetchTabletMap,
                              TabletLookupResponse* tablets);

// The table's cached figures, scaled by the share of its tablets that meet the range.
[[nodiscard]] int EstimateRange(Inode& table, StringRef startKey, StringRef endKey,
                                TableBasicStats* stats);

}  // namespace kivo::fs
