// A value of a thread's own, made on demand and destroyed with the thread.
#pragma once

#include <optional>

namespace kivo::fs {

// Each type T has one such value for each thread.
template <class T>
class ThreadLocalStore {
 public:
  static T* createLocalStore() { return &Mine().emplace(); }  // anew, if there was one
  static T* getLocalStore() { return Mine() ? &*Mine() : nullptr; }
  static void deleteLocalStore() { Mine().reset(); }

 private:
  static std::optional<T>& Mine() {
    static thread_local std::optional<T> value;
    return value;
  }
};

}  // namespace kivo::fs
