// Threads for steps that block, handed over by callbacks that must not: those on dispatcher queues
// and on RPC threads.
#pragma once

#include <cstdint>

#include "fs/common/callback.h"

namespace kivo::fs {

// func(arg, err) runs on a thread of the executor. The record belongs to the code that submits it
// and stays until then, as a rule in a work area.
struct AsyncTask {
  CallbackFunc func = nullptr;
  void* arg = nullptr;
  int err = 0;

  void Init(CallbackFunc function, void* argument) { *this = {function, argument}; }
};

// One for the process. Tasks start in the order in which they are submitted, and may overtake each
// other.
class AsyncTaskExecutor {
 public:
  // Starts the threads, 1 to 32, or as many as there can be. Only the first call counts that has
  // started any. What was submitted without any waits for the next call.
  static int Init(int numPoolThreads);
  static constexpr int DefaultPoolSize() { return 10; }

  // -1 before Init.
  static int SubmitTask(AsyncTask* task);
  // The same as the callback of an operation, whose result the task gets.
  static void SubmitTask(void* task, int err);

  // The executor, started with the default size if need be; null when that failed.
  static AsyncTaskExecutor* TaskExecInstance();
  static bool IsOnExecutor();

  static int GetPoolSize();
  static uint64_t GetQueuedCount();    // ever
  static uint64_t GetServicedCount();  // of these, taken by a thread
  static uint64_t GetActiveCount();    // the others
};

}  // namespace kivo::fs
