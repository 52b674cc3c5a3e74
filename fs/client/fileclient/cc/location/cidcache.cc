/*
 * Opens the container cache of one cluster, by one of two ways. Both fix the key offset first,
 * which shifts the choice among a server's ports. The way through the location service then sets
 * the DIVA addresses, looks the root volume up while the mount is still soft, and takes over the
 * client's hard mount setting only after that has worked. The other way plants a record that names
 * the given server, and takes DIVAs only where there are some. The process-wide lifetime is read
 * once per cache, by the constructor.
 */
#include "fs/client/fileclient/cc/location/cidcache.h"

#include <cerrno>
#include <random>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/diva/util_key.h"
#include "fs/client/fileclient/cc/location/container_table.h"
#include "fs/client/fileclient/cc/location/snapshot_map.h"
#include "fs/client/fileclient/cc/location/volume_names.h"
#include "fs/common/cluster/diva_ip_port_info.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/rpc/rpc_call.h"
#include "fs/rpc/rpc_trust.h"

namespace kivo::fs {
namespace {

std::atomic<uint32_t> g_expireCidCacheInSecs = 12 * 60 * 60;

// Spreads the clients of a cluster over the ports of its servers, see CidCache::BindingOf.
uint32_t KeyOffset() {
  const std::vector<IpAddr> local = RpcThr::GetLocalIpAddresses();
  if (local.empty()) {
    KTRACE(Cidcache, Err, "CidCache::CreateCache No local IP addresses found, check KIVO_SUBNETS");
  }
  // Without an address this is 0, and so is the offset in both cases that use it. Only the random
  // one still spreads such clients.
  const uint32_t host = local.empty() ? 0 : static_cast<uint32_t>(local[0].hash());
  switch (ClientSettings().rpcServerSelectFuncType) {
    case 1:
      return 0;
    case 2:
      return std::random_device()();
    case 3:
      return host;
  }
  // Any other setting ends here. The product wraps at 32 bits: a hash of 0x80000001 gives 2.
  return 2 * host;
}

}  // namespace

void SetExpireCidCacheInSecs(uint32_t seconds) { g_expireCidCacheInSecs = seconds; }

CidCache::CidCache(KivClient& client)
    : lifetimeSecs_(g_expireCidCacheInSecs.load()),
      client_(client),
      divas_(std::make_unique<DivaAccess>(client, hardMount_)),
      servers_(std::make_unique<ServerTable>()),
      containers_(std::make_unique<ContainerTable>(lifetimeSecs_)),
      snapshots_(std::make_unique<SnapshotMap>()),
      volumes_(std::make_unique<VolumeNames>(lifetimeSecs_)) {}

// Defined here since the header only declares the types that the unique_ptrs hold, and deleting
// them takes their definitions.
CidCache::~CidCache() = default;

int CidCache::Init(const char* rootVolName, const DivaIpPortInfo* divas, uint32_t* rootVolCid) {
  if (!divas || divas->numDivas <= 0) {
    KTRACE(Cidcache, Err, "Cluster's DIVA ip/port not provided, error EAGAIN");
    return EAGAIN;
  }
  keyOffset_ = KeyOffset();
  SetUserKeyAsYormUtilKey(client_.clusterName_);
  divas_->InitDivaBindings(*divas);
  // On a soft mount, so that an unreachable cluster is told to the caller.
  Op op(client_);
  const int err =
      op.Wait(GetCidForVolume(op, rootVolName, std::string(), 0, true, rootVolCid, nullptr));
  if (err != 0) {
    KTRACE(Cidcache, Debug, "Lookup of volume %s failed, error %s(%d): ", rootVolName,
           STRERROR(err), err);
    return err;
  }
  hardMount_ = ClientSettings().hardMount;
  return ReadMemoryLimits(&memoryLimits_);
}

int CidCache::Init(uint32_t rootCid, const Server& rootCidServer, const DivaIpPortInfo* divas) {
  keyOffset_ = KeyOffset();
  hardMount_ = true;
  diva::ContainerInfo info;
  // The one server is entered as replica and as master, so that reads and updates both find it.
  info.set_volumeid(1);
  *info.add_aservers() = rootCidServer;
  *info.mutable_mserver() = rootCidServer;
  AddContainerInfo(rootCid, info, Source{.name = "cidCacheInit", .isSeed = true});
  if (const FServer* server = FindServer(rootCidServer, false)) {
    for (RpcBinding* binding : server->bindings) AllowImpersonation(*binding);
  }
  if (divas && divas->numDivas > 0) divas_->InitDivaBindings(*divas);
  return 0;
}

}  // namespace kivo::fs
