// The binary form in which the tracers keep their records, and the way back to text. Saved record
// buffers have this form too.
#pragma once

#include <sys/time.h>

#include <algorithm>
#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>

#include "fs/common/export.h"

namespace kivo::fs::trace {

inline constexpr uint32_t kMinSlot = 8;
inline constexpr uint32_t kMaxSlot = 504;  // four slots are the most that a record's length counts

struct Entry {
  uint8_t level;
  uint8_t module;
  uint8_t length;  // 64-bit words that follow
  uint8_t type;    // how the words and the format's conversions belong together
  struct {
    uint16_t fileId;
    uint16_t lineNo;
  } source;
  uint32_t nextEntry;  // offsets in the record buffer
  uint32_t prevEntry;
  timeval timestamp;
  uint64_t userDefID;
  const char* fmt;

  uint64_t* data() { return reinterpret_cast<uint64_t*>(this + 1); }
  const uint64_t* data() const { return reinterpret_cast<const uint64_t*>(this + 1); }
  uint32_t size() const { return sizeof(Entry) + 8 * length; }
};
static_assert(sizeof(Entry) == 48);

// The type of a record that is one finished message.
inline constexpr uint8_t kMessage = 30;

// A record on its way into a buffer, with room for the longest.
struct Record {
  Entry head{};
  uint64_t data[255];
};

// Puts the format and its arguments into the record: integers and pointers as words, strings cut to
// slots of `slot` bytes. What has no such form, like a computed width, is kept as finished text.
void Encode(Record* record, uint32_t slot, const char* format, va_list args);

// Puts a finished message into the record.
void EncodeMessage(Record* record, uint32_t slot, const char* message);

// Renders the message of a record as snprintf would.
int PrintData(char* buffer, size_t size, const Entry& entry, uint32_t slot);

// Gives a record from a file a format from a file. Returns false when the record does not hold what
// the format asks for.
bool Adopt(Entry* entry, uint32_t slot, const char* format);

// Records laid end to end.
class KIVO_EXPORT RecordBuffer {
 public:
  // Hosts that make a tracer compile this, so it calls nothing that the library hides.
  explicit RecordBuffer(uint32_t size) : size_(AtLeastOneRecord(size)) {}

  // Appends a copy of the record at the current time. Returns false when the buffer is full.
  bool Add(Record* record);

  // Empties the buffer. From now on it has that size, or enough for any one record.
  void Clear(uint32_t size);

  // Reads a buffer that was saved, of which `current` bytes are in use. Returns the bytes read: the
  // buffer is only good when they are `size`.
  size_t Load(FILE* file, uint32_t size, uint32_t current);

  // The record at that offset, or null where no whole record lies.
  Entry* At(uint32_t offset);

  // The newest record, and the one before another. Null at the end.
  Entry* Newest() { return At(prev_); }
  Entry* Older(const Entry& entry);

  uint32_t used() const { return current_; }

 private:
  static uint32_t AtLeastOneRecord(uint32_t size) {
    return std::max<uint32_t>(size, sizeof(Record) + 1);
  }

  std::unique_ptr<std::byte[]> bytes_;  // made for the first record
  uint32_t size_ = 0;
  uint32_t current_ = 0;  // bytes in use
  uint32_t prev_ = 0;     // the newest record
};

}  // namespace kivo::fs::trace
