/*
 * Judges topic names and stream paths by their characters, and splits a full name into the two or
 * joins them. The check of a full name calls the splitter and drops the parts, so both accept the
 * same names. Joining checks nothing.
 */
#include "fs/common/skarel/topic_name.h"

#include <algorithm>

namespace kivo::fs {
namespace {

// The same in every locale.
bool IsPlain(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
         c == '-' || c == '.';
}

}  // namespace

bool CheckTopicNameIsValid(StringRef topic, bool* isRegex) {
  constexpr size_t kLongest = 255;
  if (isRegex) *isRegex = false;
  if (topic.empty() || topic.size() > kLongest || topic == "." || topic == "..") return false;
  if (std::ranges::all_of(topic, IsPlain)) return true;
  // Only a caller that can be told of a regular expression may pass one: "a*" fails without
  // `isRegex`.
  if (isRegex) *isRegex = true;
  return isRegex != nullptr;
}

bool CheckStreamPathIsValid(StringRef path) {
  // The last slash or colon must be a slash: "/a:b/s" passes, "/a/s:b" does not.
  return path.starts_with('/') && !path.ends_with('/') && path[path.find_last_of("/:")] == '/';
}

bool GetTopicAndStreamNameFromFullPath(StringRef fullName, StringRef* stream, StringRef* topic,
                                       bool* isRegex) {
  *stream = *topic = {};
  if (isRegex) *isRegex = false;
  // "/s:a/b" has no colon behind its last slash and fails. Without a slash the search starts past
  // the end and finds nothing.
  const size_t colon = fullName.find(':', fullName.rfind('/'));
  if (colon == StringRef::npos || !CheckStreamPathIsValid(fullName.substr(0, colon)) ||
      !CheckTopicNameIsValid(fullName.substr(colon + 1), isRegex)) {
    return false;
  }
  *stream = fullName.substr(0, colon);
  *topic = fullName.substr(colon + 1);
  return true;
}

bool CheckFullPathIsValid(StringRef fullName, bool* isRegex) {
  StringRef stream, topic;
  return GetTopicAndStreamNameFromFullPath(fullName, &stream, &topic, isRegex);
}

std::string GetFullPathFromTopicAndStreamName(StringRef stream, StringRef topic) {
  return std::string(stream).append(":").append(topic);
}

}  // namespace kivo::fs
