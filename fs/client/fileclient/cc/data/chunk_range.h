// How a range of a file falls into the pieces that lie under one fid each.
#pragma once

#include <algorithm>
#include <cstdint>

#include "fs/client/fileclient/cc/inode/inode.h"

namespace kivo::fs {

struct ChunkPiece {
  uint64_t offset;  // of the first byte, counted from where the bytes of its fid begin
  uint64_t length;
};

// The piece with which the range begins. Most files have all their chunks under fids of their own;
// others keep their first cluster under the file's.
inline ChunkPiece NextPiece(uint64_t chunkSize, bool dataInPrimaryFid, uint64_t offset,
                            uint64_t length) {
  if (chunkSize == 0) return {offset, length};
  if (dataInPrimaryFid && offset < ClusterSize) {
    return {offset, std::min(length, ClusterSize - offset)};
  }
  const uint64_t inChunk = offset % chunkSize;
  return {inChunk, std::min(length, chunkSize - inChunk)};
}

}  // namespace kivo::fs
