// Counts what `new` gives to each thread. For one source of a program.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <new>

inline thread_local uint64_t allocations = 0;

void* operator new(size_t size) {
  ++allocations;
  if (void* memory = malloc(size)) return memory;
  throw std::bad_alloc();
}
void operator delete(void* memory) noexcept { free(memory); }
void operator delete(void* memory, size_t) noexcept { free(memory); }
