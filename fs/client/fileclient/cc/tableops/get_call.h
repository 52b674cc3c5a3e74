// What the two ways to get rows have in common: the rows that are asked for, the threads that ask,
// the memory of the replies, and the delivery.
#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <vector>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/inode/table_inode.h"
#include "fs/client/fileclient/cc/tableops/get.h"
#include "fs/common/trace/stats_layout.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {

// Each row belongs to one request, and so to one thread, at a time.
class GetCall {
 public:
  static constexpr int kMostRows = 100;  // of a request

  struct Row {
    GetRequest::Row asked;  // lent to the request that carries it
    const GetResponse::Row* answer = nullptr;
    iovec data = {};  // of the answer's reply
  };

  GetCall(std::span<ApiCommonGet* const> gets, Inode& ofTable, const GetOptions& options)
      : table(ofTable), gets_(gets), options_(options) {}
  GetCall(const GetCall&) = delete;
  GetCall& operator=(const GetCall&) = delete;
  ~GetCall() { apiCommonFreeArenas(arenaList_); }

  // Copies what the gets ask for, and flushes the puts of their keys.
  void Prepare();
  // Calls run(0) on this thread and run(1) ... on those of the write queue, all in the caller's
  // name, and waits for them.
  void FanOut(size_t count, const std::function<void(size_t)>& run);
  // If all rows lie in one tablet, prepares and asks it without a thread: cb(arg, 0) comes once,
  // and GetAll is to follow. Else false: so is Prepare, before that.
  bool AskAway(CallbackFunc cb, void* arg);
  // Asks for all rows, and finishes.
  [[nodiscard]] int GetAll();
  // Asks the tablets for these rows.
  [[nodiscard]] int GetFromTablets(std::span<const int> wanted);
  // Unless there is an error, gives the gets their rows. Returns the call's result.
  [[nodiscard]] int Finish(int err);

  // For one request, and any thread. It lasts as long as the rows.
  Arena* getNewArena(StatCounter ClientStats::* counter);

  Inode& table;
  std::vector<Row> rows;  // one for each get
  std::atomic<bool> updateSchema = false;

 private:
  // One request to one tablet.
  struct BatchedGetOp {
    TabletRef tablet;
    std::vector<int> getIdxs;
    GetResponse getResp;
    iovec data = {};
    std::optional<int> result = {};  // of a request without a thread
  };
  using Batches = std::vector<BatchedGetOp*>;
  class Run;

  BatchedGetOp* NewBatch(TabletRef tablet);
  int Group(std::span<const int> wanted, Batches* batches);
  Task<int> Send(Op& op, BatchedGetOp& batch);
  Task<int> FlushAndSend(Op& op, BatchedGetOp& batch);
  void Copy();

  const std::span<ApiCommonGet* const> gets_;
  const GetOptions options_;
  std::atomic<int> error_ = 0;  // stops all threads at their next request

  // Of AskAway.
  Batches first_;
  AsyncTask answered_;
  std::unique_ptr<Op> away_;

  std::mutex mutex_;  // guards what follows
  Arena* arenaList_ = nullptr;
  std::list<BatchedGetOp> batches_;
};

}  // namespace kivo::fs
