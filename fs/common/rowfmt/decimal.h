// Decimal numbers of any size.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace kivo::fs {

class Arena;
class ByteReader;
class ByteWriter;

// An integer times ten to the power of minus `scale`, as a document holds it.
struct DecimalValue {
  uint32_t scale;      // taken as signed
  uint32_t precision;  // only carried
  uint32_t len;
  const int8_t* data;  // the integer: two's complement, the most significant byte first
};

// Its stored form.
struct DecimalSizeDescriptor {
  static uint32_t GetSerializedSize(const DecimalValue* value);
  static void Serialize(const DecimalValue* value, ByteWriter* w);
  // Copies the digits into the arena. A failure stays in the reader, too.
  static int Deserialize(ByteReader* r, DecimalValue* value, Arena* arena);
};

// A decimal to compare or to print.
class Decimal {
 public:
  explicit Decimal(int64_t value) { SetValue(value); }
  explicit Decimal(const DecimalValue* value) { SetValue(value); }

  bool SetValue(int64_t value);
  bool SetValue(const DecimalValue* value);

  // The integer in hexadecimal, without the scale: "-0x1f". SPrint works like snprintf; AsCStr's
  // text holds until the next SetValue.
  int32_t SPrint(char* buff, size_t buffLen) const;
  const char* AsCStr() const;
  // The number in decimal, as Java's BigDecimal writes it: "-12.34", "1.2E+9". The time grows with
  // the square of its length.
  std::string Text() const;

  // -1, 0 or 1 by the exact values; 1 against null. Every pair has an order, so `err` is never set.
  int CompareTo(const Decimal* other, bool* err = nullptr) const;

 private:
  int32_t scale_ = 0;
  int signum_ = 0;
  std::vector<uint64_t> magnitude_;  // the least significant word first, the last one not 0
  mutable std::string strVal_;
};

}  // namespace kivo::fs
