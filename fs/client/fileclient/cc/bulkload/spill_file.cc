// A spill becomes a file on the cluster, and the file a part of an import request.
#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/bulkload/bulkload_spill.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// Regions that follow each other without a gap and are stored alike: one write. It points at their
// memory, and begins where a cluster does.
class Run {
 public:
  // For an empty run the answer doesn't matter: writing it does nothing, and Add takes offset and
  // options from the next region in either case.
  bool Continues(const SpillWriteRegion& r) const {
    return offset_ + length_ == r.offset && options_.canCompress == r.canCompress &&
           options_.compressorType == r.compressorType;
  }

  void Add(const SpillWriteRegion& r) {
    if (length_ == 0) {
      offset_ = r.offset;
      options_ = {.useInCompressType = true,
                  .canCompress = r.canCompress,
                  .compressorType = r.compressorType,
                  .markCompressFailed = r.markCompressFailed};
    }
    vectors_.insert(vectors_.end(), r.iovs.begin(), r.iovs.end());
    length_ += r.len;
  }

  // Leaves the run empty, and adds the blocks that it covered.
  [[nodiscard]] int Write(KivClient& client, Inode& file, uint32_t* blocks) {
    // Rounded up for the run as a whole: 20,000 bytes count as 3 blocks. It is added before the
    // loop, which counts length_ down.
    constexpr uint64_t kBlock = 8192;
    constexpr size_t kVectorsAtOnce = 1024;  // their bytes must fit the result of a write
    *blocks += (length_ + kBlock - 1) / kBlock;
    // 2500 vectors go out as 1024, 1024 and 452.
    for (std::span<const iovec> rest = vectors_; !rest.empty();) {
      const auto some = rest.first(std::min(rest.size(), kVectorsAtOnce));
      const int written = client.WriteBuffered(file, offset_, some, options_);
      if (written < 0) return -written;
      offset_ += written;
      length_ -= written;
      rest = rest.subspan(some.size());
    }
    vectors_.clear();
    // The length reaches 0 only if every byte was taken, so a short write ends as EIO.
    return std::exchange(length_, 0) == 0 ? 0 : EIO;
  }

 private:
  uint64_t offset_ = 0;
  uint64_t length_ = 0;
  WriteOptions options_;
  std::vector<iovec> vectors_;
};

}  // namespace

// Returns the error it was given, so that a caller can log and leave in one statement.
int BulkLoadSpill::Failed(const char* what, int err) const {
  KTRACE(BulkLoadClient, Err, "Failed to %s with error %s(%d) for spillfid %s tabletfid %s", what,
         STRERROR(err), err, spillFid_.Text().c_str(), tabletFid_.Text().c_str());
  return err;
}

int BulkLoadSpill::CreateFile() {
  KivClient& client = *bulkLoader_.client_;
  const bool isIncremental = bulkLoader_.isIncrBulkLoad();
  const DanglingOptions options{.subtype = isIncremental ? FSTRegSortedBucket : FSTRegSpill,
                                .compress = true,
                                .parent = &bulkLoader_.table_->primaryFid_};
  const uint64_t start = NowMillis();
  // The call may report errors with either sign; from here on they are positive.
  if (const int err =
          std::abs(client.CreateDanglingWithTimeout(tabletFid_.cid, options, &spillFid_))) {
    KTRACE(BulkLoadClient, Err,
           "Failed to create dangling spill with error %s(%d) for tablet fid %s, incr=%d",
           STRERROR(err), err, tabletFid_.Text().c_str(), isIncremental);
    return err;
  }
  ++bulkLoader_.numCreates_;
  bulkLoader_.totalCreateTimeMillis_ += NowMillis() - start;
  // With spillInode_ set, the file counts as open until FlushFile closes it.
  if (const int err = client.OpenFidWithParams(spillFid_, {}, {}, 0, 0, &spillInode_)) {
    return Failed("open dangling spill", err);
  }
  // The file's own attributes are not known here, but its bytes are the table's rows.
  const Inode& table = *bulkLoader_.table_;
  spillInode_->encryptOnWire_ =
      table.IsWireSecurityEnabled() || table.getWireEncryptionFromPolicies();
  return 0;
}

// Asks the writer for region after region and joins neighbours into runs. Bytes go out only when a
// region doesn't continue the run or a flush is asked for, so the writer has to ask for one after
// its last bytes.
int BulkLoadSpill::WriteRegions() {
  KivClient& client = *bulkLoader_.client_;
  // Starts from 0, so that writing the same spill again doesn't count its blocks twice.
  totalNumLogicalBlocks_ = 0;
  uint32_t blocks = 0;  // since the last flush point
  Run run;
  for (SpillWriteRegion r; !r.writeDone;) {
    spillWriter_.GetNextWriteRegion(&r);
    // A region may be empty and still carry needFlush or writeDone, which is why the flags are
    // looked at apart from the length.
    if (r.len != 0) {
      if (int err = run.Continues(r) ? 0 : run.Write(client, *spillInode_, &blocks)) {
        return Failed("write to spillfile", err);
      }
      run.Add(r);
    }
    if (!r.needFlush) continue;
    if (int err = run.Write(client, *spillInode_, &blocks))
      return Failed("flush to spillfile", err);
    // The writer learns the blocks of this stretch before it is asked for another region; then the
    // count starts again for the next stretch.
    spillWriter_.AddSpillUsageNumBlocks(0, blocks);
    totalNumLogicalBlocks_ += std::exchange(blocks, 0);
  }
  (void)client.FlushBuffersNoWait(*spillInode_);  // FlushFile hears of any failure
  return 0;
}

// Can be called again for the same spill: a file still open from before is closed first, and a new
// one is created. A result of 0 doesn't yet mean that the bytes have arrived, as a failure of the
// last writes shows only when FlushFile closes the file.
int BulkLoadSpill::WriteToFile() {
  int err = FlushFile();
  if (err == 0) {
    err = spillWriter_.Init(&spill_, {.familyInfoBuilder = &familyInfoBuilder_,
                                      .isSortedBucket = bulkLoader_.isIncrBulkLoad(),
                                      .uuid = bulkLoader_.uuid_});
  }
  if (err == 0) err = CreateFile();
  FidMsg fid;
  spillFid_.Put(&fid);
  // The writer needs the id of the new file before it hands out regions, so this stands between
  // creating and writing.
  if (err == 0) err = spillWriter_.UpdateSpillFid(fid);
  if (err == 0) err = WriteRegions();
  // Done on failure as well, so that a spill that could not be written doesn't keep the writer's
  // memory.
  spillWriter_.FreeMem();
  if (err != 0) return err;
  KTRACE(
      BulkLoadClient, Debug,
      "Successfully completed write to spillfile with spillfid %s tabletfid %s numLogicalBlocks %u",
      spillFid_.Text().c_str(), tabletFid_.Text().c_str(), totalNumLogicalBlocks_);
  return 0;
}

int BulkLoadSpill::FlushFile() {
  if (!spillInode_) return 0;
  // The inode is given up before the result is known, so a second call finds nothing open and
  // returns 0 even if this close failed.
  const int err = std::abs(bulkLoader_.client_->Close(std::exchange(spillInode_, {})));
  return err == 0 ? 0 : Failed("flush/close spillfile", err);
}

// Meant for after WriteToFile, which fills in the map entry and the number of blocks. Both keys
// are those of rows in the spill, so the end key belongs to the range.
void BulkLoadSpill::AddSpillImportInfo(ImportSegment* req) const {
  *req->mutable_smentry() = spillWriter_.GetSpillMapEntry();
  req->mutable_smentry()->set_smesize(spillWriter_.GetSpillHeaderSmeSize());
  req->set_numlogicalblocks(totalNumLogicalBlocks_);
  req->set_startkey(std::string(spill_.FirstKey()));
  req->set_endkey(std::string(spill_.LastKey()));
  if (isFirstSpill_) req->set_isfirstsegment(true);
}

// A bucket is named by its file alone; the request has no map entry and no mark for the first one.
void BulkLoadSpill::AddBucketImportInfo(ImportBucketRequest* req) const {
  spillFid_.Put(req->mutable_bucketfid());
  req->set_numlogicalblocks(totalNumLogicalBlocks_);
  req->set_startkey(std::string(spill_.FirstKey()));
  req->set_endkey(std::string(spill_.LastKey()));
}

}  // namespace kivo::fs
