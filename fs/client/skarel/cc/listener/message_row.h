// Reads a stored row of messages. Both functions are made to be a scanner's hooks.
#pragma once

#include <cstdint>
#include <string>

#include "fs/client/fileclient/cc/scanner/row_buffer.h"

namespace kivo::fs {

// What is absent is a null pointer without a length.
struct StreamsRecordHeader {
  BinaryValue hKey;
  BinaryValue hVal;
};

struct StreamsRecordHeaders {
  int32_t numHeaders;
  StreamsRecordHeader* headers;
};

// Fills the stream fields of the row, which point into its bytes and the arena. Message i has the
// offset seq + i + msgOffsetDeltas[i]. EINVAL, and no messages, for all that is not such a row.
[[nodiscard]] int DecodeMessageRow(Inode* stream, Arena* arena, ScannedRow* row);

// The first key that can follow that of a row in its partition.
void SkarelGetNextKey(StringRef lastKey, std::string* nextKey);

}  // namespace kivo::fs
