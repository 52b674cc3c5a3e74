// A stored JSON document as plain values, and its bytes. Written from the description of the format
// alone, so that it and the library cannot share a mistake.
//
//   Doc doc{.root = Map({Named("a", Number(kInt32, 5)), Named("s", Text("x"))})};
//   std::string bytes = EncodeDoc(doc).value();
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kivo::fs::standin::rows {

// clang-format off
enum Kind : uint8_t {
  kNull = 1, kBool, kText, kInt8, kInt16, kInt32, kInt64, kFloat, kDouble, kDecimal,
  kDate, kTime, kTimestamp, kInterval, kBinary, kMap, kArray
};
// clang-format on

// What a value of a mutation asks for.
enum Operation : uint8_t { kNoOp, kSetOrReplace, kSet, kDelete, kAppend, kIncrement, kMerge };

struct Time {
  uint64_t ms = 0;  // 48 bits
  uint32_t uniq = 0;

  explicit operator bool() const { return ms != 0 || uniq != 0; }
  auto operator<=>(const Time&) const = default;
};

inline constexpr Time kParentTime = {1, 0};  // stands for the time of what encloses a field

// Names an element of an array. They sort as elements do.
struct Index {
  bool associative = false;
  Time time = {};          // of an absolute index, `ms` is the position
  std::string bytes = {};  // of an associative one: 1 to 4

  auto operator<=>(const Index&) const = default;
};

struct Field {
  Kind kind = kMap;
  Operation op = kNoOp;

  std::string name = {};  // these two in a map
  uint32_t order = 0;
  Index index = {};  // in an array

  Time created = {};
  Time updated = {};
  Time deleted = {};

  int64_t number = 0;      // booleans, integers and times; the bits of a float or double
  std::string bytes = {};  // text, binary; a decimal's digits, big-endian two's complement
  uint32_t precision = 0;  // of a decimal
  uint32_t scale = 0;
  std::vector<Field> children = {};  // as they are stored: sorted by name or index

  bool container() const { return kind == kMap || kind == kArray; }
  bool marksDelete() const { return kind == kNull && deleted && !created; }
  double real() const;                             // of a float or double
  const Field* Find(std::string_view name) const;  // in a map; null when there is none

  bool operator==(const Field&) const = default;
};

struct Doc {
  Time stamp = {};
  bool hasDeletes = false;  // the header's bit, written and read as it is
  uint8_t version = 0;
  Field root = {};  // a map; only its times and children count

  bool operator==(const Doc&) const = default;
};

Field Number(Kind kind, int64_t number);
Field Real(Kind kind, double real);
Field Text(std::string bytes, Kind kind = kText);
Field Named(std::string name, Field field);
Field Map(std::vector<Field> fields);      // sorts them
Field Array(std::vector<Field> elements);  // gives them absolute indexes

// The field without what only orders changes: times, order numbers, operations and indexes.
Field Plain(Field field);

struct DocStyle {
  bool fullTimes = true;  // false: every time that is there is written as its parent's
  int compressor = -1;    // 0 to 3 compress the body
  int chunkSize = 8192;   // a multiple of 8192, up to 57344

  // Forms that readers accept and the library never writes.
  int extensionBytes = 0;      // 1 to 4: every length that can have an extension has at least these
  bool shortDecimals = false;  // a precision or scale of 0 takes no byte
};

// Nothing when a time cannot be written, because what encloses it has none.
std::optional<std::string> EncodeDoc(const Doc& doc, const DocStyle& style = {});

// False for what is not exactly one document: also for fields out of order, a wrong size of a
// nested document, or more than 1000 levels. A document without a stamp of its own gets `stamp`.
// Times that refer to their parent come back as its time, or as kParentTime when it has none.
[[nodiscard]] bool DecodeDoc(std::string_view bytes, Doc* doc, Time stamp = {});

// Reads the root's fields only: maps and arrays among them come back empty, and unchecked.
[[nodiscard]] bool DecodeTop(std::string_view bytes, Doc* doc);

Time StampOf(std::string_view bytes);

// Gives a stamp to a document that has none, and leaves its other bytes as they are.
std::string Stamped(std::string_view bytes, Time stamp);

}  // namespace kivo::fs::standin::rows
