// The values in a document. They live in an arena and borrow the bytes they are given.
#pragma once

#include <string>

#include "fs/common/memory/string_ref.h"
#include "fs/common/rowfmt/field_type.h"

namespace kivo::fs {

class Arena;
class Document;
class JsonRecordBase;
struct DecimalValue;

// A value as tables and streams see it; always a DocValue.
//
// Test the kind before a getter: on another kind it traces an error and gives zero or nothing.
class JsonValue {
 public:
  virtual ~JsonValue() = default;

  void Init() { type = FIELD_TYPE_EOD; }
  FIELDTYPE GetType() const { return type; }
  bool IsArray() const { return type == FIELD_TYPE_ARRAY; }
  bool IsDocument() const { return type == FIELD_TYPE_DOCUMENT || IsArray(); }

  virtual void SetBool(bool v) = 0;
  virtual void SetInt64(int64_t v) = 0;
  virtual void SetUtf8(Arena* arena, StringRef text) = 0;
  virtual void SetBinary(Arena* arena, const byte_t* data, uint32_t len) = 0;
  virtual void SetDocument(JsonRecordBase* doc) = 0;  // both take a Document
  virtual void SetArray(JsonRecordBase* array) = 0;

  virtual bool BoolValue() const = 0;
  virtual int64_t INT64Value() const = 0;  // of any integer
  virtual void GetStringValue(StringValue* text) const = 0;
  virtual void GetBinaryValue(BinaryValue* bytes) const = 0;
  virtual JsonRecordBase* GetDocument() const = 0;  // of an array, too

  FIELDTYPE type = FIELD_TYPE_EOD;
};

JsonValue* JsonValueAlloc(Arena* arena);

class DocValue final : public JsonValue {
 public:
  static DocValue* Alloc(Arena* arena);
  static StringValue* AllocStringValue(Arena* arena) {
    return AllocAndInitStringValue(arena, {}, 0);
  }
  static BinaryValue* AllocBinaryValue(Arena* arena) { return AllocStringValue(arena); }
  static DecimalValue* AllocDecimalValue(Arena* arena);
  static StringValue* AllocAndInitStringValue(Arena* arena, const void* data, uint32_t len);
  static BinaryValue* AllocAndInitBinaryValue(Arena* arena, const void* data, uint32_t len) {
    return AllocAndInitStringValue(arena, data, len);
  }

  void SetNull() { type = FIELD_TYPE_NULL; }
  void SetBool(bool v) override { Become(FIELD_TYPE_BOOL, {.v_bool = v}); }
  void SetInt8(int8_t v) { Become(FIELD_TYPE_INT8, {.v_int8 = v}); }
  void SetInt16(int16_t v) { Become(FIELD_TYPE_INT16, {.v_int16 = v}); }
  void SetInt32(int32_t v) { Become(FIELD_TYPE_INT32, {.v_int32 = v}); }
  void SetInt64(int64_t v) override { Become(FIELD_TYPE_INT64, {.v_int64 = v}); }
  void SetFloat(float v) { Become(FIELD_TYPE_FLOAT, {.v_float = v}); }
  void SetDouble(double v) { Become(FIELD_TYPE_DOUBLE, {.v_double = v}); }
  void SetDecimal(DecimalValue* v) { Become(FIELD_TYPE_DECIMAL, {.v_decimal = v}); }
  void SetDate(int64_t v) { Become(FIELD_TYPE_DATE, {.v_date = v}); }
  void SetTime(int64_t v) { Become(FIELD_TYPE_TIME, {.v_time = v}); }
  void SetTimestamp(int64_t v) { Become(FIELD_TYPE_TIMESTAMP, {.v_timestamp = v}); }
  void SetInterval(int64_t v) { Become(FIELD_TYPE_INTERVAL, {.v_interval = v}); }
  void SetUtf8(Arena* arena, StringRef text) override;
  void SetBinary(Arena* arena, const byte_t* data, uint32_t len) override;
  void SetDocument(JsonRecordBase* doc) override;
  void SetArray(JsonRecordBase* array) override;

  bool IsInteger() const { return type >= FIELD_TYPE_INT8 && type <= FIELD_TYPE_INT64; }
  bool IsNumber() const { return type >= FIELD_TYPE_INT8 && type <= FIELD_TYPE_DOUBLE; }
  bool IsDecimal() const { return type == FIELD_TYPE_DECIMAL; }
  bool IsBytes() const { return type == FIELD_TYPE_UTF8 || type == FIELD_TYPE_BINARY; }

  bool BoolValue() const override;
  int64_t INT64Value() const override;
  double DoubleValue() const;  // of any number
  int64_t DateValue() const;
  int64_t TimeValue() const;
  int64_t TimestampValue() const;
  void GetStringValue(StringValue* text) const override;
  void GetBinaryValue(BinaryValue* bytes) const override;
  JsonRecordBase* GetDocument() const override;

  // The map or array that this is, else null.
  Document* Container() const { return IsDocument() ? value.v_doc : nullptr; }

  // Numbers of all widths compare with each other, NaN being equal to all of them; every other kind
  // with itself; null, maps and arrays not at all. CompareTo gives 1 against no value, and orders
  // what is not comparable by kind.
  bool IsComparable() const { return type >= FIELD_TYPE_BOOL && type <= FIELD_TYPE_BINARY; }
  bool IsComparableTo(const DocValue* other) const;
  int CompareTo(const DocValue* other) const;
  int CompareNumber(const DocValue* other) const;
  int CompareDecimal(const DocValue* other) const;
  bool Equals(const DocValue* other) const;
  bool StronglyEquals(const DocValue* other) const { return Equals(other) && type == other->type; }

  // A copy that shares nothing.
  DocValue* CopyToArena(Arena* arena) const;

  union Storage {
    int64_t v_int64;
    int32_t v_int32;
    int16_t v_int16;
    int8_t v_int8;
    bool v_bool;
    float v_float;
    double v_double;
    int64_t v_date;
    int64_t v_time;
    int64_t v_timestamp;
    int64_t v_interval;
    StringValue* v_utf8;
    BinaryValue* v_binary;
    DecimalValue* v_decimal;
    Document* v_doc;
  };

  OPTYPE opType = OP_NONE;  // read from stored documents, never written
  Storage value{};

 private:
  void Become(FIELDTYPE kind, Storage content) {
    type = kind;
    value = content;
  }
};

}  // namespace kivo::fs
