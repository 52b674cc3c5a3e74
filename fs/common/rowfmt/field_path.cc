/*
 * Cuts field paths into segments and compares two paths segment by segment. Scan finds one segment
 * and keeps it with its position; Next hands that out, and the peeking, checking and piecewise
 * calls are built on Next. Comparisons run two parsers in step and stop at the first pair that
 * decides, so text behind that pair is not scanned.
 */
#include "fs/common/rowfmt/field_path.h"

#include <algorithm>
#include <cerrno>
#include <charconv>

#include "fs/common/rowfmt/field_type.h"

namespace kivo::fs {
namespace {

// As numbers of any length, "[]" after all of them.
int CompareIndexes(StringRef a, StringRef b) {
  // An empty text is "[]" and counts as greater: against "7" the difference is 1 - 0.
  if (a.empty() || b.empty()) return a.empty() - b.empty();
  // For "000" the search finds nothing and min gives the full size, so all zeros become empty and
  // equal to "0".
  a.remove_prefix(std::min(a.find_first_not_of('0'), a.size()));
  b.remove_prefix(std::min(b.find_first_not_of('0'), b.size()));
  // Without leading zeros the longer number is the larger, as 10 over 9. At equal length the order
  // of the text is that of the numbers.
  if (a.size() != b.size()) return a.size() < b.size() ? -1 : 1;
  return a.compare(b);
}

// Hands the segments of two paths to `decide` in pairs, until that returns true.
template <class Decide>
int WalkBoth(StringRef first, StringRef second, Decide decide) {
  JsonFieldNameParser firstParser(first), secondParser(second);
  PathSegment a, b;
  do {
    // After a last segment Next fails, so `decide` must return true by then to avoid EINVAL.
    if (firstParser.Next(&a) || secondParser.Next(&b)) return EINVAL;
  } while (!decide(a, b));
  return 0;
}

}  // namespace

std::optional<uint32_t> ParseArrayIndex(StringRef digits) {
  uint32_t index;
  const char* end = digits.data() + digits.size();
  const auto [stop, error] = std::from_chars(digits.data(), end, index);
  // 4294967296 is out of range, empty text is no number, and "12x" stops before its end.
  if (error != std::errc() || stop != end) return {};
  return index;
}

bool JsonFieldNameParser::Scan() {
  // The first call is let through without more fields, which gives the empty path its one empty
  // name.
  if (segments_ == kMaxNesting || (segments_ && !hasMoreFields_)) return false;
  // What followed the previous segment tells how this one began, so last_ is read before it is
  // replaced below.
  const bool inBrackets = last_.type == JsonFieldTypeArray;
  size_t end = next_;
  if (inBrackets) {
    while (end < path_.size() && path_[end] >= '0' && path_[end] <= '9') end++;
    if (end == path_.size() || path_[end] != ']') return false;
  } else {
    while (end < path_.size() && path_[end] != '.' && path_[end] != '[' && path_[end] != ']') end++;
    if (end == next_ && !path_.empty()) return false;
  }
  // An index ends one further on, behind its "]". In a[12].b the index has end 4 and separator 5,
  // and b starts at 6.
  const size_t separator = end + inBrackets;
  JsonFieldNameParserFieldType type = JsonFieldTypeScalar;
  if (separator < path_.size()) {
    if (path_[separator] != '.' && path_[separator] != '[') return false;
    type = path_[separator] == '.' ? JsonFieldTypeDoc : JsonFieldTypeArray;
  }
  last_ = {path_.substr(next_, end - next_), type, inBrackets};
  next_ = separator + 1;
  // A separator at the very end still promises a field, so "a." fails on the next call and not on
  // this one.
  hasMoreFields_ = !last_.isLast();
  segments_++;
  return true;
}

int JsonFieldNameParser::Next(PathSegment* segment) {
  if (!peekFieldValid_ && !Scan()) return EINVAL;
  peekFieldValid_ = false;
  *segment = last_;
  return 0;
}

int JsonFieldNameParser::GetNextField(const char** name, uint32_t* len,
                                      JsonFieldNameParserFieldType* type) {
  PathSegment segment;
  if (int err = Next(&segment)) return err;
  if (!segment.isEntireArray()) *name = segment.text.data();
  *len = segment.text.size();
  *type = segment.type;
  return 0;
}

int JsonFieldNameParser::PeekNextField(const char** name, uint32_t* len,
                                       JsonFieldNameParserFieldType* type) {
  const int err = GetNextField(name, len, type);
  // The segment was already taken and stays in last_; the flag makes Next return it again without
  // scanning.
  peekFieldValid_ = err == 0;
  return err;
}

int JsonFieldNameParser::CheckRest(bool allowEntireArray) const {
  // Working on a copy leaves this parser in place, and a peeked segment is copied along and
  // checked too.
  JsonFieldNameParser rest = *this;
  PathSegment segment;
  do {
    if (int err = rest.Next(&segment)) return err;
    // This goes on to the loop's condition, so a name that is last still ends the loop.
    if (!segment.inBrackets) continue;
    if (segment.text.empty() ? !allowEntireArray : !ParseArrayIndex(segment.text)) return EINVAL;
  } while (!segment.isLast());
  return 0;
}

int JsonFieldNameComparator::Compare(const char* first, uint32_t firstLen, const char* second,
                                     uint32_t secondLen, int* compareResult) {
  return WalkBoth({first, firstLen}, {second, secondLen}, [&](PathSegment& a, PathSegment& b) {
    int order = a.inBrackets ? CompareIndexes(a.text, b.text) : a.text.compare(b.text);
    // With equal text the type decides by its enum value, which puts a before a.b before a[2].
    // Equal types also mean that the next segments are both names or both indexes.
    if (order == 0) order = static_cast<int>(a.type) - static_cast<int>(b.type);
    if (order == 0 && !a.isLast()) return false;
    *compareResult = order;
    return true;
  });
}

int JsonFieldNameComparator::CanIncludeField(const char* first, uint32_t firstLen,
                                             const char* second, uint32_t secondLen,
                                             bool* canInclude, int* compareResult) {
  return WalkBoth({first, firstLen}, {second, secondLen}, [&](PathSegment& a, PathSegment& b) {
    const int order = a.text.compare(b.text);
    if (order == 0 && !a.isLast() && !b.isLast()) return false;
    *canInclude = order == 0 && b.isLast();
    // Equal text here means that the first path ended before the second, so it sorts first, as a
    // before a.b.
    if (!*canInclude) *compareResult = order ? order : -1;
    return true;
  });
}

}  // namespace kivo::fs
