// What the cache makes of servers that fail, or that don't hold a container.
#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/container_table.h"
#include "fs/client/fileclient/cc/location/snapshot_map.h"
#include "fs/client/fileclient/cc/location/volume_names.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

// What all reports have in common; TellOfFailure copies it and sets for each call how soon to give
// up.
constexpr DivaPolicy kReport{.procedure = diva::ContainerOnFileServerFailProc,
                             .name = "ReportNodeFailure",
                             .needsMaster = true,
                             .callerJudges = true,
                             .maxNotReady = 3,
                             .endsWithEagain = true};

}  // namespace

void CidCache::RemoveServer(uint32_t cid, bool isUpdate, int serverId) {
  KTRACE(Cidcache, Debug, "RemoveServer: cid %u isUpd %d serverId %d", cid, isUpdate, serverId);
  FServer* server = servers_->Get(serverId);
  // The callback's result says whether the entry stays: true keeps it, false drops it. An entry
  // with noDelete is left untouched.
  containers_->Change(LocatedCid(cid), [=](CidCacheEntry& entry) {
    if (entry.noDelete) return true;
    const auto removed =
        std::erase_if(entry.servers, [=](const auto& replica) { return replica.server == server; });
    // Also covers a server that the table doesn't know: its null pointer matches no replica, so it
    // isn't used below.
    if (removed == 0) return true;
    uint32_t up = 0;
    // Changes the time from 0 only, so a server that is already marked down keeps its first time.
    server->markedDownAt.compare_exchange_strong(up, NowSecs());
    return !entry.ShouldRemoveEntry(isUpdate, server);
  });
}

// Milder than RemoveServer: the replica stays in the list and gets the time of its ENODEV, and the
// server isn't marked down. The entry goes only if ShouldRemoveEntry says so.
void CidCache::HandleEnodevForCid(uint32_t cid, bool isUpdate, int serverId) {
  KTRACE(Cidcache, Debug, "HandleEnodevForCid: serverId %d cid %u isUpd %d", serverId, cid,
         isUpdate);
  snapshots_->Remove(cid);
  const FServer* server = servers_->Get(serverId);
  containers_->Change(cid, [=](CidCacheEntry& entry) {
    if (entry.noDelete) return true;
    const auto at = std::ranges::find(entry.servers, server, &CidCacheEntry::Replica::server);
    if (at == entry.servers.end()) return true;
    at->lastEnodev = NowSecs();
    if (entry.ShouldRemoveEntry(isUpdate, server)) return false;
    entry.receivedEnodev = true;
    if (server == entry.master) entry.failoverTime = 0;
    return true;
  });
}

void CidCache::RemoveEntryForCid(uint32_t cid) {
  cid = LocatedCid(cid);
  bool stays = false;
  // The lambda assigns noDelete to stays and returns it as well, so the entry and the volume's
  // record of the container are kept or dropped together.
  containers_->Change(cid, [&](const CidCacheEntry& entry) { return stays = entry.noDelete; });
  if (!stays) volumes_->RemoveCid(cid);
}

int CidCache::ReportNodeFailure(uint32_t cid, RpcBinding* binding, int serverId, bool waits) {
  Op op(client_);
  return op.Wait(ReportNodeFailure(op, cid, binding, serverId, waits));
}

// Threads that meet the same failure share one report to the DIVA: MayTell lets one of them make
// it, and the others poll until they get its outcome or may report themselves. EPIPE if there is
// no DIVA to tell.
Task<int> CidCache::ReportNodeFailure(Op& op, uint32_t cid, RpcBinding* binding, int serverId,
                                      bool waits) {
  if (divas_->numDivaBindings() == 0) co_return EPIPE;
  // On a soft mount an operation has only a few tries, so each try gets an answer of its own. One
  // that may be stopped reports alone, too: others could wait for its outcome in vain.
  if (!client_.isHardMount() || op.stop()) {
    co_return co_await TellOfFailure(op, cid, binding, serverId, waits);
  }
  // The user is part of the key because a report carries the user's credentials and may be refused
  // for one and not for another.
  const FailureReports::Failure failure{cid, serverId, op.uid(), waits};
  const uint64_t came = NowMillis();
  // Others wait for the outcome, so ForAll sees to it that no answer about the user is waited for.
  const auto tell = [&]() -> Task<int> {
    std::optional<int> outcome;
    while (!failureReports_.MayTell(failure, came, &outcome)) {
      if (outcome) co_return *outcome;
      // While the client closes, the thread stops polling and makes its own report.
      if (client_.closeInProgress) break;
      // Starts at 20 ms and grows by an eighth of the time waited so far: 120 ms after 800 ms, and
      // 1000 ms from 7840 ms on.
      const uint64_t pause = std::min<uint64_t>(20 + (NowMillis() - came) / 8, 1000);
      (void)co_await Delay(op, std::chrono::milliseconds(pause));
    }
    // Taken before the call, so Told learns when the report began and not when its answer came.
    // Told follows whatever the outcome, as others may be waiting for it.
    const uint64_t time = NowMillis();
    const int err = co_await TellOfFailure(op, cid, binding, serverId, waits);
    failureReports_.Told(failure, time, err);
    co_return err;
  };
  co_return co_await op.ForAll(tell);
}

// Makes one report and brings the cache in line with the answer. 0 means that the DIVA has
// answered, not that there is a new master: it may still hold the server to be alive, or name no
// container at all. The caller has to look at the entry again.
Task<int> CidCache::TellOfFailure(Op& op, uint32_t cid, RpcBinding* binding, int serverId,
                                  bool waits) {
  IpAddr ip;
  uint16_t port;
  if (!binding->GetPeer(&ip, &port)) {
    KTRACE(Cidcache, Err, "ReportNodeFailure failed, GetPeer error for cid: %u", cid);
    co_return -1;
  }
  const std::string peer = SocketAddr(ip, port).toString();
  KTRACE(Cidcache, Debug, "ReportNodeFailure: server: %s for cid: %u", peer.c_str(), cid);

  diva::ContainerOnFileServerFailRequest request;
  SocketAddr(ip, port).toIPAddress(request.mutable_fileserver());
  request.set_containerid(cid);
  request.set_serverid(binding->peerId());
  request.set_iptype(client_.getIPType());
  request.set_ipv6support(true);
  if (int err = op.AddCredentials(request.mutable_creds())) co_return err;

  diva::ContainerOnFileServerFailResponse response;
  DivaPolicy policy = kReport;
  // Only a caller that waits keeps the call from giving up.
  policy.givesUp = !waits;
  policy.givesUpSoon = client_.isKvStoreClient_;  // which can do without a DIVA
  Task<int> call =
      divas_->Call(op, policy,
                   {&request, &response, &StatusOf<diva::ContainerOnFileServerFailResponse>,
                    request.mutable_creds()});
  int err = co_await std::move(call);
  if (err == EAGAIN || err == ESRCH || err == EROFS) {  // it gave up
    if (client_.isKvStoreClient_) {
      err = EAGAIN;  // its only server is asked again
    } else if (!waits && hardMount_) {
      err = ECONNRESET;  // a thread that waits would still do so
    }
  }
  const Source source{.name = "ReportNodeFailure", .onMasterFailover = true};
  // Without a word on where the master is now, it may have moved to another address.
  const auto lookUpAgain = [&] {
    if (client_.isKvStoreClient_) return;
    containers_->Change(LocatedCid(cid), [](CidCacheEntry& entry) {
      entry.isOutdated = true;
      return true;
    });
  };
  // Here the call went through and EAGAIN is the DIVA's own status; an EAGAIN from the call itself
  // was dealt with above.
  if (err == 0 && response.status() == EAGAIN) {  // the DIVA still hears of the server
    KTRACE(Cidcache, Debug, "ReportNodeFailure: received EAGAIN marking %s alive has cinfo %d",
           peer.c_str(), response.has_container());
    if (!response.container().has_mserver() ||
        !AddContainerInfo(cid, response.container(), source)) {
      lookUpAgain();
    }
    // Takes back the mark that RemoveServer may have set, since the DIVA holds the server to be
    // up.
    if (FServer* server = servers_->Get(serverId)) server->markedDownAt = 0;
    co_return 0;
  }
  // From here on the DIVA's status and a failure of the call are treated alike.
  if (err == 0) err = response.status();
  if (err != 0) {
    KTRACE(
        Cidcache, Err,
        "ReportNodeFailure failed to DIVA, error %s(%d),Could not allocate new master for cid %u",
        STRERROR(err), err, cid);
    co_return err;
  }
  if (!response.has_container()) {
    KTRACE(Cidcache, Err, "ReportNodeFailure: cid: %u, server: %s, no container info from diva",
           cid, peer.c_str());
    lookUpAgain();
    co_return 0;
  }
  // Removal comes first: the other way round, a server that the new information names again would
  // be struck from the fresh entry.
  RemoveServer(cid, /*isUpdate=*/true, serverId);
  AddContainerInfo(cid, response.container(), source);
  co_return 0;
}

}  // namespace kivo::fs
