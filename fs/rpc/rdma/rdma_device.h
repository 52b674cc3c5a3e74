// The devices of an RDMA server, and the memory that is registered with them.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string_view>

#include "fs/queues/dispatch.h"
#include "fs/rpc/event_loop.h"
#include "fs/rpc/rdma/verbs.h"

namespace kivo::fs {

class RdmaSegmentInfo;
class RdmaServer;

inline constexpr size_t kMaxRdmaDevices = 16;

// A descriptor on which the libraries report events, served by the RDMA thread.
class RdmaChannel : public SocketHandler {
 public:
  void Watch(EventLoop* loop, int fd);  // on that thread

 protected:
  ~RdmaChannel() = default;
  // Handles the next event. Returns 0 or the error of fetching it.
  virtual int TakeEvent() = 0;

 private:
  void SocketReady(uint32_t events) final;
  void WatchLater();

  EventLoop* loop_ = nullptr;
  int fd_ = -1;
  GlobalDispatchWA timer_;
};

// Makes reading an event fail with EAGAIN when there is none.
bool SetNonBlocking(int fd);

// One address of this host on an RDMA device. Only read once it is set up.
class RdmaDevice final : public RdmaChannel {
 public:
  // False, after a log line, when the device is of no use.
  bool Init(RdmaServer* server, uint32_t ipIn, uint32_t devIdIn);

  uint32_t ip = 0;
  uint32_t devId = 0;
  ibv_context* ctx = nullptr;
  Verbs<rdma_cm_id> id;  // bound to the address; keeps the context and the port ours
  // The server's own: keys of an ONC server and of a regular one mean nothing to the other's peers.
  Verbs<ibv_pd> pd;
  Verbs<ibv_comp_channel> ch;  // of all its connections
  ibv_qp_cap cap = {};         // what a queue pair asks for
  uint32_t maxSgeRd = 1;       // a read may have fewer gather entries than a write

 private:
  int TakeEvent() override;
};

// Whether one of the device's network interfaces has the address.
bool RdmaDeviceHasIP(const ibv_device* dev, uint32_t ip);

// Whether an interface is that of a device or an alias or VLAN of it: "ib0:1" and "ib0.5" are of
// "ib0", "ib01" is not.
bool IsInterfaceOf(std::string_view device, std::string_view name);
// The same for the interfaces that have these two addresses.
bool CanUseSameRdmaDevice(uint32_t deviceIp, uint32_t localIp);

// The registration of the instance's memory with one device.
struct MemoryMap {
  uint32_t devId = 0;
  ibv_pd* pd = nullptr;
  ibv_mr* prev = nullptr;               // stays registered, for what was posted with its keys
  std::atomic<ibv_mr*> curr = nullptr;  // null when there is none; any thread may read it
};

// The range that an instance has given for RDMA, on all devices of one server, for good. Nobody
// else calls Init or RefreshMemoryMap meanwhile; the rest is for any thread.
class RdmaMemoryRegion {
 public:
  void Init(RdmaServer* server, void* startIn, size_t lenIn, int accessIn);
  // Gives the range new keys on all devices but the first.
  void RefreshMemoryMap();
  void FillRkey(RdmaSegmentInfo* segment) const;

  const ibv_mr* On(const RdmaDevice& dev) const { return maps[dev.devId].curr; }
  bool IsRegistered() const;  // on any device

  std::atomic<void*> start = nullptr;
  std::atomic<size_t> len = 0;
  std::array<MemoryMap, kMaxRdmaDevices> maps;  // by device id

 private:
  void Register(MemoryMap* map);

  RdmaServer* rdmaServer_ = nullptr;
  int access_ = 0;
};

}  // namespace kivo::fs
