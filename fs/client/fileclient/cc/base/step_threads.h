// Threads for the steps of operations that block: Blocking and LookUp in op.h. What the host has
// its own executor do, and may wait there, never holds them up.
#pragma once

#include "fs/client/fileclient/cc/base/task_executor.h"

namespace kivo::fs {

constexpr int kStepThreads = 10;  // for steps that nobody waits for

// Runs the task soon. One that others may wait for waits for no other kind of thread.
void RunStep(const AsyncTask& task, bool othersWait);
// Whether the calling thread runs what others may wait for.
bool IsOnLookUpThread();

}  // namespace kivo::fs
