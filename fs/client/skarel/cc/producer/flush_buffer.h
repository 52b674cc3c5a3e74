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

// One thread of the write queue at a time works on it. Neither a request nor a pause holds one.
class SkarelFlushBuffer {
 public:
  SkarelFlushBuffer(SendBufferRef sendBuffer, BatchRun run);

 private:
  friend class PutQueue;
  // One step: up to the next request or pause, or to the end.
  static void FlushWrite(std::unique_ptr<SkarelFlushBuffer> flush);
  static void GoOn(void* flush, int result);

  // With 0 and rows left there is a tablet to send them to, or else a pause.
  [[nodiscard]] int Attempt();
  [[nodiscard]] int InitPID();
  [[nodiscard]] int FindTablet();
  [[nodiscard]] int Init(const StreamRef& stream);
  [[nodiscard]] int PreparePut(int familyId);
  [[nodiscard]] int EncodeRow(size_t index, StringRef* stored);
  [[nodiscard]] int PutEnded(const TabletEntry& tablet);
  [[nodiscard]] int TakeReply(const TabletEntry& tablet);
  [[nodiscard]] int Follow(int err, const TabletEntry& tablet);
  void Complete(int err);

  const Gate::Pass keepsProducer_;
  const SendBufferRef sendBuffer_;
  SkarelProducer& producer_;
  const FeedAddress& address_;
  BatchRun run_;
  std::vector<BatchResult> results_;  // one for each batch
  int idRequests_ = 0;
  uint64_t room_ = 0;  // that it has of the PutQueue

  StreamRef stream_;
  std::optional<Reroute> reroute_;
  std::string rowKey_;
  SkarelTimestampType timestampType_ = CreateTime;
  Arena encoded_;

  // The rows that have no final answer yet: their batches, their descriptions, their keys and
  // values.
  std::vector<size_t> open_;
  PutRequest putReq_;
  std::vector<iovec> iovs_;
  PutResponse putResp_;

  std::chrono::milliseconds pause_{0};
  TabletRef tablet_;  // while a request is on its way
  std::unique_ptr<Op> op_;
  int opResult_ = 0;
};

}  // namespace kivo::fs
