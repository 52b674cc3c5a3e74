// Heartbeats, and the commands that their answers bring.
#include "fs/client/fileclient/cc/base/rpc_reply.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/registration/cluster_group.h"
#include "fs/client/fileclient/cc/registration/heartbeat_stats.h"
#include "fs/client/fileclient/cc/registration/registration.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr DivaPolicy kHeartbeat{.procedure = diva::FileServerHeartbeatProc,
                                .name = "Heartbeat RPC",
                                .needsMaster = true,
                                .maxNotReady = 3};
constexpr int kHeartbeatsPerMemoryCheck = 60;

// Shared by all registrations of the process, hence atomic. A request carries the number accepted
// before it, so the first one says 0.
std::atomic<uint32_t> requestNum = 0;  // heartbeats of this process that were accepted

}  // namespace

// Builds the request, sends it and applies the answer. For an NFS server the device check comes
// first, and a change ends the heartbeat before the DIVA is called: the caller then finds
// *reregister set, even when 0 is returned. *heartbeatInterval is written only if the answer has
// one, so the caller must have given it a value.
int Registration::PosixClientHeartbeat(uint64_t fsId, int* reregister, bool heartbeatAsNfs,
                                       uint32_t* heartbeatInterval) {
  diva::FileServerHeartbeatRequest request;
  request.set_ipv6support(true);
  request.set_fileserverid(static_cast<int64_t>(fsId));
  request.set_nfsserver(true);
  request.set_requestnum(requestNum);
  if (heartbeatAsNfs) {
    bool changeInDeviceInfo = false;
    const int err = ProcessNfsHeartBeat(&request, &changeInDeviceInfo, reregister);
    if (changeInDeviceInfo) {
      KTRACE(Cidcache, Debug, "Change in device information. Return %d", err);
      return err;
    }
    referrals_.FillExternalNFSServersInfo(&request);
  } else {
    request.set_nfsclientheartbeat(true);
  }
  if (int err = cache_.client().AddCredentials(request.mutable_creds())) return err;
  FillHeartbeatStats(request.mutable_hbstats());
  if (nfs4TrackMem_) {
    // One heartbeat in 60 measures. It does so before the stats are filled, so an alarm raised
    // here goes out with this very request.
    if (memUsageChk_++ % kHeartbeatsPerMemoryCheck == 0) memoryGuard_.CheckMemoryThresholds();
    memoryGuard_.PopulateMemoryStats(request.mutable_hbstats());
  }

  diva::FileServerHeartbeatResponse reply;
  if (const int code = cache_.divas().Call(kHeartbeat, request, &reply)) {
    // A code equal to reply.status() is the DIVA's own verdict, not a failure of the call, and
    // gets only the second message.
    if (code != reply.status() && !KivoTicketErr(code)) {
      KTRACE(Cidcache, Err, "Heartbeat RPC to DIVA %s failed with error %s(%d)",
             MasterAddress().c_str(), STRERROR(code), code);
    }
    KTRACE(Cidcache, Err, "Heartbeating to DIVA %s failed with status %d", MasterAddress().c_str(),
           code);
    return code;
  }

  ++requestNum;
  // The failed addresses in it have now been told. After a failed call they stay, and the next
  // heartbeat repeats them. This has to precede the commands below, whose handling may save a new
  // answer of the monitor.
  if (heartbeatAsNfs) savedMonResp_.Clear();
  if (!reply.fileservercmds().empty()) {
    // The result is dropped: a monitor that can't be reached is logged by SendReqToNfsMon and does
    // not fail the heartbeat.
    HandleFileServerCmds(reply.fileservercmds(), nullptr, reregister, heartbeatAsNfs);
    // Puts the next device check a full round of eight heartbeats away, as registering lists the
    // devices anyway.
    if (reregister && *reregister) numHeartBeats_ = 0;
  }
  if (reply.has_heartbeatintervalmillisec()) *heartbeatInterval = reply.heartbeatintervalmillisec();
  if (reply.has_supportrdmatransport()) {
    cache_.client().SetSupportRdmaTransport(reply.supportrdmatransport());
  }
  if (reply.ccconfs().empty()) return 0;
  KTRACE(Cidcache, Info, "Received Cluster Group info numClusters %d numReferrals %d",
         reply.ccconfs_size(), reply.extnfsservers_size());
  UpdateGlobalNsClusters(reply.ccconfs(), heartbeatAsNfs);
  if (heartbeatAsNfs && !reply.extnfsservers().empty()) UpdateReferrals(reply.extnfsservers());
  return 0;
}

// A wish for registration is passed to the caller through reregister, which may be null; commands
// about virtual addresses are gathered, so that the monitor gets one request for all of them. Only
// an NFS server sends it. A server key is reason enough to send it without any command.
int Registration::HandleFileServerCmds(const Commands& sCmds, const Key* serverKey, int* reregister,
                                       bool isNfsServer) {
  using Command = diva::FileServerCommand;
  VirtualIPMonitorRequest forMonitor;
  for (const Command& command : sCmds) {
    switch (command.work()) {
      case Command::SERVER_REGISTRATION:
        KTRACE(Cidcache, Info, "DIVA asked to reregister");
        if (reregister) *reregister = 1;
        break;
      case Command::RELINQUISH_ALL_VIPS_REREG:
        KTRACE(Cidcache, Info, "DIVA asked to relenquish all ips and reregister");
        if (reregister) *reregister = 1;
        // This command asks for both: the flag for the caller, and the monitor giving up its
        // addresses.
        [[fallthrough]];
      case Command::TAKEOVER_VIRTUAL_IP:
      case Command::RELINQUISH_VIRTUAL_IP:
      case Command::RELINQUISH_ALL_VIRTUAL_IPS:
        *forMonitor.add_fileservercmds() = command;
        break;
      case Command::NO_WORK:
      case Command::VOLUME_PROPERTIES:
        break;
      default:
        KTRACE(Cidcache, Warn, "Unknown command received from DIVA %d", int{command.work()});
    }
  }
  if (!isNfsServer || (forMonitor.fileservercmds().empty() && !serverKey)) return 0;
  if (serverKey) {
    KTRACE(Cidcache, Debug, "Pushing the key information to nfs monitor");
    *forMonitor.mutable_serverkey() = *serverKey;
  }
  return SendReqToNfsMon(forMonitor);
}

}  // namespace kivo::fs
