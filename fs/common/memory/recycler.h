// For objects that one thread makes and another is done with, at a high rate. The allocator would
// have the two wait for each other. Here an object is destroyed only when the next is made in its
// place, so all that it holds is freed by the thread that wants as much again.
#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <utility>

#include "fs/common/memory/sanitizer.h"

namespace kivo::fs {

// Keeps up to twice `kKept` objects, for good. They have a member `T* nextRetired`. No thread waits
// for another.
template <class T, size_t kKept>
class Recycler {
 public:
  template <class... Args>
  T* Make(Args... args) {
    T* const old = Take();
    if (!old) return new T(args...);
    std::destroy_at(old);
    return std::construct_at(old, args...);
  }

  // In the place of `delete`, for one that holds nothing but a little memory.
  void Retire(T* object) {
    if (kChecksAddresses || numRetired_.fetch_add(1, std::memory_order_relaxed) >= kKept) {
      delete object;
      return;
    }
    T*& next = object->nextRetired = retired_.load(std::memory_order_relaxed);
    while (!retired_.compare_exchange_weak(next, object, std::memory_order_release)) {
    }
  }

 private:
  T* Take() {
    if (isTaking_.exchange(true, std::memory_order_acquire)) return nullptr;
    if (!ready_ && retired_.load(std::memory_order_relaxed)) {
      ready_ = retired_.exchange(nullptr, std::memory_order_acquire);
      numRetired_.store(0, std::memory_order_relaxed);
    }
    T* const taken = ready_;
    if (taken) ready_ = taken->nextRetired;
    for (size_t at = 0; ready_ && at < sizeof(T); at += 64) {
      __builtin_prefetch(reinterpret_cast<char*>(ready_) + at, /*rw=*/1);
    }
    isTaking_.store(false, std::memory_order_release);
    return taken;
  }

  alignas(64) std::atomic<T*> retired_ = nullptr;
  std::atomic<size_t> numRetired_ = 0;              // since those were last taken
  alignas(64) std::atomic<bool> isTaking_ = false;  // guards ready_
  T* ready_ = nullptr;
};

}  // namespace kivo::fs
