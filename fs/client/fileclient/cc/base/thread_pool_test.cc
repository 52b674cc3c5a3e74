/*
 * Tests the pools' limits and their start on a host that is short of threads. The first test holds
 * jobs at a gate to fill the queue in a known way, then lets all of them through. The second runs
 * in a child process, as set-up is once per process and its user has to change.
 */
#include "fs/client/fileclient/cc/base/thread_pool.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <semaphore>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/queues/dispatch.h"
#include "testing/system/footprint.h"

namespace kivo::fs {
namespace {

// The gate and the count are shared by all jobs, and each job needs one permit to finish.
struct Job final : ClientAsyncHandle {
  void doWork() override {
    gate.acquire();
    ++done;
  }
  static inline std::counting_semaphore<> gate{0};
  static inline std::atomic<int> done = 0;
};

TEST(KivoThreadPool, ProducersKeepToTheLimit) {
  KivClientInitParams settings;
  settings.numThreadPoolThreads = 1;
  settings.maxThreadPoolQueueSize = 3;
  settings.maxThreadPoolBatchSize = 0;          // taken as 1
  settings.highPriThreadPoolThreads = INT_MAX;  // as 1024
  SetClientSettings(settings);
  EXPECT_EQ(KivoThreadPool::GetInstance(), nullptr);
  ASSERT_EQ(KivoThreadPool::Init(), 0);
  ASSERT_EQ(KivoThreadPool::Init(), 0);
  // 1024 + 1 workers and at most 2 + 16 queue threads make 1043. A second Init that started the
  // large pool again would go well past the bound.
  EXPECT_LT(Footprint::Take().threads, 1100);
  const StatCounter& waiting = clientStats.load()->client.thrpoolsize;

  std::vector<Job> jobs(6);
  EXPECT_TRUE(KivoThreadPool::EnqueueHandle(&jobs[0], true));
  while (waiting != 0) std::this_thread::yield();  // the one thread has it
  // The worker is held in the first job, so these three stay queued and fill the limit of 3.
  for (int i = 1; i < 4; ++i) EXPECT_TRUE(KivoThreadPool::EnqueueHandle(&jobs[i], true));
  EXPECT_FALSE(KivoThreadPool::EnqueueHandle(&jobs[4], true));
  EXPECT_FALSE(KivoThreadPool::GetInstance()->enqueueOrWait(true));
  EXPECT_EQ(waiting, 3u);

  // Whether this producer has to wait or comes after the gate opens, its job must get in.
  std::thread producer([&] { EXPECT_TRUE(KivoThreadPool::EnqueueHandle(&jobs[4], false)); });
  KivoThreadPool::EnqueueHighPriHandle(&jobs[5]);
  Job::gate.release(6);
  producer.join();
  while (Job::done != 6) std::this_thread::yield();

  // The queues of the client have threads, too.
  std::atomic<bool> ran = false;
  // Has to stay alive until the callback has run, which the loop below waits for.
  GlobalDispatchWA wa;
  GlobalDispatch::ExecuteAt(
      ClientCpuQYorm1, [](void* ran, int) { *static_cast<std::atomic<bool>*>(ran) = true; }, &ran,
      0, &wa);
  while (!ran) std::this_thread::yield();
}

// In a child, as a user whose threads are only these.
TEST(KivoThreadPool, AHostWithTooFewThreadsHearsOfIt) {
  if (geteuid() != 0) GTEST_SKIP() << "needs a user of its own";
  const auto run = [] {
    const auto allow = [](rlim_t threads) {
      // Only the soft limit varies. The hard one stays at 1000, so the child can raise its limit
      // again without being root.
      const rlimit limit{threads, 1000};
      return setrlimit(RLIMIT_NPROC, &limit);
    };
    constexpr uid_t kNobodyElse = 54321;
    if (setuid(kNobodyElse) != 0 || allow(1) != 0) _exit(1);
    // The child's own thread uses up the limit of 1. With 4 there is room for the two DIVA threads
    // and one for files.
    if (KivoThreadPool::InitForClient() != EAGAIN || allow(4) != 0) _exit(2);
    if (KivoThreadPool::NumFileQueues() != 1 || allow(5) != 0) _exit(3);
    KivoThreadPool pool(0, &ClientStats::thrpoolsize);
    // A fifth thread is allowed, so one worker of ten starts, and that must count as success.
    _exit(pool.StartWorkers(10));
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace kivo::fs
