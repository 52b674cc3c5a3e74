// The tier of a stand-in cluster: clusters of files are purged from their file servers and kept as
// VCDs in the files of a backend volume, and two gateways (program 38) keep copies of their own.
//
//   cluster.tier().Enable({.erasureCoded = true});   // for all volumes
//   cluster.tier().Offload("/file");
//   cluster.Inject(kGateways, tirngateway::VcdDataReadProc, Fault::Status(EAGAIN));
//
// Clusters are counted from the start of the file. The cluster's mutex guards everything.
#pragma once

#include <set>

#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
class GatewayInfo;
class ReadFileRequest;
}  // namespace kivo::fs

namespace kivo::fs::standin {

inline constexpr int kGateways = 38;  // their program
inline constexpr uint64_t kClusterSize = 64 << 10;
inline constexpr uint32_t kTierId = 7;
inline constexpr char kMetaVolumePath[] = "/.tier";

struct TierSettings {
  bool erasureCoded = false;
  bool sealsData = false;  // the gateways do
  bool isMirror = false;
  bool hasMapTable = false;        // for direct reads, which may then come without a token
  int gateway = 0;                 // the one that serves the volumes; the other answers 19
  int scanLimit = 0;               // clusters or ranges in one reply; 0: all
  uint64_t stripeDepth = 1 << 20;  // the size of each file of the backend
  uint64_t tokenMillis = 3'600'000;
  std::function<uint64_t()> clock = {};  // in milliseconds; the system's when unset
};

// One purged cluster. Blocks behind the last page that was written are in no fragment.
struct Vcd {
  struct Block {
    uint32_t crc = 0;
    uint32_t packedSize = 0;  // 0: it is not compressed
  };
  struct Fragment {
    Fid fid;
    uint64_t offset;
    uint32_t length;
  };
  uint64_t seqnum = 0;
  int ctype = 0;
  std::array<Block, kClusterSize / kPageSize> blocks;
  std::vector<Fragment> fragments;
  bool isCorrupt = false;
};
inline constexpr uint64_t kVcdCycle = 0x0102;

class Tier {
 public:
  static constexpr uint64_t kAll = UINT64_MAX;
  enum Copy { kBackend, kGateway };

  explicit Tier(StandInCluster* cluster);
  void StopAndWait();

  // For tests.

  void Enable(TierSettings chosen = {});
  void Configure(const std::function<void(TierSettings&)>& change);
  ScriptedPeer& gateway(int i) { return *gateways_[i]; }
  const std::vector<uint32_t>& backendContainers() const { return backendCids_; }

  // These leave alone what is a hole, or is where it should be already.
  void Offload(const std::string& path, uint64_t first = 0, uint64_t count = kAll);
  void Recall(const std::string& path, uint64_t first = 0, uint64_t count = kAll);
  size_t CountPurged(const std::string& path);

  void FlipBit(const std::string& path, uint64_t cluster, Copy copy);
  void MarkCorrupt(const std::string& path, uint64_t cluster);
  // Lets the cluster's row of the map table name this object.
  void SetCloudId(const std::string& path, uint64_t cluster, const std::string& cloudId);
  void RevokeTokens();  // as if all had expired

  // What follows is for the services, with the mutex held.

  bool enabled() const { return !gateways_.empty(); }
  uint64_t Now() const;
  void Offload(Node* file, uint64_t first, uint64_t count);
  // For a read of a file's bytes from `start` to `end`: 0, 20023, or 13 for one of the backend.
  [[nodiscard]] int MayRead(const Node& file, const ReadFileRequest& request, uint64_t start,
                            uint64_t end) const;
  std::string AccessToken(const Fid& fid, uint32_t uid, uint64_t expiry) const;
  void Describe(GatewayInfo* info) const;  // the gateway that serves

  // What a location token stands for.
  struct Scan {
    uint32_t uid;
    uint64_t expiry;
    std::vector<std::shared_ptr<Vcd>> vcds;
  };
  struct Job {
    uint64_t id;
    int opcode;
    int steps = 0;
  };

  StandInCluster& cluster;
  TierSettings settings;
  std::map<std::string, Scan> scans;
  std::map<Fid, Node> copies;  // the gateways' of the backend's files
  std::map<Fid, Job> jobs;     // by file
  uint64_t lastNumber = 0;     // of VCDs, scans and jobs

 private:
  Node* NewStripelet();
  void Append(std::string_view bytes, Vcd* vcd);
  void PutRow(const Node& file, const Vcd& vcd, const std::string& cloudId);

  std::vector<std::unique_ptr<ScriptedPeer>> gateways_;
  std::vector<uint32_t> backendCids_;
  Node* stripelet_ = nullptr;     // that is being filled,
  uint64_t filled_ = 0;           // up to here
  std::map<int, Fid> mapTables_;  // by volume
  uint64_t secret_ = 1;           // goes into access tokens
};

void ServeGateways(Tier* tier);

}  // namespace kivo::fs::standin
