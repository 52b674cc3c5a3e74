/*
 * Cuts the argument text of a filter into byte strings, and turns single strings into flags and
 * numbers. FindClosingParenthesis can give the end of a range, getFilterArguments walks the range
 * and fills a vector, and the get functions read one string each. The first two must agree that a
 * doubled quote does not end a quoted part, or a parenthesis inside quotes would cut an argument
 * short.
 */
#include "fs/client/fileclient/cc/filter/filter_arguments.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <clocale>
#include <cstdlib>

#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Reads from just after an opening quote. Returns the position of the closing one, or npos.
size_t ReadQuoted(StringRef text, size_t at, std::string* arg) {
  for (; at < text.size(); at++) {
    if (text[at] == '\'') {
      if (isQuoteUnescaped(text, at)) return at;
      // Skips the first quote of a pair, so that only the second is kept: 'it''s' yields it's.
      at++;
    }
    arg->push_back(text[at]);
  }
  return text.npos;
}

bool IsWord(StringRef arg, StringRef lowerCase) {
  // Setting the bit 0x20 turns T into t, so `lowerCase` must hold lower-case letters.
  return std::ranges::equal(arg, lowerCase, [](char a, char b) { return (a | 0x20) == b; });
}

// For "C" the C library hands out a constant: this can't fail and needs no freeing.
locale_t CLocale() { return newlocale(LC_ALL_MASK, "C", nullptr); }

}  // namespace

bool isQuoteUnescaped(StringRef text, size_t quoteIndex) {
  return !text.empty() && (quoteIndex + 1 >= text.size() || text[quoteIndex + 1] != '\'');
}

size_t FindClosingParenthesis(StringRef text, size_t start) {
  bool quoted = false;  // a doubled quote turns this twice
  for (size_t at = start; at < text.size(); at++) {
    if (text[at] == '\'') quoted = !quoted;
    if (text[at] == ')' && !quoted) return at;
  }
  return text.npos;
}

int getFilterArguments(StringRef text, std::vector<std::string>* retList, size_t allArgsStartIndex,
                       size_t allArgsEndIndex) {
  KTRACE(LibHbaseApi, Debug, "args %zu %zu\n", allArgsStartIndex, allArgsEndIndex);
  // The cut stops ReadQuoted from finding a closing quote past the range. An unquoted argument
  // needs a separator before the cut, so the range has to take in the closing parenthesis.
  text = text.substr(0, allArgsEndIndex);
  // A run of separators counts as one: a,,b) gives two arguments. An empty one has to be written
  // as ''.
  for (size_t at = allArgsStartIndex; (at = text.find_first_not_of(" \t(),", at)) != text.npos;) {
    const bool quoted = text[at] == '\'';
    std::string arg;
    const size_t end = quoted ? ReadQuoted(text, at + 1, &arg) : text.find_first_of(" \t),", at);
    if (end == text.npos) return EINVAL;
    if (quoted) {
      KTRACE(LibHbaseApi, Debug, "add1 %zu %zu\n", at, end);
      at = end + 2;  // whatever follows the quote counts as a separator
    } else {
      KTRACE(LibHbaseApi, Debug, " add2 %zu %zu\n", at, end);
      arg = text.substr(at, end - at);
      at = end + 1;
    }
    retList->push_back(std::move(arg));
  }
  return 0;
}

int getBool(StringRef arg, bool* val) {
  if (!IsWord(arg, "true") && !IsWord(arg, "false")) return -1;
  *val = IsWord(arg, "true");
  return 0;
}

int getLong(StringRef arg, int64_t* val) {
  if (arg.size() > MAX_LONG_STR_LENGTH || arg.find_first_not_of("0123456789") != arg.npos)
    return -1;
  // Fails on empty text, and on 9223372036854775808, which is one too many for 64 bits.
  return std::from_chars(arg.data(), arg.data() + arg.size(), *val).ec == std::errc() ? 0 : -1;
}

int getInt(StringRef arg, uint32_t* val) {
  if (arg.size() > MAX_INT_STR_LENGTH) return -1;
  // strtoll_l needs a terminated string, which a StringRef need not be.
  const std::string text(arg);
  char* end;
  const long long number = strtoll_l(text.c_str(), &end, 10, CLocale());
  if (end == text.c_str() || number > UINT32_MAX) return -1;  // too short to be too negative
  *val = static_cast<uint32_t>(number);
  return 0;
}

int getFloat(StringRef arg, float* val) {
  if (arg.size() > MAX_FLOAT_STR_LENGTH) return -1;
  const std::string text(arg);
  char* end;
  const float number = strtof_l(text.c_str(), &end, CLocale());
  if (end == text.c_str()) return -1;
  *val = number;
  return 0;
}

}  // namespace kivo::fs
