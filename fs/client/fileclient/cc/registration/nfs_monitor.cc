// The node's NFS monitor, which holds the virtual addresses at which NFS clients reach the cluster.
#include <ctime>

#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/registration/registration.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_call.h"

namespace kivo::fs {
namespace {

constexpr uint16_t kMonitorPort = 9995;
constexpr int kHeartbeatsPerDeviceCheck = 8;

}  // namespace

// The first binding to a service of this host makes the ticket for all of them.
int Registration::GenerateNfsMonTicket() {
  // Only the ticket made on the way is wanted; the binding itself goes unused.
  RpcBinding* monitor;
  return cache_.GetLocalServiceBinding(kMonitorPort, &monitor);
}

// The answer is kept only if both the call and the monitor's status are good; its failed addresses
// go out with the next NFS heartbeat. On failure the earlier answer stays.
int Registration::SendReqToNfsMon(const VirtualIPMonitorRequest& request) {
  RpcBinding* monitor;
  VirtualIPMonitorResponse reply;
  int err = cache_.GetLocalServiceBinding(kMonitorPort, &monitor);
  if (err == 0) {
    err = RpcThr::SendRequest(monitor, VirtualIPMonitorProgramId, VirtualIPMonitorProc, &request,
                              &reply);
  }
  if (err != 0 || reply.status() != 0) {
    KTRACE(Cidcache, Err, "VirtualIPMonitorProc failed with status %d, err %d", reply.status(),
           err);
    // An error of the call goes before the monitor's status, which means nothing without an
    // answer.
    return err != 0 ? err : reply.status();
  }
  savedMonResp_ = std::move(reply);
  return 0;
}

int Registration::ProcessNfsHeartBeat(diva::FileServerHeartbeatRequest* request,
                                      bool* changeInDeviceInfo, int* reregister) {
  *request->mutable_failedvips() = savedMonResp_.failedvips();
  // Runs 1, 2, up to 7 and then 0, so one heartbeat in eight goes on to list the devices.
  numHeartBeats_ = (numHeartBeats_ + 1) % kHeartbeatsPerDeviceCheck;
  if (numHeartBeats_ != 0) return 0;

  Devices devices;
  const time_t start = time(nullptr);
  PopulateDeviceInfo(&devices);
  // time() counts whole seconds, so the message starts at a difference of 5.
  if (const double seconds = difftime(time(nullptr), start); seconds > 4) {
    KTRACE(Cidcache, Err, "*** PopulateDeviceInfo() took %f seconds ***", seconds);
  }
  if (!ChangeInDeviceInfo(registeredDevices_, devices)) return 0;

  KTRACE(Cidcache, Debug,
         "Change in device information. Relenquish all vips and re-register with DIVA");
  *changeInDeviceInfo = true;
  // Stored at once, even if the monitor then fails, so that the next check doesn't report the same
  // change again.
  registeredDevices_ = std::move(devices);
  if (reregister) *reregister = 1;
  VirtualIPMonitorRequest giveUp;
  // The heartbeat ends after this without asking the DIVA, so the order to give up the addresses
  // is made here rather than taken from an answer.
  giveUp.add_fileservercmds()->set_work(diva::FileServerCommand::RELINQUISH_ALL_VIRTUAL_IPS);
  return SendReqToNfsMon(giveUp);
}

}  // namespace kivo::fs
