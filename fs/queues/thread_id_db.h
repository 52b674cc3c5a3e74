// A record in a host's shared memory that tells tools which thread serves which dispatcher queue.
#pragma once

#include <sys/types.h>

#include <cstdint>

#include "fs/common/cpu_queue.h"
#include "fs/common/export.h"

namespace kivo::fs {

struct YormTidDB {
  pid_t tid[kMaxInstances][kMaxCpuQueues];
  pid_t yormPid;
  int32_t numInstances;
};

// Threads that are bound from now on enter themselves in the record, a YormTidDB.
KIVO_EXPORT void ThreadIdDBInit(void* record, int numInstances);
KIVO_EXPORT void ThreadIdDBSetYormPID(pid_t pid);  // does nothing without a record

}  // namespace kivo::fs
