/*
 * Sums blocks by XOR and hashes keys with MurmurHash64A. The overload for vectors calls the flat
 * one for each piece and moves the position on, so a block may be cut anywhere. Words are read
 * through unaligned loads or memcpy, so input may begin at any address, and nothing is kept
 * between calls.
 */
#include "fs/common/compress/checksum.h"

#include <emmintrin.h>

#include <bit>
#include <cstring>

namespace kivo::fs {

// Words are taken as they lie in memory; on a big-endian machine the sums would differ.
static_assert(std::endian::native == std::endian::little);

uint32_t XorCrc32::Compute(const void* piece, size_t len, uint64_t off) {
  // Four independent sums keep the processor busy.
  auto p = static_cast<const char*>(piece);
  __m128i a{}, b{}, c{}, d{};
  for (; len >= 4 * sizeof a; p += 4 * sizeof a, len -= 4 * sizeof a) {
    auto words = reinterpret_cast<const __m128i*>(p);
    a = _mm_xor_si128(a, _mm_loadu_si128(words));
    b = _mm_xor_si128(b, _mm_loadu_si128(words + 1));
    c = _mm_xor_si128(c, _mm_loadu_si128(words + 2));
    d = _mm_xor_si128(d, _mm_loadu_si128(words + 3));
  }
  a = _mm_xor_si128(_mm_xor_si128(a, b), _mm_xor_si128(c, d));
  uint64_t sum = static_cast<uint64_t>(a[0] ^ a[1]);
  for (; len > 0;) {
    // A last word of fewer than 8 bytes keeps zeros above them, and zeros change nothing in an
    // XOR.
    uint64_t word = 0;
    size_t n = len < sizeof word ? len : sizeof word;
    memcpy(&word, p, n);
    sum ^= word;
    p += n;
    len -= n;
  }
  // Summed as if the piece began a word; the bytes belong `off` places further.
  return std::rotl(static_cast<uint32_t>(sum ^ sum >> 32), 8 * static_cast<int>(off % 4));
}

uint32_t XorCrc32::Compute(std::span<const iovec> pieces, uint64_t off) {
  uint32_t sum = 0;
  for (const iovec& piece : pieces) {
    sum ^= Compute(piece.iov_base, piece.iov_len, off);
    // After a 5-byte piece at position 0 the next stands at 5, so its sum is turned by one byte.
    off += piece.iov_len;
  }
  return sum;
}

uint64_t MurmurHash64A(const void* key, int len, uint64_t seed) {
  constexpr uint64_t m = 0xc6a4a7935bd1e995;
  constexpr int r = 47;
  auto p = static_cast<const char*>(key);
  uint64_t h = seed ^ static_cast<uint64_t>(static_cast<int64_t>(len)) * m;
  for (; len >= 8; p += 8, len -= 8) {
    uint64_t k;
    memcpy(&k, p, 8);
    k *= m;
    k ^= k >> r;
    h = (h ^ k * m) * m;
  }
  if (len > 0) {
    uint64_t tail = 0;
    // In a zeroed little-endian word this gives the value that shifting in the tail byte by byte
    // would.
    memcpy(&tail, p, len);
    h = (h ^ tail) * m;
  }
  h = (h ^ h >> r) * m;
  return h ^ h >> r;
}

}  // namespace kivo::fs
