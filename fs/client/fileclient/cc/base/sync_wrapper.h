// How the blocking calls on file data run their tasks: on the calling thread, or, in a process that
// has chosen so (g_useAsyncDataProcs), on the file's queue while the caller sleeps.
#pragma once

#include <cerrno>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/base/thread_pool.h"

namespace kivo::fs {

struct SyncWrapper {
  // For a task that gives an error code.
  [[nodiscard]] static int Run(Op& op, const Fid& file, Task<int> task,
                               bool onQueue = g_useAsyncDataProcs) {
    // The queue may have to wait for what a pool's thread does, and the thread then for the queue.
    if (!onQueue || task.await_ready() || Crew::IsOnAny()) return op.Wait(std::move(task));
    return op.StartAndWait(QueueOf(file), std::move(task));
  }
  // For one that gives a number of bytes, or a negative error.
  [[nodiscard]] static int Count(Op& op, const Fid& file, Task<int> task,
                                 bool onQueue = g_useAsyncDataProcs) {
    return KivoThreadPool::IsOnClientQueue() ? -EDEADLK : Run(op, file, std::move(task), onQueue);
  }
};

}  // namespace kivo::fs
