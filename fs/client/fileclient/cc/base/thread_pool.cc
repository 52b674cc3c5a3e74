/*
 * Runs the client's jobs on two process-wide pools, and gives each dispatcher queue of the client
 * a thread of its own. Set-up goes on under one mutex and can be repeated after an error, as each
 * step skips what is done. A job passes the limit, where one applies, is counted in the statistics
 * and goes to the crew. The count falls when workers take the job, while producers that wait for
 * room are woken when work has run.
 */
#include "fs/client/fileclient/cc/base/thread_pool.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/common/errors.h"
#include "fs/common/futex.h"
#include "fs/common/thread.h"
#include "fs/common/trace/trace.h"
#include "fs/queues/dispatch.h"

namespace kivo::fs {
namespace {

std::mutex g_poolInitMutex;  // guards the set-up below
// Read without the mutex. A pool is stored here only once its workers have started, so whoever
// finds it non-null can queue jobs at once.
std::atomic<KivoThreadPool*> g_pool = nullptr;
std::atomic<KivoThreadPool*> g_highPriPool = nullptr;
// Also the mark that the queues are set up: while it is 0, the next call tries again.
std::atomic<uint32_t> g_numDBAsyncWorkThreads = 0;
thread_local bool t_servesClientQueue = false;

ClientStats& Statistics() { return clientStats.load(std::memory_order_acquire)->client; }

// `served` is how many have their thread, before and after.
int ServeQueues(uint32_t first, uint32_t count, const char* name, uint32_t* served) {
  for (; *served < count; ++*served) {
    // The queue's number is copied into the thread's function, because `*served` moves on while
    // the thread may still be starting.
    const auto serve = [queue = first + *served] {
      t_servesClientQueue = true;
      GlobalDispatch::SetMyCpuQid(queue);
      GlobalDispatch::Dispatch(true);
    };
    if (int err = StartThread((name + std::to_string(*served)).c_str(), serve)) return err;
  }
  return 0;
}

// A queue has one thread and no more: that is what replaces locks there. So files use only the
// queues that have got theirs. After an error the next call goes on.
int ServeClientQueues() {
  if (g_numDBAsyncWorkThreads != 0) return 0;
  // Kept across calls, under the set-up mutex that both callers hold. If only queue 4 got its
  // thread, the count stays at 1 and the next call goes on with queue 5.
  static uint32_t divaQueues = 0;
  if (int err = ServeQueues(ClientCpuQMasterDIVA, 2, "DIVAWorker", &divaQueues)) return err;
  // 21 - 6 + 1 = 16 queues for files. A setting of 0 gives 1 thread, one of 40 gives 16.
  constexpr unsigned kMost = ClientCpuQYormMax - ClientCpuQYorm1 + 1;
  const unsigned threads = std::clamp(ClientSettings().dbAsyncWorkThreads, 1u, kMost);
  KTRACE(Client, Info, "Setting count of DBAsyncWorkThreads as %u", threads);
  uint32_t fileQueues = 0;
  const int err = ServeQueues(ClientCpuQYorm1, threads, "YormWorker", &fileQueues);
  // A partial success is final: if 3 of 8 threads start, files use 3 queues, and later calls
  // return at the top. Only when none started is the error passed on, so the local count can begin
  // at 0 each time.
  g_numDBAsyncWorkThreads = fileQueues;
  return fileQueues != 0 ? 0 : err;
}

// Pools that were started are never freed.
int StartPool(uint32_t maxQueueSize, StatCounter ClientStats::* size, int threads,
              std::atomic<KivoThreadPool*>* pool) {
  if (*pool) return 0;
  auto started = std::make_unique<KivoThreadPool>(maxQueueSize, size);
  if (int err = started->StartWorkers(threads)) {
    KTRACE(Client, Err, "Error initializing the thread pool: %s(%d)", STRERROR(err), err);
    return err;
  }
  *pool = started.release();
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
  // A limit of 0 means no limit, so producers never wait for room in this pool.
  if (int err = StartPool(0, &ClientStats::highprithrpoolsize,
                          static_cast<int>(settings.highPriThreadPoolThreads), &g_highPriPool)) {
    return err;
  }
  return ServeClientQueues();
}

int KivoThreadPool::InitForClient() {
  std::lock_guard lock(g_poolInitMutex);
  return ServeClientQueues();
}

uint32_t KivoThreadPool::NumFileQueues() {
  // A quick look without the mutex. ServeClientQueues looks again under it, so two threads that
  // both see 0 do not start the queues twice.
  if (g_numDBAsyncWorkThreads == 0) {
    if (int err = InitForClient()) {
      KTRACE(Client, Err, "Error initializing the thread pool: %s(%d)", STRERROR(err), err);
    }
  }
  // At least 1 even after a failure, which is only logged here, so callers may divide by the
  // result.
  return std::max(g_numDBAsyncWorkThreads.load(), 1u);
}

bool KivoThreadPool::IsOnClientQueue() { return t_servesClientQueue; }

KivoThreadPool* KivoThreadPool::GetInstance() { return g_pool; }

static AsyncTask JobOf(ClientAsyncHandle* handle) {
  return {[](void* handle, int) { static_cast<ClientAsyncHandle*>(handle)->doWork(); }, handle};
}

bool KivoThreadPool::EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull) {
  return g_pool.load()->enqueueHandle(handle, failIfQueueFull);
}

void KivoThreadPool::EnqueueAnswered(ClientAsyncHandle* handle) {
  KivoThreadPool& pool = *g_pool;
  // Captures nothing, and so finds the pool through g_pool. The job stops counting as answered
  // just before its work begins.
  const auto run = [](void* handle, int) {
    --g_pool.load()->numAnswered_;
    static_cast<ClientAsyncHandle*>(handle)->doWork();
  };
  // Must come before the job is queued: a worker could otherwise run it first and take the
  // unsigned count below 0.
  ++pool.numAnswered_;
  pool.Add(std::unique_lock(pool.mutex()), {run, handle});
}

void KivoThreadPool::EnqueuePastLimit(ClientAsyncHandle* handle) {
  KivoThreadPool& pool = *g_pool;
  pool.Add(std::unique_lock(pool.mutex()), JobOf(handle));
}

void KivoThreadPool::EnqueueHighPriHandle(ClientAsyncHandle* handle) {
  g_highPriPool.load()->enqueueHandle(handle, false);
}

void KivoThreadPool::EnqueueHighPriFromJob(ClientAsyncHandle* handle) {
  KivoThreadPool& pool = *g_highPriPool;
  (Statistics().*pool.size_)++;
  pool.AddFromJob(JobOf(handle));
}

// Jobs may block, so a thread takes no more than a fair share of them.
KivoThreadPool::KivoThreadPool(uint32_t maxQueueSize, StatCounter ClientStats::* size)
    : Crew("DBClntPool", std::max(ClientSettings().maxThreadPoolBatchSize, 1)),
      maxQueueSize_(maxQueueSize),
      size_(size) {}

int KivoThreadPool::StartWorkers(int threads) { return Start(std::clamp(threads, 1, 1024)); }

// Returns whether the caller may queue a job; the lock is held again on return.
bool KivoThreadPool::WaitForRoom(std::unique_lock<std::mutex>& lock, bool failIfQueueFull) {
  if (maxQueueSize_ == 0) return true;
  // Answered jobs raise the limit by their own number. With a limit of 100 and 20 of them, there
  // is room while fewer than 120 jobs are queued.
  const auto hasRoom = [this] { return queued() < maxQueueSize_ + numAnswered_; };
  // A worker of this pool must not wait for room that only the pool's workers can make. If it
  // would wait, it is let in past the limit; if it asked to fail, it still gets false on a full
  // queue.
  if (failIfQueueFull || IsMine()) return !failIfQueueFull || hasRoom();
  MayWaitHere();
  handleServiced_.wait(lock, hasRoom);
  return true;
}

// Reserves nothing: other producers may fill the queue again as soon as this returns.
bool KivoThreadPool::enqueueOrWait(bool failIfQueueFull) {
  std::unique_lock lock(mutex());
  return WaitForRoom(lock, failIfQueueFull);
}

bool KivoThreadPool::enqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull) {
  // Held from the check until the job is handed over, so that two producers cannot both take the
  // last place.
  std::unique_lock lock(mutex());
  if (!WaitForRoom(lock, failIfQueueFull)) return false;
  Add(std::move(lock), JobOf(handle));
  return true;
}

// The caller holds the mutex, and the job is counted before workers can see it. Taken can thus not
// subtract it first.
void KivoThreadPool::Add(std::unique_lock<std::mutex> lock, const AsyncTask& job) {
  (Statistics().*size_)++;
  Crew::Add(std::move(lock), job, /*isOneOfMany=*/true);
}

void KivoThreadPool::Taken(ptrdiff_t jobs) { (Statistics().*size_) -= jobs; }

}  // namespace kivo::fs
