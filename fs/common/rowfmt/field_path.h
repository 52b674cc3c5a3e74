// Paths of fields in a document: names joined by dots, with indexes in brackets, as in a.b[3].c.
// "[]" stands for every element. Nothing is quoted or escaped.
#pragma once

#include <cstdint>
#include <optional>

#include "fs/common/memory/string_ref.h"

namespace kivo::fs {

// What follows a segment: nothing, "." or "[".
enum JsonFieldNameParserFieldType : uint32_t {
  JsonFieldTypeScalar,
  JsonFieldTypeDoc,
  JsonFieldTypeArray,
};

struct PathSegment {
  bool isLast() const { return type == JsonFieldTypeScalar; }
  bool isEntireArray() const { return inBrackets && text.empty(); }

  StringRef text;  // a name, or the digits of an index
  JsonFieldNameParserFieldType type = JsonFieldTypeScalar;
  bool inBrackets = false;
};

// The index that these digits spell; none for other text and from 2^32 on.
std::optional<uint32_t> ParseArrayIndex(StringRef digits);

// Cuts a path of the caller's into segments. The call that reaches a fault, or a segment beyond
// kMaxNesting, returns EINVAL. The empty path has no more fields, yet gives one empty name if
// asked.
class JsonFieldNameParser {
 public:
  JsonFieldNameParser() = default;
  explicit JsonFieldNameParser(StringRef path) : path_(path), hasMoreFields_(!path.empty()) {}
  void Init(const char* fieldName, uint32_t fieldLen) {
    *this = JsonFieldNameParser({fieldName, fieldLen});
  }
  void Reset() { *this = JsonFieldNameParser(path_); }

  [[nodiscard]] int Next(PathSegment* segment);

  // The same in pieces. For "[]" the length is 0 and *name stays.
  [[nodiscard]] int GetNextField(const char** name, uint32_t* len,
                                 JsonFieldNameParserFieldType* type);
  // Holds the segment for the next call, too.
  [[nodiscard]] int PeekNextField(const char** name, uint32_t* len,
                                  JsonFieldNameParserFieldType* type);
  void ConsumePeekField() { peekFieldValid_ = false; }

  bool HasMoreFields() const { return peekFieldValid_ || hasMoreFields_; }

  // Of the last segment returned.
  bool isEntireArray() const { return last_.isEntireArray(); }
  bool isArrayIndex() const { return last_.inBrackets && !last_.text.empty(); }

  // EINVAL unless the rest of the path is well formed and its indexes have 32 bits. Moves nothing.
  [[nodiscard]] int CheckRest(bool allowEntireArray) const;

 private:
  bool Scan();

  StringRef path_;
  size_t next_ = 0;  // where the next segment starts
  uint32_t segments_ = 0;
  PathSegment last_;
  bool hasMoreFields_ = false;
  bool peekFieldValid_ = false;
};

// Both return 0, or EINVAL for a malformed path and then write nothing. Of an order only the sign
// counts.
struct JsonFieldNameComparator {
  // Segment by segment: a, a.b, a[2], a[10], a[].
  [[nodiscard]] static int Compare(const char* first, uint32_t firstLen, const char* second,
                                   uint32_t secondLen, int* compareResult);

  // Whether the second path is the first or leads to it; if not, also their order. Indexes are
  // compared as text here.
  [[nodiscard]] static int CanIncludeField(const char* first, uint32_t firstLen, const char* second,
                                           uint32_t secondLen, bool* canInclude,
                                           int* compareResult);
};

}  // namespace kivo::fs
