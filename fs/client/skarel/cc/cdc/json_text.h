// The pieces of a JSON text. Each is appended to `out`, the same in every locale.
#pragma once

#include <charconv>
#include <concepts>
#include <string>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

// The inside of a string. Bytes from 128 on stay as they are.
void appendEscapedStr(StringRef text, std::string* out);
void appendQuotedStr(StringRef text, std::string* out);

void appendBase64EncodedData(StringRef bytes, std::string* out);

void appendInteger(std::integral auto number, std::string* out) {
  char digits[20];
  out->append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

// With so many significant digits, like %g. What JSON has no number for becomes a string.
void appendReal(double number, int digits, std::string* out);

}  // namespace kivo::fs
