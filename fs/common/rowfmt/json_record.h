// A document with the key of its row, as tables and streams exchange it.
#pragma once

#include "fs/common/rowfmt/document.h"

namespace kivo::fs {

// Owns nothing: it borrows its key, and its document lies in an arena. It must have one before a
// field is touched. An empty path names no field: EINVAL or null. For one thread at a time.
class JsonRecord final : public JsonRecordBase {
 public:
  // With `init` it gets a new, empty document.
  JsonRecord(StringRef key, Arena* arena, bool isRoot = true, bool isArray = false,
             bool init = true);

  // The record of a value that is a map: the one that it was set from, else a new one without a
  // key. Null for another value, and when a new one would need an arena.
  static JsonRecord* GetJsonRecordfromValue(JsonValue* value, Arena* arena);

  StringRef getKey() const { return rowkey_; }
  Document* getDocument() const { return jsonDoc_; }
  void setDocument(Document* doc) { jsonDoc_ = doc; }
  bool HasDeletes() const { return jsonDoc_->HasDeletes(); }

  using JsonRecordBase::set;
  int set(StringRef field, const byte_t* value, uint32_t len) override {
    return Set(field, value, len);
  }
  int set(StringRef field, int8_t value) override { return Set(field, value); }
  int set(StringRef field, int16_t value) override { return Set(field, value); }
  int set(StringRef field, int64_t value) override { return Set(field, value); }
  int set(StringRef field, bool value) override { return Set(field, value); }
  int set(StringRef field, StringRef value) override { return Set(field, value); }
  int set(StringRef field, JsonRecordBase* value) override;  // linked, not copied
  int setArray(StringRef field, JsonValue** values, int numValues) override {
    return field.empty() ? EINVAL : jsonDoc_->setArray(field, values, numValues);
  }

  DocValue* getValue(StringRef field) override {
    return field.empty() ? nullptr : jsonDoc_->getValue(field);
  }
  BinaryValue* getBytes(StringRef field) override {
    return field.empty() ? nullptr : jsonDoc_->getBytes(field);
  }
  StringValue* getString(StringRef field) override {
    return field.empty() ? nullptr : jsonDoc_->getString(field);
  }
  int getLong(StringRef field, int64_t& value) override {
    return field.empty() ? EINVAL : jsonDoc_->getLong(field, value);
  }
  int getBoolean(StringRef field, bool& value) override {
    return field.empty() ? EINVAL : jsonDoc_->getBoolean(field, value);
  }
  int getArraySize(StringRef field, int& size) override {
    return field.empty() ? EINVAL : jsonDoc_->getArraySize(field, size);
  }
  // In the record's arena, with a null for each empty slot. Null for an empty array, too.
  JsonValue** getArray(StringRef field) override;
  JsonValue** getArrayAndSize(StringRef field, int& size) override;

  // A path whose pointer is null marks the whole document as deleted.
  int deleteField(StringRef field) override;

  int64_t getTimeStamp() override { return jsonDoc_->getTimeStamp(); }
  void destroy() override {}
  void print(bool detail) override { jsonDoc_->print(detail); }

 private:
  template <class... Value>
  int Set(StringRef field, Value... value) {
    return field.empty() ? EINVAL : jsonDoc_->set(field, value...);
  }

  StringRef rowkey_;
  Document* jsonDoc_;
};

}  // namespace kivo::fs
