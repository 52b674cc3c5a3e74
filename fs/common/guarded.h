// Keeps a failed allocation from leaving a C call as an exception.
#pragma once

#include <cerrno>
#include <cstdint>
#include <new>
#include <stdexcept>
#include <type_traits>

namespace kivo::fs {

// The result of work that may run out of memory; 0 if it has none.
template <class Work>
[[nodiscard]] int32_t Guarded(Work work) {
  try {
    if constexpr (std::is_void_v<decltype(work())>) {
      work();
      return 0;
    } else {
      return work();
    }
  } catch (const std::bad_alloc&) {
    return ENOMEM;
  } catch (const std::length_error&) {  // a caller's length that no string can have
    return ENOMEM;
  }
}

}  // namespace kivo::fs
