// What an array's element has in place of a name.
#pragma once

#include <array>

#include "fs/common/rowfmt/bytes.h"
#include "fs/common/rowfmt/serialize_context.h"

namespace kivo::fs {

class Arena;

enum ArrayIndexType : uint8_t {
  ArrayIndexTypeAbsolute,     // a position, as in a path
  ArrayIndexTypeAssociative,  // a time and up to four bytes; stays when neighbours come and go
};

class ArrayIndexDescriptor {
 public:
  static ArrayIndexDescriptor* Alloc(Arena* arena);
  ArrayIndexDescriptor* CopyToArena(Arena* arena) const;
  void Reset() { *this = {}; }

  ArrayIndexType GetIndexType() const { return type_; }

  void SetAbsIndex(uint32_t position);
  uint32_t GetAbsIndex() const { return index_.time_; }
  bool HasPosition() const { return type_ == ArrayIndexTypeAbsolute || assocIndexAsAbsIndex_; }

  // An associative index that is still to be made of a position. Sizing does that, for good, in a
  // width that suits the whole array.
  void SetAssocIndexAsAbsIndex(uint32_t position);

  // The index bytes are 1 to 4, the most significant first: given as such, or as a number.
  void SetAssocIndex(uint64_t time, uint32_t uniq, const uint8_t* bytes, uint32_t count);
  void SetAssocIndex(const TimeAndUniq& time, uint32_t number, uint32_t count);
  const TimeAndUniq* GetAssocTimestamp() const { return &index_; }
  void GetAssocIndexUniq(const uint8_t** bytes, uint32_t* count) const {
    *bytes = uniq_.data();
    *count = uniqSize_;
  }

  // The index bytes that an array of so many elements needs.
  static uint32_t GetUniqSize(uint32_t count) { return (std::bit_width(count | 1) + 7) / 8; }

  int32_t Cmp(const ArrayIndexDescriptor* other) const;
  bool Equals(const ArrayIndexDescriptor* other) const { return Cmp(other) == 0; }

  // The time is coded against the row's. See time_descriptor.h for the conventions.
  uint32_t GetRowColSerializedSize(DocumentSerializeContext* ctx);
  uint8_t* Put(uint8_t* out, const DocumentSerializeContext& ctx) const;
  void RowColSerialize(ByteWriter* w, DocumentSerializeContext* ctx) const {
    w->WriteSmall([&](uint8_t* out) { return Put(out, *ctx); });
  }
  int ParseFromRowCol(ByteReader* r, DocumentSerializeContext* ctx);

 private:
  TimeAndUniq index_;  // a position is kept as the time
  std::array<uint8_t, 4> uniq_{};
  uint8_t uniqSize_ = 0;
  ArrayIndexType type_ = ArrayIndexTypeAbsolute;
  bool assocIndexAsAbsIndex_ = false;
};

}  // namespace kivo::fs
