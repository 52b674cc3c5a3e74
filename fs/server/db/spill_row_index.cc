// What a key entry tells of a JSON value: where its fields begin, and the times of its root.
#include "fs/common/rowfmt/row_index.h"
#include "fs/common/trace/trace.h"
#include "fs/server/common/coding.h"
#include "fs/server/db/ldb/block_builder.h"
#include "fs/server/db/spill.h"

namespace kivo::fs {
namespace {

constexpr struct {
  const RowTime& (RowIndexNodeInfo::*get)() const;
  RowTime* (RowIndexNodeInfo::*make)();
} kRootTimes[] = {{&RowIndexNodeInfo::createtime, &RowIndexNodeInfo::mutable_createtime},
                  {&RowIndexNodeInfo::updatetime, &RowIndexNodeInfo::mutable_updatetime},
                  {&RowIndexNodeInfo::deletetime, &RowIndexNodeInfo::mutable_deletetime}};

}  // namespace

// The length of the header, the header, and one block of the index's entries.
bool Spill::serializeRowIndex(FamilyWriter* family, const RowIndexInfo* rowIndex) {
  if (!rowIndex || rowIndex->rowIdxKeys_.empty()) return false;
  const size_t keys = rowIndex->rowIdxKeys_.size();
  FixedIOVWriter* out = &family->rowIndexFiov;
  out->ReleaseMem();
  if (!rowIndex->rowIdxHeader.SerializeToString(&entry_)) {
    KTRACE(DB, Err, "RowIndex: serialize header failed %zu %zu", entry_.size(), keys);
    return false;
  }
  PutFixed32(out, entry_.size());
  out->CopyIn(entry_);
  LDBBlockBuilder block;
  block.InitBlockBuilder(out);
  for (size_t i = 0; i < keys; ++i) {
    if (!rowIndex->rowIdx_[i].SerializeToString(&entry_)) {
      KTRACE(DB, Err, "RowIndex: serialize failed %zu %zu %zu", i, entry_.size(), keys);
      return false;
    }
    block.Add(rowIndex->rowIdxKeys_[i], entry_);
  }
  block.Finish();
  KTRACE(DB, Debug, "Added %d entries to RI of %zu to fam %d", block.numEntries(), keys,
         family->id);
  return true;
}

// The row's time is stored as its distance back from the spill's, those of its root as theirs from
// the row's. Distances wrap, and those of 0 are left out.
void Spill::AddRowMetaInfo(FamilyWriter* family, const RowIndexHeader& header) {
  rowMetaInfo_.Clear();
  RowIndexHeader* relative = rowMetaInfo_.mutable_rih();
  const RowTime& base = header.baserowtime();
  relative->mutable_baserowtime()->set_time(baseTime_ - base.time());
  if (base.uniq() != 0) relative->mutable_baserowtime()->set_uniq(base.uniq());
  for (const auto& [get, make] : kRootTimes) {
    const RowTime& time = (header.rootinfo().*get)();
    if (time.time() != base.time()) {
      (relative->mutable_rootinfo()->*make)()->set_time(base.time() - time.time());
    }
    if (time.uniq() != base.uniq()) {
      (relative->mutable_rootinfo()->*make)()->set_uniq(base.uniq() - time.uniq());
    }
  }
  rowMetaInfo_.SerializeToString(&family->rowMetaInfo);
  hasRowMetaInfo_ = true;
}

bool Spill::RowMetaInfoRead(const SpillKeyEntryDesc& ke, int famIdx, uint64_t baseTime,
                            RowMetaInfo* rmi) {
  if (!ke.hasRowMetaInfo || famIdx < 0 || famIdx >= ke.nFam) return false;
  const StringRef stored = ke.values[famIdx].rowMetaInfo;
  if (!rmi->ParseFromArray(stored.data(), static_cast<int>(stored.size()))) {
    KTRACE(DB, Err, "RowMetaInfo: parse failed.");
    return false;
  }
  RowTime* base = rmi->mutable_rih()->mutable_baserowtime();
  base->set_time(baseTime - base->time());
  for (const auto& root : kRootTimes) {
    RowTime* time = (rmi->mutable_rih()->mutable_rootinfo()->*root.make)();
    time->set_time(base->time() - time->time());
    time->set_uniq(base->uniq() - time->uniq());
  }
  return true;
}

}  // namespace kivo::fs
