/*
 * Collects the records of one partition in batches and gives them out as runs, each to become a
 * put. Whatever may let batches leave ends in TakeRuns, which takes the runs that are ready and
 * tells the flush schedule what remains. When a put is answered, FlusherDone retires its run,
 * sends what that has set free, and wakes both blocked senders and those in WaitForFlush.
 */
#include "fs/client/skarel/cc/producer/send_buffer.h"

#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/skarel/cc/producer/flush_buffer.h"
#include "fs/client/skarel/cc/producer/producer.h"
#include "fs/common/futex.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

SkarelSendBuffer::SkarelSendBuffer(SkarelProducer& producer, FeedAddress address)
    : producer_(producer),
      batches_(producer.config().parallelFlushersPerPartition(), producer.isIdempotent()),
      address_(std::move(address)) {}

int SkarelSendBuffer::AddRecord(NewRecord* record, bool mayWait) {
  constexpr uint64_t kMostUnanswered = (1 << 20) - 1;
  if (expired_) {
    KTRACE(StreamsClient, Err,
           "AddRecord: Producer id has expired for producer client id %s and partition %d",
           PrintableName(producer_.config().clientId()).c_str(), address_.feedId);
    return EKEYEXPIRED;
  }
  Lock lock(mtx_);
  while (!batches_.AddToLastBatch(record)) {
    // The limit counts only when a new batch is needed: at 1048575 bytes one is still opened, at
    // 1048576 the sender waits. After each wait the last batch is tried again, since another
    // sender may have opened it.
    if (!mayWait || batches_.totalSize() <= kMostUnanswered) {
      batches_.AddToNewBatch(record);
      break;
    }
    if (producer_.shuttingDown()) {
      KTRACE(StreamsClient, Err, "AddRecord: producer shutting down.  Cannot add record");
      return EINVAL;
    }
    MayWaitHere();
    cv_.wait(lock);
  }
  const bool isQueueFull = EnqueueFlush(std::move(lock));
  producer_.schedule().CheckAndForceFlush();
  if (isQueueFull && mayWait) g_WriteQueue.Wait();
  return 0;
}

void SkarelSendBuffer::WakeSenders() {
  // Without the mutex the wake could fall between a sender's look at shuttingDown and its wait,
  // and be lost.
  const Lock lock(mtx_);
  cv_.notify_all();
}

// Ends every change: tells the schedule, and adds what may leave.
void SkarelSendBuffer::TakeRuns(Lock, bool force, std::vector<ReadyRun>* runs) {
  // Force holds for the first run only; further ones leave only if they are ready anyway.
  while (std::optional<BatchRun> run = batches_.TakeRun(std::exchange(force, false))) {
    runs->push_back({Gate::Pass(producer_.flushBuffers()), shared_from_this(), std::move(*run)});
    markedForIdleFlush_ = false;
  }
  FlushSchedule& schedule = producer_.schedule();
  const uint64_t forceable = batches_.IsElligibleForFlush() ? batches_.flushPendingSize() : 0;
  forceableSize_.store(forceable, std::memory_order_relaxed);
  // With 900 bytes in all, of which 300 wait and could be forced out, 600 are held. The schedule
  // is told only the change since the last time.
  const uint64_t held = batches_.totalSize() - forceable;
  if (held != heldSize_) schedule.AddHeldSize(held - std::exchange(heldSize_, held));
  // Equal means that the schedule was last told the opposite of what is true now.
  if (isBusy_ == batches_.isEmpty()) schedule.SetBusy(shared_from_this(), isBusy_ = !isBusy_);
}

// Returns whether the write queue is too long now.
bool SkarelSendBuffer::EnqueueFlush(Lock lock) {
  std::vector<ReadyRun> runs;
  // The lock moves into the call and is released there, so the runs are enqueued without the
  // mutex.
  TakeRuns(std::move(lock), /*force=*/false, &runs);
  return !runs.empty() && SkarelFlushBuffer::Enqueue(std::move(runs));
}

int64_t SkarelSendBuffer::BeginFlush(std::vector<ReadyRun>* toSend) {
  Lock lock(mtx_);
  const int64_t mark = batches_.RaiseMark();
  TakeRuns(std::move(lock), /*force=*/false, toSend);
  return mark;
}

void SkarelSendBuffer::WaitForFlush(int64_t mark) {
  Lock lock(mtx_);
  MayWaitHere();
  cv_.wait(lock, [&] { return batches_.IsDoneUpTo(mark); });
}

void SkarelSendBuffer::FlushIfIdle() {
  Lock lock(mtx_);
  // The first call only sets the mark. The next one flushes, unless TakeRuns has cleared the mark
  // in between because something left.
  if (batches_.flushPendingSize() == 0 || !std::exchange(markedForIdleFlush_, true)) return;
  batches_.RaiseMark();
  EnqueueFlush(std::move(lock));
}

void SkarelSendBuffer::SetProducerId(int32_t id, uint32_t windowSize) {
  const Lock lock(mtx_);
  batches_.SetProducerId(id, windowSize);
}

void SkarelSendBuffer::NoProducerId(int err) {
  const Lock lock(mtx_);
  batches_.FailWaitingBatches(err);
}

void SkarelSendBuffer::ForgetProducerId() {
  const Lock lock(mtx_);
  // While there are records, the id stays, and so does its expiry.
  if (!batches_.isEmpty()) return;
  batches_.ForgetProducerId();
  expired_ = false;
}

void SkarelSendBuffer::NeedMetadataRefresh() const {
  producer_.refresher().RefreshTopicMetadataForTopic(address_.topicFullName);
}

void SkarelSendBuffer::FlusherDone(const BatchRun& run) {
  Lock lock(mtx_);
  batches_.RunDone(run);
  EnqueueFlush(std::move(lock));
  // All are woken, because senders and flushes wait on the same condition for different things.
  cv_.notify_all();
  producer_.schedule().CheckAndForceFlush();
}

}  // namespace kivo::fs
