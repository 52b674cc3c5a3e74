/*
 * Hands the outcome of a put to its records, batch by batch.
 */
#include "fs/client/skarel/cc/producer/record.h"

#include "fs/client/skarel/cc/producer/batch.h"

namespace kivo::fs {

void ProducerRecordC::Answer(int32_t err, int partition, int64_t offset) {
  // Copied first, as the owner may reuse the record once the mark is clear.
  const RecordCallbackCtx link = *cbCtx();
  ResetInUse();
  link.cb_(err, this, partition, offset, link.ctx_);
}

// The first callback may destroy this record, and each its own.
void ProducerRecordC::DoCallbacks(std::span<const BatchResult> results, int partition) {
  for (const BatchResult& result : results) {
    // From 40, three records get 40, 41 and 42; after an error each gets -1.
    uint64_t offset = result.firstOffset;
    for (const RecordCallbackCtx* link : result.batch->records()) {
      static_cast<ProducerRecordC*>(link->record_)
          ->Answer(result.err, partition, result.err == 0 ? offset++ : -1);
    }
  }
}

}  // namespace kivo::fs
