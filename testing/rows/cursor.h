// Little-endian numbers in and out of byte strings, for the codecs of this folder.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kivo::fs::standin::rows {

// Appends the low `size` bytes of a number.
inline void Put(std::string* out, uint64_t number, int size) {
  for (int i = 0; i < size; ++i) out->push_back(static_cast<char>(number >> 8 * i));
}

// The fewest of 1, 2, 4 or 8 bytes that hold a number.
inline int WidthOf(uint64_t number) {
  return number >> 8 == 0 ? 1 : number >> 16 == 0 ? 2 : number >> 32 == 0 ? 4 : 8;
}

// Two bits stand for a width of 0, 1, 2 or 4 bytes.
inline int CodeOfWidth(int width) { return width == 4 ? 3 : width; }
inline int WidthOfCode(uint64_t code) { return (code & 3) == 3 ? 4 : code & 3; }

// Reads from the front of a string. After the first failure all is empty or 0.
class Cursor {
 public:
  explicit Cursor(std::string_view bytes) : rest_(bytes) {}

  std::string_view Bytes(uint64_t size) {
    Require(size <= rest_.size());
    const std::string_view bytes = rest_.substr(0, size);
    rest_.remove_prefix(bytes.size());
    return bytes;
  }
  uint64_t Number(int size) {
    uint64_t number = 0;
    int shift = 0;
    for (const char byte : Bytes(size))
      number |= uint64_t{static_cast<uint8_t>(byte)} << 8 * shift++;
    return number;
  }
  int64_t Signed(int size) {
    const int unused = 64 - 8 * size;
    return static_cast<int64_t>(Number(size) << unused) >> unused;
  }

  void Require(bool condition) {
    if (condition) return;
    ok_ = false;
    rest_ = {};
  }
  bool ok() const { return ok_; }
  std::string_view rest() const { return rest_; }

 private:
  std::string_view rest_;
  bool ok_ = true;
};

}  // namespace kivo::fs::standin::rows
