/*
 * Turns stored documents into a compressed form and back. The compressed form keeps the header
 * readable, with one bit flipped, and has a table and a run of chunks in place of the body.
 * StoredDoc finds the cut between header and body, RowColCompressor works on the body alone, and
 * RowColCompressionDesc is the table that tells where chunks end. When reading, the whole table is
 * checked against the bytes present before a chunk is decompressed. A chunk whose stored length
 * equals its uncompressed length is raw, and writer and reader both depend on that rule.
 */
#include "fs/common/rowfmt/document_compression.h"

#include <string>

#include "fs/common/rowfmt/document.h"
#include "fs/common/trace/trace.h"

// Traces why the bytes are refused, and returns.
#define REFUSE(...)               \
  do {                            \
    KTRACE(DB, Err, __VA_ARGS__); \
    return EINVAL;                \
  } while (false)

namespace kivo::fs {
namespace {

// First byte of the table. Documents already stored carry it, so with another value Deserialize
// would refuse them.
constexpr uint8_t kMagic = 0x5A;
// Measured on the whole stored document, header included.
constexpr uint32_t kMinCompressedDocSize = 32;

// Rounds up to a multiple of CompressChunkSize. If that is c, then 1 gives c, c + 1 gives 2c, and
// 0 stays 0.
uint32_t WholeChunks(uint32_t size) {
  return (size + CompressChunkSize - 1) / CompressChunkSize * CompressChunkSize;
}

// Reads the table, and checks it against the bytes that follow.
int ReadTable(ByteReader* r, RowColCompressionDesc* table) {
  if (int err = table->Deserialize(r)) return err;
  // Taking each length off what is left, instead of adding them up, can't overflow. With 100 bytes
  // left and chunks of 60 and 50, the first leaves 40 and the second is refused. Bytes beyond the
  // last chunk are let through.
  uint32_t left = r->left();
  for (uint32_t i = 0; i < table->nChunks(); i++) {
    const uint32_t stored = table->compressedSize(i);
    if (stored == 0) REFUSE("chunk %u of the compressed doc is empty", i);
    if (stored > left) {
      REFUSE("input buffer incomplete for decompression of chunk %u expected %d found %d", i,
             stored, left);
    }
    left -= stored;
  }
  // A table without chunks has a total of 0, so it is refused here as well.
  const uint32_t total = table->TotalUncompressedSize();
  if (total == 0 || total > kMaxCompressedDocSize) REFUSE("invalid uncompressed size %u", total);
  return 0;
}

// A stored document, cut behind its header.
struct StoredDoc {
  // Reads the two descriptors in their stored order, through one context, to learn where the
  // header ends. Of their contents only the compression bit is kept.
  int Parse(StringRef stored) {
    if (stored.size() > UINT32_MAX) return EINVAL;
    ByteReader reader(stored.data(), stored.size());
    DocumentSerializeContext ctx;
    RootTimeDescriptor root;
    if (int err = root.ParseFromRowCol(&reader, &ctx)) return err;
    if (int err = TimeDescriptor().ParseFromRowCol(&reader, &ctx)) return err;
    header = stored.substr(0, reader.curLoc());
    body = reader.rest();
    compressed = root.HasCompression();
    return 0;
  }

  // Writes the header of the other form.
  void CopyHeaderFlipped(char* out) const {
    // One flip serves both directions, because each caller has made sure of the form it starts
    // from: compressing turns compressed documents away, and decompressing has already dealt with
    // plain ones. The flag sits in the first byte.
    std::ranges::copy(header, out);
    *out ^= RootTimeDescriptor::HasCompressionMask;
  }

  // Views into the bytes given to Parse, which must outlive them.
  StringRef header, body;
  bool compressed = false;
};

}  // namespace

uint32_t RowColCompressionDesc::TotalCompressedSize() const {
  uint32_t total = 0;
  for (const ChunkInfo& chunk : chunks_) total += chunk.clen;
  return total;
}

// Chunks before the last are full, so three chunks of size c with 100 bytes in the last make 2c +
// 100.
uint32_t RowColCompressionDesc::TotalUncompressedSize() const {
  return chunks_.empty() ? 0 : (nChunks() - 1) * chunkSize_ + chunks_.back().ulen;
}

// Takes 6 bytes and 2 more for each chunk, so 12 for three. Of the uncompressed sizes it stores
// just the last chunk's, as the others equal the chunk size. Compress reserves
// ComputeSerializedSize bytes for this, so a change of layout has to be made there and in
// Deserialize, too. Returns 0 if `capacity` is too small.
uint32_t RowColCompressionDesc::Serialize(char* out, uint32_t capacity) const {
  WriteContext buffer(out, capacity);
  ByteWriter w(WriteContextPrinter, &buffer);
  w.WriteUint16Bytes(kMagic, 1);
  w.WriteUint16Bytes(EncodeFlags(compressionType_, chunkSize_), 1);
  w.WriteUint16Bytes(nChunks(), 2);
  w.WriteUint16Bytes(chunks_.empty() ? 0 : chunks_.back().ulen, 2);
  for (const ChunkInfo& chunk : chunks_) w.WriteUint16Bytes(chunk.clen, 2);
  return buffer.overflow ? 0 : buffer.i;
}

int RowColCompressionDesc::Deserialize(ByteReader* r) {
  chunks_.clear();
  const uint8_t magic = r->TakeByte(), flags = r->TakeByte();
  if (magic != kMagic)
    REFUSE("invalid magic in compression desc, expected %x found %x", kMagic, magic);
  // Both values share one byte, and the length checks further down need chunkSize_.
  DecodeFlags(flags, &compressionType_, &chunkSize_);
  if (!IsValidCompressionType(compressionType_)) {
    REFUSE("invalid compressionType %u from flags %u", compressionType_, flags);
  }
  if (!IsValidChunkSize(chunkSize_))
    REFUSE("invalid chunkSize %u from flags %u", chunkSize_, flags);

  uint16_t count, lastSize;
  if (r->ReadUint16Bytes(&count, 2)) REFUSE("input buf insufficient for nchunks");
  if (r->ReadUint16Bytes(&lastSize, 2)) {
    REFUSE("input buf insufficient for uncompressedSz of last chunk");
  }
  if (lastSize > chunkSize_) {
    REFUSE("uncompressedSz %u of last chunk is > chunkSize %u", lastSize, chunkSize_);
  }
  // The count is a mere claim until the lengths have been read. With 10 bytes left there can be 5
  // lengths at most, so no more is reserved even if it says 60000.
  chunks_.reserve(std::min<uint32_t>(count, r->left() / 2));
  for (int i = 0; i < count; i++) {
    uint16_t stored;
    if (r->ReadUint16Bytes(&stored, 2)) {
      REFUSE("input buf insufficient for compressedSz for chunk %d", i);
    }
    if (stored > chunkSize_) {
      REFUSE("compressedSz %u of chunk at index %u is > chunkSize %u", stored, i, chunkSize_);
    }
    // With a count of 3, chunks 0 and 1 have the full chunk size and chunk 2 has lastSize. Being
    // equal to that is allowed below, since it marks a raw chunk.
    const uint16_t size = i + 1 < count ? chunkSize_ : lastSize;
    if (stored > size) {
      REFUSE("compressedSz %u of chunk at index %u is > uncompressedSz %u", stored, i, size);
    }
    AddChunk(size, stored);
  }
  return 0;
}

uint32_t RowColCompressor::ComputeBufSizeForCompression(uint32_t n) {
  return WholeChunks(n) + RowColCompressionDesc::ComputeSerializedSize(n);
}

int RowColCompressor::Compress(StringRef in, uint32_t type, uint16_t chunkSize, char* out,
                               uint32_t capacity, uint32_t* used) {
  RowColCompressionDesc table(type, chunkSize);
  if (!table.IsValidCompressionType(type) || !table.IsValidChunkSize(chunkSize) || in.empty() ||
      in.size() > kMaxCompressedDocSize) {
    return EINVAL;
  }
  // The table's size follows from the input size, so the chunks can go behind its place first. It
  // is written last, when their lengths are known.
  const uint32_t tableSize = table.ComputeSerializedSize(in.size(), chunkSize);
  // Covers the worst case, in which no chunk shrinks and all are stored raw.
  if (capacity < tableSize + in.size()) return EINVAL;

  uint32_t end = tableSize;
  std::string padded;  // the last chunk is compressed at full size, too
  for (size_t start = 0; start < in.size(); start += chunkSize) {
    const StringRef chunk = in.substr(start, chunkSize);
    // Only the last chunk can be short, so `padded` stays empty until then, and that tells below
    // which bytes to compress.
    if (chunk.size() < chunkSize) padded.assign(chunk).resize(chunkSize);
    const iovec room{out + end, capacity - end};
    uint16_t stored;
    // If the compressor fails or gains nothing, the raw bytes overwrite its output. The comparison
    // is with the real length, not the padded one: a last chunk of 100 bytes that comes out at 100
    // or more is stored raw. Equality has to go this way, too, or the reader would take compressed
    // bytes for raw ones.
    if (Compressor::Compress(type, padded.empty() ? chunk.data() : padded.data(), chunkSize,
                             {&room, 1}, &stored, nullptr) ||
        stored >= chunk.size()) {
      stored = chunk.copy(out + end, chunk.size());
    }
    table.AddChunk(chunk.size(), stored);
    end += stored;
  }
  table.Serialize(out, tableSize);
  *used = end;
  return 0;
}

// Decompresses nothing, but still fails if the chunks behind the table are cut short.
int RowColCompressor::SizeAfterDecompression(StringRef compressed, uint32_t* size) {
  ByteReader reader(compressed.data(), compressed.size());
  RowColCompressionDesc table;
  if (int err = ReadTable(&reader, &table)) return err;
  *size = table.TotalUncompressedSize();
  return 0;
}

int RowColCompressor::Decompress(ByteReader* r, char* out, uint32_t capacity, uint32_t* used) {
  RowColCompressionDesc table;
  if (int err = ReadTable(r, &table)) return err;
  // A compressed last chunk comes out at full chunk size, padding included, so room is asked for
  // in whole chunks.
  const uint32_t needed = WholeChunks(table.TotalUncompressedSize());
  if (capacity < needed) {
    REFUSE("output buffer insufficient for decompression, expected %d found %d", needed, capacity);
  }
  uint32_t end = 0;
  for (uint32_t i = 0; i < table.nChunks(); i++) {
    const StringRef stored = r->TakeBytes(table.compressedSize(i));
    const uint32_t size = table.uncompressedSize(i);
    if (stored.size() == size) {
      end += stored.copy(out + end, size);
      continue;
    }
    // Callers allow for padding to 8 KiB only, which a last chunk of a larger size exceeds.
    std::string aside(capacity - end < table.chunkSize() ? table.chunkSize() : 0, '\0');
    const iovec in{const_cast<char*>(stored.data()), stored.size()};
    const int result =
        Compressor::Decompress(table.compressionType(), {&in, 1},
                               aside.empty() ? out + end : aside.data(), table.chunkSize());
    if (result < 0) {
      KTRACE(DB, Err, "decompress failed %d for chunk %d clen %zu ulen %d", result, i,
             stored.size(), size);
      // Callers test for a nonzero code, and this makes the negative result a positive one like
      // EINVAL.
      return -result;
    }
    // Copies nothing if `aside` is empty, as the chunk is then in place already. Otherwise it
    // brings over the real bytes and leaves the padding behind.
    aside.copy(out + end, size);
    end += size;
  }
  *used = end;
  return 0;
}

// The result is either `stored` itself or new bytes in the arena, so the caller must keep both
// alive while using it. An empty body is among the cases that give `stored` back, since Compress
// refuses it.
StringRef Document::CompressSerializedDoc(StringRef stored, bool /*storeFullTs*/,
                                          uint32_t compressionType, Arena* arena) {
  StoredDoc doc;
  if (!RowColCompressionDesc::IsValidCompressionType(compressionType) ||
      stored.size() < kMinCompressedDocSize || stored.size() > kMaxCompressedDocSize ||
      doc.Parse(stored) || doc.compressed) {
    return stored;
  }
  const uint32_t room = RowColCompressor::ComputeBufSizeForCompression(doc.body.size());
  auto* out = reinterpret_cast<char*>(arena->Allocate(doc.header.size() + room));
  uint32_t used;
  if (RowColCompressor::Compress(doc.body, compressionType, out + doc.header.size(), room, &used)) {
    return stored;
  }
  doc.CopyHeaderFlipped(out);
  return {out, doc.header.size() + used};
}

int Document::ComputeSizePostUncompression(StringRef stored, bool* compressed, uint32_t* size) {
  StoredDoc doc;
  if (int err = doc.Parse(stored)) return err;
  uint32_t body = doc.body.size();
  // Without compression `body` keeps its stored length, and the sum is just the size of `stored`.
  if (int err = doc.compressed ? RowColCompressor::SizeAfterDecompression(doc.body, &body) : 0) {
    return err;
  }
  *compressed = doc.compressed;
  *size = doc.header.size() + body;
  return 0;
}

int Document::DecompressSerializedDoc(StringRef stored, char* out, uint32_t capacity,
                                      uint32_t* used) {
  StoredDoc doc;
  if (int err = doc.Parse(stored)) return err;
  // Without room for the header, `capacity - header` below would wrap round to a huge number. Room
  // for a compressed body is checked by Decompress.
  if (capacity < (doc.compressed ? doc.header : stored).size()) return EINVAL;
  if (!doc.compressed) {
    *used = stored.copy(out, stored.size());
    return 0;
  }
  const uint32_t header = doc.header.size();
  ByteReader reader(doc.body.data(), doc.body.size());
  uint32_t body;
  if (int err = RowColCompressor::Decompress(&reader, out + header, capacity - header, &body)) {
    return err;
  }
  // The header and `*used` are written only once the body has succeeded, so after an error what is
  // in `out` doesn't count.
  doc.CopyHeaderFlipped(out);
  *used = header + body;
  return 0;
}

}  // namespace kivo::fs
