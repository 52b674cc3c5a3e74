// Memory for many small pieces that are all freed at once: decoded rows, documents, keys.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "fs/common/memory/arena_debug.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

// Carves pieces from blocks of its own. Nothing is freed one by one, and no destructor of what
// lies inside runs. One thread at a time uses an arena.
class Arena {
 public:
  static constexpr size_t kDefaultBlockSz = 4096;

  explicit Arena(ArenaDbg::Id tag = ArenaDbg::TagMisc);
  Arena(const Arena&) = delete;
  Arena& operator=(const Arena&) = delete;
  ~Arena();

  // That many bytes, not cleared; null for none.
  byte_t* Allocate(size_t size) {
    if (size == 0) return nullptr;
    return size <= allocBytesLeft_ ? Take(size) : AllocateFallback(size);
  }

  // The same at an address that any scalar type can use.
  byte_t* AllocateAligned(size_t size) {
    if (size == 0) return nullptr;
    size_t slop = -reinterpret_cast<uintptr_t>(allocPtr_) % kAlign;
    if (size > allocBytesLeft_ || size + slop > allocBytesLeft_) return AllocateFallback(size);
    return Take(size + slop) + slop;
  }

  // Frees every piece. The arena is empty and usable again.
  void FreeMem();

  // The bytes of all blocks held.
  size_t MemoryUsage() const { return blocksMemSz_; }

  // An operation that collects several arenas chains them here. The arena never follows the link.
  void setNext(Arena* next) { next_ = next; }
  Arena* getNext() const { return next_; }

 private:
  static constexpr size_t kAlign = 8;

  byte_t* Take(size_t size) {
    byte_t* piece = allocPtr_;
    allocPtr_ += size;
    allocBytesLeft_ -= size;
    return piece;
  }
  byte_t* AllocateFallback(size_t size);
  byte_t* AllocateNewBlock(size_t size);

  ArenaDbg::Id tag_;
  std::vector<std::unique_ptr<byte_t[]>> blocks_;
  size_t blocksMemSz_ = 0;
  byte_t* allocPtr_ = nullptr;  // the free rest of the block that small pieces come from
  size_t allocBytesLeft_ = 0;
  Arena* next_ = nullptr;
};

}  // namespace kivo::fs
