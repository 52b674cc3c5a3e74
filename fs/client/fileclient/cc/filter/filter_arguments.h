// The arguments of a filter: from the text to byte strings, and from those to values.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

inline constexpr size_t MAX_FILTER_NAME_LENGTH = 100;
inline constexpr size_t MAX_LONG_STR_LENGTH = 20;
inline constexpr size_t MAX_INT_STR_LENGTH = 10;
inline constexpr size_t MAX_FLOAT_STR_LENGTH = 20;
inline constexpr size_t MAX_TRACE_STR_LEN = 64;

// Whether the quote at `quoteIndex` stands alone. Two in a row stand for one.
bool isQuoteUnescaped(StringRef text, size_t quoteIndex);

// The first ")" outside quotes from `start` on, or npos.
size_t FindClosingParenthesis(StringRef text, size_t start);

// Appends the arguments between the two positions, without their quotes. Returns 0, or EINVAL for
// one that does not end there.
[[nodiscard]] int getFilterArguments(StringRef text, std::vector<std::string>* retList,
                                     size_t allArgsStartIndex, size_t allArgsEndIndex);

// Each returns 0, or -1 and leaves `val` alone. The host's locale has no say.
[[nodiscard]] int getBool(StringRef arg, bool* val);     // true or false, in any case
[[nodiscard]] int getLong(StringRef arg, int64_t* val);  // digits only
// These two read the number that the argument begins with. An integer has 32 bits, signed or not.
[[nodiscard]] int getInt(StringRef arg, uint32_t* val);
[[nodiscard]] int getFloat(StringRef arg, float* val);

// As much of an argument as a trace shows.
inline std::string TraceText(StringRef arg) {
  return std::string(arg.substr(0, MAX_TRACE_STR_LEN));
}

}  // namespace kivo::fs
