// Where the bytes of a fid lie, and what has to be fetched for a range of them. Nothing here waits.
//
// A cluster that was purged from the file servers is stored as a VCD: its blocks back to back, each
// compressed or not. The VCD lies in one or two fragments of the tier's own files, the backend.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/fid.h"
#include "fs/client/fileclient/cc/inode/inode.h"

namespace kivo::fs {

class ScanFileClustersResponse;
namespace tirngateway {
class GetVcdLocationsResponse;
}

inline constexpr uint32_t kBlocksPerCluster = ClusterSize / BlockSize;
// Clusters are asked about in runs, which begin at multiples of their size.
inline constexpr uint32_t kClustersPerRun = 64;
inline constexpr uint64_t kRunSize = kClustersPerRun * ClusterSize;

// What lets one user read the purged clusters that one scan has listed. Times are in milliseconds.
struct ScanTokens {
  std::string vcdToken;
  uint64_t tokenExpiryTime = 0;
  std::vector<std::string> accessTokens;  // for fragments
  uint64_t accessTokenExpiryTime = 0;
  bool isQuonDirectRead = false;  // the gateway was not asked: the one access token is empty
};

struct StripeletTokenFrag {
  Fid fid;
  uint32_t length = 0;
  uint64_t offset = 0;
  const std::string* token = nullptr;
};

struct VcdId {
  uint64_t cycleid = 0;
  uint64_t seqnum = 0;
  uint32_t localext = 0;
  bool hasLocalext = false;
};

struct ClusterDesc {
  enum Kind : uint8_t {
    kHole,
    kLocal,   // on the file servers
    kStored,  // in the tier; all that follows is for these
    kLost,    // its VCD is corrupt
  };
  uint32_t StoredLength(uint32_t block) const { return clen[block] ? clen[block] : BlockSize; }

  Kind kind = kHole;
  uint8_t ctype = 0;
  uint8_t numBlocks = 0;  // the others are holes
  uint8_t numFrags = 0;
  std::array<uint16_t, kBlocksPerCluster> clen{};  // 0: not compressed
  std::array<uint32_t, kBlocksPerCluster> crc{};   // of the stored bytes
  VcdId lvcdid;
  std::array<StripeletTokenFrag, 2> frags;
  const ScanTokens* scan = nullptr;
};

// Built from one scan or more; then it never changes, and any number of readers share it.
class ClusterRun {
 public:
  explicit ClusterRun(uint64_t base) : base_(base), next_(base) {}
  ClusterRun(const ClusterRun&) = delete;

  // ---- Building. What makes no sense gives EPROTO.

  // The cluster from which to scan; `end` when all is known.
  uint64_t next() const { return next_; }
  uint64_t end() const { return base_ + kClustersPerRun; }
  // Checks the reply to that scan, and tells whether its clusters need locations.
  [[nodiscard]] int Check(const ScanFileClustersResponse& scan, bool* hasPurged) const;
  // Takes over a reply that was checked.
  [[nodiscard]] int Add(const ScanFileClustersResponse& scan,
                        const tirngateway::GetVcdLocationsResponse& locations, bool isDirect);

  // ---- Using

  const ClusterDesc& at(uint64_t clusterIdx) const { return clusters_[clusterIdx - base_]; }
  // When the first of its tokens expires, in milliseconds.
  uint64_t expiryTime() const { return expiryTime_; }

 private:
  void Finish(const ScanFileClustersResponse& lastScan);

  const uint64_t base_;
  uint64_t next_;
  uint64_t expiryTime_ = UINT64_MAX;
  std::array<ClusterDesc, kClustersPerRun> clusters_;
  std::deque<ScanTokens> scans_;  // the clusters point into them
};

// What a read wants of one cluster. It points into the run.
struct StripeletTokenParam {
  const ClusterDesc* cluster;
  uint64_t clusterIdx;
  uint32_t clusterOff;  // of the first byte wanted
  uint32_t length;
  uint32_t at;  // the place of these bytes in the result

  // The stored blocks that hold them, and where these lie in the VCD.
  uint32_t startBlockIdx = 0;
  uint32_t numBlocks = 0;
  uint32_t startOffset = 0;
  uint32_t totalLength = 0;
  uint32_t fragLength = 0;  // of that, what the fragments hold. The rest was never written.
  uint32_t storedAt = 0;    // their place among the stored bytes of all tokens
  uint32_t numFrags = 0;
  std::array<StripeletTokenFrag, 2> frags = {};

  bool done = false;  // its bytes are in their place, and good
};

// A token for each cluster of a range that lies within the run.
std::vector<StripeletTokenParam> PlanTokens(const ClusterRun& run, uint64_t offset,
                                            uint32_t length);

// Stored bytes that one request can fetch.
struct FragRange {
  StripeletTokenFrag frag;
  const ClusterDesc* cluster = nullptr;  // with which it begins,
  uint32_t vcdOffset = 0;                // and where in its VCD
  uint32_t storedAt = 0;
  uint32_t firstToken = 0;
  uint32_t lastToken = 0;
};

// The fragments of the tokens that are not done, those that continue one another as one.
std::vector<FragRange> TieredTokenMerge(std::span<const StripeletTokenParam> tokens);

// Counts the first cluster of a file as a chunk of its own, number 0.
inline uint32_t TieredChunkIndex(uint64_t chunkSize, uint64_t offset) {
  return chunkSize == 0 || offset < ClusterSize ? 0 : offset / chunkSize + 1;
}

}  // namespace kivo::fs
