// The keys of a stream's table. The messages of one feed, a partition of a topic, are the rows
// whose keys are the same up to their first colon.
#pragma once

#include <algorithm>

#include "fs/client/fileclient/cc/table/tablet_entry.h"

namespace kivo::fs {

// The length of what stands before that colon; 0 for a key that is of no feed.
inline size_t GetSkarelTopicFeedSize(StringRef key) {
  const size_t colon = key.find(':');
  return colon == StringRef::npos ? 0 : colon;
}

// The keys of that row's feed which lie in the tablet.
inline KeyRange GetSkarelStartAndEndKeyForPutBuffer(const KeyRange& tablet, StringRef rowKey) {
  const std::string feed(rowKey.substr(0, GetSkarelTopicFeedSize(rowKey)));
  const std::string end = feed + ';';
  return {std::max(tablet.startKey, feed + ':'),
          tablet.endKey.empty() ? end : std::min(tablet.endKey, end)};
}

// Whether a tablet ends before the first message.
inline bool IsSkarelMetadataTablet(StringRef endKey) { return endKey <= "p000"; }

}  // namespace kivo::fs
