// The encoding of ONC RPC (RFC 4506), as far as tests need it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kivo::fs::standin {

// Writes and reads big-endian words and byte strings that carry their length and are padded to a
// multiple of four. The writer's methods append to `bytes` and return the writer, so calls can be
// chained. The reader's methods all go through Take, which moves `rest` forward and copies
// nothing, so the buffer must outlive the reader and its results. The padding relies on unsigned
// wraparound: size 5 gives 3, size 8 gives 0.
constexpr size_t XdrPadding(size_t size) { return -size % 4; }

struct XdrWriter {
  XdrWriter& Word(uint32_t word) {
    for (int shift : {24, 16, 8, 0}) bytes += static_cast<char>(word >> shift);
    return *this;
  }
  XdrWriter& Words(std::initializer_list<uint32_t> words) {
    for (uint32_t word : words) Word(word);
    return *this;
  }
  XdrWriter& Hyper(uint64_t value) { return Word(value >> 32).Word(value); }
  XdrWriter& Raw(std::string_view encoded) {
    bytes += encoded;
    return *this;
  }
  XdrWriter& Opaque(std::string_view data) {
    Word(data.size()).bytes.append(data).append(XdrPadding(data.size()), 0);
    return *this;
  }

  std::string bytes;
};

// Behind the end everything is 0 or empty, and `ok` false.
struct XdrReader {
  // `ok` never recovers: with 3 bytes left, Take(4) takes none of them, and a Take(1) after it
  // gets nothing either.
  std::string_view Take(size_t size) {
    if (size > rest.size()) ok = false;
    std::string_view taken = rest.substr(0, ok ? size : 0);
    rest.remove_prefix(taken.size());
    return taken;
  }
  uint32_t Word() {
    uint32_t word = 0;
    // As plain char, bytes from 0x80 on could be negative and overwrite the higher bits.
    for (unsigned char byte : Take(4)) word = word << 8 | byte;
    return word;
  }
  uint64_t Hyper() {
    // Read in a statement of its own, since the operands of | may be evaluated in either order.
    const uint64_t high = Word();
    return high << 32 | Word();
  }
  std::string_view Opaque() {
    const std::string_view data = Take(Word());
    Take(XdrPadding(data.size()));
    return data;
  }

  std::string_view rest;
  bool ok = true;
};

}  // namespace kivo::fs::standin
