// NFS servers outside the cluster, to which this process, an NFS server, refers its clients.
//
// The location service lists them. The host hears of them through its two callbacks; a program of
// the installation is run now and then to ask them for their exports, and leaves the answer in a
// file, which the next heartbeat takes along.
#pragma once

#include <google/protobuf/repeated_ptr_field.h>

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "fs/common/periodic_thread.h"

namespace kivo::fs {

namespace diva {
class ExternalNfsServer;
class FileServerHeartbeatRequest;
}  // namespace diva

struct Referral {
  std::string name;
  std::string ips;  // separated by commas
};

inline std::atomic<int> g_FetchExportsInterval = 600;  // seconds between two runs of the program

// Tells the host, on this thread, and the monitor. Does nothing for a host without both callbacks.
void UpdateReferrals(const google::protobuf::RepeatedPtrField<diva::ExternalNfsServer>& servers);
// The list for the monitor's next runs.
void SetReferralInfoPointers(std::vector<Referral> referrals);

// Runs the program. One of a process's monitors does so at a time; the others only take the file.
class ReferralMonitor {
 public:
  ~ReferralMonitor();

  // The first call names the file.
  void Start(uint64_t fsId);
  // Puts the file's content into the heartbeat and removes it. Anybody can make files there, so one
  // that neither root nor this user owns does not count.
  void FillExternalNFSServersInfo(diva::FileServerHeartbeatRequest* request) const;

 private:
  void ReferralMonitorThread() const;

  std::string extnfsInfoPath_;
  PeriodicThread referralThread_;
};

}  // namespace kivo::fs
