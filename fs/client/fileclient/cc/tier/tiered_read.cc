// Reads a file whose clusters lie in a tier, on the file servers, or nowhere.
#include <bitset>
#include <cerrno>
#include <climits>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/data/chunk_range.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/tier/blocks.h"
#include "fs/client/fileclient/cc/tier/ops.h"
#include "fs/client/fileclient/cc/tier/tier_state.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr int kErrCannotRebuild = 10033;  // too few containers of a stripe are there just now
constexpr int kMaxStaleTries = 3;

// The ways to stored bytes, in the order in which they are tried.
enum ReadState { Clean, BackendCrc, GW, GWCrc, Error };
enum Source { kBackend, kGatewayObject, kGatewayVcd };
constexpr struct Strategy {
  Source from;
  bool checkCrc;  // beside the checksums of the stored blocks, which always count
  bool ecOnly;
} kStrategies[] = {{kBackend, false, false},
                   {kBackend, true, false},
                   {kGatewayObject, false, true},
                   {kGatewayVcd, true, false}};

// Reads a range of one fid that lies within one run. No cluster that is good is fetched again.
class ChunkRead {
 public:
  // The file goes on for `sureLength` bytes at least, also where the file server has no more.
  ChunkRead(Inode& inode, const TieredChunk& chunk, bool isECTier, uint64_t offset,
            std::span<const iovec> buffers, uint64_t sureLength, const ReadOptions& options)
      : inode_(inode),
        chunk_(chunk),
        isECTier_(isECTier),
        offset_(offset),
        buffers_(buffers),
        sureLength_(sureLength),
        options_(options),
        count_(SizeOf(buffers)) {}

  // EFAULT when the file is no longer what the client knows of it.
  Task<int> TieredChunkRead(Op& op) {
    const uint32_t length = count_;
    // The tier may take one cluster after the other, and then refuse the token for each.
    int purges = (offset_ % ClusterSize + length + ClusterSize - 1) / ClusterSize + 1;
    int refusals = purges;
    while (true) {
      if (int err = co_await ops::FetchTieredTokens(op, chunk_, offset_, &run_)) co_return err;
      inode_.isOffloaded_ = true;
      const std::vector<StripeletTokenParam> before =
          std::exchange(tokens_, PlanTokens(*run_, offset_, length));
      for (size_t i = 0; i < before.size(); ++i) tokens_[i].done = before[i].done;
      TieredBlocks blocks(buffers_, tokens_);
      blocks_ = &blocks;

      bool isRefused = false;
      int err = co_await ReadOthers(op);
      if (err == kErrTieredVolume) {
        TieredTokenInvalidate(op);
        if (purges-- <= 0) co_return EFAULT;
        tokens_.clear();
        continue;
      }
      if (err == 0) err = co_await ReadStored(op, refusals-- > 0 ? &isRefused : nullptr);
      if (err == EFAULT) TieredTokenInvalidate(op);
      if (err == 0) chunk_.state->tokens.CountServed(op, chunk_.fid, offset_ / ClusterSize, length);
      if (!isRefused) co_return err;
    }
  }

  // Less than was asked for when the file server's bytes end before.
  uint32_t count() const { return count_; }

 private:
  void TieredTokenInvalidate(const Op& op) {
    chunk_.state->tokens.InvalidateStripeletToken(op, chunk_.fid, offset_ / ClusterSize, *run_);
  }

  // All clusters but those that the tier has.
  Task<int> ReadOthers(Op& op) {
    for (size_t i = 0; i < tokens_.size(); ++i) {
      StripeletTokenParam& token = tokens_[i];
      const ClusterDesc::Kind kind = token.cluster->kind;
      if (token.done || kind == ClusterDesc::kStored) continue;
      if (kind == ClusterDesc::kLost) {
        KTRACE(Client, Err, "The VCD of cluster %lu of fid %s is corrupt", token.clusterIdx,
               chunk_.fid.Text().c_str());
        co_return EIO;
      }
      uint32_t length = 0;
      for (size_t j = i; j < tokens_.size() && !tokens_[j].done && tokens_[j].cluster->kind == kind;
           ++j) {
        length += tokens_[j].length;
        tokens_[j].done = true;
      }
      const std::span<const iovec> into = blocks_->Result(token.at, length);
      if (kind == ClusterDesc::kHole) {
        TieredHoleRead(into);
        continue;
      }
      const FidRead read{.fid = chunk_.fid,
                         .offset = offset_ + token.at,
                         .inode = &inode_,
                         .options = {.localBytes = options_.localBytes,
                                     .forceRemote = options_.forceRemote,
                                     .forceSoftMount = options_.forceSoftMount}};
      const int got = co_await ops::ReadFid(op, read, into);
      if (got < 0) co_return got == -ESTALE ? EFAULT : -got;
      const uint32_t end = token.at + length;
      const uint32_t arrived = token.at + got;
      const uint32_t sure = std::clamp<uint64_t>(sureLength_, arrived, end);
      if (arrived < sure) TieredHoleRead(blocks_->Result(arrived, sure - arrived));
      if (sure < end) {
        count_ = sure;
        for (StripeletTokenParam& behind : std::span(tokens_).subspan(i)) behind.done = true;
      }
    }
    co_return 0;
  }

  // Goes through the strategies. With `isRefused`, it is for the caller to get new tokens.
  Task<int> ReadStored(Op& op, bool* isRefused) {
    for (int state = Clean; state != Error;) {
      const Strategy& strategy = kStrategies[state];
      if (strategy.ecOnly && !isECTier_) {
        ++state;
        continue;
      }
      const int err = co_await TieredDataRead(op, strategy);
      if (err == 0 || err == EFAULT || op.IsStopped()) co_return err;
      KTRACE(Client, Debug, "TieredChunkRead: TieredDataRead failed! state %d err %d", state, err);
      if (err == EACCES) TieredTokenInvalidate(op);
      if (err == EACCES && isRefused) {
        *isRefused = true;
        co_return err;
      }
      const int seconds = err == kErrCannotRebuild && state >= GW ? BackOffSecs(op.client()) : 0;
      if (seconds > 0) {
        (void)co_await Delay(op, std::chrono::seconds(seconds));
        state = BackendCrc;
      } else {
        state = err == ENODEV && state == Clean ? GW : state + 1;
      }
    }
    co_return EIO;
  }

  // Fetches and checks the tokens that are not done. Of several errors a refusal counts, else the
  // last.
  Task<int> TieredDataRead(Op& op, Strategy strategy) {
    std::bitset<kClustersPerRun> failed;
    int result = 0;
    if (strategy.from == kGatewayVcd) {
      for (size_t i = 0; i < tokens_.size(); ++i) {
        const StripeletTokenParam& token = tokens_[i];
        if (token.done || token.fragLength == 0) continue;
        if (result == 0) {
          result = co_await ops::TieredVcdRead(op, chunk_.fid, token,
                                               blocks_->Stored(token.storedAt, token.fragLength));
        }
        failed[i] = result != 0;
      }
    } else {
      const std::vector<FragRange> ranges = TieredTokenMerge(tokens_);
      for (const FragRange& range : ranges) {
        const std::span<const iovec> into = blocks_->Stored(range.storedAt, range.frag.length);
        int err;
        if (strategy.from == kBackend) {
          err = co_await ops::TieredFragRead(op, chunk_, range, strategy.checkCrc, into);
        } else {
          err = co_await ops::TieredObjectRead(op, chunk_.fid, range, into);
        }
        if (err == 0) continue;
        if (err == EFAULT) co_return err;
        for (size_t i = range.firstToken; i <= range.lastToken; ++i) failed[i] = true;
        if (result != EACCES) result = err;
      }
    }
    (void)co_await GoAside(op);  // blocks may have to be expanded
    for (size_t i = 0; i < tokens_.size(); ++i) {
      StripeletTokenParam& token = tokens_[i];
      if (token.done || failed[i]) continue;
      token.done = blocks_->TieredDataProcess(token);
      if (!token.done && result == 0) result = EIO;
    }
    co_return result;
  }

  // How long to wait for containers to come back; 0: no longer.
  int BackOffSecs(const KivClient& client) {
    if (numTries_ == 0) {
      KTRACE(Client, Err,
             "EC backend read failed as sufficient num of containers are unavailable for rebuild, "
             "fid %s, retrying ..",
             chunk_.fid.Text().c_str());
    }
    const bool hardMount = client.isHardMount();
    numTries_ = std::min(numTries_ + 1, 9);
    if (client.closeInProgress || (!hardMount && numTries_ >= 3)) return 0;
    KTRACE(Client, Info, "Backoff in function %s at %d numTries %d hardMount %d", "BackOffSecs",
           __LINE__, numTries_, hardMount);
    return DivaBackoffSecs(numTries_, hardMount);
  }

  Inode& inode_;
  const TieredChunk chunk_;
  const bool isECTier_;
  const uint64_t offset_;
  const std::span<const iovec> buffers_;
  const uint64_t sureLength_;
  const ReadOptions& options_;

  std::shared_ptr<const ClusterRun> run_;
  std::vector<StripeletTokenParam> tokens_;  // point into the run
  TieredBlocks* blocks_ = nullptr;           // of these tokens
  uint32_t count_;
  int numTries_ = 0;
};

// Reads on from *done, which grows, until the buffers are full or the file ends.
Task<int> ReadPieces(Op& op, Inode& inode, uint64_t startOff, std::span<const iovec> buffers,
                     const ReadOptions& options, uint64_t* done) {
  const uint64_t fileSize = inode.fileSize();
  const uint64_t chunkSize = inode.fattr(&KivClntFileAttr::chunkSize);
  const bool dataInPrimaryFid = inode.fattr(&KivClntFileAttr::dataInPrimaryFid);
  const uint64_t wanted = SizeOf(buffers);
  const uint64_t length = startOff < fileSize ? std::min(wanted, fileSize - startOff) : 0;
  const std::shared_ptr<TierState> state = TierState::Of(inode);

  uint64_t sureEnd = 0;  // up to there the file goes on, also where a chunk's server has no more

  IOVHandler whole;
  whole.Init(buffers, wanted);
  std::vector<iovec> vecs(buffers.size());
  while (*done < length) {
    const uint64_t at = startOff + *done;
    ChunkPiece piece = NextPiece(chunkSize, dataInPrimaryFid, at, length - *done);
    piece.length = std::min(piece.length, kRunSize - piece.offset % kRunSize);
    int used = 0;
    if (int err = whole.Map(*done, piece.length, vecs, &used)) co_return err;
    const std::span<const iovec> part = std::span(vecs).first(used);

    TieredChunk chunk{
        .state = state.get(), .fid = inode.primaryFid_, .encrypt = inode.IsWireSecurityEnabled()};
    bool pastEnd = false;
    if (!options.readFromFid) {
      if (int err = co_await op.client().fidmap_->GetFidForOffset(op, inode, at, false, &chunk.fid,
                                                                  options.hint, &pastEnd)) {
        co_return err;
      }
    }
    if (pastEnd) break;
    if (chunk.fid.cid == 0) {
      TieredHoleRead(part);
      *done += piece.length;
      continue;
    }
    bool isECTier = false;
    if (int err = co_await ops::GetECProps(op, chunk.fid, &isECTier, &chunk.ecStripeletSize))
      co_return err;
    (void)co_await ops::UpdateTierReadAhead(op, inode, chunk, TieredChunkIndex(chunkSize, at),
                                            piece.offset, piece.length);
    ChunkRead read(inode, chunk, isECTier, piece.offset, part, std::max(sureEnd, at) - at, options);
    if (int err = co_await read.TieredChunkRead(op)) co_return err;
    *done += read.count();
    if (read.count() == piece.length) continue;
    if (options.readFromFid) break;
    const uint64_t from = startOff + *done;
    if (int err = co_await ops::FindSureEnd(op, inode, from, startOff + length - 1, &sureEnd))
      co_return err;
    if (from >= sureEnd) break;
  }
  co_return 0;
}

// The file may have another size, and its chunk another fid.
Task<int> HandleEFaultError(Op& op, Inode& inode, uint64_t at, SecondaryFid* hint) {
  KivClient& client = op.client();
  client.fidmap_->ClearEntryForOffset(inode, at);
  if (hint) *hint = {};
  inode.lastAtimeUpdateChecked_ = 0;
  KivClntFileAttr attr;
  const GetAttrOptions options{.forceSoftMount = true, .skipCacheRead = true};
  co_return co_await ops::GetAttr(op, inode.primaryFid_, &attr, options);
}

}  // namespace

Task<int> Tiering::ReadTiered(Op& op, Inode& inode, uint64_t startOff,
                              std::span<const iovec> buffers, uint64_t done, bool* eof,
                              ReadOptions options) {
  *eof = false;
  const uint64_t wanted = SizeOf(buffers);
  if (wanted > INT_MAX) co_return -EINVAL;
  if (op.client().isFuseClient_ && startOff + wanted > inode.fileSize()) {
    // The daemon may know already that another client has made the file longer.
    KivClntFileAttr attr;
    const GetAttrOptions fromServer{.skipCacheRead = true};
    const int err = co_await ops::GetAttr(op, inode.primaryFid_, &attr, fromServer);
    if (err != 0) co_return -PositiveCode(err);
  }
  for (int numTries = 1;; ++numTries) {
    const uint64_t before = done;
    int err = co_await ReadPieces(op, inode, startOff, buffers, options, &done);
    if (err == 0) break;
    if (op.IsStopped()) co_return -ECANCELED;
    if (err == EFAULT || err == ESTALE) {
      if (done != before) numTries = 1;  // each run of a long read may have moved
      const int failure = co_await HandleEFaultError(op, inode, startOff + done, options.hint);
      if (failure == 0 && numTries < kMaxStaleTries) continue;
      if (failure != 0) err = failure;
    }
    KTRACE(Client, Err, "%s Failed for file %s, off %lu len %lu err %d",
           op.waits() ? "TieredReadRPC" : "TieredReadDone", inode.name().c_str(), startOff + done,
           wanted, -PositiveCode(err));
    co_return -PositiveCode(err);
  }
  *eof = done < wanted;
  clientStats.load()->client.yormReadSize += done;
  co_return static_cast<int>(done);
}

}  // namespace kivo::fs
