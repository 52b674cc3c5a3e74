// Compression of file blocks and table rows, a chunk of 8 KiB at a time.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

#include "fs/common/export.h"

namespace kivo::fs {

inline constexpr size_t CompressChunkSize = 8192;

// How a chunk is compressed, as messages and stored rows name it. The old value is the default and
// means LZF wherever types are compared.
struct CompressionType {
  enum : uint8_t { OLD_LZF = 0, LZF = 1, LZ4 = 2, ZLIB = 3, MaxVal = ZLIB, OFF = 31 };

  static bool Equal(uint8_t a, uint8_t b) { return Known(a) == Known(b); }
  static bool LessThanEqual(uint8_t a, uint8_t b) { return Known(a) <= Known(b); }
  static bool GreaterThanEqual(uint8_t a, uint8_t b) { return Known(a) >= Known(b); }
  static bool GreaterThan(uint8_t a, uint8_t b) { return Known(a) > Known(b); }

 private:
  static uint8_t Known(uint8_t type) { return type == OLD_LZF ? uint8_t{LZF} : type; }
};

inline constexpr uint8_t DefaultCompressionType = CompressionType::LZF;

// "default", "lzf", "lz4", "zlib", or "unknown".
const char* CompressionName(uint8_t type);

// The chunks that zlib has compressed and expanded. Only hosts read them.
KIVO_EXPORT extern std::atomic<uint64_t> zlibDeflateCount;
KIVO_EXPORT extern std::atomic<uint64_t> zlibInflateCount;

struct Compressor {
  // Compresses a chunk into the vectors, one after the other, and tells the length and the checksum
  // (XorCrc32) of the result; both may be null. Returns 0, -E2BIG when the result would not be an
  // eighth smaller than the chunk or has no room, or -EINVAL for an unknown type. After an error
  // the vectors hold anything.
  [[nodiscard]] static int Compress(uint32_t type, const void* in, size_t length,
                                    std::span<const iovec> out, uint16_t* compressedLength,
                                    uint32_t* checksum);

  // Expands a chunk that lies in the vectors and gives its first `outLen` bytes. Bytes behind the
  // chunk do no harm. Returns `outLen`, or a negative error when the chunk is corrupt (zlib's own
  // code or an errno value), holds less than `outLen`, or has an unknown type.
  [[nodiscard]] static int Decompress(uint32_t type, std::span<const iovec> in, void* out,
                                      int outLen);
};

}  // namespace kivo::fs
