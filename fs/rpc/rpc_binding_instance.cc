/*
 * Publishes each RPC module for other threads to find, and runs what its calls share: sending,
 * time-outs and completion. Work gathers in lists: the first entry on an empty list posts one step
 * to the module's queue, and that step takes the whole list, so that what comes up meanwhile is
 * handled together. A call with a time limit enters the timer wheel through RememberWA; Complete
 * takes it out and queues it for RunFinished, which tells its owner. These lists have no lock, so
 * what touches them must run on the module's thread or in its place.
 */
#include "fs/rpc/rpc_binding_instance.h"

#include <sys/time.h>

#include <algorithm>
#include <cerrno>

#include "fs/common/trace/stats.h"
#include "fs/queues/post.h"
#include "fs/rpc/rpc_admin.h"
#include "fs/rpc/rpc_call.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_program.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_trace.h"
#include "fs/rpc/rpcheader.pb.h"
#include "fs/rpc/secure_server.h"

namespace kivo::fs {
namespace {

std::atomic<RpcBindingInstance*> g_instances[kMaxInstances][MAX_RPC_THREADS_PER_INSTANCE];

// Whether a callback for that queue runs on the thread that has something to tell.
bool RunsHere(uint32_t queue) {
  // A queue that is not served counts as here too: RunFinished then calls back directly instead of
  // posting.
  return !GlobalDispatch::IsServed(queue) || queue == GlobalDispatch::GetMyQid();
}

}  // namespace

void OpenConnections(RpcServer* server) {
  auto* module = new RpcBindingInstance(server);
  server->ExportProgram(new SecureServer, module->queue());
  server->ExportProgram(new RpcAdminServer(module), module->queue());
  // Release pairs with the acquire in Get: a thread that sees the pointer also sees a constructed
  // module whose two programs are exported.
  g_instances[server->iid_][server->moduleIdx_].store(module, std::memory_order_release);
  module->LoadBlacklist();
}

RpcBindingInstance* RpcBindingInstance::Get(int instance, int module) {
  if (instance < 0 || instance >= kMaxInstances) return nullptr;
  if (module < 0 || module >= MAX_RPC_THREADS_PER_INSTANCE) return nullptr;
  return g_instances[instance][module].load(std::memory_order_acquire);
}

bool RpcBindingInstance::IsMyThread() const {
  return MyCpuQueue() == CpuQueue{server_.iid_, static_cast<int16_t>(queue_)};
}

void RpcBindingInstance::Post(std::function<void()> step) {
  PostTo(server_.iid_, queue_, std::move(step));
}

// Reaches the modules of the calling thread's instance, and passes over those not yet published.
// Each post holds its own copy of the step, which runs after this has returned.
void RpcBindingInstance::PostToAll(std::function<void(RpcBindingInstance*)> step) {
  for (int i = 0; i < MAX_RPC_THREADS_PER_INSTANCE; i++) {
    if (RpcBindingInstance* module = Get(i)) module->Post([=] { step(module); });
  }
}

RpcBindingInstance::RpcBindingInstance(RpcServer* server)
    : server_(*server), queue_(GlobalDispatch::GetRPCQid(server->moduleIdx_)) {
  timeval now;
  gettimeofday(&now, nullptr);
  lastEpoch_ = now.tv_sec * 100 + now.tv_usec;  // other ones than this process had before
}

// ---- Calls

void RpcBindingInstance::ForgetWA(RpcWorkArea* wa) {
  wa->LeaveStoppable();
  // timed_ drops only for a call that is on a timer list, so a call without a time-out, or one
  // forgotten already, does not upset the count.
  if (!wa->ListNode<OnRpcTimer>::linked()) return;
  wa->LeaveTimer();
  timed_--;
}

void RpcBindingInstance::Complete(RpcWorkArea* wa, int err) {
  wa->LeaveQueue();
  ForgetWA(wa);
  wa->err = err;
  // Has to come before state_ is overwritten: only a call still waiting to be sent can be reported
  // as never sent.
  if (wa->state_ == RpcWorkArea::WaitingToXmit && wa->options.neverSent) {
    *wa->options.neverSent = true;
  }
  wa->state_ = RpcWorkArea::InDispatch;
  if (wa->isReply_ && wa->context) FreeContext(std::exchange(wa->context, nullptr));
  // Tested before the push, so only the first finished call posts RunFinished and finishedWA_ is
  // never in two posts at once.
  if (finished_.empty()) {
    auto run = [](void* self, int) { static_cast<RpcBindingInstance*>(self)->RunFinished(); };
    GlobalDispatch::Execute(run, this, 0, &finishedWA_);
  }
  finished_.push_back(wa);
}

void RpcBindingInstance::RunFinished() {
  // Callbacks may complete further calls. Those land in the emptied finished_ and post a new run.
  List<RpcWorkArea, InRpcQueue> finished, callers;
  finished.append(finished_);
  while (RpcWorkArea* wa = finished.pop_front()) {
    // Set before the callback, after which the work area is its owner's again and must not be
    // touched.
    wa->state_ = RpcWorkArea::Invalid;
    if (!wa->doneCB_) {
      callers.push_back(wa);
    } else if (RunsHere(wa->srcCpuQid_)) {
      wa->doneCB_(wa->cbarg_, wa->err);
    } else {
      GlobalDispatch::ExecuteAt(server_.iid_, wa->srcCpuQid_, wa->doneCB_, wa->cbarg_, wa->err,
                                &wa->globalWA);
    }
  }
  RpcThr::WakeCallers(&callers);
}

// The wheel has 3000 slots of 100 ms. At tick 2950 a time-out of 30 s gives tick 3250, which is
// slot 250. Less than 100 ms counts as 0 ticks.
void RpcBindingInstance::RememberWA(RpcWorkArea* wa, uint64_t timeoutMillis) {
  if (timed_++ == 0) KeepCallTimer();
  wa->rememberedAt_ = rpcStartEra_;
  wa->timeoutEra_ = rpcStartEra_ + timeoutMillis / kTickMillis;
  running_[wa->timeoutEra_ % kWheelSlots].push_back(wa);
}

void RpcBindingInstance::WatchStop(RpcWorkArea* wa) {
  if (stoppable_.empty()) KeepCallTimer();
  stoppable_.push_back(wa);
}

void RpcBindingInstance::KeepCallTimer() {
  if (!std::exchange(callTimerRuns_, true)) StartCallTimer();
}

void RpcBindingInstance::StartCallTimer() {
  auto tick = [](void* self, int) { static_cast<RpcBindingInstance*>(self)->RunCallTimer(); };
  GlobalDispatch::AddTimed(kTickMillis, tick, this, 0, &callTimerWA_);
}

void RpcBindingInstance::RunCallTimer() {
  auto& slot = running_[rpcStartEra_ % kWheelSlots];
  List<RpcWorkArea, OnRpcTimer> due;  // ending one call may end others
  for (RpcWorkArea* wa = slot.front(); wa;) {
    RpcWorkArea* next = slot.next(wa);
    // The slot also holds calls due a whole turn of 3000 ticks later, or more; they stay for
    // another round.
    if (wa->timeoutEra_ <= rpcStartEra_) {
      wa->LeaveTimer();
      // `due` uses the same links as the wheel, so ForgetWA still finds the call linked and lowers
      // timed_. The loop below only looks at the front: TimeoutCall has to take the call off, or
      // it would not end.
      due.push_back(wa);
    }
    wa = next;
  }
  while (RpcWorkArea* wa = due.front()) wa->callBinding->TimeoutCall(wa);
  for (RpcWorkArea* wa = stoppable_.front(); wa;) {
    RpcWorkArea* next = stoppable_.next(wa);
    if (*wa->options.stop) wa->callBinding->StopCall(wa);
    wa = next;
  }
  LookForSilence();
  rpcStartEra_++;
  // Stays true up to here, so that a call remembered during this tick does not start a second
  // timer.
  callTimerRuns_ = timed_ > 0 || !stoppable_.empty();
  if (callTimerRuns_) StartCallTimer();
}

// Has the log told of peers that don't answer. Most calls have the usual time-out: those that began
// ten seconds ago, or twenty, will all end in one tick.
void RpcBindingInstance::LookForSilence() {
  const uint64_t timeout = RpcBinding::timeoutSeconds_ * 1000 / kTickMillis;
  for (uint64_t ago = RpcPeer::kSilentTicks; ago < timeout; ago += RpcPeer::kSilentTicks) {
    // With 300 s, at tick 5000, calls that began at tick 4900 end at 7900, in slot 1900. The
    // comparison below leaves out calls of another turn in that slot.
    const uint64_t end = rpcStartEra_ + timeout - ago;
    const auto& calls = running_[end % kWheelSlots];
    for (RpcWorkArea* wa = calls.front(); wa; wa = calls.next(wa)) {
      if (wa->timeoutEra_ == end) wa->callBinding->TellIfSilent(*wa);
    }
  }
}

// ---- Sending

void RpcBindingInstance::Transmit(RpcPeer* peer) {
  if (peer->ListNode<RpcToSend>::linked()) return;
  if (toSend_.empty()) {
    auto run = [](void* self, int) { static_cast<RpcBindingInstance*>(self)->RunToSend(); };
    GlobalDispatch::Execute(run, this, 0, &toSendWA_);
  }
  toSend_.push_back(peer);
}

void RpcBindingInstance::RunToSend() {
  List<RpcPeer, RpcToSend> peers;
  // Taken over first: a peer that asks to send again during its Transmit is queued for a new run.
  peers.append(toSend_);
  while (RpcPeer* peer = peers.pop_front()) peer->Transmit();
  StatsOf(server_.iid_).rpc.callsMade += std::exchange(newCalls_, 0);
}

bool RpcBindingInstance::CallAtOnce(void* arg) {
  auto* wa = static_cast<RpcWorkArea*>(arg);
  RpcPeer* peer = wa->callBinding;
  if (peer->connectState_ != RpcPeer::Connected || !peer->calls_.empty()) return false;
  RpcBindingInstance& module = peer->module();
  module.toSend_.push_back(peer);  // or else NewCall would post RunToSend
  peer->NewCall(wa);
  // Sends for other queued peers as well; a RunToSend already posted for them then finds nothing
  // to do.
  module.RunToSend();
  return true;
}

std::string RpcBindingInstance::WhoIAm(const RpcPeer& peer) const {
  // The addresses outside when the peer asks for them and there are any.
  const std::vector<IpAddr>& outside = server_.addresses_.GetExternalIPAddresses();
  const uint32_t flags = peer.flags();
  // When there are outside addresses, flags 2 tells only those, 3 tells both, 0 or 1 only the
  // local ones, and 4 none, which gives an empty string. Without outside addresses the local ones
  // are told whatever the flags.
  const bool external = flags & 2 && !outside.empty();
  const bool local = outside.empty() || !flags || flags & 1;
  if (!external && !local) return {};
  RpcHeader header;
  auto add = [&](std::span<const IpAddr> ips) {
    constexpr size_t kRoom = 300;  // what a peer accepts leaves no more to addresses
    for (const IpAddr& ip : ips) {
      // Tested before each address, so the last one may go past the limit. Outside addresses are
      // added first and so win the room.
      if (header.ByteSizeLong() > kRoom) break;
      if (ip.has_ipv4()) {
        header.add_ipaddr(ip.ipv4());
      } else {
        header.add_ipv6addr(&ip._ipv6, sizeof ip._ipv6);
      }
    }
  };
  if (external) add(outside);
  if (local) {
    const std::vector<IpAddr> ips = server_.addresses_.GetLocalIpAddresses();
    static LogThrottle throttle;
    if (ips.empty() && throttle.Hit())
      RPC_LOG("Could not find local IP addresses, check KIVO_SUBNETS");
    add(ips);
  }
  const uint16_t further = server_.FurtherPort(peer.furtherPort_.value_or(0));
  // A further port goes first. Otherwise the outside port is told only when no local addresses
  // are.
  header.set_port(further ? further : local ? peer.listenPort_ : peer.extListenPort_);
  header.set_myid(server_.hostId_);
  header.set_rdmaport(server_.rdmaPort_);
  return header.SerializePartialAsString();
}

// ---- Connections

void RpcBindingInstance::SetReadNotify(int socket, bool enabled) {
  auto among = [&](const auto& connections) {
    for (const auto& conn : connections) {
      if (conn->socket() == socket) conn->SetReadNotify(enabled);
    }
  };
  among(unbound_);
  ForEachPeer([&](RpcPeer* peer) { among(peer->connections_); });
}

// The connection must still be in the list that peer_ points to, or in unbound_ without a peer.
// Deletion is posted, so that a method of the connection that led here can still return; closedWA_
// lies in the connection itself and needs no allocation.
void RpcBindingInstance::Bury(RpcConnection* conn) {
  auto& from = conn->peer_ ? conn->peer_->connections_ : unbound_;
  auto at = std::find_if(from.begin(), from.end(),
                         [&](const auto& other) { return other.get() == conn; });
  at->release();
  from.erase(at);
  auto remove = [](void* conn, int) { delete static_cast<RpcConnection*>(conn); };
  GlobalDispatch::Execute(remove, conn, 0, &conn->closedWA_);
}

}  // namespace kivo::fs
