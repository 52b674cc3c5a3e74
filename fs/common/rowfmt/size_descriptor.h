// The lengths of a stored field's name and value.
#pragma once

#include <array>

#include "fs/common/rowfmt/bytes.h"
#include "fs/common/rowfmt/field_type.h"

namespace kivo::fs {

// How values of a kind are stored.
struct FieldLayout {
  uint8_t bitsForValue;  // of a named field's size byte
  uint8_t fixedWidth;    // 0 where the size byte tells
};

// By the five bits of a type byte.
inline constexpr auto kFieldLayouts = [] {
  std::array<FieldLayout, 32> layouts;
  layouts.fill({4, 0});
  layouts[FIELD_TYPE_NULL] = {0, 0};
  layouts[FIELD_TYPE_BOOL] = {1, 0};  // the size is the value
  layouts[FIELD_TYPE_INT8] = {0, 1};
  layouts[FIELD_TYPE_INT16] = {0, 2};
  layouts[FIELD_TYPE_INT32] = layouts[FIELD_TYPE_FLOAT] = {0, 4};
  layouts[FIELD_TYPE_INT64] = layouts[FIELD_TYPE_DOUBLE] = {0, 8};
  return layouts;
}();

// Both lengths share one byte. The four highest numbers of each part say instead that the length
// follows, in one to four bytes.
class KeyValueSizeDescriptor {
 public:
  static constexpr int8_t kBitsByType = -1, kBitsForElement = 8;

  void Reset() { *this = {}; }

  // For reading.
  void Init(uint8_t type, int8_t bitsForValue) {
    numBitsForValue_ = bitsForValue != kBitsByType ? bitsForValue
                       : type < kFieldTypes        ? kFieldLayouts[type].bitsForValue
                                                   : 4;
  }
  // For writing these lengths.
  void Init(uint8_t type, uint32_t keySize, uint32_t valueSize, int8_t bitsForValue) {
    Init(type, bitsForValue);
    keySizeOfSize_ = Extension(keySize, keyBits());
    valueSizeOfSize_ = Extension(valueSize, numBitsForValue_);
  }

  uint32_t GetSerializedSize() const { return 1 + keySizeOfSize_ + valueSizeOfSize_; }

  uint8_t* Put(uint8_t* out, uint32_t keySize, uint32_t valueSize) const {
    *out++ = Part(keySize, keyBits(), keySizeOfSize_) |
             Part(valueSize, numBitsForValue_, valueSizeOfSize_) << keyBits();
    if (keySizeOfSize_) out = PutNumber(out, keySize, keySizeOfSize_);
    if (valueSizeOfSize_) out = PutNumber(out, valueSize, valueSizeOfSize_);
    return out;
  }
  void Serialize(uint32_t keySize, uint32_t valueSize, ByteWriter* w) const {
    w->WriteSmall([&](uint8_t* out) { return Put(out, keySize, valueSize); });
  }

  // Leaves a failure in the reader, and returns it.
  int Deserialize(uint32_t* keySize, uint32_t* valueSize, ByteReader* r) {
    const uint32_t byte = r->TakeByte();
    *keySize = Length(byte & Mask(keyBits()), keyBits(), &keySizeOfSize_, r);
    *valueSize = Length(byte >> keyBits(), numBitsForValue_, &valueSizeOfSize_, r);
    return r->error();
  }

 private:
  int keyBits() const { return 8 - numBitsForValue_; }
  static uint32_t Mask(int bits) { return (1u << bits) - 1; }

  // The longest length that a part holds itself. For parts too small to extend it wraps to more
  // than any length.
  static uint32_t Threshold(int bits) { return Mask(bits) - 4; }

  static uint8_t Extension(uint32_t length, int bits) {
    return length > Threshold(bits) ? DocRowColHelper::GetUint32Size(length) : 0;
  }
  static uint32_t Part(uint32_t length, int bits, uint8_t extension) {
    return extension ? Threshold(bits) + extension : length & Mask(bits);
  }
  static uint32_t Length(uint32_t part, int bits, uint8_t* extension, ByteReader* r) {
    *extension = part > Threshold(bits) ? part - Threshold(bits) : 0;
    return *extension ? r->Take(*extension) : part;
  }

  uint8_t keySizeOfSize_ = 0;
  uint8_t valueSizeOfSize_ = 0;
  int8_t numBitsForValue_ = 0;
};

// A field's order number is stored as the length of a name that has the whole byte.
inline KeyValueSizeDescriptor OrderOfFieldDescriptor(uint32_t order) {
  KeyValueSizeDescriptor descriptor;
  descriptor.Init(FIELD_TYPE_EOD, order, 0, 0);
  return descriptor;
}
inline uint32_t OrderOfFieldSerializedSize(uint32_t order) {
  return OrderOfFieldDescriptor(order).GetSerializedSize();
}
inline void SerializeOrderOfField(uint32_t order, ByteWriter* w) {
  OrderOfFieldDescriptor(order).Serialize(order, 0, w);
}
inline int DeserializeOrderOfField(ByteReader* r, uint32_t* orderOfField) {
  uint32_t none;
  return KeyValueSizeDescriptor().Deserialize(orderOfField, &none, r);
}

}  // namespace kivo::fs
