#include "fs/client/fileclient/cc/base/task_executor.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <string>

#include "fs/common/blocking_queue.h"
#include "fs/common/errors.h"
#include "fs/common/thread.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

thread_local bool t_isOnExecutor = false;

struct Executor : AsyncTaskExecutor {
  std::atomic<int> numPoolThreads = 0;
  BlockingQueue<AsyncTask*> tasks;
  std::atomic<uint64_t> queued = 0;
  std::atomic<uint64_t> serviced = 0;

  void Work() {
    t_isOnExecutor = true;
    while (true) {
      const AsyncTask task = *tasks.Dequeue();
      ++serviced;
      task.func(task.arg, task.err);
    }
  }
};

std::atomic<Executor*> g_executor = nullptr;

}  // namespace

int AsyncTaskExecutor::Init(int numPoolThreads) {
  if (GetPoolSize() != 0) return 0;
  static std::mutex starting;
  std::lock_guard lock(starting);
  if (GetPoolSize() != 0) return 0;
  static auto* const executor = new Executor;
  g_executor = executor;
  for (int i = 0; i < std::clamp(numPoolThreads, 1, 32); ++i) {
    const std::string name = "ExecThr" + std::to_string(i);
    if (int err = StartThread(name.c_str(), [] { executor->Work(); })) {
      KTRACE(Client, Err, "Error Initializing Thread Pool: %s(%d)", STRERROR(err), err);
      return i != 0 ? 0 : err;
    }
    ++executor->numPoolThreads;
  }
  return 0;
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

AsyncTaskExecutor* AsyncTaskExecutor::TaskExecInstance() {
  return Init(DefaultPoolSize()) == 0 ? g_executor.load() : nullptr;
}

bool AsyncTaskExecutor::IsOnExecutor() { return t_isOnExecutor; }

int AsyncTaskExecutor::GetPoolSize() {
  return g_executor ? g_executor.load()->numPoolThreads.load() : 0;
}

uint64_t AsyncTaskExecutor::GetQueuedCount() {
  return g_executor ? g_executor.load()->queued.load() : 0;
}

uint64_t AsyncTaskExecutor::GetServicedCount() {
  return g_executor ? g_executor.load()->serviced.load() : 0;
}

uint64_t AsyncTaskExecutor::GetActiveCount() {
  const uint64_t serviced = GetServicedCount();  // first, so that it is the smaller one
  return GetQueuedCount() - serviced;
}

}  // namespace kivo::fs
