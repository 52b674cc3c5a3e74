// Questions about containers, and what tools are told of the cache.
#include <cerrno>

#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/container_table.h"
#include "fs/client/fileclient/cc/location/snapshot_map.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/clientdebug.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace kivo::fs {
namespace {

// GetVolIdForCid and getContainerInfo both ask with this policy, so a change here alters both
// lookups.
constexpr DivaPolicy kContainerInfo{
    .procedure = diva::ContainerLookupProc, .name = "GetContainerInfo", .retryLater = true};

SocketAddr PeerOf(const FServer& server) {
  IpAddr ip;
  // The port starts as the binding's own, which stands if GetPeer does not set it, since its
  // result is not looked at. The server must have at least one binding.
  uint16_t port = server.bindings[0]->port();
  server.bindings[0]->GetPeer(&ip, &port);
  return {ip, port};
}

void Describe(const FServer& server, ServerEntryInfo* info) {
  info->set_index(server.id);
  info->set_valid(server.valid);
  info->set_numbindings(server.bindings.size());
  const SocketAddr peer = PeerOf(server);
  peer.ipaddr().toIpAddrMsg(info->mutable_hostipaddr());
  info->set_port(peer.port());
}

}  // namespace

uint32_t CidCache::GetRWCid(uint32_t snapCid) const { return snapshots_->Get(snapCid); }

// A cid with no mapping reads as 0 and is used as it is. With 12 mapped to 10 and nothing for 10,
// both 12 and 10 give 10.
uint32_t CidCache::LocatedCid(uint32_t cid) const {
  const uint32_t rwCid = GetRWCid(cid);
  return rwCid != 0 ? rwCid : cid;
}

void CidCache::AddSnapMapEntry(uint32_t snapCid, uint32_t rwCid) {
  snapshots_->Add(snapCid, rwCid);
}

bool CidCache::IsSnapOrMirror(uint32_t cid) const {
  return GetRWCid(cid) != 0 || containers_->IsSnapOrMirror(cid);
}

// A cid that is not cached and one with no usable server both give 0. Nothing is fetched to fill
// the gap.
int CidCache::ValidNumFileServers(uint32_t cid) const {
  const LockedEntry entry = containers_->Lookup(cid);
  return entry ? entry->CountUsable() : 0;
}

void CidCache::SetVolIdForCid(uint32_t cid, uint64_t volId) {
  // Returning true keeps the entry in the table; ResetCidCacheEntry uses the same result to let
  // one go.
  containers_->Change(cid, [=](CidCacheEntry& entry) {
    entry.volId = volId;
    return true;
  });
}

void CidCache::SetNoDelete(uint32_t cid, bool noDelete) {
  containers_->Change(cid, [=](CidCacheEntry& entry) {
    entry.noDelete = noDelete;
    return true;
  });
}

int CidCache::IsMirror(uint32_t cid, bool* isMirror) {
  LockedEntry entry;
  // The false says that no master is needed. On an error *isMirror is left unset.
  if (int err = AllocateAndFillEntry(cid, false, &entry)) return err;
  *isMirror = entry->isMirror;
  return 0;
}

int CidCache::GetVolIdForCid(uint32_t cid, uint64_t* volId) {
  Op op(client_);
  return op.Wait(GetVolIdForCid(op, cid, volId));
}

Task<int> CidCache::GetVolIdForCid(Op& op, uint32_t cid, uint64_t* volId) {
  {
    // The inner scope gives up the entry before the lookup below can suspend and before
    // SetVolIdForCid changes that same entry.
    LockedEntry entry;
    if (int err = co_await AllocateAndFillEntry(op, cid, false, &entry)) co_return err;
    *volId = entry->volId;
  }
  // A volId of 0 means the entry does not know its volume yet, so only then are the divas asked.
  if (*volId != 0) co_return 0;
  diva::ContainerLookupResponse response;
  // The span points at the by-value parameter, which lives in the coroutine frame and so outlasts
  // the wait.
  int err = co_await AskForContainers(op, kContainerInfo, std::span(&cid, 1), &response);
  // A reply without containers becomes an error here, which keeps containers(0) below within
  // range.
  if (err == 0 && response.containers().empty()) err = ENODEV;
  if (err != 0) {
    KTRACE(Cidcache, Err, "Getting VolId for cid %u err %d", cid, err);
    co_return err;
  }
  *volId = response.containers(0).volumeid();
  // Storing the answer lets the next call return from the entry without another lookup.
  SetVolIdForCid(cid, *volId);
  co_return 0;
}

int CidCache::getContainerInfo(std::span<const uint32_t> cids,
                               diva::ContainerLookupResponse* response) {
  Op op(client_);
  return op.Wait(AskForContainers(op, kContainerInfo, cids, response));
}

int CidCache::GetHostsPortsForCid(uint32_t cid, std::vector<std::string>* hostnames,
                                  std::vector<uint16_t>* ports, std::string* master,
                                  uint16_t* masterPort) {
  LockedEntry entry;
  const bool needsMaster = master || masterPort;
  if (int err = AllocateAndFillEntry(LocatedCid(cid), needsMaster, &entry, /*quiet=*/true)) {
    return err;  // many ask so for many containers: nobody waits for a master
  }
  for (const auto& replica : entry->servers) {
    const std::string hostname = servers_->Hostname(*replica.server);
    // Skipping a nameless server for both lists keeps hostnames[i] and ports[i] in step. If either
    // list is null, neither is filled.
    if (!hostnames || !ports || hostname.empty()) continue;
    hostnames->push_back(hostname);
    ports->push_back(replica.server->bindings[0]->port());
  }
  // Without a master the call still succeeds and leaves master and masterPort untouched, so
  // callers should set them beforehand.
  if (!entry->master) return 0;
  if (master) *master = servers_->Hostname(*entry->master);
  if (masterPort) *masterPort = entry->master->bindings[0]->port();
  return 0;
}

// Unlike GetHostsPortsForCid, this looks up the cid as given, without LocatedCid, and needs both
// lists to be non-null. Results are appended to what they hold.
int CidCache::GetIpPortsForCid(uint32_t cid, std::vector<IpAddr>* ips, std::vector<int>* ports) {
  LockedEntry entry;
  if (int err = AllocateAndFillEntry(cid, false, &entry)) return err;
  for (const auto& replica : entry->servers) {
    const SocketAddr peer = PeerOf(*replica.server);
    ips->push_back(peer.ipaddr());
    ports->push_back(peer.port());
  }
  return 0;
}

void CidCache::DumpCidInfo(uint32_t cid) const {
  LockedEntry entry = containers_->Lookup(cid);
  if (!entry) {
    KTRACE(Cidcache, Err, "No entries found for cid %u in the cidcache", cid);
    return;
  }
  // Copying the replicas lets the entry be released before the tracing, which may write many
  // lines.
  const std::vector<CidCacheEntry::Replica> servers = entry->servers;
  entry.Release();
  KTRACE(Cidcache, Err, "cid %u numservers %zu ", cid, servers.size());
  for (const auto& replica : servers) {
    const FServer& server = *replica.server;
    KTRACE(Cidcache, Err, "serverIdx %d valid %d alive %d", server.id, server.valid.load(),
           server.markedDownAt == 0);
    for (const RpcBinding* binding : server.bindings) {
      KTRACE(Cidcache, Err, "peer %s cid %u", binding->GetPeerSockAddr().c_str(), cid);
    }
  }
}

// Reports only what is already cached. Without a master, masterinfo stays unset, which tells a
// reader there is none.
int CidCache::FillCidInfo(uint32_t cid, GetCidInfoResponse* info) const {
  const LockedEntry entry = containers_->Lookup(cid);
  if (!entry) return ENOENT;
  info->set_cid(cid);
  info->set_valid(true);
  info->set_addedtime(entry->addedTime);
  if (entry->master) Describe(*entry->master, info->mutable_masterinfo());
  for (const auto& replica : entry->servers) Describe(*replica.server, info->add_serverinfo());
  return 0;
}

int CidCache::FillDivaInfo(int index, GetDivaInfoResponse* info) const {
  return divas_->FillDivaInfo(index, info);
}

int CidCache::ResetCidCacheEntry(uint32_t cid) {
  // The callback changes nothing in the entry: its result alone decides, so one marked by
  // SetNoDelete stays.
  const auto stays = [](const CidCacheEntry& entry) { return entry.noDelete; };
  return containers_->Change(cid, stays) ? 0 : ENOENT;
}

int CidCache::InvalidateServerEntry(int serverId) {
  FServer* server = servers_->Get(serverId);
  // The exchange returns the old value, so only the call that turns valid off gets 0. A repeat
  // gets ENOENT, just as an unknown serverId does.
  return server && server->valid.exchange(false) ? 0 : ENOENT;
}

}  // namespace kivo::fs
