// Requests to the tiering gateway that serves a container's volume.
#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tier/ops.h"
#include "fs/client/fileclient/cc/tier/vol_cache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/reply.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

// Counts only resends that waited 5 seconds first, so a request spends about 25 * 5 = 125 seconds
// in delays at most, besides the calls themselves.
constexpr int kMaxResends = 25;

Task<int> GetVolId(Op& op, uint32_t cid, uint64_t* volId) {
  const int err = co_await op.client().cidCache_->GetVolIdForCid(op, cid, volId);
  if (err != 0) KTRACE(Cidcache, Err, "Error in getting VolId for cid %uerr %d", cid, err);
  co_return err;
}

// A *binding that is given has failed.
Task<int> GetTirnGWBinding(Op& op, uint32_t cid, RpcBinding** binding) {
  uint64_t volId;
  if (int err = co_await GetVolId(op, cid, &volId)) co_return err;
  const int err = co_await op.client().GetVolCache().GetVolumeGatewayBinding(op, volId, binding);
  if (err != 0) KTRACE(Cidcache, Err, "Getting binding for volid %lu err %d", volId, err);
  co_return err;
}

}  // namespace

Task<int> ops::GetVolumeOf(Op& op, uint32_t cid, std::shared_ptr<const VolumeEntry>* volume) {
  uint64_t volId;
  if (int err = co_await GetVolId(op, cid, &volId)) co_return err;
  const int err = co_await op.client().GetVolCache().Get(op, volId, volume);
  if (err != 0) KTRACE(Cidcache, Err, "Getting EC Props for volid %lu err %d", volId, err);
  co_return err;
}

// *ecStripeletSize is written only for an erasure-coded tier, so the caller must set it
// beforehand. On an error *isECTier is false.
Task<int> ops::GetECProps(Op& op, Fid fid, bool* isECTier, uint64_t* ecStripeletSize) {
  *isECTier = false;
  std::shared_ptr<const VolumeEntry> volume;
  if (int err = co_await GetVolumeOf(op, fid.cid, &volume)) co_return err;
  *isECTier = volume->isECTier;
  if (*isECTier) *ecStripeletSize = volume->ecStripeletSize;
  co_return 0;
}

// Repeats the request until an answer is final, looking up the gateway again after a failed call
// or an ENODEV. The result is the status inside the response, or the error of the call when no
// answer came.
Task<int> ops::SendReqToTIRNGw(Op& op, Fid fid, uint16_t procedure,
                               const google::protobuf::MessageLite& request,
                               google::protobuf::MessageLite* response, RpcCallOptions data,
                               CredentialsMsg* creds) {
  RpcBinding* gateway = nullptr;
  if (int err = co_await GetTirnGWBinding(op, fid.cid, &gateway)) {
    KTRACE(Cidcache, Err, "SendReqToTIRNGw: Error in CidCache.GetTirnGWBinding %s err:%d",
           fid.Text().c_str(), err);
    co_return err;
  }
  // Data may have to come from far away.
  const uint16_t sent =
      procedure | (data.iovSetup || !data.replyData.empty() ? kRpcNeverTimesOut : 0);
  bool hasMoved = false, hasNewLeave = false;
  for (int resends = 0;;) {
    if (op.IsStopped()) co_return ECANCELED;
    response->Clear();
    (void)co_await op.RenewCredentials(creds);
    int err =
        co_await Send(op, gateway, TIRNGatewayServerProgramId, sent, &request, response, data);
    const bool isAnswered = err == 0;
    if (isAnswered) {
      err = PositiveCode(
          StatusOf(ReplyReader::kTiering, TIRNGatewayServerProgramId, procedure, *response)
              .value_or(0));
    }
    if (err == 0 || op.IsStopped()) co_return err;
    // The flag is set only by an answered ETIME, so a request gets this retry once. It goes to the
    // same gateway, without delay, and doesn't count as a resend.
    if (isAnswered && err == ETIME && !std::exchange(hasNewLeave, true)) {
      const bool isWorthATry = co_await op.RenewLeave();
      if (isWorthATry) continue;
    }
    // An answer other than ENODEV is final, EAGAIN included: waiting that out is the caller's
    // part.
    if ((isAnswered && err != ENODEV) || resends == kMaxResends || op.client().closeInProgress) {
      KTRACE(Cidcache, Err, "Got response from gateway %s, procid %d cid %u err %d",
             gateway->GetPeerSockAddr().c_str(), procedure, fid.cid, err);
      co_return err;
    }
    // When the volume has gone to another gateway, the DIVA knows which, as a rule.
    if (!isAnswered || std::exchange(hasMoved, true)) {
      // Reached by each unanswered call, and by ENODEV from the second on. The first ENODEV skips
      // both the count and the wait: with ENODEV, ENODEV, success, only one delay of 5 seconds is
      // spent.
      ++resends;
      (void)co_await Delay(op, std::chrono::seconds(5));
      if (op.IsStopped()) co_return ECANCELED;
    }
    // The variable still holds the binding just used, which tells the lookup that it failed; the
    // first lookup was given null.
    if (int failure = co_await GetTirnGWBinding(op, fid.cid, &gateway)) {
      KTRACE(Cidcache, Err, "SendReqToTIRNGw: RPC error%s(%d) to TIRNGw failed", STRERROR(failure),
             failure);
      co_return failure;
    }
  }
}

// Gives false only for a closing client. An operation that was stopped during the delay still gets
// true and has to be checked apart.
Task<bool> ops::BackOffFromGateway(Op& op, const char* caller, int numTries) {
  KTRACE(Client, Info, "Backoff in function %s at %d numTries %d hardMount %d", caller, __LINE__,
         numTries, op.client().isHardMount());
  (void)co_await Delay(op, std::chrono::seconds(GatewayBackoffSecs(numTries)));
  co_return !op.client().closeInProgress;
}

}  // namespace kivo::fs
