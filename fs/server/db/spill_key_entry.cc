// Key entries as bytes, and back. Stored bytes are trusted with nothing.
#include "fs/server/db/spill_key_entry.h"

#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/server/common/coding.h"
#include "fs/server/db/spill.h"

namespace kivo::fs {
namespace {

using Desc = SpillKeyEntryDesc;
// The head word has ten bits for each of its two numbers. Version 0 has no such word, but its
// inline bytes are held to the same limit.
constexpr uint32_t kTenBits = 1023;

bool Invalid() {
  KTRACE(DB, Err, "Invalid key entry");
  return false;
}

// The sum is made in 64 bits: in 32, an offset of 4294967295 and a length of 2 would wrap to 1 and
// pass. Values that are not inlined are passed over, since their offsets count in the family's
// data.
bool InlineValuesFit(const Desc& kd) {
  return std::all_of(kd.values.begin(), kd.values.begin() + kd.nFam, [&](const auto& value) {
    return !value.inlined || uint64_t{value.offset} + value.length <= kd.inlineBufLen;
  });
}

// Takes from `rest` a length for each value that `has`, and then so many bytes for each.
template <class Has>
bool TakeArea(StringRef* rest, Desc* kd, StringRef Desc::FamilyValue::* field, Has has) {
  // Each length is compared with what is left before its bytes are taken, so a damaged one ends in
  // false. The pointer to the lengths stays good while the view moves on, as the bytes themselves
  // do not move. What remains in the view is the start of the next area.
  const std::span values(kd->values.data(), kd->nFam);
  const size_t lengthBytes = 4 * std::ranges::count_if(values, has);
  if (rest->size() < lengthBytes) return false;
  const char* lengths = rest->data();
  rest->remove_prefix(lengthBytes);
  for (Desc::FamilyValue& value : values) {
    if (!has(value)) continue;
    const uint32_t length = DecodeFixed32(lengths);
    lengths += 4;
    if (rest->size() < length) return false;
    value.*field = rest->substr(0, length);
    rest->remove_prefix(length);
  }
  return true;
}

}  // namespace

char* SpillKeyEntryDesc::Encode(char* to) const {
  // Two values with 30 inline bytes give 2 + 30 * 1024 = 30722. An id above kMaxId would run into
  // the two flag bits; AddValue refuses such ids.
  EncodeFixed32(to, nFam | inlineBufLen << 10);
  to += 4;
  for (const FamilyValue& value : std::span(values.data(), nFam)) {
    EncodeFixed32(to, value.id | uint32_t{value.hasRowIndex} << 30 | uint32_t{value.inlined} << 31);
    EncodeFixed32(to + 4, value.offset);
    EncodeFixed32(to + 8, value.length);
    to += 12;
  }
  return to;
}

// Version 1 is read just as version 2. After false, the outputs may hold parts of the damaged
// entry.
bool Spill::ParseKeyEntry(int fmtVersion, StringRef value, Desc* kd, std::string* inlineBuf,
                          bool needRowIndex) {
  if (fmtVersion == 0) return ParseKeyEntryV0(value, kd, inlineBuf);
  if (fmtVersion == 1 || fmtVersion == 2)
    return ParseKeyEntryV2(value, kd, inlineBuf, needRowIndex);
  KTRACE(DB, Err, "Invalid fmtversion %d", fmtVersion);
  return false;
}

bool Spill::ParseKeyEntryV0(StringRef value, Desc* kd, std::string* inlineBuf) {
  SpillKeyEntry entry;
  if (!entry.ParseFromArray(value.data(), value.size()) || entry.values_size() > Desc::kMaxValues ||
      entry.inlinevalue().size() > kTenBits) {
    return Invalid();
  }
  kd->nFam = 0;
  for (const auto& stored : entry.values()) {
    // The mask cuts the id to the 30 bits that version 2 has for it.
    kd->values[kd->nFam++] = {.id = stored.id() & Desc::kMaxId,
                              .inlined = stored.inlined(),
                              .offset = stored.offset(),
                              .length = stored.length()};
  }
  kd->inlineBufLen = entry.inlinevalue().size();
  kd->hasRowMetaInfo = false;
  if (inlineBuf) *inlineBuf = entry.inlinevalue();
  return InlineValuesFit(*kd) || Invalid();
}

bool Spill::ParseKeyEntryV2(StringRef value, Desc* kd, std::string* inlineBuf, bool needRowIndex) {
  // These 16 bytes are the head and one value; FinishRow writes no entry without values.
  if (value.size() < Desc::EstimateSize(1)) {
    KTRACE(DB, Err, "Invalid Key entry of sz %zu", value.size());
    return false;
  }
  const uint32_t head = DecodeFixed32(value.data());
  const uint32_t count = head & kTenBits;
  const uint32_t inlineLength = head >> 10 & kTenBits;
  // The count is still untested and may be up to 1023, but the largest sum is 12280 + 1023, far
  // from overflow. The array is filled only after the test against kMaxValues.
  const size_t inlineAt = Desc::EstimateSize(count);
  if (value.size() < inlineAt + inlineLength) {
    KTRACE(DB, Err, "Invalid Key entry sz %zu found, expectedSz at least %zu", value.size(),
           inlineAt + inlineLength);
    return false;
  }
  if (count > Desc::kMaxValues) return Invalid();
  kd->nFam = count;
  kd->inlineBufLen = inlineLength;
  kd->hasRowMetaInfo = false;
  for (uint32_t i = 0; i < count; ++i) {
    const char* stored = value.data() + Desc::EstimateSize(i);
    const uint32_t word = DecodeFixed32(stored);
    // Assigning the whole value also drops the views that an earlier parse left in a descriptor
    // used again.
    kd->values[i] = {word & Desc::kMaxId, (word >> 30 & 1) != 0, word >> 31 != 0,
                     DecodeFixed32(stored + 4), DecodeFixed32(stored + 8)};
  }
  if (!InlineValuesFit(*kd)) return Invalid();
  if (inlineBuf) *inlineBuf = value.substr(inlineAt, inlineLength);
  // On this path hasRowMetaInfo stays false even if the entry has row meta.
  if (!needRowIndex) return true;

  // The row indexes must be taken first even for a caller who wants only the row meta, since their
  // lengths tell where it begins.
  StringRef rest = value.substr(inlineAt + inlineLength);
  if (!TakeArea(&rest, kd, &Desc::FamilyValue::rowIndex, [](auto& v) { return v.hasRowIndex; })) {
    return Invalid();
  }
  if (rest.empty()) return true;
  kd->hasRowMetaInfo =
      TakeArea(&rest, kd, &Desc::FamilyValue::rowMetaInfo, [](auto&) { return true; });
  return kd->hasRowMetaInfo || Invalid();
}

void SpillKeyFamilyDataIterator::SetSpillIdxEntry(const Spill* spill, const IdxEntry* entry) {
  spill_ = spill;
  familyIndex_ = 0;
  if (!Spill::ParseKeyEntry(spill->GetFmtVersion(), entry->data(), &row_, &inline_, false)) {
    // A failed parse may have set the count already; 0 makes GetNext end at once.
    row_.nFam = 0;
  }
}

bool SpillKeyFamilyDataIterator::GetNext(uint32_t* id, StringRef* value) {
  if (familyIndex_ == row_.nFam) return false;
  const Desc::FamilyValue& next = row_.values[familyIndex_++];
  *id = next.id;
  if (next.inlined) {
    *value = StringRef(inline_).substr(next.offset, next.length);
    return true;
  }
  // Such a value is copied because it may be spread over several chunks of the family's data. The
  // family is found for entries of this spill, as AddValue takes no value for an unknown one.
  buf_.resize(next.length);
  const FixedIOVWriter& data = spill_->FindFamilyWriter(next.id)->fiov;
  *value = {buf_.data(), data.CopyOut(buf_.data(), next.length, next.offset)};
  return true;
}

}  // namespace kivo::fs
