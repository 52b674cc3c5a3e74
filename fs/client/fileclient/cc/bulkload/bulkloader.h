// Loads rows into a table past the servers' put path. The rows are cut into spills, each for one
// tablet; worker threads write them as files in the servers' own format, and have the tablets take
// those over.
//
//   BulkLoader loader;
//   int err = loader.Init(client, table, uuid);
//   ... loader.AppendRow(row), in the order of the keys ...
//   err = loader.FinishBulkLoad();   // 0 only when every row is in the table
//
// Threads that share it take turns, row by row. A table in bulk-load mode, and any JSON table, gets
// a full load, whose spills become segments; another an incremental one, whose spills become
// buckets.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/inode/table_inode.h"
#include "fs/client/fileclient/cc/putbuffer/bulk_load_row.h"

namespace kivo::fs {

class BulkLoadSpill;
class KivClient;

using SpillList = std::deque<std::unique_ptr<BulkLoadSpill>>;

// From the settings: the bytes of memory for one load's spills, and BLflagsPerfStatsEnabled.
uint64_t BLQueueSize();
int BLflags();
inline constexpr int BLflagsPerfStatsEnabled = 1;

class BulkLoader {
 public:
  static constexpr uint32_t MaxNumWorkerThreads = 32;
  static constexpr uint32_t MaxSpillSize = 2 << 20;  // of a full load
  static constexpr uint32_t FullBulkLoadSpillsPerRPC = 16;
  static constexpr uint32_t IncrBulkLoadSpillsPerRPC = 1;

  BulkLoader();
  ~BulkLoader();  // gives up a load that was not finished

  // Once. Client and table stay until the loader is gone. The whole load is done in the name of
  // the calling thread's user. EINVAL also when the table's attributes can't be had.
  [[nodiscard]] int Init(KivClient& client, Inode& table, StringRef uuid = {});

  // Copies a row, and waits while the load holds too much. An error ends the load: EINVAL for a key
  // that does not ascend, and for a family that is unknown or comes twice. Once the load has
  // failed, rows are dropped with 0; FinishBulkLoad tells. EINVAL also after that was called.
  [[nodiscard]] int AppendRow(const BulkLoadRow& brow);

  // Waits for all rows to be imported. Returns the first error of the load.
  [[nodiscard]] int FinishBulkLoad();

  // Ends the workers and frees the spills. What was not imported by then never is.
  void ReleaseMem();

  bool isIncrBulkLoad() const { return isIncrBulkLoad_; }

 private:
  friend class BulkLoadSpill;
  friend class SpillImport;

  // ---- The caller's side

  [[nodiscard]] int TakeRow(const BulkLoadRow& brow);
  [[nodiscard]] int CheckFamilies(const BulkLoadRow& brow, uint64_t* bytes) const;
  [[nodiscard]] int StartSpill(StringRef key, std::unique_ptr<BulkLoadSpill>* spill);
  void AppendToFlushPendingList(std::unique_ptr<BulkLoadSpill> s);
  void JoinWorkers();

  // ---- The workers'

  void WorkerThread();
  void WriteNextSpill(std::unique_lock<std::mutex>& lock);
  void ImportNextSpills(std::unique_lock<std::mutex>& lock);
  void PrintPerfStats();

  // ---- Anybody's

  [[nodiscard]] int FindTablet(StringRef key, TabletRef* tablet);
  void UpdateSavedError(int err);  // keeps the first that is not 0
  int GetSavedError() const { return svderr_; }

  // Constant after Init.
  KivClient* client_ = nullptr;
  Inode* table_ = nullptr;
  SchemaRef schema_;
  std::vector<uint32_t> schemaFamilyIds_;
  SavedIdentity identity_;
  std::string uuid_;
  bool isIncrBulkLoad_ = false;
  uint64_t budget_ = 0;
  uint32_t flushSize_ = 0;        // a spill is closed when it has more bytes
  uint32_t numSpillsToLoad_ = 0;  // with one request
  size_t MaxFlushPendingListSize_ = 0;

  std::mutex callersLock_;  // held in each call after Init, which may wait; guards what follows
  bool isInited_ = false;
  bool gotFirstSpill_ = false;
  std::optional<std::string> prevRowKey_;
  std::unique_ptr<BulkLoadSpill> currentSpill_;
  std::vector<std::thread> workers_;

  std::atomic<int> svderr_ = 0;       // set under the lock
  std::atomic<bool> failed_ = false;  // the same, for threads that sleep

  std::mutex lock_;                                  // a leaf; guards what follows
  std::condition_variable flushPendingListEmptyCV_;  // workers wait for work
  std::condition_variable flushPendingListFullCV_;   // the caller waits for room
  SpillList flushPendingList_;                       // to be written
  SpillList loadPendingList_;                        // to be imported
  uint64_t heldBytes_ = 0;  // of all closed spills, also those that workers have
  uint32_t numActiveRpcs_ = 0;
  bool isEndCalled_ = false;
  uint64_t lastPrintTimeMillis_ = 0;

  // Since they were last printed.
  std::atomic<uint64_t> numCreates_ = 0, totalCreateTimeMillis_ = 0;
  std::atomic<uint64_t> numImportRpcs_ = 0, totalImportRpcTimeMillis_ = 0;
  std::atomic<uint64_t> numImportSpills_ = 0, totalImportDataSize_ = 0, numRetries_ = 0;
};

}  // namespace kivo::fs
