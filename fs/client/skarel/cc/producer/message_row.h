// The document in which a batch is stored. listener/message_row.h reads it.
#pragma once

#include <cstdint>
#include <optional>

#include "fs/client/skarel/cc/producer/batch.h"

namespace kivo::fs {

class Document;

// What lets a server tell a row that it has stored before.
struct RowNumber {
  int32_t producerId;
  int32_t seqNum;
};

// Fills an empty root, which borrows the records' bytes and the client's id.
void WriteMessageRow(const ProducerRecordBatch& batch, StringRef clientId, SkarelTimestampType type,
                     std::optional<RowNumber> number, Document* root);

}  // namespace kivo::fs
