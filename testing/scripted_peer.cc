/*
 * Runs the server side of RPC connections: one thread accepts, and each connection's thread
 * alternates between sending what is due and receiving the next call. A call goes from Receive
 * through Admit and Run to Deliver, which queues the reply, holds it, or turns it into raw bytes
 * to be sent late, in pieces or cut. Stop, Freeze and Thaw act from other threads through atomics,
 * two mutexes and socket shutdowns. The count of stops tells a connection's thread whether the
 * peer it began under is still the same one.
 */
#include "testing/scripted_peer.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "testing/frame_socket.h"
#include "testing/rdma_listener.h"
#include "testing/seal.h"
#include "testing/ticket.h"

namespace kivo::fs::standin {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::microseconds kPieceGap{50};

// No caller waits for more replies than these at once, of those whose loss is to be told.
constexpr size_t kMostInFlight = 64;

constexpr uint16_t kBadTicket = 3;  // a reason for not serving a call

bool IsHandshake(const Frame& request) {
  return request.header.program == SecureServerProgramId &&
         request.header.procedure == ChallengeResponseProc;
}

[[noreturn]] void Fail(const char* what) {
  perror(what);
  abort();
}

// Binds without listening. SO_REUSEADDR has to be set before bind: it lets the listener share the
// port with holder_, which is bound to it all the time but never listens.
int BoundSocket(const std::string& ip, uint16_t port) {
  sockaddr_storage address;
  const unsigned size = SocketAddress(ip, port, &address);
  const int fd = socket(address.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const int on = 1;
  setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (bind(fd, reinterpret_cast<sockaddr*>(&address), size) != 0) Fail("bind");
  return fd;
}

// A reply that does not take the straight way.
struct SlowReply {
  std::string bytes;
  // 0 sends everything in one piece.
  size_t pieceSize;
  bool last;  // the connection closes behind it
};

// Wakes a connection's thread. Those who ring it may outlive the connection.
struct Bell {
  ~Bell() { close(fd); }

  // Non-blocking, so a read finds either rings or nothing and does not stall the connection's
  // thread.
  const int fd = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
};

}  // namespace

struct ScriptedPeer::Connection {
  Connection(int fd, int number, const std::string& serverKey)
      : socket(fd, serverKey.empty() ? Layout::kPlain : Layout::kSecure,
               [this, &serverKey](std::string_view encrypted) {
                 // Without a ticket the frame belongs to the session already set by Admit. With
                 // one, the key comes out of the ticket, and is empty when the ticket does not
                 // open.
                 if (encrypted.empty()) return sessionKey;
                 Ticket ticket;
                 const int err = OpenTicket(serverKey, encrypted, &ticket);
                 return err ? "" : ticket.userkey().key();
               }),
        number(number) {}

  // Sends the late replies that are due. Returns an error when the connection is to close.
  int SendDue() {
    while (!late.empty() && late.begin()->first <= Clock::now()) {
      const SlowReply reply = std::move(late.begin()->second);
      late.erase(late.begin());
      std::string_view rest = reply.bytes;
      // The loop runs once even for a reply cut to 0 bytes, so `last` is still reached and closes
      // the connection.
      do {
        const auto piece = rest.substr(0, reply.pieceSize ? reply.pieceSize : rest.size());
        if (const int err = socket.SendBytes(piece)) return err;
        rest.remove_prefix(piece.size());
        if (reply.pieceSize) std::this_thread::sleep_for(kPieceGap);
      } while (!rest.empty());
      if (reply.last) return ECONNRESET;
    }
    return 0;
  }

  // Finishes the held calls that were released or have waited long enough.
  int FinishHeld() {
    for (auto call = held.begin(); call != held.end();) {
      if (!call->holding->released && call->holding->until > Clock::now()) {
        ++call;
        continue;
      }
      // Moved out of the call, because Deliver would put a call that still has `holding` back into
      // the list. If a step sets it anew, that is just what happens: the copy goes to the end of
      // `held` and this loop meets it there.
      const std::shared_ptr<Holding> holding = std::move(call->holding);
      for (const auto& step : holding->steps) step(*call);
      if (const int err = Deliver(&*call)) return err;
      call = held.erase(call);
    }
    return 0;
  }

  // Waits for input while late or held replies are outstanding.
  int SendLate() {
    for (bool input = socket.hasInput();;) {
      if (!awaitThaw()) return ECONNRESET;
      if (const int err = FinishHeld()) return err;
      if (const int err = SendDue()) return err;
      if (input || (late.empty() && held.empty())) return 0;
      // The thread may now sleep for a while, so replies queued earlier have to leave first.
      if (const int err = socket.Flush()) return err;
      auto due = late.empty() ? Clock::time_point::max() : late.begin()->first;
      for (const Call& call : held) due = std::min(due, call.holding->until);
      // Rounded up: 0.4 ms becomes 1 ms. Rounded down it would be 0, and the loop would spin until
      // the reply is due.
      const auto wait = std::chrono::ceil<std::chrono::milliseconds>(due - Clock::now());
      pollfd ready[] = {{socket.fd(), POLLIN, 0}, {bell->fd, POLLIN, 0}};
      poll(ready, std::size(ready), std::max<int>(0, wait.count()));
      eventfd_t rings;
      // Resets the counter; otherwise the next poll would return at once.
      if (ready[1].revents) eventfd_read(bell->fd, &rings);
      // Hang-ups and errors count as input too, so that Receive gets to report them.
      input = ready[0].revents != 0;
    }
  }

  int Deliver(Call* call) {
    if (call->holding) {
      held.push_back(*call);
      return 0;
    }
    Delivery& way = call->delivery;
    // A silent, edited, cut or delayed reply counts as lost right away. Others, also those in
    // pieces, are remembered and told when the connection ends, since nothing here shows whether
    // they arrived.
    if (call->ifLost && (way.silent || way.edit || way.cut || way.delay.count() > 0)) {
      call->ifLost();
    } else if (call->ifLost) {
      unconfirmed.push_back(std::move(call->ifLost));
      if (unconfirmed.size() > kMostInFlight) unconfirmed.pop_front();
    }
    if (way.silent) return 0;
    if (!way.pieceSize && !way.cut && !way.edit && way.delay.count() == 0) {
      return socket.Queue(call->reply);
    }
    SlowReply reply{EncodeFrame(call->reply, socket.layout()) + call->reply.data.text(),
                    way.pieceSize, way.cut.has_value()};
    if (way.edit) way.edit(&reply.bytes);
    // The cut applies to the edited bytes. A cut of 10 sends 10 bytes of 200 and closes; a cut of
    // 500 sends all 200 and closes as well.
    if (way.cut && *way.cut < reply.bytes.size()) reply.bytes.resize(*way.cut);
    // Calls go on meanwhile, so a reply queued later can overtake this one. Replies due at the
    // same instant keep their order.
    late.emplace(Clock::now() + way.delay, std::move(reply));
    return 0;
  }

  std::string sessionKey;
  FrameSocket socket;
  const int number;
  std::function<bool()> awaitThaw;
  std::multimap<Clock::time_point, SlowReply> late;
  // A list, because FinishHeld erases from it and may append to it while it iterates.
  std::list<Call> held;
  const std::shared_ptr<Bell> bell = std::make_shared<Bell>();
  std::deque<std::function<void()>> unconfirmed;  // Call::ifLost of the last replies
  std::atomic<bool> done{false};
  std::thread thread;
};

ScriptedPeer::ScriptedPeer(Options options)
    : Procedures(options.others), options_(std::move(options)) {
  // Bound first and kept until the destructor. With port 0 the system picks one here, and
  // getsockname stores it so that each Start listens on the same port.
  holder_ = BoundSocket(options_.ip, options_.port);
  sockaddr_storage address;
  socklen_t size = sizeof address;
  getsockname(holder_, reinterpret_cast<sockaddr*>(&address), &size);
  options_.port = ntohs(reinterpret_cast<sockaddr_in&>(address).sin_port);  // as in sockaddr_in6
  if (options_.rdma) rdma_ = std::make_unique<RdmaListener>(ntohl(inet_addr(ip().c_str())), id());
  if (!options_.serverKey.empty()) {
    on<AuthenticationReq, AuthenticationResp>(
        SecureServerProgramId, ChallengeResponseProc,
        [this](const AuthenticationReq& request, AuthenticationResp& reply, Call& call) {
          reply.set_challengeresponse(request.challenge() + 1);
          // Looked up by the client's id and port, so a repeated handshake on another connection
          // gets the same key.
          reply.mutable_sessionkey()->set_key(SessionKey(call.request.header));
          reply.set_exchangeresponse(false);
          return 0;
        });
    on<RefreshTicketReq, RefreshTicketResp>(
        SecureServerProgramId, RefreshTicketProc,
        [this](const RefreshTicketReq& request, RefreshTicketResp&, Call&) {
          Ticket ticket;
          return OpenTicket(options_.serverKey, request.encryptedticket(), &ticket) ? EINVAL : 0;
        });
  }
  Start();
}

ScriptedPeer::~ScriptedPeer() {
  StopAndWait();
  close(holder_);
}

void ScriptedPeer::StopAndWait() {
  Stop();
  // The acceptor goes first, as it alone adds connections. The list is then walked without
  // connectionsMutex_: a connection's thread may need that lock in SessionKey, and joining it with
  // the lock held would deadlock.
  if (acceptor_.joinable()) acceptor_.join();
  for (const auto& connection : connections_) connection->thread.join();
  connections_.clear();
}

void ScriptedPeer::Start() {
  // Needs a Stop before it, or this join waits for an acceptor that is still running. The join
  // also lets the old acceptor close its listener before the port is bound again.
  if (acceptor_.joinable()) acceptor_.join();
  const int listener = BoundSocket(options_.ip, options_.port);
  if (listen(listener, SOMAXCONN) != 0) Fail("listen");
  listener_ = listener;
  if (stops_ > 0) restarted_ = Clock::now();
  acceptor_ = std::thread([this, listener] { Accept(listener); });
}

// Before the first restart this is counted from the clock's epoch.
Clock::duration ScriptedPeer::restartedFor() const { return Clock::now() - restarted_.load(); }

void ScriptedPeer::Stop() {
  // The exchange gives the listener to one caller, so a second Stop does not raise stops_ again.
  // Shutdown wakes the acceptor, which closes the descriptor itself.
  const int listener = listener_.exchange(-1);
  if (listener >= 0) shutdown(listener, SHUT_RDWR);
  if (listener >= 0) ++stops_;
  CloseConnections();
  // Comes after stops_ was raised: a frozen thread that wakes must see that its life is over, or
  // it would still serve what it had received.
  Thaw();
  if (rdma_) rdma_->Disconnect();
  std::lock_guard lock(connectionsMutex_);
  sessionKeys_.clear();
}

void ScriptedPeer::Freeze(std::optional<std::chrono::milliseconds> time) {
  std::lock_guard lock(frostMutex_);
  frozenUntil_ = time ? Clock::now() + *time : Clock::time_point::max();
}

void ScriptedPeer::Thaw() {
  std::lock_guard lock(frostMutex_);
  frozenUntil_ = kThawed;
  // Notified under the lock, so a thread between its check and its wait cannot miss it.
  thawed_.notify_all();
}

bool ScriptedPeer::AwaitThaw(int life) {
  if (frozen()) {
    std::unique_lock lock(frostMutex_);
    while (frozen()) thawed_.wait_until(lock, frozenUntil_.load());
  }
  return life == stops_;
}

void ScriptedPeer::CloseConnections() {
  std::lock_guard lock(connectionsMutex_);
  // Shutdown instead of close: it wakes the connection's thread, which is still using the
  // descriptor and ends by itself.
  for (const auto& connection : connections_) shutdown(connection->socket.fd(), SHUT_RDWR);
}

void ScriptedPeer::Accept(int listener) {
  while (true) {
    const int fd = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
    if (fd < 0 && (errno == EINTR || errno == ECONNABORTED)) continue;
    if (fd < 0) break;
    std::lock_guard lock(connectionsMutex_);
    // Stop changes listener_ before CloseConnections takes this lock. A new connection is
    // therefore either in the list by then and shut down there, or noticed here.
    if (listener_ != listener) {  // stopped meanwhile
      close(fd);
      break;
    }
    connections_.remove_if([](const auto& connection) {
      if (!connection->done) return false;
      // `done` is set at the very end of RunConnection, so this join is short and does not wait
      // for a thread that wants the lock held here.
      connection->thread.join();
      return true;
    });
    auto& connection = connections_.emplace_back(
        std::make_unique<Connection>(fd, connectionCount_++, options_.serverKey));
    connection->thread = std::thread([this, c = connection.get()] { RunConnection(c); });
  }
  close(listener);
}

void ScriptedPeer::RunConnection(Connection* connection) {
  Call call;
  call.server = options_.server;
  call.connection = connection->number;
  call.life = stops_;
  // Holds the bell by shared pointer, so a late ring still finds an open descriptor after the
  // connection is gone.
  call.wakeConnection = [bell = connection->bell] { eventfd_write(bell->fd, 1); };
  connection->awaitThaw = [this, life = call.life] { return AwaitThaw(life); };
  while (connection->SendLate() == 0) {
    const int err = connection->socket.Receive(&call.request);
    // The freeze may have begun while Receive was blocked. The request waits here, and is dropped
    // unserved if the peer was stopped meanwhile.
    if (!connection->awaitThaw()) break;
    // A ticket refused with EACCES is answered with kBadTicket and the connection goes on. Other
    // errors end it.
    if (err == EACCES && !call.request.ticket.empty()) {
      call.request.header = {};
      call.Answer();
      call.Reject(kBadTicket);
    } else if (err || !Admit(connection, call.request)) {
      break;
    } else {
      call.Answer();
      // The caller learns the session key from the handshake's reply, so that reply has to use the
      // key of the request.
      call.reply.key = IsHandshake(call.request) ? call.request.key : connection->sessionKey;
      if (rdma_) rdma_->Greet(&call);
      Run(&call);
    }
    if (connection->Deliver(&call) != 0) break;
    call.rdma = {};
  }
  // The last replies may not have arrived before the connection ended, so they are reported as
  // lost.
  for (const auto& tell : connection->unconfirmed) tell();
  connection->held.clear();
  // Shows the caller the end now, since the Connection stays in the list until Accept or
  // StopAndWait removes it.
  shutdown(connection->socket.fd(), SHUT_RDWR);
  connection->done = true;
}

// On a secure connection every request is encrypted, and the first names the session it belongs
// to, unless it asks for one.
bool ScriptedPeer::Admit(Connection* connection, const Frame& request) {
  if (options_.serverKey.empty()) return true;
  if (request.key.empty()) return false;
  if (request.ticket.empty()) return true;
  connection->sessionKey = SessionKey(request.header);
  // Stop forgets the sessions, so after a restart a client that still names its old key does not
  // match the new random one and has to shake hands again.
  return IsHandshake(request) || request.header.sessionKey == connection->sessionKey;
}

// All connections of one client share a session.
std::string ScriptedPeer::SessionKey(const FrameHeader& client) {
  // The key is made on first use and returned as a copy, because Stop may clear the map at any
  // time.
  std::lock_guard lock(connectionsMutex_);
  std::string& key = sessionKeys_[{client.myId, client.port}];
  if (key.empty()) key = RandomBytes(kKeySize);
  return key;
}

}  // namespace kivo::fs::standin
