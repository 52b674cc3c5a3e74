// A record as tables and streams see it: a Document, or a wrapper that adds the row's key.
#pragma once

#include <string>

#include "fs/common/rowfmt/docvalue.h"

namespace kivo::fs {

// Fields are named by paths (field_path.h). Nothing is copied: the path's bytes and the value's
// must live as long as the record.
class JsonRecordBase {
 public:
  virtual ~JsonRecordBase() = default;

  virtual int64_t getTimeStamp() = 0;

  // These make the maps and arrays on the way, in place of whatever else stands there. They return
  // 0, or EINVAL for a malformed path or a missing value, and then change nothing; so with a
  // literal path the result may be dropped.
  virtual int set(StringRef field, const byte_t* value, uint32_t value_len) = 0;
  virtual int set(StringRef field, int8_t value) = 0;
  virtual int set(StringRef field, int16_t value) = 0;
  virtual int set(StringRef field, int64_t value) = 0;
  virtual int set(StringRef field, bool value) = 0;
  virtual int set(StringRef field, StringRef value) = 0;
  virtual int set(StringRef field, JsonRecordBase* value) = 0;  // a record of the same class
  virtual int setArray(StringRef field, JsonValue** values, int numValues) = 0;
  int set(StringRef field, const std::string& value) { return set(field, StringRef(value)); }
  int set(StringRef field, const char* value) { return set(field, StringRef(value)); }
  int set(StringRef field, std::string&& value) = delete;  // it would be gone at once

  // Null or EINVAL unless the path leads to a value of just that kind.
  virtual DocValue* getValue(StringRef field) = 0;
  virtual BinaryValue* getBytes(StringRef field) = 0;
  virtual StringValue* getString(StringRef field) = 0;
  [[nodiscard]] virtual int getLong(StringRef field, int64_t& value) = 0;
  [[nodiscard]] virtual int getBoolean(StringRef field, bool& value) = 0;
  [[nodiscard]] virtual int getArraySize(StringRef field, int& size) = 0;  // with empty slots
  virtual JsonValue** getArray(StringRef field) = 0;
  virtual JsonValue** getArrayAndSize(StringRef field, int& size) = 0;

  // Takes the field out of the record; one that is not there is no error.
  virtual int deleteField(StringRef field) = 0;

  virtual void destroy() = 0;
  virtual void print(bool detail) = 0;  // on standard output

 protected:
  Arena* userArena_ = nullptr;
};

}  // namespace kivo::fs
