// Strings from Java and for Java.
#pragma once

#include <string>
#include <string_view>

#include "fs/jni/env.h"

namespace kivo::fs::jni {

// A copy of a Java string in modified UTF-8, which has no zero byte. Empty for null.
class Chars : public std::string {
 public:
  Chars(Env& env, jstring string);

  // The string was null, or could not be read.
  bool isNull() const { return isNull_; }
  const char* orNull() const { return isNull_ ? nullptr : c_str(); }

 private:
  bool isNull_ = true;
};

// Any bytes will do, also a server's: see DecodeUtf8. Null for null, and after a failure.
jstring ToJava(Env& env, const std::string& text);
jstring ToJava(Env& env, const char* text);

// Reads UTF-8 and its modified form. Each byte that belongs to neither becomes U+FFFD.
std::u16string DecodeUtf8(std::string_view bytes);

}  // namespace kivo::fs::jni
