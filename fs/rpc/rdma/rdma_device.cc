/*
 * Finds out which addresses of this host belong to RDMA devices, opens a device for one address,
 * and registers the instance's memory with each. RdmaDevice::Init binds an id to its address and
 * takes from it the context on which the completion channel and the protection domain are made.
 * RdmaMemoryRegion::Init needs those domains, so it comes after the devices are set up. Once a
 * channel is watched, SocketReady takes one event at a time, and the device's TakeEvent passes it
 * on to the queue pair code.
 */
#include "fs/rpc/rdma/rdma_device.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <glob.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/resource.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <set>

#include "fs/rpc/rdma.pb.h"
#include "fs/rpc/rdma/queue_pair.h"
#include "fs/rpc/rdma/rdmaserver.h"

namespace kivo::fs {
namespace {

std::vector<std::string> Glob(const std::string& pattern) {
  glob_t found = {};
  glob(pattern.c_str(), 0, nullptr, &found);
  std::vector<std::string> paths(found.gl_pathv, found.gl_pathv + found.gl_pathc);
  globfree(&found);
  return paths;
}

// A soft device has no hardware under it that could list them, but its addresses name them.
std::set<std::string> InterfacesOf(const ibv_device* dev) {
  const std::string root = dev->ibdev_path;
  std::set<std::string> names;
  for (const std::string& path : Glob(root + "/device/net/*")) {
    names.insert(std::filesystem::path(path).filename());
  }
  if (!names.empty()) return names;
  for (const std::string& path : Glob(root + "/ports/*/gid_attrs/ndevs/*")) {
    // Entries that can't be read or are empty are skipped, and the set folds several addresses of
    // one interface into one name.
    if (std::string name; std::ifstream(path) >> name) names.insert(name);
  }
  return names;
}

}  // namespace

void RdmaChannel::Watch(EventLoop* loop, int fd) {
  loop_ = loop;
  fd_ = fd;
  if (loop->AddLevelTriggered(fd, this)) WatchLater();
}

void RdmaChannel::WatchLater() {
  auto watch = [](void* arg, int) {
    auto* self = static_cast<RdmaChannel*>(arg);
    self->Watch(self->loop_, self->fd_);
  };
  // One timer is enough: a retry is pending only while the descriptor is not watched. It carries a
  // bare pointer, so the channel has to outlive it.
  GlobalDispatch::AddTimed(10, watch, this, 0, &timer_);
}

void RdmaChannel::SocketReady(uint32_t) {
  // Takes one event per call; the descriptor is level triggered, so further events bring the loop
  // back here.
  const int err = TakeEvent();
  if (err == 0 || err == EAGAIN || err == EINTR) return;
  loop_->Remove(fd_, this);  // an error that lasts must not keep the thread busy
  WatchLater();
}

bool SetNonBlocking(int fd) {
  const int flags = fcntl(fd, F_GETFL);
  if (flags != -1 && fcntl(fd, F_SETFL, flags | O_NONBLOCK) == 0) return true;
  RDMA_TRACE(Debug, "fcntl failed");
  return false;
}

bool RdmaDeviceHasIP(const ibv_device* dev, uint32_t ip) {
  const std::set<std::string> names = InterfacesOf(dev);
  if (names.empty()) {
    RDMA_TRACE(Err, "RdmaDeviceHasIP: Could not open directory %s/device/net/", dev->ibdev_path);
    return false;
  }
  const UniqueFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_UDP));
  if (!socket) {
    RDMA_TRACE(Err, "RdmaDeviceHasIP: Socket for DGRAM cannot be created");
    return false;
  }
  for (const std::string& name : names) {
    ifreq request = {};
    request.ifr_addr.sa_family = AF_INET;
    // One byte less than the field, which is zeroed, so a long name stays terminated.
    name.copy(request.ifr_name, IFNAMSIZ - 1);
    if (ioctl(socket.get(), SIOCGIFADDR, &request)) {
      RDMA_TRACE(Debug, "RdmaDeviceHasIP: No IP for interface %s", name.c_str());
      continue;
    }
    const uint32_t got = ntohl(std::bit_cast<sockaddr_in>(request.ifr_addr).sin_addr.s_addr);
    RDMA_TRACE(Debug, "RdmaDeviceHasIP: got ip %u passed ip %u", got, ip);
    if (got == ip) return true;
  }
  RDMA_TRACE(Debug, "device %s does not have ip %u", dev->ibdev_path, ip);
  return false;
}

bool IsInterfaceOf(std::string_view device, std::string_view name) {
  // The order of the arguments matters: with device "ib0.5" and name "ib0" the answer is false. An
  // empty device, as for an address that was not found, matches nothing.
  if (device.empty() || !name.starts_with(device)) return false;
  name.remove_prefix(device.size());
  return name.empty() || name[0] == ':' || name[0] == '.';
}

bool CanUseSameRdmaDevice(uint32_t deviceIp, uint32_t localIp) {
  ifaddrs* interfaces = nullptr;
  if (getifaddrs(&interfaces)) return false;
  std::string_view device, local;
  for (const ifaddrs* at = interfaces; at; at = at->ifa_next) {
    IpAddr ip;
    if (at->ifa_addr && at->ifa_flags & IFF_UP) ip.CopyFrom(at->ifa_addr);
    if (ip.Equals(deviceIp)) device = at->ifa_name;
    if (ip.Equals(localIp)) local = at->ifa_name;
  }
  // Both names point into the list, so they are compared before it is freed.
  const bool same = IsInterfaceOf(device, local);
  freeifaddrs(interfaces);
  return same;
}

bool RdmaDevice::Init(RdmaServer* server, uint32_t ipIn, uint32_t devIdIn) {
  ip = ipIn;
  devId = devIdIn;
  id = server->CreateId();
  if (!id) return false;
  auto failed = [&](const char* call) {
    RDMA_TRACE(Err, "%s(rdmaCmId=0x%llx) failed with errno: %d", call, Hex(id.get()), errno);
    return false;
  };
  sockaddr_in address = SocketAddressOf({ip, 0});
  // A bind can succeed without choosing a device, and then there is no context to work on.
  if (_rdma_bind_addr(id.get(), reinterpret_cast<sockaddr*>(&address)) || !id->verbs) {
    return failed("rdma_bind_addr");
  }
  // Belongs to the id. Members are destroyed in reverse order, so the channel and the domain go
  // before it.
  ctx = id->verbs;
  ch.reset(_ibv_create_comp_channel(ctx));
  if (!ch || !SetNonBlocking(ch->fd)) return failed("ibv_create_comp_channel");
  ibv_device_attr attr = {};
  if (_ibv_query_device(ctx, &attr)) return failed("ibv_query_device");
  RDMA_TRACE(Info,
             "Device Info vendor_part_id:%u vendor_id:%u hw_ver:%u max_pd:%d max_mr:%d "
             "max_mr_size:%llu max_cq:%d max_cqe:%d max_qp:%d max_qp_wr:%d max_sge:%d ",
             attr.vendor_part_id, attr.vendor_id, attr.hw_ver, attr.max_pd, attr.max_mr,
             Hex(attr.max_mr_size), attr.max_cq, attr.max_cqe, attr.max_qp, attr.max_qp_wr,
             attr.max_sge);
  if (attr.max_qp_wr < 1 || attr.max_sge < 1) {
    RDMA_TRACE(Err,
               "device(rdmaCmId=0x%llx) does not have minimum capability max_qp_wr:%d, max_sge:%d",
               Hex(id.get()), attr.max_qp_wr, attr.max_sge);
    return false;
  }
  pd.reset(_ibv_alloc_pd(ctx));
  if (!pd) return failed("ibv_alloc_pd");

  // 0 asks for the default, and the device's limit caps either: with a limit of 1024, a wanted
  // send depth of 0 gives min(2048, 1024) = 1024, and 512 stays 512.
  auto within = [](uint32_t wanted, uint32_t otherwise, uint32_t most) {
    return std::min(wanted ? wanted : otherwise, most);
  };
  // An RPC peer sends no messages: those travel by TCP.
  const rpc_rdma_attrs& wanted = server->rdmaAttrs;
  cap.max_send_wr = within(wanted.sq_depth, 2048, attr.max_qp_wr);
  cap.max_recv_wr = within(wanted.rq_depth, server->isOnc() ? 2048 : 1, attr.max_qp_wr);
  cap.max_send_sge = within(wanted.max_send_sge, 8, attr.max_sge);
  cap.max_recv_sge = within(wanted.max_recv_sge, 8, attr.max_sge);
  // The upper bound is at least 1 after the check of max_sge above, as clamp requires. A device
  // that reports 0 gets 1; one that reports 30 with a cap of 8 gets 8.
  maxSgeRd = std::clamp<int>(attr.max_sge_rd, 1, cap.max_send_sge);

  // With no port set, the first device to get here fixes the server's port to the one its bind
  // received.
  if (server->rdmaPort == 0) server->rdmaPort = LocalAddressOf(id.get()).port;
  RDMA_TRACE(Debug, "Bind successful for devId %d pd 0x%llx cmId 0x%llx %u.%u.%u.%u:%u", devId,
             Hex(pd.get()), Hex(id.get()), RDMA_IP(ip), server->rdmaPort);
  return true;
}

int RdmaDevice::TakeEvent() {
  ibv_cq* cq;
  void* qp;
  if (_ibv_get_cq_event(ch.get(), &cq, &qp)) return errno;
  // Destroying a completion queue waits until its events are acknowledged, so this comes before
  // Notified, whose work must not have to wait for it.
  _ibv_ack_cq_events(cq, 1);
  QueuePair::Notified(cq);
  return 0;
}

void RdmaMemoryRegion::Init(RdmaServer* server, void* startIn, size_t lenIn, int accessIn) {
  rdmaServer_ = server;
  start = startIn;
  len = lenIn;
  access_ = accessIn;
  for (const auto& dev : server->devices()) {
    MemoryMap& map = maps[dev->devId];
    map.devId = dev->devId;
    map.pd = dev->pd.get();
    Register(&map);
  }
}

void RdmaMemoryRegion::Register(MemoryMap* map) {
  ibv_mr* mr = _ibv_reg_mr(map->pd, start, len, access_);
  // Saved before other calls can change it.
  const int err = errno;
  // A failure stores null too, so On and FillRkey no longer offer a key for this device.
  map->prev = map->curr.exchange(mr);
  if (mr) {
    RDMA_TRACE(Debug, "RdmaServer iid:%d qid:%d devId:%d mrBase:%llx, mrSize:%zu, mr:%llx",
               rdmaServer_->iid, rdmaServer_->qid, map->devId, Hex(start), len.load(), Hex(mr));
    return;
  }
  RDMA_TRACE(Err, "ibv_reg_mr failed with %d for pd 0x%llx devId %d rdmaServer 0x%llx", err,
             Hex(map->pd), map->devId, Hex(rdmaServer_));
  static std::atomic<bool> told = false;
  rlimit limit;
  // The flag is tested last, so only a failure for lack of lockable memory uses up the one message
  // of this process.
  if (err == ENOMEM && !getrlimit(RLIMIT_MEMLOCK, &limit) && !told.exchange(true)) {
    RDMA_TRACE(Err,
               "RDMA has to lock %zu bytes for each device and RPC thread, and the limit of locked "
               "memory (RLIMIT_MEMLOCK, ulimit -l) is %lld bytes. Data travels by TCP",
               len.load(), static_cast<long long>(limit.rlim_cur));
  }
}

void RdmaMemoryRegion::RefreshMemoryMap() {
  for (MemoryMap& map : maps) {
    // Id 0 marks the unused slots, and the first device is left out with them.
    if (map.devId != 0) Register(&map);
  }
}

void RdmaMemoryRegion::FillRkey(RdmaSegmentInfo* segment) const {
  if (!segment->has_devid() || segment->devid() >= maps.size()) return;
  if (const ibv_mr* mr = maps[segment->devid()].curr) segment->set_rkey(mr->rkey);
}

bool RdmaMemoryRegion::IsRegistered() const {
  return std::ranges::any_of(maps, [](const MemoryMap& map) { return map.curr != nullptr; });
}

}  // namespace kivo::fs
