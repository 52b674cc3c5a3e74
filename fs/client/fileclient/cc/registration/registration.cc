/*
 * Registers the daemon with the DIVA and holds the entries through which KivClient and CidCache
 * reach a Registration. Introduce gathers host name, addresses, id, statistics, devices and
 * credentials; RegisterPosixClient sends them and, once accepted, keeps the device list, carries
 * out the commands of the answer, updates the cluster group and, for an NFS server, starts the
 * referral monitor. The id and host name that Introduce stores under identityMutex_ also mark the
 * devices listed by later heartbeats, so registration belongs before them.
 */
#include "fs/client/fileclient/cc/registration/registration.h"

#include <charconv>
#include <cstring>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/registration/cluster_group.h"
#include "fs/client/fileclient/cc/registration/heartbeat_stats.h"
#include "fs/common/build_version.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/errors.h"
#include "fs/common/files.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/local_addresses.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_call.h"

namespace kivo::fs {
namespace {

constexpr size_t kMaxName = 255;  // of the host, and of the file that has it

constexpr DivaPolicy kRegister{.procedure = diva::FileServerRegisterProc,
                               .name = "Registration RPC",
                               .needsMaster = true,
                               .mayBeUnknown = true,
                               .maxNotReady = 3};

// Gives EINVAL for a path that is too long and ENOENT for every other failure, whatever ReadFile
// returned; the real cause is only in the trace.
int ReadHostName(const std::string& home, std::string* name) {
  const std::string path = home + "/hostname";
  if (path.size() > kMaxName) {
    KTRACE(Cidcache, Err, "hostname file:%s path too long", path.substr(0, kMaxName).c_str());
    return EINVAL;
  }
  std::string text;
  // The name ends at the first newline or zero byte, so "host1\nmore" gives "host1". The explicit
  // length of 2 is what makes the zero byte part of the set.
  const int err = ReadFile(path, &text);
  *name = text.substr(0, text.find_first_of(std::string_view("\n\0", 2)));
  if (err != 0) {
    KTRACE(Cidcache, Err, "Open hostname file %s failed: %s %d", path.c_str(), STRERROR(err), err);
  } else if (text.empty()) {
    KTRACE(Cidcache, Err, "HostNameFile %s is empty", path.c_str());
  } else if (name->empty()) {
    KTRACE(Cidcache, Err, "HostNameFile %s has empty string", path.c_str());
  } else if (name->size() > kMaxName) {
    KTRACE(Cidcache, Err, "HostName %s is greater than max expected len %zu", name->c_str(),
           kMaxName + 1);
  } else {
    return 0;
  }
  KTRACE(Cidcache, Err, "Couldn't obtain hostname from file:%s", path.c_str());
  return ENOENT;
}

// As they are now: the RPC layer has those of its start.
std::vector<IpAddr> CurrentAddresses() {
  ifaddrs* interfaces;
  // Without a fresh list, the one from the start of the RPC layer has to do.
  if (getifaddrs(&interfaces) != 0) return RpcThr::GetLocalIpAddresses();
  LocalAddresses addresses;
  addresses.Load(interfaces, /*populateHostNames=*/false);
  freeifaddrs(interfaces);
  return addresses.GetLocalIpAddresses();
}

// The host name must already be in the request, as each address gets a copy of it. Having no
// address at all is an error, on which Introduce tells the caller to shut down.
int AddLocalAddresses(diva::FileServerRegisterRequest* request) {
  const std::string& host = request->hostname();
  const std::vector<IpAddr> ips = CurrentAddresses();
  for (const IpAddr& ip : ips) {
    IPAddress* address =
        ip.has_ipv6() ? request->add_serveripv6addrs() : request->add_serveraddresses();
    ip.toIPAddress(address);
    address->set_hostname(host);
  }
  if (!ips.empty()) return 0;
  if (const char* subnets = getenv("KIVO_SUBNETS")) {
    KTRACE(Cidcache, Err,
           "Could not find local IP address with mask %s for %s. Verify that the subnet mask "
           "provided is valid.  Exiting",
           subnets, host.c_str());
  } else {
    KTRACE(Cidcache, Err, "Could not find local IP address for %s. Exiting.", host.c_str());
  }
  return EADDRNOTAVAIL;
}

// The caller's directory goes before the environment, and that before the default.
std::string HomeOf(const char* given) {
  const char* home = given ? given : getenv("KIVO_HOME");
  return home ? home : "/opt/kivo";
}

}  // namespace

// NFS4_HEAPSIZE is looked at once, here. Its mere presence, whatever the value, turns on the
// memory checks of the heartbeats.
Registration::Registration(CidCache& cache)
    : cache_(cache),
      memoryGuard_(cache.memoryLimits()),
      nfs4TrackMem_(getenv("NFS4_HEAPSIZE") != nullptr) {}

// Reads hex digits without a prefix: "1f" gives 31. At most 16 characters are looked at, which is
// just what 64 bits can hold, so the number can't overflow; what follows the digits is ignored.
int Registration::readHostId(const std::string& path, uint64_t* hostId) {
  std::string text;
  if (ReadFile(path, &text) != 0) return -1;
  const char* end = text.data() + std::min<size_t>(text.size(), 16);
  if (std::from_chars(text.data(), end, *hostId, 16).ec != std::errc()) return -1;
  KTRACE(Cidcache, Debug, "hostid from file %lu ", *hostId);
  return 0;
}

void Registration::PopulateDeviceInfo(Devices* devices) const {
  // Copied under the lock, so that id and name belong together, and released before the slower
  // walk over the interfaces.
  std::unique_lock lock(identityMutex_);
  const uint64_t id = fsId_;
  const std::string host = hname_;
  lock.unlock();
  ListDevices(id, host, devices);
}

std::string Registration::MasterAddress() const {
  const RpcBinding* diva = cache_.divas().GetDivaBinding(/*needsMaster=*/true);
  return diva ? diva->GetPeerSockAddr() : "";
}

// Says who and where the daemon is.
int Registration::Introduce(const char* mntPath, uint64_t* fsId, int* shutdown, bool asNfs,
                            const std::string& home, diva::FileServerRegisterRequest* request) {
  // A missing host name leaves *shutdown as it was, whereas missing addresses or a missing host id
  // set it.
  if (int err = ReadHostName(home, request->mutable_hostname())) return err;
  if (int err = AddLocalAddresses(request)) return *shutdown = 1, err;
  // An id from the caller is kept. Otherwise an NFS server takes the host id itself, and a mount
  // hashes its path with the host id as seed, so the same path on the same host gets the same id
  // after a restart. The mask clears the top bit, which keeps the hash non-negative in the signed
  // field of the request. The result is handed back through fsId.
  if (*fsId != 0) {
    KTRACE(Cidcache, Debug, "fsid has been passed %lu ", *fsId);
  } else if (uint64_t hostId; readHostId(home + "/hostid", &hostId) == 0) {
    *fsId = asNfs ? hostId
                  : MurmurHash64A(mntPath, static_cast<int>(strlen(mntPath)), hostId) & INT64_MAX;
    KTRACE(Cidcache, Debug, "fsid has been generated %lu ", *fsId);
  } else {
    KTRACE(Cidcache, Debug, "Could not read hostid file");
    return *shutdown = 1, ENOENT;
  }
  {
    // Has to happen before PopulateDeviceInfo below, which marks the devices with these two. The
    // block ends the lock first, because that method takes it itself.
    std::lock_guard lock(identityMutex_);
    fsId_ = *fsId;
    hname_ = request->hostname();
  }
  request->set_fileserverid(static_cast<int64_t>(*fsId));
  request->set_buildversion(getKivoBuildVersion());
  request->set_ipv6support(true);
  request->set_nfsserver(true);  // to the DIVA every daemon is one
  request->set_clienttype(diva::NFS_V4);
  FillHeartbeatStats(request->mutable_hbstats());
  PopulateDeviceInfo(request->mutable_devices());
  return cache_.client().AddCredentials(request->mutable_creds());
}

// The caller must look at *shutdown as well as at the result: a DIVA that refuses POSIX clients
// gives 0 with *shutdown set.
int Registration::RegisterPosixClient(const char* mntPath, uint64_t* fsId, int* shutdown,
                                      bool registerAsNfs, const char* fuse_home) {
  diva::FileServerRegisterRequest request;
  if (int err = Introduce(mntPath, fsId, shutdown, registerAsNfs, HomeOf(fuse_home), &request)) {
    return err;
  }
  const std::string owner = apiCommonGetUserName(cache_.client().clientUid());
  // An NFS server needs the monitor's ticket before it registers, since handling the answer may
  // already send the monitor a request.
  if (!registerAsNfs) {
    request.set_registerasclient(true);
    request.mutable_posixclientinfo()->set_mountpath(mntPath);
    request.mutable_posixclientinfo()->set_owner(owner);
  } else if (int err = GenerateNfsMonTicket()) {
    KTRACE(Cidcache, Err, "Could not generate the ticket to communicate to nfsmon, err %d", err);
    return err;
  }

  KTRACE(Cidcache, Info, "Registering to DIVA %s, with mount path %s, user %s",
         MasterAddress().c_str(), mntPath, owner.c_str());
  diva::FileServerRegisterResponse reply;
  if (const int code = cache_.divas().Call(kRegister, request, &reply)) {
    // A code that equals the status is the DIVA's refusal, not a failed call; err is then 0 and
    // the status in the last message tells the reason. The code is returned either way.
    const int err = code == reply.status() ? 0 : code;
    if (err == ENOSYS) {
      KTRACE(
          Cidcache, Err,
          "Registration RPC failed possibly due to use of non impersonated ticket. Please use an "
          "impersonated ticket");
    } else if (err != 0) {
      KTRACE(Cidcache, Err, "Registering to DIVA %s failed with %s(%d)", MasterAddress().c_str(),
             STRERROR(err), err);
    }
    KTRACE(Cidcache, Err, "Heartbeating to DIVA %s failed with err %d, status %d",
           MasterAddress().c_str(), err, reply.status());
    return *shutdown = 1, code;
  }

  // The base for the device checks of the heartbeats. It is the list that was sent, not a new one,
  // so a change since then is still noticed.
  registeredDevices_ = request.devices();
  // A location service that says nothing of mounts is no reason to end one.
  const bool isRefused = reply.has_isposixclientsupported() && !reply.isposixclientsupported();
  if (!registerAsNfs && isRefused) return *shutdown = 1, 0;
  // With null for reregister, a command to register again is only logged here. A server key goes
  // to the monitor even if there are no commands. A failure to reach the monitor does not undo the
  // registration.
  HandleFileServerCmds(reply.fileservercmds(), reply.has_serverkey() ? &reply.serverkey() : nullptr,
                       nullptr, registerAsNfs);
  const bool isInGroup = !reply.ccconfs().empty();
  if (isInGroup) {
    KTRACE(Cidcache, Info, "Received Cluster Group info numClusters %d numReferrals %d",
           reply.ccconfs_size(), reply.extnfsservers_size());
  }
  // Called for an empty list too, while a heartbeat whose answer has no clusters returns before
  // its own call.
  UpdateGlobalNsClusters(reply.ccconfs(), registerAsNfs, OldGroupFiles::kRemove);
  if (!registerAsNfs) return 0;
  if (isInGroup && !reply.extnfsservers().empty()) UpdateReferrals(reply.extnfsservers());
  // Comes after the list is set, so that even an immediate first run finds it. Registering again
  // does no harm: the path stays, and the flag prevents a second thread.
  referrals_.Start(*fsId);
  return 0;
}

// ==== The entries

std::shared_ptr<Registration> CidCache::NewRegistration(CidCache& cache) {
  return std::make_shared<Registration>(cache);
}

int CidCache::RegisterPosixClient(const char* mntPath, uint64_t* fsId, int* shutdown,
                                  bool registerAsNfs, const char* fuse_home) {
  return registration_->RegisterPosixClient(mntPath, fsId, shutdown, registerAsNfs, fuse_home);
}

int CidCache::PosixClientHeartbeat(uint64_t fsId, int* reregister, bool heartbeatAsNfs,
                                   uint32_t* heartbeatInterval) {
  return registration_->PosixClientHeartbeat(fsId, reregister, heartbeatAsNfs, heartbeatInterval);
}

// The devices carry the id and host name of the latest registration, not those of the request
// given here.
void CidCache::PopulateDeviceInfo(diva::FileServerRegisterRequest* request) const {
  registration_->PopulateDeviceInfo(request->mutable_devices());
}

// Checks on each call, whether or not NFS4_HEAPSIZE is set, unlike the heartbeats. Both may run at
// once, as the guard has its own lock.
void CidCache::CheckMemoryThresholds() { registration_->memoryGuard().CheckMemoryThresholds(); }

int KivClient::RegisterPosixClient(const char* fuseMount, uint64_t* fsId, int* shutdown,
                                   bool registerAsNfs, const char* fuse_home) {
  return cidCache_->RegisterPosixClient(fuseMount, fsId, shutdown, registerAsNfs, fuse_home);
}

int KivClient::FuseHeartbeat(uint64_t fsId, int* reRegister, bool heartbeatAsNfs,
                             uint32_t* heartbeatInterval) {
  return cidCache_->PosixClientHeartbeat(fsId, reRegister, heartbeatAsNfs, heartbeatInterval);
}

void KivClient::SetSupportRdmaTransport(bool val) {
  constexpr int kPauseSeconds = 3600;
  // Turns the pause into a number of ticket refreshes: with an interval of 300 seconds, 3600 / 300
  // gives 12. The division drops a remainder, and the interval must not be 0.
  retryRdmaRequestTimer = val ? 0 : kPauseSeconds / ClientSettings().ticketRefreshInterval;
  supportRdmaTransport_ = val;
}

}  // namespace kivo::fs
