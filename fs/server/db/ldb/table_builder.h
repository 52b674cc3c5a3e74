// A sorted table, the key index of a spill: an index block, the data blocks, and one empty block.
// The index has an entry for each data block: a key from its last one on and before the next
// block's first, and its handle, which counts from the end of the index block.
#pragma once

#include <cstdint>
#include <string>

#include "fs/server/db/ldb/block_builder.h"
#include "fs/server/db/spillwriteregion.h"

namespace kivo::fs {

class FidMsg;

inline int Compare(StringRef a, StringRef b) { return a.compare(b); }
// Shortens `start`, where a shorter key lies from it on and before `limit`.
void FindShortestSeparator(std::string* start, StringRef limit);
// Shortens a key to one that is not below it.
void FindShortSuccessor(std::string* key);

class LDBTableBuilder {
 public:
  // A block ends when it has `blockSize` bytes and so many entries.
  static constexpr int kMinBlockKeyEntries = 10;

  explicit LDBTableBuilder(uint32_t blockSize);
  LDBTableBuilder(const LDBTableBuilder&) = delete;
  LDBTableBuilder& operator=(const LDBTableBuilder&) = delete;

  // Keys ascend strictly.
  void Add(StringRef key, StringRef value);
  void MoveToNextBlock();
  // Once. Returns the length of the table.
  uint32_t Finish();

  uint32_t NumEntries() const { return numEntries_; }
  uint32_t GetLDBIndexLength() const { return idxFiov_.CurrentOffset(); }
  const FixedIOVWriter* idxFiov() const { return &idxFiov_; }
  const FixedIOVWriter* dataFiov() const { return &dataFiov_; }

 private:
  void AddIndexEntry();

  const uint32_t blockSize_;
  uint32_t numEntries_ = 0;
  FixedIOVWriter idxFiov_;
  FixedIOVWriter dataFiov_;
  LDBBlockBuilder idxBlock_;
  LDBBlockBuilder dataBlock_;

  // The block before, whose index entry waits for the next key.
  bool pending_index_entry = false;
  std::string lastKey_;
  BlockHandle pendingHandle_;
};

// Hands a finished table out as two regions of a file.
class LDBTableWriter {
 public:
  enum LDBTableWriterState { StateGetIndexBlock, StateGetDataBlock };

  // `fid` names the file in log lines; `idxHandle` is told where the index block lies.
  void Init(const LDBTableBuilder* table, const FidMsg* fid, uint64_t offset,
            BlockHandle* idxHandle);
  void GetNextWriteRegion(SpillWriteRegion* r);
  const char* GetState() const;  // of the region handed out last
  void FreeMem() {}

 private:
  const LDBTableBuilder* tableBuilder_ = nullptr;
  LDBTableWriterState state_ = StateGetIndexBlock;
  LDBTableWriterState nextState_ = StateGetIndexBlock;
  uint64_t offset_ = 0;
  const FidMsg* fid_ = nullptr;
  BlockHandle* idxHandle_ = nullptr;
};

}  // namespace kivo::fs
