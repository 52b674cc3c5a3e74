/*
 * Compresses and expands chunks through a table of codecs that share one flat-buffer interface.
 * Compress and Decompress pick the codec by type, go through a flat buffer when the vectors don't
 * offer one, and turn the codec's result into a status or a length. The buffers, the LZF table and
 * the zlib streams belong to the calling thread, so they need no lock, but each call overwrites
 * what the last one left there. The two zlib counters are shared by all threads.
 */
#include "fs/common/compress/compress.h"

#include <lz4.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <memory>

#include "fs/common/compress/checksum.h"
#include "fs/common/compress/lzf.h"
#include "fs/common/thread_local_store.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

std::atomic<uint64_t> zlibDeflateCount = 0;
std::atomic<uint64_t> zlibInflateCount = 0;

namespace {

// What the codecs of one thread work with, made when it compresses first.
struct Scratch {
  // A stream's state is null until its first use sets it up, so a thread that never used zlib has
  // nothing to end here.
  ~Scratch() {
    if (deflater.state) deflateEnd(&deflater);
    if (inflater.state) inflateEnd(&inflater);
  }

  std::array<uint8_t, CompressChunkSize> compressed;  // for chunks scattered over vectors
  std::array<uint8_t, CompressChunkSize> expanded;    // for chunks of which only a part is wanted
  LzfTable lzf;
  LZ4_stream_t lz4;
  z_stream deflater{};
  z_stream inflater{};
};

Scratch& MyScratch() {
  // The thread's slot holds only a pointer, so threads that never compress or expand don't pay for
  // the buffers.
  auto& scratch = ThreadLocalStore<std::unique_ptr<Scratch>>::getOrCreateLocalStore();
  if (!scratch) scratch = std::make_unique<Scratch>();
  return *scratch;
}

// One way to compress, from one flat buffer to another.
struct Codec {
  // Returns the length of the result, or a value of 0 and below when it does not fit.
  int (*compress)(Scratch& scratch, const uint8_t* in, int length, uint8_t* out, int room);
  // Returns the bytes produced, or a negative error.
  int (*decompress)(Scratch& scratch, const uint8_t* in, int length, uint8_t* out, int room);
};

constexpr Codec kLzf = {
    [](Scratch& scratch, const uint8_t* in, int length, uint8_t* out, int room) {
      return static_cast<int>(LzfCompress(in, length, out, room, scratch.lzf));
    },
    [](Scratch&, const uint8_t* in, int length, uint8_t* out, int room) {
      int produced = static_cast<int>(LzfDecompress(in, length, out, room));
      // LzfDecompress reports a corrupt stream as 0, which has to become negative here to count as
      // an error.
      return produced > 0 ? produced : -E2BIG;
    }};

constexpr Codec kLz4 = {
    [](Scratch& scratch, const uint8_t* in, int length, uint8_t* out, int room) {
      return LZ4_compress_fast_extState(&scratch.lz4, reinterpret_cast<const char*>(in),
                                        reinterpret_cast<char*>(out), length, room, 1);
    },
    [](Scratch&, const uint8_t* in, int length, uint8_t* out, int room) {
      // The partial form stops once `room` bytes are produced, so it can be given more input than
      // the chunk has. The plain form wants the exact compressed length.
      int produced = LZ4_decompress_safe_partial(reinterpret_cast<const char*>(in),
                                                 reinterpret_cast<char*>(out), length, room, room);
      return produced >= 0 ? produced : -EBADE;
    }};

// Points a stream at its buffers.
void Aim(z_stream& stream, const uint8_t* in, int length, uint8_t* out, int room) {
  stream.next_in = const_cast<uint8_t*>(in);
  stream.avail_in = length;
  stream.next_out = out;
  stream.avail_out = room;
}

constexpr Codec kZlib = {
    [](Scratch& scratch, const uint8_t* in, int length, uint8_t* out, int room) {
      // A window of 13 bits is 8 KiB, just what a full chunk can refer back to; a larger one would
      // only cost memory.
      constexpr int kLevel = 6, kWindowBits = 13, kMemLevel = 6;
      z_stream& stream = scratch.deflater;
      // A reset keeps the memory and the settings of the first call, which spares an allocation
      // per chunk.
      int err = stream.state ? deflateReset(&stream)
                             : deflateInit2(&stream, kLevel, Z_DEFLATED, kWindowBits, kMemLevel,
                                            Z_DEFAULT_STRATEGY);
      // zlib's errors are negative, so Compress treats them like a result that does not fit.
      if (err != Z_OK) return err;
      Aim(stream, in, length, out, room);
      // All input is there and Z_FINISH is given, so any other answer means that the output did
      // not fit into `room`.
      if (deflate(&stream, Z_FINISH) != Z_STREAM_END) return 0;
      zlibDeflateCount.fetch_add(1, std::memory_order_relaxed);
      return static_cast<int>(stream.total_out);
    },
    [](Scratch& scratch, const uint8_t* in, int length, uint8_t* out, int room) {
      z_stream& stream = scratch.inflater;
      // inflateInit allows for the largest window, so it reads streams made with a smaller one
      // too.
      int err = stream.state ? inflateReset(&stream) : inflateInit(&stream);
      if (err != Z_OK) return err;
      Aim(stream, in, length, out, room);
      err = inflate(&stream, Z_FINISH);
      if (err == Z_STREAM_END) return static_cast<int>(stream.total_out);
      // Input that ends before the stream does is corrupt data, while Z_BUF_ERROR with input left
      // means that the output is full. Z_NEED_DICT is 2, a positive number, and would pass for two
      // bytes produced.
      bool cut = err == Z_BUF_ERROR && stream.avail_in == 0;
      return cut || err == Z_NEED_DICT ? Z_DATA_ERROR : err;
    }};

const Codec* CodecOf(uint32_t type) {
  // Indexed by type: 0 and 1 are both LZF. A new type needs its entry here and a name in
  // CompressionName, at the same index.
  static constexpr const Codec* kCodecs[] = {&kLzf, &kLzf, &kLz4, &kZlib};
  return type <= CompressionType::MaxVal ? kCodecs[type] : nullptr;
}

// The largest result worth storing.
size_t Limit(size_t length) { return length - length / 8; }

// Copies the bytes into the vectors. Returns false when they don't hold all.
bool Scatter(const uint8_t* from, size_t length, std::span<const iovec> to) {
  for (const iovec& vec : to) {
    // A vector may be empty or larger than what is left; the last one used is filled only in part.
    size_t n = std::min(length, vec.iov_len);
    std::copy_n(from, n, static_cast<uint8_t*>(vec.iov_base));
    from += n;
    length -= n;
    if (length == 0) return true;
  }
  return false;
}

}  // namespace

const char* CompressionName(uint8_t type) {
  static constexpr const char* CompressionNames[] = {"default", "lzf", "lz4", "zlib", "unknown"};
  // Anything above ZLIB lands on index 4: type 31 gives min(31, 4) = 4, "unknown".
  return CompressionNames[std::min<uint8_t>(type, CompressionType::MaxVal + 1)];
}

int Compressor::Compress(uint32_t type, const void* in, size_t length, std::span<const iovec> out,
                         uint16_t* compressedLength, uint32_t* checksum) {
  const Codec* codec = CodecOf(type);
  // The length of the result is told in 16 bits, so the input may not be longer than they can
  // count.
  if (!codec || length > UINT16_MAX) return -EINVAL;
  if (length == 0 || out.empty()) return -E2BIG;
  Scratch& scratch = MyScratch();
  size_t limit = Limit(length);
  // A chunk of 8192 bytes may take 8192 - 1024 = 7168. When the first vector has that much room,
  // the codec writes straight into it and no copy is needed.
  bool inPlace = out[0].iov_len >= limit;
  // Chunks longer than 8 KiB could otherwise have a limit beyond the scratch buffer.
  if (!inPlace) limit = std::min(limit, scratch.compressed.size());
  auto* to = inPlace ? static_cast<uint8_t*>(out[0].iov_base) : scratch.compressed.data();
  int size = codec->compress(scratch, static_cast<const uint8_t*>(in), static_cast<int>(length), to,
                             static_cast<int>(limit));
  if (size <= 0 || (!inPlace && !Scatter(to, size, out))) return -E2BIG;
  if (compressedLength) *compressedLength = size;
  // The result lies in one piece at `to` on both paths, so the sum needs no position.
  if (checksum) *checksum = XorCrc32::Compute(to, size);
  return 0;
}

int Compressor::Decompress(uint32_t type, std::span<const iovec> in, void* out, int outLen) {
  const Codec* codec = CodecOf(type);
  if (!codec || in.empty() || outLen < 0) return -EINVAL;
  Scratch& scratch = MyScratch();
  const auto* from = static_cast<const uint8_t*>(in[0].iov_base);
  size_t length = in[0].iov_len;
  // A first vector of more than 7168 bytes already holds all that an 8 KiB chunk may compress to,
  // so the others are left alone. A shorter one may hold only the beginning, and then the vectors
  // are joined.
  if (in.size() > 1 && length <= Limit(CompressChunkSize)) {
    length = 0;
    for (const iovec& vec : in) {
      // Once the buffer is full, n is 0 and the remaining bytes are dropped.
      size_t n = std::min(vec.iov_len, scratch.compressed.size() - length);
      std::copy_n(static_cast<const uint8_t*>(vec.iov_base), n, scratch.compressed.data() + length);
      length += n;
    }
    from = scratch.compressed.data();
  }
  // A chunk is always expanded whole: only then can its end be checked.
  bool part = static_cast<size_t>(outLen) < CompressChunkSize;
  // For outLen 100 the whole chunk goes into `expanded`, and its first 100 bytes are copied out at
  // the end.
  auto* to = part ? scratch.expanded.data() : static_cast<uint8_t*>(out);
  int room = part ? static_cast<int>(CompressChunkSize) : outLen;
  int produced = codec->decompress(scratch, from, static_cast<int>(length), to, room);
  if (produced < 0) return produced;
  // A codec can end without an error and still give too little, as when the input stops between
  // two LZF tokens.
  if (produced < outLen) {
    KTRACE(FSCommon, Err, "inflate EBADE: ret:%d outLen:%d", produced, outLen);
    return -EBADE;
  }
  if (codec == &kZlib) zlibInflateCount.fetch_add(1, std::memory_order_relaxed);
  if (part) memcpy(out, to, outLen);
  return outLen;
}

}  // namespace kivo::fs
