// Hands fids from a host's producer to its workers, and counts them for its printer.
#include <condition_variable>
#include <cstdio>
#include <list>
#include <mutex>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/kivclient.h"

namespace kivo::fs {
namespace {

// The client of the latest transfer. Never destroyed: threads run while the process ends.
std::mutex g_latestMutex;
// A weak reference, so this does not keep a client alive after its owners let it go.
auto& g_latest = *new std::weak_ptr<KivClient>;

}  // namespace

struct Tiering::Batches {
  std::mutex mutex;  // guards what follows
  std::condition_variable added;
  std::list<Fid> pendingFids;
  bool allFidsDone = false;
  TransferStats stats;
};

std::shared_ptr<Tiering::Batches> Tiering::NewBatches() { return std::make_shared<Batches>(); }

void Tiering::newPendingFids(std::span<const Fid> fids, bool lastSetOfFids, bool stopPrinter) {
  std::lock_guard lock(batches_->mutex);
  batches_->pendingFids.insert(batches_->pendingFids.end(), fids.begin(), fids.end());
  // Once true this stays true, whereas `stopPrinter` takes the value of the latest call.
  batches_->allFidsDone |= lastSetOfFids;
  batches_->stats.stopPrinter = stopPrinter;
  batches_->stats.numPendingFidsTotal += fids.size();
  // Wakes all: a set may hold work for several workers, and after the last one each waiting worker
  // has to learn that no more will come.
  batches_->added.notify_all();
}

// Blocks until there is work or the last set has come. An empty batch therefore tells a worker to
// stop.
std::vector<Fid> Tiering::getNextBatch() {
  std::list<Fid>& pending = batches_->pendingFids;
  std::unique_lock lock(batches_->mutex);
  batches_->added.wait(lock, [&] { return !pending.empty() || batches_->allFidsDone; });
  std::vector<Fid> batch;
  for (auto fid = pending.begin(); fid != pending.end() && batch.size() < MaxFidsPerBatch;) {
    // A batch holds fids of one cid, that of the first pending. From cids 7, 8, 7 it takes both 7s
    // and leaves the 8 for the next call.
    if (!batch.empty() && fid->cid != batch[0].cid) {
      ++fid;
      continue;
    }
    batch.push_back(*fid);
    fid = pending.erase(fid);
  }
  return batch;
}

void Tiering::newCompletedFidCount(int count) {
  std::lock_guard lock(batches_->mutex);
  batches_->stats.completedFids += count;
}

Tiering::TransferStats Tiering::getFileTransferStats() const {
  std::lock_guard lock(batches_->mutex);
  TransferStats stats = batches_->stats;
  stats.currPendingFids = batches_->pendingFids.size();
  return stats;
}

void Tiering::printerThread() const {
  // The stop flag is tested after printing, so the final counts still appear.
  for (TransferStats stats; !stats.stopPrinter && !client().closeInProgress;) {
    SleepFor(std::chrono::seconds(1), &client().closeInProgress);
    stats = getFileTransferStats();
    if (stats.numPendingFidsTotal == 0) continue;
    // The second number is what workers took but have not completed: 10 handed in, 4 pending and 3
    // completed leave 3.
    printf("%d completed/%d queued/%d total\n", stats.completedFids,
           stats.numPendingFidsTotal - stats.currPendingFids - stats.completedFids,
           numChunks_.load());
    fflush(stdout);
  }
}

void* Tiering::printerThreadStatic(void*) {
  std::unique_lock lock(g_latestMutex);
  const std::shared_ptr<KivClient> client = g_latest.lock();
  // Unlocked before the printer runs, or BecomeLatestTransfer would wait for as long as it prints.
  // The shared pointer keeps the client alive meanwhile.
  lock.unlock();
  if (client) client->printerThread();
  return nullptr;
}

void Tiering::BecomeLatestTransfer() {
  std::lock_guard lock(g_latestMutex);
  g_latest = client().weak_from_this();
}

}  // namespace kivo::fs
