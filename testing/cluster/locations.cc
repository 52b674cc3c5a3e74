// The location service: volumes, containers and the servers that hold them, users. And the
// host-statistics service, which accepts every command.
#include <grp.h>
#include <pwd.h>

#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/cluster/tier.h"
#include "testing/rdma_listener.h"
#include "testing/rdma_network.h"
#include "testing/ticket.h"

namespace kivo::fs::standin {
namespace {

constexpr int kLoopback = 0x7f000001;
constexpr int kNowhere = 0x7f0000fe;  // an address of this host where nobody listens
constexpr char kZooKeeper[] = "127.0.0.1:5181";

// Of one volume, or of all.
uint64_t UsedMb(const StandInCluster& cluster, const StandInCluster::Volume* volume) {
  uint64_t pages = 0;
  for (const auto& [cid, container] : cluster.containers) {
    if (!volume || container.volume == volume->id) pages += cluster.tree.CountPages(cid);
  }
  return pages * kPageSize >> 20;
}

void Describe(StandInCluster& c, const StandInCluster::Volume& volume,
              diva::VolumeProperties* properties) {
  properties->set_volumename(volume.name);
  properties->set_volumeid(volume.id);
  properties->set_rootcontainerid(volume.cids[0]);
  if (volume.quotaMb != 0) properties->set_volumequotasizemb(volume.quotaMb);
  if (c.tier().enabled()) {
    properties->mutable_tierprops()->set_tierid(kTierId);
    properties->set_ismirrorvol(c.tier().settings.isMirror);
    properties->set_numecdatacolumns(3);
    properties->set_ecstripedepthmb(c.tier().settings.stripeDepth >> 20);
  }
  properties->set_mounted(c.IsMounted(volume));
  if (c.IsMounted(volume)) volume.mount.Put(properties->mutable_mountdirfid());
}

// All containers of the volume but the one with its root directory.
int AssignContainers(StandInCluster& c, const diva::ContainerAssignRequest& request,
                     diva::ContainerAssignResponse& reply) {
  const auto volume = c.volumes.find(request.volumeid());
  if (volume == c.volumes.end()) return ENOENT;
  for (size_t i = 1; i < volume->second.cids.size(); ++i) {
    c.Describe(c.containers.at(volume->second.cids[i]), reply.add_containers());
  }
  reply.set_containerbuffersizemb(256);
  return 0;
}

int LookUpContainers(StandInCluster& c, const diva::ContainerLookupRequest& request,
                     diva::ContainerLookupResponse& reply) {
  for (const uint32_t cid : request.containerid()) {
    const auto snapshot = c.snapshots.find(cid);
    const bool isSnapshot = snapshot != c.snapshots.end();
    const auto found = c.containers.find(isSnapshot ? snapshot->second.cid : cid);
    if (found == c.containers.end()) return ENOENT;
    diva::ContainerInfo* info = reply.add_containers();
    c.Describe(found->second, info);
    info->set_containerid(cid);
    if (isSnapshot) info->set_rwcontainerid(found->first);
    if (c.tier().settings.isMirror) info->set_mirrorcontainer(1);
    if (!request.needtirngwinfo() || !c.tier().enabled()) continue;
    for (Server& server : *info->mutable_aservers()) c.tier().Describe(server.mutable_tirngwinfo());
  }
  return 0;
}

// Where a volume's root directory lies; without a volume only where this service itself is.
int LookUpRoot(StandInCluster& c, const diva::ContainerRootLookupRequest& request,
               diva::ContainerRootLookupResponse& reply) {
  if (request.has_rootpath()) {
    const auto* volume = c.FindVolume(0, request.rootpath());
    if (!volume) return ENOENT;
    c.Describe(c.containers.at(volume->cids[0]), reply.mutable_container());
  }
  if (request.needzkinfo()) reply.set_zkconnectstring(kZooKeeper);
  if (request.wantclienttopo()) reply.set_clienttopo("/data/default-rack/client");
  if (!request.wantdivaips()) return 0;
  for (const bool answers : {true, false}) {
    for (int i = 0; i < c.options().divas; ++i) {
      if (c.diva(i).answers() != answers) continue;
      IPPort address;
      address.set_port(c.diva(i).port());
      for (int port = 1; port < c.options().divaPorts; ++port) {
        address.add_additionalports(c.diva(i, port).port());
      }
      address.add_hosts(kLoopback);
      if (c.options().isOutside) {
        *reply.add_externalipports() = address;
        if (!answers) *reply.add_unreachableextipports() = address;
        address.set_hosts(0, kNowhere);
      }
      *reply.add_ipports() = address;
      if (!answers) *reply.add_unreachableipports() = address;
    }
  }
  return 0;
}

// A file server is said to have failed. When it has, the next one becomes the master.
int ReplaceFailedServer(StandInCluster& c, const diva::ContainerOnFileServerFailRequest& request,
                        diva::ContainerOnFileServerFailResponse& reply) {
  const auto found = c.containers.find(request.containerid());
  if (found == c.containers.end()) return ENOENT;
  std::vector<int>& servers = found->second.servers;
  const auto alive =
      std::find_if(servers.begin(), servers.end(), [&](int i) { return c.server(i).answers(); });
  if (alive == servers.end()) return ESRCH;
  std::rotate(servers.begin(), alive, alive + 1);
  c.Describe(found->second, reply.mutable_container());
  return c.server(servers[0]).port() == request.fileserver().port() ? EAGAIN : 0;
}

int LookUpVolume(StandInCluster& c, const diva::VolumeLookupRequest& request,
                 diva::VolumeLookupResponse& reply) {
  if (request.needclusterinfo()) {
    reply.set_clustercapacitysizemb(c.capacityMb());
    reply.set_clusteroccupiedsizemb(UsedMb(c, nullptr));
  }
  const auto container = c.containers.find(request.rootcid());
  const int id = container == c.containers.end() ? request.volumeid() : container->second.volume;
  const auto* volume = c.FindVolume(id, request.volumename());
  if (!volume) return ENOENT;
  diva::VolumeInfo* info = reply.mutable_volinfo();
  info->set_volumeid(volume->id);
  Describe(c, *volume, info->mutable_volproperties());
  info->mutable_volquota()->set_volumequotasizemb(volume->quotaMb);
  info->mutable_volquota()->set_volumeusedsizemb(UsedMb(c, volume));
  c.Describe(c.containers.at(volume->cids[0]), info->mutable_rootcontainer());
  return 0;
}

int LookUpVolumeProperties(StandInCluster& c, const diva::VolumePropertiesLookupRequest& request,
                           diva::VolumePropertiesLookupResponse& reply) {
  const auto* volume = c.FindVolume(request.volumeid(), "");
  if (!volume) return ENOENT;
  Describe(c, *volume, reply.mutable_volproperties());
  return 0;
}

int ListContainers(StandInCluster& c, const diva::VolumeContainersMapRequest& request,
                   diva::VolumeContainersMapResponse& reply) {
  const auto named = c.containers.find(request.namecontainer());
  const auto* volume =
      c.FindVolume(named != c.containers.end() ? named->second.volume : request.volumeid(),
                   request.volumename());
  if (!volume) return ENOENT;
  for (const uint32_t cid : volume->cids) {
    if (static_cast<int>(cid) < request.startcontainerid()) continue;
    if (reply.containers_size() == request.numcontainers()) {
      reply.set_hasmorecontainers(true);
      break;
    }
    c.Describe(c.containers.at(cid), reply.add_containers());
  }
  return 0;
}

int GetClusterInfo(StandInCluster& c, const diva::ClusterInfoRequest&,
                   diva::ClusterInfoResponse& reply) {
  const uint64_t used = UsedMb(c, nullptr);
  reply.set_clustercapacitysizemb(c.capacityMb());
  reply.set_clusteroccupiedsizemb(used);
  reply.set_clusterfreesizemb(c.capacityMb() - std::min(c.capacityMb(), used));
  reply.set_zkconnectstring(kZooKeeper);
  return 0;
}

int GetZooKeeper(StandInCluster&, const diva::GetZkConnectStringRequest&,
                 diva::GetZkConnectStringResponse& reply) {
  reply.set_zkconnectstring(kZooKeeper);
  return 0;
}

// The user whom the cluster numbers so. Null when there is none.
const passwd* FindUser(const StandInCluster& c, uint32_t uid) {
  for (const auto& [name, ids] : c.renumbered) {
    if (ids[0] == static_cast<int>(uid)) return getpwnam(name.c_str());
  }
  const passwd* user = getpwuid(uid);
  return user && !c.renumbered.contains(user->pw_name) ? user : nullptr;
}

// All users and groups of this host are users of the cluster.
int ResolveUser(StandInCluster& c, const diva::ResolveUserRequest& request,
                diva::ResolveUserResponse& reply) {
  const passwd* user =
      request.has_username() ? getpwnam(request.username().c_str()) : FindUser(c, request.uid());
  if (!user) return EINVAL;
  CredentialsMsg* creds = reply.mutable_creds();
  creds->set_username(user->pw_name);
  if (const auto other = c.renumbered.find(user->pw_name); other != c.renumbered.end()) {
    creds->set_uid(other->second[0]);
    creds->mutable_gids()->Add(other->second.begin() + 1, other->second.end());
  } else {
    creds->set_uid(user->pw_uid);
    gid_t groups[256];
    int count = std::size(groups);
    getgrouplist(user->pw_name, user->pw_gid, groups, &count);
    for (int i = 0; i < std::min<int>(count, std::size(groups)); ++i) creds->add_gids(groups[i]);
  }
  c.callers().AddLeave(creds);
  return 0;
}

int ResolveNames(StandInCluster& c, const diva::ResolveCredsRequest& request,
                 diva::ResolveCredsResponse& reply) {
  if (request.has_username()) {
    const passwd* user = getpwnam(request.username().c_str());
    if (!user) return EINVAL;
    const auto other = c.renumbered.find(user->pw_name);
    reply.set_uid(other == c.renumbered.end() ? user->pw_uid : other->second[0]);
  }
  if (request.has_groupname()) {
    const group* group = getgrnam(request.groupname().c_str());
    if (!group) return EINVAL;
    reply.set_gid(group->gr_gid);
  }
  return 0;
}

int ResolveKeyCloakUser(StandInCluster& c, const diva::ResolveKeyCloakUserRequest& request,
                        diva::ResolveKeyCloakUserResponse& reply) {
  for (const auto& [name, ids] : c.users) {
    if (request.has_username() ? name != request.username() : ids[0] != request.uid()) continue;
    CredentialsMsg* creds = reply.mutable_creds();
    creds->set_username(name);
    creds->set_uid(ids[0]);
    creds->mutable_gids()->Add(ids.begin() + 1, ids.end());
    c.callers().AddLeave(creds);
    return 0;
  }
  return ENOENT;
}

int ResolveGroup(StandInCluster& c, const diva::ResolveGroupRequest& request,
                 diva::ResolveGroupResponse& reply) {
  for (const auto& [name, gid] : c.groups) {
    if (request.has_groupname() ? name != request.groupname() : gid != request.gid()) continue;
    reply.set_groupname(name);
    reply.set_gid(gid);
    return 0;
  }
  return ENOENT;
}

int GetServerKey(StandInCluster& c, const diva::GetServerKeyRequest&,
                 diva::GetServerKeyResponse& reply) {
  reply.mutable_serverkey()->set_key(c.options().serverKey);
  return 0;
}

int GetServerTicket(StandInCluster& c, const diva::GetServerTicketRequest& request,
                    diva::GetServerTicketResponse& reply) {
  *reply.mutable_serverticket() = MakeTicket(c.options().serverKey, request.creds().uid());
  return 0;
}

template <class Request, class Reply>
int Accept(StandInCluster&, const Request&, Reply&) {
  return 0;
}

}  // namespace

void StandInCluster::Describe(const Container& container, diva::ContainerInfo* info) {
  info->set_containerid(container.cid);
  info->set_volumeid(container.volume);
  info->set_namecontainer(container.cid == volumes[container.volume].cids[0]);
  const auto isAbsent = [&](int i) {
    return servers_[i]->restartedFor() < std::chrono::milliseconds(habits.absentMillis);
  };
  for (const int i : container.servers) {
    if (isAbsent(i)) continue;
    Server* server = info->add_aservers();
    server->set_serverid(servers_[i]->id());
    server->set_hostname(options_.name + std::to_string(i));
    IPAddress* address = server->add_ips();
    if (options_.rdma) server->add_rdmaports(servers_[i]->rdma()->port());
    address->set_host(options_.rdma ? kivo::testing::RdmaIp() : kLoopback);
    address->set_port(servers_[i]->port());
    address->set_hostname(server->hostname());
    if (!options_.isOutside) continue;
    *server->add_externalips() = *address;
    server->add_externalports(address->port());
    address->set_host(kNowhere);
  }
  if (!container.servers.empty() && !isAbsent(container.servers[0])) {
    *info->mutable_mserver() = info->aservers(0);
  }
}

void ServeLocations(StandInCluster* c) {
  const auto on = [c](int procedure, auto* function) {
    c->onLocked(DivaProgramId, procedure, function);
  };
  on(diva::ContainerAssignProc, AssignContainers);
  on(diva::ContainerLookupProc, LookUpContainers);
  on(diva::ContainerRootLookupProc, LookUpRoot);
  on(diva::ContainerOnFileServerFailProc, ReplaceFailedServer);
  on(diva::VolumeLookupProc, LookUpVolume);
  on(diva::VolumePropertiesLookupProc, LookUpVolumeProperties);
  on(diva::VolumeContainersMapProc, ListContainers);
  on(diva::ClusterInfoProc, GetClusterInfo);
  on(diva::GetZkConnectStringProc, GetZooKeeper);
  on(diva::ResolveUserProc, ResolveUser);
  on(diva::ResolveCredsProc, ResolveNames);
  on(diva::ResolveKeyCloakUserProc, ResolveKeyCloakUser);
  on(diva::ResolveGroupProc, ResolveGroup);
  if (!c->options().serverKey.empty()) {
    on(diva::GetServerKeyProc, GetServerKey);
    on(diva::GetServerTicketProc, GetServerTicket);
  }
  c->onLocked(
      HoststatsProgramId, clustermetrics::ExecuteCommandProc,
      Accept<clustermetrics::ExecuteCommandRequest, clustermetrics::ExecuteCommandResponse>);
}

}  // namespace kivo::fs::standin
