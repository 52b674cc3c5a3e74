// Containers are looked up at the location service, and their descriptions taken into the cache.
#include <algorithm>
#include <array>
#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/container_table.h"
#include "fs/client/fileclient/cc/location/server_addresses.h"
#include "fs/client/fileclient/cc/location/topology.h"
#include "fs/client/fileclient/cc/location/volume_names.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

constexpr DivaPolicy kContainerLookup{.procedure = diva::ContainerLookupProc,
                                      .name = "ContainerLookup",
                                      .maxNotReady = 3,
                                      .endsWithEagain = true};

constexpr uint32_t kMarkedDownSecs = 300;  // after that a server that failed gets another chance

// The master has to be among the servers that the cache keeps.
void CheckAndPopulateMaster(diva::ContainerInfo* info) {
  // PopulateEntry reads no further than the first MaxReplicas servers, so a master beyond them
  // would drop out of the list. Of nine servers with the master at index 8, it trades places with
  // the one at index 6, which is then the one left out. Without a named master, or with it among
  // the first seven already, the order stays.
  auto& servers = *info->mutable_aservers();
  if (!info->has_mserver()) return;
  for (int i = CidCacheEntry::MaxReplicas; i < servers.size(); ++i) {
    if (servers[i].serverid() != info->mserver().serverid()) continue;
    servers.SwapElements(i, CidCacheEntry::MaxReplicas - 1);
    return;
  }
}

}  // namespace

// For callers that are not coroutines: makes an operation of its own and blocks the thread until
// the other overload is through.
int CidCache::AllocateAndFillEntry(uint32_t cid, bool isUpdate, LockedEntry* entry, bool quiet) {
  Op op(client_);
  return op.Wait(AllocateAndFillEntry(op, cid, isUpdate, entry, quiet));
}

// Repeats TryToFillEntry as long as it ends with ENODEV, which stands for a container without
// servers or, for an update, without a master. On success the entry holds the table's lock shared,
// so the caller should let go of it before anything that changes the table.
Task<int> CidCache::AllocateAndFillEntry(Op& op, uint32_t cid, bool isUpdate, LockedEntry* entry,
                                         bool quiet, bool needTirnGwInfo) {
  const auto fill = [&] { return TryToFillEntry(op, cid, isUpdate, entry, quiet, needTirnGwInfo); };
  for (int numTries = 1;; ++numTries) {
    const int err = co_await op.ForAll(fill);
    // Any other outcome is final, success included. Only a hard mount waits for servers to turn
    // up, and not once the client is closing.
    if (err != ENODEV || quiet || !hardMount_ || client_.closeInProgress) co_return err;
    // Any copy of these will do, as the caller knows.
    if (isUpdate && containers_->IsSnapOrMirror(cid)) co_return err;
    // The minute that this allows is counted per container and not per caller, so a latecomer may
    // be turned away after its first try.
    if (!containers_->MayStillCome(cid)) co_return err;
    (void)co_await Delay(op, std::chrono::seconds(DivaBackoffSecs(numTries, /*isHardMount=*/true)));
    // The outcome of the delay is dropped above, so a stopped operation has to be noticed here or
    // it would go on to ask again.
    if (op.IsStopped()) co_return ECANCELED;
  }
}

Task<int> CidCache::TryToFillEntry(Op& op, uint32_t cid, bool isUpdate, LockedEntry* entry,
                                   bool quiet, bool needTirnGwInfo) {
  // A failure here means that the turn was never taken, so there is nothing to abandon. From the
  // next line but one on, an empty entry makes the lookup ours, and each way out has to pass
  // through Fill or Abandon, or those who wait in AllocateEntry would go on waiting.
  if (int err = co_await containers_->AllocateEntry(op, cid, isUpdate, entry)) co_return err;
  if (*entry) co_return 0;

  // Stays the result when there is no DIVA to ask. As it is not ENODEV, AllocateAndFillEntry does
  // not try again.
  int err = EPERM;
  diva::ContainerLookupResponse response;
  if (divas_->numDivaBindings() == 0) {
    KTRACE(Cidcache, Err, "GetBinding failed, numDivaBindings_ is 0");
    // Reading the DIVA's whereabouts anew helps later lookups only: this one fails all the same.
    if (!client_.isKvStoreClient_) {
      (void)co_await Delay(op, std::chrono::seconds(5));
      (void)co_await LookUp(op, [this] { return divas_->rereadDivaInfo(); });
    }
  } else {
    DivaPolicy policy = kContainerLookup;
    policy.quiet = quiet;
    policy.needsMaster = needTirnGwInfo || client_.isTirnGateway_;  // no other knows of gateways
    err = co_await AskForContainers(op, policy, std::span(&cid, 1), &response, needTirnGwInfo);
  }
  // An answer without containers counts like a container without servers, so that both are worth
  // another try. Only the first container is read, since only one was asked for.
  if (err == 0) {
    err = response.containers().empty()
              ? ENODEV
              : PopulateEntry(cid, response.containers(0),
                              {.name = "ContainerLookup", .isTurn = true, .mayBeMirror = true},
                              entry);
  }
  if (err == ENOENT) volumes_->RemoveCid(cid);
  // PopulateEntry fails only before it calls Fill, so our placeholder may still be in the table.
  // Abandon leaves it alone if somebody else has filled it meanwhile.
  if (err != 0) containers_->Abandon(cid);
  if (err == 0 && isUpdate && !(*entry)->master) {  // reads can use it all the same
    // The entry stays in the table, only the lock goes. AllocateAndFillEntry calls MayStillCome
    // next, which wants that lock exclusively and would wait for this very thread.
    entry->Release();
    KTRACE(Cidcache, Err, "No master found for cid %u in received cInfo", cid);
    err = ENODEV;
  }
  co_return err;
}

Task<int> CidCache::AskForContainers(Op& op, DivaPolicy policy, std::span<const uint32_t> cids,
                                     diva::ContainerLookupResponse* response, bool needTirnGwInfo) {
  diva::ContainerLookupRequest request;
  request.mutable_containerid()->Add(cids.begin(), cids.end());
  request.set_iptype(client_.getIPType());
  request.set_needtirngwinfo(needTirnGwInfo || client_.isTirnGateway_);
  request.set_ipv6support(true);
  // Follows the request and not the parameter, as a client that is a gateway itself asks for
  // gateways each time.
  policy.anyCanAnswer = !request.needtirngwinfo();
  if (int err = op.AddCredentials(request.mutable_creds())) co_return err;
  // The call is handed pointers to the request in this coroutine's frame, so it has to be awaited
  // before the frame goes.
  Task<int> call = divas_->Call(
      op, policy,
      {&request, response, &StatusOf<diva::ContainerLookupResponse>, request.mutable_creds()});
  co_return co_await std::move(call);
}

FServer* CidCache::FindServer(const Server& server, bool compareServerBindings) {
  const std::vector<RpcBinding*> bindings =
      GetBindingTo(bucketIps(server, client_.class_, ClientSettings().useSingleYormPort),
                   server.serverid(), client_.clusterName_);
  // Without a usable address there is no server to speak of. PopulateEntry passes over such a one,
  // or does without the master.
  if (bindings.empty()) return nullptr;
  const auto named = std::ranges::find_if(
      server.ips(), [](const IPAddress& address) { return !address.hostname().empty(); });
  // A key-value store client was given its root's server, and keeps it as it is.
  return servers_->AddServer(bindings, named == server.ips().end() ? "" : named->hostname(),
                             compareServerBindings && !client_.isKvStoreClient_);
}

// Sorts the servers of one answer into an entry and hands it to the table. The caller must not
// hold the table's lock, since Fill takes it exclusively. On success `entry` is set and has at
// least one server; ENODEV leaves it untouched.
int CidCache::PopulateEntry(uint32_t cid, const diva::ContainerInfo& raw, const Source& source,
                            LockedEntry* entry) {
  if (raw.aservers().empty()) {
    KTRACE(Cidcache, Err, "No servers found for cid %u in received cInfo", cid);
    return ENODEV;
  }
  diva::ContainerInfo info = raw;
  // The master is seen to after sorting, because sorting may move it behind the first seven.
  if (!AreRequestsTargetedToServer()) {
    Topology::SortActiveServers(&info, myTopology());
    CheckAndPopulateMaster(&info);
  }

  // In the order in which to try them: those on this host, others, those that cannot be reached.
  std::array<std::vector<CidCacheEntry::Replica>, 3> groups;
  // The unreachable servers are taken to be the last ones listed: of five with two unreachable,
  // indexes 3 and 4 are.
  const int reachable = info.aservers_size() - info.unreachableservers_size();
  const int count = std::min(info.aservers_size(), CidCacheEntry::MaxReplicas);
  for (int i = 0; i < count; ++i) {
    FServer* server = FindServer(info.aservers(i), !source.isSeed);
    if (!server) {
      KTRACE(Cidcache, Err, "ContainerInfo reported with a server with no ips for cid: %u", cid);
      continue;
    }
    if (info.aservers(i).has_tirngwinfo()) UpdateTirnGwInfo(*server, info.aservers(i).tirngwinfo());
    // A server marked down at second 1000 is cleared from 1300 on, but only if the DIVA counts it
    // as reachable.
    const uint32_t downAt = server->markedDownAt;
    if (i < reachable && downAt != 0 && NowSecs() - downAt >= kMarkedDownSecs) {
      server->markedDownAt = 0;
    }
    const bool isLocal = server->bindings[0]->IsPeerOnSameHost();
    // Being unreachable outweighs being local, so a server on this host can still end up last.
    groups[i >= reachable ? 2 : isLocal ? 0 : 1].push_back({server});
  }

  // Not valid yet, which is for Fill to set. A failover time of 0 lets Fill keep the one known
  // before.
  CidCacheEntry fresh{.cid = cid,
                      .isSnap = info.has_snapshotid(),
                      .isMirror = source.mayBeMirror && info.mirrorcontainer() != 0,
                      .addedTime = NowSecs(),
                      .failoverTime = source.onMasterFailover ? NowSecs() : 0,
                      .srcCluster = source.srcCluster};
  fresh.volId = fresh.isSnap ? info.rwvolumeid() : info.volumeid();
  for (const auto& group : groups) {
    fresh.servers.insert(fresh.servers.end(), group.begin(), group.end());
  }
  if (fresh.servers.empty()) {
    KTRACE(Cidcache, Err, "Received cInfo has %d aservers with no ips for cid: %u",
           info.aservers_size(), cid);
    return ENODEV;
  }
  // Looked up apart from the list, so the master is known even if it is not among the servers
  // kept. Lacking one is no failure here: reads do without, and TryToFillEntry turns updates away.
  if (info.has_mserver()) fresh.master = FindServer(info.mserver(), false);
  if (!fresh.master) KTRACE(Cidcache, Err, "DIVA did not return master for the cid:%u", cid);
  KTRACE(Cidcache, Debug, "PopulateEntry(%s): for CID:%u local:%zu remote:%zu unreachable:%zu ",
         source.name, cid, groups[0].size(), groups[1].size(), groups[2].size());

  *entry = containers_->Fill(std::move(fresh), source.isTurn);
  // One server is always tried: the master, and the one that has rested longest, since the master
  // may be gone for good.
  if (!(*entry)->GetServerIndex(false)) {
    // Goes by the entry that Fill returned, which may be another thread's and not the one built
    // above. Of servers marked at 100, 250 and 180 the first is cleared. Only the servers are
    // written to, as the entry is held for reading.
    FServer* rested = (*entry)->servers[0].server;
    for (const auto& replica : (*entry)->servers) {
      if (replica.server->markedDownAt < rested->markedDownAt) rested = replica.server;
    }
    rested->markedDownAt = 0;
    if ((*entry)->master) (*entry)->master->markedDownAt = 0;
  }
  return 0;
}

RpcBinding* CidCache::AddContainerInfo(uint32_t cid, const diva::ContainerInfo& info,
                                       const Source& source) {
  LockedEntry entry;
  // The entry keeps its lock until the binding has been read from it. Null tells that no server
  // had a usable address.
  if (PopulateEntry(cid, info, source, &entry) != 0) return nullptr;
  return entry->servers[0].server->bindings[0];
}

RpcBinding* CidCache::AddContainerInfo(uint32_t cid, const diva::ContainerInfo& info,
                                       const char* ctx) {
  return AddContainerInfo(cid, info, Source{.name = ctx});
}

RpcBinding* CidCache::AddEntriesForCid(uint32_t cid, std::span<const IpAddr> ips,
                                       std::span<const uint16_t> ports, const char* ctx) {
  diva::ContainerInfo info;
  // Addresses and ports go in pairs and what is left over is ignored: three addresses with two
  // ports make two servers.
  for (size_t i = 0; i < std::min(ips.size(), ports.size()); ++i) {
    SocketAddr(ips[i], ports[i]).toIPAddress(info.add_aservers()->add_ips());
  }
  // Nobody has said which is the master, so the first is taken for it. With no pairs at all
  // PopulateEntry fails and the result is null.
  if (info.aservers_size() > 0) *info.mutable_mserver() = info.aservers(0);
  return AddContainerInfo(cid, info, Source{.name = ctx, .isSeed = true});
}

}  // namespace kivo::fs
