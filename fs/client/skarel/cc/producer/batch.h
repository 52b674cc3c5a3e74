// The records of one partition that will be stored as one row.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/client/skarel/cc/producer/buffer_pool.h"
#include "fs/client/skarel/cc/producer/record.h"
#include "fs/common/skarel/layout.h"

namespace kivo::fs {

// A record on its way into a batch.
struct NewRecord {
  RecordCallbackCtx* link = nullptr;  // to be written once a batch takes it
  RecordCallbackCtx answer = {};      // what to write there
  int64_t timestamp = kSkarelNoTimestamp;
  uint64_t bytes = 0;          // of its key, value and headers
  BufferPoolClaim claim = {};  // less than that for a very big one
};

// Borrows its records and holds their claims. It has no lock.
class ProducerRecordBatch {
 public:
  static constexpr uint64_t kFullBytes = 16'384;
  static constexpr uint64_t kTimestampWindow = 30'000;

  // With a negative number it is just a list, which takes any record.
  explicit ProducerRecordBatch(int64_t seqnum) : seqnum_(seqnum) {}

  // A batch that has refused one takes no more.
  bool AddRecordToBatch(NewRecord* record);
  bool NeedToFlush() const { return canBeFlushed_; }

  int64_t seqnum() const { return seqnum_; }
  std::vector<RecordCallbackCtx*> records() const;
  ProducerRecordCommon* lastRecord() const { return lastRecord_->record_; }
  int numRecords() const { return numRecords_; }
  uint64_t size() const { return claim_.GetClaimSz(); }
  uint64_t bytes() const { return bytes_; }

  bool IsTimestampSet() const { return maxTimestamp_ != kSkarelNoTimestamp; }
  int64_t maxTimestamp() const { return maxTimestamp_; }
  // Whose time its row has.
  SkarelTimestampType timestampType() const { return timestampType_; }
  // Once its row is made: the time that this carries, if none of the records gave one; or that the
  // server will give it one.
  void SetRowTime(int64_t time) { maxTimestamp_ = time; }
  void LeaveTimeToServer() { timestampType_ = LogAppendTime; }

 private:
  bool TemporallyClose(int64_t timestamp) const;

  int64_t seqnum_;
  // Each leads to the one before it: so to add one touches no other, which may have left the
  // processor's cache.
  RecordCallbackCtx* lastRecord_ = nullptr;
  int numRecords_ = 0;
  bool canBeFlushed_ = false;
  SkarelTimestampType timestampType_ = CreateTime;
  uint64_t bytes_ = 0;
  BufferPoolClaim claim_;
  int64_t minTimestamp_ = kSkarelNoTimestamp;  // of the records that have one
  int64_t maxTimestamp_ = kSkarelNoTimestamp;
};

}  // namespace kivo::fs
