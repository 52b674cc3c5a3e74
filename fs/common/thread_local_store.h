// A value of a thread's own, made on demand and destroyed with the thread: after its thread_local
// objects, whose destructors may still use it. The main thread's lasts as long as the process.
#pragma once

#include <pthread.h>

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

// A key's destructor runs again if that of another key made new values.
inline void DeleteLocalStoresAtThreadEnd() {
  static pthread_key_t key;
  static const bool made =
      pthread_key_create(&key, [](void*) { deleteAllLocalStoreForThread(); }) == 0;
  if (made) pthread_setspecific(key, &key);
}

// Each type T has one such value for each thread.
template <class T>
class ThreadLocalStore {
 public:
  static T* createLocalStore() {  // anew, if there was one
    DeleteLocalStoresAtThreadEnd();
    if (!std::exchange(family_.listed, true)) {
      family_.next = std::exchange(LocalStoreFamily::first, &family_);
    }
    deleteLocalStore();
    return value_ = new (memory_) T();
  }
  static T* getLocalStore() { return value_; }
  static T& getOrCreateLocalStore() { return value_ ? *value_ : *createLocalStore(); }
  static void deleteLocalStore() {
    if (T* value = std::exchange(value_, nullptr)) std::destroy_at(value);
  }

 private:
  alignas(T) static inline constinit thread_local std::byte memory_[sizeof(T)] = {};
  static inline constinit thread_local T* value_ = nullptr;
  static inline constinit thread_local LocalStoreFamily family_ = {&deleteLocalStore};
};

}  // namespace kivo::fs
