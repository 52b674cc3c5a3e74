// Gathers a producer's records for one partition, and hands them to the write queue.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/skarel/cc/producer/batch_queue.h"
#include "fs/client/skarel/cc/producer/gate.h"

namespace kivo::fs {

class SkarelProducer;

// Where the rows of a partition go.
struct FeedAddress {
  std::string topicFullName;
  std::string streamName;
  Fid streamFid;
  std::string rowKey;  // the infinity key, without room for a count
  int feedIndex;       // what callbacks are told
  int feedId;
};

class SkarelSendBuffer;

// What has left a send buffer, and is to become a put.
struct ReadyRun {
  Gate::Pass keepsProducer;
  std::shared_ptr<SkarelSendBuffer> sendBuffer;
  BatchRun run;
};

// Any thread may call it. It needs no topic entry: the schedule holds it while it has records.
class alignas(64) SkarelSendBuffer : public std::enable_shared_from_this<SkarelSendBuffer> {
 public:
  SkarelSendBuffer(SkarelProducer& producer, FeedAddress address);

  // With `mayWait`, a record that needs a new batch waits while a mebibyte is unanswered. EINVAL
  // when the producer closes meanwhile, EKEYEXPIRED once its id has expired.
  [[nodiscard]] int AddRecord(NewRecord* record, bool mayWait);
  void WakeSenders();

  // A flush in two steps, so that many buffers can be on their way together: gives the caller
  // what is to be sent, and waits until all that was here is answered.
  int64_t BeginFlush(std::vector<ReadyRun>* toSend);
  void WaitForFlush(int64_t mark);
  // Gives the caller one put to send now, however small, if it may leave.
  void FlushNonBlocking(std::vector<ReadyRun>* toSend) { TakeRuns(Lock(mtx_), true, toSend); }
  // Called at intervals: flushes a buffer of which nothing has left since the last call.
  void FlushIfIdle();
  // The bytes that wait, if force would make some leave; else 0.
  uint64_t forceableSize() const { return forceableSize_.load(std::memory_order_relaxed); }

  // ---- What is learnt of the topic

  // It was deleted, or made anew: what is not on its way yet fails.
  void MarkTopicDeleted() { topicDeleted_ = true; }
  bool topicDeleted() const { return topicDeleted_; }
  void SetTimestampType(SkarelTimestampType type) { timestampType_ = type; }
  SkarelTimestampType timestampType() const { return timestampType_; }

  // ---- For its flush buffers

  SkarelProducer& producer() const { return producer_; }
  const FeedAddress& address() const { return address_; }
  void SetProducerId(int32_t id, uint32_t windowSize);
  void NoProducerId(int err);
  void ForgetProducerId();  // be it expired, unless there are records
  void MarkProducerIdExpired() { expired_ = true; }
  void NeedMetadataRefresh() const;
  // After the callbacks.
  void FlusherDone(const BatchRun& run);

 private:
  using Lock = std::unique_lock<std::mutex>;

  void TakeRuns(Lock lock, bool force, std::vector<ReadyRun>* runs);
  bool EnqueueFlush(Lock lock);

  // What every record needs comes first, in few lines of cache.
  SkarelProducer& producer_;
  std::mutex mtx_;  // guards the batches, and all that is no constant and not atomic
  std::atomic<uint64_t> forceableSize_ = 0;  // changes under the mutex
  uint64_t heldSize_ = 0;                    // as the schedule was told
  bool isBusy_ = false;                      // the same
  std::atomic<bool> expired_ = false;
  std::atomic<bool> topicDeleted_ = false;
  bool markedForIdleFlush_ = false;
  BatchQueue batches_;

  std::condition_variable cv_;  // a put has ended
  const FeedAddress address_;
  std::atomic<SkarelTimestampType> timestampType_ = CreateTime;
};

using SendBufferRef = std::shared_ptr<SkarelSendBuffer>;

}  // namespace kivo::fs
