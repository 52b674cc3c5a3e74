/*
 * Gathers records into a batch until it is full by count or bytes, or meets one whose time doesn't
 * fit. The records are chained backwards, and records() restores their order.
 */
#include "fs/client/skarel/cc/producer/batch.h"

#include <algorithm>
#include <utility>

namespace kivo::fs {

bool ProducerRecordBatch::TemporallyClose(int64_t timestamp) const {
  const auto isNear = [&](int64_t other) {
    // Unsigned, so that INT64_MAX against INT64_MIN can't overflow. In a batch that has just the
    // time 1000, 31,000 fits and 31,001 doesn't.
    return static_cast<uint64_t>(std::max(timestamp, other)) - std::min(timestamp, other) <=
           kTimestampWindow;
  };
  // In a row that has a time, a message without one would read as having that.
  if (numRecords_ > 0 && IsTimestampSet() != (timestamp >= 0)) return false;
  return !IsTimestampSet() || (isNear(minTimestamp_) && isNear(maxTimestamp_));
}

bool ProducerRecordBatch::AddRecordToBatch(NewRecord* record) {
  if (seqnum_ >= 0 && (canBeFlushed_ || !TemporallyClose(record->timestamp))) {
    canBeFlushed_ = true;
    return false;
  }
  if (const int64_t time = record->timestamp; time >= 0) {
    constexpr int64_t kEarliestRowTime = 2;  // 0 and 1 have other meanings in a document
    // Comes before maxTimestamp_ changes, because IsTimestampSet reads that.
    minTimestamp_ = IsTimestampSet() ? std::min(minTimestamp_, time) : time;
    maxTimestamp_ = std::max({maxTimestamp_, time, kEarliestRowTime});
  }
  record->answer.previous_ = std::exchange(lastRecord_, record->link);
  *record->link = record->answer;
  bytes_ += record->bytes;
  BufferPool::TransferRecordClaimToBatch(&record->claim, &claim_);
  // The record that reaches a limit is still in; a numbered batch refuses the next.
  canBeFlushed_ = ++numRecords_ >= kSkarelBatchSizeMessages || bytes_ >= kFullBytes;
  return true;
}

std::vector<RecordCallbackCtx*> ProducerRecordBatch::records() const {
  std::vector<RecordCallbackCtx*> all(numRecords_);
  RecordCallbackCtx* link = lastRecord_;
  for (size_t i = all.size(); i-- > 0; link = link->previous_) all[i] = link;
  return all;
}

}  // namespace kivo::fs
