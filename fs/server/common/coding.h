// The integers of spill files: little-endian of a fixed width, or seven bits a byte.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <string>

#include "fs/server/common/fixediovwriter.h"

namespace kivo::fs {

static_assert(std::endian::native == std::endian::little);

inline constexpr size_t kMaxVarint32 = 5;

// Returns the place behind it.
inline char* EncodeVarint32(char* to, uint32_t value) {
  for (; value >= 128; value >>= 7) *to++ = static_cast<char>(value | 128);
  *to++ = static_cast<char>(value);
  return to;
}

// Returns the place behind it; null if it does not end within five bytes, or before `end`.
inline const char* GetVarint32Ptr(const char* from, const char* end, uint32_t* value) {
  uint32_t result = 0;
  for (int shift = 0; shift <= 28 && from < end; shift += 7) {
    const uint32_t byte = static_cast<uint8_t>(*from++);
    result |= (byte & 127) << shift;
    if (byte < 128) {
      *value = result;
      return from;
    }
  }
  return nullptr;
}

inline void EncodeFixed16(char* to, uint16_t value) { memcpy(to, &value, sizeof value); }
inline void EncodeFixed32(char* to, uint32_t value) { memcpy(to, &value, sizeof value); }
inline uint32_t DecodeFixed32(const char* from) {
  uint32_t value;
  memcpy(&value, from, sizeof value);
  return value;
}

inline void PutVarint32(FixedIOVWriter* to, uint32_t value) {
  char bytes[kMaxVarint32];
  to->CopyIn(bytes, EncodeVarint32(bytes, value) - bytes);
}
inline void PutFixed16(FixedIOVWriter* to, uint16_t value) { to->CopyIn(&value, sizeof value); }
inline void PutFixed32(FixedIOVWriter* to, uint32_t value) { to->CopyIn(&value, sizeof value); }
inline void PutFixed32(std::string* to, uint32_t value) {
  to->append(reinterpret_cast<const char*>(&value), sizeof value);
}

}  // namespace kivo::fs
