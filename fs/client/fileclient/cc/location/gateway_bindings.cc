// The ways to tiering gateways, and which gateways run beside the servers of a container.
#include <cerrno>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/container_table.h"
#include "fs/client/fileclient/cc/location/server_addresses.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace kivo::fs {

// Put together once in UpdateTirnGwInfo and then shared with all who ask servers_ for the gateway
// of a server.
struct AttachedGateway {
  GatewayInfo info;                   // has an id
  std::vector<RpcBinding*> bindings;  // at least one
};

std::vector<RpcBinding*> CidCache::GetBindingToTirnGw(const GatewayInfo& gateway) const {
  constexpr uint32_t kGatewayBinding = 0x100;
  // The gateway is dressed up as a server, so that its addresses are chosen by the same rules as
  // those in FindServer. The result is empty when none is usable.
  Server server;
  *server.mutable_ips() = gateway.serveraddresses();
  *server.mutable_secondaryports() = gateway.secondaryports();
  *server.mutable_externalips() = gateway.externalips();
  *server.mutable_externalports() = gateway.externalports();
  return GetBindingTo(bucketIps(server, client_.class_, ClientSettings().useSingleYormPort),
                      gateway.gatewayid(), client_.clusterName_, kGatewayBinding);
}

RpcBinding* CidCache::GetNewTirnGatewayBinding(const GatewayInfo& gateway) const {
  const std::vector<RpcBinding*> bindings = GetBindingToTirnGw(gateway);
  return bindings.empty() ? nullptr : bindings[0];
}

void CidCache::UpdateTirnGwInfo(const FServer& server, const GatewayInfo& gateway) {
  // A server keeps the gateway it already has. Asking first spares making bindings each time
  // PopulateEntry meets the server again.
  if (!gateway.has_gatewayid() || servers_->Gateway(server)) return;
  auto attached = std::make_shared<AttachedGateway>();
  attached->info = gateway;
  attached->bindings = GetBindingToTirnGw(gateway);
  // A gateway that cannot be reached is not kept. GetTirnGwBinding relies on this, as it divides
  // by the number of bindings.
  if (!attached->bindings.empty()) servers_->OfferGateway(server, std::move(attached));
}

// Appends the servers of the container, with or without a gateway; the callers ask servers_ about
// each. Being quiet, the lookup does not wait for servers to turn up.
int CidCache::ServersWithGateways(const char* caller, uint32_t cid,
                                  std::vector<FServer*>* servers) {
  if (cid == 0) {
    KTRACE(Cidcache, Err, "%s failed, req for invalid cid 0", caller);
    return EINVAL;
  }
  Op op(client_);
  LockedEntry entry;
  if (int err = op.Wait(AllocateAndFillEntry(op, LocatedCid(cid), false, &entry, /*quiet=*/true,
                                             /*needTirnGwInfo=*/true))) {
    KTRACE(Cidcache, Err, "%s failed, could not allocate entry for cid %u, in cidcache", caller,
           cid);
    return err;
  }
  // The lock on the entry ends with this method, so the pointers are copied out for use after it.
  for (const auto& replica : entry->servers) servers->push_back(replica.server);
  return 0;
}

int CidCache::GetTirnGatewayInfo(uint32_t cid, std::vector<GatewayInfo>* gateways,
                                 size_t capacity) {
  std::vector<FServer*> servers;
  // The reason is not passed on: apart from container 0, each failure becomes EFAULT.
  if (ServersWithGateways("GetTirnGatewayInfo", cid, &servers) != 0)
    return cid == 0 ? EINVAL : EFAULT;
  for (const FServer* server : servers) {
    const auto gateway = servers_->Gateway(*server);
    // Only gateways that are taken use up capacity. Finding none is still a success, with nothing
    // appended.
    if (capacity == 0 || !gateway || gateway->info.gatewayid() <= 0) continue;
    gateways->push_back(gateway->info);
    --capacity;
  }
  return 0;
}

int CidCache::GetTirnGwBinding(uint32_t cid, uint64_t gatewayId, RpcBinding** binding,
                               int* serverId) {
  std::vector<FServer*> servers;
  if (int err = ServersWithGateways("GetTirnGwBinding", cid, &servers)) return err;
  for (const FServer* server : servers) {
    const auto gateway = servers_->Gateway(*server);
    // The first server with this gateway decides, and the results are written only then. Container
    // and keyOffset_ together pick the binding: a sum of 10 with three bindings gives index 1, so
    // containers spread over the ways there are.
    if (!gateway || static_cast<uint64_t>(gateway->info.gatewayid()) != gatewayId) continue;
    *binding = gateway->bindings[(LocatedCid(cid) + keyOffset_) % gateway->bindings.size()];
    *serverId = server->id;
    return 0;
  }
  KTRACE(Cidcache, Debug, "XGW:NO tirn gw binding for cid: %u.", cid);
  return ENODEV;
}

}  // namespace kivo::fs
