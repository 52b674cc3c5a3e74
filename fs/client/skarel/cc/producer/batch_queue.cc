/*
 * Decides which waiting batches of a partition leave together, and tracks those on their way.
 * Records enter last_, which moves to full_ when a new batch is begun. TakeRun takes from the
 * front, and RunDone has to follow for its run, or Room stays short and marks are never reached.
 */
#include "fs/client/skarel/cc/producer/batch_queue.h"

namespace kivo::fs {

bool BatchQueue::AddToLastBatch(NewRecord* record) {
  return last_ && last_->AddRecordToBatch(record);
}

void BatchQueue::AddToNewBatch(NewRecord* record) {
  if (last_) {
    fullSize_ += last_->size();
    full_.push_back(std::move(*last_));
  }
  last_.emplace(++numTotalBatches_);
  AddToLastBatch(record);
}

bool BatchQueue::IsDoneUpTo(int64_t mark) const {
  // A run counts by its first batch: one that begins at or before the mark holds it up.
  return numTaken_ >= mark && (inFlight_.empty() || inFlight_.begin()->first > mark);
}

// How many batches the next run may have. The row numbered 0 travels alone, and nothing beside it.
int64_t BatchQueue::Room() const {
  if (!allowMultipleFlushBuffers_ && !inFlight_.empty()) return 0;
  if (!isIdempotent_) return INT64_MAX;
  if (inFlight_.empty()) return producerId_ ? windowSize_ : 1;
  const int64_t oldest = inFlight_.begin()->second;
  // With oldest 1, a window of 5 and next 3, three more rows fit. Runs that finish before the
  // oldest free nothing.
  return oldest == 0 ? 0 : oldest + windowSize_ - nextSeqNum_;
}

std::optional<BatchRun> BatchQueue::TakeRun(bool force) {
  if (!IsElligibleForFlush()) return {};
  const uint64_t ready = fullSize_ + (last_->NeedToFlush() ? last_->size() : 0);
  if (!force && mark_ <= numTaken_ && ready < kPutBytes) return {};

  BatchRun run;
  run.firstBatch = numTaken_ + 1;
  run.firstSeqNum = nextSeqNum_;
  run.producerId = producerId_;
  if (run.firstBatch <= failUpTo_) run.err = failWith_;
  const size_t room = run.err != 0 ? failUpTo_ - run.firstBatch + 1 : Room();
  for (uint64_t bytes = 0; last_ && run.batches.size() < room && bytes < kPutBytes;) {
    ProducerRecordBatch& next = First();
    const bool isWanted =
        next.NeedToFlush() || next.seqnum() <= mark_ || (force && run.batches.size() <= 1);
    constexpr uint64_t kHuge = 1 << 30;  // may be too much for any request, and fails alone then
    if (!isWanted || (next.bytes() > kHuge && !run.batches.empty())) break;
    bytes += next.bytes();
    run.size += next.size();
    // fullSize_ leaves out last_, so this has to look before RemoveFirst.
    if (!full_.empty()) fullSize_ -= next.size();
    run.batches.push_back(std::move(next));
    RemoveFirst();
  }
  numTaken_ += run.batches.size();
  sizeInFlight_ += run.size;
  if (producerId_) nextSeqNum_ += run.batches.size();
  inFlight_[run.firstBatch] = run.firstSeqNum;
  return run;
}

void BatchQueue::RunDone(const BatchRun& run) {
  inFlight_.erase(run.firstBatch);
  sizeInFlight_ -= run.size;
}

void BatchQueue::SetProducerId(int32_t id, uint32_t windowSize) {
  producerId_ = id;
  windowSize_ = windowSize;
  // Row 0 belongs to the run that asked for the id.
  nextSeqNum_ = 1;
}

void BatchQueue::ForgetProducerId() {
  producerId_.reset();
  nextSeqNum_ = 0;
}

void BatchQueue::FailWaitingBatches(int err) {
  // The mark lets them leave without force, in a run that carries the error.
  failUpTo_ = RaiseMark();
  failWith_ = err;
}

}  // namespace kivo::fs
