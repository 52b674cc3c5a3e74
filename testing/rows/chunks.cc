/*
 * Splits a body into chunks of equal size, packs them one by one, and undoes it. The layout is a
 * 6-byte descriptor, two bytes of stored size per chunk, then the chunks. PackChunks keeps a chunk
 * raw when packing does not shrink it, and UnpackChunks tells the two apart by size alone, so both
 * must agree on the raw size of each chunk, the shorter last one included.
 */
#include "testing/rows/chunks.h"

#include <lz4.h>
#include <zlib.h>

#include <algorithm>

#include "testing/cluster/expand.h"
#include "testing/rows/cursor.h"

namespace kivo::fs::standin::rows {
namespace {

constexpr uint64_t kMagic = 0x5A;
constexpr size_t kUnit = 8192;

// Copies only runs of one byte, which is enough to make padding and dull values shrink.
std::string PackLzf(std::string_view in) {
  // A copy's length less 2 has three bits, where 7 calls for one more byte: 2 + 7 + 255 = 264.
  constexpr size_t kLongestCopy = 264;
  constexpr size_t kMostLiterals = 32;
  std::string out;
  size_t literals = 0;  // that wait before `at`
  size_t at = 0;
  const auto flush = [&] {
    if (literals == 0) return;
    Put(&out, literals - 1, 1);
    out += in.substr(at - literals, literals);
    literals = 0;
  };
  while (at < in.size()) {
    size_t run = 0;
    while (at > 0 && at + run < in.size() && run < kLongestCopy && in[at + run] == in[at - 1])
      ++run;
    if (run < 3) {
      ++at;
      if (++literals == kMostLiterals) flush();
      continue;
    }
    // Must come before `at` moves, since flush counts back from it, and before the copy, which
    // repeats a byte that may still be waiting.
    flush();
    Put(&out, std::min<size_t>(run - 2, 7) << 5, 1);
    if (run - 2 >= 7) Put(&out, run - 2 - 7, 1);
    Put(&out, 0, 1);
    at += run;
  }
  flush();
  return out;
}

std::string Pack(std::string_view chunk, int compressor) {
  if (compressor < 2) return PackLzf(chunk);
  std::string out(2 * chunk.size(), '\0');
  uLongf size = out.size();
  if (compressor == 2) {
    size = LZ4_compress_default(chunk.data(), out.data(), chunk.size(), out.size());
  } else {
    compress(reinterpret_cast<Bytef*>(out.data()), &size,
             reinterpret_cast<const Bytef*>(chunk.data()), chunk.size());
  }
  out.resize(size);
  return out;
}

}  // namespace

std::string PackChunks(std::string_view body, int compressor, size_t chunkSize) {
  const size_t count = (body.size() + chunkSize - 1) / chunkSize;
  std::string out;
  Put(&out, kMagic, 1);
  Put(&out, compressor << 4 | chunkSize / kUnit, 1);
  Put(&out, count, 2);
  // A body of 20000 bytes in chunks of 8192 makes 3 chunks, the last of 20000 - 16384 = 3616
  // bytes.
  Put(&out, body.size() - (count - 1) * chunkSize, 2);
  std::string chunks;
  for (size_t i = 0; i < count; ++i) {
    const std::string_view raw = body.substr(i * chunkSize, chunkSize);
    // A short last chunk is packed with zero bytes up to full size, yet weighed against its raw
    // size.
    std::string padded(raw);
    padded.resize(chunkSize);
    const std::string packed = Pack(padded, compressor);
    // Strictly smaller, because a packed chunk of equal size would be read as raw.
    const std::string_view stored = packed.size() < raw.size() ? packed : raw;
    Put(&out, stored.size(), 2);
    chunks += stored;
  }
  return out + chunks;
}

bool UnpackChunks(std::string_view packed, std::string* body) {
  Cursor in(packed);
  in.Require(in.Number(1) == kMagic);
  const int flags = in.Number(1);
  const size_t chunkSize = (flags & 7) * kUnit;
  const size_t count = in.Number(2);
  const size_t lastSize = in.Number(2);
  in.Require(flags >> 4 < 4 && !(flags & 8) && lastSize > 0 && lastSize <= chunkSize);
  Cursor sizes(in.Bytes(2 * count));
  body->clear();
  for (size_t i = 0; i < count && in.ok(); ++i) {
    const size_t size = i + 1 == count ? lastSize : chunkSize;
    const std::string_view stored = in.Bytes(sizes.Number(2));
    if (stored.size() == size) {
      *body += stored;
      continue;
    }
    // Gives Expand room for a whole chunk, as the last one was padded, then cuts the padding off.
    const size_t at = body->size();
    body->resize(at + chunkSize);
    in.Require(stored.size() < size && Expand(flags >> 4, stored, &(*body)[at], chunkSize));
    body->resize(at + size);
  }
  return in.ok() && in.rest().empty();
}

}  // namespace kivo::fs::standin::rows
