// The unanswered batches of one partition, and the rule for which of them may leave. It sends
// nothing and has no lock.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <vector>

#include "fs/client/skarel/cc/producer/batch.h"

namespace kivo::fs {

// Batches that follow each other and travel in one put.
struct BatchRun {
  bool isSmall() const { return size < ProducerRecordBatch::kFullBytes / 2; }

  std::vector<ProducerRecordBatch> batches;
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
  void ForgetProducerId();  // while it is empty

  // In claimed bytes: what waits, and that with what is on its way.
  uint64_t flushPendingSize() const { return fullSize_ + (last_ ? last_->size() : 0); }
  uint64_t totalSize() const { return flushPendingSize() + sizeInFlight_; }
  bool isEmpty() const { return !last_ && inFlight_.empty(); }
  // Whether force would make something leave.
  bool IsElligibleForFlush() const { return last_ && Room() > 0; }

 private:
  int64_t Room() const;
  ProducerRecordBatch& First() { return full_.empty() ? *last_ : full_.front(); }
  void RemoveFirst() { full_.empty() ? last_.reset() : full_.pop_front(); }

  const bool allowMultipleFlushBuffers_;
  const bool isIdempotent_;

  // What a new record needs comes first, and together: with many partitions, none of it is in the
  // processor's cache.
  std::optional<ProducerRecordBatch> last_;  // of those that wait
  uint64_t fullSize_ = 0;                    // of the others
  int64_t mark_ = 0;
  int64_t numTaken_ = 0;  // the batches that no longer wait

  std::deque<ProducerRecordBatch> full_;  // the others
  std::map<int64_t, int64_t> inFlight_;   // of each run: its firstBatch, and its firstSeqNum
  uint64_t sizeInFlight_ = 0;
  int64_t numTotalBatches_ = 0;

  std::optional<int32_t> producerId_;
  int64_t windowSize_ = 0;
  int64_t nextSeqNum_ = 0;
  int64_t failUpTo_ = 0;  // a batch's number
  int failWith_ = 0;
};

}  // namespace kivo::fs
