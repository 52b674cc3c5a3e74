// Which fids the chunks of a file have, asked of the server that holds the file.
#include <algorithm>

#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace kivo::fs {

// Asks the server of a file's primary fid which fids its chunks have, has new chunks allocated,
// and turns whole files into the chunks of another. Lookups by offset or index go through the
// Fidmap, which remembers fids, while the fetch and allocate tasks ask the server directly and
// pass on to the container cache what replies tell of containers. An import first sets the chunk
// size, then puts the parts in their places from last to first, and in the end drops what is
// remembered of the file. The FileData methods mostly wrap these tasks for threads that wait.
Task<int> ops::FetchFidsForChunks(Op& op, const Inode* inode, Fid primaryFid, uint64_t chunkIndex,
                                  std::span<Fid> fids, uint64_t* bitmap, bool* eof) {
  if (eof) *eof = false;
  GetFidMapRequest request;
  GetFidMapResponse response;
  primaryFid.Put(request.mutable_primaryfid());
  request.set_chunkindex(chunkIndex);
  request.set_nchunks(fids.size());
  const FsCall call{GetFidMapProc, "GetFidMapProc", primaryFid};
  if (int err = co_await CallFileServer(op, call, &request, &response)) {
    KTRACE(Client, Err, "Getfidmap failed for file %s, rpc error %s(%d) for fid %s",
           inode ? inode->name().c_str() : "(nil)", STRERROR(err), err, primaryFid.Text().c_str());
    co_return err;
  }
  // The reply may hold fewer fids than were asked for; the entries behind them keep what the
  // caller had there. More than fit are ignored.
  const size_t count = std::min<size_t>(fids.size(), response.fid_size());
  for (size_t i = 0; i < count; ++i) {
    fids[i] = response.fid(i);
    // A shift by 64 or more is undefined, so later fids get no bit. Three fids set the bits 0, 1
    // and 2, or 0b111. Bits are only added, so the caller has to clear the bitmap first.
    if (i < 64) *bitmap |= uint64_t{1} << i;
  }
  if (eof) *eof = response.eof();
  for (const SnapMapEntry& entry : response.snapmap()) {
    op.client().cidCache_->AddSnapMapEntry(entry.snapcid(), entry.rwcid());
  }
  co_return 0;
}

Task<int> ops::AllocateFid(Op& op, const Inode& inode, uint64_t chunkIndex, Fid* fid) {
  AllocateFidRequest request;
  AllocateFidResponse response;
  inode.primaryFid_.Put(request.mutable_primaryfid());
  request.set_chunkindex(chunkIndex);
  request.set_checkpermsforowner(!op.client().isFuseClient_);
  request.set_evenlyspreaddata(confEvenlySpreadData);
  request.set_ipv6support(true);
  request.set_iptype(op.client().getIPType());
  const FsCall call{AllocateFidProc, "AllocateFidProc", inode.primaryFid_, true};
  int err = co_await CallFileServer(op, call, &request, &response);
  // A good status can come without a container. Such a fid must not reach the caller as a new
  // chunk, as a cid of 0 stands for a hole.
  if (err == 0 && response.fid().cid() == 0) err = op.hasBlockingRules() ? EIO : ENOENT;
  if (err != 0) {
    KTRACE(Client, Err, "AllocateFid failed, File %s, error %s(%d), primaryFid %s",
           inode.name().c_str(), STRERROR(err), err, inode.primaryFid_.Text().c_str());
    co_return err;
  }
  *fid = response.fid();
  // The reply may bring the new container's location along, which is kept for the requests that
  // follow.
  if (response.has_cinfo()) {
    op.client().cidCache_->AddContainerInfo(fid->cid, response.cinfo(), "AllocateFid");
  }
  co_return 0;
}

int FileData::GetFidMap(const Inode& inode, uint64_t start, std::vector<std::string>* hostnames,
                        std::vector<uint16_t>* ports) {
  Fid fid;
  if (int err = client().fidmap_->GetFidForOffset(inode, start, !Fidmap::IsUpdate, &fid)) {
    KTRACE(Client, Err,
           "GetFidMap failed for file %s, Could not get fid for offset %lu, err %dfor fid %s",
           inode.name().c_str(), start, err, inode.primaryFid_.Text().c_str());
    return err;
  }
  // For a hole the result is 0 and both outputs stay as the caller passed them.
  if (fid.cid == 0) return 0;
  return client().cidCache_->GetHostsPortsForCid(fid.cid, hostnames, ports, nullptr, nullptr);
}

// Turns the index into the offset of the chunk's first byte and has the Fidmap look that up; with
// chunks of 256 KiB, index 2 becomes 524288. A hole inside the file gives 0 and a fid without a
// container.
Task<int> ops::GetFidForIndex(Op& op, const Inode& inode, uint64_t index, Fid* fid) {
  const uint64_t chunkSize = inode.fattr(&KivClntFileAttr::chunkSize);
  const bool dataInPrimaryFid = inode.fattr(&KivClntFileAttr::dataInPrimaryFid);
  if (index == 0 && dataInPrimaryFid) {
    *fid = inode.primaryFid_;
    co_return 0;
  }
  // Without a chunk size each index would become offset 0. So 2 and above are refused, and 1 too
  // where index 0 already stands for the file's own fid.
  if (chunkSize == 0 && (index > 1 || (index == 1 && dataInPrimaryFid))) co_return ENOENT;
  // Keeps the product below from wrapping round. With chunks of 2^18 bytes, index 2^46 would come
  // out as offset 0 and find the first chunk.
  if (chunkSize != 0 && index > UINT64_MAX / chunkSize) co_return ENOENT;
  *fid = {};
  bool eof = false;
  const int err = co_await op.client().fidmap_->GetFidForOffset(op, inode, index * chunkSize, false,
                                                                fid, nullptr, &eof);
  // The lookup can succeed and still report that the offset is behind the end, which for an index
  // means there is no such chunk.
  co_return err == 0 && eof ? ENOENT : err;
}

// `result` is the chunk size that the file has afterwards, which need not be the one asked for, so
// the caller has to compare. It is also written after an error and then means nothing.
static Task<int> SetChunkSize(Op& op, const Fid& fid, uint64_t chunkSize, uint32_t alsoSet,
                              uint64_t* result) {
  KivClntFileAttr attr;
  attr.mask = ChunkSizeBit | alsoSet;
  attr.chunkSize = chunkSize;
  KivClntFileAttr after;
  const int err = co_await ops::SetAttr(op, fid, attr, /*perm=*/false, &after, /*flush=*/false);
  *result = after.chunkSize;
  co_return err;
}

// The fids of the file's chunks from that one on, as the server knows them; none where it fails.
static Task<int> FindChunks(Op& op, Fid file, size_t first, std::span<Fid> fids) {
  constexpr size_t kAtOnce = 64;
  bool eof = false;
  // Asks for 64 at a time, as many as the bitmap has bits: 150 chunks take requests for 64, 64 and
  // 22. If the file ends earlier the loop stops, and the entries behind keep their empty fids.
  for (size_t i = 0; i < fids.size() && !eof; i += kAtOnce) {
    uint64_t bitmap = 0;
    const std::span<Fid> part = fids.subspan(i, std::min(kAtOnce, fids.size() - i));
    const int err =
        co_await ops::FetchFidsForChunks(op, nullptr, file, first + i, part, &bitmap, &eof);
    if (err != 0) co_return err;
  }
  co_return 0;
}

// A part that is in its place is no file any more, and would be refused: an earlier call has
// imported it, or a try without an answer.
Task<int> ops::ImportFileChunks(Op& op, Inode& inode, std::span<const Fid> fids,
                                uint64_t chunkSize) {
  // A hole has no fid, and is no part that is in its place.
  if (fids.empty() || std::ranges::count(fids, Fid()) != 0) co_return EINVAL;
  const Fid& file = inode.primaryFid_;
  std::vector<Fid> chunks(fids.size());
  (void)co_await FindChunks(op, file, 0, chunks);
  uint64_t taken;
  if (int err =
          co_await SetChunkSize(op, file, chunkSize, ServerMtimeBit | ServerCtimeBit, &taken)) {
    KTRACE(Client, Err, "ImportFileChunks: SetAttr Failed for %s chunkSize %lu",
           file.Text().c_str(), chunkSize);
    co_return err;
  }
  // Offsets are divided by the chunk size to find a chunk, so parts cut for one size can't go into
  // a file that keeps another.
  if (taken != chunkSize) {
    KTRACE(Client, Err,
           "ImportFileChunks: ChunkSize mismatch for %s chunkSize %lu  attr chunkSize %lu",
           file.Text().c_str(), chunkSize, taken);
    co_return EPERM;
  }
  int err = 0;
  // Of the parts, just the last gets the chunk size set, and only while it is still a file of its
  // own.
  if (chunks.back() != fids.back()) {
    err = co_await SetChunkSize(op, fids.back(), chunkSize, 0, &taken);
  }
  if (err != 0) {
    KTRACE(Client, Err,
           "ImportFileChunks: SetChunkSize Failed for last fid %s chunkSize %lu primaryFid %s",
           fids.back().Text().c_str(), chunkSize, file.Text().c_str());
  }

  AllocateFidRequest request;
  AllocateFidResponse response;
  file.Put(request.mutable_primaryfid());
  request.set_ipv6support(true);
  const FsCall call{ImportFileChunkProc, "ImportFileChunkProc", file, true};
  // Goes from the last part to the first; the test comes before the step, so three parts are taken
  // as 2, 1, 0. An error, also one from the chunk size above, stops it. A later call then finds
  // the parts behind that place already there and skips them.
  for (size_t i = fids.size(); err == 0 && i-- > 0;) {
    if (chunks[i] == fids[i]) continue;
    fids[i].Put(request.mutable_chunkfid());
    request.set_chunkindex(i);
    err = co_await CallFileServer(op, call, &request, &response);
    // An error does not tell whether the server did the import, as the answer may have been lost.
    // So it is asked what this chunk is now, and if it is the part, the error is dropped.
    if (err != 0) (void)co_await FindChunks(op, file, i, {&chunks[i], 1});
    if (chunks[i] == fids[i]) err = 0;
    if (err != 0) {
      KTRACE(
          Client, Err,
          "ImportFileProc: Failed for pfid %s chunkFid %s chunkIdx %zu numFids %zu chunkSize %lu",
          file.Text().c_str(), fids[i].Text().c_str(), i, fids.size(), chunkSize);
    }
  }
  // Also after a failure, holes are none any more, and the size is another.
  op.client().fidmap_->ClearAllEntriesForFid(file);
  op.client().itab_->Invalidate(file, /*force=*/true);
  inode.OutdateTieredTokens();
  inode.incrVersion(0);
  // Those who have it open read up to the size that is known.
  KivClntFileAttr now;
  if (err == 0) (void)co_await GetAttr(op, file, &now);
  co_return err;
}

int FileData::FetchFidsForChunks(const Inode& inode, uint64_t chunkIndex, std::span<Fid> fids,
                                 uint64_t* bitmap) {
  Op op(client());
  return op.Wait(ops::FetchFidsForChunks(op, &inode, inode.primaryFid_, chunkIndex, fids, bitmap));
}

int FileData::AllocateFid(const Inode& inode, uint64_t chunkIndex, Fid* fid) {
  Op op(client());
  return op.Wait(ops::AllocateFid(op, inode, chunkIndex, fid));
}

int FileData::GetIdxFid(const Inode& inode, uint64_t index, Fid* fid) {
  Op op(client());
  return op.Wait(ops::GetFidForIndex(op, inode, index, fid));
}

int FileData::PunchHole(const Fid& fid, uint32_t sClusterIdx, uint32_t eClusterIdx,
                        KivClntFileAttr* attr) {
  if (eClusterIdx < sClusterIdx) return EINVAL;
  PunchHoleRequest request;
  PunchHoleResponse response;
  fid.Put(request.mutable_fid());
  request.set_start(sClusterIdx * ClusterSize);
  // The last cluster is included, so 2 to 4 are three clusters. The difference is taken in 64
  // bits, since 0 to UINT32_MAX plus one would wrap round to 0 in 32.
  request.set_length((uint64_t{eClusterIdx} - sClusterIdx + 1) * ClusterSize);
  request.set_disize(0);
  request.set_tillend(false);
  request.set_updatesize(false);
  const int err =
      CallFileServer(client(), {PunchHoleProc, "PunchHoleProc", fid, true}, &request, &response);
  // Raised before the error is looked at, as a call that failed may still have freed the clusters.
  ++client().tierEpoch_;  // a chunk's fid does not tell whose it is
  if (err != 0) {
    KTRACE(Client, Err, "In punchhole %s err %d", fid.Text().c_str(), err);
    return err;
  }
  GetAttrFromMsg(response.attr(), attr);
  return 0;
}

}  // namespace kivo::fs
