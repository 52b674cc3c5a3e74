/*
 * Turns replies about a file's clusters into a ClusterRun, and a byte range of that run into the
 * stored bytes to fetch. While the run is incomplete, each reply goes through Check and then Add,
 * which moves next() on; on reaching end(), Finish settles what a run without purged clusters
 * counts as and how long it lasts. PlanTokens then cuts a range into one token per cluster, and
 * TieredTokenMerge joins neighbouring fragments of these tokens into larger requests. Clusters,
 * tokens and ranges hold bare pointers into the run, so it has to outlive them.
 */
#include "fs/client/fileclient/cc/tier/token.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/compress/compress.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/tirngateway.pb.h"

namespace kivo::fs {
namespace {

using ScannedCluster = ScanFileClustersResponse::Cluster;

// Expects a cluster without blocks, since numBlocks serves as the index. A compressed block of
// length 0 is refused because a clen of 0 marks a block that is stored uncompressed.
int TakeBlocks(const ScannedCluster& from, ClusterDesc* to) {
  if (from.brep_size() > static_cast<int>(kBlocksPerCluster)) return EPROTO;
  to->ctype = from.has_ctype() ? static_cast<uint8_t>(from.ctype()) : uint8_t{CompressionType::LZF};
  to->lvcdid = {from.lvcdid().cycleid(), from.lvcdid().seqnum(), from.lvcdid().localext(),
                from.lvcdid().has_localext()};
  for (const ScannedCluster::BlockRep& block : from.brep()) {
    if (block.compressed() && (block.clen() == 0 || block.clen() > BlockSize)) return EPROTO;
    to->clen[to->numBlocks] = block.compressed() ? block.clen() : 0;
    to->crc[to->numBlocks++] = block.crc();
  }
  return 0;
}

int TakeFragment(const tirngateway::VcdLocationFragment& from, ClusterDesc* to) {
  const std::vector<std::string>& tokens = to->scan->accessTokens;
  // The index is checked against the tokens of the cluster's own scan, so `scan` must be set
  // before. With the offset at most INT64_MAX, adding a 32-bit length later can't wrap. The
  // fragment keeps the token's address, so the list must not change size afterwards.
  if (from.tokenidx() >= tokens.size() || from.offset() > INT64_MAX) return EPROTO;
  to->frags[to->numFrags++] = {from.fid(), from.length(), from.offset(), &tokens[from.tokenidx()]};
  return 0;
}

// Finds the blocks that hold what is wanted, and the parts of the fragments that hold those.
void FillTokenParamFragInfo(StripeletTokenParam* token) {
  const ClusterDesc& cluster = *token->cluster;
  token->startBlockIdx = token->clusterOff / BlockSize;
  // Rounds the end up to whole blocks and cuts it at the last block there is. Bytes from 1.5 to
  // 3.2 blocks into the cluster give startBlockIdx 1 and endBlock 4, so 3 blocks.
  const uint32_t endBlock = std::min<uint32_t>(
      cluster.numBlocks, (token->clusterOff + token->length + BlockSize - 1) / BlockSize);
  // Only the hole behind the last block is wanted: the counts stay 0 and nothing is fetched.
  if (endBlock <= token->startBlockIdx) return;
  token->numBlocks = endBlock - token->startBlockIdx;
  // Stored blocks vary in length, so the start can only be found by adding up those ahead of it.
  // Stored lengths 3000, 4000 and 5000 with startBlockIdx 1 give startOffset 3000 and totalLength
  // 9000.
  for (uint32_t block = 0; block < endBlock; ++block) {
    (block < token->startBlockIdx ? token->startOffset : token->totalLength) +=
        cluster.StoredLength(block);
  }

  uint32_t skip = token->startOffset;
  // Works on copies, so the shared cluster stays as it is. To skip 3000 and take 9000 from
  // fragments of 5000 and 10000 bytes, the first gives its last 2000 and the second its first
  // 7000.
  for (StripeletTokenFrag frag : std::span(cluster.frags).first(cluster.numFrags)) {
    const uint32_t skipped = std::min(skip, frag.length);
    skip -= skipped;
    frag.offset += skipped;
    frag.length = std::min(frag.length - skipped, token->totalLength - token->fragLength);
    if (frag.length == 0) continue;
    token->fragLength += frag.length;
    token->frags[token->numFrags++] = frag;
  }
}

bool Continues(const FragRange& range, const FragRange& next) {
  if (range.frag.fid != next.frag.fid ||
      range.frag.offset + range.frag.length != next.frag.offset ||
      range.storedAt + range.frag.length != next.storedAt ||
      range.cluster->scan != next.cluster->scan) {
    return false;
  }
  // Tokens are compared as text, since equal ones may sit at different places in the list.
  if (!range.cluster->scan->isQuonDirectRead) return *range.frag.token == *next.frag.token;
  // The gateway would be asked for it by its VCD.
  const VcdId &first = range.cluster->lvcdid, &second = next.cluster->lvcdid;
  return first.cycleid == second.cycleid && first.seqnum == second.seqnum;
}

}  // namespace

int ClusterRun::Check(const ScanFileClustersResponse& scan, bool* hasPurged) const {
  *hasPurged = false;
  // The indices must rise strictly from next(), which lets Add fill each cluster at most once.
  // Clusters behind the run are allowed, but don't count as purged here.
  uint64_t least = next_;
  for (const ScannedCluster& cluster : scan.clusters()) {
    if (cluster.idx() < least || cluster.idx() > UINT32_MAX) return EPROTO;
    least = cluster.idx() + 1;
    *hasPurged |= cluster.purged() && cluster.idx() < end();
  }
  return 0;
}

int ClusterRun::Add(const ScanFileClustersResponse& scan,
                    const tirngateway::GetVcdLocationsResponse& locations, bool isDirect) {
  ScanTokens* tokens = nullptr;
  int located = 0;
  // Locations come in the order of the purged clusters, without an index. If clusters 5, 6 and 8
  // are listed and 5 is local, 6 takes the first location and 8 the second; 7 is not listed and
  // stays a hole.
  for (const ScannedCluster& from : scan.clusters()) {
    next_ = std::min(from.idx() + 1, end());
    if (from.idx() >= end()) break;
    ClusterDesc& to = clusters_[from.idx() - base_];
    if (!from.purged()) {
      if (!from.brep().empty()) to.kind = ClusterDesc::kLocal;
      continue;
    }
    // Made at the first purged cluster, so a scan without any leaves scans_ alone, which Finish
    // relies on. A deque doesn't move its elements when it grows at the end, so pointers from
    // earlier scans stay good.
    if (!tokens) {
      const auto& access = locations.stripeletaccesstokens();
      tokens = &scans_.emplace_back(ScanTokens{scan.vcdlocationtoken(),
                                               scan.vcdtokenexpirytime(),
                                               {access.begin(), access.end()},
                                               locations.accesstokenexpirytime(),
                                               isDirect});
      if (isDirect) tokens->accessTokens.resize(1);
      expiryTime_ = std::min({expiryTime_, tokens->tokenExpiryTime,
                              isDirect ? UINT64_MAX : tokens->accessTokenExpiryTime});
    }
    if (located == locations.vcdlocationinfo_size()) return EPROTO;
    const tirngateway::VcdLocationInfo& location = locations.vcdlocationinfo(located++);
    to.kind = location.isvcdcorrupted() ? ClusterDesc::kLost : ClusterDesc::kStored;
    // A corrupt VCD has used up its location all the same, or the later clusters would get the
    // wrong ones.
    if (location.isvcdcorrupted()) continue;
    to.scan = tokens;
    int err = TakeBlocks(from, &to);
    if (err == 0 && location.has_firstfrag()) err = TakeFragment(location.firstfrag(), &to);
    if (err == 0 && location.has_lastfrag()) err = TakeFragment(location.lastfrag(), &to);
    if (err != 0) return err;
  }
  if (scan.hasmore() && scan.clusters().empty()) {
    // The run ends with a hole and the file goes on behind it, or else the server did not get
    // that far. It tells these apart when it is asked for the bytes.
    for (; next_ != end(); ++next_) clusters_[next_ - base_].kind = ClusterDesc::kLocal;
  }
  // Without more to come, whatever was not listed up to the end is a hole.
  if (!scan.hasmore()) next_ = end();
  if (next_ == end()) Finish(scan);
  return 0;
}

// A run with nothing in the tier is read from the file server, holes and all. So it can't grow
// old: the server tells when some of it has been purged.
void ClusterRun::Finish(const ScanFileClustersResponse& lastScan) {
  if (!scans_.empty()) return;
  // No scan left tokens, so there are only holes and local clusters. If all are holes they stay
  // so, but only until the token of the last scan expires; otherwise the holes become local and
  // expiryTime_ stays at its maximum.
  if (std::ranges::count(clusters_, ClusterDesc::kLocal, &ClusterDesc::kind) == 0) {
    expiryTime_ = lastScan.vcdtokenexpirytime();
    return;
  }
  for (ClusterDesc& cluster : clusters_) cluster.kind = ClusterDesc::kLocal;
}

std::vector<StripeletTokenParam> PlanTokens(const ClusterRun& run, uint64_t offset,
                                            uint32_t length) {
  std::vector<StripeletTokenParam> tokens;
  tokens.reserve((offset % ClusterSize + length + ClusterSize - 1) / ClusterSize);
  // For a range that starts half a cluster in and is two clusters long, this makes three tokens,
  // of a half, a whole and a half cluster. Places among the stored bytes advance by totalLength,
  // not fragLength, so bytes the fragments lack still have their room.
  for (uint32_t at = 0, storedAt = 0; at < length;) {
    const uint64_t clusterIdx = (offset + at) / ClusterSize;
    const uint32_t clusterOff = (offset + at) % ClusterSize;
    const uint32_t size = std::min<uint32_t>(length - at, ClusterSize - clusterOff);
    tokens.push_back({&run.at(clusterIdx), clusterIdx, clusterOff, size, at});
    StripeletTokenParam& token = tokens.back();
    if (token.cluster->kind == ClusterDesc::kStored) FillTokenParamFragInfo(&token);
    token.storedAt = storedAt;
    storedAt += token.totalLength;
    at += size;
  }
  return tokens;
}

std::vector<FragRange> TieredTokenMerge(std::span<const StripeletTokenParam> tokens) {
  std::vector<FragRange> ranges;
  for (uint32_t i = 0; i < tokens.size(); ++i) {
    const StripeletTokenParam& token = tokens[i];
    if (token.done) continue;
    uint32_t before = 0;
    for (const StripeletTokenFrag& frag : std::span(token.frags).first(token.numFrags)) {
      // With startOffset 3000, storedAt 20000 and fragments of 2000 and 7000 bytes, the second
      // begins at 5000 in the VCD and at 22000 among the stored bytes.
      const FragRange next{
          frag, token.cluster, token.startOffset + before, token.storedAt + before, i, i};
      // Only the last range can grow, and it keeps the cluster and the VCD offset with which it
      // began. Stored bytes of a done token leave a gap in storedAt, so no range reaches across
      // them.
      if (!ranges.empty() && Continues(ranges.back(), next)) {
        ranges.back().frag.length += frag.length;
        ranges.back().lastToken = i;
      } else {
        ranges.push_back(next);
      }
      before += frag.length;
    }
  }
  return ranges;
}

}  // namespace kivo::fs
