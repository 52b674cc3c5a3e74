// A value of a thread's own, made on demand and destroyed with the thread.
#pragma once

#include <cstddef>
#include <memory>
#include <new>
#include <utility>

namespace kivo::fs {

// A type of which the calling thread has had a value.
struct LocalStoreFamily {
  void (*release)();
  LocalStoreFamily* next = nullptr;
  bool listed = false;

  static inline constinit thread_local LocalStoreFamily* first = nullptr;
};

// Destroys the calling thread's values of all types.
inline int deleteAllLocalStoreForThread() {
  for (auto* family = LocalStoreFamily::first; family; family = family->next) family->release();
  return 0;
}

// Each type T has one such value for each thread.
template <class T>
class ThreadLocalStore {
 public:
  static T* createLocalStore() {  // anew, if there was one
    static thread_local AtThreadEnd atThreadEnd;
    if (!std::exchange(family_.listed, true)) {
      family_.next = std::exchange(LocalStoreFamily::first, &family_);
    }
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
  static inline constinit thread_local LocalStoreFamily family_ = {&deleteLocalStore};
};

}  // namespace kivo::fs
