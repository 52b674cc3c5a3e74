// Takes bytes into the write buffers of a file.
#include <sys/stat.h>

#include <climits>

#include "fs/client/fileclient/cc/base/sync_wrapper.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/data/chunk_range.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/memory/iov.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

// After so many bytes at most, readers hear of them.
constexpr uint64_t kMaxPiece = 1 << 20;

// Just these two bits are taken away by a write; the rest of the mode stays. A mode of 04755
// becomes 0755.
constexpr int kSetIdBits = S_ISUID | S_ISGID;

// The mode that is known may be old, and must not come back.
static Task<int> ClearSetIdBits(Op& op, Inode& inode) {
  KivClntFileAttr now;
  const GetAttrOptions anew{.skipCacheRead = true};
  if (int err = co_await ops::GetAttr(op, inode.primaryFid_, &now, anew)) co_return err;
  if (!(now.mode & kSetIdBits)) co_return 0;
  KivClntFileAttr attr;
  attr.mode = now.mode & ~kSetIdBits;
  attr.mask = ModeBit | ServerMtimeBit | ServerCtimeBit;
  const int err = co_await ops::SetAttr(op, inode.primaryFid_, attr, /*perm=*/true, nullptr,
                                        /*flush=*/false);
  // Remembered so that WriteBuffered does not try again with each write. Once the known mode
  // differs from this one, it does.
  if (err != 0) inode.modeToKeep_ = now.mode;
  co_return err;
}

// Cuts the range where chunks end and at multiples of kMaxPiece, finds the fid of each piece and
// hands it to the inode's buffers. The result is the whole length or a negative error, not a
// partial count, even if earlier pieces were taken before the failure.
Task<int> ops::WriteBuffered(Op& op, Inode& inode, uint64_t startOff, std::span<const iovec> data,
                             WriteOptions options) {
  const uint64_t length = SizeOf(data);
  // The count goes back as an int, so a longer write could not be told from an error.
  if (length > INT_MAX) co_return -EINVAL;
  // Subtracts, since adding length to startOff could overflow. One byte at INT64_MAX is refused.
  if (startOff > INT64_MAX - length) co_return -EFBIG;
  const int mode = inode.fattr(&KivClntFileAttr::mode);
  if (mode & kSetIdBits && mode != inode.modeToKeep_) {
    (void)co_await ClearSetIdBits(op, inode);  // who may write need not be allowed to do this
  }
  const auto [chunkSize, dataInPrimaryFid] = inode.layout();
  IOVHandler bytes;
  bytes.Init(data, length);
  for (uint64_t done = 0; done < length;) {
    const uint64_t at = startOff + done;
    // In a file with large chunks, 3 MiB written at 1.5 MiB go as pieces of 0.5, 1, 1 and 0.5 MiB.
    const ChunkPiece piece = NextPiece(chunkSize, dataInPrimaryFid, at,
                                       std::min(length - done, kMaxPiece - at % kMaxPiece));
    ChunkWrite write{.offsetInPrimary = at,
                     .filelet = {},
                     .clusterOff = piece.offset,
                     .lenLeft = static_cast<int>(piece.length),
                     .data = &bytes,
                     .dataStart = done};
    int err = co_await op.client().fidmap_->GetFidForOffset(op, inode, at, Fidmap::IsUpdate,
                                                            &write.filelet);
    // One call may take part of the piece; `write` carries the place reached into the next call.
    while (err == 0 && write.lenLeft > 0) {
      err = co_await inode.AddClustersToBuffer(op, &write, options);
    }
    if (err != 0) {
      // The offset has moved, so part of this piece was taken, and readers must hear of it
      // although the write fails.
      if (write.offsetInPrimary != at) inode.incrVersion(at);
      const int flushed = co_await inode.FlushBuffers(op);
      // This tells the user of all that was refused so far, however much of it was this write's.
      if (options.refusals && (*options.refusals)->Of(op.uid()) == err) {
        (*options.refusals)->Forget(op.uid());
      }
      KTRACE(Client, Err,
             "-- Exit WriteBuffered -- %s, start off %lu, totalSent %lu  AddClustersErr %d "
             "FlushBuffersErr %d",
             inode.name().c_str(), at, done, err, flushed);
      // Errors arrive here with either sign, while a positive result would be read as a count of
      // bytes.
      co_return err < 0 ? err : -err;
    }
    done += piece.length;
    inode.incrVersion(at);
  }
  co_return static_cast<int>(length);
}

Task<int> ops::Close(Op& op, InodeRef inode, bool flush) {
  int err = 0;
  if (flush) err = co_await inode->FlushBuffers(op);
  // Runs only after a flush that worked, so the first error is the one returned. The steps below
  // run in any case, so that a failed flush does not keep the file open.
  if (flush && err == 0) err = co_await FlushPutBuffers(op, *inode);
  (void)co_await inode->FlushAtimeUpdates(op);
  (void)co_await inode.Release(op);  // the file is closed, also if its hidden name stays
  co_return err;
}

int FileData::WriteBuffered(Inode& inode, uint64_t startOff, std::span<const iovec> data,
                            const WriteOptions& options) {
  Op op(client());
  return SyncWrapper::Count(op, inode.primaryFid_,
                            ops::WriteBuffered(op, inode, startOff, data, options));
}

int FileData::Close(InodeRef inode, bool flush) {
  Op op(client());
  return op.Wait(ops::Close(op, std::move(inode), flush));
}

int FileData::FlushBuffers(const Fid& fid) { return client().itab_->FlushBuffers(fid); }

int FileData::FlushBuffersNoWait(Inode& inode) { return inode.FlushBuffers(0, false); }

int FileData::FlushAndInvalidateReadPages(const Fid& fid, uint64_t filesize) {
  return client().itab_->FlushBuffers(fid, filesize);
}

void FileData::LocalTruncate(const Fid& fid, uint64_t filesize) {
  // The fids are forgotten along with the buffers, since chunks behind the new end may be gone.
  client().itab_->FlushBuffersOnTruncate(fid, filesize);
  client().fidmap_->ClearAllEntriesForFid(fid);
}

}  // namespace kivo::fs
