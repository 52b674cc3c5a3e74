// Which dispatcher queue the calling thread serves. The dispatcher binds its threads; what lies
// below it, like the tracers and the per-instance pools, only asks.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>

namespace kivo::fs {

inline constexpr int kMaxInstances = 32;  // dispatcher instances of a process
inline constexpr int kMaxCpuQueues = 31;  // queues of an instance

struct CpuQueue {
  int32_t instance = 0;
  int16_t queue = 0;

  bool operator==(const CpuQueue&) const = default;
};

// The calling thread's binding. A thread that was never bound counts as instance 0, queue 0.
CpuQueue MyCpuQueue();
void SetMyCpuQueue(CpuQueue binding);

// A host that binds threads of its own points this at the thread-specific key in which it keeps
// their bindings: the instance in the high 32 bits of the value, the queue in the low 16. Null,
// as at the start, means that the library keeps them itself. Set before any thread is bound.
extern std::atomic<const pthread_key_t*> CpuQKey;

}  // namespace kivo::fs
