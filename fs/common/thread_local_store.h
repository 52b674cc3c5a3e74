// A value of a thread's own, made on demand and destroyed with the thread.
#pragma once

#include <cstddef>
#include <memory>
#include <new>
#include <utility>

namespace kivo::fs {

// Each type T has one such value for each thread.
template <class T>
class ThreadLocalStore {
 public:
  static T* createLocalStore() {  // anew, if there was one
    static thread_local AtThreadEnd atThreadEnd;
    deleteLocalStore();
    return value_ = new (memory_) T();
  }
  static T* getLocalStore() { return value_; }
  static void deleteLocalStore() {
    if (T* value = std::exchange(value_, nullptr)) std::destroy_at(value);
  }

 private:
  struct AtThreadEnd {
    ~AtThreadEnd() { deleteLocalStore(); }
  };

  // Plain data, because a thread may still ask after its thread-local objects are gone: what a
  // process does at its exit comes last.
  alignas(T) static inline constinit thread_local std::byte memory_[sizeof(T)] = {};
  static inline constinit thread_local T* value_ = nullptr;
};

}  // namespace kivo::fs
