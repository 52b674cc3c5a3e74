// Rows, documents and histories at random, the same for the same seed.
#pragma once

#include <random>

#include "testing/rows/binary_row.h"
#include "testing/rows/document.h"

namespace kivo::fs::standin::rows {

class RandomRows {
 public:
  explicit RandomRows(uint32_t seed) : random_(seed) {}

  uint64_t Below(uint64_t limit) { return random_() % limit; }
  bool OneIn(int n) { return Below(n) == 0; }
  std::mt19937_64& engine() { return random_; }

  // Every token and every width of length and time. With a base time, or without.
  BinaryRow AnyRow(bool compressed);

  // Every kind, form of index and width of size and time. Without a stamp its times are kParentTime
  // or absent, as a client's are.
  Doc AnyDoc(bool stamped);

  // A version of a row as a server stores it, with few names and times, so that versions meet.
  BinaryRow RowVersion(bool withEntryTimes);

  // Puts, merges, changes inside what is there and deletes, of a row and of its fields; the oldest
  // first. Names are "a" to "c".
  std::vector<Doc> History(int length);

  // Paths of those names, with indexes or else with "[]".
  std::vector<std::string> Paths();

 private:
  uint64_t OfAnyWidth(int maxBits);
  std::string Bytes(size_t size);
  std::string Name() { return std::string(1, 'a' + Below(3)); }
  Time Near(Time parent);
  void AnyTimes(Field* field, Time parent);
  Field AnyField(Time parent, int depth, Doc* doc);
  void AnyChildren(Field* container, Time parent, int depth, Doc* doc);
  Field Whole(Kind kind, Time now, int depth);
  Field ChangeInside(const Field& container, Time now, Doc* version);

  std::mt19937_64 random_;
};

}  // namespace kivo::fs::standin::rows
