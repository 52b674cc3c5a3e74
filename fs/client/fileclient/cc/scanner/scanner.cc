// The reader's side of a scanner.

#include "fs/client/fileclient/cc/scanner/scanner.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/stop_wait.h"
#include "fs/client/fileclient/cc/client/kivclient.h"

namespace kivo::fs {

Scanner::Scanner() = default;
// Shut drops the inode, so after CloseAsync this finds nothing to do, and the callback may destroy
// the scanner.
Scanner::~Scanner() { Close(); }

void Scanner::set_filter(const FilterMsg& filter) {
  std::lock_guard lock(fetchMutex_);
  cursor_.set_filter(filter);
}

// With room for one reply, a fetch ahead starts only when none is waiting. The 65536 bytes are
// compared before a fetch, so a single reply may exceed them.
int Scanner::Init(Inode& table, StringRef startKey, StringRef stopKey,
                  const RowConstraint& constraint, const ScanOptions& options) {
  return InitMultipleFetcher(table, startKey, stopKey, constraint, options, 1, 65536);
}

int Scanner::InitMultipleFetcher(Inode& table, StringRef startKey, StringRef stopKey,
                                 const RowConstraint& constraint, ScanOptions options,
                                 int maxNFetcherBuffer, size_t maxFetcherSize) {
  if (inode_) return EINVAL;
  // The inode is set only after the caller is named, so a failure here leaves the scanner closed,
  // and Init may be tried again.
  if (int err = table.client().NameCaller(&asker_)) return err;
  inode_ = InodeRef::Of(table);
  shouldFlush_ = options.shouldFlush;
  shouldDecompress_ = options.shouldDecompress && table.skarel();
  streamsConsumer_ = options.isStreamsConsumer;
  // HasRoom compares with less-than, so with a limit of 0 even an empty list would have no room,
  // and MayFetch would refuse for good.
  maxNFetcherBuffer_ = std::max(maxNFetcherBuffer, 1);
  maxFetcherBufferSize_ = std::max<size_t>(maxFetcherSize, 1);
  std::lock_guard lock(fetchMutex_);
  cursor_.Init(startKey, stopKey, constraint, options);
  home_ = GetYormCpuQid(cursor_.request().clientid());
  fetchererr_ = 0;
  closing_ = false;
  return 0;
}

void Scanner::SetConsumerId(uint64_t consumerId) {
  std::lock_guard lock(fetchMutex_);
  cursor_.set_consumerid(consumerId);
}

Op& Scanner::Ready(std::unique_ptr<Op>& op) {
  if (!op) op = std::make_unique<Op>();
  op->Enter(inode_->client(), asker_);
  return *op;
}

// ---- Reading

// Whether the current buffer had what is wanted.
bool Scanner::ProcessRows(const Wanted& wanted) {
  *wanted.retRows = 0;
  // The atomic flag spares the mutex when there is no wish. If the buffer runs out before the key,
  // the wish stays for the next reply and for FindTablet, which moves the start key by it.
  if (wanted.isAsync && hasNextRow_) {
    std::lock_guard lock(fetchMutex_);
    while (HasMoreRows() && binfo_->rows[rowIterator_].key() < nextRow_) ++rowIterator_;
    if (HasMoreRows()) {
      nextRow_.clear();
      hasNextRow_ = false;
    }
  }
  if (!HasMoreRows()) return false;
  // The rows come from one reply: 100 wanted with 30 left gives 30. A negative number counts as 0.
  const size_t count =
      std::min<size_t>(std::max(wanted.numRows, 0), binfo_->rows.size() - rowIterator_);
  if (wanted.srows) std::copy_n(&binfo_->rows[rowIterator_], count, wanted.srows);
  rowIterator_ += count;
  *wanted.retRows = static_cast<int>(count);
  return true;
}

// The oldest buffer that was fetched, or none, becomes the current one. With the mutex held.
void Scanner::UpdateBufferInfo(RetiredBuffers* toBeDeleted) {
  // The move leaves binfo_ empty, so a buffer that goes to the list is not kept as the spare too.
  // NewBuffer would clear rows that the caller still reads.
  if (binfo_ && toBeDeleted) toBeDeleted->push_back(std::move(binfo_));
  // The reader of a stream counts on getting the memory back.
  if (binfo_ && !streamsConsumer_) spare_ = std::move(binfo_);
  binfo_.reset();
  rowIterator_ = 0;
  if (fetched_.empty()) return;
  binfo_ = std::move(fetched_.front());
  fetched_.pop_front();
  fetcherBufferSize_ -= binfo_->size();
}

// A fetch without hooks leaves the rows unmade. They are made here without the mutex, so a fetch
// is not held up meanwhile.
void Scanner::PopulateCurrentBuffer() {
  if (!binfo_ || !binfo_->rows.empty()) return;
  binfo_->PopulateFetchedRows(inode_.get(), {}, shouldDecompress_);
}

// Takes replies until one has a wanted row or the scan ends. `wanted` is a copy, because the
// callback form of Next returns while this may still run.
Task<int> Scanner::ReadRows(Op& op, Wanted wanted) {
  do {
    Lock lock(fetchMutex_);
    // While a fetch has the turn the reader waits for it; otherwise it takes the turn and fetches
    // itself. All is checked anew after a wait, for that fetch may have brought an error or no
    // rows.
    while (fetched_.empty() && fetchererr_ == 0 && (fetchScheduled_ || !cursor_.finished())) {
      if (fetchScheduled_) {
        // Tells the background fetch to ask for the next reply before it wakes this reader.
        readerWaits_ = true;
        const int stopped = co_await WaitUnlessStopped(op, fetchEnded_, lock);
        readerWaits_ = false;
        if (stopped != 0) co_return stopped;
        continue;
      }
      fetchScheduled_ = true;
      lock.unlock();
      const int err = co_await Fetch(op, nullptr, nullptr);
      lock.lock();
      EndTurn(err);
    }
    // An error goes before replies that still wait in the list. They stay there, and are read once
    // setFetchererr(0) has cleared it.
    if (fetchererr_ != 0 || fetched_.empty()) co_return fetchererr_;
    UpdateBufferInfo(wanted.toBeDeleted);
    const bool fetchesAhead = cursor_.isLong() && !fetchScheduled_ && MayFetch() &&
                              !(wanted.isAsync && ClientSettings().scanDisableBackgroundFetch);
    // The turn is taken under the same lock as the check, or another thread could begin a fetch in
    // between. FetchInBackground counts on having it and gives it back at the end.
    fetchScheduled_ |= fetchesAhead;
    lock.unlock();
    if (fetchesAhead) FetchInBackground(op.hasBlockingRules());
    PopulateCurrentBuffer();
  } while (!ProcessRows(wanted));
  co_return 0;
}

int Scanner::Next(int numRows, ScannedRow* srows, int* retRows, RetiredBuffers* toBeDeleted) {
  const Wanted wanted{numRows, srows, retRows, toBeDeleted, /*isAsync=*/false};
  // Rows at hand are served even if a fetch has failed meanwhile. This also zeroes *retRows, so
  // the error returns below leave a count of 0.
  if (ProcessRows(wanted)) return 0;
  if (!inode_) return EBADF;
  Op op(inode_->client(), asker_);
  return op.Wait(ReadRows(op, wanted));
}

int Scanner::Next(int numRows, std::span<const ScannedRow>* rows) {
  int count;
  const int err = Next(numRows, nullptr, &count);
  *rows = {};
  // The iterator is already behind the rows: at 30 after a count of 10, the span starts at 20.
  if (count > 0) *rows = {&binfo_->rows[rowIterator_ - count], static_cast<size_t>(count)};
  return err;
}

void Scanner::Next(int numRows, ScannedRow* srows, int* retRows, RetiredBuffers* toBeDeleted,
                   CallbackFunc cb, void* cbarg) {
  const Wanted wanted{numRows, srows, retRows, toBeDeleted, /*isAsync=*/true};
  if (ProcessRows(wanted)) return cb(cbarg, 0);
  if (!inode_) return cb(cbarg, EBADF);
  Op& op = Ready(readOp_);
  op.Start(MyQueueOr(home_), ReadRows(op, wanted), cb, cbarg);
}

void Scanner::SetNextRowLocked(StringRef key) {
  std::lock_guard lock(fetchMutex_);
  nextRow_ = key;
  hasNextRow_ = !key.empty();
}

int Scanner::GetRowFromBuffer(ScannedRow** row, int32_t* memoryFreed, RetiredBuffers* toBeDeleted) {
  int err = 0;
  // Read before the buffer is replaced, so that it is the charge of the reply left behind, not of
  // the one taken up.
  if (memoryFreed) *memoryFreed = HasMoreRows() ? 0 : CurrentBufferMemUsage();
  if (!HasMoreRows()) {
    Lock lock(fetchMutex_);
    err = fetchererr_;
    UpdateBufferInfo(toBeDeleted);
    lock.unlock();
    PopulateCurrentBuffer();
  }
  *row = HasMoreRows() ? &binfo_->rows[rowIterator_] : nullptr;
  return err;
}

// ---- Closing

Task<int> Scanner::Shut(Driver& op) {
  Lock lock(fetchMutex_);
  // From here on FindTablet gives a running fetch no further tablet, and the fetch in the
  // background sees its stop flag set.
  closing_ = true;
  if (fetchScheduled_) {
    lock.unlock();
    WakeSleepers();
    lock.lock();
  }
  while (fetchScheduled_) (void)co_await fetchEnded_.Wait(op, lock);
  // Freed only when nobody has the turn, because a fetch that is ending may still add a reply.
  binfo_.reset();
  spare_.reset();
  fetched_.clear();
  fetcherBufferSize_ = 0;
  lock.unlock();
  inode_.Reset();
  co_return 0;
}

int Scanner::Close() {
  if (!inode_) return 0;
  Driver thread;
  return thread.Wait(Shut(thread));
}

void Scanner::CloseAsync(CallbackFunc cb, void* cbarg) {
  if (!inode_) return cb(cbarg, 0);
  Op& op = Ready(readOp_);
  op.Start(MyQueueOr(home_), Shut(op), cb, cbarg);
}

// ---- Questions

int Scanner::fetchererr() const {
  std::lock_guard lock(fetchMutex_);
  return fetchererr_;
}

void Scanner::setFetchererr(int err) {
  std::lock_guard lock(fetchMutex_);
  // A failed request does not move the cursor on, so after a 0 the scan asks again from where it
  // stood, or from a later next row.
  fetchererr_ = err;
}

bool Scanner::NeedsRefill() const {
  std::lock_guard lock(fetchMutex_);
  return HasRoom();
}

bool Scanner::HasFetchedBuffers() const {
  std::lock_guard lock(fetchMutex_);
  return !fetched_.empty();
}

int32_t Scanner::MemoryUsage() const {
  std::lock_guard lock(fetchMutex_);
  // The reader replaces its buffer with the mutex held, so its charge can be read here from any
  // thread. The spare buffer is not counted.
  size_t usage = CurrentBufferMemUsage();
  for (const auto& buffer : fetched_) usage += buffer->totalMemUsage;
  return static_cast<int32_t>(std::min<size_t>(usage, INT32_MAX));
}

int Scanner::nemptyscans() const {
  std::lock_guard lock(fetchMutex_);
  return cursor_.nemptyscans();
}

int Scanner::expectedSize() const {
  std::lock_guard lock(fetchMutex_);
  return cursor_.expectedSize();
}

std::span<RpcBinding* const> Scanner::lastBindings() const {
  std::lock_guard lock(fetchMutex_);
  return lastBindings_;
}

uint64_t Scanner::clientId() const {
  std::lock_guard lock(fetchMutex_);
  return cursor_.request().clientid();
}

uint64_t Scanner::consumerId() const {
  std::lock_guard lock(fetchMutex_);
  return cursor_.request().consumerid();
}

void Scanner::CopyScanRequest(ScanRequest* request) const {
  std::lock_guard lock(fetchMutex_);
  *request = cursor_.request();
}

}  // namespace kivo::fs
