// For those who have a stream's table without a StreamUse.
#pragma once

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class FilterMsg;
class Inode;
class SkarelTopicMetaEntry;

// Writes a topic's row if the guard holds, for the calling thread's user.
[[nodiscard]] int PutTopicRow(Inode& table, StringRef topic, const SkarelTopicMetaEntry& entry,
                              const FilterMsg& guard, bool isChangelog, bool* putExecuted);

}  // namespace kivo::fs
