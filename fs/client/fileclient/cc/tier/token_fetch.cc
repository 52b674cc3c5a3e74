// Asks the file server what the clusters of a run are, and the gateway where the purged ones lie.
#include <google/protobuf/arena.h>

#include <cerrno>

#include "fs/client/fileclient/cc/call/fscall.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/tier/ops.h"
#include "fs/client/fileclient/cc/tier/tier_state.h"
#include "fs/client/fileclient/cc/tier/vol_cache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/tirngateway.pb.h"

namespace kivo::fs {
namespace {

using tirngateway::GetVcdLocationsResponse;

// The token names the scan, and with it the clusters.
Task<int> GetVcdLocationsFromGW(Op& op, Fid fid, const ScanFileClustersResponse& scan,
                                GetVcdLocationsResponse* locations) {
  tirngateway::GetVcdLocationsRequest request;
  request.set_vcdlocationtoken(scan.vcdlocationtoken());
  request.set_expirytime(scan.vcdtokenexpirytime());
  if (int err = op.AddCredentials(request.mutable_creds())) {
    KTRACE(Client, Err, "GetAccessToken: AddCreds Error %d", err);
    co_return err;
  }
  // Only EAGAIN is worth another request. The pause grows by 300 ms each time: with three requests
  // allowed, it waits 300 and then 600 ms, and the third failure is returned.
  for (int sent = 1;; ++sent) {
    const int err = co_await ops::SendReqToTIRNGw(op, fid, tirngateway::GetVcdLocationsProc,
                                                  request, locations, {}, request.mutable_creds());
    if (err == 0) co_return 0;
    if (err != EAGAIN || sent == FormOf(op).locationRequests || op.client().closeInProgress) {
      KTRACE(Client, Err, "GetAccessToken: SendReqToTIRNGw failed with err %d", err);
      co_return err;
    }
    (void)co_await Delay(op, std::chrono::milliseconds(300 * sent));
  }
}

// Null when the gateway is to be asked, for whatever reason.
Task<std::shared_ptr<const DirectReader>> IsDirectReadSupported(Op& op, uint32_t cid) {
  std::shared_ptr<const VolumeEntry> volume;
  if (!FormOf(op).looksUpDirectly) co_return nullptr;
  // A failed lookup doesn't fail the read. It is traced, and the null result sends the caller to
  // the gateway instead.
  if (int err = co_await ops::GetVolumeOf(op, cid, &volume)) {
    KTRACE(Client, Err, "Failed to get volId for cid %u, err %d", cid, err);
    co_return nullptr;
  }
  co_return volume->direct;
}

}  // namespace

Task<int> ops::GetClusterDesc(Op& op, Fid fid, uint64_t clusterIdx, uint32_t count,
                              ScanFileClustersResponse* resp, bool needVcdLocationToken,
                              bool isTierFileOp) {
  ScanFileClustersRequest request;
  if (int err = op.AddCredentials(request.mutable_creds())) {
    KTRACE(Client, Err, "GetClusterDesc: AddCreds error %s(%d) fid %s", STRERROR(err), err,
           fid.Text().c_str());
    co_return err;
  }
  fid.Put(request.mutable_fid());
  request.set_idx(clusterIdx);
  request.set_count(count);
  request.set_includeallblocks(true);
  request.set_needvcdlocationtoken(needVcdLocationToken);
  // Left unset, rather than set to false, for other operations.
  if (isTierFileOp) request.set_isfileop(true);
  const FsCall call{FileClusterScanProc, "FileClusterScanProc", fid};
  // The reply is handed back as it came; whether its clusters make sense is for ClusterRun::Check
  // to say.
  const int err = co_await CallFileServer(op, call, &request, resp);
  if (err != 0) {
    KTRACE(Client, Err, "GetClusterDesc failed with err %d for fid %s", err, fid.Text().c_str());
  }
  co_return err;
}

Task<int> ops::getAccessToken(Op& op, Fid fid, ClusterRun* run) {
  // Every reply that Add accepts moves next() on or ends the run, so this loop comes to an end. A
  // failure leaves the run half built, with next() short of end() unless the last reply was the
  // bad one.
  while (run->next() < run->end()) {
    // A new arena for each round frees both replies at its end. The run can outlive them because
    // Add copies the tokens and the block data.
    google::protobuf::Arena arena;  // the replies are a thousand small messages
    auto& scan = *google::protobuf::Arena::CreateMessage<ScanFileClustersResponse>(&arena);
    auto& locations = *google::protobuf::Arena::CreateMessage<GetVcdLocationsResponse>(&arena);
    // Asks for all that is still unknown. In the run from 128 to 192, once next() is 150, the
    // count is 42.
    if (int err = co_await GetClusterDesc(op, fid, run->next(), run->end() - run->next(), &scan,
                                          /*needVcdLocationToken=*/true, FormOf(op).isFileOp)) {
      KTRACE(Client, Err, "GetAccessToken: GetClusterDesc failed with err %d", err);
      co_return err;
    }
    std::shared_ptr<const DirectReader> direct;
    bool hasPurged;
    int nonsense = run->Check(scan, &hasPurged);
    // Without purged clusters the locations stay empty, and Add never looks at them.
    if (nonsense == 0 && hasPurged) {
      direct = co_await IsDirectReadSupported(op, fid.cid);
      int err;
      if (direct) {
        err = co_await GetVcdLocationsDirect(op, *direct, scan, run->end(), &locations);
      } else {
        err = co_await GetVcdLocationsFromGW(op, fid, scan, &locations);
      }
      if (err != 0) co_return err;
    }
    // Add has to know which way the locations came: a direct lookup brings no access tokens from
    // the gateway, and so no expiry time of theirs to heed.
    if (nonsense == 0) nonsense = run->Add(scan, locations, direct != nullptr);
    if (nonsense != 0) {
      KTRACE(Client, Err, "GetAccessToken: the clusters of fid %s are described wrongly",
             fid.Text().c_str());
      co_return nonsense;
    }
  }
  co_return 0;
}

Task<int> ops::FetchTieredTokens(Op& op, TieredChunk chunk, uint64_t offset,
                                 std::shared_ptr<const ClusterRun>* run) {
  for (int numTries = 1;; ++numTries) {
    // Read again for each try, since either counter may have moved during the wait. Adding them up
    // lets a step of either one give a new epoch.
    const uint64_t epoch = chunk.state->epoch + op.client().tierEpoch_;
    // The cache is asked by cluster, so the byte offset becomes a cluster index first.
    const int err = co_await chunk.state->tokens.GetStripeletToken(
        op, chunk.fid, offset / ClusterSize, epoch, run);
    // Other errors, and success, are final. Once the chunk's state is closed, even EAGAIN goes
    // straight back to the caller.
    if (err != EAGAIN || chunk.state->closed) co_return err;
    // When the back-off says to stop, the caller gets the EAGAIN of the last try.
    const bool goesOn = co_await BackOffFromGateway(op, "TieredGetToken", numTries);
    if (!goesOn) co_return err;
  }
}

}  // namespace kivo::fs
