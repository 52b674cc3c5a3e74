/*
 * Keeps each thread's queue binding, in a thread-local variable or, once CpuQKey is set, packed
 * into the value of that key.
 */
#include "fs/common/cpu_queue.h"

namespace kivo::fs {

std::atomic<const pthread_key_t*> CpuQKey = nullptr;

namespace {
thread_local CpuQueue g_binding;
}

CpuQueue MyCpuQueue() {
  const pthread_key_t* key = CpuQKey.load(std::memory_order_acquire);
  if (!key) return g_binding;
  // A thread that has set no value reads null, which unpacks to instance 0, queue 0.
  auto value = reinterpret_cast<uintptr_t>(pthread_getspecific(*key));
  return {static_cast<int32_t>(value >> 32), static_cast<int16_t>(value)};
}

void SetMyCpuQueue(CpuQueue binding) {
  const pthread_key_t* key = CpuQKey.load(std::memory_order_acquire);
  if (!key) {
    g_binding = binding;
    return;
  }
  // Without the unsigned casts the sign of a negative queue would spread into the instance's bits;
  // so -1 is stored as 0xffff.
  uintptr_t value = uintptr_t{static_cast<uint32_t>(binding.instance)} << 32 |
                    static_cast<uint16_t>(binding.queue);
  pthread_setspecific(*key, reinterpret_cast<void*>(value));
}

}  // namespace kivo::fs
