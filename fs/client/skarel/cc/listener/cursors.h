// What a stream knows of a partition's offsets. All of it is asked in the calling thread's name.
#pragma once

#include <cerrno>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "fs/client/skarel/cc/listener/feed_name.h"

namespace kivo::fs {

class Inode;

// A group's commit. ENOMSG without a row, EINVAL for one without an offset.
struct StoredOffset {
  int err = ENOMSG;
  bool isAbsent = true;  // for certain; else there may be one that could not be read
  int64_t offset = 0;
  int64_t assignSeqNum = 0;  // under which it was committed
  std::string metadata = {};
};

std::string CursorKey(const SkarelTopicFeed& feed, int topicUniq, StringRef groupId);
// One for each key.
std::vector<StoredOffset> FetchCursors(Inode& stream, std::span<const std::string> keys);

struct CursorRow {
  std::string key;
  int64_t offset;
  int64_t timestamp;
  int64_t assignSeqNum;
  const std::string* metadata;  // may be null
  bool isFenced;                // by the number of the row that is stored
  bool mayBeFirst;              // and there may be none
};
// ECANCELED when the fence refuses it.
[[nodiscard]] int StoreCursor(Inode& stream, const CursorRow& row);

}  // namespace kivo::fs
