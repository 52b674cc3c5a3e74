// Debugging text in a caller's buffer.
#pragma once

#include <algorithm>
#include <cstdarg>
#include <cstdint>
#include <cstdio>

namespace kivo::fs {

// Appends at *offset and keeps the text terminated. What does not fit is cut.
class BoundedText {
 public:
  BoundedText(char* buf, uint32_t len, uint32_t* offset) : buf_(buf), len_(len), offset_(offset) {}

  uint32_t room() const { return len_ - std::min(*offset_, len_); }

  // Whether it is worth starting on a record.
  bool roomy() const { return room() >= 512; }

  [[gnu::format(printf, 2, 3)]] void Add(const char* format, ...) {
    if (room() == 0) return;
    va_list args;
    va_start(args, format);
    const int length = vsnprintf(buf_ + *offset_, room(), format, args);
    va_end(args);
    if (length > 0) *offset_ += std::min<uint32_t>(length, room() - 1);
  }

 private:
  char* buf_;
  uint32_t len_;
  uint32_t* offset_;
};

}  // namespace kivo::fs
