/*
 * Builds rows one at a time and keeps them as a list in arena memory. AddValue gives a value its
 * slot in row_; its bytes then go to the inline bytes of the key entry, to the data of the family,
 * or to a buffer where small values wait for FinishRow. FinishRow settles those, encodes row_ in
 * version 0 or 2 and links the result behind the row before. The encoders return a view of entry_,
 * which the next row overwrites.
 */
#include "fs/server/db/spill.h"

#include <cerrno>
#include <chrono>

#include "fs/common/rowfmt/row_index.h"
#include "fs/common/rowfmt/rowcol_decoder.h"
#include "fs/server/common/coding.h"
#include "fs/server/db/familyinfobuilder.h"

namespace kivo::fs {
namespace {

constexpr size_t kInlineBytes = 160;  // of one row
constexpr size_t kSmallValue = 32;    // goes inline in any family, if there is room

int IdOf(const FamilyWriter& family) { return family.id; }

uint64_t MillisSinceEpoch() {
  return std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
}

}  // namespace

Spill::Spill(std::span<const uint32_t> familyIds, const TableSchemaBase* schema,
             bool spillV2FormatEnabled, const FidMsg* backingBucketFid, bool isJson)
    : schema_(schema),
      fmtVersion_(spillV2FormatEnabled ? 2 : 0),
      isJson_(isJson),
      isBucketBackedSpill_(backingBucketFid != nullptr),
      baseTime_(MillisSinceEpoch()),
      families_(familyIds.size()) {
  if (backingBucketFid) backingBucketFid_ = *backingBucketFid;
  for (size_t i = 0; i < familyIds.size(); ++i) {
    families_[i].id = static_cast<int>(familyIds[i]);
    const SchemaFamily* family = schema->FindFamily(families_[i].id);
    families_[i].inMemory = family && family->inmemory();
  }
}

// Resets just the families that the last row used, so the loop needs the old nFam and runs before
// it becomes 0. The old slots of row_ may stay, since AddValue overwrites a slot as a whole.
void Spill::StartRow(StringRef key) {
  key_.assign(key);
  for (FamilyWriter* family : std::span(rowFamilies_.data(), row_.nFam)) {
    family->valueIndex = family->autoInlineOff = -1;
    family->rowMetaInfo.clear();
  }
  row_.nFam = 0;
  inlineBuffer_.clear();
  autoInlineBuffer_.clear();
}

void Spill::StartRow(StringRef key, int64_t skarelSeq) {
  // This counts even if the row gets no values and FinishRow drops it.
  maxSkarelSeq_ = std::max(maxSkarelSeq_, skarelSeq);
  StartRow(key);
}

// Gives the open row a value that has no place yet. Null if it cannot have it.
FamilyWriter* Spill::AddValue(int id, size_t length) {
  // All tests come before the first change to the row. A negative id turns into a large unsigned
  // one and fails the test against kMaxId.
  FamilyWriter* family = FindFamilyFrom(families_, id, &familyHint_, IdOf);
  if (!family || family->valueIndex >= 0 || row_.nFam == SpillKeyEntryDesc::kMaxValues ||
      static_cast<uint32_t>(id) > SpillKeyEntryDesc::kMaxId || length > UINT32_MAX) {
    return nullptr;
  }
  family->valueIndex = row_.nFam;
  rowFamilies_[row_.nFam] = family;
  row_.values[row_.nFam++] = {.id = static_cast<uint32_t>(id),
                              .length = static_cast<uint32_t>(length)};
  totCFSize_ += length;
  return family;
}

int Spill::AddData(int id, StringRef data, const RowIndexInfo* rowIndex) {
  if (data.empty()) return 0;
  FamilyWriter* family = AddValue(id, data.size());
  if (!family) return EINVAL;
  Value* value = &row_.values[family->valueIndex];
  family->sz += data.size();
  value->hasRowIndex = serializeRowIndex(family, rowIndex);
  if (isJson_ && dbRowMetaInfoEnabled.load(std::memory_order_relaxed)) {
    header_.Clear();
    // What has no times to tell gets those of an empty header.
    if (!rowIndex) (void)RowColDecoder::DecodeRowIndexHeader(data.data(), data.size(), &header_);
    AddRowMetaInfo(family, rowIndex ? rowIndex->rowIdxHeader : header_);
  }

  // A value with a row index goes to the family's data whatever its size. In-memory families do
  // not count the values that wait, and can take their room: if 32 bytes wait and 140 then go
  // inline, the sum of 172 is over 160 when the row ends, and the 32 go to the family's data.
  const size_t inlineBytes = inlineBuffer_.size() + data.size();
  if (value->hasRowIndex) {
    WriteData(value, family, data);
  } else if (family->inMemory && inlineBytes <= kInlineBytes) {
    WriteDataInline(value, data);
  } else if (data.size() <= kSmallValue && inlineBytes + autoInlineBuffer_.size() <= kInlineBytes) {
    family->autoInlineOff = static_cast<int>(autoInlineBuffer_.size());
    autoInlineBuffer_ += data;
  } else {
    WriteData(value, family, data);
  }
  return 0;
}

int Spill::AddDataPointer(int id, uint32_t bucketOff, size_t dataSize) {
  FamilyWriter* family = AddValue(id, dataSize);
  if (!family) return EINVAL;
  // The first value sets the base. For 50 bytes at 1000 and 20 at 1100 the offsets are 0 and 100,
  // and sz becomes 120, because it counts the gap; totCFSize_ grows by 70.
  if (family->sz == 0) family->bstartOffset = bucketOff;
  row_.values[family->valueIndex].offset = bucketOff - family->bstartOffset;
  family->sz = bucketOff + dataSize - family->bstartOffset;
  return 0;
}

void Spill::WriteData(Value* value, FamilyWriter* family, StringRef data) {
  value->offset = family->fiov.CurrentOffset();
  family->fiov.CopyIn(data);
}

void Spill::WriteDataInline(Value* value, StringRef data) {
  value->offset = inlineBuffer_.size();
  value->inlined = true;
  inlineBuffer_ += data;
}

// They get the room that the in-memory families have left, in the order of the families.
void Spill::PlaceSmallValues() {
  for (FamilyWriter& family : families_) {
    if (family.autoInlineOff < 0) continue;
    Value* value = &row_.values[family.valueIndex];
    const StringRef data = StringRef(autoInlineBuffer_).substr(family.autoInlineOff, value->length);
    // A value that does not fit does not stop those after it: with 150 bytes inline, one of 20
    // goes to the family's data, and one of 8 from a later family still goes inline.
    if (inlineBuffer_.size() + data.size() <= kInlineBytes) {
      WriteDataInline(value, data);
    } else {
      WriteData(value, &family, data);
    }
  }
}

StringRef Spill::EncodeV0() {
  v0EntryData_.Clear();
  for (const Value& value : std::span(row_.values.data(), row_.nFam)) {
    auto* stored = v0EntryData_.add_values();
    stored->set_id(static_cast<int32_t>(value.id));
    stored->set_offset(value.offset);
    stored->set_length(value.length);
    stored->set_inlined(value.inlined);
  }
  if (!inlineBuffer_.empty()) v0EntryData_.set_inlinevalue(inlineBuffer_);
  v0EntryData_.SerializeToString(&entry_);
  return entry_;
}

StringRef Spill::EncodeV2() {
  entry_.resize(SpillKeyEntryDesc::EstimateSize(row_.nFam));
  row_.Encode(entry_.data());
  entry_ += inlineBuffer_;
  const std::span families(rowFamilies_.data(), row_.nFam);
  const auto isIndexed = [&](const FamilyWriter* f) {
    return row_.values[f->valueIndex].hasRowIndex;
  };
  // The lengths of all row indexes stand before the first of their bytes, because TakeArea reads
  // them in that order.
  for (const FamilyWriter* family : families) {
    if (isIndexed(family)) PutFixed32(&entry_, family->rowIndexFiov.CurrentOffset());
  }
  for (const FamilyWriter* family : families) {
    if (!isIndexed(family)) continue;
    for (const iovec& chunk : family->rowIndexFiov.vecs()) {
      entry_.append(static_cast<const char*>(chunk.iov_base), chunk.iov_len);
    }
  }
  if (hasRowMetaInfo_) {
    // Here every value has a length, 0 where there is nothing. No flag announces this area: the
    // parser takes any bytes behind the row indexes for it.
    for (const FamilyWriter* family : families) PutFixed32(&entry_, family->rowMetaInfo.size());
    for (const FamilyWriter* family : families) entry_ += family->rowMetaInfo;
  }
  return entry_;
}

void Spill::FinishRow(const RowMeta& meta) {
  if (row_.nFam == 0) return;
  // This has to come before the encoding, since it sets offsets and inlined flags and can still
  // add inline bytes.
  if (!autoInlineBuffer_.empty()) PlaceSmallValues();
  row_.inlineBufLen = inlineBuffer_.size();
  const StringRef data = fmtVersion_ == 0 ? EncodeV0() : EncodeV2();

  // One allocation holds the header, the key and the entry. IdxEntry finds the last two by their
  // lengths, so the key must lie right behind the header and the entry right behind the key.
  auto* entry = new (arena_.AllocateAligned(sizeof(IdxEntry) + key_.size() + data.size()))
      IdxEntry{nullptr, static_cast<uint32_t>(key_.size()), static_cast<uint32_t>(data.size())};
  std::ranges::copy(data, std::ranges::copy(key_, reinterpret_cast<char*>(entry + 1)).out);
  (lastEntry_ ? lastEntry_->next : firstEntry_) = entry;
  lastEntry_ = entry;

  totKeySize_ += key_.size();
  ++nKeys_;
  nKeysWithDelete_ += meta.IsDelete();
  nKeysWithHasDeletes_ += meta.HasDeletes();
}

void Spill::TransferBucketByteUsage(uint64_t physical, uint64_t logical) {
  bbPhysicalSize_ += physical;
  bbLogicalSize_ += logical;
}

size_t Spill::MemoryUsage() const {
  size_t bytes = sizeof(Spill) + arena_.MemoryUsage();
  // A vector in use counts in full, however few bytes it holds.
  for (const FamilyWriter& family : families_) bytes += family.fiov.NVecsUsed() * size_t{8192};
  return bytes;
}

const FamilyWriter* Spill::FindFamilyWriter(int id) const {
  // A local hint lets this method be const and leaves the one that AddValue keeps alone.
  int hint = 0;
  return FindFamilyFrom(families_, id, &hint, IdOf);
}

}  // namespace kivo::fs
