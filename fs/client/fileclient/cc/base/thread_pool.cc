#include "fs/client/fileclient/cc/base/thread_pool.h"

#include <algorithm>
#include <atomic>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/common/errors.h"
#include "fs/common/thread.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/dispatch.h"

namespace kivo::fs {
namespace {

std::mutex g_poolInitMutex;  // guards the set-up below
std::atomic<KivoThreadPool*> g_pool = nullptr;
std::atomic<KivoThreadPool*> g_highPriPool = nullptr;
std::atomic<uint32_t> g_numDBAsyncWorkThreads = 0;
thread_local bool t_servesClientQueue = false;
thread_local bool t_runsLastOfBatch = false;

ClientStats& Statistics() { return clientStats.load(std::memory_order_acquire)->client; }

int ServeQueues(uint32_t first, uint32_t count, const char* name) {
  for (uint32_t i = 0; i < count; ++i) {
    const auto serve = [queue = first + i] {
      t_servesClientQueue = true;
      GlobalDispatch::SetMyCpuQid(queue);
      GlobalDispatch::Dispatch(true);
    };
    if (int err = StartThread((name + std::to_string(i)).c_str(), serve)) return err;
  }
  return 0;
}

// A queue has one thread and no more: that is what replaces locks there.
int ServeClientQueues(const char* name) {
  static bool started = false;
  if (std::exchange(started, true)) return 0;
  constexpr unsigned kMost = ClientCpuQYormMax - ClientCpuQYorm1 + 1;
  const unsigned threads = std::clamp(ClientSettings().dbAsyncWorkThreads, 1u, kMost);
  KTRACE(Client, Info, "Setting count of DBAsyncWorkThreads as %u", threads);
  g_numDBAsyncWorkThreads = threads;
  if (int err = ServeQueues(ClientCpuQYorm1, threads, name)) return err;
  return ServeQueues(ClientCpuQMasterDIVA, 2, "DIVAWorker");
}

// Pools that were started, in part or whole, are never freed.
int StartPool(uint32_t maxQueueSize, StatCounter ClientStats::* size, int threads,
              std::atomic<KivoThreadPool*>* pool) {
  if (*pool) return 0;
  auto* started = new KivoThreadPool(maxQueueSize, size);
  if (int err = started->StartWorkers(threads)) {
    KTRACE(Client, Err, "Error initializing the thread pool: %s(%d)", STRERROR(err), err);
    return err;
  }
  *pool = started;
  return 0;
}

}  // namespace

int KivoThreadPool::Init() {
  std::lock_guard lock(g_poolInitMutex);
  const KivClientInitParams& settings = ClientSettings();
  if (int err = StartPool(settings.maxThreadPoolQueueSize, &ClientStats::thrpoolsize,
                          settings.numThreadPoolThreads, &g_pool)) {
    return err;
  }
  if (int err = StartPool(0, &ClientStats::highprithrpoolsize,
                          static_cast<int>(settings.highPriThreadPoolThreads), &g_highPriPool)) {
    return err;
  }
  return ServeClientQueues("DBAsyncWork");
}

int KivoThreadPool::InitForClient() {
  std::lock_guard lock(g_poolInitMutex);
  return ServeClientQueues("YormWorker");
}

uint32_t KivoThreadPool::NumFileQueues() {
  if (g_numDBAsyncWorkThreads == 0) {
    if (int err = InitForClient()) {
      KTRACE(Client, Err, "Error initializing the thread pool: %s(%d)", STRERROR(err), err);
    }
  }
  return g_numDBAsyncWorkThreads;
}

bool KivoThreadPool::IsOnClientQueue() { return t_servesClientQueue; }

KivoThreadPool* KivoThreadPool::GetInstance() { return g_pool; }

bool KivoThreadPool::EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull) {
  return g_pool.load()->enqueueHandle(handle, failIfQueueFull);
}

void KivoThreadPool::EnqueuePastLimit(ClientAsyncHandle* handle) {
  KivoThreadPool& pool = *g_pool;
  pool.Add(std::unique_lock(pool.poolMtx_), handle);
}

void KivoThreadPool::EnqueueHighPriHandle(ClientAsyncHandle* handle) {
  g_highPriPool.load()->enqueueHandle(handle, false);
}

void KivoThreadPool::EnqueueHighPriFromJob(ClientAsyncHandle* handle) {
  if (!t_runsLastOfBatch) return EnqueueHighPriHandle(handle);
  KivoThreadPool& pool = *g_highPriPool;
  std::lock_guard lock(pool.poolMtx_);
  pool.asyncHandles_.push_back(handle);
  (Statistics().*pool.size_)++;
}

int KivoThreadPool::StartWorkers(int threads) {
  numWorkers_ = std::max(threads, 1);
  for (int i = 0; i < std::max(threads, 1); ++i) {
    if (int err = StartThread(("DBClntPool" + std::to_string(i)).c_str(), [this] { Work(); })) {
      KTRACE(Client, Err, "Error creating new worker thread[%d]", i);
      return err;
    }
  }
  return 0;
}

bool KivoThreadPool::WaitForRoom(std::unique_lock<std::mutex>& lock, bool failIfQueueFull) {
  const auto hasRoom = [this] {
    return maxQueueSize_ == 0 || asyncHandles_.size() < maxQueueSize_;
  };
  if (failIfQueueFull) return hasRoom();
  handleServiced_.wait(lock, hasRoom);
  return true;
}

bool KivoThreadPool::enqueueOrWait(bool failIfQueueFull) {
  std::unique_lock lock(poolMtx_);
  return WaitForRoom(lock, failIfQueueFull);
}

bool KivoThreadPool::enqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull) {
  std::unique_lock lock(poolMtx_);
  if (!WaitForRoom(lock, failIfQueueFull)) return false;
  Add(std::move(lock), handle);
  return true;
}

void KivoThreadPool::Add(std::unique_lock<std::mutex> lock, ClientAsyncHandle* handle) {
  asyncHandles_.push_back(handle);
  (Statistics().*size_)++;
  idle_.WakeOneUnlessComing(std::move(lock));
}

// Takes jobs in batches, and tells of them when they have run: a full queue makes producers wait
// for work done, not for work taken. Jobs may block, so a batch is no more than a fair share.
void KivoThreadPool::Work() {
  std::vector<ClientAsyncHandle*> batch;
  const size_t most = std::max(ClientSettings().maxThreadPoolBatchSize, 1);
  for (;;) {
    std::unique_lock lock(poolMtx_);
    while (asyncHandles_.empty()) idle_.Wait(lock);
    const size_t share = (asyncHandles_.size() + numWorkers_ - 1) / numWorkers_;
    const auto end = asyncHandles_.begin() + std::min(most, share);
    batch.assign(asyncHandles_.begin(), end);
    asyncHandles_.erase(asyncHandles_.begin(), end);
    (Statistics().*size_) -= batch.size();
    asyncHandles_.empty() ? lock.unlock() : idle_.WakeOneUnlessComing(std::move(lock));
    for (ClientAsyncHandle* handle : batch) {
      t_runsLastOfBatch = handle == batch.back();
      handle->doWork();
    }
    handleServiced_.notify_all();
  }
}

}  // namespace kivo::fs
