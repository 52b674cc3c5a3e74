// A daemon's life with the location service (DIVA): it registers, heartbeats, and does what the
// answers ask. An NFS server also relays between the DIVA, which assigns virtual addresses, and the
// node's NFS monitor, which sets them up.
//
// CidCache owns one and has the entries. All runs on the daemon's thread, and only one thread at a
// time registers or heartbeats.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>

#include "fs/client/fileclient/cc/registration/devices.h"
#include "fs/client/fileclient/cc/registration/memory_guard.h"
#include "fs/client/fileclient/cc/registration/referrals.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/nfsmon.pb.h"

namespace kivo::fs {

class CidCache;

class Registration {
 public:
  explicit Registration(CidCache& cache);

  [[nodiscard]] int RegisterPosixClient(const char* mntPath, uint64_t* fsId, int* shutdown,
                                        bool registerAsNfs, const char* fuse_home);
  [[nodiscard]] int PosixClientHeartbeat(uint64_t fsId, int* reregister, bool heartbeatAsNfs,
                                         uint32_t* heartbeatInterval);

  // Any thread may use these two.
  void PopulateDeviceInfo(Devices* devices) const;
  MemoryGuard& memoryGuard() { return memoryGuard_; }

  // The number with which the file begins, in hexadecimal. -1 when there is none.
  [[nodiscard]] static int readHostId(const std::string& path, uint64_t* hostId);

 private:
  using Commands = google::protobuf::RepeatedPtrField<diva::FileServerCommand>;

  // ---- registration.cc
  [[nodiscard]] int Introduce(const char* mntPath, uint64_t* fsId, int* shutdown, bool asNfs,
                              const std::string& home, diva::FileServerRegisterRequest* request);
  std::string MasterAddress() const;  // for log lines

  // ---- heartbeat.cc
  // Returns the error of the monitor, if that was asked.
  int HandleFileServerCmds(const Commands& sCmds, const Key* serverKey, int* reregister,
                           bool isNfsServer);

  // ---- nfs_monitor.cc
  [[nodiscard]] int GenerateNfsMonTicket();
  [[nodiscard]] int ProcessNfsHeartBeat(diva::FileServerHeartbeatRequest* request,
                                        bool* changeInDeviceInfo, int* reregister);
  [[nodiscard]] int SendReqToNfsMon(const VirtualIPMonitorRequest& request);

  CidCache& cache_;

  mutable std::mutex identityMutex_;  // guards the two below, which are the last registration's
  uint64_t fsId_ = 0;
  std::string hname_;

  Devices registeredDevices_;
  VirtualIPMonitorResponse savedMonResp_;  // until a heartbeat has told its failed addresses
  int numHeartBeats_ = 0;                  // of an NFS server, since it was to register
  ReferralMonitor referrals_;

  MemoryGuard memoryGuard_;
  const bool nfs4TrackMem_;  // heartbeats drive the guard
  uint64_t memUsageChk_ = 0;
};

}  // namespace kivo::fs
