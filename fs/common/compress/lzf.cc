#include "fs/common/compress/lzf.h"

#include <algorithm>
#include <cstring>
#include <iterator>

// A token begins with a control byte c:
//   c < 32    c + 1 literal bytes follow
//   else      a reference of (c >> 5) + 2 bytes, or, when c >> 5 is 7, of 9 plus the next byte.
//             One byte follows: with the low five bits of c it is the distance back, less one.

namespace kivo::fs {
namespace {

constexpr size_t kMaxRun = 32;
constexpr size_t kMaxReference = 264;
constexpr size_t kMaxDistance = 8192;
constexpr size_t kShortReference = 8;  // the longest without a length byte

uint16_t& Slot(LzfTable& table, const uint8_t* p) {
  uint32_t bytes = p[0] << 16 | p[1] << 8 | p[2];
  return table[((bytes >> 11) - bytes) % std::size(table)];
}

}  // namespace

size_t LzfCompress(const uint8_t* in, size_t length, uint8_t* out, size_t room, LzfTable& table) {
  memset(table, 0, sizeof table);
  const uint8_t* const begin = out;
  const uint8_t* const end = out + room;
  size_t done = 0;  // input that stands in the output
  auto writeLiterals = [&](size_t until) {
    while (done < until) {
      size_t run = std::min(until - done, kMaxRun);
      if (static_cast<size_t>(end - out) < run + 1) return false;
      *out++ = run - 1;
      memcpy(out, in + done, run);
      out += run;
      done += run;
    }
    return true;
  };

  for (size_t p = 0; p + 4 < length;) {
    uint16_t& slot = Slot(table, in + p);
    size_t candidate = slot;
    slot = p;
    if (candidate >= p || p - candidate > kMaxDistance || memcmp(in + candidate, in + p, 3) != 0) {
      p++;
      continue;
    }
    size_t longest = std::min(length - p - 2, kMaxReference);
    size_t n = 3;
    while (n < longest && in[candidate + n] == in[p + n]) n++;
    if (!writeLiterals(p) || end - out < 3) return 0;
    size_t distance = p - candidate - 1;
    if (n <= kShortReference) {
      *out++ = (n - 2) << 5 | distance >> 8;
    } else {
      *out++ = 7 << 5 | distance >> 8;
      *out++ = n - kShortReference - 1;
    }
    *out++ = distance;
    done = p += n;
    Slot(table, in + p - 1) = p - 1;
  }
  return writeLiterals(length) ? out - begin : 0;
}

size_t LzfDecompress(const uint8_t* in, size_t length, uint8_t* out, size_t room) {
  const uint8_t* const end = in + length;
  size_t produced = 0;
  while (in < end) {
    size_t control = *in++;
    if (control < kMaxRun) {
      size_t run = control + 1;
      if (run > room - produced) break;
      if (run > static_cast<size_t>(end - in)) return 0;
      memcpy(out + produced, in, run);
      in += run;
      produced += run;
      continue;
    }
    size_t n = (control >> 5) + 2;
    bool isLong = n > kShortReference;
    if (end - in < (isLong ? 2 : 1)) return 0;
    if (isLong) n += *in++;
    size_t distance = ((control & 31) << 8 | *in++) + 1;
    if (n > room - produced) break;
    if (distance > produced) return 0;
    uint8_t* to = out + produced;
    const uint8_t* from = to - distance;
    if (distance >= n) {
      memcpy(to, from, n);
    } else {
      for (size_t i = 0; i < n; i++) to[i] = from[i];  // repeats what it has just written
    }
    produced += n;
  }
  return produced;
}

}  // namespace kivo::fs
