// Small things that the sources of the key store share.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

namespace kivo::fs::hsm {

inline constexpr size_t kKeySize = 32;

// Overwrites the text with zeros and empties it.
inline void Wipe(std::string* text) {
  explicit_bzero(text->data(), text->size());
  text->clear();
}

// A key, a PIN or what holds one: wiped when it goes. Give it its size once, since a string that
// grows leaves its old bytes behind.
struct Secret : std::string {
  explicit Secret(size_t size = 0) : std::string(size, '\0') {}
  explicit Secret(std::string text) : std::string(std::move(text)) {}
  Secret(const Secret&) = delete;
  ~Secret() { Wipe(this); }
};

// Without white space at either end.
std::string_view Trim(std::string_view text, std::string_view space = " \t\v\r\n");

// Takes the next line off the text, with its line feed.
std::string_view NextLine(std::string_view* text);

std::string ToHex(std::string_view bytes);

// Both append the bytes, and return false for a text that is not of their kind.
[[nodiscard]] bool FromHex(std::string_view text, std::string* bytes);
[[nodiscard]] bool FromBase64(std::string_view text, std::string* bytes);

}  // namespace kivo::fs::hsm
