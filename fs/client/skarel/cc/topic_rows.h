// For code that has a stream's table without a StreamUse.
#pragma once

#include <cstdint>
#include <optional>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class FilterMsg;
class Inode;
class SkarelTopicFeed;
class SkarelTopicMetaEntry;

// Writes a topic's row if the guard holds, for the calling thread's user.
[[nodiscard]] int PutTopicRow(Inode& table, StringRef topic, const SkarelTopicMetaEntry& entry,
                              const FilterMsg& guard, bool isChangelog, bool* putExecuted);

// The last offset that a partition has given out; one below its first if there was none.
[[nodiscard]] int FindLastSeq(Inode& table, StringRef topic, int feedId, int topicUniq,
                              int64_t* lastSeq);

struct StoredMessage {
  int64_t offset;
  int64_t time;
};
// The first message of that time or later, if there is one. ENOSYS from a server that can't search
// by time. Of a row that can't be decoded it gives the first offset, and the error.
[[nodiscard]] int FindFirstAtOrAfter(Inode& table, const SkarelTopicFeed& feed, int topicUniq,
                                     int64_t time, std::optional<StoredMessage>* found);

}  // namespace kivo::fs
