#include "fs/jni/strings.h"

#include <bit>
#include <climits>
#include <cstdint>

namespace kivo::fs::jni {
namespace {

// Decodes the character at the front and returns its length; 0 when there is none.
size_t DecodeOne(std::string_view bytes, uint32_t* code) {
  const auto first = static_cast<uint8_t>(bytes[0]);
  const size_t length = std::countl_one(first);
  *code = first & 0x7f >> length;
  if (length == 0) return 1;
  if (length == 1 || length > 4 || length > bytes.size()) return 0;
  for (const char next : bytes.substr(1, length - 1)) {
    if ((next & 0xc0) != 0x80) return 0;
    *code = *code << 6 | (next & 0x3f);
  }
  // The modified form spells zero with two bytes, and each half of a surrogate pair with three.
  constexpr uint32_t kLeast[] = {0, 0, 0x80, 0x800, 0x10000};
  const bool isShortest = *code >= kLeast[length] || (length == 2 && *code == 0);
  return isShortest && *code <= 0x10ffff ? length : 0;
}

// The byte behind the text is zero.
jstring NewString(Env& env, std::string_view text) {
  unsigned bits = 0;
  for (const char c : text) bits |= static_cast<uint8_t>(c) | static_cast<uint8_t>(c - 1);
  if (bits < 0x80) return env.Make(&JNIEnv::NewStringUTF, text.data());  // ASCII without a zero
  const std::u16string wide = DecodeUtf8(text);
  return env.Make(&JNIEnv::NewString, reinterpret_cast<const jchar*>(wide.data()), wide.size());
}

}  // namespace

Chars::Chars(Env& env, jstring string) {
  if (!string) return;
  const jsize length = env.Use(&JNIEnv::GetStringLength, string);
  if (env.failed() || length > INT_MAX / 3) return;  // JNI could not tell its size
  resize(env.Use(&JNIEnv::GetStringUTFLength, string));
  env.Use(&JNIEnv::GetStringUTFRegion, string, 0, length, data());
  isNull_ = false;
}

jstring ToJava(Env& env, const std::string& text) { return NewString(env, text); }
jstring ToJava(Env& env, const char* text) { return text ? NewString(env, text) : nullptr; }

std::u16string DecodeUtf8(std::string_view bytes) {
  std::u16string wide;
  wide.reserve(bytes.size());
  while (!bytes.empty()) {
    uint32_t code;
    const size_t length = DecodeOne(bytes, &code);
    bytes.remove_prefix(length ? length : 1);
    if (length == 0) {
      wide += u'\ufffd';
    } else if (code < 0x10000) {
      wide += static_cast<char16_t>(code);
    } else {
      wide += static_cast<char16_t>(0xd7c0 + (code >> 10));
      wide += static_cast<char16_t>(0xdc00 + (code & 0x3ff));
    }
  }
  return wide;
}

}  // namespace kivo::fs::jni
