// Threads for steps of operations that would hold up a queue: for those that block (Blocking and
// LookUp in op.h), which what the host has its own executor do never holds up, and for long
// calculations.
#pragma once

#include "fs/client/fileclient/cc/base/task_executor.h"

namespace kivo::fs {

// Runs the task soon. One that others may wait for waits for no other kind of thread.
void RunStep(const AsyncTask& task, bool othersWait);
// Runs soon what takes processor time, and never waits. False when there can be no thread for it.
[[nodiscard]] bool RunCalculation(const AsyncTask& task);
// Whether the calling thread runs what others may wait for.
bool IsOnLookUpThread();

}  // namespace kivo::fs
