#include "fs/client/fileclient/cc/base/task_executor.h"

#include <algorithm>
#include <atomic>
#include <string>

#include "fs/common/blocking_queue.h"
#include "fs/common/errors.h"
#include "fs/common/thread.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

struct Executor {
  BlockingQueue<AsyncTask*> tasks;
  std::atomic<uint64_t> queued = 0;
  std::atomic<uint64_t> serviced = 0;

  void Work() {
    while (true) {
      const AsyncTask task = *tasks.Dequeue();
      ++serviced;
      task.func(task.arg, task.err);
    }
  }
};

std::atomic<Executor*> g_executor = nullptr;

int Start(int threads) {
  auto* executor = new Executor;
  g_executor = executor;
  for (int i = 0; i < std::min(threads, 32); ++i) {
    const std::string name = "ExecThr" + std::to_string(i);
    if (int err = StartThread(name.c_str(), [executor] { executor->Work(); })) {
      KTRACE(Client, Err, "Error Initializing Thread Pool: %s(%d)", STRERROR(err), err);
      return err;
    }
  }
  return 0;
}

}  // namespace

int AsyncTaskExecutor::Init(int numPoolThreads) {
  static const int err = Start(numPoolThreads);
  return err;
}

int AsyncTaskExecutor::SubmitTask(AsyncTask* task) {
  Executor* executor = g_executor;
  if (!executor) return -1;
  ++executor->queued;
  executor->tasks.Enqueue(task);
  return 0;
}

void AsyncTaskExecutor::SubmitTask(void* arg, int err) {
  auto* task = static_cast<AsyncTask*>(arg);
  task->err = err;
  Init(DefaultPoolSize());
  SubmitTask(task);
}

AsyncTaskExecutor::Counts AsyncTaskExecutor::GetCounts() {
  const Executor* executor = g_executor;
  if (!executor) return {};
  return {.queued = executor->queued, .serviced = executor->serviced};
}

}  // namespace kivo::fs
