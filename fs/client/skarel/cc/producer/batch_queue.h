// The unanswered batches of one partition, and the rule for which of them may leave. It sends
// nothing and has no lock.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "fs/client/skarel/cc/producer/batch.h"

namespace kivo::fs {

// Batches that follow each other and travel in one put.
struct BatchRun {
  bool isSmall() const { return size < ProducerRecordBatch::kFullBytes / 2; }

  std::vector<std::unique_ptr<ProducerRecordBatch>> batches;
  int64_t firstBatch = 0;  // its number
  uint64_t size = 0;       // of their claims
  // For an idempotent producer: the first row's number, and the id. The first run has to get that.
  int64_t firstSeqNum = 0;
  std::optional<int32_t> producerId;
  int err = 0;  // it is not to be sent, but fails with this
};

class BatchQueue {
 public:
  static constexpr uint64_t kPutBytes = 131'072;

  BatchQueue(bool allowMultipleFlushBuffers, bool isIdempotent)
      : allowMultipleFlushBuffers_(allowMultipleFlushBuffers), isIdempotent_(isIdempotent) {}

  // Into the last batch, if there is one that takes it; and into a new one.
  bool AddToLastBatch(NewRecord* record);
  void AddToNewBatch(NewRecord* record);

  // All that is here now leaves as soon as it can. Returns the number to ask IsDoneUpTo for.
  int64_t RaiseMark() { return mark_ = numTotalBatches_; }
  bool IsDoneUpTo(int64_t mark) const;

  // What may leave now, if anything: what is marked; else full batches, if they fill a put. With
  // `force` they need not, and an open batch goes along with one other at most.
  std::optional<BatchRun> TakeRun(bool force);
  void RunDone(const BatchRun& run);

  // The answer to the first run's request for an id. An error fails the batches that wait, and the
  // next one asks again.
  void SetProducerId(int32_t id, uint32_t windowSize);
  void FailWaitingBatches(int err);

  // In claimed bytes: what waits, and that with what is on its way.
  uint64_t flushPendingSize() const { return flushPendingSize_; }
  uint64_t totalSize() const { return totalSize_; }
  bool isEmpty() const { return waiting_.empty() && inFlight_.empty(); }
  // Whether force would make something leave.
  bool IsElligibleForFlush() const { return !waiting_.empty() && Room() > 0; }

 private:
  int64_t Room() const;

  const bool allowMultipleFlushBuffers_;
  const bool isIdempotent_;

  std::deque<std::unique_ptr<ProducerRecordBatch>> waiting_;  // all but the last are full
  std::map<int64_t, int64_t> inFlight_;  // of each run: its firstBatch, and its firstSeqNum
  int64_t numTotalBatches_ = 0;
  int64_t mark_ = 0;
  uint64_t flushPendingSize_ = 0;
  uint64_t totalSize_ = 0;

  std::optional<int32_t> producerId_;
  int64_t windowSize_ = 0;
  int64_t nextSeqNum_ = 0;
  int64_t failUpTo_ = 0;  // a batch's number
  int failWith_ = 0;
};

}  // namespace kivo::fs
