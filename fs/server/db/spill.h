// Rows of one table in the form in which table servers keep them: a key entry for each row
// (spill_key_entry.h), and for each column family the values that are not in those entries, back to
// back. SpillWriter makes a file of it. One thread at a time uses a spill.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "fs/common/memory/arena.h"
#include "fs/common/rowfmt/row_meta.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/server/common/fixediovwriter.h"
#include "fs/server/db/spill_key_entry.h"

namespace kivo::fs {

class KvMsg;
class RowIndexInfo;
struct ReadConstraint;  // spill_map_entry.h
struct TimeConstraint;

// Whether the key entries of JSON rows tell the times of their documents.
inline std::atomic<bool> dbRowMetaInfoEnabled = true;

class TableSchemaBase {
 public:
  virtual const SchemaFamily* FindFamily(int id) const = 0;  // null when there is none
  virtual bool ClientCompression() const = 0;                // the values come compressed already
  virtual ~TableSchemaBase() = default;
};

// A finished row. Its key and its key entry lie right behind it: there may be millions.
struct IdxEntry {
  StringRef key() const { return {reinterpret_cast<const char*>(this + 1), keyLength}; }
  StringRef data() const { return {key().data() + keyLength, dataLength}; }

  IdxEntry* next;
  uint32_t keyLength;
  uint32_t dataLength;
};

struct FamilyWriter {
  int id = 0;
  bool inMemory = false;    // its values go into the key entries as far as they fit
  size_t bstartOffset = 0;  // where its first value lies in the backing bucket
  size_t sz = 0;            // bytes of its values, wherever they lie
  FixedIOVWriter fiov;      // its data

  // Of the open row.
  int valueIndex = -1;     // its place among the row's values; -1 when it has none
  int autoInlineOff = -1;  // where a small value waits for the end of the row
  FixedIOVWriter rowIndexFiov{512};
  std::string rowMetaInfo;
};

class Spill {
 public:
  static constexpr size_t kMaxFamilies = 256;

  // The schema outlives the spill. With `backingBucketFid` the values lie in that file.
  Spill(std::span<const uint32_t> familyIds, const TableSchemaBase* schema,
        bool spillV2FormatEnabled, const FidMsg* backingBucketFid, bool isJson);

  // ---- A row: StartRow, a value for some of the families, FinishRow. Keys ascend strictly.

  void StartRow(StringRef key);
  void StartRow(StringRef key, int64_t skarelSeq);
  // EINVAL, and nothing changes, for a family that is unknown or has a value, and for a 65th value.
  // The first copies the bytes, and takes none for no value; the second notes where they lie in the
  // backing bucket, at ascending offsets.
  [[nodiscard]] int AddData(int id, StringRef data, const RowIndexInfo* rowIndex = nullptr);
  [[nodiscard]] int AddDataPointer(int id, uint32_t bucketOff, size_t dataSize);
  // A row without values is dropped.
  void FinishRow(const RowMeta& meta);

  // What the writer is to report beside the blocks of the file.
  void TransferBucketByteUsage(uint64_t physical, uint64_t logical);
  void IncrLogicalSizeDelta(uint64_t delta) { ccLogicalSizeDelta_ += delta; }

  // ---- What it holds

  uint64_t Size() const { return totKeySize_ + totCFSize_; }
  size_t CFSize() const { return totCFSize_; }
  size_t MemoryUsage() const;  // with what Size leaves out
  int NumKeys() const { return nKeys_; }
  int NumKeysWithDelete() const { return nKeysWithDelete_; }
  int NumKeysWithHasDeletes() const { return nKeysWithHasDeletes_; }

  const IdxEntry* GetFirstEntry() const { return firstEntry_; }  // null without rows
  const IdxEntry* GetLastEntry() const { return lastEntry_; }
  StringRef FirstKey() const { return firstEntry_ ? firstEntry_->key() : StringRef(); }
  StringRef LastKey() const { return lastEntry_ ? lastEntry_->key() : StringRef(); }

  int GetFmtVersion() const { return fmtVersion_; }
  const TableSchemaBase* GetSchema() const { return schema_; }
  int GetNumFamilies() const { return static_cast<int>(families_.size()); }
  const FamilyWriter* GetFamilyWriter(int position) const { return &families_[position]; }
  const FamilyWriter* FindFamilyWriter(int id) const;  // null when there is none
  bool isBucketBackedSpill() const { return isBucketBackedSpill_; }
  const FidMsg& backingBucketFid() const { return backingBucketFid_; }

  // ---- Stored key entries (spill_key_entry.cc, spill_row_index.cc). False for a damaged one.

  [[nodiscard]] static bool ParseKeyEntry(int fmtVersion, StringRef value, SpillKeyEntryDesc* kd,
                                          std::string* inlineBuf, bool needRowIndex);
  [[nodiscard]] static bool ParseKeyEntryV0(StringRef value, SpillKeyEntryDesc* kd,
                                            std::string* inlineBuf);
  [[nodiscard]] static bool ParseKeyEntryV2(StringRef value, SpillKeyEntryDesc* kd,
                                            std::string* inlineBuf, bool needRowIndex);
  // The times of value number `famIdx`, made absolute by the base time of its spill.
  [[nodiscard]] static bool RowMetaInfoRead(const SpillKeyEntryDesc& ke, int famIdx,
                                            uint64_t baseTime, RowMetaInfo* rmi);

  // ---- Spills as a read sees them (spill_map_entry.cc)

  // The caller keeps *lastUsedIndex from one search to the next, and starts it at 0.
  static const SpillMapEntry_FamilyEntry* FindFamilyEntry(const SpillMapEntry& sme, int famId,
                                                          int* lastUsedIndex);
  // Whether a family that is read has cells in its window. Such a window then has no upper end.
  static bool CheckOverlapAndUpdateTimeConstraint(const ReadConstraint& constraint,
                                                  const SpillMapEntry& sme,
                                                  TimeConstraint* timeConstraint);
  // Whether all cells of the families that are read are older than their windows.
  static bool CheckExpired(const ReadConstraint& constraint, const SpillMapEntry& sme,
                           const TimeConstraint& timeConstraint);
  static void ComputeTimeRangeForSpillEntries(std::span<const SpillMapEntry> spillEntries,
                                              DBTimeRange* trange);

 private:
  friend class SpillWriter;
  using Value = SpillKeyEntryDesc::FamilyValue;

  FamilyWriter* AddValue(int id, size_t length);
  void WriteData(Value* value, FamilyWriter* family, StringRef data);
  void WriteDataInline(Value* value, StringRef data);
  void PlaceSmallValues();
  StringRef EncodeV0();
  StringRef EncodeV2();

  bool serializeRowIndex(FamilyWriter* family, const RowIndexInfo* rowIndex);
  void AddRowMetaInfo(FamilyWriter* family, const RowIndexHeader& header);

  const TableSchemaBase* const schema_;
  const int fmtVersion_;
  const bool isJson_;
  const bool isBucketBackedSpill_;
  const uint64_t baseTime_;  // from which the times of rows are counted back, in milliseconds
  FidMsg backingBucketFid_;

  Arena arena_{ArenaDbg::TagSpill};  // the rows
  IdxEntry* firstEntry_ = nullptr;
  IdxEntry* lastEntry_ = nullptr;
  std::vector<FamilyWriter> families_;
  int familyHint_ = 0;

  int nKeys_ = 0;
  int nKeysWithDelete_ = 0;
  int nKeysWithHasDeletes_ = 0;
  size_t totCFSize_ = 0;
  size_t totKeySize_ = 0;
  uint64_t bbPhysicalSize_ = 0;
  uint64_t bbLogicalSize_ = 0;
  uint64_t ccLogicalSizeDelta_ = 0;
  int64_t maxSkarelSeq_ = -1;
  bool hasRowMetaInfo_ = false;

  // The open row. All of it is used again for the next.
  std::string key_;
  SpillKeyEntryDesc row_;
  std::array<FamilyWriter*, SpillKeyEntryDesc::kMaxValues> rowFamilies_;
  std::string inlineBuffer_;
  std::string autoInlineBuffer_;
  std::string entry_;
  SpillKeyEntry v0EntryData_;
  RowIndexHeader header_;
  RowMetaInfo rowMetaInfo_;
};

// The values of one row of a spill that has them itself, not in a backing bucket.
class SpillKeyFamilyDataIterator {
 public:
  void SetSpillIdxEntry(const Spill* spill, const IdxEntry* entry);
  // False behind the last. The value stays until the next call.
  bool GetNext(uint32_t* id, StringRef* value);

 private:
  const Spill* spill_ = nullptr;
  SpillKeyEntryDesc row_;
  int familyIndex_ = 0;
  std::string inline_;
  std::string buf_;
};

// The rows of such a spill, in their order.
class SpillDataIterator {
 public:
  explicit SpillDataIterator(const Spill* spill)
      : spill_(spill), idxEntry_(spill->GetFirstEntry()) {}

  bool GetNext(StringRef* key, SpillKeyFamilyDataIterator* values) {
    if (!idxEntry_) return false;
    *key = idxEntry_->key();
    values->SetSpillIdxEntry(spill_, idxEntry_);
    idxEntry_ = idxEntry_->next;
    return true;
  }

 private:
  const Spill* spill_;
  const IdxEntry* idxEntry_;
};

}  // namespace kivo::fs
