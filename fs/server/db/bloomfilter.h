// Bits over the keys of a spill, by which a reader sees that a key is certainly not among them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "fs/common/compress/checksum.h"
#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

class BloomFilter {
 public:
  // The bits stay the caller's. They are not cleared, and there is a byte of them at least.
  void Init(std::span<char> buf, int bitsPerKey) {
    buf_ = buf;
    k_ = std::clamp(static_cast<int>(bitsPerKey * 0.69), 1, 30);
  }

  void Add(StringRef key) {
    Probe(key, [](char& byte, char bit) { return (byte |= bit) != 0; });
  }
  bool Query(StringRef key) const {
    return Probe(key, [](char byte, char bit) { return (byte & bit) != 0; });
  }

  static uint64_t BloomHash(StringRef key) {
    return MurmurHash64A(key.data(), static_cast<int>(key.size()), 0xdeadf00d);
  }

 private:
  // Visits the bits of a key as long as `visit` says true.
  template <class Visit>
  bool Probe(StringRef key, Visit visit) const {
    uint64_t hash = BloomHash(key);
    const uint64_t step = BloomHash({reinterpret_cast<const char*>(&hash), sizeof hash});
    for (int i = 0; i < k_; ++i, hash += step) {
      const uint64_t bit = hash % (8 * buf_.size());
      if (!visit(buf_[bit >> 3], static_cast<char>(1 << (bit & 7)))) return false;
    }
    return true;
  }

  std::span<char> buf_;
  int k_ = 1;  // bits for each key
};

}  // namespace kivo::fs
