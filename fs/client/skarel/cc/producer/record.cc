#include "fs/client/skarel/cc/producer/record.h"

#include "fs/client/skarel/cc/producer/batch.h"

namespace kivo::fs {

// The first callback may destroy this record, and each its own.
void ProducerRecordC::DoCallbacks(std::span<const BatchResult> results, int partition) {
  for (const BatchResult& result : results) {
    uint64_t offset = result.firstOffset;
    for (const RecordCallbackCtx* next = result.batch->records(); next;) {
      const RecordCallbackCtx link = *next;
      next = link.next_;
      static_cast<ProducerRecordC*>(link.record_)->ResetInUse();
      link.cb_(result.err, link.record_, partition, result.err == 0 ? offset++ : -1, link.ctx_);
    }
  }
}

}  // namespace kivo::fs
