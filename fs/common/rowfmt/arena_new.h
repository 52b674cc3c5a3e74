// Objects that live in an arena. Their destructors never run, so they must own nothing.
#pragma once

#include <cstring>
#include <memory>
#include <utility>

#include "fs/common/memory/arena.h"

namespace kivo::fs {

template <class T, class... Args>
T* ArenaNew(Arena* arena, Args&&... args) {
  return new (arena->AllocateAligned(sizeof(T))) T(std::forward<Args>(args)...);
}

// `count` zeroed elements; null for none.
template <class T>
T* ArenaArray(Arena* arena, size_t count) {
  auto* elements = reinterpret_cast<T*>(arena->AllocateAligned(count * sizeof(T)));
  std::uninitialized_value_construct_n(elements, count);
  return elements;
}

// A copy of the bytes; null for none.
template <class T>
T* ArenaCopy(Arena* arena, const T* bytes, size_t size) {
  static_assert(sizeof(T) == 1);
  return size ? static_cast<T*>(memcpy(arena->Allocate(size), bytes, size)) : nullptr;
}

}  // namespace kivo::fs
