/*
 * Builds, reads, orders and copies the values of a document. The setters here replace type and
 * content together, and the getters check the type through Suits before they read the union.
 * CompareTo first asks whether two values are comparable and then picks the comparison for their
 * kind; Equals builds on it and looks into maps and arrays itself. Text, binary data, decimals and
 * documents are held as pointers, so CopyToArena has to copy what they point to as well.
 */
#include "fs/common/rowfmt/docvalue.h"

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/decimal.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Passes on whether a getter suits the value.
bool Suits(bool suits, const DocValue* value, const char* getter) {
  if (!suits) KTRACE(DB, Err, "DocValue::%s called on a value of type %u", getter, value->type);
  return suits;
}

template <class T>
int Order(T a, T b) {
  // Gives -1, 0 or 1 without a subtraction, which could overflow. With NaN both tests are false,
  // so the result is 0.
  return (a > b) - (a < b);
}

}  // namespace

JsonValue* JsonValueAlloc(Arena* arena) { return DocValue::Alloc(arena); }

DocValue* DocValue::Alloc(Arena* arena) { return ArenaNew<DocValue>(arena); }

DecimalValue* DocValue::AllocDecimalValue(Arena* arena) { return ArenaNew<DecimalValue>(arena); }

StringValue* DocValue::AllocAndInitStringValue(Arena* arena, const void* data, uint32_t len) {
  return ArenaNew<StringValue>(arena, StringValue{static_cast<const uint8_t*>(data), len});
}

void DocValue::SetUtf8(Arena* arena, StringRef text) {
  Become(FIELD_TYPE_UTF8, {.v_utf8 = AllocAndInitStringValue(arena, text.data(), text.size())});
}

void DocValue::SetBinary(Arena* arena, const byte_t* data, uint32_t len) {
  Become(FIELD_TYPE_BINARY, {.v_binary = AllocAndInitBinaryValue(arena, data, len)});
}

void DocValue::SetDocument(JsonRecordBase* doc) {
  Become(FIELD_TYPE_DOCUMENT, {.v_doc = static_cast<Document*>(doc)});
}

void DocValue::SetArray(JsonRecordBase* array) {
  Become(FIELD_TYPE_ARRAY, {.v_doc = static_cast<Document*>(array)});
}

bool DocValue::BoolValue() const {
  return Suits(type == FIELD_TYPE_BOOL, this, __func__) && value.v_bool;
}

int64_t DocValue::INT64Value() const {
  if (type == FIELD_TYPE_INT8) return value.v_int8;
  if (type == FIELD_TYPE_INT16) return value.v_int16;
  if (type == FIELD_TYPE_INT32) return value.v_int32;
  return Suits(type == FIELD_TYPE_INT64, this, __func__) ? value.v_int64 : 0;
}

double DocValue::DoubleValue() const {
  if (type == FIELD_TYPE_FLOAT) return value.v_float;
  if (type == FIELD_TYPE_DOUBLE) return value.v_double;
  return Suits(IsInteger(), this, __func__) ? static_cast<double>(INT64Value()) : 0;
}

int64_t DocValue::DateValue() const {
  return Suits(type == FIELD_TYPE_DATE, this, __func__) ? value.v_date : 0;
}

int64_t DocValue::TimeValue() const {
  return Suits(type == FIELD_TYPE_TIME, this, __func__) ? value.v_time : 0;
}

int64_t DocValue::TimestampValue() const {
  return Suits(type == FIELD_TYPE_TIMESTAMP, this, __func__) ? value.v_timestamp : 0;
}

void DocValue::GetStringValue(StringValue* text) const {
  *text = Suits(type == FIELD_TYPE_UTF8, this, __func__) ? *value.v_utf8 : StringValue{};
}

void DocValue::GetBinaryValue(BinaryValue* bytes) const {
  *bytes = Suits(type == FIELD_TYPE_BINARY, this, __func__) ? *value.v_binary : BinaryValue{};
}

JsonRecordBase* DocValue::GetDocument() const {
  return Suits(IsDocument(), this, __func__) ? value.v_doc : nullptr;
}

bool DocValue::IsComparableTo(const DocValue* other) const {
  return IsComparable() && (!other || type == other->type || (IsNumber() && other->IsNumber()));
}

int DocValue::CompareNumber(const DocValue* other) const {
  // As doubles, INT64_MAX - 1 and INT64_MAX would both round to 2^63 and be equal, so two integers
  // are compared as integers. A mixed pair is compared as doubles and can lose such differences.
  if (IsInteger() && other->IsInteger()) return Order(INT64Value(), other->INT64Value());
  return Order(DoubleValue(), other->DoubleValue());
}

int DocValue::CompareDecimal(const DocValue* other) const {
  const Decimal theirs(other->value.v_decimal);
  return Decimal(value.v_decimal).CompareTo(&theirs);
}

int DocValue::CompareTo(const DocValue* other) const {
  if (!other) return 1;
  // Two nulls or two maps end here with 0, since their types are the same, whatever the maps
  // contain. A date and a timestamp are ordered by type, not by value.
  if (!IsComparableTo(other)) return Order(type, other->type);
  if (IsNumber()) return CompareNumber(other);
  if (IsDecimal()) return CompareDecimal(other);
  if (IsBytes()) return value.v_binary->view().compare(other->value.v_binary->view());
  if (type == FIELD_TYPE_BOOL) return Order(value.v_bool, other->value.v_bool);
  return Order(value.v_timestamp, other->value.v_timestamp);
}

bool DocValue::Equals(const DocValue* other) const {
  if (!other || CompareTo(other) != 0) return false;
  // A result of 0 does not yet mean that two maps are equal, but it does mean that `other` has the
  // same type, so its v_doc can be used.
  return !IsDocument() || value.v_doc->Equals(other->value.v_doc);
}

DocValue* DocValue::CopyToArena(Arena* arena) const {
  auto* copy = ArenaNew<DocValue>(arena, *this);
  if (IsBytes()) {
    const auto [data, len] = *value.v_binary;
    copy->value.v_binary = AllocAndInitBinaryValue(arena, ArenaCopy(arena, data, len), len);
  } else if (IsDecimal()) {
    // Two levels are copied: the DecimalValue and then its bytes. Until the next line, the new one
    // still points to the old bytes.
    DecimalValue* decimal = copy->value.v_decimal = ArenaNew<DecimalValue>(arena, *value.v_decimal);
    decimal->data = ArenaCopy(arena, decimal->data, decimal->len);
  } else if (IsDocument()) {
    copy->value.v_doc = value.v_doc->CopyToArena(arena);
  }
  return copy;
}

}  // namespace kivo::fs
