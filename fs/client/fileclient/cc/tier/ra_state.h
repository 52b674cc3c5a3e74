// Tells from the reads of a chunk whether they are sequential, and how far to read ahead of them:
// for tokens, and for advice to the servers that hold the data. Nothing here locks.
//
// A chunk falls into windows of 1 MiB, each of eight blocks. The window moves on when all of its
// blocks were read.
#pragma once

#include <cstdint>
#include <optional>

namespace kivo::fs {

class RAState {
 public:
  struct Range {
    uint64_t offset;
    uint64_t length;
    bool operator==(const Range&) const = default;
  };

  // Once for each read, then the two questions.
  void TrackRead(uint32_t chunkIndex, uint64_t offset, uint64_t length);
  std::optional<Range> GetTokenRAParams();
  std::optional<Range> GetAdviseRAParams();

  // Whether so many bytes may be read ahead in the next chunk: once for each.
  bool CarryOver(uint64_t length, bool tokensOnly);

 private:
  struct Reach;
  std::optional<Range> Next(Reach reach, uint64_t* position, bool* isDue) const;
  // False for a miss.
  bool TrackBlock(uint64_t block);
  void Hit(uint64_t bit);

  uint32_t chunkIndex_ = 0;
  uint32_t raHits_ = 0;
  uint32_t raMisses_ = 0;
  uint64_t raWindow_ = 0;
  uint64_t raMap_ = 0;  // a bit for each block that was read, of this window and the next three

  // Up to where was read ahead.
  uint64_t raPos_ = 0;
  uint64_t adviseRAPos_ = 0;
  uint64_t nextChunkRAPos_ = 0;
  uint64_t nextChunkAdviseRAPos_ = 0;

  bool doRA_ = false;
  bool doAdviseRA_ = false;
};

}  // namespace kivo::fs
