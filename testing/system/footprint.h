// For programs that run long, and must not grow.
#pragma once

#include <malloc.h>

#include <cstdio>
#include <filesystem>

// Where a sanitizer keeps the heap, only it knows.
extern "C" __attribute__((weak)) size_t __sanitizer_get_current_allocated_bytes();

// What the process uses. Grows by no more than it did at the start, however long it runs.
struct Footprint {
  long kib = 0, files = 0, threads = 0;

  // `remembered` are the bytes that are this program's own.
  static Footprint Take(size_t remembered = 0) {
    const auto count = [](const char* path) {
      return std::distance(std::filesystem::directory_iterator(path), {});
    };
    const struct mallinfo2 heap = mallinfo2();
    const size_t used = __sanitizer_get_current_allocated_bytes
                            ? __sanitizer_get_current_allocated_bytes()
                            : heap.uordblks + heap.hblkhd;
    return {static_cast<long>(used - remembered) >> 10, count("/proc/self/fd"),
            count("/proc/self/task")};
  }
  void Print(const char* when) const {
    printf("%s: %ld KiB, %ld open files, %ld threads\n", when, kib, files, threads);
  }
};
