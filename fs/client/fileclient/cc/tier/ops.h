// The steps of a tiered read, as tasks (base/op.h). They give 0 or an error.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/tier/token.h"

namespace kivo::fs {

class Inode;
class TierState;
struct DirectReader;
struct VolumeEntry;

// All that differs between a read that waits and one that calls back.
struct TierForm {
  bool isFileOp;         // what the scan for tokens says of itself
  int locationRequests;  // at most, while the gateway says "again"
  int fills;             // of an entry, at most, while they end with ESTALE
  bool looksUpDirectly;  // where the volume allows it
};
inline const TierForm& FormOf(const Op& op) {
  static constexpr TierForm kBlocking{false, 5, 3, false};
  static constexpr TierForm kCallback{true, 6, 4, true};
  return op.hasBlockingRules() ? kBlocking : kCallback;
}

// One fid of a file, for as long as something of it is read.
struct TieredChunk {
  TierState* state;  // the file's
  Fid fid;
  uint64_t ecStripeletSize = 0;  // 0: its tier is not erasure-coded
  bool encrypt = false;          // the file wants its bytes to travel encrypted
};

// A range of a fid that will be read soon.
struct RAWork {
  Fid fid;
  uint64_t offset;
  uint64_t length;
  uint64_t ecStripeletSize;
  bool tokensOnly = false;
  bool isStripelet = false;  // the fid is one of the tier's own files
};

namespace ops {

// ---- Volumes and gateways (gateway_call.cc)

Task<int> GetVolumeOf(Op& op, uint32_t cid, std::shared_ptr<const VolumeEntry>* volume);
Task<int> GetECProps(Op& op, Fid fid, bool* isECTier, uint64_t* ecStripeletSize);
Task<int> SendReqToTIRNGw(Op& op, Fid fid, uint16_t procedure,
                          const google::protobuf::MessageLite& request,
                          google::protobuf::MessageLite* response, RpcCallOptions data = {},
                          CredentialsMsg* creds = nullptr);  // the request's, to be kept young
// Waits after the gateway's `numTries`th EAGAIN. False when the client closes.
Task<bool> BackOffFromGateway(Op& op, const char* caller, int numTries);

// ---- Where the clusters are (token_fetch.cc, direct_lookup.cc)

Task<int> GetClusterDesc(Op& op, Fid fid, uint64_t clusterIdx, uint32_t count,
                         ScanFileClustersResponse* resp, bool needVcdLocationToken,
                         bool isTierFileOp);
// Builds the run.
Task<int> getAccessToken(Op& op, Fid fid, ClusterRun* run);
// The run that holds a byte of the fid, for the operation's user, cached if it can be.
Task<int> FetchTieredTokens(Op& op, TieredChunk chunk, uint64_t offset,
                            std::shared_ptr<const ClusterRun>* run);
// Does without the gateway: appends a location for each of the purged clusters.
Task<int> GetVcdLocationsDirect(Op& op, const DirectReader& direct,
                                const ScanFileClustersResponse& scan, uint64_t end,
                                tirngateway::GetVcdLocationsResponse* locations);

// ---- Stored bytes (fragment_read.cc). Anything but all of them is an error.

// From the file servers. ENODEV for a container that was found offline; EFAULT when the fragment
// is no longer where the token says.
Task<int> TieredFragRead(Op& op, TieredChunk chunk, FragRange range, bool checkCrc,
                         std::span<const iovec> into);
// The same range from the gateway.
Task<int> TieredObjectRead(Op& op, Fid fid, FragRange range, std::span<const iovec> into);
// All of a token from the gateway, which checks them.
Task<int> TieredVcdRead(Op& op, Fid fid, const StripeletTokenParam& token,
                        std::span<const iovec> into);
// Has a file server, or the gateway, get the range ready.
Task<int> TieredFragAdvise(Op& op, TieredChunk chunk, FragRange range);
Task<int> TieredObjectRA(Op& op, Fid fid, FragRange range);

// ---- Reading ahead (tier_read_ahead.cc). Neither fails, nor waits for the work.

// Tells the file's detector of a read, and starts what that asks for.
Task<int> UpdateTierReadAhead(Op& op, Inode& inode, TieredChunk chunk, uint32_t chunkIndex,
                              uint64_t offset, uint64_t length);
// In the name of the operation's user.
void TieredReadAhead(Op& op, Inode& inode, RAWork work);

}  // namespace ops
}  // namespace kivo::fs
