#include "fs/common/memory/arena.h"

#include <algorithm>
#include <bit>

namespace kivo::fs {
namespace {

// The counters to keep, or null while nobody asked for them.
ArenaDbg::MemoryUse* Counters(ArenaDbg::Id tag) {
  return ArenaDbg::MemDebugEnabled.load(std::memory_order_relaxed) ? &ArenaDbg::AllocCnt[tag]
                                                                   : nullptr;
}

}  // namespace

Arena::Arena(ArenaDbg::Id tag) : tag_(tag) {
  if (auto* use = Counters(tag_)) {
    use->outstandingArenas++;
    use->totalArenas++;
  }
}

Arena::~Arena() {
  FreeMem();
  if (auto* use = Counters(tag_)) use->outstandingArenas--;
}

void Arena::FreeMem() {
  if (auto* use = Counters(tag_)) {
    use->outstandingBytes -= static_cast<int64_t>(blocksMemSz_);
    use->outstandingBlocks -= static_cast<int64_t>(blocks_.size());
  }
  blocks_.clear();
  blocksMemSz_ = 0;
  allocPtr_ = nullptr;
  allocBytesLeft_ = 0;
}

byte_t* Arena::AllocateFallback(size_t size) {
  // A large piece gets a block of its own, so that the current one goes on serving small ones.
  if (size > kDefaultBlockSz / 4) return AllocateNewBlock(size);
  allocPtr_ = AllocateNewBlock(kDefaultBlockSz);
  allocBytesLeft_ = kDefaultBlockSz;
  return Take(size);
}

byte_t* Arena::AllocateNewBlock(size_t size) {
  blocks_.push_back(std::make_unique_for_overwrite<byte_t[]>(size));
  blocksMemSz_ += size;
  if (auto* use = Counters(tag_)) {
    use->outstandingBytes += static_cast<int64_t>(size);
    use->totalBytes += static_cast<int64_t>(size);
    use->outstandingBlocks++;
    use->totalBlocks++;
    use->sizes[std::min<size_t>(std::bit_width(size) - 1, use->sizes.size() - 1)]++;
  }
  return blocks_.back().get();
}

}  // namespace kivo::fs
