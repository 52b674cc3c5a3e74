/*
 * Callers fill one open spill; once that is past its size, or the next key lies outside it, the
 * spill goes to flushPendingList_. A worker takes it from there, writes its file and puts it on
 * loadPendingList_, from which workers take groups to import. The lists, the count of held bytes
 * and the end mark are shared under lock_, while callersLock_ lets one appending thread in at a
 * time. The first error is saved, wakes those that wait and makes the workers leave. Init has to
 * succeed before rows are appended, and FinishBulkLoad lets the workers drain both lists before it
 * reports.
 */
#include "fs/client/fileclient/cc/bulkload/bulkloader.h"

#include <algorithm>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/bulkload/bulkload_spill.h"
#include "fs/client/fileclient/cc/bulkload/spill_import.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/table/schema.h"
#include "fs/common/errors.h"
#include "fs/common/futex.h"
#include "fs/common/thread.h"
#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// The budget, shifted, gives the length of the queue and the number of workers.
struct LoadKind {
  uint32_t flushSize, spillsPerRequest;
  // With the default budget of 128 MiB, which is 2^27 bytes, a full load gets a queue of 2^27 >>
  // 22 = 32 spills and 2^27 >> 26 = 2 workers; an incremental one gets a queue of 2 and a single
  // worker.
  int queueShift, workerShift;
};
constexpr LoadKind kFull{BulkLoader::MaxSpillSize, BulkLoader::FullBulkLoadSpillsPerRPC, 22, 26};
constexpr LoadKind kIncremental{32 << 20, BulkLoader::IncrBulkLoadSpillsPerRPC, 26, 27};

constexpr uint64_t kMaxRowBytes = INT32_MAX;  // so that the offsets of a file fit their 32 bits

unsigned ThreadId() { return static_cast<unsigned>(GetMyThreadId()); }

}  // namespace

uint64_t BLQueueSize() {
  const int megabytes = ClientSettings().blQueueSizeMB;
  // Zero and negative settings mean 128. The value is widened before the shift, since 8192 MiB are
  // 2^33 bytes, which 32 bits can't hold.
  return uint64_t{megabytes > 0 ? static_cast<uint32_t>(megabytes) : 128} << 20;
}

// A negative setting counts as no flags; taken as it is, -1 would have every bit set.
int BLflags() { return std::max(ClientSettings().blFlags, 0); }

BulkLoader::BulkLoader() = default;
// The workers use the members, and destroying a std::thread that is still joinable ends the
// process, so they have to be joined first.
BulkLoader::~BulkLoader() { ReleaseMem(); }

int BulkLoader::Init(KivClient& client, Inode& table, StringRef uuid) {
  // The mark stays set when a later step fails, so a loader whose Init failed can't be initialized
  // again.
  if (std::exchange(isInited_, true)) return EINVAL;
  KTRACE(BulkLoadClient, Debug, "Initializing the bulkloader client");
  GetTableSchemaResponse attrs;
  if (client.GetTableAttr(table.primaryFid_, false, false, &attrs) != 0 ||
      table.UseCachedOrGetSchema() != 0) {
    KTRACE(BulkLoadClient, Err, "Get Table Attr failed for Bulk Load setup.%s",
           table.primaryFid_.Text().c_str());
    return EINVAL;
  }
  schema_ = table.schema();
  for (const SchemaFamily& family : schema_->families) schemaFamilyIds_.push_back(family.id());
  if (schemaFamilyIds_.size() > Spill::kMaxFamilies) return EINVAL;
  Asker caller;
  if (int err = client.NameCaller(&caller)) return err;
  // Rows may later come from threads with another identity; tablet lookups and workers go by this
  // one.
  identity_ = std::move(caller.user);
  client_ = &client;
  table_ = &table;
  uuid_ = uuid;

  isIncrBulkLoad_ = !attrs.attr().bulkload() && !table.json();
  KTRACE(BulkLoadClient, Debug, "Incremental BulkLoad is %s",
         isIncrBulkLoad_ ? "enabled" : "disabled");
  const LoadKind& kind = isIncrBulkLoad_ ? kIncremental : kFull;
  budget_ = BLQueueSize();
  flushSize_ = kind.flushSize;
  numSpillsToLoad_ = kind.spillsPerRequest;
  // A budget of 1 MiB gives 2^20 >> 22 = 0, and in a queue of length 0 the caller would wait for
  // ever; hence at least 1.
  MaxFlushPendingListSize_ = std::max<uint64_t>(budget_ >> kind.queueShift, 1);
  // At least one worker, also because AppendRow takes an empty workers_ for a load that is not
  // running. A full load with 8192 MiB would come to 128 and is held to 32.
  workers_.resize(std::clamp<uint64_t>(budget_ >> kind.workerShift, 1, MaxNumWorkerThreads));
  KTRACE(BulkLoadClient, Debug,
         "Bulkload parameter value to be used: SpillSz=%u PendListSz=%zu numSpillperRPC=%u "
         "numThrd=%zu",
         flushSize_, MaxFlushPendingListSize_, numSpillsToLoad_, workers_.size());

  lastPrintTimeMillis_ = NowMillis();
  for (std::thread& worker : workers_) {
    if (int err = StartThread("BulkLoader", [this] { WorkerThread(); }, &worker)) {
      KTRACE(BulkLoadClient, Err, "Failed to create bulkloader importsegment thread with error %d",
             err);
      // Saved before ReleaseMem, whose own ECANCELED then comes second and is ignored. The threads
      // that did start see the failure and leave.
      UpdateSavedError(err);
      ReleaseMem();
      return err;
    }
  }
  return 0;
}

int BulkLoader::AppendRow(const BulkLoadRow& brow) {
  // Stays held while TakeRow waits for room, so that other callers queue up behind it and each row
  // is compared with the key that came just before.
  std::lock_guard lock(callersLock_);
  if (workers_.empty()) return EINVAL;  // not begun, or finished
  if (GetSavedError() != 0) return 0;
  const int err = TakeRow(brow);
  UpdateSavedError(err);
  return err;
}

int BulkLoader::TakeRow(const BulkLoadRow& brow) {
  // Equal keys are refused too. Having no previous key differs from having an empty one, so the
  // empty key may come first.
  if (prevRowKey_ && brow.key <= *prevRowKey_) {
    KTRACE(BulkLoadClient, Err, "received out-of-order rows for table %s", table_->name().c_str());
    return EINVAL;
  }
  // Set before the row is looked at further: a row with nothing to store still counts for the
  // order.
  prevRowKey_ = brow.key;
  uint64_t bytes = 0;
  if (int err = CheckFamilies(brow, &bytes)) return err;
  if (bytes == 0) return 0;  // nothing to store
  if (bytes + brow.key.size() > kMaxRowBytes) return E2BIG;

  // The size is checked before the row goes in, so a spill ends up larger than flushSize_ by as
  // much as its last row brings, and a huge row still finds a place.
  if (currentSpill_ &&
      (currentSpill_->Size() > flushSize_ || !currentSpill_->IsKeyInSpill(brow.key))) {
    AppendToFlushPendingList(std::move(currentSpill_));
    // The wait for room also ends when the load fails, and then there is no point in looking up
    // another tablet.
    if (GetSavedError() != 0) return 0;
  }
  if (!currentSpill_) {
    if (int err = StartSpill(brow.key, &currentSpill_)) return err;
    // The exchange returns the old value, so just the first spill that is created gets true.
    currentSpill_->SetIsFirstSpill(!std::exchange(gotFirstSpill_, true));
  }
  return currentSpill_->AppendRow(brow);
}

int BulkLoader::CheckFamilies(const BulkLoadRow& brow, uint64_t* bytes) const {
  // Must come before the span, which would otherwise reach past the array.
  if (brow.nFam < 0 || brow.nFam > BulkLoadRow::kMaxFamilies) return EINVAL;
  const std::span families(brow.famInfos, brow.nFam);
  for (auto family = families.begin(); family != families.end(); ++family) {
    if (std::ranges::find(schemaFamilyIds_, static_cast<uint32_t>(family->id)) ==
        schemaFamilyIds_.end()) {
      KTRACE(BulkLoadClient, Err,
             "GetSchemaFamily failed to get entry for table %s, error %d for familyid %d fid %s",
             table_->name().c_str(), ENOENT, family->id, table_->primaryFid_.Text().c_str());
      return EINVAL;
    }
    // Searches the families before this one; the search ends at this one when its id is new. With
    // ids 1, 1 the second finds the first, and the row is refused.
    if (std::ranges::find(families.begin(), family, family->id, &BulkLoadRow::FamilyInfo::id) !=
        family) {
      return EINVAL;
    }
    *bytes += family->data.size();
  }
  return 0;
}

// Looks the tablet up as the user of Init and then gives the calling thread its own identity back,
// on failure too. Errors come out positive.
int BulkLoader::FindTablet(StringRef key, TabletRef* tablet) {
  SavedIdentity callers = SaveThreadLocalUserInfo();
  RestoreThreadLocalUserInfo(identity_);
  const int err = table_->GetTabletEntry(key, tablet, isIncrBulkLoad_);
  RestoreThreadLocalUserInfo(std::move(callers));
  return std::abs(err);
}

int BulkLoader::StartSpill(StringRef key, std::unique_ptr<BulkLoadSpill>* spill) {
  TabletRef tablet;
  if (int err = FindTablet(key, &tablet)) return err;
  if (isIncrBulkLoad_ && !tablet->partitionStartKeys) {
    KTRACE(BulkLoadClient, Err, "Invalid setup of destination table %s for incremental bulk load.",
           table_->name().c_str());
    return EINVAL;
  }
  *spill = std::make_unique<BulkLoadSpill>(*this, *tablet, key);
  return 0;
}

void BulkLoader::AppendToFlushPendingList(std::unique_ptr<BulkLoadSpill> s) {
  // Read now, because after the push a worker may have the spill. ImportNextSpills subtracts
  // MemoryUsage again, so heldBytes_ returns to 0 only if both readings agree.
  const uint64_t bytes = s->MemoryUsage();
  std::unique_lock lock(lock_);
  MayWaitHere();
  // Both waits here run under callersLock_, so at most one caller sleeps on this condition and the
  // workers can use notify_one.
  flushPendingListFullCV_.wait(
      lock, [&] { return failed_ || flushPendingList_.size() < MaxFlushPendingListSize_; });
  if (failed_) {
    lock.unlock();
    KTRACE(BulkLoadClient, Err, "Freeing the bulkload spill %s as the error is already set to %u.",
           s->spillFid().Text().c_str(), GetSavedError());
    return;
  }
  flushPendingList_.push_back(std::move(s));
  // With a budget of 128 MiB and a spill of 10, the caller goes on once 118 or less are held. The
  // test for 0 lets it continue after a spill that is larger than the whole budget.
  heldBytes_ += bytes;
  flushPendingListEmptyCV_.notify_one();
  // Small rows take several times their size, so it is the memory that decides whether there is
  // room for another spill like this one.
  flushPendingListFullCV_.wait(
      lock, [&] { return failed_ || heldBytes_ == 0 || heldBytes_ + bytes <= budget_; });
}

void BulkLoader::WorkerThread() {
  RestoreThreadLocalUserInfo(identity_);
  // Less than a full request goes out only when there is nothing to wait for.
  const auto mayImport = [&] {
    // In a full load 16 spills go out at once. Fewer go when no file is left to write and no
    // import is running, since the caller may be waiting for just that memory.
    return loadPendingList_.size() >= numSpillsToLoad_ ||
           (!loadPendingList_.empty() && flushPendingList_.empty() &&
            (isEndCalled_ || numActiveRpcs_ == 0));
  };
  std::unique_lock lock(lock_);
  while (!failed_) {
    if (mayImport()) {
      ImportNextSpills(lock);
    } else if (!flushPendingList_.empty()) {
      WriteNextSpill(lock);
    } else if (isEndCalled_) {
      break;
    } else {
      // Needs no predicate, as the loop looks at everything again. The end and a failure are both
      // set under lock_, so their wake-up can't slip in between the check and the wait.
      flushPendingListEmptyCV_.wait(lock);
    }
  }
  lock.unlock();
  if (const int err = GetSavedError()) {
    KTRACE(BulkLoadClient, Err, "WorkerThread %u, exiting as error is set %u", ThreadId(), err);
  } else {
    KTRACE(BulkLoadClient, Debug, "WorkerThread %u, exiting as there is no work and end is called",
           ThreadId());
  }
}

// Called with the lock held and returns with it held; the file is written without it, so that
// others can go on.
void BulkLoader::WriteNextSpill(std::unique_lock<std::mutex>& lock) {
  std::unique_ptr<BulkLoadSpill> spill = std::move(flushPendingList_.front());
  flushPendingList_.pop_front();
  flushPendingListFullCV_.notify_one();
  lock.unlock();
  if (const int err = spill->WriteToFile()) {
    KTRACE(BulkLoadClient, Err,
           "Failed to write spillfile for table %s, with error %s(%d) for spillfid %s",
           table_->name().c_str(), STRERROR(err), err, spill->spillFid().Text().c_str());
    // UpdateSavedError takes lock_ itself, so this has to happen before the lock is taken again.
    // The bytes of the lost spill stay counted, which does no harm because failed_ ends the waits
    // for room.
    UpdateSavedError(err);
    spill.reset();
  }
  lock.lock();
  // Nobody is notified: the worker that wrote the spill goes round its loop and looks at this list
  // itself. For the same reason no spill is left over when idle workers have already gone.
  if (spill) loadPendingList_.push_back(std::move(spill));
}

void BulkLoader::ImportNextSpills(std::unique_lock<std::mutex>& lock) {
  SpillList spills;
  uint64_t bytes = 0;
  while (!loadPendingList_.empty() && spills.size() < numSpillsToLoad_) {
    bytes += loadPendingList_.front()->MemoryUsage();
    spills.push_back(std::move(loadPendingList_.front()));
    loadPendingList_.pop_front();
  }
  // Counted before the lock is released, so that no other worker starts a small import believing
  // that none is running.
  ++numActiveRpcs_;
  lock.unlock();
  KTRACE(BulkLoadClient, Debug, "Thread %u, loading the import segment list, segment count %zu",
         ThreadId(), spills.size());
  UpdateSavedError(SpillImport(*this).ImportSpillsFromList(std::move(spills)));
  PrintPerfStats();
  lock.lock();
  --numActiveRpcs_;
  heldBytes_ -= bytes;
  flushPendingListFullCV_.notify_one();
}

void BulkLoader::PrintPerfStats() {
  if (!(BLflags() & BLflagsPerfStatsEnabled)) return;
  {
    const uint64_t now = NowMillis();
    std::lock_guard lock(lock_);
    if (now - lastPrintTimeMillis_ <= 1000) return;
    lastPrintTimeMillis_ = now;
  }
  // Each counter is read and cleared in one step, so what other workers add meanwhile goes into
  // the next line instead of being lost.
  const uint64_t creates = numCreates_.exchange(0), createTime = totalCreateTimeMillis_.exchange(0);
  const uint64_t imports = numImportRpcs_.exchange(0),
                 importTime = totalImportRpcTimeMillis_.exchange(0);
  const uint64_t spills = numImportSpills_.exchange(0), retries = numRetries_.exchange(0);
  const uint64_t bytes = totalImportDataSize_.exchange(0);
  KTRACE(BulkLoadClient, Info,
         "numreates %lu, avgctime %lu(ms), numimportrpc %lu, avgimporttime %lu(ms), numspills %lu, "
         "numretriess %lu, totaldatasize %lu",
         creates, creates ? createTime / creates : 0, imports, imports ? importTime / imports : 0,
         spills, retries, bytes);
}

void BulkLoader::UpdateSavedError(int err) {
  if (err == 0) return;
  {
    std::lock_guard lock(lock_);
    if (failed_) return;
    // The code is stored before the flag, so whoever sees failed_ also reads an error that is not
    // 0.
    svderr_ = err;
    failed_ = true;
  }
  flushPendingListEmptyCV_.notify_all();
  flushPendingListFullCV_.notify_all();
  WakeSleepers();
}

int BulkLoader::FinishBulkLoad() {
  if (!table_) return EINVAL;
  KTRACE(BulkLoadClient, Debug, "Finish bulkload is called ...");
  std::lock_guard lock(callersLock_);
  // The last spill was never closed by a following row. It must be on the list before the end is
  // announced, or the workers could leave without it.
  if (currentSpill_) AppendToFlushPendingList(std::move(currentSpill_));
  // Joining first is what lets the load complete: it empties workers_, and ReleaseMem would cancel
  // the load if it still found workers there.
  JoinWorkers();
  ReleaseMem();

  const int err = GetSavedError();
  const std::string name = table_->name();
  if (err == EOPNOTSUPP) {
    KTRACE(
        BulkLoadClient, Err,
        "Bulkload operation for table %s failed with error %u. This is most likely because table "
        "is not put in the bulkload mode or does not support bulkload mode. Retry the operation "
        "after putting the table in bulkload mode",
        name.c_str(), err);
  }
  if (err == 0) {
    KTRACE(BulkLoadClient, Debug, "Successfully completed the bulk load for table %s",
           name.c_str());
  } else {
    KTRACE(BulkLoadClient, Err, "finish bulk load for table_ %s failed with error %u", name.c_str(),
           err);
  }
  if (GTrace* tracer = GT) tracer->Dump();
  return err;
}

// Lets the workers finish rather than stopping them: without an error they leave when both lists
// are empty. Threads that Init could not start are not joinable and are skipped.
void BulkLoader::JoinWorkers() {
  {
    std::lock_guard lock(lock_);
    isEndCalled_ = true;
  }
  flushPendingListEmptyCV_.notify_all();
  for (std::thread& worker : workers_) {
    if (worker.joinable()) worker.join();
  }
  workers_.clear();
}

void BulkLoader::ReleaseMem() {
  // The error makes workers leave after the step they are in, without draining the lists. After a
  // normal finish there are none, and the result stays as it is.
  if (!workers_.empty()) UpdateSavedError(ECANCELED);
  JoinWorkers();
  flushPendingList_.clear();
  loadPendingList_.clear();
  currentSpill_.reset();
}

}  // namespace kivo::fs
