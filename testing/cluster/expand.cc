/*
 * Unpacks one compressed block into the caller's buffer and succeeds only when the output fills
 * that buffer exactly. The type picks the decoder: LZF is written out here, LZ4 and zlib come from
 * their libraries. After a failure the buffer may hold part of the output.
 */
#include "testing/cluster/expand.h"

#include <lz4.h>
#include <zlib.h>

#include <cstdint>

namespace kivo::fs::standin {
namespace {

// Tokens: up to 32 literal bytes, or a copy of earlier output.
bool ExpandLzf(std::string_view in, char* page, size_t full) {
  size_t out = 0;
  size_t at = 0;
  // Gives 0 past the end, so a token that is cut short does not read beyond the input.
  const auto next = [&] { return at < in.size() ? static_cast<uint8_t>(in[at++]) : 0; };
  while (at < in.size()) {
    const unsigned control = next();
    if (control < 32) {
      const size_t size = control + 1;
      if (size > in.size() - at || size > full - out) return false;
      out += in.copy(page + out, size, at);
      at += size;
      continue;
    }
    size_t size = (control >> 5) + 2;
    if (control >> 5 == 7) size += next();
    const size_t distance = ((control & 31) << 8) + next() + 1;
    if (distance > out || size > full - out) return false;
    // Byte by byte, as a copy may overlap its own output: the bytes 0x20 0x00 mean size 3 and
    // distance 1, which repeats the last byte three times.
    for (; size > 0; --size, ++out) page[out] = page[out - distance];
  }
  return out == full;
}

}  // namespace

bool Expand(int type, std::string_view packed, char* page, size_t full) {
  uLongf size = full;
  switch (type) {
    case 0:
    case 1:
      return ExpandLzf(packed, page, full);
    case 2:
      return LZ4_decompress_safe(packed.data(), page, packed.size(), full) ==
             static_cast<int>(full);
    case 3:
      return uncompress(reinterpret_cast<Bytef*>(page), &size,
                        reinterpret_cast<const Bytef*>(packed.data()), packed.size()) == Z_OK &&
             size == full;
    default:
      return false;
  }
}

}  // namespace kivo::fs::standin
