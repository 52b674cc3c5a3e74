// What tables, spills and reducers note about a row beside its bytes.
#pragma once

#include <algorithm>
#include <compare>
#include <cstddef>
#include <cstdint>

namespace kivo::fs {

class SpillMapEntry_FamilyEntry;

struct RowMeta {
  void Init() { *this = {}; }

  void SetCompressedTimes(bool compressed) { hasCompressedTimes_ = compressed; }
  void SetIsDelete() { isDelete_ = true; }
  void SetHasDeletes() { hasDeletes_ = true; }
  void setIsReplicatedPut(bool replicated) {
    isReplicatedPutFlagValid_ = true;
    isReplicatedPut_ = replicated;
  }

  bool HasCompressedTimes() const { return hasCompressedTimes_; }
  bool IsDelete() const { return isDelete_; }
  bool HasDeletes() const { return hasDeletes_; }
  bool isReplicatedPutFlagValid() const { return isReplicatedPutFlagValid_; }
  bool isReplicatedPut() const { return isReplicatedPut_; }

  bool hasCompressedTimes_ = false;
  bool isDelete_ = false;
  bool hasDeletes_ = false;
  bool isReplicatedPutFlagValid_ = false;
  bool isReplicatedPut_ = false;
};

// A range of cell times that includes both ends. It starts empty.
struct DBTimeRange {
  void Init() { *this = {}; }

  // The range of a spill's family; all of time if the entry keeps none.
  void PopulateFrom(const SpillMapEntry_FamilyEntry& family);

  void Add(int64_t time) { Union({time, time}); }
  void Union(const DBTimeRange& other) {
    mints_ = std::min(mints_, other.mints_);
    maxts_ = std::max(maxts_, other.maxts_);
  }

  bool Overlaps(const DBTimeRange& other) const {
    return maxts_ >= other.mints_ && mints_ <= other.maxts_;
  }
  bool Before(const DBTimeRange& other) const { return maxts_ < other.mints_; }
  bool operator==(const DBTimeRange&) const = default;

  int64_t mints_ = INT64_MAX;
  int64_t maxts_ = INT64_MIN;
};

// When a cell was entered.
struct RowColEntryTime {
  auto operator<=>(const RowColEntryTime&) const = default;

  int64_t entryTS = 0;
  uint32_t msUniq = 0;
};

// What a read wants of one column family. The arrays are the caller's, nFields long each.
struct FamilyConstraint {
  void Reset() { *this = {}; }
  void Release() { Reset(); }
  bool hasTTL() const { return ttl > 0; }

  int familyId = 0;
  int64_t minTimestamp = 0;
  int64_t reqMinTimestamp = 0;
  int64_t maxTimestamp = INT64_MAX;
  int64_t ttl = 0;
  int32_t minVersions = 0;
  int32_t maxVersions = 0;
  int32_t schemaMaxVersions = 0;
  int nFields = 0;
  const char* const* fields = nullptr;  // the paths that are wanted, not terminated
  const size_t* fieldLens = nullptr;
  const int32_t* fieldPathIdx = nullptr;
  const bool* fieldForSI = nullptr;  // whether a secondary index uses the field; may be null
  bool isFamilyProjected = false;
  bool hasFamilyPerm = false;
};

}  // namespace kivo::fs
