// The names of topics. A full name is the stream's path, a colon and the topic: "/apps/s1:orders".
#pragma once

#include <string>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

// 1 to 255 letters, digits, '_', '-' and '.', but neither "." nor "..". With `isRegex` any other
// byte is allowed too, and makes the name a regular expression.
bool CheckTopicNameIsValid(StringRef topic, bool* isRegex = nullptr);

// It starts with a slash, and its last name is not empty and has no colon.
bool CheckStreamPathIsValid(StringRef path);

// Splits at the first colon behind the last slash; both parts are views. False, and two empty
// parts, unless they are valid.
bool GetTopicAndStreamNameFromFullPath(StringRef fullName, StringRef* stream, StringRef* topic,
                                       bool* isRegex = nullptr);
bool CheckFullPathIsValid(StringRef fullName, bool* isRegex = nullptr);

std::string GetFullPathFromTopicAndStreamName(StringRef stream, StringRef topic);

}  // namespace kivo::fs
