/*
 * Moves rows from a Scanner into the result objects of a front end, waiting for them or by
 * callback. A scan request is first turned into a Scanner; after that each batch runs through
 * BeginBatch, Scanner::Next and EndBatch, so both forms count rows and translate errors alike. The
 * state of a batch is a ClientScanWA, which lives on the stack in the waiting form and belongs to
 * the caller in the other.
 */
#include "fs/client/fileclient/cc/tableops/scan.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/inode/inode.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/common/errors.h"
#include "fs/common/trace/security_log.h"

namespace kivo::fs {
namespace {

// A caller of the callback form asks again at once, so these come in floods.
void LogBusy(size_t numRows) {
  // Not deleted, so threads that still run while the process exits can use it.
  static auto* throttle = new ThrottledLog;
  int hits;
  if (!throttle->Pass(NowMillis(), &hits)) return;
  if (hits == 0) {
    KTRACE(Global, Info, "Scanner failed to get %zu rows error = %d\n", numRows, EAGAIN);
  } else {
    KTRACE(Global, Info, "Scanner failed to get %zu rows error = %d hit %d times\n", numRows,
           EAGAIN, hits);
  }
}

// For a JSON table EINVAL of either sign becomes EAGAIN, and is not logged. Otherwise the code
// stays as it is, and a set wa.cb, which the waiting form lacks, selects the throttled log for
// EAGAIN.
int FetchFailed(const ClientScanWA& wa, int err) {
  const Inode* table = wa.scanner->inode();
  if (table && table->json() && (err == EINVAL || err == -EINVAL)) return EAGAIN;
  if (err == EAGAIN && wa.cb) {
    LogBusy(wa.kivoResults.size());
  } else {
    KTRACE(ApiCommon, Err, "Scanner failed to get %zu rows error = %d", wa.kivoResults.size(), err);
  }
  return err;
}

// A row that carries an error is not parsed. Running out of memory becomes a code here, so that it
// reaches a callback caller like other errors.
int DecodeRow(ApiCommonResult& result, const ScannedRow& row, ParsedRow& scratch, bool isJson) {
  try {
    return row.err != 0 ? row.err : result.parseScannedRow(row, scratch, isJson);
  } catch (const std::bad_alloc&) {
    return ENOMEM;
  }
}

int DecodeRows(ClientScanWA& wa, std::span<const ScannedRow> rows) {
  const Inode& table = *wa.scanner->inode();
  const bool isJson = table.json();
  const SlowTimer timer;
  // The bound is the count that the fetch stored, not the size of `rows`, which may be longer.
  for (int i = 0; i < *wa.retRows; ++i) {
    const int err = DecodeRow(*wa.kivoResults[i], rows[i], wa.parsedRow, isJson);
    if (err == 0) continue;
    // If row 3 of 10 fails, the count becomes 3: results 0 to 2 are good, and rows 3 to 9 are
    // given up.
    KTRACE(ApiCommon, Err, "Decoder failed for table %s, row # %d", table.name().c_str(), i);
    *wa.retRows = i;
    wa.decodeFailed = true;
    return err;
  }
  if (const long millis = timer.Slow()) {
    KTRACE(ApiCommon, Err, "Scan() decoding for table %s with fid %s, numRows %d, took %ld ms",
           table.name().c_str(), table.primaryFid_.Text().c_str(), *wa.retRows, millis);
  }
  return 0;
}

// Has to run before the fetch, which writes the count and may call back at once. The flag is
// cleared because a ClientScanWA is used for batch after batch.
void BeginBatch(ClientScanWA& wa, std::span<ApiCommonResult* const> results, Scanner& scanner,
                int* retRows) {
  wa.decodeFailed = false;
  wa.kivoResults = results;
  wa.scanner = &scanner;
  wa.retRows = retRows;
  *retRows = 0;
}

int EndBatch(ClientScanWA& wa, int err, std::span<const ScannedRow> rows) {
  return err != 0 ? FetchFailed(wa, err) : DecodeRows(wa, rows);
}

void apiCommonScanNextCB(void* arg, int err) {
  ClientScanWA& wa = *static_cast<ClientScanWA*>(arg);
  // The user's callback comes last, and nothing touches wa after it: it may already have started
  // the next batch there.
  wa.cb(wa.cbarg, EndBatch(wa, err, wa.rowdata));
}

}  // namespace

std::unique_ptr<Scanner> apiCommonGetScanner(ApiCommonScan* scan, Inode& table, int* err) {
  auto scanner = std::make_unique<Scanner>();
  RowConstraint selection;
  // What is taken from the request is given back to it on every path, the keys not before Init has
  // used them, and also when Init fails.
  if (ApiCommonRowConstraint* constraint = scan->getRowConstraint()) {
    constraint->encodeRowConstraintMsg(&selection, table.json(), table.skarel());
    scan->releaseRowConstraint(constraint);
  }
  const FilterMsg* filter = scan->getFilterMsg();
  if (filter) scanner->set_filter(*filter);
  scan->releaseFilterMsg(filter);

  const StringRef startKey = scan->getStartKey();
  const StringRef stopKey = scan->getStopKey();
  const int failed = scanner->Init(
      table, startKey, stopKey, selection,
      {.shouldFlush = scan->getShouldFlush(), .shouldDecompress = scan->getShouldDecompress()});
  scan->releaseStartKey();
  scan->releaseStopKey();
  if (err) *err = failed;
  if (failed == 0) return scanner;
  KTRACE(ApiCommon, Err, "Failed to init scanner for table %s, error = %s(%d)",
         table.name().c_str(), STRERROR(failed), failed);
  return nullptr;
}

int apiCommonScanNext(std::span<ApiCommonResult* const> kivoResults, Scanner& scanner,
                      int* retRows) {
  ClientScanWA wa;
  BeginBatch(wa, kivoResults, scanner, retRows);
  std::span<const ScannedRow> rows;
  const int err = scanner.Next(static_cast<int>(kivoResults.size()), &rows);
  *retRows = static_cast<int>(rows.size());
  return EndBatch(wa, err, rows);
}

void apiCommonAsyncScan(std::span<ApiCommonResult* const> kivoResults, Scanner& scanner,
                        int* retRows, CallbackFunc cb, void* cbarg, ClientScanWA* wa) {
  BeginBatch(*wa, kivoResults, scanner, retRows);
  // Grows to the largest batch so far and does not shrink, so later batches reuse the rows.
  wa->rowdata.resize(std::max(wa->rowdata.size(), kivoResults.size()));
  // Both must be set before Next, whose callback may run before it returns.
  wa->cb = cb;
  wa->cbarg = cbarg;
  scanner.Next(static_cast<int>(kivoResults.size()), wa->rowdata.data(), retRows, nullptr,
               &apiCommonScanNextCB, wa);
}

}  // namespace kivo::fs
