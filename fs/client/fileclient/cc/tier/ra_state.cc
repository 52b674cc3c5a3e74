/*
 * Judges from the blocks a reader touches whether it moves forward, and hands out ranges to fetch
 * ahead of it. TrackRead passes a read on block by block; TrackBlock sorts them into hits, misses
 * and early arrivals, and marks read-ahead as due. The two Get calls pick a reach by the hits so
 * far and move their own positions on through Next, which clears the mark, so TrackRead has to
 * come first.
 */
#include "fs/client/fileclient/cc/tier/ra_state.h"

#include <utility>

namespace kivo::fs {

struct RAState::Reach {
  uint32_t windows;    // ahead of the reader's, at most
  uint32_t megabytes;  // at a time
};

namespace {

constexpr uint64_t kWindow = 1 << 20;
constexpr uint64_t kBlock = kWindow / 8;

constexpr struct Step {
  uint32_t hits;  // from so many on
  uint32_t tokenWindows, tokenMegabytes, adviseWindows, adviseMegabytes;
} kSteps[] = {
    {256, 256, 48, 384, 48}, {128, 256, 48, 192, 24}, {96, 128, 48, 96, 12},
    {64, 64, 48, 48, 6},     {32, 32, 16, 24, 4},     {16, 16, 8, 18, 3},
    {8, 8, 4, 12, 2},        {4, 4, 2, 6, 1},         {0, 2, 1, 2, 1},
};

// The steps run from many hits to few, and the 0 of the last one ends the search. With 20 hits the
// step for 16 applies: tokens for 8 MiB at a time, up to 16 windows ahead.
const Step& StepAt(uint32_t hits) {
  const Step* step = kSteps;
  while (hits < step->hits) ++step;
  return *step;
}

}  // namespace

void RAState::TrackRead(uint32_t chunkIndex, uint64_t offset, uint64_t length) {
  if (chunkIndex_ < chunkIndex) {
    const RAState old = std::exchange(*this, {});
    chunkIndex_ = chunkIndex;
    raHits_ = old.raHits_;
    raPos_ = old.nextChunkRAPos_;
    adviseRAPos_ = old.nextChunkAdviseRAPos_;
  }
  doRA_ = doAdviseRA_ = false;
  // A long read fills all of its blocks, or the window would never move; it misses only once.
  uint64_t block = offset / kBlock;
  while (TrackBlock(block) && (block + 1) * kBlock < offset + length) ++block;
}

// With raWindow_ at 5, a block in window 3 is a miss, window 4 is tolerated uncounted, a new block
// in window 5 is a hit, 6 to 8 are noted in the map for later, and 9 is a miss.
bool RAState::TrackBlock(uint64_t block) {
  const uint64_t window = block / 8;
  const uint64_t bit = uint64_t{1} << block % 8;
  if (window + 1 < raWindow_) {
    if (++raMisses_ >= 4) *this = {};
    return false;
  }
  if (window >= raWindow_ + 4) {
    if (++raMisses_ > 4) {
      *this = {};
      raWindow_ = window + 1;
    }
    return false;
  }
  if (window != raWindow_) {
    if (window > raWindow_) raMap_ |= bit << 8 * (window - raWindow_);
    doRA_ = doAdviseRA_ = true;
  } else if (!(raMap_ & bit)) {
    Hit(bit);
  }
  return true;
}

void RAState::Hit(uint64_t bit) {
  raMap_ |= bit;
  if (++raHits_ % 3 == 0 && raMisses_ != 0) --raMisses_;
  doRA_ = doAdviseRA_ = true;
  // A full window moves on. Windows after the first were filled early, without counting as hits,
  // so their eight blocks are credited here.
  for (bool isFirst = true; (raMap_ & 0xff) == 0xff; isFirst = false) {
    raMap_ >>= 8;
    ++raWindow_;
    if (isFirst) continue;
    raMisses_ = 0;
    raHits_ += 8;
  }
}

std::optional<RAState::Range> RAState::Next(Reach reach, uint64_t* position, bool* isDue) const {
  if (!*isDue || *position / kWindow > raWindow_ + reach.windows) return {};
  *isDue = false;
  const uint64_t length = reach.megabytes * kWindow;
  return Range{std::exchange(*position, *position + length), length};
}

std::optional<RAState::Range> RAState::GetTokenRAParams() {
  const Step& step = StepAt(raHits_);
  return Next({step.tokenWindows, step.tokenMegabytes}, &raPos_, &doRA_);
}

std::optional<RAState::Range> RAState::GetAdviseRAParams() {
  const Step& step = StepAt(raHits_);
  return Next({step.adviseWindows, step.adviseMegabytes}, &adviseRAPos_, &doAdviseRA_);
}

bool RAState::CarryOver(uint64_t length, bool tokensOnly) {
  // A position other than 0 means that the next chunk was served already. TrackRead takes it over
  // when the reader gets there.
  if (nextChunkRAPos_ != 0) return false;
  nextChunkRAPos_ = length;
  if (!tokensOnly) nextChunkAdviseRAPos_ = length;
  return true;
}

}  // namespace kivo::fs
