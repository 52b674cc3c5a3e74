// Takes bytes into the write buffers of a file.
#include <sys/stat.h>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/data/chunk_range.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/memory/iov.h"

namespace kivo::fs {

int FileData::WriteBuffered(Inode& inode, uint64_t startOff, std::span<const iovec> data,
                            const WriteOptions& options) {
  if (inode.fattr(&KivClntFileAttr::mode) & (S_ISUID | S_ISGID)) {
    KivClntFileAttr attr;
    attr.mode = inode.fattr(&KivClntFileAttr::mode) & ~(S_ISUID | S_ISGID);
    attr.mask = ModeBit | ServerMtimeBit | ServerCtimeBit;
    (void)client().SetAttr(inode.primaryFid_,
                           attr);  // who may write need not be allowed to do this
  }
  const uint64_t chunkSize = inode.fattr(&KivClntFileAttr::chunkSize);
  const uint64_t length = SizeOf(data);
  IOVHandler bytes;
  bytes.Init(data, length);
  for (uint64_t done = 0; done < length;) {
    const uint64_t at = startOff + done;
    // Buffers begin anew behind the first cluster also where it lies in the first chunk.
    const ChunkPiece piece = NextPiece(chunkSize, true, at, length - done);
    ChunkWrite write{.offsetInPrimary = at,
                     .filelet = {},
                     .clusterOff = piece.offset,
                     .lenLeft = static_cast<int>(piece.length),
                     .data = &bytes,
                     .dataStart = done};
    int err = client().fidmap_->GetFidForOffset(inode, at, Fidmap::IsUpdate, &write.filelet);
    while (err == 0 && write.lenLeft > 0) err = inode.AddClustersToBuffer(&write, options);
    if (err != 0) {
      inode.FlushBuffers();
      return err < 0 ? err : -err;
    }
    done += piece.length;
    inode.set_filesize(startOff + done);
    inode.incrVersion(at);
  }
  return static_cast<int>(length);
}

int FileData::Close(InodeRef inode, bool flush) {
  int err = flush ? inode->FlushBuffers() : 0;
  if (flush && err == 0) err = inode->FlushPutBuffers();
  inode->FlushAtimeUpdates();
  return err;
}

int FileData::FlushBuffers(const Fid& fid) { return client().itab_->FlushBuffers(fid); }

int FileData::FlushBuffersNoWait(Inode& inode) { return inode.FlushBuffers(0, false); }

int FileData::FlushAndInvalidateReadPages(const Fid& fid, uint64_t filesize) {
  return client().itab_->FlushBuffers(fid, filesize);
}

void FileData::LocalTruncate(const Fid& fid, uint64_t filesize) {
  client().itab_->FlushBuffersOnTruncate(fid, filesize);
  client().fidmap_->ClearAllEntriesForFid(fid);
}

}  // namespace kivo::fs
