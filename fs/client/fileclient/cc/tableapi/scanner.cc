/*
 * Runs a table scan for C callers as a chain of asynchronous steps. Setters fill in the
 * description until the first successful step opens the table and makes the Scanner; after that
 * they are refused. Next claims the handle through inFlight_ and queues it, doWork asks for rows,
 * and once ScanCB has reported them doWork wraps them in result handles and calls back. Destroy
 * claims the same flag, closes the Scanner and ends in End, which frees the handle. Each step or
 * destroy is counted on the client until operationFlushed.
 */
#include "fs/client/fileclient/cc/tableapi/scanner.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/crew.h"
#include "fs/client/fileclient/cc/tableapi/result.h"
#include "fs/common/trace/security_log.h"
#include "include/kivo/hb.h"

namespace kivo::fs {

constexpr uint32_t kMostRowsOfAStep = 100;

// The number of the scanner whose callback this thread runs. It is taken from here when that asks
// for more.
static thread_local uint64_t t_calledBack = 0;

// Spreads the work over the file queues in turn: with 4 of them, the first calls add 1, 2, 3 and
// then 0 to the base.
uint32_t GetDBAsyncWorkQid() {
  static std::atomic<uint64_t> turn = 0;
  return ClientCpuQYorm1 + ++turn % KivoThreadPool::NumFileQueues();
}

// Hands the Scanner out through the parameter and does not touch scanner_, because a set scanner_
// is what marks the scan as begun.
int KivoDBScanHandle::SetUp(std::unique_ptr<Scanner>* scanner) {
  std::string mapped;
  StringRef path;
  if (int err = MapTableName(kivoScan.tableName, &mapped, &path)) return err;
  if (int err = pelqClient_->pelqConn->getKivoTableInode(path, &pelqInode_)) {
    KTRACE(LibHdfsApi, Err, "Could not open table %s.", NameText(kivoScan.tableName).c_str());
    return err;
  }
  if (int err = populate_family_ids(*pelqInode_, &kivoScan.rowConstraint)) return err;
  return AsUser(pelqInode_->user, *pelqInode_->kivClient, [&] {
    *scanner = apiCommonGetScanner(&kivoScan, *pelqInode_->inode);
    if (*scanner) return 0;
    KTRACE(LibHdfsApi, Err, "Failed to create scanner for table %s",
           NameText(kivoScan.tableName).c_str());
    return PELQ_ERR_NO_SCANNER;
  });
}

// A first step that is refused leaves nothing behind, so its description may still be changed.
int KivoDBScanHandle::Begin() {
  if (int err = pelqClient_->pelqConn->CheckUser()) {
    KTRACE(LibHdfsApi, Err, "Unable to set the thread user: %s(%d)", STRERROR(err), err);
    return err;
  }
  std::unique_ptr<Scanner> made;
  if (int err = scanner_ ? 0 : SetUp(&made)) return err;
  // Counts the step on the client, to be undone by operationFlushed in doWork. It comes after the
  // other steps that can fail, so none of them has a count to give back, and before scanner_ is
  // set, so ENOBUFS leaves the scan not begun.
  if (!pelqClient_->enqueueAsyncOp(/*failIfQueueFull=*/true)) return ENOBUFS;
  if (made) scanner_ = std::move(made);
  return 0;
}

int KivoDBScanHandle::Next(hb_scanner_cb cb, void* context) {
  // The exchange tests and claims in one move, so of two threads only one gets on. The refused one
  // must not clear the flag, which belongs to the step under way.
  if (int err = Refuse({{inFlight_.exchange(true), kInProgress}})) return err;
  if (int err = Guarded([this] { return Begin(); })) {
    inFlight_ = false;
    return err;
  }
  scanNextCb_ = cb;
  userContext_ = context;
  hasAsked_ = false;
  // In this scanner's own callback, clearing the number is the whole signal: doWork sees it once
  // the callback has returned and queues the step itself. Queuing here could run the next step on
  // another thread while the callback is still busy.
  if (t_calledBack == number_) {
    t_calledBack = 0;  // the step follows the callback, without a change of thread
  } else {
    KivoThreadPool::EnqueueHighPriHandle(this);
  }
  return 0;
}

// Whether the rows are there. If not, the handle runs again when they are.
bool KivoDBScanHandle::Fetch() {
  hasAsked_ = true;
  retRows_ = 0;
  // A failed fetch is not final: the error is cleared in the Scanner as well, so this step can try
  // again.
  if (std::exchange(scanErr_, 0) != 0) scanner_->setFetchererr(0);
  // Rows that were lost cannot be fetched again, so the scan must not go on past the gap. With
  // retRows_ at 0, TakeRows reports the same error at each later step.
  if (lostRows_ != 0) return true;

  scanErr_ = Guarded([&] {
    kivoResults_.resize(std::min(kivoScan.maxRows, kMostRowsOfAStep));
    scanWA_.rowdata.resize(kivoResults_.size());
    toFill_.clear();
    // Rows handed out in the last step were moved away and are made anew; unused ones are filled
    // again. kivoResults_ owns them while toFill_ lends them to the fetch.
    for (std::unique_ptr<KivoCResult>& row : kivoResults_) {
      if (!row) row = std::make_unique<KivoCResult>();
      row->nsName = kivoScan.nsName;  // copied with the row's bytes
      row->tableName = kivoScan.tableName;
      toFill_.push_back(row.get());
    }
  });
  if (scanErr_ != 0) return true;
  // One hold is for this call and one for ScanCB; whoever lets go last carries on. If ScanCB runs
  // before apiCommonAsyncScan returns, the count goes 2, 1 and then 0 here, and doWork continues
  // at once. Otherwise it reaches 1 here and ScanCB queues the handle. Without the second hold,
  // another thread could use or free the handle before the call has returned.
  holders_ = 2;
  apiCommonAsyncScan(toFill_, *scanner_, &retRows_, &ScanCB, this, &scanWA_);
  return --holders_ == 0;
}

// A decoding failure goes to lostRows_, which ends the scan for good; other errors go to scanErr_,
// which the next step clears. After letting go without being last, this must not touch the handle
// again.
void KivoDBScanHandle::ScanCB(void* handle, int err) {
  auto* self = static_cast<KivoDBScanHandle*>(handle);
  (self->scanWA_.decodeFailed ? self->lostRows_ : self->scanErr_) = err;
  if (--self->holders_ == 0) KivoThreadPool::EnqueueHighPriHandle(self);
}

// An error comes with no rows, so after good ones it waits for the next step.
int KivoDBScanHandle::TakeRows(std::vector<hb_result_t>* results) {
  if (scanErr_ != 0) return scanErr_;
  Inode& table = *pelqInode_->inode;
  const int err = Guarded([&] {
    // With the room reserved, push_back cannot throw and leak a new handle. The extra place keeps
    // data() from being null when there are no rows.
    results->reserve(retRows_ + 1);
    if (int failed = retRows_ > 0 ? ActFor(pelqInode_->user, *pelqInode_->kivClient) : 0) {
      return failed;
    }
    for (std::unique_ptr<KivoCResult>& row : std::span(kivoResults_).first(retRows_)) {
      row->schemaVn = table.schemaVersion();
      // Rows before the failure are still delivered: if the third of 5 fails, this step gives two
      // with code 0, and the next gives the error alone.
      if (int failed = row->populateFamilyNames(table, &schema_)) return failed;
      results->push_back(new KivoDBResultHandle(pelqInode_, std::move(row)));
    }
    return 0;
  });
  if (err != 0) lostRows_ = err;
  return results->empty() ? lostRows_ : 0;
}

void KivoDBScanHandle::LogFailure(int err) const {
  static auto& throttle = *new ThrottledLog;
  const std::string table = NameText(kivoScan.tableName);
  // EAGAIN is logged as information and throttled across all scanners, with the number of hits;
  // other errors are logged each time.
  if (int hits; err != EAGAIN) {
    KTRACE(LibHdfsApi, Err, "Failed to scan rows of table %s. err=%s(%d)", table.c_str(),
           STRERROR(err), err);
  } else if (throttle.Pass(NowMillis(), &hits)) {
    KTRACE(Global, Info, "Failed to scan rows of table %s. err=%s(%d)%s", table.c_str(),
           STRERROR(err), err, hits ? (" hit " + std::to_string(hits) + " times").c_str() : "");
  }
}

void KivoDBScanHandle::doWork() {
  // A step comes here once to fetch and, if the rows were not there yet, again from ScanCB. After
  // a false Fetch the handle may already be running on another thread, so nothing more is read.
  if (!hasAsked_ && !Fetch()) return;
  std::vector<hb_result_t> results;
  const int err = TakeRows(&results);
  if (err != 0) LogFailure(err);
  // The next scanner of this connection finds the table that has its name now.
  if (err == ESTALE) pelqClient_->pelqConn->expireInode(pelqInode_);
  // Copied because, once inFlight_ is false, the callback or another thread may start a step that
  // overwrites these fields, or destroy the handle. The flag has to fall before the callback, or a
  // Next made inside it would be refused.
  const auto [cb, client, context] = std::tuple(scanNextCb_, pelqClient_, userContext_);
  inFlight_ = false;
  t_calledBack = number_;
  cb(err, this, err == 0 ? results.data() : nullptr, results.size(), context);
  // Zero here means that the callback asked for more. That step holds inFlight_, which keeps
  // Destroy out, so `this` is still alive for the queuing below; in the other case the handle may
  // be gone, and only the copied client is used.
  const bool goesOn = !std::exchange(t_calledBack, 0);
  client->operationFlushed({});
  if (goesOn) KivoThreadPool::EnqueueHighPriFromJob(this);
}

int KivoDBScanHandle::Destroy(hb_scanner_destroy_cb cb, void* context) {
  // Never given back after success, so no step or second destroy can start on a handle that is
  // ending.
  if (inFlight_.exchange(true)) {
    KTRACE(LibHdfsApi, Warn, "%s", kInProgress);
    return EINVAL;
  }
  scanDestroyCb_ = cb;
  userContext_ = context;
  (void)pelqClient_->enqueueAsyncOp(/*failIfQueueFull=*/false);  // so it is not refused
  const auto close = [](void* handle, int) {
    Scanner* scanner = static_cast<KivoDBScanHandle*>(handle)->scanner();
    scanner ? scanner->CloseAsync(&destroyAsyncCB, handle) : destroyAsyncCB(handle, 0);
  };
  GlobalDispatch::ExecuteAt(GetDBAsyncWorkQid(), close, this, 0, &globWA_);
  return 0;
}

// The callback is free to wait: this queue is not, and the pools' threads may all be in callbacks
// that wait for this one. Only where no more threads can start does the queue run it.
void KivoDBScanHandle::destroyAsyncCB(void* handle, int err) {
  static auto& crew = *new LateCrew("ScanEnd");
  const size_t threads =
      std::clamp<size_t>(ClientSettings().highPriThreadPoolThreads, 2, Crew::kMost);
  crew.HasThreads(threads) ? crew.Add({&End, handle, err}) : End(handle, err);
}

void KivoDBScanHandle::End(void* handle, int err) {
  std::unique_ptr<KivoDBScanHandle> self(static_cast<KivoDBScanHandle*>(handle));
  if (err != 0) KTRACE(LibHdfsApi, Err, "Failed to close the scanner: %s(%d)", STRERROR(err), err);
  self->pelqInode_.reset();
  if (self->scanDestroyCb_) self->scanDestroyCb_(err, handle, self->userContext_);

  // The client's destroy may call back next, and others' ends must not wait for that.
  struct Ended final : ClientAsyncHandle {
    void doWork() override {
      client->operationFlushed({});
      delete this;
    }
    std::shared_ptr<KivoDBClientHandle> client;
  };
  auto* ended = new Ended;
  ended->client = self->pelqClient_;
  // The handle is freed before the client's count falls, so a client whose destroy waits for its
  // operations cannot finish while the scanner still exists. Ended holds the client until then.
  self.reset();
  KivoThreadPool::EnqueueHighPriHandle(ended);
}

namespace {

constexpr char kNoScanner[] = "scanner handle is NULL";

KivoDBScanHandle& ScanHandle(pelq_scanner_t scanner) {
  return *static_cast<KivoDBScanHandle*>(scanner);
}

// Changes the description of a scan that has not begun.
template <class Work>
int32_t Describe(pelq_scanner_t scanner, RefusalList refusals, Work work) {
  // Checked on its own first, since the last check below reads the handle while its arguments are
  // being built.
  if (int err = Refuse({{!scanner, kNoScanner}})) return err;
  if (int err = Refuse(refusals)) return err;
  return Checked({{ScanHandle(scanner).scanner() != nullptr,
                   "Cannot modify the scanner object after scan has started."}},
                 [&] { return work(ScanHandle(scanner).kivoScan); });
}

// Stores only the address and length, so the caller's bytes must stay in place and unchanged for
// as long as the scan uses them.
int32_t SetBytes(pelq_scanner_t scanner, StringRef KivoCScan::* field, const void* bytes,
                 size_t length, const char* isNull, const char* isEmpty) {
  return Describe(scanner, {{!bytes, isNull}, {length == 0, isEmpty}},
                  [&](KivoCScan& scan) { scan.*field = Bytes(bytes, length); });
}

}  // namespace
}  // namespace kivo::fs

int32_t kivo::db::pelq_scanner_next_old(pelq_scanner_t scanner, hb_scanner_cb cb, void* extra) {
  return pelq_scanner_next(scanner, cb, extra);
}

int32_t kivo::db::pelq_scanner_destroy_old(pelq_scanner_t scanner, hb_scanner_destroy_cb cb,
                                           void* extra) {
  return pelq_scanner_destroy(scanner, cb, extra);
}

using namespace kivo::fs;

extern "C" {

// Opens nothing yet: a wrong table or family name shows only at the first pelq_scanner_next.
KIVO_EXPORT int32_t pelq_scanner_create(pelq_client_t client, pelq_scanner_t* scanner) {
  return Checked({{!client, "client handle is NULL"}, {!scanner, "scanner pointer is NULL"}}, [&] {
    *scanner = new KivoDBScanHandle(*static_cast<KivoDBClientHandle*>(client));
  });
}

KIVO_EXPORT int32_t pelq_scanner_set_table(pelq_scanner_t scanner, const char* name,
                                           size_t length) {
  return SetBytes(scanner, &KivoCScan::tableName, name, length, "table name is NULL",
                  "table name len is 0");
}

KIVO_EXPORT int32_t pelq_scanner_set_namespace(pelq_scanner_t scanner, const char* name,
                                               size_t length) {
  return SetBytes(scanner, &KivoCScan::nsName, name, length, "namespace is NULL",
                  "namespace name len is 0");
}

KIVO_EXPORT int32_t pelq_scanner_set_start_row(pelq_scanner_t scanner, const byte_t* row,
                                               size_t length) {
  return SetBytes(scanner, &KivoCScan::startKey, row, length, "start row is NULL",
                  "start row len is 0");
}

KIVO_EXPORT int32_t pelq_scanner_set_end_row(pelq_scanner_t scanner, const byte_t* row,
                                             size_t length) {
  return SetBytes(scanner, &KivoCScan::stopKey, row, length, "stop row is NULL",
                  "stop row len is 0");
}

KIVO_EXPORT int32_t pelq_scanner_add_column(pelq_scanner_t scanner, const byte_t* family,
                                            size_t familyLen, const byte_t* qualifier,
                                            size_t qualLen) {
  return Describe(scanner, {{!family, "family is NULL"}}, [&](KivoCScan& scan) {
    scan.rowConstraint.addColumn(Bytes(family, familyLen), Bytes(qualifier, qualLen));
  });
}

KIVO_EXPORT int32_t pelq_scanner_set_filter(pelq_scanner_t scanner, const byte_t* filter,
                                            int32_t length) {
  return Describe(scanner, {}, [&](KivoCScan& scan) {
    // A negative length passes a null text of length 0, whatever `filter` points to.
    const int err = ParseFilterText(length < 0 ? nullptr : reinterpret_cast<const char*>(filter),
                                    std::max(length, 0), &scan.filtSer);
    if (err != 0) KTRACE(ApiCommon, Err, "Could not serialize filter string");
    return err;
  });
}

KIVO_EXPORT int32_t pelq_scanner_set_num_versions(pelq_scanner_t scanner, uint32_t versions) {
  return Describe(scanner, {}, [&](KivoCScan& scan) {
    scan.rowConstraint.setNumVersions(static_cast<int32_t>(versions));
  });
}

// The sign survives both conversions: -1 becomes 4294967295 and is turned back into -1 for
// setNumVersions.
KIVO_EXPORT int32_t hb_scanner_set_num_versions(hb_scanner_t scanner, int8_t versions) {
  return pelq_scanner_set_num_versions(scanner, static_cast<uint32_t>(int32_t{versions}));
}

KIVO_EXPORT int32_t pelq_scanner_set_timestamp(pelq_scanner_t scanner, int64_t ts) {
  return Describe(scanner, {{ts < 0, kNegativeTime}, {ts == INT64_MAX, kTimeTooLarge}},
                  [&](KivoCScan& scan) { scan.rowConstraint.setTimeStamp(ts); });
}

KIVO_EXPORT int32_t pelq_scanner_set_timerange(pelq_scanner_t scanner, int64_t min, int64_t max) {
  return Describe(scanner,
                  {{min < 0, "min timestamp cannot be negative"},
                   {max < 0, "max timestamp cannot be negative"},
                   {min >= max, "max timestamp cannot be <= min timestamp"}},
                  [&](KivoCScan& scan) { scan.rowConstraint.setTimeRange(min, max); });
}

KIVO_EXPORT int32_t pelq_scanner_set_num_max_rows(pelq_scanner_t scanner, uint32_t rows) {
  // A step without rows would read as the end.
  return Describe(scanner, {},
                  [&](KivoCScan& scan) { scan.maxRows = rows != 0 ? rows : kMostRowsOfAStep; });
}

KIVO_EXPORT int32_t hb_scanner_set_num_max_rows(hb_scanner_t scanner, size_t rows) {
  return pelq_scanner_set_num_max_rows(scanner, static_cast<uint32_t>(rows));
}

KIVO_EXPORT int32_t pelq_scanner_set_next_row(pelq_scanner_t scanner, const byte_t* row,
                                              size_t length) {
  // Unlike the setters, this needs a scan that has begun. The list is evaluated in full before
  // Checked sees it, so the last entry has to test `scanner` again.
  return Checked({{!scanner, kNoScanner},
                  {!row, "next row is NULL"},
                  {length == 0, "next row len is 0"},
                  {scanner && !ScanHandle(scanner).scanner(), "scanner in scanner handle is NULL"}},
                 [&] { ScanHandle(scanner).scanner()->SetNextRowLocked(Bytes(row, length)); });
}

KIVO_EXPORT int32_t pelq_scanner_next(pelq_scanner_t scanner, hb_scanner_cb cb, void* extra) {
  return Started(
      cb, {{!scanner, kNoScanner}}, [&] { return ScanHandle(scanner).Next(cb, extra); },
      [&](int err) { cb(err, scanner, nullptr, 0, extra); });
}

KIVO_EXPORT int32_t pelq_scanner_destroy(pelq_scanner_t scanner, hb_scanner_destroy_cb cb,
                                         void* extra) {
  const int err =
      Checked({{!scanner, kNoScanner}}, [&] { return ScanHandle(scanner).Destroy(cb, extra); });
  // Failures are reported only here, as the return value is 0 either way. After a refusal because
  // a step is under way, the handle still exists and has to be destroyed later.
  if (err != 0 && cb) cb(err, scanner, extra);
  return 0;
}

// The version count and row limit are not aliased, because their hb_ forms take other integer
// types and are functions of their own above.
KIVO_ALIAS(hb_scanner_create, pelq_scanner_create);
KIVO_ALIAS(hb_scanner_next, pelq_scanner_next);
KIVO_ALIAS(hb_scanner_destroy, pelq_scanner_destroy);
KIVO_ALIAS(hb_scanner_set_table, pelq_scanner_set_table);
KIVO_ALIAS(hb_scanner_set_namespace, pelq_scanner_set_namespace);
KIVO_ALIAS(hb_scanner_set_start_row, pelq_scanner_set_start_row);
KIVO_ALIAS(hb_scanner_set_end_row, pelq_scanner_set_end_row);
KIVO_ALIAS(hb_scanner_set_filter, pelq_scanner_set_filter);
KIVO_ALIAS(hb_scanner_add_column, pelq_scanner_add_column);
KIVO_ALIAS(hb_scanner_set_timestamp, pelq_scanner_set_timestamp);
KIVO_ALIAS(hb_scanner_set_timerange, pelq_scanner_set_timerange);

}  // extern "C"
