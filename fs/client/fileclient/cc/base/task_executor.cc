/*
 * Runs blocking tasks on one crew of threads for the process, made by the first Init and never
 * destroyed. Callbacks can submit without any setup, as that path calls Init itself. Two counters,
 * of tasks queued and tasks taken, give the number still waiting.
 */
#include "fs/client/fileclient/cc/base/task_executor.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "fs/client/fileclient/cc/base/crew.h"

namespace kivo::fs {
namespace {

class Executor final : public AsyncTaskExecutor, public Crew {
 public:
  Executor() : Crew("ExecThr") {}

  void Submit(const AsyncTask& task) {
    // Counted before a thread can take it, so that `serviced` never gets ahead of `queued`.
    ++queued;
    Add(task);
  }

  std::atomic<uint64_t> queued = 0;
  std::atomic<uint64_t> serviced = 0;

 private:
  void Taken(ptrdiff_t tasks) override { serviced += tasks; }
};

std::atomic<Executor*> g_executor = nullptr;

}  // namespace

int AsyncTaskExecutor::Init(int numPoolThreads) {
  if (GetPoolSize() != 0) return 0;
  static std::mutex starting;
  std::lock_guard lock(starting);
  // Asked again under the lock, as another caller may have started the threads meanwhile.
  if (GetPoolSize() != 0) return 0;
  // Kept even if no thread starts: tasks then queue up, and a later Init tries again with the same
  // executor.
  static auto* const executor = new Executor;
  g_executor = executor;
  // A host that wants one thread is promised that no task begins before the last has ended.
  const int threads = std::clamp(numPoolThreads, 1, 32);
  return executor->Start(threads, /*getsHelp=*/threads > 1);
}

int AsyncTaskExecutor::SubmitTask(AsyncTask* task) {
  Executor* executor = g_executor;
  if (!executor) return -1;
  executor->Submit(*task);
  return 0;
}

void AsyncTaskExecutor::SubmitTask(void* arg, int err) {
  auto* task = static_cast<AsyncTask*>(arg);
  task->err = err;
  // Cheap once threads run, since Init then returns at once.
  Init(DefaultPoolSize());
  SubmitTask(task);
}

AsyncTaskExecutor* AsyncTaskExecutor::TaskExecInstance() {
  return Init(DefaultPoolSize()) == 0 ? g_executor.load() : nullptr;
}

bool AsyncTaskExecutor::IsOnExecutor() {
  const Executor* executor = g_executor;
  return executor && executor->IsMine();
}

int AsyncTaskExecutor::GetPoolSize() {
  return g_executor ? static_cast<int>(g_executor.load()->size()) : 0;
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
