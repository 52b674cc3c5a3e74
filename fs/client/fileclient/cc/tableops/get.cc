/*
 * Splits a list of gets into batches of up to 100 rows for one tablet, sends the batches side by
 * side and hands each get its row out of the replies. The blocking path copies the keys, flushes
 * buffered puts, groups the rows, fans the batches out and delivers; the path without a thread
 * returns a task whose result the caller passes on for delivery. Until then the rows only point
 * into replies and arenas, so the call owns both. An error in one batch stops the others through a
 * shared atomic.
 */
#include "fs/client/fileclient/cc/tableops/get.h"

#include <algorithm>
#include <numeric>
#include <unordered_map>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/putbuffer/table_writer.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/client/fileclient/cc/table/tablet_entry.h"
#include "fs/client/fileclient/cc/tableops/get_call.h"
#include "fs/common/errors.h"
#include "fs/common/guarded.h"
#include "fs/common/memory/arena.h"

namespace kivo::fs {
namespace {

ClientStats& Counters() { return clientStats.load(std::memory_order_acquire)->client; }

}  // namespace

// Sends one batch, and then those into which its refused rows go, one after the other.
class GetCall::Run {
 public:
  explicit Run(GetCall& call) : call_(call), table_(call.table), reroute_(call.table) {}

  // Works through ops_ as a stack that TakeReply and Regroup refill. If 60 of 100 rows are
  // answered, 30 did not fit and 10 have moved, one batch for the 30 and at least one for the 10
  // are pushed, and the loop ends when these are done, too.
  Task<int> BatchedGetCB(Op& op, BatchedGetOp* first) {
    int err = 0;
    for (ops_ = {first}; err == 0 && !ops_.empty();) {
      // Looked at before each request, so an error of another batch ends this Run here, while a
      // request that is already under way is still awaited.
      err = call_.error_;
      if (err != 0) {
        KTRACE(ApiCommon, Err, "Some BatchedGetOp thread hit an error: %s(%d)", STRERROR(err), err);
        break;
      }
      BatchedGetOp* const batch = ops_.back();
      ops_.pop_back();
      err = co_await Ask(op, *batch);
      // Back on the stack only so that the trace below counts it; the loop ends with this error.
      if (err != 0) ops_.push_back(batch);
    }
    if (err == 0) co_return 0;
    call_.error_ = err;
    KTRACE(ApiCommon, Err, "Failed to return %zu gets in ops in this get callback", ops_.size());
    co_return err;
  }

 private:
  Task<int> Ask(Op& op, BatchedGetOp& batch) {
    int err = co_await call_.Send(op, batch);
    if (err == 0) {
      std::vector<int> moved;
      err = Guarded([&] { return TakeReply(batch, &moved); });
      if (err != 0 || moved.empty()) co_return err;
      // The request itself went well, so there is no error to pass on: ERANGE stands for what the
      // tablet said of these single rows.
      err = co_await Regroup(op, ERANGE, batch, moved);
      if (err == 0) co_return 0;
      KTRACE(ApiCommon, Err,
             "get ERANGE error for table %s, during new splitOp creation, return failure",
             table_.name().c_str());
      KTRACE(ApiCommon, Err, "Failed to return %zu rows in splitOp in this get callback",
             moved.size());
      co_return err;
    }
    // Here the tablet refused the whole batch, so its rows are all grouped anew. If Regroup gives
    // back the same error, it falls through to the general trace below.
    if (Reroute::Moved(err)) {
      const int failed = co_await Regroup(op, err, batch, batch.getIdxs);
      if (failed == 0) co_return 0;
      if (failed != err) {
        KTRACE(ApiCommon, Err,
               "DBGetRPC for table %s received rpc with ESTALE error, refresh with GetTabletEntry "
               "failed",
               table_.name().c_str());
        co_return failed;
      }
    }
    if (err == EOPNOTSUPP) {
      KTRACE(ApiCommon, Err,
             "Cannot perform get operation since the bulkload attribute is set on the table");
    }
    KTRACE(ApiCommon, Err, "Error in DBGetRPC for table %s, error: %s(%d)", table_.name().c_str(),
           STRERROR(err), err);
    co_return err;
  }

  // `moved` becomes the rows that the batch's tablet no longer has.
  int TakeReply(BatchedGetOp& op, std::vector<int>* moved) {
    const int rows = op.getResp.rows_size();
    // Answers are matched to rows by position alone, so with another count they could go to the
    // wrong gets.
    if (static_cast<size_t>(rows) != op.getIdxs.size()) {
      KTRACE(ApiCommon, Err,
             "Invalid response size from server for table %s. Requested %zu rows, but received %d "
             "responses",
             table_.name().c_str(), op.getIdxs.size(), rows);
      return -EINVAL;
    }
    const SlowTimer timer;
    Counters().getnumrows += rows;
    std::vector<int> large;
    for (int i = 0; i < rows; ++i) {
      const GetResponse::Row& answer = op.getResp.rows(i);
      const int row = op.getIdxs[i];
      if (answer.row_status() == 0) {
        // Points into the batch's reply, which is not copied. It stays where it is because
        // batches_ is a list, and the batch lasts as long as the call.
        call_.rows[row].answer = &answer;
        call_.rows[row].data = op.data;
      } else if (answer.row_status() == EFBIG || answer.row_status() == ERANGE) {
        (answer.row_status() == EFBIG ? large : *moved).push_back(row);
      } else {
        return RowFailed(row, answer.row_status());
      }
    }
    // Asking again for the same rows would bring the same answer without end. As soon as one row
    // was answered or has moved, the next batch is smaller, so the repeats come to an end, at the
    // latest with a single row that does not fit.
    if (large.size() == op.getIdxs.size()) {
      KTRACE(ApiCommon, Err, "Row too big to fit in single request for table %s. Requested rows %d",
             table_.name().c_str(), rows);
      return -EFBIG;
    }
    if (const long millis = timer.Slow()) {
      KTRACE(ApiCommon, Err,
             "Get() decoding for table %s with fid %s, tablet %s numRows %d, took %ld ms",
             table_.name().c_str(), table_.primaryFid_.Text().c_str(),
             op.tablet->fid.Text().c_str(), rows, millis);
    }
    if (!large.empty()) {
      // The rows that did not fit are still in this tablet, so they need no lookup and no delay.
      ops_.push_back(call_.NewBatch(op.tablet));
      ops_.back()->getIdxs = std::move(large);
    }
    return 0;
  }

  // EAGAIN is returned positive, while the codes of other refused rows are negated.
  int RowFailed(int row, int status) const {
    if (status == EINVAL && table_.json()) {
      KTRACE(ApiCommon, Err, "Got EINVAL for json table, go to retry ");
      return EAGAIN;
    }
    const int err = -PositiveCode(status);
    KTRACE(ApiCommon, Err,
           "get op failed for table %s with error on key = %s in row = %d, status = %d err = %d",
           table_.name().c_str(), PrintableKey(call_.rows[row].asked.key()).c_str(), row, status,
           err);
    return err;
  }

  // The batch's tablet no longer has these rows.
  Task<int> Regroup(Op& op, int moved, const BatchedGetOp& batch, std::span<const int> rows) {
    // The first row speaks for all of them, so `rows` must not be empty. Ask returns before this
    // when nothing has moved, and Group makes no batch without a row.
    const StringRef key = call_.rows[rows[0]].asked.key();
    if (int err = co_await reroute_.Judge(op, moved, *batch.tablet, key)) co_return err;
    (void)co_await Delay(op, reroute_.delay());
    // Looks each key up again, so rows of one batch may end in several, for instance after a
    // split. They land on ops_, and this Run sends them itself.
    co_return co_await call_.Group(op, rows, &ops_);
  }

  GetCall& call_;
  Inode& table_;
  Reroute reroute_;
  Batches ops_;  // still to be sent
};

void GetCall::Copy() {
  const bool isJson = table.json();
  const bool isSkarel = table.skarel();
  // Sized once, before the first request: Send lends out the addresses of the `asked` messages,
  // and a vector that grew would move them.
  rows.resize(gets_.size());
  for (size_t i = 0; i < gets_.size(); ++i) {
    ApiCommonGet& get = *gets_[i];
    GetRequest::Row& asked = rows[i].asked;
    // The bytes are copied, so the key can be given back at once.
    asked.mutable_key()->assign(get.getKey());
    get.releaseKey();
    ApiCommonRowConstraint* constraint = get.getRowConstraint();
    if (constraint)
      constraint->encodeRowConstraintMsg(asked.mutable_constraint(), isJson, isSkarel);
    get.releaseRowConstraint(constraint);
    const FilterMsg* filter = get.getFilterMsg();
    if (filter) *asked.mutable_filter() = *filter;
    get.releaseFilterMsg(filter);
  }
}

void GetCall::Prepare() {
  if (rows.empty()) Copy();
  // The check for no rows also covers rows[0] in the trace. A failed flush is traced, and the read
  // goes on.
  if (rows.empty() || !options_.shouldFlush) return;
  Op op(table.client());
  if (int err = op.Wait(FlushRows(op))) {
    KTRACE(ApiCommon, Err,
           "Failed to flush buffered puts for table %s, in range/key=%s, error = %d",
           table.name().c_str(), PrintableKey(rows[0].asked.key()).c_str(), err);
  }
}

// For all keys at once: one after the other would each wait for what is put during the last one's
// turn.
Task<int> GetCall::FlushRows(Op& op) {
  TableWriter* writer = TableWriter::IfBusy(table);
  if (!writer) co_return 0;
  std::vector<StringRef> keys;
  for (const Row& row : rows) keys.push_back(row.asked.key());
  std::ranges::sort(keys);
  // Only what is sealed here is waited for, so puts that come later do not prolong the wait.
  const PutBufferList buffers = writer->SealKeys(keys);
  int told;  // to whom it concerns
  co_return co_await writer->WaitFor(op, buffers, &told);
}

// The workers draw indexes from one counter, so a slow batch holds up only the worker that has it.
// What `ask` returns is dropped; errors travel through error_.
void GetCall::FanOut(size_t count, const std::function<Task<int>(Op&, size_t)>& ask) {
  std::atomic<size_t> next = 0;
  const auto work = [&](Op& op) -> Task<int> {
    for (size_t i = next++; i < count; i = next++) (void)co_await ask(op, i);
    co_return 0;
  };
  const auto ended = [](void* arg, int) {
    auto* call = static_cast<GetCall*>(arg);
    // Notifying under the lock keeps the waiting thread from returning, and the condition from
    // being destroyed, before NotifyAll is done.
    std::lock_guard lock(call->mutex_);
    if (--call->numOthers_ == 0) call->othersEnded_.NotifyAll();
  };
  const bool mayWait = !KivoThreadPool::IsOnClientQueue();
  // For 300 batches that makes 127 others, which with this thread's own operation are 128 at once.
  // On a thread of the client queue there are none, and this thread's operation takes every index
  // itself.
  std::vector<Op> others(mayWait && count > 1 ? std::min(count, kMostAtOnce) - 1 : 0);
  // Set before the first Start, because an operation may end and count down while the loop still
  // starts the rest.
  numOthers_ = others.size();
  for (Op& other : others) {
    other.Enter(table.client());
    other.Start(QueueOf(table.primaryFid_), work(other), ended, this,
                {.asIfWaiting = true, .readsAhead = true, .stop = StopsWith::Current()});
  }
  Op op(table.client());
  // `work` itself returns 0, so an error here is not that of a batch. In error_ it stops the
  // others, too.
  if (int err = op.Wait(work(op))) error_ = err;
  std::unique_lock lock(mutex_);
  // The others use `next`, `work` and `ask` by reference, so this frame must stay until the last
  // of them has ended, even after an error.
  othersEnded_.WaitUntil(lock, [this] { return numOthers_ == 0; });
}

Arena* GetCall::getNewArena(StatCounter ClientStats::* counter) {
  auto* arena = new Arena;
  (Counters().*counter)++;
  std::lock_guard lock(mutex_);
  arena->setNext(std::exchange(arenaList_, arena));
  return arena;
}

// Callable from any worker. The address stays valid while other batches are added, which both the
// Batches lists and the rows' answers rely on.
GetCall::BatchedGetOp* GetCall::NewBatch(TabletRef tablet) {
  std::lock_guard lock(mutex_);
  BatchedGetOp& batch = batches_.emplace_back();
  batch.tablet = std::move(tablet);
  return &batch;
}

// Each tablet has one batch that takes rows, so keys in any order cost the same requests.
Task<int> GetCall::Group(Op& op, std::span<const int> wanted, Batches* batches) {
  // The keys of this map stay valid because each batch holds its tablet. For keys in tablets A, B,
  // A the third row finds the batch of A here again: three lookups, but two requests. A full batch
  // is replaced by its successor once that one is put aside.
  std::unordered_map<const TabletEntry*, BatchedGetOp*> open;  // but for the current one
  BatchedGetOp* batch = nullptr;
  for (const int row : wanted) {
    const StringRef key = rows[row].asked.key();
    // While the keys stay in the current tablet and there is room, no lookup is made.
    if (!batch || !batch->tablet->Holds(key) || batch->getIdxs.size() == kMostRows) {
      TabletRef tablet;
      if (int err = co_await ops::GetTabletEntry(op, table, key, &tablet)) co_return err;
      if (batch) open[batch->tablet.get()] = batch;
      const auto found = open.find(tablet.get());
      const bool hasRoom = found != open.end() && found->second->getIdxs.size() < kMostRows;
      batch = hasRoom ? found->second : batches->emplace_back(NewBatch(std::move(tablet)));
    }
    batch->getIdxs.push_back(row);
  }
  co_return 0;
}

Task<int> GetCall::Send(Op& op, BatchedGetOp& batch) {
  GetRequest request;
  if (options_.isChangelog) request.set_isreplop(true);
  request.set_schemaversion(table.schemaVersion());
  auto& keys = *request.mutable_keys();
  const auto takeBack = [](auto* lent) {
    lent->UnsafeArenaExtractSubrange(0, lent->size(), nullptr);
  };
  // The request only borrows the rows, which live in a vector, but would delete them as its own.
  // Declared after it, this guard is destroyed first and takes them out again, however the
  // coroutine ends.
  const std::unique_ptr<std::remove_reference_t<decltype(keys)>, decltype(takeBack)> lent(&keys);
  for (const int row : batch.getIdxs) keys.UnsafeArenaAddAllocated(&rows[row].asked);
  const int err = co_await ops::DBGetRPC(op, table, batch.tablet->fid, &request, &batch.getResp,
                                         &batch.data, getNewArena(&ClientStats::stgaalloc));
  // Noted even when the request failed, as Finish refreshes the schema in either case.
  if (batch.getResp.schemaversionold()) updateSchema = true;
  co_return err;
}

// The Run lives in this coroutine's frame, so its task must be awaited here and not just returned.
Task<int> GetCall::Ask(Op& op, BatchedGetOp* batch) {
  Run run(*this);
  co_return co_await run.BatchedGetCB(op, batch);
}

std::vector<int> GetCall::AllRows() const {
  std::vector<int> all(rows.size());
  std::iota(all.begin(), all.end(), 0);
  return all;
}

Task<int> GetCall::FlushAndAsk(Op& op) {
  if (options_.shouldFlush) (void)co_await FlushRows(op);  // fails in no started operation
  const std::vector<int> all = AllRows();
  Batches batches;
  if (int err = co_await Group(op, all, &batches)) co_return err;
  const auto ask = [&](Op& each, size_t i) { return Ask(each, batches[i]); };
  co_return co_await Parallel(op, batches.size(), kMostAtOnce, ask);
}

// Not a coroutine, so Copy is done with the gets' keys and filters before the caller has the task.
Task<int> GetCall::AskAway(Op& op) {
  Copy();
  return FlushAndAsk(op);
}

int GetCall::GetFromTablets(std::span<const int> wanted) {
  const SlowTimer timer;
  if (int err = error_) return err;
  Batches batches;
  Op op(table.client());
  if (int err = op.Wait(Group(op, wanted, &batches))) return err;
  // Without wanted rows there is no batch, and back() must not be called.
  if (const long millis = batches.empty() ? 0 : timer.Slow()) {
    KTRACE(ApiCommon, Err, "Get() batching for table %s with fid %s, tablet %s took %ld ms",
           table.name().c_str(), table.primaryFid_.Text().c_str(),
           batches.back()->tablet->fid.Text().c_str(), millis);
  }
  FanOut(batches.size(), [&](Op& each, size_t i) { return Ask(each, batches[i]); });
  return error_;
}

// With 0 each row must have its answer, as it is dereferenced unchecked. A setResult that fails
// does not end the loop, and the last such error is returned.
int GetCall::Finish(int err) {
  const size_t answered = err == 0 ? rows.size() : 0;
  for (size_t i = 0; i < answered; ++i) {
    if (int failed = gets_[i]->setResult(&rows[i].data, *rows[i].answer, table.json(),
                                         table.schemaVersion(), options_.userArena)) {
      KTRACE(ApiCommon, Err, "Failed to setResult for oneGetOp %p index %zu", gets_[i], i);
      err = failed;
    }
  }
  // Hands the arenas over and empties the list, so the destructor frees nothing. After an error
  // they stay here and go with the call.
  if (err == 0 && !gets_.empty()) gets_[0]->setAllocator(std::exchange(arenaList_, nullptr));
  // Comes after the delivery, since setResult is given the table's schema version. A failed
  // refresh does not change the result.
  if (updateSchema) {
    Op op(table.client());
    (void)op.Wait(ops::RefreshOldSchema(op, table));
  }
  return err;
}

int apiCommonGet(std::span<ApiCommonGet* const> kivoGets, Inode& table, const GetOptions& options) {
  GetCall call(kivoGets, table, options);
  call.Prepare();
  return call.GetAll();
}

int GetCall::GetAll() { return Finish(GetFromTablets(AllRows())); }

void apiCommonFreeArenas(Arena* head) {
  while (head) {
    // getNext() is evaluated before the delete, so the freed arena is not read.
    delete std::exchange(head, head->getNext());
    Counters().aafree++;
  }
}

}  // namespace kivo::fs
