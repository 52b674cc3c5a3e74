// The client's operations on data that has moved to a tier: reading it, moving it there and back,
// and asking where it is. Entries with a callback work as those of async/async_data.h do.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/capability.h"
#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/data/options.h"

namespace kivo::fs {

class ContainerVcdListRequest;
class ContainerVcdListResponse;
class ContainerVcdStatsResponse;
class GatewayInfo;
class OwnedBlocks;
class ScanFileClustersResponse;
class TieredAuditRequest;
class TieredAuditResponse;
class TieredDataPurgeRequest;
class VolCache;

namespace tirngateway {
class FileTransferResponse;
}

using GetClusterDescWA = Op;
using GetECPropsWA = Op;
using SendReqToTIRNGwWA = Op;
using TieredReadWA = Op;

// How a command on a file's tiered data is to be run.
struct TierRequest {
  bool verbose = false;   // tells of it on the standard streams
  bool blocking = false;  // waits for the end of the transfer
  // The transfer that is meant, unless `uniq` is 0.
  int64_t shaHigh = 0;
  int64_t shaLow = 0;
  int64_t uniq = 0;
  // Gets the gateway's reply, but not of a transfer that was waited for.
  tirngateway::FileTransferResponse* resp = nullptr;
};

// What there is to tell beside its status.
struct TierResult {
  std::string message;        // for the user
  std::string gateway;        // "[address]:port", of one that answered
  bool respValid = false;     // the status is the gateway's
  std::optional<int> opcode;  // the diva::FileTierOp of the transfer, if there is one
  int error = 0;              // why TierStatus failed, or the writes of a file to be offloaded
};

struct OwnedBlocksScan {
  uint64_t offset = 0;
  bool forOffload = true;  // what is left to offload; else what there is to recall
  bool includeAllBlocks = true;
  const CredentialsMsg* userCreds = nullptr;  // makes it an operation of that user on the file

  // What the server tells.
  bool hasMore = false;
  bool hasVcds = false;
  Fid primaryFid = {};
};

class Tiering : public Capability<Tiering> {
 public:
  Tiering();
  ~Tiering();

  // ==== Reading. ReadRPC and YormComms::FileRead come here by themselves.

  // Goes on with a read whose buffers hold `done` bytes already. Gives the number of all, or a
  // negative error.
  static Task<int> ReadTiered(Op& op, Inode& inode, uint64_t startOff,
                              std::span<const iovec> buffers, uint64_t done, bool* eof,
                              ReadOptions options);
  [[nodiscard]] int TieredReadRPC(Inode& inode, uint64_t reqOff, std::span<const iovec> buffers,
                                  bool* eof, const ReadOptions& options = {});
  void TieredRead(Inode& inode, uint64_t reqOff, std::span<const iovec> buffers, bool* eof,
                  const ReadOptions& options, const CredentialsMsg* creds, CallbackFunc cb,
                  void* cbArg, TieredReadWA* wa);
  // Grows with each change of bytes whose file is not known, see Inode::OutdateTieredTokens.
  std::atomic<uint64_t> tierEpoch_ = 0;

  // ==== Volumes and their gateways

  VolCache& GetVolCache() const { return *volCache_; }
  // Whether the tier of a fid's volume is erasure-coded; only then the size is set.
  [[nodiscard]] int GetECProps(const Fid& fid, bool* isECTier, uint64_t* ecStripeletSize);
  void GetECProps(const Fid& fid, bool* isECTier, uint64_t* ecStripeletSize,
                  const CredentialsMsg* creds, CallbackFunc cb, void* cbArg, GetECPropsWA* wa);
  // A request to the gateway of a fid's volume, which is followed when it moves. `data` tells where
  // the bytes behind the reply go. Gives the reply's status, too.
  [[nodiscard]] int SendReqToTIRNGw(const Fid& fid, uint16_t procedure,
                                    const google::protobuf::MessageLite& request,
                                    google::protobuf::MessageLite* response,
                                    const RpcCallOptions& data = {});
  void SendReqToTIRNGw(const Fid& fid, uint16_t procedure,
                       const google::protobuf::MessageLite& request,
                       google::protobuf::MessageLite* response, const RpcCallOptions& data,
                       CallbackFunc cb, void* cbArg, SendReqToTIRNGwWA* wa);
  // As CidCache has it; with `refresh` the DIVA is asked.
  [[nodiscard]] int GetTirnGatewayInfo(uint32_t cid, std::vector<GatewayInfo>* gateways,
                                       size_t capacity, bool refresh);

  // ==== What a fid consists of. Each sends one request; the caller asks on while there is more.

  [[nodiscard]] int GetClusterDesc(const Fid& fid, uint64_t clusterIdx, uint32_t count,
                                   ScanFileClustersResponse* resp, bool needVcdLocationToken,
                                   bool isTierFileOp);
  void GetClusterDesc(const Fid& fid, uint64_t clusterIdx, uint32_t count,
                      ScanFileClustersResponse* resp, bool needVcdLocationToken, bool isTierFileOp,
                      const CredentialsMsg* creds, CallbackFunc cb, void* cbArg,
                      GetClusterDescWA* wa);
  // Appends ranges, those that touch as one up to 16 MiB.
  [[nodiscard]] int GetOwnedBlockOffsets(const Fid& offloadFid, OwnedBlocksScan* scan,
                                         std::vector<OwnedBlocks>* oBlks);
  // Whether none of its data is left in the cluster, and whether its volume has a tier at all.
  [[nodiscard]] int completelyOffloaded(const Fid& fid, bool* offloaded, bool* hasVcd,
                                        bool isMirror, const CredentialsMsg* userCreds);

  // ==== Commands. They return a diva::FileTierOpStatus.

  // `iop` is a diva::FileTierOp. Without an inode the file is opened by its name.
  [[nodiscard]] int TierOp(const std::string& name, Inode* inode, int iop,
                           const TierRequest& request, TierResult* result);
  // `opcode` is a tirngateway::FidTransferOp.
  [[nodiscard]] int TierFileTransfer(const std::string& name, Inode* inode, int opcode,
                                     const TierRequest& request, TierResult* result);
  // Whether the file has local data. The message is printed, too; with `verbose`, that of each fid.
  [[nodiscard]] int TierStatus(const std::string& name, bool verbose, TierResult* result);
  static int DivaTransferStatusToErrno(int status);

  // ==== Requests about the tiered data of a container. The first and the last go as they are.

  [[nodiscard]] int GetVcdListFromContainer(ContainerVcdListRequest* req,
                                            ContainerVcdListResponse* resp);
  [[nodiscard]] int SendTieredAuditReq(TieredAuditRequest* req, TieredAuditResponse* resp);
  [[nodiscard]] int GetContainerVcdStats(uint32_t cid, ContainerVcdStatsResponse* resp);
  [[nodiscard]] int GetOffloadReadCookie(uint32_t cid, uint64_t* cookie);
  // ESTALE when the server has nothing else to say but that containers are stale.
  [[nodiscard]] int SendTieredDataPurgeReq(uint32_t rwCid, TieredDataPurgeRequest* req,
                                           std::vector<uint32_t>* staleCids);

  // ==== For hosts that move many fids with threads of their own

  static constexpr size_t MaxFidsPerBatch = 4;
  static constexpr int MaxThreadsForTierCommands = 4;
  struct TransferStats {
    int completedFids = 0;
    int numPendingFidsTotal = 0;  // handed over so far
    int currPendingFids = 0;      // of them not taken yet
    bool stopPrinter = false;
  };
  void newPendingFids(std::span<const Fid> fids, bool lastSetOfFids, bool stopPrinter);
  // Waits for the oldest fid, and takes others of its container along. None after the last.
  std::vector<Fid> getNextBatch();
  void newCompletedFidCount(int count);
  TransferStats getFileTransferStats() const;
  // Prints the progress every second, until it is told to stop.
  void printerThread() const;
  // The same as the entry of a thread, for the client of the latest transfer, if that still is.
  static void* printerThreadStatic(void*);
  std::atomic<int> numChunks_ = 0;  // the total that it shows

 protected:
  // Lets go of what needs the rest of the client.
  void CloseTiering();

 private:
  struct Batches;
  static std::shared_ptr<Batches> NewBatches();
  void BecomeLatestTransfer();

  std::unique_ptr<VolCache> volCache_;
  const std::shared_ptr<Batches> batches_;
};

}  // namespace kivo::fs
