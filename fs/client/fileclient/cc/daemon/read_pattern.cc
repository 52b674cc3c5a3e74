/*
 * Decides from the offsets of reads when to read ahead and when to pass by the cache. Note gives
 * each offset to Mark, which ticks off eighths of a 1 MiB window and counts completed windows as
 * hits and stray reads as misses. Two hits allow reading ahead; four misses stop it until a read
 * starts exactly on a window.
 */
#include "fs/client/fileclient/cc/daemon/read_pattern.h"

#include <algorithm>
#include <bit>

namespace kivo::fs {
namespace {

constexpr uint64_t kWindow = 1 << 20;
constexpr uint64_t kBlock = kWindow / 8;
constexpr int kEnoughHits = 2;
constexpr int kTooManyMisses = 4;

}  // namespace

// Returns whether it is time to read ahead, if the reads are in sequence.
bool ReadPattern::Mark(uint64_t window, int block) {
  // raWindow_ is one past the current window. The low byte of raMap_ holds the blocks of the
  // current window, the next byte those of the window after it. Reads in the window before are
  // late and not counted.
  if (window + 1 != raWindow_) {
    if (window == raWindow_) {
      raMap_ |= 0x100 << block;
    } else if (window + 2 != raWindow_) {
      raMisses_ += raMisses_ < INT32_MAX;
    }
    return false;
  }
  if (raMap_ & 1 << block) return false;
  raMap_ |= 1 << block;
  const int marked = std::popcount(static_cast<uint8_t>(raMap_));
  // The fourth to seventh new blocks of a window are the moments to read ahead.
  if (marked < 8) return marked > 3;

  raMap_ >>= 8;
  // Completing window 0 makes raWindow_ 2, so reading ahead starts at 2 MiB, beyond the window
  // that is now current.
  raPos_ = ++raWindow_ * kWindow;
  if (std::popcount(raMap_) >= 3) {  // too many came before their time
    raMisses_ += raMisses_ < INT32_MAX;
  } else {
    raMisses_ = std::max(raMisses_ - 1, 0);
    raHits_ = std::min(raHits_ + 1, kEnoughHits);
  }
  return false;
}

void ReadPattern::resetRAParams() { raHits_ = raMisses_ = raMap_ = 0; }

ReadPattern::Advice ReadPattern::Note(uint64_t offset) {
  const uint64_t window = offset / kWindow;
  const bool isDue = Mark(window, offset % kWindow / kBlock);
  if (raMisses_ >= kTooManyMisses) {
    if (offset % kWindow == 0) {
      resetRAParams();
      raWindow_ = window + 1;
      raMap_ = 1;  // this very read, without which the window would never be complete
    }
    return {skipCache_ = true};
  }
  if (raHits_ < kEnoughHits) return {skipCache_};
  skipCache_ = false;
  if (!isDue || raPos_ / kWindow > window + 1) return {false};

  Advice advice{false, raPos_};
  raPos_ += NUM_RA * RA_SIZE;
  // Units are added only while their end lies in the same chunk as the read itself. A chunk size
  // of 0 sets no limit.
  const auto endsInChunk = [&](int units) {
    return chunksz_ == 0 || (advice.raOff + units * RA_SIZE) / chunksz_ == offset / chunksz_;
  };
  while (advice.units < NUM_RA && endsInChunk(advice.units + 1)) ++advice.units;
  return advice;
}

}  // namespace kivo::fs
