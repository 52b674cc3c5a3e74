// Whether a daemon's file is read in sequence, though its reads may overtake each other.
//
// The file is seen as windows of 1 MiB, each of eight blocks. A window counts as read once a read
// has begun in each block. After two of these the next is fetched while the current one is being
// read. After four reads far from it the cache is passed by, until one begins a window.
#pragma once

#include <cstdint>

namespace kivo::fs {

class ReadPattern {
 public:
  static constexpr uint64_t RA_SIZE = 256 << 10;  // one unit that is read ahead
  static constexpr int NUM_RA = 2;                // of them at a time

  // Without chunks the size is 0.
  explicit ReadPattern(uint64_t chunkSize) : chunksz_(chunkSize) {}

  struct Advice {
    bool skipCache;
    uint64_t raOff = 0;  // from where on so many units are to be read ahead
    int units = 0;

    bool operator==(const Advice&) const = default;
  };
  // Takes note of a read. Nothing is read ahead beyond its chunk.
  Advice Note(uint64_t offset);

  bool skipCache() const { return skipCache_; }

 private:
  bool Mark(uint64_t window, int block);
  void resetRAParams();

  const uint64_t chunksz_;
  uint64_t raWindow_ = 1;  // the one after the current one
  uint16_t raMap_ = 0;     // the blocks read: of the current window, and above of the next
  int raHits_ = 0;         // windows read in sequence
  int raMisses_ = 0;
  uint64_t raPos_ = 0;  // up to where it was read ahead
  bool skipCache_ = false;
};

}  // namespace kivo::fs
