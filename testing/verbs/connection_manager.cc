// Ids, their events and their sockets, and the adapter's thread. A port is the name of an abstract
// Unix socket, so each network namespace has ports of its own.
#include <netinet/in.h>
#include <signal.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <cstdio>
#include <cstring>
#include <thread>

#include "testing/verbs/adapter.h"

namespace kivo::testing::verbs {
namespace {

// Private data is padded with zeros to these sizes.
constexpr size_t kRequestData = 56, kAcceptData = 196, kRejectData = 148;
// The first is reported when connecting to the peer's port fails at once, the second when the peer
// rejects or vanishes before the connection is established.
constexpr int kNoListener = 8, kRejectedByPeer = 28;  // the status of REJECTED

struct Event : rdma_cm_event {
  Id* charged;  // whose destruction waits for the acknowledgement
  char data[kAcceptData];
};

struct EventChannel : rdma_event_channel {
  EventQueue<Event*> events;
};

int Refuse(int err) {
  errno = err;
  return -1;
}

QueuePair* PairOf(rdma_cm_id* id) { return static_cast<QueuePair*>(id->qp); }

// The caller must hold the lock. The event is already queued on return, yet Requested may still
// change it, since rdma_get_cm_event needs the same lock to take it out. Only events raised with a
// nonzero `padded` carry connection parameters.
Event* Raise(Id* id, rdma_cm_event_type type, int status = 0, std::string_view data = {},
             size_t padded = 0) {
  auto* event = new Event();
  event->id = event->charged = id;
  event->event = type;
  event->status = status;
  if (padded) {
    event->param.conn = id->theirs;
    // The peer's view is turned into this end's: reads the peer may start are reads this end must
    // answer. An initiator_depth of 2 and responder_resources of 1 there are reported as 1 and 2
    // here.
    std::swap(event->param.conn.initiator_depth, event->param.conn.responder_resources);
    data.copy(event->data, padded);
    // The pointer that came with the peer's parameters belongs to the peer's process, so it is
    // replaced by one into the event itself. It is valid until the event is acknowledged.
    event->param.conn.private_data = event->data;
    // The receiver sees the padded size, not the size sent: two bytes sent with a request are
    // reported as 56.
    event->param.conn.private_data_len = padded;
  }
  static_cast<EventChannel*>(id->channel)->events.Push(event);
  return event;
}

// The new id is owned by the adapter's map until DeleteId. Sockets and children refer to it by
// handle and not by pointer, so a handle whose id is gone is simply not found.
Id* NewId(rdma_event_channel* channel, void* context) {
  Adapter& a = TheAdapter();
  auto* id = new Id();
  id->channel = channel;
  id->context = context;
  id->ps = RDMA_PS_TCP;
  id->qp_type = IBV_QPT_RC;
  id->handle = ++a.lastHandle;
  return a.ids[id->handle] = id;
}

// Removes only events not yet fetched. A queued connection request names the new id and not the
// listener, so it goes when that new id is deleted.
void DropEvents(Id* id) {
  static_cast<EventChannel*>(id->channel)->events.RemoveIf([&](Event* event) {
    if (event->id != id) return false;
    delete event;
    return true;
  });
}

// May be called again: the socket becomes -1, which also makes Send drop its packets and keeps
// RunAdapter from serving the id.
void CloseSocket(Id* id) {
  if (id->socket < 0) return;
  shutdown(id->socket, SHUT_RDWR);  // a child between fork and exec may hold it too
  close(std::exchange(id->socket, -1));
}

// The queued events go first because they point to the id. The map entry is erased here, so a loop
// over the map must have moved on before the call.
void DeleteId(Id* id) {
  DropEvents(id);
  CloseSocket(id);
  TheAdapter().ids.erase(id->handle);
  delete id;
}

// A set `verbs` is the mark of an id with a device: rdma_create_qp and rdma_disconnect test it.
void AttachDevice(Id* id) {
  id->verbs = &TheAdapter().context;
  id->pd = &TheAdapter().defaultDomain;
  id->port_num = 1;
}

// The path starts with a zero byte, which makes the name abstract. The length covers the whole
// structure, so the trailing zeros belong to the name, and bind and connect must pass the same
// length to meet. Port 40000 becomes "verbs.40000" after the zero byte.
int AtPort(int (*call)(int, const sockaddr*, socklen_t), int socket, in_port_t port) {
  sockaddr_un name = {AF_UNIX, {}};
  snprintf(name.sun_path + 1, sizeof name.sun_path - 1, "verbs.%u", ntohs(port));
  return call(socket, reinterpret_cast<sockaddr*>(&name), sizeof name);
}

// The local address from which `to` is reached; 0 if the device does not reach it.
in_addr_t SourceFor(sockaddr_in to) {
  const int probe = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  sockaddr_in from = {};
  socklen_t size = sizeof from;
  to.sin_port = htons(9);
  // Connecting a datagram socket sends nothing. It makes the kernel choose a route, and
  // getsockname then tells the source address. If there is no route, `from` stays zero.
  if (connect(probe, reinterpret_cast<sockaddr*>(&to), sizeof to) == 0) {
    getsockname(probe, reinterpret_cast<sockaddr*>(&from), &size);
  }
  close(probe);
  const bool loopback = ntohl(from.sin_addr.s_addr) >> 24 == IN_LOOPBACKNET;
  return TheAdapter().hasDevice && !loopback ? from.sin_addr.s_addr : 0;
}

// The kernel reaches a local address from that same address, so source and target are equal just
// for the machine's own. An address the device does not reach gives 0, so callers should pass a
// nonzero one.
bool IsOnDevice(const sockaddr_in& address) {
  return SourceFor(address) == address.sin_addr.s_addr;
}

int Bind(Id* id, sockaddr_in address) {
  if (id->socket >= 0 || id->state != Id::kIdle) return Refuse(EINVAL);
  if (address.sin_family != AF_INET) return Refuse(EAFNOSUPPORT);
  if (address.sin_addr.s_addr && !IsOnDevice(address)) return Refuse(ENODEV);
  id->socket = socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  // Starting from the process number spreads the first ports of different processes: process 100
  // starts at 9700, which gives port 49700.
  static unsigned next = getpid() * 97;
  const bool any = address.sin_port == 0;
  // With port 0, the ports 40000 to 59999 are tried in turn, wrapping at the end, so 20000 tries
  // cover the range. A given port gets one try.
  for (int tries = any ? 20000 : 1; tries > 0; --tries) {
    if (any) address.sin_port = htons(40000 + next++ % 20000);
    if (AtPort(bind, id->socket, address.sin_port) != 0) continue;
    id->route.addr.src_sin = address;
    // An id bound to address 0 has no device yet. It gets one when it resolves an address; a
    // listener leaves that to the ids of its connections.
    if (address.sin_addr.s_addr) AttachDevice(id);
    return 0;
  }
  // Without a socket the id counts as unbound again, so the program may try another address.
  CloseSocket(id);
  return Refuse(EADDRINUSE);
}

// Edge-triggered, so Serve must read and accept until nothing is left, or the rest would wait for
// the next change. Adding a socket that is already writable reports it at once, which is what gets
// a queued connection request sent.
void Watch(Id* id) {
  epoll_event wanted = {EPOLLIN | EPOLLOUT | EPOLLET, {.u32 = id->handle}};
  epoll_ctl(TheAdapter().epollFd, EPOLL_CTL_ADD, id->socket, &wanted);
}

// Sends what the socket takes and keeps the rest: if 600 of 1000 bytes go out, outDone is 600 and
// the next call goes on from there. When the socket has room again, epoll reports it and Serve
// calls this once more.
void Flush(Id* id) {
  while (id->outDone < id->out.size()) {
    // MSG_NOSIGNAL turns a write to a closed peer into an error, where SIGPIPE could end the
    // program.
    const ssize_t count =
        send(id->socket, &id->out[id->outDone], id->out.size() - id->outDone, MSG_NOSIGNAL);
    if (count <= 0) return;
    id->outDone += count;
  }
  id->out.clear();
  id->outDone = 0;
}

// Sends a request or an accept.
int Offer(Id* id, Packet::Kind kind, const rdma_conn_param* param, size_t mostData) {
  // Without parameters there is no private data, reads are allowed up to kMaxReads each way, and a
  // send that finds no receive waits for ever, since the last 7 is rnr_retry_count.
  id->mine = param ? *param : rdma_conn_param{nullptr, 0, kMaxReads, kMaxReads, 0, 7, 7, 0, 0};
  for (uint8_t* depth : {&id->mine.initiator_depth, &id->mine.responder_resources}) {
    // RDMA_MAX_RESP_RES asks for as many as possible, so it has to be replaced before the range
    // check, which would refuse it.
    if (*depth == RDMA_MAX_RESP_RES) *depth = kMaxReads;
    if (*depth > kMaxReads) return Refuse(EINVAL);
  }
  if (id->mine.private_data_len > mostData) return Refuse(EINVAL);
  Packet packet = {kind};
  packet.from = id->route.addr.src_sin;
  packet.to = id->route.addr.dst_sin;
  packet.param = id->mine;
  // An accept leaves here at once. A request stays in `out`, because the id is still kRouted and
  // has no connected socket.
  id->Send(packet, {static_cast<const char*>(id->mine.private_data), id->mine.private_data_len});
  return 0;
}

// The peer has gone, or said that it goes. The queue pair stays as it is: that is up to the
// program.
void Ended(Id* id, std::string_view data = {}) {
  // An id ends once. One that is kUnannounced is unknown to the program, so it gets no event
  // either.
  if (id->state == Id::kOver || id->state == Id::kUnannounced) return;
  // The state before the change decides: an established connection gets DISCONNECTED, an earlier
  // one such as kConnecting or kAccepted gets REJECTED.
  if (std::exchange(id->state, Id::kOver) == Id::kConnected) {
    Raise(id, RDMA_CM_EVENT_DISCONNECTED);
  } else {
    Raise(id, RDMA_CM_EVENT_REJECTED, kRejectedByPeer, data, kRejectData);
  }
}

void Requested(Id* id, const Packet& packet, std::string_view data) {
  // The listener is still there: rdma_destroy_id deletes the ids that name it as their listener
  // before it goes itself.
  Id* listener = TheAdapter().ids.at(id->listener);
  const in_addr_t bound = listener->route.addr.src_sin.sin_addr.s_addr;
  // A listener bound to one address turns away requests for another. The new id stays
  // kUnannounced, so Serve deletes it without an event when the peer closes.
  if (bound && bound != packet.to.sin_addr.s_addr) return id->Send({Packet::kReject});
  id->context = listener->context;
  // The two ends change places: what the peer calls its destination is the local address here.
  id->route.addr.src_sin = packet.to;
  id->route.addr.dst_sin = packet.from;
  id->theirs = packet.param;
  id->state = Id::kRequested;
  AttachDevice(id);
  Event* event = Raise(id, RDMA_CM_EVENT_CONNECT_REQUEST, 0, data, kRequestData);
  // The listener is charged, not the new id, so destroying the listener waits until a fetched
  // request is acknowledged.
  event->listen_id = event->charged = listener;
}

// Runs with the lock held. The state checks drop packets that come too late, such as an accept for
// an id that is already over.
void Arrived(Id* id, const Packet& packet, std::string_view bytes) {
  switch (packet.kind) {
    case Packet::kRequest:
      return Requested(id, packet, bytes);
    case Packet::kAccept:
      if (id->state != Id::kConnecting) return;
      // An accept is of use only to a queue pair that has not been used or failed yet. Otherwise
      // this end reports an error, and the reject keeps the peer from waiting for a kReady.
      if (!id->qp || id->qp->state != IBV_QPS_INIT) {
        id->state = Id::kOver;
        Raise(id, RDMA_CM_EVENT_CONNECT_ERROR, -EINVAL);
        return id->Send({Packet::kReject});
      }
      id->qp->state = IBV_QPS_RTS;
      id->state = Id::kConnected;
      id->theirs = packet.param;
      Raise(id, RDMA_CM_EVENT_ESTABLISHED, 0, bytes, kAcceptData);
      // This answer is what gives the accepting end its ESTABLISHED.
      return id->Send({Packet::kReady});
    case Packet::kReady:
      if (id->state != Id::kAccepted) return;
      id->state = Id::kConnected;
      Raise(id, RDMA_CM_EVENT_ESTABLISHED);
      return;
    case Packet::kReject:
    case Packet::kBye:
      return Ended(id, bytes);
    // What remains is traffic of the queue pair: requests and answers. Without a queue pair it is
    // dropped.
    default:
      if (id->qp) PairOf(id)->Arrived(packet, bytes);
  }
}

void Serve(Id* id) {
  if (id->state == Id::kListening) {
    // Edge triggering reports several waiting connections once, so they are all accepted now.
    for (int fd; (fd = accept4(id->socket, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC)) >= 0;) {
      Id* child = NewId(id->channel, nullptr);
      // The id is unknown to the program until its request has arrived, and until then it can be
      // deleted silently.
      child->state = Id::kUnannounced;
      child->listener = id->handle;
      child->socket = fd;
      Watch(child);
    }
    return;
  }
  Flush(id);
  // Can be static because only the adapter's thread serves ids.
  static char buffer[256 * 1024];
  ssize_t count;
  while ((count = recv(id->socket, buffer, sizeof buffer, 0)) > 0) id->in.append(buffer, count);
  // 0 means that the peer closed in good order, and EAGAIN only that nothing more has come yet.
  // Any other error ends the connection too.
  const bool ended = count == 0 || errno != EAGAIN;
  std::string_view left = id->in;
  // The stream does not keep packet borders. If a packet announces 100 bytes and 60 are here, the
  // loop stops and the packet stays in `in`, header included, until more arrives.
  for (Packet packet = {}; left.size() >= sizeof packet;) {
    memcpy(&packet, left.data(), sizeof packet);
    if (left.size() < sizeof packet + packet.size) break;
    Arrived(id, packet, left.substr(sizeof packet, packet.size));
    left.remove_prefix(sizeof packet + packet.size);
  }
  // `left` points into `in`, so `in` may be shortened only after the loop.
  id->in.erase(0, id->in.size() - left.size());
  // Comes last, so that a reject or bye sent just before the close is handled first and decides
  // the event.
  if (ended) id->state == Id::kUnannounced ? DeleteId(id) : id->Cut();
}

void RunAdapter() {
  pthread_setname_np(pthread_self(), "VerbsAdapter");
  sigset_t all;
  sigfillset(&all);
  // Signals sent to the process are then handled on the program's own threads.
  pthread_sigmask(SIG_BLOCK, &all, nullptr);
  Adapter& a = TheAdapter();
  for (;;) {
    epoll_event ready[64];
    const int count = epoll_wait(a.epollFd, ready, std::size(ready), -1);
    Lock lock(a.mutex);
    for (int i = 0; i < count; ++i) {
      // The lock was not held during the wait, so an id may have been closed or deleted since. The
      // plus makes a copy, as a reference cannot be bound to a field of the packed epoll_event.
      auto found = a.ids.find(+ready[i].data.u32);
      if (found != a.ids.end() && found->second->socket >= 0) Serve(found->second);
    }
    // Holding stops only posted work. Packets from peers are still served above.
    if (a.holding) continue;
    for (auto [number, qp] : a.queuePairs) qp->Transmit();
  }
}

// An entry point on an id: under the lock, unless it is its turn to fail.
int Enter(const char* name, rdma_cm_id* id, auto body) {
  Lock lock(TheAdapter().mutex);
  // A call chosen to fail returns before the body, so it leaves the id unchanged.
  return TheAdapter().Fails(name) ? -1 : body(static_cast<Id*>(id));
}

}  // namespace

// The bytes are copied into `out`, so the caller's buffer may go after the call. On an id without
// a socket the packet is dropped silently.
void Id::Send(Packet packet, std::string_view bytes) {
  if (socket < 0) return;
  packet.size = bytes.size();
  out.append(reinterpret_cast<const char*>(&packet), sizeof packet).append(bytes);
  if (state != kRouted) Flush(this);  // a request is made before its socket connects
}

// Closing comes first, which also lets the peer notice the end. The event for this side follows,
// if one is due.
void Id::Cut() {
  CloseSocket(this);
  Ended(this);
}

#pragma GCC visibility push(default)
extern "C" {

rdma_event_channel* rdma_create_event_channel() {
  Adapter& a = TheAdapter();
  Lock lock(a.mutex);
  if (a.Fails(__func__)) return nullptr;
  // The first channel starts the adapter. The lock makes sure that only one thread is started, and
  // it runs until the process ends.
  if (a.epollFd < 0) {
    a.epollFd = epoll_create1(EPOLL_CLOEXEC);
    a.wakeFd = eventfd(0, EFD_CLOEXEC);
    // RunAdapter does not read wakeFd. Edge triggering reports a write once, while level
    // triggering would keep the loop spinning.
    epoll_event wanted = {EPOLLIN | EPOLLET, {}};
    epoll_ctl(a.epollFd, EPOLL_CTL_ADD, a.wakeFd, &wanted);
    std::thread(RunAdapter).detach();
  }
  auto* channel = new EventChannel();
  channel->fd = channel->events.fd();
  ++a.channels;
  return channel;
}

void rdma_destroy_event_channel(rdma_event_channel* channel) {
  Lock lock(TheAdapter().mutex);
  // Raise reaches the channel through the id, so an id must not outlive its channel.
  for (auto [handle, id] : TheAdapter().ids) {
    if (id->channel == channel) Misuse("an event channel is destroyed before its ids");
  }
  --TheAdapter().channels;
  delete static_cast<EventChannel*>(channel);
}

int rdma_get_cm_event(rdma_event_channel* channel, rdma_cm_event** out) {
  Lock lock(TheAdapter().mutex);
  Event* event;
  // Another thread may have taken the event that made the channel readable, so the queue is tried
  // again after each wait.
  while (!static_cast<EventChannel*>(channel)->events.Pop(&event)) {
    if (!AwaitReadable(lock, channel->fd)) return -1;
  }
  // Only fetched events are counted: rdma_destroy_id deletes queued ones but has to wait for
  // these.
  ++event->charged->unacknowledged;
  // With `listener` cleared, destroying the listener no longer deletes this id.
  static_cast<Id*>(event->id)->listener = 0;  // it is the program's now
  *out = event;
  return 0;
}

// Frees the event together with its private data, so the program must have copied what it needs.
int rdma_ack_cm_event(rdma_cm_event* plain) {
  Lock lock(TheAdapter().mutex);
  auto* event = static_cast<Event*>(plain);
  --event->charged->unacknowledged;
  delete event;
  TheAdapter().acknowledged.notify_all();
  return 0;
}

const char* rdma_event_str(rdma_cm_event_type) { return "RDMA_CM_EVENT"; }

int rdma_create_id(rdma_event_channel* channel, rdma_cm_id** id, void* context,
                   rdma_port_space space) {
  return Enter(__func__, nullptr, [&](Id*) {
    if (!channel || space != RDMA_PS_TCP) return Refuse(EINVAL);
    *id = NewId(channel, context);
    return 0;
  });
}

int rdma_destroy_id(rdma_cm_id* plain) {
  Adapter& a = TheAdapter();
  Lock lock(a.mutex);
  auto* id = static_cast<Id*>(plain);
  if (id->qp) Misuse("an id is destroyed before its queue pair");
  // The wait below lets go of the lock. With the id over and its socket closed, the adapter's
  // thread raises no ending event for it meanwhile.
  id->state = Id::kOver;
  CloseSocket(id);
  DropEvents(id);
  // Connections the program has not fetched yet go with their listener. The iterator moves on
  // before DeleteId erases its entry.
  for (auto at = a.ids.begin(); at != a.ids.end();) {
    if (Id* other = at++->second; other->listener == id->handle) DeleteId(other);
  }
  // Another thread has to acknowledge the fetched events. A thread that still holds one itself
  // would wait here for ever.
  a.acknowledged.wait(lock, [&] { return id->unacknowledged == 0; });
  DeleteId(id);
  return 0;
}

int rdma_bind_addr(rdma_cm_id* plain, sockaddr* address) {
  return Enter(__func__, plain,
               [&](Id* id) { return Bind(id, *reinterpret_cast<sockaddr_in*>(address)); });
}

int rdma_listen(rdma_cm_id* plain, int /*backlog*/) {
  return Enter(__func__, plain, [](Id* id) {
    if (id->state != Id::kIdle || id->socket < 0) return Refuse(EINVAL);
    id->state = Id::kListening;
    listen(id->socket, SOMAXCONN);
    Watch(id);
    return 0;
  });
}

int rdma_resolve_addr(rdma_cm_id* plain, sockaddr* from, sockaddr* to, int /*timeoutMs*/) {
  return Enter(__func__, plain, [&](Id* id) {
    if (id->state != Id::kIdle || to->sa_family != AF_INET) return Refuse(EINVAL);
    const sockaddr_in any = {AF_INET, 0, {}, {}};
    // An id that is not bound yet is bound now, to `from` if given, else to any address and a free
    // port.
    if (id->socket < 0 && Bind(id, from ? *reinterpret_cast<sockaddr_in*>(from) : any)) return -1;
    rdma_addr& ends = id->route.addr;
    ends.dst_sin = *reinterpret_cast<sockaddr_in*>(to);
    const in_addr_t source = SourceFor(ends.dst_sin);
    // The call itself succeeds and the failure comes as an event. The id stays kIdle, so the
    // address can be resolved again.
    if (!source || TheAdapter().Fails("address")) {
      Raise(id, RDMA_CM_EVENT_ADDR_ERROR, -EHOSTUNREACH);
      return 0;
    }
    // An address that was bound explicitly is kept.
    if (!ends.src_sin.sin_addr.s_addr) ends.src_sin.sin_addr.s_addr = source;
    AttachDevice(id);
    id->state = Id::kResolved;
    Raise(id, RDMA_CM_EVENT_ADDR_RESOLVED);
    return 0;
  });
}

int rdma_resolve_route(rdma_cm_id* plain, int /*timeoutMs*/) {
  return Enter(__func__, plain, [](Id* id) {
    if (id->state != Id::kResolved) return Refuse(EINVAL);
    if (TheAdapter().Fails("route")) {
      Raise(id, RDMA_CM_EVENT_ROUTE_ERROR, -ETIMEDOUT);
    } else {
      id->state = Id::kRouted;
      Raise(id, RDMA_CM_EVENT_ROUTE_RESOLVED);
    }
    return 0;
  });
}

int rdma_create_qp(rdma_cm_id* plain, ibv_pd* pd, ibv_qp_init_attr* attr) {
  return Enter(__func__, plain, [&](Id* id) {
    if (id->qp || !id->verbs) return Refuse(EINVAL);
    if (!(id->qp = CreateQueuePair(pd ? pd : id->pd, attr))) return -1;
    id->pd = id->qp->pd;
    // Receives can be posted from here on, before the connection is made, but sends are refused
    // until IBV_QPS_RTS.
    id->qp->state = IBV_QPS_INIT;
    PairOf(id)->id = id;
    return 0;
  });
}

void rdma_destroy_qp(rdma_cm_id* id) {
  Lock lock(TheAdapter().mutex);
  if (!id->qp) Misuse("rdma_destroy_qp on an id without a queue pair");
  DestroyQueuePair(id->qp);
}

int rdma_connect(rdma_cm_id* plain, rdma_conn_param* param) {
  return Enter(__func__, plain, [&](Id* id) {
    if (id->state != Id::kRouted || !id->qp) return Refuse(EINVAL);
    // Must come while the id is kRouted: that state makes Send queue the request and not write to
    // the unconnected socket.
    if (Offer(id, Packet::kRequest, param, kRequestData)) return -1;
    // Three of the four outcomes below end the attempt, so only the last one changes the state
    // again.
    id->state = Id::kOver;
    const sockaddr_in& to = id->route.addr.dst_sin;
    if (!IsOnDevice(to) || TheAdapter().Fails("unreachable")) {
      Raise(id, RDMA_CM_EVENT_UNREACHABLE, -ETIMEDOUT);
    } else if (TheAdapter().Fails("connect")) {
      Raise(id, RDMA_CM_EVENT_CONNECT_ERROR, -EINVAL);
    } else if (AtPort(connect, id->socket, to.sin_port) != 0) {
      Raise(id, RDMA_CM_EVENT_REJECTED, kNoListener, {}, kRejectData);
    } else {
      id->state = Id::kConnecting;
      Watch(id);
    }
    return 0;
  });
}

int rdma_accept(rdma_cm_id* plain, rdma_conn_param* param) {
  return Enter(__func__, plain, [&](Id* id) {
    if (id->state != Id::kRequested || !id->qp) return Refuse(EINVAL);
    // The accept may reach the peer before the next lines run, but its answer cannot be handled
    // early, since the adapter's thread needs the lock held here.
    if (Offer(id, Packet::kAccept, param, kAcceptData)) return -1;
    id->state = Id::kAccepted;
    id->qp->state = IBV_QPS_RTS;
    return 0;
  });
}

int rdma_reject(rdma_cm_id* plain, const void* data, uint8_t size) {
  return Enter(__func__, plain, [&](Id* id) {
    if (id->state != Id::kRequested || size > kRejectData) return Refuse(EINVAL);
    id->state = Id::kOver;
    id->Send({Packet::kReject}, {static_cast<const char*>(data), size});
    return 0;
  });
}

// DISCONNECTED comes here only once the peer has disconnected too, or is gone.
int rdma_disconnect(rdma_cm_id* plain) {
  Lock lock(TheAdapter().mutex);
  auto* id = static_cast<Id*>(plain);
  if (!id->verbs) Misuse("rdma_disconnect on an id without a device");
  if (id->qp) PairOf(id)->Fail();
  // kOver is allowed because the peer may have gone first, and the program disconnects in answer
  // to that.
  if (id->state != Id::kAccepted && id->state != Id::kConnected && id->state != Id::kOver) {
    return Refuse(EINVAL);
  }
  // The bye is sent once, however often the program calls. The state is left alone, so the peer's
  // own bye still raises DISCONNECTED here.
  if (!std::exchange(id->saidBye, true)) id->Send({Packet::kBye});
  return 0;
}

__be16 rdma_get_src_port(rdma_cm_id* id) { return id->route.addr.src_sin.sin_port; }
#ifndef LACKS_A_SYMBOL
__be16 rdma_get_dst_port(rdma_cm_id* id) { return id->route.addr.dst_sin.sin_port; }
#endif

}  // extern "C"
#pragma GCC visibility pop
}  // namespace kivo::testing::verbs
