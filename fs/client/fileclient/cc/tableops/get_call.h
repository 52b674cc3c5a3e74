// What the two ways to get rows have in common: the rows that are asked for, the requests side by
// side, the memory of the replies, and the delivery.
#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <mutex>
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
  static constexpr int kMostRows = 100;       // of a request
  static constexpr size_t kMostAtOnce = 128;  // requests of a call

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

  // Copies what the gets ask for, and flushes the puts of their rows.
  void Prepare();
  // Awaits ask(op, 0) to ask(op, count - 1) side by side, all in the caller's name. This thread
  // takes its share, and no other is held while a server is asked: `ask` also runs on RPC threads.
  void FanOut(size_t count, const std::function<Task<int>(Op&, size_t)>& ask);
  // Prepares, and gives the task that asks for all rows without a thread. Its result is for Finish.
  Task<int> AskAway(Op& op);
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
  };
  using Batches = std::vector<BatchedGetOp*>;
  class Run;

  BatchedGetOp* NewBatch(TabletRef tablet);
  std::vector<int> AllRows() const;
  Task<int> Group(Op& op, std::span<const int> wanted, Batches* batches);
  Task<int> Send(Op& op, BatchedGetOp& batch);
  Task<int> Ask(Op& op, BatchedGetOp* batch);
  Task<int> FlushRows(Op& op);
  Task<int> FlushAndAsk(Op& op);
  void Copy();

  const std::span<ApiCommonGet* const> gets_;
  const GetOptions options_;
  std::atomic<int> error_ = 0;  // stops all batches at their next request

  std::mutex mutex_;  // guards what follows
  Arena* arenaList_ = nullptr;
  std::list<BatchedGetOp> batches_;
  size_t numOthers_ = 0;  // operations of FanOut that have not ended
  Condition othersEnded_;
};

}  // namespace kivo::fs
