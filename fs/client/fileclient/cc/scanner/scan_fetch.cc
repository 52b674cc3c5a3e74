// How replies get into a scanner. One fetch at a time has the turn, and moves the cursor.

#include "fs/client/fileclient/cc/scanner/scanner.h"
#include "fs/client/fileclient/cc/table/reroute.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/client/fileclient/cc/table/table_ops.h"
#include "fs/common/errors.h"

namespace kivo::fs {
namespace {

// Logs why a scan ends, and gives the code that its reader gets.
int ScanFailed(const Inode& table, const ScanRequest& request, int err) {
  const std::string tablet = Fid(request.tablet()).Text();
  switch (err) {
    case EINVAL:
      if (!table.json()) {
        KTRACE(Client, Err, "Invalid Scan Request for table %s. Terminating Scan on tablet %s",
               table.name().c_str(), tablet.c_str());
      }
      return -err;
    case EOPNOTSUPP:
      KTRACE(Client, Err,
             "Scanner initialization failed since bulkload attribute is set on the table");
      return -err;
    case EFBIG:
      return -err;
    case ECANCELED:
      return err;
    case EACCES:
      err = -err;
      break;
    case ENOSYS:
      if (request.streamsconsumer()) return err;
  }
  KTRACE(Client, Err,
         "Failed scanner initialization for table %s, Unexpected error: %s(%d) for fid %s",
         table.name().c_str(), STRERROR(err), err, tablet.c_str());
  return err;
}

}  // namespace

// ---- With the mutex held

bool Scanner::HasRoom() const {
  return fetched_.size() < maxNFetcherBuffer_ && fetcherBufferSize_ < maxFetcherBufferSize_;
}

bool Scanner::MayFetch() const {
  return HasRoom() && fetchererr_ == 0 && !closing_ && !cursor_.finished();
}

void Scanner::TakeTurn(Lock& lock) {
  fetchEnded_.WaitUntil(lock, [&] { return !fetchScheduled_; });
  fetchScheduled_ = true;
}

void Scanner::EndTurn(int err) {
  if (err != 0) fetchererr_ = err;
  fetchScheduled_ = false;
  fetchEnded_.NotifyAll();
}

std::unique_ptr<BufferInfo> Scanner::NewBuffer() {
  if (!spare_) return std::make_unique<BufferInfo>();
  spare_->rows.clear();
  spare_->scratchMem.FreeMem();
  return std::move(spare_);
}

// ---- With the turn

// Without hooks the rows are left for the reader to make, while the next reply is on its way.
int32_t Scanner::AddToFetcherBufferList(std::unique_ptr<BufferInfo> buffer,
                                        const ScanHooks* hooks) {
  if (hooks) buffer->PopulateFetchedRows(inode_.get(), *hooks, shouldDecompress_);
  const size_t ofIndex = buffer->buffer.index->numbers.size() * sizeof(int);
  buffer->totalMemUsage =
      std::min<size_t>(buffer->size() + buffer->scratchMem.MemoryUsage() + ofIndex, INT32_MAX);
  std::lock_guard lock(fetchMutex_);
  fetcherBufferSize_ += buffer->size();
  return static_cast<int32_t>(fetched_.emplace_back(std::move(buffer))->totalMemUsage);
}

// Makes the next request, for the tablet where the scan stands. None when there is to be no more.
Task<int> Scanner::FindTablet(Op& op, TabletRef* tablet) {
  Inode& table = *inode_;
  for (bool isFresh = false;;) {
    Lock lock(fetchMutex_);
    cursor_.MoveScanStartKey(nextRow_);
    tablet->reset();
    if (closing_ || cursor_.finished()) co_return 0;
    lock.unlock();
    const StringRef key = cursor_.request().startkey();
    if (int err = co_await ops::GetTabletEntry(op, table, key, tablet)) {
      KTRACE(Client, Err, "Unable to get tablet entry for table %s, Unexpected error: %s(%d).",
             table.name().c_str(), STRERROR(err), err);
      co_return err;
    }
    lock.lock();
    if (!table.skarel() || !cursor_.MaySkip(**tablet)) {
      cursor_.Aim(table, (*tablet)->fid);
      scanReq_ = cursor_.request();
      co_return 0;
    }
    if (isFresh) cursor_.MoveScanStartKey((*tablet)->endKey);
    lock.unlock();
    // Messages may have come since its times were cached.
    if (!isFresh) table.InvalidateTabletEntry(**tablet);
    isFresh = !isFresh;
  }
}

// Asks until a reply has rows, or there are none.
Task<int> Scanner::Fetch(Op& op, const ScanHooks* hooks, int32_t* memory) {
  Inode& table = *inode_;
  const SlowTimer timer;
  if (shouldFlush_) {
    const ScanRequest& next = cursor_.request();
    const int err = co_await ops::FlushBeforeScan(op, table, next.startkey(), next.endkey());
    if (err != 0) co_return err;
    shouldFlush_ = false;
  }
  const bool isIndexTable = table.isIndexTable();
  Lock lock(fetchMutex_);
  cursor_.BeginFetch(isIndexTable);
  std::unique_ptr<BufferInfo> buffer = NewBuffer();
  lock.unlock();

  Reroute reroute(table);
  const RowIndex& index = *buffer->buffer.index;
  bool updateSchema = false;
  for (bool isOver = false; !isOver;) {
    TabletRef tablet;
    if (int err = co_await FindTablet(op, &tablet)) co_return err;
    if (!tablet) co_return 0;
    std::span<RpcBinding* const> bindings;
    auto* wantedBindings = streamsConsumer_ ? &bindings : nullptr;
    int err = co_await ops::DBScanRPC(op, table, tablet->fid, &scanReq_, &scanResp_, wantedBindings,
                                      &buffer->buffer);
    updateSchema |= scanResp_.schemaversionold();
    // Behind the last tablet there is none, so its end key ends the scan.
    if (scanResp_.nextkey().empty() && tablet->endKey.empty()) scanResp_.clear_nextkey();

    lock.lock();
    lastBindings_ = bindings;
    if (err == 0 &&
        !cursor_.Advance(scanResp_, buffer->buffer, hooks ? hooks->getNextKey : nullptr)) {
      err = ERANGE;
    }
    isOver = err == 0 && (index.numRows > 0 || cursor_.atEndOfData());
    lock.unlock();
    if (err == 0) {
      reroute = Reroute(table);
      continue;
    }
    const int failed = co_await reroute.Judge(op, err, *tablet, scanReq_.startkey());
    if (failed != 0) {
      // An old schema may be why it was refused, and the next scan would be, too.
      if (updateSchema) (void)co_await ops::RefreshOldSchema(op, table);
      co_return ScanFailed(table, scanReq_, err);
    }
    (void)co_await Delay(op, reroute.delay());
  }

  if (index.numRows > 0) {
    const int32_t added = AddToFetcherBufferList(std::move(buffer), hooks);
    if (memory) *memory = added;
  }
  if (updateSchema) (void)co_await ops::RefreshOldSchema(op, table);
  if (const long millis = timer.Slow()) {
    KTRACE(Client, Err, "Scanner FetchData for table %s tablet %s took %ld ms",
           table.name().c_str(), Fid(scanReq_.tablet()).Text().c_str(), millis);
  }
  co_return 0;
}

// It tries again wherever a fetch by the reading thread would.
void Scanner::FetchInBackground(bool asIfWaiting) {
  static thread_local Scanner* toWake = nullptr;
  const auto ended = [](void* arg, int err) {
    auto* scanner = static_cast<Scanner*>(arg);
    if (toWake == scanner) toWake = nullptr;
    Lock lock(scanner->fetchMutex_);
    // A reader that waits will take this reply at once, so this thread asks for the next one.
    if (err != 0 || !scanner->readerWaits_ || scanner->fetched_.size() != 1 ||
        scanner->cursor_.finished()) {
      return scanner->EndTurn(err);
    }
    // The reader is woken after that. A fetch that has not ended inside the call will end on this
    // thread, so the scanner is still there; one that has ended has woken the reader, which may
    // have freed the scanner.
    lock.unlock();
    toWake = scanner;
    scanner->FetchInBackground(scanner->fetchOp_->hasBlockingRules());
    if (!std::exchange(toWake, nullptr)) return;
    lock.lock();
    scanner->fetchEnded_.NotifyAll();
  };
  Op& op = Ready(fetchOp_);
  op.Start(home_, Fetch(op, nullptr, nullptr), ended, this,
           {.asIfWaiting = asIfWaiting, .stop = &closing_});
}

Scanner::Added Scanner::FetchData(const ScanHooks& hooks) {
  Added added;
  int err = 0;
  Lock lock(fetchMutex_);
  TakeTurn(lock);
  if (MayFetch()) {
    lock.unlock();
    Op op(inode_->client(), asker_);
    err = op.Wait(Fetch(op, &hooks, &added.memory));
    lock.lock();
  }
  EndTurn(err);
  added.needsRefill = HasRoom();
  return added;
}

int Scanner::UpdateScanAheadBuffer(const ScanResponse& reply, ScanBuffer data,
                                   const ScanHooks& hooks, Added* added) {
  const bool isSound = data.index.emplace().Assign(reply) == data.rows.size();
  int32_t memory = 0;
  Lock lock(fetchMutex_);
  TakeTurn(lock);
  int err = closing_ ? EBADF : isSound ? 0 : EPROTO;
  if (err == 0 && !cursor_.Advance(reply, data, hooks.getNextKey)) err = ERANGE;
  if (err == 0) cursor_.MoveScanStartKey(nextRow_);
  if (err == 0 && !reply.rows().empty()) {
    std::unique_ptr<BufferInfo> buffer = NewBuffer();
    lock.unlock();
    buffer->buffer = std::move(data);
    memory = AddToFetcherBufferList(std::move(buffer), &hooks);
    lock.lock();
  }
  EndTurn(0);
  if (added) *added = {HasRoom(), memory};
  return err;
}

}  // namespace kivo::fs
