#include "fs/client/fileclient/cc/base/thread_pool.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <string>
#include <thread>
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

ClientStats& Statistics() { return clientStats.load(std::memory_order_acquire)->client; }

std::atomic<uint32_t> g_jobsAdded = 0;  // to either pool

// Whether a job came within less time than it takes to fall asleep and be woken.
bool LookOut(std::unique_lock<std::mutex>& lock) {
  const uint32_t seen = g_jobsAdded.load(std::memory_order_relaxed);
  const auto came = [&] { return g_jobsAdded.load(std::memory_order_relaxed) != seen; };
  lock.unlock();
  const auto tooLate = std::chrono::steady_clock::now() + std::chrono::microseconds(50);
  while (!came() && std::chrono::steady_clock::now() < tooLate) {
  }
  // Who has added the job still has the lock, for less time than a sleep takes.
  for (int tries = 100; tries > 0 && !lock.try_lock();) --tries;
  if (!lock) lock.lock();
  return came();
}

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
  g_jobsAdded.fetch_add(1, std::memory_order_relaxed);
  WakeOne(std::move(lock));
}

// One at a time, so that a producer of many small jobs does not pay a system call for each.
void KivoThreadPool::WakeOne(std::unique_lock<std::mutex> lock) {
  if (asyncHandles_.empty() || numIdle_ == 0 || std::exchange(waking_, true)) return;
  lock.unlock();
  handleAvailable_.notify_one();
}

// Takes jobs in batches, and tells of them when they have run: a full queue makes producers wait
// for work done, not for work taken. Jobs may block, so a batch is no more than a fair share.
void KivoThreadPool::Work() {
  std::vector<ClientAsyncHandle*> batch;
  const size_t most = std::max(ClientSettings().maxThreadPoolBatchSize, 1);
  const bool hasProcessorToSpare = std::thread::hardware_concurrency() >= 4;
  for (int misses = 0, rest = 0;;) {
    std::unique_lock lock(poolMtx_);
    // A caller who waits for each job sends the next at once. One worker stays up for it, and
    // counts as being woken. The oftener that is in vain, the more turns he leaves out.
    if (asyncHandles_.empty() && !waking_ && hasProcessorToSpare && --rest < 0) {
      waking_ = true;
      misses = LookOut(lock) ? 0 : std::min(misses + 1, 6);
      rest = (1 << misses) - 1;
      waking_ = false;
    }
    while (asyncHandles_.empty()) {
      ++numIdle_;
      handleAvailable_.wait(lock);
      --numIdle_;
      waking_ = false;
    }
    const size_t share = (asyncHandles_.size() + numWorkers_ - 1) / numWorkers_;
    const auto end = asyncHandles_.begin() + std::min(most, share);
    batch.assign(asyncHandles_.begin(), end);
    asyncHandles_.erase(asyncHandles_.begin(), end);
    (Statistics().*size_) -= batch.size();
    WakeOne(std::move(lock));
    for (ClientAsyncHandle* handle : batch) handle->doWork();
    handleServiced_.notify_all();
  }
}

}  // namespace kivo::fs
