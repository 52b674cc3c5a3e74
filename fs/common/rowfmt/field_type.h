// What a field of a document or a table can be.
#pragma once

#include <cstdint>
#include <string_view>

namespace kivo::fs {

// Stored documents carry these numbers.
enum FIELDTYPE : uint32_t {
  FIELD_TYPE_EOD,  // no value
  FIELD_TYPE_NULL,
  FIELD_TYPE_BOOL,
  FIELD_TYPE_UTF8,  // a StringValue
  FIELD_TYPE_INT8,
  FIELD_TYPE_INT16,
  FIELD_TYPE_INT32,
  FIELD_TYPE_INT64,
  FIELD_TYPE_FLOAT,
  FIELD_TYPE_DOUBLE,
  FIELD_TYPE_DECIMAL,
  FIELD_TYPE_DATE,       // int64_t, days since 1970
  FIELD_TYPE_TIME,       // int64_t
  FIELD_TYPE_TIMESTAMP,  // int64_t, milliseconds since 1970
  FIELD_TYPE_INTERVAL,   // int64_t
  FIELD_TYPE_BINARY,     // a StringValue
  FIELD_TYPE_DOCUMENT,
  FIELD_TYPE_ARRAY,
};
inline constexpr int kFieldTypes = FIELD_TYPE_ARRAY + 1;

// What a value of a mutation asks for. Stored documents carry these numbers, too.
enum OPTYPE : uint32_t {
  OP_NONE,
  OP_SET_OR_REPLACE,
  OP_SET,
  OP_DELETE,
  OP_APPEND,
  OP_INCREMENT,
  OP_MERGE,
};

// The most levels of a document, the root being the first, and so the most segments of a path.
inline constexpr uint32_t kMaxNesting = 1000;

// Bytes that somebody else owns.
struct StringValue {
  std::string_view view() const { return {reinterpret_cast<const char*>(data), len}; }

  const uint8_t* data;
  uint32_t len;
};
using BinaryValue = StringValue;

}  // namespace kivo::fs
