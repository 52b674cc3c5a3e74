// Cutting configuration text into words, and comparing them.
#pragma once

#include <algorithm>
#include <string_view>

namespace kivo::fs {

// Takes the next word off the text. Separators before it, however many, are skipped; the word is
// empty only at the end of the text. `separators` is one character or a text of several.
//
//   while (!(word = NextWord(&line, ' ')).empty()) ...
template <class Separators>
std::string_view NextWord(std::string_view* text, Separators separators) {
  text->remove_prefix(std::min(text->find_first_not_of(separators), text->size()));
  const std::string_view word = text->substr(0, text->find_first_of(separators));
  text->remove_prefix(word.size());
  return word;
}

// Whether the words are the same but for the case of the letters A to Z. strcasecmp asks the host's
// locale, and in Turkish "I" is no "i".
constexpr bool SameWord(std::string_view a, std::string_view b) {
  constexpr auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : +c; };
  return std::ranges::equal(a, b, {}, lower, lower);
}

}  // namespace kivo::fs
