// Lays a spill out as a file, and writes nothing itself:
//
//   key area      SpillHeader, the key index (ldb/table_builder.h), the SpillMapEntry, and for a
//                 sorted bucket its bloom filter
//   a hole        up to 512 KiB at least
//   family data   one region each; those that may be compressed take whole clusters
//
// Init, UpdateSpillFid unless Init has found room in the old file, GetNextWriteRegion until one
// says writeDone, GetSpillMapEntry. The spill stays as it is meanwhile.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "fs/proto/dbserver.pb.h"
#include "fs/server/db/familyinfobuilder.h"
#include "fs/server/db/ldb/table_builder.h"
#include "fs/server/db/spill.h"

namespace kivo::fs {

struct SpillHeader {
  static constexpr uint32_t SpillHeaderMagic = 0x4C495053;  // "SPIL"

  void Init(uint32_t spillIndex, uint32_t keyIndexBytes, uint32_t smeBytes) {
    *this = {SpillHeaderMagic, keyIndexBytes, (spillIndex & 0xff) | (smeBytes & 0xffff) << 8};
  }
  uint32_t smeSize() const { return indexAndSize >> 8 & 0xffff; }

  uint32_t magic = SpillHeaderMagic;
  uint32_t keyIndexLength = 0;
  uint32_t indexAndSize = 0;
};
static_assert(sizeof(SpillHeader) == 12);

// Blocks have 8 KiB.
struct DBSpaceUsage {
  void Reset() { *this = {}; }
  void AddNumBlocks(int64_t logical, int64_t physical = 0) {
    numLogicalBlocks_ += logical;
    numPhysicalBlocks_ += physical;
  }
  void AddNumRows(int64_t rows) { numRows_ += rows; }
  void AddNumRowsWithDelete(int64_t rows) { numRowsWithDelete_ += rows; }
  void AddNumRowsWithHasDeletes(int64_t rows) { numRowsWithHasDeletes_ += rows; }
  void CopyTo(SpaceUsage* usage) const;

  int64_t numLogicalBlocks_ = 0;
  int64_t numPhysicalBlocks_ = 0;
  int64_t numRows_ = 0;
  int64_t numRowsWithDelete_ = 0;
  int64_t numRowsWithHasDeletes_ = 0;
};

class SpillWriter {
 public:
  enum SpillWriterState {
    StateUpdateSpillFid,
    StateGetFamily,
    StateGetSpillHeader,
    StateGetKeyIndex,
    StateGetSpillMapEntry,
    StateCreateBloomFilterInSortedBucket,
    StateUpdateSpillMapEntry,
  };

  // What these point to stays until the last region is handed out.
  struct Options {
    bool addSpillHeader = true;      // else neither header nor map entry is in the file
    const FidMsg* segFid = nullptr;  // the segment of which the spill is one
    uint32_t spillId = 0;
    // A file with earlier spills of that segment, to be gone on with if it has room.
    const FidMsg* oldSpillFid = nullptr;
    uint32_t oldKeyIdxEnd = 0;
    uint32_t oldCFEnd = 0;
    FamilyInfoBuilder* familyInfoBuilder = nullptr;  // a family that it lacks may have any times
    bool canSplitSpillMapEntry = false;              // the bloom filter may go into an extension
    bool shouldLocalizeSpillMapEntry = false;        // fids leave the segment's container unnamed
    bool isSortedBucket = false;
    StringRef uuid = {};
  };

  SpillWriter() = default;
  SpillWriter(const SpillWriter&) = delete;
  SpillWriter& operator=(const SpillWriter&) = delete;

  // Both give E2BIG when the map entry is too long for its place: some 70 families with data.
  [[nodiscard]] int Init(const Spill* spill, const Options& options,
                         bool* createNewSpill = nullptr);
  [[nodiscard]] int UpdateSpillFid(const FidMsg& spillFid);
  void GetNextWriteRegion(SpillWriteRegion* r);
  void AddSpillUsageNumBlocks(uint64_t numPhysicalBlocks, uint64_t numLogicalBlocks) {
    spillUsage_.AddNumBlocks(numLogicalBlocks, numPhysicalBlocks);
  }
  // Ends the life of the regions; what describes the spill stays.
  void FreeMem();

  const SpillMapEntry& GetSpillMapEntry() const { return spillEntry_; }
  const SpillMapEntry* GetSpillMapEntryExtn() const {
    return spillEntryExtn_ ? &*spillEntryExtn_ : nullptr;
  }
  uint32_t GetSpillHeaderSmeSize() const { return spillHdr_.smeSize(); }
  bool GetAddSpillHeader() const { return options_.addSpillHeader; }
  const DBSpaceUsage& GetSpillUsage() const { return spillUsage_; }
  const char* GetState() const;  // in which the latest region was handed out

 private:
  struct Step {
    SpillWriterState state;
    SpillWriteRegion region;
  };

  void IndexKeys();
  void DescribeSpill();
  void LayOutFamily(const FamilyWriter& family);
  [[nodiscard]] int LayOutKeyArea();
  void CompleteSpillMapEntry();

  const Spill* spill_ = nullptr;
  Options options_;
  FidMsg spillFid_;
  SpillWriterState state_ = StateUpdateSpillFid;
  std::deque<Step> steps_;  // still to be handed out, but for the last

  std::optional<LDBTableBuilder> ldbTable_;
  std::string bloomBuf_;
  int bloomBitsPerKey_ = 0;
  uint32_t keyIndexOffset_ = 0;
  uint32_t keyIndexSize_ = 0;
  uint32_t cfOffset_ = 0;  // where the next family's data may begin

  SpillHeader spillHdr_;
  std::string smeBuf_;
  iovec shIov_{}, smeIov_{}, iblIov_{};

  DBSpaceUsage spillUsage_;
  SpillMapEntry spillEntry_;
  std::optional<SpillMapEntry> spillEntryExtn_;
};

}  // namespace kivo::fs
