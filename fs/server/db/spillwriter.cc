/*
 * Works out where each part of a spill goes in its file and hands the parts out as regions. Init
 * indexes the keys and chooses between a new file and the room behind an earlier spill;
 * UpdateSpillFid fixes the offsets and queues the regions in steps_, from which GetNextWriteRegion
 * takes one per call. The regions point into the spill and into members such as bloomBuf_ and
 * smeBuf_, so neither may change until the last is written. When the queue is empty, the map entry
 * gets its usage and filter.
 */
#include "fs/server/db/spillwriter.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/trace/trace.h"
#include "fs/server/db/bloomfilter.h"

namespace kivo::fs {
namespace {

constexpr uint32_t kBlock = 8192;
constexpr uint32_t kCluster = 65536;
constexpr uint32_t kKeyArea = 512 << 10;       // at least; and at most in a file of several spills
constexpr uint32_t kSharedFileSize = 4 << 20;  // at most
constexpr size_t kMaxMapEntry = 2016;
constexpr size_t kEntryBloomBytes = 1000;  // what a map entry has of the filter
constexpr size_t kMaxBloomBytes = 512 << 10;

constexpr uint64_t RoundUp(uint64_t n, uint32_t unit) { return (n + unit - 1) / unit * unit; }

// Fids in that container are marked as lying wherever the entry does.
void LocalizeSpillMapEntry(SpillMapEntry* entry, uint32_t ctxCid) {
  if (entry->fid().cid() == ctxCid) entry->mutable_fid()->set_cid(UINT32_MAX);
  if (entry->has_backingbucketfid() && entry->backingbucketfid().cid() == ctxCid) {
    entry->mutable_backingbucketfid()->set_cid(UINT32_MAX);
  }
}

// `vector` becomes that of the bytes.
SpillWriteRegion RegionOf(uint64_t offset, void* bytes, size_t length, iovec* vector) {
  *vector = {bytes, length};
  // The region's span refers to the caller's iovec, which must live as long as the region; hence
  // the iovecs among the members.
  return {.offset = offset, .len = static_cast<uint32_t>(length), .iovs = {vector, 1}};
}

}  // namespace

void DBSpaceUsage::CopyTo(SpaceUsage* usage) const {
  usage->Clear();
  usage->set_numlogicalblocks(numLogicalBlocks_);
  usage->set_numphysicalblocks(numPhysicalBlocks_);
  usage->set_numrows(numRows_);
  usage->set_numrowswithdelete(numRowsWithDelete_);
  usage->set_numrowswithhasdeletes(numRowsWithHasDeletes_);
  usage->set_numremoteblocks(0);
  usage->set_numspills(0);
  usage->set_numsegments(0);
}

int SpillWriter::Init(const Spill* spill, const Options& options, bool* createNewSpill) {
  const FidMsg* segment = options.segFid;
  if (segment) {
    KTRACE(DB, Debug, "Init writing the spill for segfid %u.%u.%u, spillId %u", segment->cid(),
           segment->cinum(), segment->uniq(), options.spillId);
  }
  spill_ = spill;
  options_ = options;
  state_ = StateUpdateSpillFid;
  steps_.clear();
  spillUsage_.Reset();
  spillEntry_.Clear();
  spillEntryExtn_.reset();
  spillHdr_ = {};
  IndexKeys();

  const uint32_t headerSize = options.addSpillHeader ? sizeof(SpillHeader) : 0;
  // The map entry's length is not known before the offsets are, so its full 2,016 bytes are
  // reserved. IndexKeys must have run, since it sets the index size and sizes the filter.
  const uint64_t keyArea = keyIndexSize_ + (headerSize ? headerSize + kMaxMapEntry : 0) +
                           (options.isSortedBucket ? bloomBuf_.size() : 0);
  const uint64_t oldKeys = RoundUp(options.oldKeyIdxEnd, kBlock);
  const uint64_t oldData = RoundUp(options.oldCFEnd, kCluster);
  // Spill 1 always gets a new file. Key areas that share a file must end by 512 KiB, because
  // family data may begin there.
  const bool appends = options.oldSpillFid && segment && options.spillId != 1 &&
                       options.oldSpillFid->cid() == segment->cid() &&
                       oldData + spill->CFSize() <= kSharedFileSize &&
                       oldKeys + keyArea <= kKeyArea;
  if (createNewSpill) *createNewSpill = !appends;
  if (appends) {
    keyIndexOffset_ = oldKeys + headerSize;
    cfOffset_ = oldData == 0 ? kKeyArea : oldData;
    // The fid of the old file is known, so the layout is made at once; a later UpdateSpillFid
    // would find steps queued and give EINVAL.
    return UpdateSpillFid(*options.oldSpillFid);
  }
  keyIndexOffset_ = headerSize;
  // A key area of up to 512 KiB leaves the data at 524,288; one of 530,000 bytes moves it to the
  // next free cluster, 589,824.
  cfOffset_ = std::max<uint64_t>(kKeyArea, RoundUp(keyArea, kCluster));
  return 0;
}

// Builds the key index and the bloom filter.
void SpillWriter::IndexKeys() {
  const size_t keys = spill_->NumKeys();
  if (options_.isSortedBucket) {
    bloomBitsPerKey_ = 7;
    // Seven bits a key, but no less than 1,000 bytes, which does for up to 1,143 keys, and no more
    // than 512 KiB, past which further keys crowd the same bits.
    bloomBuf_.assign(std::clamp(7 * keys / 8, kEntryBloomBytes, kMaxBloomBytes), 0);
  } else {
    bloomBitsPerKey_ = static_cast<int>(8 * kEntryBloomBytes / std::max<size_t>(keys, 1));
    bloomBuf_.assign(kEntryBloomBytes, 0);
  }
  BloomFilter bloom;
  bloom.Init(bloomBuf_, bloomBitsPerKey_);
  ldbTable_.emplace(kBlock);
  for (const IdxEntry* row = spill_->GetFirstEntry(); row; row = row->next) {
    bloom.Add(row->key());
    ldbTable_->Add(row->key(), row->data());
  }
  keyIndexSize_ = ldbTable_->Finish();
}

int SpillWriter::UpdateSpillFid(const FidMsg& spillFid) {
  // Refused before Init and after FreeMem, when there is no table, while a layout is queued, and
  // once regions have been handed out.
  if (!ldbTable_ || state_ != StateUpdateSpillFid || !steps_.empty()) return EINVAL;
  spillFid_ = spillFid;
  if (const FidMsg* segment = options_.segFid) {
    KTRACE(DB, Debug, "Updating the spillfid %u.%u.%u for segfid %u.%u.%u", spillFid.cid(),
           spillFid.cinum(), spillFid.uniq(), segment->cid(), segment->cinum(), segment->uniq());
  }
  DescribeSpill();
  for (const FamilyWriter& family : spill_->families_) {
    if (family.sz != 0) LayOutFamily(family);
  }
  // Stands between the family data and the key area, so that the data is flushed before the index
  // that points to it is written.
  steps_.push_back({StateGetFamily, {.needFlush = true}});
  return LayOutKeyArea();
}

void SpillWriter::DescribeSpill() {
  *spillEntry_.mutable_fid() = spillFid_;
  spillEntry_.set_bloombitsperkey(bloomBitsPerKey_);
  spillEntry_.set_keyidxoffset(keyIndexOffset_);
  spillEntry_.set_keyidxlength(keyIndexSize_);
  spillEntry_.set_ldbidxlength(ldbTable_->GetLDBIndexLength());
  spillEntry_.set_keyidxfmtversion(spill_->GetFmtVersion());
  if (spill_->isBucketBackedSpill()) {
    *spillEntry_.mutable_backingbucketfid() = spill_->backingBucketFid();
  }
  if (spill_->maxSkarelSeq_ >= 0) spillEntry_.set_maxskarelseq(spill_->maxSkarelSeq_);
  if (spill_->hasRowMetaInfo_) {
    spillEntry_.set_hasrowmetainfo(true);
    spillEntry_.set_basetime(spill_->baseTime_);
  }
  if (!options_.uuid.empty()) spillEntry_.set_uuid(options_.uuid.data(), options_.uuid.size());
}

void SpillWriter::LayOutFamily(const FamilyWriter& family) {
  SpillMapEntry_FamilyEntry* entry = spillEntry_.add_families();
  entry->set_id(family.id);
  if (spill_->GetFmtVersion() > 0) {
    const auto* info =
        options_.familyInfoBuilder ? options_.familyInfoBuilder->Get(family.id) : nullptr;
    // A missing range, or an empty one with mints above maxts, becomes the widest there is, so
    // that no read skips the family for its times.
    const bool known = info && info->timeRange.mints_ <= info->timeRange.maxts_;
    entry->mutable_timerange()->set_mints(known ? info->timeRange.mints_ : INT64_MIN);
    entry->mutable_timerange()->set_maxts(known ? info->timeRange.maxts_ : INT64_MAX);
  }
  if (spill_->isBucketBackedSpill()) {
    entry->set_offset(family.bstartOffset);
    entry->set_length(family.sz);
    return;
  }
  SpillWriteRegion region{.len = static_cast<uint32_t>(family.fiov.CurrentOffset()),
                          .iovs = family.fiov.vecs()};
  if (region.len == 0) return;  // all of it is in the key entries

  const TableSchemaBase& schema = *spill_->GetSchema();
  const SchemaFamily* stored = schema.ClientCompression() ? nullptr : schema.FindFamily(family.id);
  if (stored && stored->has_compression() && stored->compression() != FCT_OFF) {
    region.canCompress = true;
    region.markCompressFailed = false;
    region.compressorType = stored->compression();
    // With the rounding of the start below, both ends fall on cluster bounds: a length of 100 gets
    // 65,436 of padding. The map entry records the length without it, and the next family begins
    // behind it.
    region.padLen = RoundUp(region.len, kCluster) - region.len;
    cfOffset_ = RoundUp(cfOffset_, kCluster);
  }
  region.offset = cfOffset_;
  entry->set_offset(cfOffset_);
  entry->set_length(region.len);
  cfOffset_ += region.len + region.padLen;
  steps_.push_back({StateGetFamily, region});
}

int SpillWriter::LayOutKeyArea() {
  if (options_.shouldLocalizeSpillMapEntry && options_.segFid) {
    LocalizeSpillMapEntry(&spillEntry_, options_.segFid->cid());
  }
  const uint32_t entryOffset = keyIndexOffset_ + keyIndexSize_;
  if (options_.isSortedBucket) {
    LocalizeSpillMapEntry(&spillEntry_, spillEntry_.fid().cid());
    spillEntry_.set_bloomlength(bloomBuf_.size());
    spillEntry_.set_bloomoffset(0);  // has a fixed width, and depends on the length of the entry
    // The filter follows the entry directly, so every other field must be set by now; a later one
    // would lengthen the entry and make it run into the filter.
    spillEntry_.set_bloomoffset(entryOffset + spillEntry_.ByteSizeLong());
  }

  SpillWriteRegion header, entry, bloom, index, data;
  if (options_.addSpillHeader) {
    spillEntry_.SerializeToString(&smeBuf_);
    if (smeBuf_.size() > kMaxMapEntry) {
      steps_.clear();
      return E2BIG;
    }
    spillHdr_.Init(options_.spillId, keyIndexSize_, smeBuf_.size());
    header = RegionOf(keyIndexOffset_ - sizeof spillHdr_, &spillHdr_, sizeof spillHdr_, &shIov_);
    entry = RegionOf(entryOffset, smeBuf_.data(), smeBuf_.size(), &smeIov_);
  }
  if (options_.isSortedBucket) {
    bloom = RegionOf(spillEntry_.bloomoffset(), bloomBuf_.data(), bloomBuf_.size(), &iblIov_);
  }
  bloom.needFlush = true;

  LDBTableWriter table;
  BlockHandle indexHandle;
  table.Init(&*ldbTable_, &spillFid_, keyIndexOffset_, &indexHandle);
  table.GetNextWriteRegion(&index);
  table.GetNextWriteRegion(&data);
  // Were this left set by the table writer, callers would stop here, before the map entry and the
  // filter.
  data.writeDone = false;

  steps_.insert(steps_.end(), {{StateGetSpillHeader, header},
                               {StateGetKeyIndex, index},
                               {StateGetKeyIndex, data},
                               {StateGetKeyIndex, {}},
                               {StateGetSpillMapEntry, entry},
                               {StateCreateBloomFilterInSortedBucket, bloom}});
  return 0;
}

void SpillWriter::GetNextWriteRegion(SpillWriteRegion* r) {
  if (steps_.empty()) {
    // The state tells whether the entry has been completed, so further calls give the final region
    // again without counting the usage twice.
    if (state_ != StateUpdateSpillMapEntry) CompleteSpillMapEntry();
    state_ = StateUpdateSpillMapEntry;
    return r->InitZeroLen(false, true);
  }
  state_ = steps_.front().state;
  *r = steps_.front().region;
  steps_.pop_front();
  KTRACE(DB, Debug, "SpillWrite: fid %u.%u.%u off 0x%lx, len %u, padLen %u", spillFid_.cid(),
         spillFid_.cinum(), spillFid_.uniq(), r->offset, r->len, r->padLen);
}

// Adds what the entry in the file lacks: the blocks that were written, and the filter.
void SpillWriter::CompleteSpillMapEntry() {
  spillUsage_.AddNumRows(spill_->NumKeys());
  spillUsage_.AddNumRowsWithDelete(spill_->NumKeysWithDelete());
  spillUsage_.AddNumRowsWithHasDeletes(spill_->NumKeysWithHasDeletes());
  if (spill_->isBucketBackedSpill()) {
    spillUsage_.AddNumBlocks(spill_->bbLogicalSize_ / kBlock, spill_->bbPhysicalSize_ / kBlock);
  } else {
    spillUsage_.AddNumBlocks(spill_->ccLogicalSizeDelta_ / kBlock);
  }
  // Copied only here, so physical blocks reported through AddSpillUsageNumBlocks reach the entry
  // only if they come before the call that returns the final region.
  spillUsage_.CopyTo(spillEntry_.mutable_usage());

  const std::string bloom = bloomBuf_.substr(0, kEntryBloomBytes);
  // The filter stays in the entry while both come to less than 2,016 bytes: an entry of 1,015
  // still takes it, one of 1,016 gets an extension. Where splitting is not allowed, it goes in
  // however long the entry becomes.
  if (!options_.canSplitSpillMapEntry || spill_->GetFmtVersion() == 0 ||
      spillEntry_.ByteSizeLong() + kEntryBloomBytes < kMaxMapEntry) {
    return spillEntry_.set_bloom(bloom);
  }
  SpillMapEntry& extension = spillEntryExtn_.emplace();
  *extension.mutable_fid() = spillFid_;
  extension.set_bloom(bloom);
  if (options_.shouldLocalizeSpillMapEntry && options_.segFid) {
    LocalizeSpillMapEntry(&extension, options_.segFid->cid());
  }
  KTRACE(DB, Debug, "splitting spillMapEntry %d spillFid %u.%u.%u size %zu", options_.spillId,
         spillEntry_.fid().cid(), spillFid_.cinum(), spillFid_.uniq(), spillEntry_.ByteSizeLong());
}

void SpillWriter::FreeMem() {
  steps_.clear();
  ldbTable_.reset();
  // Swapping gives the memory back, which clear need not do. Call this only after the final
  // region, since completing the map entry reads the filter.
  std::string().swap(bloomBuf_);
}

const char* SpillWriter::GetState() const {
  // Indexed by SpillWriterState, so the names must keep the order of the enum.
  constexpr const char* kNames[] = {
      "StateUpdateSpillFid",     "StateGetFamily",        "StateGetSpillHeader",
      "StateGetKeyIndex",        "StateGetSpillMapEntry", "StateCreateBloomFilterInSortedBucket",
      "StateUpdateSpillMapEntry"};
  return kNames[state_];
}

}  // namespace kivo::fs
