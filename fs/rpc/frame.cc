/*
 * Turns the fixed prefix of a frame into bytes and back, and computes the one-byte check of a
 * part. Encode and Decode go through the same fields in the same order, so a change to one needs
 * its match in the other. The total and the header size are big endian, the ticket and message
 * sizes little endian.
 */
#include "fs/rpc/frame.h"

#include <cerrno>
#include <cstring>

namespace kivo::fs {
namespace {

uint8_t* PutBigEndian(uint8_t* out, uint32_t value, int size) {
  for (int i = size; i-- > 0; value >>= 8) out[i] = static_cast<uint8_t>(value);
  return out + size;
}

uint8_t* PutLittleEndian(uint8_t* out, uint32_t value, int size) {
  for (int i = 0; i < size; i++, value >>= 8) *out++ = static_cast<uint8_t>(value);
  return out;
}

uint32_t BigEndian(const uint8_t* in, int size) {
  uint32_t value = 0;
  for (int i = 0; i < size; i++) value = value << 8 | in[i];
  return value;
}

uint32_t LittleEndian(const uint8_t* in, int size) {
  uint32_t value = 0;
  for (int i = size; i-- > 0;) value = value << 8 | in[i];
  return value;
}

}  // namespace

void FramePrefix::Encode(bool secure, uint8_t* out) const {
  out = PutBigEndian(out, total, 4);
  if (secure) {
    *out++ = encrypted;
    out = PutLittleEndian(out, ticketSize, 3);
  }
  out = PutBigEndian(out, headerSize, 2);
  out = PutLittleEndian(out, messageSize, 3);
  *out++ = headerXor;
  *out++ = messageXor;
}

int FramePrefix::Decode(bool secure, const uint8_t* in) {
  *this = {};
  total = BigEndian(in, 4);
  // A wake-up succeeds with the other fields 0, so callers look at `total` before they ask for
  // dataSize().
  if (total == 0) return 0;
  in += 4;
  if (secure) {
    encrypted = in[0] & 1;
    ticketSize = LittleEndian(in + 1, 2);  // the third byte is always 0
    in += 4;
  }
  headerSize = BigEndian(in, 2);
  messageSize = LittleEndian(in + 2, 3);
  headerXor = in[5];
  messageXor = in[6];
  // The limits of `total` come first, so that the sum on the right cannot wrap. A plain total of
  // 12 leaves 12 + 4 - 11 = 5 bytes, too few for the smallest header, and is refused.
  bool valid = total >= kMinTotal && total <= kMaxTotal && headerSize >= kMinHeader &&
               headerSize <= kMaxHeader && bodySize() <= total + 4 - Size(secure);
  return valid ? 0 : E2BIG;
}

uint8_t ComputeXor(std::span<const uint8_t> bytes) {
  uint64_t words = 0;
  size_t i = 0;
  for (; i + 8 <= bytes.size(); i += 8) {
    uint64_t word;
    memcpy(&word, &bytes[i], 8);
    words ^= word;
  }
  // With 11 bytes, i is 8 and rest 3: the load takes bytes 3 to 10, and the shift by 40 bits drops
  // the five already counted.
  if (const size_t rest = bytes.size() - i; i > 0 && rest > 0) {  // the last word, less what is in
    uint64_t word;
    memcpy(&word, &bytes[bytes.size() - 8], 8);
    words ^= word >> 8 * (8 - rest);
  } else {
    for (; i < bytes.size(); i++) words ^= bytes[i];
  }
  words ^= words >> 32;
  words ^= words >> 16;
  words ^= words >> 8;
  return static_cast<uint8_t>(words);
}

}  // namespace kivo::fs
