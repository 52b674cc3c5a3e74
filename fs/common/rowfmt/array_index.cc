/*
 * Sets, compares and stores the index of an array element. Storing takes two passes:
 * GetRowColSerializedSize turns a pending position into index bytes and notes errors in the
 * context, then Put writes the bytes that were counted, for the same row time. ParseFromRowCol
 * reads the two-byte form and the general one by one path, as the former is the latter with its
 * time code and count bits at 0.
 */
#include "fs/common/rowfmt/array_index.h"

#include "fs/common/rowfmt/arena_new.h"
#include "fs/common/rowfmt/time_descriptor.h"

namespace kivo::fs {
namespace {

// The flag byte: the type, a TimeCode, and the number of index bytes less one.
constexpr int kTimeCodeShift = 1, kCountShift = 6;

// So many index bytes come after their count, and that after its own width.
constexpr uint32_t kCountedBytes = 4;

}  // namespace

ArrayIndexDescriptor* ArrayIndexDescriptor::Alloc(Arena* arena) {
  return ArenaNew<ArrayIndexDescriptor>(arena);
}

ArrayIndexDescriptor* ArrayIndexDescriptor::CopyToArena(Arena* arena) const {
  return ArenaNew<ArrayIndexDescriptor>(arena, *this);
}

void ArrayIndexDescriptor::SetAbsIndex(uint32_t position) {
  Reset();
  index_ = {position, 0};
}

void ArrayIndexDescriptor::SetAssocIndexAsAbsIndex(uint32_t position) {
  SetAbsIndex(position);
  type_ = ArrayIndexTypeAssociative;
  assocIndexAsAbsIndex_ = true;
}

void ArrayIndexDescriptor::SetAssocIndex(uint64_t time, uint32_t uniq, const uint8_t* bytes,
                                         uint32_t count) {
  Reset();
  type_ = ArrayIndexTypeAssociative;
  index_ = {time, uniq};
  if (count > uniq_.size()) return;  // without index bytes it can't be written
  uniqSize_ = count;
  std::copy_n(bytes, count, uniq_.begin());
}

void ArrayIndexDescriptor::SetAssocIndex(const TimeAndUniq& time, uint32_t number, uint32_t count) {
  // Swapped, the number lies in memory with its most significant byte first. For 0x0102 and a
  // count of 2 that is 00 00 01 02, of which the last two are taken. A count above 4 is passed on
  // as it is, for the other overload to turn down.
  const uint32_t bigEndian = __builtin_bswap32(number);
  const auto* end = reinterpret_cast<const uint8_t*>(&bigEndian + 1);
  SetAssocIndex(time.time_, time.uniq_, end - std::min(count, 4u), count);
}

int32_t ArrayIndexDescriptor::Cmp(const ArrayIndexDescriptor* other) const {
  if (type_ != other->type_) return type_ - other->type_;
  if (index_ != other->index_) return index_ < other->index_ ? -1 : 1;
  // Positions have no index bytes, so equal ones end here.
  if (!uniqSize_ || !other->uniqSize_) return 0;
  const int order = memcmp(&uniq_, &other->uniq_, std::min(uniqSize_, other->uniqSize_));
  return order ? order : uniqSize_ - other->uniqSize_;
}

uint32_t ArrayIndexDescriptor::GetRowColSerializedSize(DocumentSerializeContext* ctx) {
  if (type_ == ArrayIndexTypeAbsolute) return 5;
  if (assocIndexAsAbsIndex_) {
    const uint32_t position = GetAbsIndex();
    // The width follows the larger of the two numbers: 300 has 9 bits and so takes 2 bytes.
    // Setting the index also clears the flag, so a second sizing doesn't convert again.
    SetAssocIndex({}, position, GetUniqSize(std::max(ctx->numElementsInArray, position)));
  }
  if (uniqSize_ == 1 && index_ == ctx->rowTs) return 2;  // the usual case
  const TimeCode code(index_, ctx->rowTs);
  if (!uniqSize_ || (code.timeCode() && !ctx->rowTs.IsValid())) ctx->error = EINVAL;
  return 1 + code.size() + (uniqSize_ == kCountedBytes ? 2 : 0) + uniqSize_;
}

uint8_t* ArrayIndexDescriptor::Put(uint8_t* out, const DocumentSerializeContext& ctx) const {
  // The shift leaves the flag byte at 0, the absolute type, with the position's four bytes behind
  // it.
  if (type_ == ArrayIndexTypeAbsolute) return PutNumber(out, uint64_t{GetAbsIndex()} << 8, 5);
  if (uniqSize_ == 1 && index_ == ctx.rowTs) return PutNumber(out, type_ | uniq_[0] << 8, 2);
  const TimeCode code(index_, ctx.rowTs);
  *out++ = type_ | code.bits() << kTimeCodeShift | (uniqSize_ - 1u) << kCountShift;
  out = code.Put(out, index_, ctx.rowTs);
  // A count of 4 sets both count bits, and the reader then expects the count's width, 1, and the
  // count itself before the index bytes.
  if (uniqSize_ == kCountedBytes) out = PutNumber(out, 1 | kCountedBytes << 8, 2);
  return PutNumber(out, LoadNumber<uint32_t>(&uniq_), uniqSize_);
}

int ArrayIndexDescriptor::ParseFromRowCol(ByteReader* r, DocumentSerializeContext* ctx) {
  const uint8_t flags = r->TakeByte();
  if ((flags & 1) == ArrayIndexTypeAbsolute) {
    SetAbsIndex(r->Take(4));
    return r->error();
  }
  const TimeCode code(flags >> kTimeCodeShift);
  if (code.timeCode() && !ctx->rowTs.IsValid()) return r->Fail(EINVAL);
  type_ = ArrayIndexTypeAssociative;
  assocIndexAsAbsIndex_ = false;
  index_ = code.Read(r, ctx->rowTs);
  uint64_t count = (flags >> kCountShift) + 1;
  if (count == kCountedBytes) {
    const uint8_t width = r->TakeByte();
    // A width of 0 or above 4 gives a count of 0, which is refused below.
    count = width <= 4 ? r->Take(width) : 0;
    if (count == 0 || count > uniq_.size()) return r->Fail(EINVAL);
  }
  uniqSize_ = count;
  uniq_ = std::bit_cast<decltype(uniq_)>(static_cast<uint32_t>(r->Take(count)));
  return r->error();
}

}  // namespace kivo::fs
