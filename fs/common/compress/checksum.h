// The block checksum and the 64-bit hash that every layer shares.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <span>

namespace kivo::fs {

// The system's 32-bit block checksum: the XOR of a logical block's little-endian 32-bit words.
// A piece of the block is summed with the position of its first byte in the block, and the
// checksum of the whole is the XOR of those of its pieces.
struct XorCrc32 {
  // Of `len` bytes at `piece`, which stand at position `off` of their block.
  static uint32_t Compute(const void* piece, size_t len, uint64_t off = 0);

  // Of the bytes of several buffers, one after the other, the first at position `off`.
  static uint32_t Compute(std::span<const iovec> pieces, uint64_t off = 0);

  // Of `len` bytes that begin at `b` plus `off`, where `off` is also their position.
  static uint32_t ComputeUnalign(const void* b, int off, int len) {
    auto piece = reinterpret_cast<uintptr_t>(b) + static_cast<intptr_t>(off);
    return Compute(reinterpret_cast<const void*>(piece), len, static_cast<uint32_t>(off));
  }
};

// The published MurmurHash64A of `len` bytes.
uint64_t MurmurHash64A(const void* key, int len, uint64_t seed);

}  // namespace kivo::fs
