// Threads for steps that block, handed over by those who must not: callbacks on dispatcher queues
// and on RPC threads.
#pragma once

#include <cstdint>

#include "fs/common/callback.h"

namespace kivo::fs {

// func(arg, err) runs on a thread of the executor. The record belongs to whoever submits it and
// stays until then, as a rule in its work area.
struct AsyncTask {
  CallbackFunc func = nullptr;
  void* arg = nullptr;
  int err = 0;
};

// One for the process. Tasks start in the order in which they are submitted, and may overtake each
// other.
class AsyncTaskExecutor {
 public:
  // Starts the threads, 32 at most. Only the first call counts; all return its result.
  static int Init(int numPoolThreads);
  static constexpr int DefaultPoolSize() { return 10; }

  // -1 before Init.
  static int SubmitTask(AsyncTask* task);
  // The same as the callback of an operation, whose result the task gets.
  static void SubmitTask(void* task, int err);

  struct Counts {
    uint64_t queued = 0;    // ever
    uint64_t serviced = 0;  // of these, taken by a thread
  };
  static Counts GetCounts();
};

}  // namespace kivo::fs
