// The device, its controls, and the verbs that make and destroy things.
#include "testing/verbs/adapter.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/mman.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#undef ibv_reg_mr

namespace kivo::testing::verbs {
namespace {

template <class Request, int (QueuePair::*Post)(const Request&)>
int PostAll(ibv_qp* qp, Request* wr, Request** bad) {
  Adapter& a = TheAdapter();
  Lock lock(a.mutex);
  *bad = wr;
  if (a.Fails(std::is_same_v<Request, ibv_send_wr> ? "ibv_post_send" : "ibv_post_recv")) {
    return errno;
  }
  for (; *bad; *bad = (*bad)->next) {
    if (int err = (static_cast<QueuePair*>(qp)->*Post)(**bad)) return err;
  }
  return 0;
}

int Poll(ibv_cq* cq, int most, ibv_wc* out) {
  Adapter& a = TheAdapter();
  Lock lock(a.mutex);
  auto& entries = static_cast<CompletionQueue*>(cq)->entries;
  int count = 0;
  for (; count < most && !entries.empty(); entries.pop_front()) {
    out[count++] = entries.front().wc;
    a.queuePairs.at(entries.front().wc.qp_num)->Polled(entries.front().slots);
  }
  return count;
}

int Arm(ibv_cq* cq, int /*solicitedOnly*/) {
  Lock lock(TheAdapter().mutex);
  static_cast<CompletionQueue*>(cq)->armed = true;
  return 0;
}

std::nullptr_t Refuse(int err) {
  errno = err;
  return nullptr;
}

}  // namespace

Adapter& TheAdapter() {
  static Adapter* const adapter = new Adapter;
  return *adapter;
}

void Misuse(const char* what) {
  fprintf(stderr, "verbs: %s\n", what);
  abort();
}

bool AwaitReadable(Lock& lock, int fd) {
  if (fcntl(fd, F_GETFL) & O_NONBLOCK) {
    errno = EAGAIN;
    return false;
  }
  lock.unlock();
  pollfd wanted = {fd, POLLIN, 0};
  poll(&wanted, 1, -1);
  lock.lock();
  return true;
}

Adapter::Adapter() : hasDevice(!getenv("KIVO_VERBS_NO_DEVICE")) {
  Dl_info self;
  dladdr(reinterpret_cast<void*>(&Misuse), &self);
  const auto sysfs = std::filesystem::path(self.dli_fname).parent_path().parent_path() / "sysfs";
  snprintf(device.ibdev_path, sizeof device.ibdev_path, "%s", sysfs.c_str());
  snprintf(device.name, sizeof device.name, "sim0");
  device.node_type = IBV_NODE_CA;
  device.transport_type = IBV_TRANSPORT_IB;
  context.device = &device;
  context.num_comp_vectors = 1;
  context.cmd_fd = context.async_fd = -1;
  context.ops.post_send = PostAll<ibv_send_wr, &QueuePair::PostSend>;
  context.ops.post_recv = PostAll<ibv_recv_wr, &QueuePair::PostReceive>;
  context.ops.poll_cq = Poll;
  context.ops.req_notify_cq = Arm;
  defaultDomain.context = &context;

  char name[64];
  int nth, times = 1;
  const char* fault = getenv("KIVO_VERBS_FAIL");
  if (fault && sscanf(fault, "%63[^:]:%d:%d", name, &nth, &times) >= 2) FailCall(name, nth, times);
}

void Adapter::FailCall(const char* name, int nth, int times) {
  Lock lock(mutex);
  failing_ = name;
  untilFailure_ = nth - 1;
  failuresLeft_ = times;
  failed_ = 0;
}

int Adapter::FailedCalls() {
  Lock lock(mutex);
  return failed_;
}

bool Adapter::Fails(std::string_view name) {
  if (failuresLeft_ == 0 || (failing_ != "*" && failing_ != name) || untilFailure_-- > 0) {
    return false;
  }
  --failuresLeft_;
  if (++failed_ == 1) fprintf(stderr, "verbs: %s fails\n", std::string(name).c_str());
  errno = ENOMEM;
  return true;
}

void Adapter::HoldTransfers(bool hold) {
  Lock lock(mutex);
  holding = hold;
  Wake();
}

int Adapter::HeldTransfers() {
  Lock lock(mutex);
  int count = 0;
  for (auto [number, qp] : queuePairs) count += qp->unsent();
  return count;
}

void Adapter::BreakConnections() {
  Lock lock(mutex);
  for (auto [handle, id] : ids) {
    if (id->state != Id::kConnected && id->state != Id::kAccepted) continue;
    if (id->qp) static_cast<QueuePair*>(id->qp)->Fail(IBV_WC_RETRY_EXC_ERR);
    id->Cut();
  }
}

VerbsCounts Adapter::Live() {
  Lock lock(mutex);
  return {static_cast<int>(ids.size()),
          static_cast<int>(queuePairs.size()),
          completionQueues,
          static_cast<int>(regions.size()),
          domains,
          channels};
}

char* Adapter::Reach(const ibv_pd* pd, uint32_t key, uint64_t address, uint64_t length,
                     int access) {
  const bool remote = access & (IBV_ACCESS_REMOTE_READ | IBV_ACCESS_REMOTE_WRITE);
  auto found = regions.find(key - remote);
  if (found == regions.end()) return nullptr;
  const Region& region = *found->second;
  const uint64_t offset = address - reinterpret_cast<uint64_t>(region.addr);
  const bool allowed = region.pd == pd && (region.access & access) == access &&
                       offset <= region.length && length <= region.length - offset;
  return allowed ? static_cast<char*>(region.addr) + offset : nullptr;
}

void CompletionQueue::Add(const Entry& entry) {
  if (std::ssize(entries) == cqe) Misuse("a completion queue has overrun");
  entries.push_back(entry);
  if (std::exchange(armed, false) && channel) {
    static_cast<CompletionChannel*>(channel)->events.Push(this);
  }
}

QueuePair* CreateQueuePair(ibv_pd* pd, ibv_qp_init_attr* attr) {
  const ibv_qp_cap& cap = attr->cap;
  if (!pd || !attr->send_cq || !attr->recv_cq || attr->srq || attr->qp_type != IBV_QPT_RC ||
      std::max(cap.max_send_wr, cap.max_recv_wr) > kMaxWorkRequests ||
      std::max(cap.max_send_sge, cap.max_recv_sge) > kMaxGather ||
      cap.max_inline_data > kMaxInline) {
    return Refuse(EINVAL);
  }
  Adapter& a = TheAdapter();
  auto* qp = new QueuePair(*attr);
  qp->context = pd->context;
  qp->qp_context = attr->qp_context;
  qp->pd = pd;
  qp->send_cq = attr->send_cq;
  qp->recv_cq = attr->recv_cq;
  qp->qp_type = IBV_QPT_RC;
  qp->qp_num = ++a.lastHandle;
  ++static_cast<Domain*>(pd)->users;
  for (ibv_cq* cq : {qp->send_cq, qp->recv_cq}) ++static_cast<CompletionQueue*>(cq)->users;
  return a.queuePairs[qp->qp_num] = qp;
}

void DestroyQueuePair(ibv_qp* plain) {
  auto* qp = static_cast<QueuePair*>(plain);
  for (ibv_cq* each : {qp->send_cq, qp->recv_cq}) {
    auto* cq = static_cast<CompletionQueue*>(each);
    --cq->users;
    std::erase_if(cq->entries, [&](const auto& entry) { return entry.wc.qp_num == qp->qp_num; });
  }
  --static_cast<Domain*>(qp->pd)->users;
  if (qp->id) qp->id->qp = nullptr;
  TheAdapter().queuePairs.erase(qp->qp_num);
  delete qp;
}

#pragma GCC visibility push(default)
extern "C" {

[[gnu::visibility("default")]] VerbsControls* kivo_verbs_controls() { return &TheAdapter(); }

ibv_device** ibv_get_device_list(int* count) {
  Adapter& a = TheAdapter();
  Lock lock(a.mutex);
  if (count) *count = 0;
  if (a.Fails(__func__)) return nullptr;
  if (count) *count = a.hasDevice;
  return new ibv_device*[2]{a.hasDevice ? &a.device : nullptr, nullptr};
}

void ibv_free_device_list(ibv_device** list) { delete[] list; }
const char* ibv_get_device_name(ibv_device* device) { return device->name; }
const char* ibv_wc_status_str(ibv_wc_status status) { return status ? "failure" : "success"; }

int ibv_query_device(ibv_context*, ibv_device_attr* attr) {
  Lock lock(TheAdapter().mutex);
  if (TheAdapter().Fails(__func__)) return errno;
  *attr = {};
  attr->max_mr_size = ~0ULL;
  attr->max_qp = attr->max_cq = attr->max_mr = attr->max_pd = 1 << 16;
  attr->max_qp_wr = kMaxWorkRequests;
  attr->max_sge = attr->max_sge_rd = kMaxGather;
  attr->max_cqe = kMaxCompletions;
  attr->max_qp_rd_atom = attr->max_qp_init_rd_atom = kMaxReads;
  attr->phys_port_cnt = 1;
  return 0;
}

ibv_pd* ibv_alloc_pd(ibv_context* context) {
  Adapter& a = TheAdapter();
  Lock lock(a.mutex);
  if (a.Fails(__func__)) return nullptr;
  ++a.domains;
  return new Domain{{context, ++a.lastHandle}};
}

int ibv_dealloc_pd(ibv_pd* pd) {
  Adapter& a = TheAdapter();
  Lock lock(a.mutex);
  if (pd == &a.defaultDomain) Misuse("the connection manager's domain is deallocated");
  if (static_cast<Domain*>(pd)->users) Misuse("a domain in use is deallocated");
  --a.domains;
  delete static_cast<Domain*>(pd);
  return 0;
}

ibv_mr* ibv_reg_mr(ibv_pd* pd, void* start, size_t length, int access) {
  Adapter& a = TheAdapter();
  Lock lock(a.mutex);
  if (a.Fails(__func__)) return nullptr;
  if (!length || ((access & IBV_ACCESS_REMOTE_WRITE) && !(access & IBV_ACCESS_LOCAL_WRITE))) {
    return Refuse(EINVAL);
  }
  const size_t lead = reinterpret_cast<uintptr_t>(start) % getpagesize();
  if (msync(static_cast<char*>(start) - lead, lead + length, MS_ASYNC)) return Refuse(EFAULT);
  const uint32_t key = ++a.lastHandle * 2;
  ++static_cast<Domain*>(pd)->users;
  return a.regions[key] = new Region{{pd->context, pd, start, length, key, key, key + 1}, access};
}

int ibv_dereg_mr(ibv_mr* mr) {
  Lock lock(TheAdapter().mutex);
  --static_cast<Domain*>(mr->pd)->users;
  TheAdapter().regions.erase(mr->lkey);
  delete static_cast<Region*>(mr);
  return 0;
}

ibv_comp_channel* ibv_create_comp_channel(ibv_context* context) {
  Adapter& a = TheAdapter();
  Lock lock(a.mutex);
  if (a.Fails(__func__)) return nullptr;
  auto* channel = new CompletionChannel();
  channel->context = context;
  channel->fd = channel->events.fd();
  ++a.channels;
  return channel;
}

int ibv_destroy_comp_channel(ibv_comp_channel* channel) {
  Lock lock(TheAdapter().mutex);
  if (channel->refcnt) Misuse("a completion channel in use is destroyed");
  --TheAdapter().channels;
  delete static_cast<CompletionChannel*>(channel);
  return 0;
}

ibv_cq* ibv_create_cq(ibv_context* context, int size, void* owner, ibv_comp_channel* channel,
                      int vector) {
  Adapter& a = TheAdapter();
  Lock lock(a.mutex);
  if (a.Fails(__func__)) return nullptr;
  if (size < 1 || size > kMaxCompletions || vector != 0) return Refuse(EINVAL);
  auto* cq = new CompletionQueue();
  cq->context = context;
  cq->cq_context = owner;
  cq->cqe = size;
  if ((cq->channel = channel)) ++channel->refcnt;
  ++a.completionQueues;
  return cq;
}

int ibv_destroy_cq(ibv_cq* plain) {
  Adapter& a = TheAdapter();
  Lock lock(a.mutex);
  auto* cq = static_cast<CompletionQueue*>(plain);
  if (cq->users) Misuse("a completion queue is destroyed before its queue pair");
  if (auto* channel = static_cast<CompletionChannel*>(cq->channel)) {
    channel->events.RemoveIf([&](CompletionQueue* each) { return each == cq; });
    a.acknowledged.wait(lock, [&] { return cq->unacknowledged == 0; });
    --channel->refcnt;
  }
  --a.completionQueues;
  delete cq;
  return 0;
}

int ibv_get_cq_event(ibv_comp_channel* channel, ibv_cq** cq, void** owner) {
  Lock lock(TheAdapter().mutex);
  CompletionQueue* ready;
  while (!static_cast<CompletionChannel*>(channel)->events.Pop(&ready)) {
    if (!AwaitReadable(lock, channel->fd)) return -1;
  }
  ++ready->unacknowledged;
  *cq = ready;
  *owner = ready->cq_context;
  return 0;
}

void ibv_ack_cq_events(ibv_cq* cq, unsigned count) {
  Lock lock(TheAdapter().mutex);
  if ((static_cast<CompletionQueue*>(cq)->unacknowledged -= count) < 0) {
    Misuse("more completion events are acknowledged than were taken");
  }
  TheAdapter().acknowledged.notify_all();
}

ibv_qp* ibv_create_qp(ibv_pd* pd, ibv_qp_init_attr* attr) {
  Lock lock(TheAdapter().mutex);
  return TheAdapter().Fails(__func__) ? nullptr : CreateQueuePair(pd, attr);
}

// The connection manager makes all other transitions.
int ibv_modify_qp(ibv_qp* qp, ibv_qp_attr* attr, int mask) {
  Lock lock(TheAdapter().mutex);
  if (mask != IBV_QP_STATE || attr->qp_state != IBV_QPS_ERR) return EINVAL;
  static_cast<QueuePair*>(qp)->Fail();
  return 0;
}

int ibv_destroy_qp(ibv_qp* qp) {
  Lock lock(TheAdapter().mutex);
  DestroyQueuePair(qp);
  return 0;
}

}  // extern "C"
#pragma GCC visibility pop
}  // namespace kivo::testing::verbs
