#include "fs/client/skarel/cc/cdc/json_text.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace kivo::fs {

void appendEscapedStr(StringRef text, std::string* out) {
  constexpr std::string_view kEscaped = "\b\t\n\f\r\"\\";
  constexpr std::string_view kLetters = "btnfr\"\\";
  const auto needsEscape = [](uint8_t byte) { return byte < ' ' || byte == '"' || byte == '\\'; };
  for (auto next = text.begin();; ++next) {
    const auto plain = std::exchange(next, std::find_if(next, text.end(), needsEscape));
    out->append(plain, next);
    if (next == text.end()) return;
    if (const size_t known = kEscaped.find(*next); known != kEscaped.npos) {
      *out += {'\\', kLetters[known]};
    } else {
      *out += {'\\', 'u', '0', '0', "01"[*next >> 4], "0123456789abcdef"[*next & 15]};
    }
  }
}

void appendQuotedStr(StringRef text, std::string* out) {
  *out += '"';
  appendEscapedStr(text, out);
  *out += '"';
}

// OpenSSL has one too, but is loaded only for secure clusters.
void appendBase64EncodedData(StringRef bytes, std::string* out) {
  constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  size_t at = out->size();
  out->append((bytes.size() + 2) / 3 * 4, '=');
  for (size_t first = 0; first < bytes.size(); first += 3) {
    const size_t count = std::min<size_t>(3, bytes.size() - first);
    uint32_t group = 0;
    for (size_t i = 0; i < count; ++i)
      group |= static_cast<uint8_t>(bytes[first + i]) << (16 - 8 * i);
    for (size_t i = 0; i <= count; ++i) (*out)[at++] = kDigits[group >> (18 - 6 * i) & 63];
  }
}

void appendReal(double number, int digits, std::string* out) {
  if (!std::isfinite(number)) {
    return appendQuotedStr(std::isnan(number) ? "NaN" : number > 0 ? "Infinity" : "-Infinity", out);
  }
  char text[32];
  out->append(text,
              std::to_chars(text, std::end(text), number, std::chars_format::general, digits).ptr);
}

}  // namespace kivo::fs
