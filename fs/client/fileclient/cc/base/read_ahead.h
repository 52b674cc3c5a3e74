// The process's threads that read ahead for open files.
#pragma once

#include <functional>

#include "fs/client/fileclient/cc/base/task_executor.h"

namespace kivo::fs {

// Runs the work on one of them, soon. The first call starts them, as many as the settings say; if
// there are to be none, nothing runs and the result is false.
bool ReadAhead(std::function<void()> work);
// Runs a task, but only if one of them is idle. For what must not queue behind other work.
bool ReadAheadAtOnce(const AsyncTask& task);
// Starts them too.
bool HasReadAheadThreads();

}  // namespace kivo::fs
