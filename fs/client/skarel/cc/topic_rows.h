// For those who have a stream's table without a StreamUse.
#pragma once

#include <cstdint>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class FilterMsg;
class Inode;
class SkarelTopicMetaEntry;

// Writes a topic's row if the guard holds, for the calling thread's user.
[[nodiscard]] int PutTopicRow(Inode& table, StringRef topic, const SkarelTopicMetaEntry& entry,
                              const FilterMsg& guard, bool isChangelog, bool* putExecuted);

// The last offset that a partition has given out; one below its first if there was none.
[[nodiscard]] int FindLastSeq(Inode& table, StringRef topic, int feedId, int topicUniq,
                              int64_t* lastSeq);

}  // namespace kivo::fs
