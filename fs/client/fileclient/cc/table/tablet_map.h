// Listing a table's tablets.
#pragma once

#include <functional>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class Inode;
class TabletLookupResponse;

// Asks for the tablets from the one that holds `startKey` on, 50 at a time, and hands each page to
// `take`, until the table ends or `take` returns false. EPROTO for a page that does not lead on;
// one without tablets is such a page unless `emptyPageEnds`.
Task<int> ForEachTablet(Op& op, Inode& table, StringRef startKey,
                        std::function<bool(const TabletLookupResponse& page)> take,
                        bool emptyPageEnds = false);

}  // namespace kivo::fs
