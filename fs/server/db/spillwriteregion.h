// A piece of a spill file, on its way from who lays the file out to who writes it.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <span>

namespace kivo::fs {

struct SpillWriteRegion {
  // A step without bytes: a flush point, the end, or nothing at all.
  void InitZeroLen(bool flush, bool done) { *this = {.needFlush = flush, .writeDone = done}; }

  uint64_t offset = 0;
  uint32_t len = 0;
  uint32_t padLen = 0;  // up to the next cluster, behind bytes that may be compressed; a hole
  std::span<const iovec> iovs = {};  // `len` bytes, the producer's until it frees its memory
  bool canCompress = false;
  bool markCompressFailed = true;  // to be stored as they are
  bool needFlush = false;          // all so far is to be written before the next is asked for
  bool writeDone = false;          // the last
  uint8_t compressorType = 0;      // a FileCompressionType
};

}  // namespace kivo::fs
