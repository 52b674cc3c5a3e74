// Bytes and fids as the words that tests hand to Java.
#pragma once

#include <string>
#include <string_view>

#include "testing/cluster/file_tree.h"

namespace kivo::fs::standin {

// The high half of a byte comes first: 0x4a gives "4a". The bytes are unsigned, as a negative
// index would miss the digits.
inline std::string Hex(std::string_view bytes) {
  std::string digits;
  for (const unsigned char byte : bytes) {
    digits += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
  }
  return digits;
}

// Takes two digits at a time, so their count should be even; std::stoi throws on others.
inline std::string FromHex(const std::string& digits) {
  std::string bytes;
  for (size_t i = 0; i < digits.size(); i += 2)
    bytes += std::stoi(digits.substr(i, 2), nullptr, 16);
  return bytes;
}

inline std::string Text(const Fid& fid) {
  return std::to_string(fid.cid) + '.' + std::to_string(fid.cinum) + '.' + std::to_string(fid.uniq);
}

}  // namespace kivo::fs::standin
