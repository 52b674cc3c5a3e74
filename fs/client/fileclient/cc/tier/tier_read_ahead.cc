// Fetches tokens ahead of a sequential reader, and has the servers get the data ready. No byte
// comes to the client, and no failure to the reader.
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/tier/ops.h"
#include "fs/client/fileclient/cc/tier/tier_state.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {
namespace {

constexpr uint64_t kMaxPiece = 32 << 20;

// The work's fid holds the stored bytes itself, so no tokens are fetched. The length fits 32 bits
// because TieredReadAhead cuts work into pieces of at most kMaxPiece.
Task<int> TieredStripeletAdvise(Op& op, TieredChunk chunk, RAWork work) {
  const FragRange range{.frag = {work.fid, static_cast<uint32_t>(work.length), work.offset}};
  return ops::TieredFragAdvise(op, chunk, range);
}

// Takes its share of the state by value: the reader doesn't wait for this, so the file may be
// closed first, and chunk holds only a bare pointer.
Task<int> TieredDoReadAhead(Op& op, std::shared_ptr<TierState> state, RAWork work) {
  const TieredChunk chunk{state.get(), work.fid, work.ecStripeletSize};
  const auto isOver = [&] { return state->closed || op.client().closeInProgress; };
  if (isOver()) co_return 0;
  if (work.isStripelet) co_return co_await TieredStripeletAdvise(op, chunk, work);
  while (work.length > 0 && !isOver()) {
    // A run covers kRunSize bytes, so each round stops at the next multiple of it; a range that
    // crosses one boundary takes two rounds.
    const uint64_t length = std::min(work.length, kRunSize - work.offset % kRunSize);
    std::shared_ptr<const ClusterRun> run;
    if (int err = co_await ops::FetchTieredTokens(op, chunk, work.offset, &run)) {
      KTRACE(Inode, Debug, "RA:FetchTieredTokens failed for fid %s offset %lu err %d",
             work.fid.Text().c_str(), work.offset, err);
      co_return err;
    }
    std::vector<FragRange> ranges;
    if (!work.tokensOnly) ranges = TieredTokenMerge(PlanTokens(*run, work.offset, length));
    for (const FragRange& range : ranges) {
      if (isOver()) break;
      // The advice itself may find the container offline.
      (void)co_await ops::TieredFragAdvise(op, chunk, range);
      if (!state->offline.IsContainerOffline(range.frag.fid.cid)) continue;
      (void)co_await ops::TieredObjectRA(op, work.fid, range);
    }
    work.offset += length;
    work.length -= length;
  }
  co_return 0;
}

// Starts what lies in this chunk of the range, and the rest in the next.
Task<int> IssueTierReadAhead(Op& op, Inode& inode, TieredChunk chunk, uint32_t chunkIndex,
                             RAState::Range range, bool tokensOnly) {
  const uint64_t fileSize = inode.fileSize();
  const uint64_t chunkSize = inode.fattr(&KivClntFileAttr::chunkSize);
  // Offsets count from the chunk's start. Index 0 is the first cluster, and index 1 starts at 0
  // too; with chunks of 256 MiB, index 3 starts at 512 MiB.
  const uint64_t start = chunkIndex == 0 ? 0 : (chunkIndex - 1) * chunkSize;
  if (start + range.offset >= fileSize) co_return 0;
  const uint64_t end = std::min(range.offset + range.length, fileSize - start);
  const uint64_t chunkEnd = chunkSize == 0 ? end : chunkIndex == 0 ? ClusterSize : chunkSize;
  if (range.offset < chunkEnd) {
    ops::TieredReadAhead(op, inode,
                         {chunk.fid, range.offset, std::min(end, chunkEnd) - range.offset,
                          chunk.ecStripeletSize, tokensOnly});
  }
  if (end <= chunkEnd || chunkIndex == 0 || inode.openedWithFileletFid_) co_return 0;

  // With a chunk of 256 MiB and a range of 16 MiB at 250 MiB, 6 MiB were started above and 10 MiB
  // remain for the next chunk.
  const uint64_t rest = std::min(end - std::max(chunkEnd, range.offset), chunkSize);
  {
    std::lock_guard lock(chunk.state->raLock);
    // Claimed before the lookup, so that of several readers only one starts the next chunk. The
    // lock is released before anything is awaited.
    if (!chunk.state->raState.CarryOver(rest, tokensOnly)) co_return 0;
  }
  Fid next;
  const int err =
      co_await op.client().fidmap_->GetFidForOffset(op, inode, start + chunkSize, false, &next);
  if (err == 0 && next.cid != 0)
    ops::TieredReadAhead(op, inode, {next, 0, rest, chunk.ecStripeletSize});
  co_return err;
}

}  // namespace

void ops::TieredReadAhead(Op& op, Inode& inode, RAWork work) {
  // A negative maxRAThreads turns this off for blocking reads only; those that call back read
  // ahead regardless.
  if (op.hasBlockingRules() && ClientSettings().maxRAThreads < 0) return;
  CredentialsMsg creds;
  if (op.AddCredentials(&creds) != 0) return;  // the read fails by itself
  const std::shared_ptr<TierState> state = TierState::Of(inode);
  // In the step of the loop, work.length is the size of the piece just started: 80 MiB go out as
  // 32, 32 and 16.
  for (uint64_t left = work.length; left > 0; left -= work.length, work.offset += work.length) {
    work.length = std::min(left, kMaxPiece);
    Op* piece = new Op(op.client(), &creds);
    piece->Start(QueueOf(work.fid), TieredDoReadAhead(*piece, state, work), &Op::Delete, piece,
                 {.postFirst = true,
                  .asIfWaiting = op.hasBlockingRules(),
                  .stop = &op.client().closeInProgress});
  }
}

Task<int> ops::UpdateTierReadAhead(Op& op, Inode& inode, TieredChunk chunk, uint32_t chunkIndex,
                                   uint64_t offset, uint64_t length) {
  if (inode.fattr(&KivClntFileAttr::fileType) != FTRegular) co_return 0;
  std::optional<RAState::Range> tokens, advice;
  {
    // Tracking and both questions share one lock, since another reader's TrackRead in between
    // would reset the marks. It is released before the first await.
    std::lock_guard lock(chunk.state->raLock);
    RAState& detector = chunk.state->raState;
    detector.TrackRead(chunkIndex, offset, length);
    tokens = detector.GetTokenRAParams();
    advice = detector.GetAdviseRAParams();
  }
  if (tokens) (void)co_await IssueTierReadAhead(op, inode, chunk, chunkIndex, *tokens, true);
  if (advice) (void)co_await IssueTierReadAhead(op, inode, chunk, chunkIndex, *advice, false);
  co_return 0;
}

}  // namespace kivo::fs
