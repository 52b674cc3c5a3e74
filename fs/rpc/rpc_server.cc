/*
 * Runs the accepting side of one RPC module on an epoll loop: it opens TCP ports, filters new
 * connections by address and hands admitted ones to the module's RpcBindingInstance. RpcServerInit
 * comes first, then ListenOn, whose first port publishes the server in g_Server, then Run, which
 * stays in the loop. Listener and UdpSink objects are the loop's handlers and are owned by the
 * server's vectors. Work on sockets that other threads ask for is posted to the module's thread or
 * run there, while the cluster name, the ONC subnets and the program list are shared through
 * mutexes or an atomic list.
 */
#include "fs/rpc/rpc_server.h"

#include <netinet/in.h>
#include <pthread.h>
#include <signal.h>
#include <sys/random.h>

#include <cassert>

#include "fs/common/cluster/cluster_options.h"
#include "fs/common/trace/stats.h"
#include "fs/queues/dispatch.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_binding_instance.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/rpc_trace.h"

namespace kivo::fs {

std::atomic<RpcServer*> g_Server[kMaxInstances][MAX_RPC_THREADS_PER_INSTANCE];
std::atomic<bool> partOfSecureCluster = false;
std::atomic<bool> isSecurityEnabled = false;

namespace {

// An unset variable and text without a leading number both give 0, so 0 has to mean the default to
// callers. "12x" gives 12.
long NumberFromEnvironment(const char* name) {
  const char* text = getenv(name);
  return text ? strtol(text, nullptr, 10) : 0;
}

// A TCP socket on a port of every address of this host, IPv6 and IPv4 alike where the host knows
// both. Port 0 becomes the one that the system chose.
int BindAnyAddress(const char* purpose, uint16_t* port, UniqueFd* bound) {
  constexpr int kType = SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC;
  // Zeroed storage is the wildcard address in both families, so only family and port are filled
  // in.
  sockaddr_storage address = {};
  socklen_t length = sizeof(sockaddr_in6);
  address.ss_family = AF_INET6;
  UniqueFd socket(::socket(AF_INET6, kType, IPPROTO_TCP));
  if (!socket) {
    address.ss_family = AF_INET;
    length = sizeof(sockaddr_in);
    socket.Reset(::socket(AF_INET, kType, IPPROTO_TCP));
  }
  if (!socket) {
    // Saved before logging, which may itself change errno.
    const int err = errno;
    RPC_LOG("socket: error %d", err);
    return err;
  }
  const int on = 1, off = 0;
  // Lets a restarted process take its port again while old connections linger in TIME_WAIT.
  setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  // Makes an IPv6 socket take IPv4 clients too. On the IPv4 fallback the call fails, which is
  // harmless as its result is not looked at.
  setsockopt(socket.get(), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);

  auto* generic = reinterpret_cast<sockaddr*>(&address);
  uint16_t& portField = reinterpret_cast<sockaddr_in*>(&address)->sin_port;  // IPv6 has it there
  portField = htons(*port);
  // Leaves *port and *bound as they were: both are written only after the last step that can fail,
  // and the local UniqueFd closes the socket.
  auto failed = [&](const char* step, int line, int err) {
    RPC_LOG("%sIPv%d: %d: %s: error %d port %d", purpose, address.ss_family == AF_INET ? 4 : 6,
            line, step, err, *port);
    return err;
  };
  if (bind(socket.get(), generic, length)) return failed("bind", __LINE__, errno);
  if (getsockname(socket.get(), generic, &length)) return failed("getsockname", __LINE__, errno);
  *port = ntohs(portField);
  *bound = std::move(socket);
  return 0;
}

}  // namespace

// A port that peers connect to.
class RpcServer::Listener final : public SocketHandler {
 public:
  Listener(RpcServer* server, PortType type) : server_(server), isONC_(type == PT_ONC) {}
  ~Listener() { Close(); }

  uint16_t port() const { return port_; }

  // Members change only once bind, listen and registration have all succeeded, so a failed call
  // leaves the listener without a socket but with its old port_. Accept relies on that to try the
  // same port again. Errors are positive here; ListenOn and ListenONC negate them.
  int Open(uint16_t port) {
    UniqueFd socket;
    if (int err = BindAnyAddress("Listen", &port, &socket)) return err;
    if (listen(socket.get(), kBacklog)) {
      const int err = errno;
      RPC_LOG("listen: error %d", err);
      return err;
    }
    if (int err = server_->loop_.Add(socket.get(), this)) {
      return rpctrace::SystemError("epoll-ctl-add pollin for listen", err);
    }
    socket_ = std::move(socket);
    port_ = port;
    return 0;
  }

  void SocketReady(uint32_t events) override {
    // Closing here makes the Accept below find no socket and open a new one on the same port.
    if (events & (EPOLLERR | EPOLLHUP)) Close();
    Accept();
  }

 private:
  static constexpr int kBacklog = 3000;
  static constexpr int kAtOnce = 64;  // then the module's other sockets have their turn

  void Close() {
    // The loop has to forget the descriptor while it is still open, since its number can be reused
    // as soon as it is closed.
    if (socket_) server_->loop_.Remove(socket_.get(), this);
    socket_.Reset();
  }

  // Ends either at EAGAIN, with nobody left waiting, or by setting the timer. Clients still in the
  // backlog therefore never depend on a further event from the loop.
  void Accept() {
    for (int i = 0; i < kAtOnce; i++) {
      sockaddr_storage address = {};
      auto* generic = reinterpret_cast<sockaddr*>(&address);
      socklen_t length = sizeof address;
      int err = socket_ ? 0 : Open(port_);  // again, after an error
      // If Open failed, this fails as well, but err keeps the error from Open because errno is
      // only taken when err is 0.
      UniqueFd peer(accept4(socket_.get(), generic, &length, SOCK_NONBLOCK | SOCK_CLOEXEC));
      if (!err && !peer) err = errno;
      if (err == EAGAIN) return;
      // Concerns a single client or a signal, not the socket, so the next one is tried at once. It
      // still counts towards kAtOnce.
      if (err == ECONNABORTED || err == EINTR) continue;
      if (err) {
        static LogThrottle throttle;
        if (int hits = throttle.Hit()) RPC_LOG("Accept error %d hit %d times", err, hits);
        return AcceptAfter(100);  // as a rule the process is out of descriptors for a while
      }
      IpAddr ip;
      ip.CopyFrom(generic);
      // ONC ports go by the list that can change while the module runs, other ports by the fixed
      // white list. A refused peer is closed when its UniqueFd leaves scope.
      if (isONC_ ? server_->AcceptsONCFrom(ip) : IpInGivenSubnets(ip, server_->whiteList_)) {
        RpcBindingInstance::Get(server_->moduleIdx_)->Accept(std::move(peer), port_, isONC_);
      } else if (isONC_) {
        RPC_TRACE(1, "Closing ONC 1 request from unmatched ip %s", ip.toString().c_str());
      } else {
        RPC_TRACE(1, "Not in white-list, rejecting %s", ip.toString().c_str());
      }
    }
    AcceptAfter(0);
  }

  void AcceptAfter(uint64_t millis) {
    // timer_ can be queued only once, yet a socket event may run Accept while a retry is pending.
    // Later requests are dropped in favour of the pending one, even if they asked for a shorter
    // delay.
    if (std::exchange(waiting_, true)) return;
    auto accept = [](void* self, int) {
      // Cleared before Accept, which may need to set the timer again.
      static_cast<Listener*>(self)->waiting_ = false;
      static_cast<Listener*>(self)->Accept();
    };
    GlobalDispatch::AddTimed(millis, accept, this, 0, &timer_);
  }

  RpcServer* const server_;
  const bool isONC_;
  UniqueFd socket_;
  uint16_t port_ = 0;
  bool waiting_ = false;
  GlobalDispatchWA timer_;
};

class RpcServer::UdpSink final : public SocketHandler {
 public:
  UdpSink(EventLoop* loop, int socket) : loop_(loop), socket_(socket) {}

  // One datagram at a time: the module's other sockets have their turn in between.
  void SocketReady(uint32_t events) override {
    // Only stops the watching: the descriptor belongs to the caller and is not closed.
    if (events & (EPOLLHUP | EPOLLRDHUP)) return loop_->Remove(socket_, this);
    // A read of length 0 still consumes a whole datagram. MSG_DONTWAIT keeps the loop from
    // stalling, as the caller's socket may be a blocking one.
    recv(socket_, nullptr, 0, MSG_DONTWAIT);
  }

 private:
  EventLoop* const loop_;
  const int socket_;
};

// Node of a list that only grows at its head. Nodes are not changed once published and are freed
// only by the server's destructor, so lookups can walk them without a lock.
struct RpcServer::ProgramEntry {
  RpcProgram* program;
  ProgramEntry* next;
};

RpcServer::RpcServer(int instanceId, int moduleIdx) : iid_(instanceId), moduleIdx_(moduleIdx) {}

RpcServer::~RpcServer() {
  // std::exchange reads entry->next before the node is deleted. The programs themselves are not
  // freed.
  for (ProgramEntry* entry = programs_; entry;) delete std::exchange(entry, entry->next);
}

int RpcServer::RpcServerInit(const char* clusterName, bool populateHostNames, uint64_t hostId) {
  auto poke = [](void* self) { static_cast<RpcServer*>(self)->Poke(); };
  // Lets the dispatcher wake this thread out of the loop's wait when work arrives on the module's
  // queue.
  GlobalDispatch::SetMyCpuQid(GlobalDispatch::GetRPCQid(moduleIdx_), iid_, poke, this);
  if (int err = loop_.Init()) return err;
  rpctrace::SetLevel(moduleIdx_, NumberFromEnvironment("KIVO_RPCTRACE"));
  ignoreNatIp_ = NumberFromEnvironment("KIVO_RPC_IGNORE_NATIP") != 0;
  if (NumberFromEnvironment("KIVO_DISABLE_VMSPLICE") == 1) {
    doVmSplice_ = false;
    RPC_LOG("Splice Disabled");
  }

  if (clusterName) {
    SetCluster(clusterName);
  } else {
    partOfSecureCluster = false;
  }

  hostId_ = hostId;
  if (!hostId_) {
    if (getentropy(&hostId_, sizeof hostId_)) return errno;
    hostId_ >>= 8;  // ids that are made, not given, leave the high byte clear
  }

  ifaddrs* interfaces;
  if (getifaddrs(&interfaces) == 0) {
    addresses_.Load(interfaces, populateHostNames);
    freeifaddrs(interfaces);
  } else {
    RPC_LOG("getifaddrs: %s", strerror(errno));
    addresses_.LoadWithoutNetlink(populateHostNames);
    doVmSplice_ = false;  // a peer with an IPv6 address may be on this host
  }
  // Needs the addresses loaded above.
  extListenPort_ = addresses_.GetExternalPorts().instances[iid_].ports[moduleIdx_];
  return 0;
}

void RpcServer::SetCluster(const std::string& name) {
  {
    std::lock_guard lock(clusterNameMtx_);
    clusterName_ = name;
  }
  // Updated before the peers are gone through, so that connections arriving meanwhile are already
  // judged by the new setting.
  partOfSecureCluster = KivoClusterOptions::OfMyInstance().IsSecurityEnabled(name.c_str());
  RpcBindingInstance* module = RpcBindingInstance::Get(iid_, moduleIdx_);
  // Without a module there are no peers yet to close.
  if (!partOfSecureCluster || !module) return;
  // Posted because peers belong to the module's thread, while SetCluster may be called from any.
  module->Post([module] {  // callers that were let in without a ticket
    module->ForEachPeer([](RpcPeer* peer) {
      if (peer->anon_ && !peer->isONC_ && !peer->secure()) peer->CloseAllConnections(ECONNRESET);
    });
  });
}

std::string RpcServer::clusterName() const {
  std::lock_guard lock(clusterNameMtx_);
  return clusterName_;
}

int RpcServer::ListenOn(uint16_t port, uint16_t rdmaPort) {
  if (listeners_.size() == MaxPorts) return -E2BIG;
  if (addresses_.empty()) {
    RPC_LOG("No IPs found on the machine");
    return -1;
  }
  auto listener = std::make_unique<Listener>(this, PT_Regular);
  if (int err = listener->Open(port)) return -err;
  port = listener->port();
  listeners_.push_back(std::move(listener));
  if (listeners_.size() == 1) {
    listenPort_ = port;
    // The order matters: other threads find the server through g_Server, so port and connection
    // tables must be ready before it is stored there.
    OpenConnections(this);
    g_Server[iid_][moduleIdx_] = this;
    StartRdmaServer({.rdmaPort = rdmaPort, .rpcPort = port});
  }
  return port;
}

void RpcServer::StartRdmaServer(const rpc_rdma_attrs& attrs) {
  // The function pointer is null when no RDMA transport is loaded, and the module then goes on
  // with TCP alone.
  if (!g_RdmaHelper->InitRdmaServerFunc) return;
  std::vector<uint32_t> ips;
  for (const IpAddr& ip : addresses_.GetLocalIpAddresses(IPV4)) ips.push_back(ip.ipv4());
  g_RdmaHelper->InitRdmaServerFunc(iid_, moduleIdx_, hostId_, ips, attrs);
}

int RpcServer::ListenONC(uint16_t port, uint16_t rdmaPort) {
  if (!listenPort()) return -EINVAL;
  // Capturing by reference works because the call waits for the module's thread to finish the
  // lambda.
  return RpcThr::RunOnModule(moduleIdx_, [&]() -> int {
    auto listener = std::make_unique<Listener>(this, PT_ONC);
    if (int err = listener->Open(port)) return -err;
    if (rdmaPort) {
      StartRdmaServer({.port_type = PT_ONC,
                       .rdmaPort = rdmaPort,
                       .rpcPort = port,
                       .sq_depth = 512,
                       .max_send_sge = 16,
                       .rq_depth = 128,
                       .max_recv_sge = 16,
                       .credits = 128});
    }
    return oncListeners_.emplace_back(std::move(listener))->port();
  });
}

void RpcServer::AcceptONCRequestsOnlyFrom(const char* subnetStr, CallbackFunc cb, void* cbarg) {
  std::vector<Subnet> subnets = ExtractSubnets(subnetStr ? subnetStr : "127.0.0.1/8,::1/8");
  // An empty list counts as valid only for an empty text, which admits everybody. Text from which
  // no subnet could be extracted gives EINVAL instead of opening the port to all.
  const bool valid = !subnets.empty() || !*subnetStr;
  if (valid) {
    std::lock_guard lock(acceptSubnetsMtx_);
    acceptSubnets_ = std::move(subnets);
  }
  if (cb) cb(cbarg, valid ? 0 : EINVAL);
}

bool RpcServer::AcceptsONCFrom(const IpAddr& ip) const {
  std::lock_guard lock(acceptSubnetsMtx_);
  return IpInGivenSubnets(ip, acceptSubnets_);
}

void RpcServer::ListenOnUdpSocket(int sock) {
  RpcBindingInstance::Get(iid_, moduleIdx_)->Post([this, sock] {
    // The loop keeps the raw pointer. Holding sinks by unique_ptr keeps their addresses stable
    // when the vector grows.
    UdpSink* sink = udpSinks_.emplace_back(std::make_unique<UdpSink>(&loop_, sock)).get();
    rpctrace::SystemError("epoll-ctl-add pollin for RpcServer::ListenOnUdpSocket",
                          loop_.AddLevelTriggered(sock, sink));
  });
}

void RpcServer::StopReadNotify(int sock) {
  RpcBindingInstance* module = RpcBindingInstance::Get(iid_, moduleIdx_);
  module->Post([=] { module->SetReadNotify(sock, false); });
}

void RpcServer::ResumeReadNotify(int sock) {
  RpcBindingInstance* module = RpcBindingInstance::Get(iid_, moduleIdx_);
  module->Post([=] { module->SetReadNotify(sock, true); });
}

void RpcServer::SetOffloading(uint32_t minLenForDeserialization, int compressionThreads) {
  compression_.Initialize(std::min(compressionThreads, Compression::ThreadsOf(iid_)), nullptr, iid_,
                          false);
  // Otherwise offloadFrom_ stays SIZE_MAX and Offloads() is false: a threshold without threads
  // would send messages where nobody handles them.
  if (minLenForDeserialization && compression_.numThreads())
    offloadFrom_ = minLenForDeserialization;
}

void RpcServer::BindToEphemeralPort(int attempts) {
  uint16_t port = 0;
  if (BindAnyAddress("BindToEphemeral", &port, &clientBindSock_)) {
    auto again = [](void* self, int left) {
      static_cast<RpcServer*>(self)->BindToEphemeralPort(left);
    };
    // Counts the try just made: with attempts 2, the first failure leaves 1 and sets the timer,
    // the second leaves 0 and gives up. clientBindPort_ then stays 0, meaning any port.
    if (--attempts) GlobalDispatch::AddTimed(1000, again, this, attempts, &clientBindWA_);
    return;
  }
  RPC_TRACE(3, "client socket %d is bound to ephemeral port %d", clientBindSock_.get(), port);
  clientBindPort_ = port;
}

uint16_t RpcServer::FurtherPort(size_t number) {
  // Opens all ports up to the number asked for: with one open, number 3 opens two more. If one
  // fails, those opened before it are kept and the next call goes on from there.
  while (furtherListeners_.size() < number) {
    auto listener = std::make_unique<Listener>(this, PT_Regular);
    if (listener->Open(0)) return 0;
    furtherListeners_.push_back(std::move(listener));
  }
  return number ? furtherListeners_[number - 1]->port() : 0;
}

void RpcServer::ExportProgram(RpcProgram* program, int queue) {
  assert(program->programId() != ReservedProgramId);
  // Set before the program is published, since a call may look it up right after.
  program->SetCpuQ(queue);
  auto* entry = new ProgramEntry{program, programs_.load(std::memory_order_relaxed)};
  // A failed exchange writes the current head into entry->next, so the loop needs no body. Release
  // pairs with the acquire in LookupProgram, which thus sees complete entries.
  while (!programs_.compare_exchange_weak(entry->next, entry, std::memory_order_release,
                                          std::memory_order_relaxed)) {
  }
}

RpcProgram* RpcServer::LookupProgram(uint32_t programId) const {
  for (ProgramEntry* at = programs_.load(std::memory_order_acquire); at; at = at->next) {
    if (at->program->programId() == programId) return at->program;
  }
  return nullptr;
}

void RpcServer::InitWhiteList(std::string_view subnets) {
  // Loopback is always included, so processes on this host are not shut out by a list that omits
  // them.
  whiteList_ = ExtractSubnets("127.0.0.1/8,::1/8," + std::string(subnets));
}

void RpcServer::Run() {
  // Not every library that writes to sockets here keeps a closed one from killing the process.
  struct sigaction action;
  // Replaces only the default action; a handler that the host program installed stays.
  if (!sigaction(SIGPIPE, nullptr, &action) && action.sa_handler == SIG_DFL) {
    signal(SIGPIPE, SIG_IGN);
  }
  loop_.Run();
}

void RpcServer::Poke() {
  StatsOf(iid_).rpc.pokes++;
  loop_.Wake();
}

namespace {
// Linux thread names have at most 15 characters and a terminating null. Longer names are cut to
// fit.
char g_ProcessName[16];
}

const char* RpcServer::GetProcessName() { return g_ProcessName; }

void RpcServer::SetProcessName(const char* name) {
  if (name) {
    snprintf(g_ProcessName, sizeof g_ProcessName, "%s", name);
  } else if (!*g_ProcessName) {
    // Without a name given, the calling thread's is taken, but one set earlier is kept.
    pthread_getname_np(pthread_self(), g_ProcessName, sizeof g_ProcessName);
  }
}

}  // namespace kivo::fs
