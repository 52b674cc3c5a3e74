/*
 * Opens the RDMA devices and the listener of one RPC module, and passes connection events and
 * polling on to the connections. Start does its setup on the caller's thread and then posts a step
 * that has the instance's RDMA thread watch the channels. The servers of an instance share that
 * thread and a second one, which destroys connection ids because doing so can block. TakeEvent
 * handles one event per call, and queue pairs with work left are polled in passes set off by a
 * timer.
 */
#include "fs/rpc/rdma/rdmaserver.h"

#include <mutex>

#include "fs/common/thread.h"
#include "fs/common/trace/stats.h"
#include "fs/queues/post.h"
#include "fs/rpc/rdma/onc_connection.h"
#include "fs/rpc/rdma/rdma_conn.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs {
namespace {

IpAddr AsIpAddr(uint32_t ipv4) {
  IpAddr ip;
  ip.CopyFrom(ipv4);
  return ip;
}

// Starts those of the instance's two threads that do not run yet. Returns the loop of the RDMA
// thread, or null.
EventLoop* StartThreads(int iid) {
  static std::mutex mutex;
  static EventLoop* loops[kMaxInstances];
  static bool frees[kMaxInstances];
  std::lock_guard lock(mutex);
  auto rdmaFreeResources = [iid] {
    GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_RdmaFreen, iid);
    GlobalDispatch::Dispatch(true);
  };
  // The flag is set only after a successful start, so the next server tries again after a failure.
  // StartThread returns 0 on success.
  if (!frees[iid] && StartThread(("RdmaFreen" + std::to_string(iid)).c_str(), rdmaFreeResources)) {
    RDMA_TRACE(Err, "Error creating RdmaFreeResources thread");
    return nullptr;
  }
  frees[iid] = true;
  if (loops[iid]) return loops[iid];

  auto loop = std::make_unique<EventLoop>();
  auto rdmaRunner = [iid, loop = loop.get()] {
    auto wake = [](void* loop) { static_cast<EventLoop*>(loop)->Wake(); };
    GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_Rdma, iid, wake, loop);
    loop->Run();
  };
  // On failure no thread has the loop and the unique_ptr deletes it. On success it is released,
  // since the thread uses it from then on.
  if (loop->Init() || StartThread(("Rdma" + std::to_string(iid)).c_str(), rdmaRunner)) {
    RDMA_TRACE(Err, "Error creating RdmaRunner thread");
    return nullptr;
  }
  return loops[iid] = loop.release();
}

}  // namespace

// Does nothing that can fail; that is left to Start. A port of 0 makes a server that does not
// listen.
RdmaServer::RdmaServer(int iidIn, int serverIdIn, uint64_t hostIdIn, const rpc_rdma_attrs& attrs)
    : iid(iidIn),
      serverId(serverIdIn),
      hostId(hostIdIn),
      rdmaAttrs(attrs),
      isServer(attrs.rdmaPort != 0),
      rdmaPort(attrs.rdmaPort) {}

RdmaServer::~RdmaServer() = default;

// The module must be in its slot by the time of the call, as the pointer is not checked.
RpcServer& RdmaServer::rpcServer() const { return *g_Server[iid][serverId].load(); }
RdmaStats& RdmaServer::stats() const { return StatsOf(iid).rpc.rdma; }
void RdmaServer::Post(std::function<void()> step) const { PostTo(iid, qid, std::move(step)); }

// Whatever can fail comes before Post. After a false the caller deletes the server, and a posted
// step would still hold its pointer.
bool RdmaServer::Start(std::span<const uint32_t> ips) {
  ech_.reset(_rdma_create_event_channel());
  if (!ech_) RDMA_TRACE(Debug, "Couldn't create rdma event channel.");
  // A channel that blocked would halt the RDMA thread in TakeEvent once no event is left; this way
  // it gets EAGAIN.
  if (!ech_ || !SetNonBlocking(ech_->fd) || !OpenDevices(ips)) return false;
  if (const char* subnets = getenv("KIVO_SUBNETS")) subnets_ = ExtractSubnets(subnets);
  if (isServer && !Listen()) return false;
  EventLoop* loop = StartThreads(iid);
  if (!loop) return false;
  RDMA_TRACE(Debug, "Starting rdma server iid %d serverId %d hostId 0x%llx rdma port %d", iid,
             serverId, Hex(hostId), rdmaPort);
  Post([this, loop] {
    for (const auto& dev : dev_) dev->Watch(loop, dev->ch->fd);
    Watch(loop, ech_->fd);
  });
  return true;
}

// Opens a device for each address that one of them has. Having found none for any address is no
// failure: the result is true and dev_ stays empty.
bool RdmaServer::OpenDevices(std::span<const uint32_t> ips) {
  int count = 0;
  const Verbs<ibv_device*> list(_ibv_get_device_list(&count));
  if (!list || count <= 0) {
    RDMA_TRACE(Info, "Found 0 rdma devices. Not initializing the RdmaServer");
    return false;
  }
  if (count > int{kMaxRdmaDevices}) {
    RDMA_TRACE(Info, "Found %d rdma devices. This rdmaServer supports only %zu", count,
               kMaxRdmaDevices);
    count = kMaxRdmaDevices;
  }
  const std::span<ibv_device*> devices(list.get(), count);
  uint32_t matched = 0;
  for (uint32_t ip : ips) {
    if (matched == devices.size()) break;
    if (AsIpAddr(ip).isLoopBack()) continue;
    // Devices already taken are searched again, so two addresses on one device give two entries in
    // dev_.
    auto found = std::ranges::find_if(devices, [&](auto* dev) { return RdmaDeviceHasIP(dev, ip); });
    if (found == devices.end()) continue;
    const ibv_device& device = **found;
    if (device.transport_type == IBV_TRANSPORT_IWARP && rdmaAttrs.rpcPort == rdmaAttrs.rdmaPort) {
      RDMA_TRACE(Err, "device %s uses iWARP. Changing rdmaPort for rpcPort %d to %d", device.name,
                 rdmaAttrs.rpcPort, rdmaAttrs.rpcPort + 128);
      return false;
    }
    // A device of another transport ends the whole start, not just its own. RoCE devices report
    // IBV_TRANSPORT_IB as well and pass.
    if (device.transport_type != IBV_TRANSPORT_IB) {
      RDMA_TRACE(Err, "unsupported rdma transport type %d for device %s", device.transport_type,
                 device.name);
      return false;
    }
    auto dev = std::make_unique<RdmaDevice>();
    // The number goes up even if Init fails, so it can be ahead of the device's place in dev_.
    if (dev->Init(this, ip, matched++)) dev_.push_back(std::move(dev));
  }
  return true;
}

// The id reports to the server's event channel. Its context starts out null, and TakeEvent passes
// over events of such an id unless they are connect requests.
Verbs<rdma_cm_id> RdmaServer::CreateId() const {
  rdma_cm_id* id = nullptr;
  if (_rdma_create_id(ech_.get(), &id, nullptr, RDMA_PS_TCP) == 0) return Verbs<rdma_cm_id>(id);
  RDMA_TRACE(Err, "rdma_create_id(eventChannel=0x%llx) failed with errno: %d ", Hex(ech_.get()),
             errno);
  return nullptr;
}

bool RdmaServer::Listen() {
  listenId_ = CreateId();
  rdma_cm_id* id = listenId_.get();
  if (!id) return false;
  auto failed = [&](const char* call) {
    RDMA_TRACE(Err, "%s(rdmaListenCmId=0x%llx) failed with errno: %d", call, Hex(id), errno);
    return false;
  };
  sockaddr_in any = SocketAddressOf({INADDR_ANY, rdmaPort});
  if (_rdma_bind_addr(id, reinterpret_cast<sockaddr*>(&any))) return failed("rdma_bind_addr");
  // The 3 is the backlog, the number of connect requests that may wait.
  if (_rdma_listen(id, 3)) return failed("rdma_listen");
  RDMA_TRACE(Info, "Listening on rdma port %d", rdmaPort);
  return true;
}

// ONC clients get no access to this memory, as the server itself reads and writes theirs. Other
// peers may read it, and may write to it only if this side has no port of its own. The verbs allow
// remote writing only along with local writing.
void RdmaServer::RegisterMemory(const iovec& range, bool isSecond) {
  if (isSecond && !isOnc()) return;
  int access = IBV_ACCESS_LOCAL_WRITE;
  if (!isOnc()) access |= IBV_ACCESS_REMOTE_READ | (isServer ? 0 : IBV_ACCESS_REMOTE_WRITE);
  (isSecond ? oncMr : mr).Init(this, range.iov_base, range.iov_len, access);
}

// An exact address wins over a device that is merely usable for it. The second search runs from
// the last device to the first, and null means that neither found one.
RdmaDevice* RdmaServer::DeviceFor(uint32_t localIp) const {
  for (const auto& dev : dev_) {
    if (dev->ip == localIp) return dev.get();
  }
  for (auto dev = dev_.rbegin(); dev != dev_.rend(); ++dev) {
    if (CanUseSameRdmaDevice((*dev)->ip, localIp)) return dev->get();
  }
  return nullptr;
}

bool RdmaServer::AcceptsOn(uint32_t localIp) const {
  return IpInGivenSubnets(AsIpAddr(localIp), subnets_);
}

// rdma_destroy_id waits until the id's events are acknowledged, which the RDMA thread does.
void RdmaServer::RdmaDestroyId(rdma_cm_id* id) const {
  if (!id) return;
  // Events of the id that are still to come find no connection in TakeEvent and are dropped.
  id->context = nullptr;
  // A handler called by TakeEvent may end up here before its event is acknowledged. Destroying the
  // id on that thread would wait for itself.
  PostTo(iid, GlobalDispatch::CpuQ_RdmaFreen, [id] {
    RDMA_TRACE(Debug, "RdmaFreeIdResource: is %llx", Hex(id));
    _rdma_destroy_id(id);
  });
}

// The id is given up even if the rejection fails, so the caller must not use it again.
int RdmaServer::Reject(rdma_cm_id* id) const {
  const int ret = _rdma_reject(id, nullptr, 0);
  RdmaDestroyId(id);
  return ret;
}

void RdmaServer::CountConnect() {
  numConnects++;
  stats().numConnects++;
}

// Returns 0 after handling an event, else the error. EAGAIN only says that the channel is empty
// and is not traced.
int RdmaServer::TakeEvent() {
  rdma_cm_event* event = nullptr;
  if (const int ret = _rdma_get_cm_event(ech_.get(), &event)) {
    // Saved first, since tracing may change errno.
    const int err = errno;
    if (err != EAGAIN) {
      RDMA_TRACE(Err, "rdma_get_cm_event on channel 0x%llx failed with ret %d", Hex(ech_.get()),
                 ret);
    }
    return err;
  }
  RDMA_TRACE(Debug, "received event %d on channel 0x%llx", event->event, Hex(ech_.get()));
  if (event->event == RDMA_CM_EVENT_CONNECT_REQUEST && isOnc()) {
    OncRdmaHandleConnectRequest(this, event->id);
  } else if (event->event == RDMA_CM_EVENT_CONNECT_REQUEST) {
    RdmaServerHelper::RdmaHandleConnectRequest(this, *event);
  } else if (auto* conn = static_cast<RdmaConn*>(event->id->context)) {
    // The shared pointer keeps the connection alive until OnEvent returns, even if the handler
    // drops the last other reference.
    conn->shared_from_this()->OnEvent(*event);
  }
  // Must come last, as it frees the event that the handlers read.
  _rdma_ack_cm_event(event);
  return 0;
}

// By a timer, so that the thread looks at its queue and its channels between two passes.
void RdmaServer::SchedulePollDataEventCb(QueuePair* qp) {
  // A queue pair already waiting is not added twice.
  if (!qp->linked()) polled_.push_back(qp);
  // There is a single work area for the timer, so only one may be pending. PollDataEventCb sets
  // the flag again.
  if (!std::exchange(canSchedulePollDataEventCb_, false)) return;
  auto poll = [](void* self, int) { static_cast<RdmaServer*>(self)->PollDataEventCb(); };
  GlobalDispatch::AddTimed(0, poll, this, 0, &rdmaEventThrWA_);
}

void RdmaServer::PollDataEventCb() {
  // Set before polling, so that a queue pair with more work can order the next pass.
  canSchedulePollDataEventCb_ = true;
  List<QueuePair, PolledByServer> due;
  // Works on a list of its own: a queue pair that asks for more goes to polled_ and waits for the
  // next pass, instead of keeping this one from ending.
  due.append(polled_);
  while (QueuePair* qp = due.pop_front()) {
    if (qp->Poll()) SchedulePollDataEventCb(qp);
  }
}

}  // namespace kivo::fs
