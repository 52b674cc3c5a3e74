// Base64 with both alphabets, which skips nothing. The security layer's has one, and skips blanks.
#include "fs/hsm/src/common/utils.h"
#include "include/kivo/kivo_hsm.h"

namespace {

// The last character pads.
constexpr std::string_view base64_chars[] = {
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=",
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_.",
};
// The place of the padding in both alphabets. Smaller places are digits, and npos, for an unknown
// character, is larger.
constexpr size_t kPadding = 64;

std::string InLines(const std::string& text, size_t width) {
  std::string lines;
  // The break goes before each line but the first, so the text doesn't end with one. The last
  // append is cut to what is left.
  for (size_t at = 0; at < text.size(); at += width)
    lines.append(at ? "\n" : "").append(text, at, width);
  return lines;
}

}  // namespace

// Appends to *bytes, and on failure leaves there what was decoded up to the bad character.
bool kivo::fs::hsm::FromBase64(std::string_view text, std::string* bytes) {
  for (size_t group = 0; group < text.size(); group += 4) {
    uint32_t bits = 0;
    for (size_t i = 0; i < 4; i++) {
      // The text ends inside a group, so padding was left out: "Zg" is refused.
      if (group + i == text.size()) return false;
      const char c = text[group + i];
      // A character missing from one alphabet gives npos there, so min picks its place in the
      // other. One text may thus mix the two.
      const size_t digit = std::min(base64_chars[0].find(c), base64_chars[1].find(c));
      // A group needs two digits to make a byte, so padding may start at the third character. It
      // ends the group and not the text: further groups may follow.
      if (digit == kPadding && i >= 2) break;
      if (digit >= kPadding) return false;
      bits = bits << 6 | digit;
      // From the second digit on, each completes a byte. "Zg" has the digits 25 and 32, so bits is
      // 1632, and shifted right by 4 that is 102, the letter f.
      if (i > 0) bytes->push_back(static_cast<char>(bits >> (6 - 2 * i)));
    }
  }
  return true;
}

std::string base64_encode(const unsigned char* bytes, uint32_t length, bool url) {
  std::string text;
  // size_t keeps the sum from wrapping around for a length close to the largest uint32_t.
  text.reserve((length + size_t{2}) / 3 * 4);
  for (size_t group = 0; group < length; group += 3) {
    const size_t count = std::min<size_t>(3, length - group);
    uint32_t bits = 0;
    // Fills 24 bits from the top. The single byte "f" gives 0x660000, thus the digits 25 and 32;
    // with count 1 the places 2 and 3 are padded: "Zg==".
    for (size_t i = 0; i < count; i++) bits |= bytes[group + i] << (16 - 8 * i);
    for (size_t i = 0; i < 4; i++)
      text += base64_chars[url][i <= count ? bits >> (18 - 6 * i) & 63 : kPadding];
  }
  return text;
}

std::string base64_encode(const std::string& bytes, bool url) {
  return base64_encode(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(), url);
}

std::string base64_encode_pem(const std::string& bytes) {
  return InLines(base64_encode(bytes), 64);
}

std::string base64_encode_mime(const std::string& bytes) {
  return InLines(base64_encode(bytes), 76);
}

std::string base64_decode(const std::string& text) {
  std::string bytes;
  // Tools catch this. The library itself calls FromBase64.
  if (!kivo::fs::hsm::FromBase64(text, &bytes))
    throw "If input is correct, this line should never be reached.";
  return bytes;
}
