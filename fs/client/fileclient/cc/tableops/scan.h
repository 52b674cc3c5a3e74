// Scans whose rows go into a front end's result objects.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/scanner/scanner.h"
#include "fs/client/fileclient/cc/tableops/requests.h"

namespace kivo::fs {

// A scanner that reads in the calling thread's name, and has sent nothing yet. Null, and *err if
// given, when that user can't be named. It keeps nothing of the request.
std::unique_ptr<Scanner> apiCommonGetScanner(ApiCommonScan* scan, Inode& table, int* err = nullptr);

// Fills the first *retRows results, and leaves the others for the next batch. None, and 0, at the
// end. The errors are those of Scanner::Next, with EAGAIN for a JSON table that refuses the scan,
// and that of parseScannedRow: the rows before that one are counted, those from it on are lost, so
// the caller must not go on.
[[nodiscard]] int apiCommonScanNext(std::span<ApiCommonResult* const> kivoResults, Scanner& scanner,
                                    int* retRows);

// Serves one batch at a time.
struct ClientScanWA {
  bool decodeFailed = false;  // for the callback: its error is a row's, and not the fetch's

  std::span<ApiCommonResult* const> kivoResults;
  Scanner* scanner = nullptr;
  int* retRows = nullptr;
  CallbackFunc cb = nullptr;
  void* cbarg = nullptr;
  std::vector<ScannedRow> rowdata;
  ParsedRow parsedRow;
};

// The same without waiting. All it is given stays until the callback, which comes where that of
// Scanner::Next does: maybe before this returns.
void apiCommonAsyncScan(std::span<ApiCommonResult* const> kivoResults, Scanner& scanner,
                        int* retRows, CallbackFunc cb, void* cbarg, ClientScanWA* wa);

}  // namespace kivo::fs
