// Sleeps and wakes on a word of memory, between the threads of this process.
#pragma once

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cassert>
#include <cstdint>
#include <ctime>

namespace kivo::fs {

// Set on threads that serve others and must not fall asleep: they would keep those from going on.
inline thread_local bool t_mustNotWait = false;

// A thread that serves a queue, until the end of the scope. Only debug builds look.
struct MustNotWait {
#ifndef NDEBUG
  MustNotWait() { t_mustNotWait = true; }
  MustNotWait(const MustNotWait&) = delete;
  ~MustNotWait() { t_mustNotWait = before; }
  const bool before = t_mustNotWait;
#endif
};

// Stands before whatever puts a thread to sleep until another has done something.
inline void MayWaitHere() { assert(!t_mustNotWait); }

// Waking takes no more than the address, so the word may be gone by then. A wait may have a limit.
inline void Futex(std::atomic<uint32_t>* word, int operation, uint32_t value,
                  const timespec* limit = nullptr) {
  if (operation == FUTEX_WAIT) MayWaitHere();
  syscall(SYS_futex, word, operation | FUTEX_PRIVATE_FLAG, value, limit, nullptr, 0);
}

}  // namespace kivo::fs
