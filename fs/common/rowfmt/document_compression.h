// The compressed form of a stored document's body: a table of chunks, then the chunks.
#pragma once

#include <vector>

#include "fs/common/compress/compress.h"
#include "fs/common/rowfmt/bytes.h"

namespace kivo::fs {

// No longer document is compressed, and no longer body expanded.
inline constexpr uint32_t kMaxCompressedDocSize = 1 << 28;

// The table. A chunk that is stored as long as it is, is stored raw.
class RowColCompressionDesc {
 public:
  explicit RowColCompressionDesc(uint32_t compressionType = 0,
                                 uint16_t chunkSize = CompressChunkSize)
      : compressionType_(compressionType), chunkSize_(chunkSize) {}

  static bool IsValidCompressionType(uint32_t type) { return type <= CompressionType::MaxVal; }
  static bool IsValidChunkSize(uint16_t size) { return size && size % CompressChunkSize == 0; }
  static uint8_t EncodeFlags(uint32_t type, uint16_t chunkSize) {
    return type << 4 | chunkSize / CompressChunkSize;
  }
  static void DecodeFlags(uint8_t flags, uint32_t* type, uint16_t* chunkSize) {
    *type = flags >> 4;
    *chunkSize = (flags & 7) * CompressChunkSize;
  }

  // The size of the table for so many bytes.
  static uint32_t ComputeSerializedSize(uint32_t length, uint16_t chunkSize = CompressChunkSize) {
    return 6 + 2 * ((uint64_t{length} + chunkSize - 1) / chunkSize);
  }

  // All chunks but the last must be full.
  void AddChunk(uint16_t ulen, uint16_t clen) { chunks_.push_back({clen, ulen}); }

  uint32_t compressionType() const { return compressionType_; }
  uint16_t chunkSize() const { return chunkSize_; }
  uint32_t nChunks() const { return chunks_.size(); }
  uint16_t compressedSize(uint32_t chunk) const { return chunks_[chunk].clen; }
  uint16_t uncompressedSize(uint32_t chunk) const { return chunks_[chunk].ulen; }
  uint32_t TotalCompressedSize() const;
  uint32_t TotalUncompressedSize() const;

  // Returns the bytes written, 0 if they don't fit.
  uint32_t Serialize(char* out, uint32_t capacity) const;
  [[nodiscard]] int Deserialize(ByteReader* r);

 private:
  struct ChunkInfo {
    uint16_t clen;
    uint16_t ulen;
  };

  uint32_t compressionType_;
  uint16_t chunkSize_;
  std::vector<ChunkInfo> chunks_;
};

// The results are 0 or EINVAL, and for a chunk that does not expand the decompressor's code.
struct RowColCompressor {
  // Room that is enough for the output, given the uncompressed size.
  static uint32_t ComputeBufSizeForCompression(uint32_t n);
  static uint32_t ComputeBufSizeForDecompression(uint32_t n) { return n + CompressChunkSize; }

  [[nodiscard]] static int Compress(StringRef in, uint32_t type, uint16_t chunkSize, char* out,
                                    uint32_t capacity, uint32_t* used);
  [[nodiscard]] static int Compress(StringRef in, uint32_t type, char* out, uint32_t capacity,
                                    uint32_t* used) {
    return Compress(in, type, CompressChunkSize, out, capacity, used);
  }

  // Both refuse empty chunks, missing ones and more than kMaxCompressedDocSize before they start.
  [[nodiscard]] static int SizeAfterDecompression(StringRef compressed, uint32_t* size);
  [[nodiscard]] static int Decompress(ByteReader* r, char* out, uint32_t capacity, uint32_t* used);
};

}  // namespace kivo::fs
