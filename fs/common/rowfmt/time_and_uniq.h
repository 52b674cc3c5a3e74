// The time of a change to a document.
#pragma once

#include <compare>
#include <cstdint>

namespace kivo::fs {

// Milliseconds since 1970, and a number that orders the changes of one millisecond. Both zero means
// no time, which is earlier than every other.
struct TimeAndUniq {
  constexpr TimeAndUniq() = default;
  constexpr TimeAndUniq(uint64_t time, uint32_t uniq) : time_(time), uniq_(uniq) {}

  uint64_t Time() const { return time_; }
  uint32_t Uniq() const { return uniq_; }
  void Set(uint64_t time, uint32_t uniq) { *this = {time, uniq}; }
  void SetTime(uint64_t time) { time_ = time; }
  void SetUniq(uint32_t uniq) { uniq_ = uniq; }

  bool IsValid() const { return time_ || uniq_; }
  bool IsValidWithRefTime() const { return time_ == 1 && uniq_ == 0; }  // is kRefTime

  auto operator<=>(const TimeAndUniq&) const = default;

  // Null is earlier than every time, and Min and Max pass over it.
  int64_t Cmp(const TimeAndUniq* other) const {
    return !other || *this > *other ? 1 : *this < *other ? -1 : 0;
  }
  bool Equals(const TimeAndUniq* other) const { return Cmp(other) == 0; }
  static const TimeAndUniq* Max(const TimeAndUniq* a, const TimeAndUniq* b) {
    return a && a->Cmp(b) > 0 ? a : b;
  }
  static const TimeAndUniq* Min(const TimeAndUniq* a, const TimeAndUniq* b) {
    return !b || (a && a->Cmp(b) <= 0) ? a : b;
  }

  uint64_t time_ = 0;
  uint32_t uniq_ = 0;
};

// Stands for the time of what encloses it, and in the end for that of the row, which a client
// leaves to the server.
inline constexpr TimeAndUniq kRefTime{1, 0};

// What a reader makes of a time inside something that has the time `parent`.
inline TimeAndUniq ResolveTime(const TimeAndUniq& time, const TimeAndUniq& parent) {
  return time.IsValidWithRefTime() && parent.IsValid() ? parent : time;
}

}  // namespace kivo::fs
