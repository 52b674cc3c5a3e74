// The way of one put: its batches are encoded once, sent until each row has a final answer, and
// their records called back.
#pragma once

#include <sys/uio.h>

#include <chrono>
#include <memory>
#include <optional>
#include <vector>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/client/skarel/cc/open_streams.h"
#include "fs/client/skarel/cc/producer/gate.h"
#include "fs/client/skarel/cc/producer/send_buffer.h"
#include "fs/common/memory/arena.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {

// One thread of the write queue at a time works on it. No thread is held by a pause, by the request
// for a producer's id, by the first try of a small put, of which a flush has many, or by any put
// while a thread is stuck.
class SkarelFlushBuffer {
 public:
  explicit SkarelFlushBuffer(ReadyRun ready);

  // Returns whether the write queue is too long now.
  static bool Enqueue(std::vector<ReadyRun> runs);

 private:
  class FirstJob;
  class Job;

  // What it does without a thread.
  enum class Away { kPause, kInitPID, kPut };

  // True once its records are answered. Else it is for GoAway, which takes it over, and brings it
  // back to the write queue after that.
  bool Work();
  void GoAway();
  // These return 0 with rows left when it is to go away.
  [[nodiscard]] int Attempt();
  [[nodiscard]] int TakeAnswer();
  [[nodiscard]] int TakeProducerId(int err);
  [[nodiscard]] int SendRows();

  [[nodiscard]] int Init(const StreamRef& stream);
  [[nodiscard]] int PreparePut();
  [[nodiscard]] int EncodeRow(size_t index, StringRef* stored);
  Task<int> InitPID(Op& op);
  Task<int> Put(Op& op);
  [[nodiscard]] int NoTablet(int err);
  [[nodiscard]] int PutEnded(int err, const TabletEntry& tablet);
  [[nodiscard]] int TakeReply(const TabletEntry& tablet);
  [[nodiscard]] int Follow(int err, const TabletEntry& tablet);
  void Complete(int err);

  const Gate::Pass keepsProducer_;
  const SendBufferRef sendBuffer_;
  SkarelProducer& producer_;
  const FeedAddress& address_;
  BatchRun run_;
  std::vector<BatchResult> results_;  // one for each batch
  int idRequests_ = 0;                // that have failed
  uint32_t producerId_ = 0;
  uint32_t windowSize_ = 0;

  StreamRef stream_;
  std::optional<Reroute> reroute_;
  std::string rowKey_;
  SkarelTimestampType timestampType_ = CreateTime;
  Arena encoded_;

  // The rows that have no final answer yet: their batches, their descriptions, their keys and
  // values.
  std::vector<size_t> open_;
  PutRequest putReq_;
  Asker writer_;
  std::vector<iovec> iovs_;
  PutResponse putResp_;

  Away next_ = Away::kPause;  // is to come, or its result to be taken
  std::chrono::milliseconds pause_{0};
  TabletRef putTo_;  // the put's tablet, once it is known
  int awayErr_ = 0;
  Op away_;  // runs it
};

}  // namespace kivo::fs
