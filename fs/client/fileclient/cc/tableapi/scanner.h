// A scan in a caller's hands.
//
// A step runs on the pool of high priority: it asks the Scanner for rows, and hands them out at
// once if they were fetched ahead, else in a second run after the fetch. A queue closes the scan.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/tableapi/operation.h"
#include "fs/client/fileclient/cc/tableops/scan.h"
#include "fs/client/fileclient/cc/tablerows/get.h"
#include "fs/common/guid.h"
#include "fs/queues/dispatch.h"

namespace kivo::fs {

// What is to be scanned. It borrows its keys and names.
class KivoCScan final : public ApiCommonScan {
 public:
  KivoCScan() { rowConstraint.setNumVersions(1); }

  KivoCRowConstraint* getRowConstraint() override { return &rowConstraint; }
  const FilterMsg* getFilterMsg() override { return filtSer ? filtSer->getFilterMsg() : nullptr; }
  StringRef getStartKey() override { return startKey; }
  StringRef getStopKey() override { return stopKey; }
  bool getShouldFlush() override { return true; }
  bool getShouldDecompress() override { return false; }

  StringRef tableName;
  StringRef nsName;
  StringRef startKey;
  StringRef stopKey;
  KivoCRowConstraint rowConstraint;
  uint32_t maxRows = 32768;
  std::unique_ptr<FilterSerializer> filtSer;
};

// The client's queues, in turn.
uint32_t GetDBAsyncWorkQid();

// Its caller's, but from a call until just before the callback the library's.
class KivoDBScanHandle final : public KivoDBHandle {
 public:
  explicit KivoDBScanHandle(KivoDBClientHandle& client)
      : KivoDBHandle(PELQ_HANDLE_TYPE::OP), pelqClient_(client.shared_from_this()) {}

  // After an error there is no callback. The second ends with the handle's end.
  [[nodiscard]] int Next(hb_scanner_cb cb, void* context);
  [[nodiscard]] int Destroy(hb_scanner_destroy_cb cb, void* context);

  // Null until a step has been taken; from then on the description must not change.
  Scanner* scanner() const { return scanner_.get(); }

  void doWork() override;

  KivoCScan kivoScan;

 private:
  [[nodiscard]] int Begin();
  [[nodiscard]] int SetUp(std::unique_ptr<Scanner>* scanner);
  bool Fetch();
  static void ScanCB(void* handle, int err);
  [[nodiscard]] int TakeRows(std::vector<hb_result_t>* results);
  void LogFailure(int err) const;
  static void destroyAsyncCB(void* handle, int err);
  static void End(void* handle, int err);

  // Its address may be another scanner's before the callback that has ended this one returns.
  const uint64_t number_ = UniqueNumber();
  const std::shared_ptr<KivoDBClientHandle> pelqClient_;
  TableRef pelqInode_;
  std::unique_ptr<Scanner> scanner_;

  std::atomic<bool> inFlight_ = false;
  hb_scanner_cb scanNextCb_ = nullptr;
  hb_scanner_destroy_cb scanDestroyCb_ = nullptr;
  void* userContext_ = nullptr;

  // Of a step. Results that it leaves empty serve the next.
  std::vector<std::unique_ptr<KivoCResult>> kivoResults_;
  std::vector<ApiCommonResult*> toFill_;
  ClientScanWA scanWA_;
  int retRows_ = 0;
  int scanErr_ = 0;
  bool hasAsked_ = false;
  std::atomic<int> holders_ = 0;  // the asking thread and the fetch: the last one goes on

  int lostRows_ = 0;  // why rows were passed but not handed out: no step may hide the gap
  SchemaRef schema_;
  GlobalDispatchWA globWA_;
};

}  // namespace kivo::fs

namespace kivo::db {

// The same as the functions without the suffix.
KIVO_EXPORT int32_t pelq_scanner_next_old(pelq_scanner_t scanner, hb_scanner_cb cb, void* extra);
KIVO_EXPORT int32_t pelq_scanner_destroy_old(pelq_scanner_t scanner, hb_scanner_destroy_cb cb,
                                             void* extra);

}  // namespace kivo::db
