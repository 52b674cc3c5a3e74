/*
 * Packs ascending keys into data blocks and gives each block with entries one index entry. That
 * entry is written late: MoveToNextBlock keeps the last key and the handle of a closed block, and
 * the next Add or Finish shortens the key and adds both to the index. LDBTableWriter hands out the
 * index first and the data behind it, so it needs a finished table: the length of the index fixes
 * where the data begins.
 */
#include "fs/server/db/ldb/table_builder.h"

#include <algorithm>

#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

void FindShortestSeparator(std::string* start, StringRef limit) {
  const auto [mine, theirs] = std::ranges::mismatch(*start, limit);
  if (mine == start->end() || theirs == limit.end()) return;
  const int next = static_cast<uint8_t>(*mine) + 1;
  // For "abcx" and the limit "abe", c becomes d and the result is "abd". For the limit "abd" the
  // raised byte would reach the limit's own, so the key stays whole.
  if (next >= static_cast<uint8_t>(*theirs)) return;
  *mine = static_cast<char>(next);
  start->erase(mine + 1, start->end());
}

void FindShortSuccessor(std::string* key) {
  // Leading 0xff bytes cannot be raised and stay: ff 61 62 becomes ff 62. A key of nothing else is
  // left as it is.
  const size_t at = key->find_first_not_of('\xff');
  if (at == std::string::npos) return;
  key->resize(at + 1);
  key->back() = static_cast<char>(static_cast<uint8_t>(key->back()) + 1);
}

LDBTableBuilder::LDBTableBuilder(uint32_t blockSize) : blockSize_(blockSize) {
  idxBlock_.InitBlockBuilder(&idxFiov_);
  dataBlock_.InitBlockBuilder(&dataFiov_);
}

void LDBTableBuilder::Add(StringRef key, StringRef value) {
  if (pending_index_entry) {
    FindShortestSeparator(&lastKey_, key);
    AddIndexEntry();
  }
  ++numEntries_;
  dataBlock_.Add(key, value);
  if (dataBlock_.CurrentSizeEstimate() >= blockSize_ &&
      dataBlock_.numEntries() >= kMinBlockKeyEntries) {
    MoveToNextBlock();
  }
}

void LDBTableBuilder::MoveToNextBlock() {
  if (dataBlock_.IsEmpty()) return;
  lastKey_ = dataBlock_.lastKey();
  dataBlock_.Finish(&pendingHandle_);
  dataBlock_.InitBlockBuilder(&dataFiov_);
  pending_index_entry = true;
}

void LDBTableBuilder::AddIndexEntry() {
  std::string handle;
  pendingHandle_.EncodeTo(&handle);
  idxBlock_.Add(lastKey_, handle);
  pending_index_entry = false;
}

uint32_t LDBTableBuilder::Finish() {
  MoveToNextBlock();
  if (pending_index_entry) {
    FindShortSuccessor(&lastKey_);
    AddIndexEntry();
  }
  // MoveToNextBlock has left this block open and without entries, so what is written here is the
  // empty one at the end.
  dataBlock_.Finish();
  idxBlock_.Finish();
  return idxFiov_.CurrentOffset() + dataFiov_.CurrentOffset();
}

void LDBTableWriter::Init(const LDBTableBuilder* table, const FidMsg* fid, uint64_t offset,
                          BlockHandle* idxHandle) {
  tableBuilder_ = table;
  state_ = nextState_ = StateGetIndexBlock;
  offset_ = offset;
  fid_ = fid;
  idxHandle_ = idxHandle;
}

void LDBTableWriter::GetNextWriteRegion(SpillWriteRegion* r) {
  state_ = nextState_;
  const bool isIndex = state_ == StateGetIndexBlock;
  const FixedIOVWriter& bytes = isIndex ? *tableBuilder_->idxFiov() : *tableBuilder_->dataFiov();
  const uint32_t length = bytes.CurrentOffset();
  *r = {.offset = offset_, .len = length, .iovs = bytes.vecs(), .writeDone = !isIndex};
  const uint32_t start = isIndex ? 0 : tableBuilder_->GetLDBIndexLength();
  KTRACE(Global, Debug, "Write %s Block handle on %u.%u.%u as %u-%u", isIndex ? "Idx" : "Data",
         fid_->cid(), fid_->cinum(), fid_->uniq(), start, start + length);
  if (!isIndex) return;
  idxHandle_->set_offset(offset_);
  idxHandle_->set_size(length);
  // The data follows at once: an index of 300 bytes at 4096 puts it at 4396.
  offset_ += length;
  nextState_ = StateGetDataBlock;
}

const char* LDBTableWriter::GetState() const {
  return state_ == StateGetIndexBlock ? "StateGetIndexBlock" : "StateGetDataBlock";
}

}  // namespace kivo::fs
