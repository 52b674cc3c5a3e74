// Calls in secure clusters: with a server and a client that have a codec of their own, and between
// modules of this process.
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <future>
#include <random>

#include "fs/common/cluster/cluster_options.h"
#include "fs/common/errors.h"
#include "fs/common/security/security.h"
#include "fs/rpc/rpc_connection.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "fs/rpc/secure_server.h"
#include "fs/rpc/test_caller.h"
#include "fs/rpc/test_module.h"
#include "testing/eventually.h"
#include "testing/frame_client.h"
#include "testing/scripted_peer.h"
#include "testing/seal.h"
#include "testing/ticket.h"

namespace kivo::fs {
namespace {

constexpr auto kEcho = EchoProgram::kEcho;
constexpr auto kId = EchoProgram::kId;
constexpr const char* kCluster = "secure.cluster";

// A secure module 0 with a server key made anew for each test. The constructor stores the key and
// a ticket sealed with it before the module starts. A ScriptedPeer or client that gets the same
// serverKey_ can therefore check this process's tickets and make ones that it accepts; a ticket
// made with another key stands for a foreign cluster.
class SecureRpc : public testing::Test {
 protected:
  SecureRpc() {
    SetClusterConfParsingDone();  // from now on clusters are secure
    Key key;
    key.set_key(serverKey_);
    EXPECT_EQ(Security::GetSecurityInstance()->SetKey(ServerKey, key), 0);
    UseTicket(1000);
    port_ = StartModule(0);
    request_.set_challenge(7);
  }

  // Replaces the ticket that this process shows to kCluster. A negative lifetime gives one that
  // has already expired.
  void UseTicket(uint32_t uid, int64_t lifetime = 3600) {
    EXPECT_EQ(Security::GetSecurityInstance()->SetTicketAndKey(
                  ServerKey, kCluster, standin::MakeTicket(serverKey_, uid, lifetime)),
              0);
  }

  // Makes one echo call with bulk data both ways. Errors other than ECONNRESET go back to the
  // test, which can so tell a refused ticket from an expired one.
  int Ask(RpcBinding* server) {
    // What an earlier call left here could otherwise pass for this call's answer.
    reply_.Clear();
    std::string data = "bulk data", back(data.size(), 0);
    const iovec from{data.data(), data.size()}, to{back.data(), back.size()};
    int err;
    do {
      err = RpcThr::SendRequest(
          server, kId, kEcho, &request_, &reply_,
          {.requestData = {&from, 1}, .replyData = {&to, 1}, .timeoutSeconds = 5});
    } while (err == ECONNRESET);  // sent just before the server's end was noticed
    if (!err) {
      EXPECT_EQ(reply_.challenge(), 7);
      EXPECT_EQ(back, data);
    }
    return err;
  }

  static void Echo(standin::Call& call) {
    call.reply.message = call.request.message;
    call.reply.data = call.request.data;
  }

  // Turns the callback into a return value. get() waits for the callback, so result is still alive
  // when the callback sets it.
  static int Refresh(int module = 0) {
    std::promise<int> result;
    RpcBinding::RefreshTicketOnAllBinding(
        module,
        [](void* result, int err) { static_cast<std::promise<int>*>(result)->set_value(err); },
        &result);
    return result.get_future().get();
  }

  const std::string serverKey_ = standin::RandomBytes(standin::kKeySize);
  uint16_t port_;
  AuthenticationReq request_, reply_;
};

TEST_F(SecureRpc, CallsToAServer) {
  standin::ScriptedPeer peer({.serverKey = serverKey_});
  peer.Serve(kId, kEcho, [](standin::Call& call) {
    // Each call must have come in a frame with a session key.
    EXPECT_FALSE(call.request.key.empty());
    Echo(call);
  });
  RpcBinding* server = BindingTo(peer.port(), {0x7f000001}, kCluster);
  EXPECT_TRUE(server->secure());
  for (int i = 0; i < 3; i++) EXPECT_EQ(Ask(server), 0);
  EXPECT_EQ(server->GetSessionKey().key().size(), 32u);

  // No ticket was stored for this cluster, so the call fails with an error of its own, though
  // nobody needs to listen on port 1.
  EXPECT_EQ(Ask(BindingTo(1, {0x7f000001}, "no.ticket")), kErrNoTicket);
}

TEST_F(SecureRpc, AProcessMayActForOthersTowardsItself) {
  RpcThr::ExportProgram(new RpcProgram(600));
  std::jthread serve([] {
    auto [self, call] = RpcThr::FetchNewCall(0);
    // This is the actual check. The rejection that follows merely ends the call and shows up as
    // ENOSYS at the caller.
    EXPECT_TRUE(call->AllowImpersonation());
    self->RejectCall(call);
  });
  RpcBinding* const self = BindingTo(port_, {0x7f000001}, kCluster);
  EXPECT_EQ(RpcThr::SendRequest(self, 600, 1, &request_, &reply_), ENOSYS);
}

// Also when it has changed before their first call.
TEST_F(SecureRpc, ConnectionsOfOnePeerShareTheirKey) {
  // With 0 the key changes with every frame, so a key that is agreed on one of the three
  // connections soon has to hold for calls on the others.
  RpcPeer::sessionKeySeconds_ = 0;
  // Addresses that do not count as the host itself: the server knows its client by them.
  RpcBinding* server = BindingTo(StartModule(1), {0x7f010001, 0x7f010002, 0x7f010003}, kCluster);
  for (int i = 0; i < 100; i++)
    ASSERT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_), 0) << i;
}

// Also after a rest that would end other connections.
TEST_F(SecureRpc, AServerMayCallItsClient) {
  // The threshold is one tenth of a second, and the sleep of 150 ms below goes beyond it.
  RpcBinding::inactiveThreshold100Millis_ = 1;
  RpcBinding* server = BindingTo(StartModule(1), {0x7f000001}, kCluster);
  RpcThr::ExportProgram(new RpcProgram(600), 1);
  RpcBinding* known = nullptr;
  std::jthread serve([&] {
    auto [client, call] = RpcThr::FetchNewCall(1);
    AuthenticationReq request, reply;
    // The server calls its client while the client's own call is still waiting for its answer.
    EXPECT_EQ(RpcThr::SendRequest(client, kId, kEcho, &request, &reply), 0);
    // Stored before the rejection, which lets the main thread go on and use it.
    known = client;
    client->RejectCall(call);
  });
  EXPECT_EQ(RpcThr::SendRequest(server, 600, 1, &request_, &reply_), ENOSYS);
  std::this_thread::sleep_for(std::chrono::milliseconds(150));
  // The client must still be reachable through the same binding after the pause.
  EXPECT_EQ(RpcThr::SendRequest(known, kId, kEcho, &request_, &reply_), 0);
}

// The server finds the same client behind all these bindings, and must not take one's connection
// for a replay of another's.
TEST_F(SecureRpc, AServerMayHaveABindingForEachAddress) {
  const std::vector<IpAddr> ips = RpcThr::GetLocalIpAddresses();
  if (ips.size() < 2) GTEST_SKIP() << "this host has no two addresses but loopback ones";
  const uint16_t port = StartModule(1);
  for (const IpAddr& ip : ips) {
    // A span of one address for each binding, so the server sees several connections that show the
    // same client.
    RpcBinding* server = RpcBinding::GetBindingTo({&ip, 1}, port, kCluster, 0);
    EXPECT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_), 0) << ip.toString();
  }
}

TEST_F(SecureRpc, SessionKeysChange) {
  RpcPeer::sessionKeySeconds_ = 0;  // with every frame
  RpcBinding* server = BindingTo(StartModule(1), {0x7f000001}, kCluster);
  ASSERT_EQ(Ask(server), 0);
  std::string first = server->GetSessionKey().key();
  std::vector<std::thread> callers;
  for (int i = 0; i < 4; i++) {
    callers.emplace_back([&] {
      // Each thread has messages of its own, because request_ and reply_ belong to the whole
      // fixture. For the same reason Ask() is not used here.
      AuthenticationReq request;
      AuthenticationResp reply;
      for (int j = 0; j < 200; j++) {
        ASSERT_EQ(RpcThr::SendRequest(server, kId, kEcho, &request, &reply), 0);
      }
    });
  }
  for (std::thread& caller : callers) caller.join();
  // After 4 * 200 = 800 calls the key must be another one. The calls themselves show that frames
  // under old and new keys can cross.
  EXPECT_NE(server->GetSessionKey().key(), first);
}

TEST_F(SecureRpc, ServesClients) {
  const TicketAndKey ticket = standin::MakeTicket(serverKey_, 1000);
  standin::FrameClient client(port_, ticket);
  ASSERT_EQ(client.Authenticate(), 0);
  for (int i = 0; i < 3; i++) EXPECT_EQ(client.Call(kId, kEcho, request_, &reply_), 0);

  // The same request once more is an attack.
  const std::string captured =
      standin::EncodeFrame(client.Request(kId, kEcho), standin::Layout::kSecure);
  standin::Frame reply;
  // The first copy is a proper request and is answered. The second has the same sequence number,
  // and the module closes the connection without a reply.
  ASSERT_EQ(client.socket().SendBytes(captured), 0);
  ASSERT_EQ(client.socket().Receive(&reply), 0);
  ASSERT_EQ(client.socket().SendBytes(captured), 0);
  EXPECT_EQ(client.socket().Receive(&reply), ECONNRESET);

  // A ticket that has expired and one sealed with a foreign key are both answered with an error,
  // so the client learns the reason.
  EXPECT_EQ(standin::FrameClient(port_, standin::MakeTicket(serverKey_, 1, -10)).Authenticate(),
            kErrInvalidTicket);
  EXPECT_EQ(
      standin::FrameClient(port_, standin::MakeTicket(standin::RandomBytes(32), 1)).Authenticate(),
      kErrInvalidTicket);
  // A call without a handshake gets no such answer, with or without a ticket: the connection just
  // ends.
  EXPECT_EQ(standin::FrameClient(port_, ticket).Call(kId, kEcho, request_, &reply_), ECONNRESET);
  EXPECT_EQ(standin::FrameClient(port_).Call(kId, kEcho, request_, &reply_), ECONNRESET);
}

// A server that answers for another cluster's name could list one of this cluster's as its own.
TEST_F(SecureRpc, OnlyItsClusterNamesAServersAddresses) {
  // kServer is where the real server listens, kStranger an address that a foreign cluster lists
  // along with it.
  constexpr uint32_t kServer = 0x7f010001, kStranger = 0x7f010002;
  const struct {
    const char* name;
    std::vector<uint32_t> ips;
    const char* cluster;
  } requests[] = {{"another cluster", {kServer, kStranger}, "other.cluster"},
                  {"no cluster", {kServer, kStranger}, ""},
                  {"another cluster, this host", {0x7f000001, kStranger}, "other.cluster"}};
  for (const auto& request : requests) {
    // The foreign list is given before the proper binding is made, or only after it; neither order
    // may add the stranger's address.
    for (const bool comesFirst : {true, false}) {
      SCOPED_TRACE(testing::Message() << request.name << ", first " << comesFirst);
      const bool isHere = request.ips[0] == 0x7f000001;
      standin::ScriptedPeer peer(
          {.ip = isHere ? "127.0.0.1" : "127.1.0.1", .serverKey = serverKey_});
      // Listens on the same port as the peer, so a binding that had taken over its address would
      // really reach it.
      standin::ScriptedPeer stranger(
          {.ip = "127.1.0.2", .port = peer.port(), .serverKey = serverKey_, .others = &peer});
      peer.Serve(kId, kEcho, Echo);
      if (comesFirst) BindingTo(peer.port(), request.ips, request.cluster);
      RpcBinding* const server = BindingTo(peer.port(), {request.ips[0]}, kCluster);
      EXPECT_EQ(Ask(server), 0);
      BindingTo(peer.port(), request.ips, request.cluster);
      // Closing the connections makes the binding choose an address again, which gives it five
      // chances to go to the stranger.
      for (int i = 0; i < 5; i++) {
        peer.CloseConnections();
        EXPECT_EQ(Ask(server), 0);
      }
      EXPECT_EQ(stranger.connections(), 0);
      // Cluster names are compared without regard to case, so this must be the same binding.
      EXPECT_EQ(BindingTo(peer.port(), {request.ips[0]}, "SECURE.cluster"), server);
    }
  }
  // The host itself is the same to all clusters.
  EXPECT_EQ(BindingTo(1, {0x7f000001}, kCluster), BindingTo(1, {0x7f000001}, "other.cluster"));
  // Who names no cluster means that of the process, whoever else lists the address.
  for (const uint16_t port : {1, 2}) {
    BindingTo(port, {kServer}, port == 1 ? "test" : "other.cluster");
    BindingTo(port, {kServer}, port == 1 ? "other.cluster" : "test");
    RpcBinding* const own = BindingTo(port, {kServer}, "test");
    // The call without a name finds the own binding, and the address it lists in addition is not
    // taken over.
    EXPECT_EQ(BindingTo(port, {kServer, kStranger}), own);
    EXPECT_EQ(static_cast<RpcPeer*>(own)->addresses_.size(), 1u);
  }
}

// Also when other connections to the same server stand already.
TEST_F(SecureRpc, TellsThatTheTicketIsRefused) {
  const TicketAndKey foreign = standin::MakeTicket(standin::RandomBytes(32), 1000);
  EXPECT_EQ(Security::GetSecurityInstance()->SetTicketAndKey(ServerKey, kCluster, foreign), 0);
  // This process is client and server at once: it shows the foreign ticket, and its own module
  // refuses it. Both addresses lead to that module, and the caller must get the ticket error and
  // not a mere reset.
  EXPECT_EQ(Ask(BindingTo(port_, {0x7f010001, 0x7f010002}, kCluster)), kErrInvalidTicket);
}

// A stranger that says it is a server of a secure cluster gets none of its calls.
TEST_F(SecureRpc, StrangersDoNotBecomeTheServer) {
  for (const bool ownClusterIsSecure : {true, false}) {
    SCOPED_TRACE(ownClusterIsSecure);
    // ReadFrame() goes by this flag for a connection that has no peer yet, so the stranger's
    // layout has to match it.
    partOfSecureCluster = ownClusterIsSecure;
    standin::ScriptedPeer peer({.serverKey = serverKey_});
    peer.Serve(kId, kEcho, Echo);
    // The stranger comes after the server is known by name, or before.
    if (ownClusterIsSecure) BindingTo(peer.port(), {0x7f000001}, kCluster);
    standin::FrameSocket stranger(ConnectFrom("127.1.0.1", port_), ownClusterIsSecure
                                                                       ? standin::Layout::kSecure
                                                                       : standin::Layout::kPlain);
    standin::Frame claim, answer;
    claim.header.request = true;
    claim.header.program = kId;
    claim.header.procedure = kEcho;
    // The header claims the real server's port, and both its address and the one that the stranger
    // connects from.
    claim.header.port = peer.port();
    claim.header.ipv4 = {0x7f000001, 0x7f010001};
    ASSERT_EQ(stranger.Send(claim), 0);
    // In the secure case the stranger has shown no ticket and is cut off. In the other case it is
    // served as a client, which must not link it to the server.
    EXPECT_EQ(stranger.Receive(&answer), ownClusterIsSecure ? ECONNRESET : 0);

    RpcBinding* server = BindingTo(peer.port(), {0x7f000001}, kCluster);
    ASSERT_TRUE(server->secure());
    // The second address from the claim must not have been added to the server's binding.
    EXPECT_EQ(static_cast<RpcPeer*>(server)->addresses_.size(), 1u);
    EXPECT_EQ(Ask(server), 0);
  }
}

// A process may learn only later that it is part of a secure cluster.
TEST_F(SecureRpc, StrangersGoOnceTheClusterIsKnown) {
  partOfSecureCluster = false;
  standin::FrameClient stranger(port_);
  ASSERT_EQ(stranger.Call(kId, kEcho, request_, &reply_), 0);
  // The connection was accepted with plain frames; naming the secure cluster must put an end to
  // it.
  g_Server[0][0].load()->SetCluster(kCluster);
  RpcThr::RunOnModule(0, [] { return 0; });  // which acts on it by then
  EXPECT_NE(stranger.Call(kId, kEcho, request_, &reply_), 0);
}

TEST_F(SecureRpc, ClientsOfOtherUsersAreLeftAlone) {
  uint32_t connId = 0;
  auto connect = [&](uint32_t uid) {
    // The connection ids differ, so no two of these count as the same connection.
    auto caller = std::make_unique<Caller>(port_, standin::MakeTicket(serverKey_, uid), ++connId);
    EXPECT_EQ(caller->Authenticate(), 0);
    EXPECT_EQ(caller->Call(kId, kEcho, request_, &reply_), 0);
    return caller;
  };
  // As many as one client may have.
  std::vector<std::unique_ptr<Caller>> victims;
  for (size_t i = 0; i < RpcThr::GetLocalIpAddresses().size(); i++)
    victims.push_back(connect(1000));
  // The callers returned here are destroyed at once, so five connections of another user come and
  // go while the victims stand.
  for (int i = 0; i < 5; i++) connect(1001);
  for (const auto& victim : victims) EXPECT_TRUE(victim->connected());
}

TEST_F(SecureRpc, ATicketDoesNotMakeAServer) {
  Caller user(port_, standin::MakeTicket(serverKey_, 1001), 1);
  ASSERT_EQ(user.Authenticate(), 0);
  // The user has a valid session of its own, but this must not give a key to a binding that stands
  // for a server.
  EXPECT_TRUE(BindingTo(1, {0x7f010001}, kCluster)->GetSessionKey().key().empty());
}

// Any user can open a port where a server was. This process calls, and answers no handshake there.
TEST_F(SecureRpc, AUserAtTheServersAddressIsNotTheServer) {
  const UniqueFd listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  sockaddr_storage address;
  socklen_t size = standin::SocketAddress("127.1.0.1", 0, &address);
  auto* const generic = reinterpret_cast<sockaddr*>(&address);
  ASSERT_EQ(bind(listener.get(), generic, size), 0);
  ASSERT_EQ(listen(listener.get(), 1), 0);
  // The port was bound as 0, so the kernel has chosen one, and this tells which.
  ASSERT_EQ(getsockname(listener.get(), generic, &size), 0);
  const uint16_t port = ntohs(reinterpret_cast<sockaddr_in*>(&address)->sin_port);

  const auto asked = std::async([&] { return Ask(BindingTo(port, {0x7f010001}, kCluster)); });
  // Accepts the connection that the process itself has opened. The user at the other end then
  // tries to act as a client on it.
  Caller user(accept(listener.get(), nullptr, nullptr), standin::MakeTicket(serverKey_, 1001), 1,
              {});
  // The handshake is left unanswered, so the connection is never authenticated from the side that
  // opened it.
  user.Skip();  // the handshake
  EXPECT_EQ(user.Authenticate(), -3);
  (void)user.Call(kId, kEcho, request_, &reply_);
  // Neither the failed handshake nor the call after it may get anything served.
  EXPECT_EQ(user.served(), 0);
}

TEST_F(SecureRpc, OnlyWhoIsHereMayEndTheProcess) {
  Caller client(port_, standin::MakeTicket(serverKey_, geteuid()), 1, {.ip = 0x7f000001});
  ASSERT_EQ(client.Authenticate(), 0);
  RpcShutdownRequest request;
  RpcShutdownResponse reply;
  request.set_servicename(RpcServer::GetProcessName());
  // The call itself succeeds and the refusal is in the status of the reply. The process goes on,
  // or the test could not check it.
  EXPECT_EQ(client.Call(RpcAdminServerProgramId, RpcShutdownProc, request, &reply), 0);
  EXPECT_EQ(reply.status(), EINVAL);
}

TEST_F(SecureRpc, OnlyItsOwnerMayCloseTheProcessesConnections) {
  RemoveBindingRequest request;
  // No binding has this address. The owner therefore gets as far as ENOENT, which proves the
  // permission without closing anything, while another user is stopped with EPERM.
  request.set_host(0x0a010101);
  for (const auto& [uid, status] : {std::pair(geteuid() + 1, EPERM), {geteuid(), ENOENT}}) {
    Caller client(port_, standin::MakeTicket(serverKey_, uid), 1);
    ASSERT_EQ(client.Authenticate(), 0);
    RemoveBindingResponse reply;
    EXPECT_EQ(client.Call(RpcAdminServerProgramId, RemoveIpFromBindingProc, request, &reply), 0);
    EXPECT_EQ(reply.status(), status);
  }
}

// Also of the client that makes its keys.
TEST_F(SecureRpc, ASessionEndsAfterItsTicket) {
  RpcPeer::sessionKeySeconds_ = 0;
  // Valid for two seconds and shared by both clients, so the two sessions end at about the same
  // time.
  const TicketAndKey ticket = standin::MakeTicket(serverKey_, 1000, 2);
  standin::FrameClient clients[] = {{port_, ticket}, {port_, ticket}};
  ASSERT_EQ(clients[0].Authenticate(), 0);
  ASSERT_EQ(clients[1].Authenticate(~0ull), 0);
  for (standin::FrameClient& client : clients) {
    int err;
    // Calls every 10 ms until one fails. The first client uses up the lifetime of the ticket here,
    // so the second normally fails soon after its loop begins.
    while ((err = client.Call(kId, kEcho, request_, &reply_)) == 0)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(err, ECONNRESET);
  }
}

// Whatever a client with a good ticket says, and whenever it leaves, the others are served.
TEST_F(SecureRpc, StrangeClients) {
  constexpr std::pair<int, int> kProcedures[] = {{kId, kEcho},
                                                 {SecureServerProgramId, 1},
                                                 {SecureServerProgramId, 2},
                                                 {ReservedProgramId, 2},
                                                 {kId, 2},
                                                 {RpcAdminServerProgramId, 2},
                                                 {RpcAdminServerProgramId, 5},
                                                 {ReservedProgramId, 3}};
  // The seed is fixed, so the random choices are the same in each run.
  std::mt19937 random(1);
  // True in one of one_in cases on average: maybe(4) in a quarter of them, maybe(20) in a
  // twentieth.
  auto maybe = [&](int one_in) { return random() % one_in == 0; };
  request_.set_exchangeid(100000);  // bytes of data in the reply
  for (int i = 0; i < 300; i++) {
    standin::FrameClient client(port_, standin::MakeTicket(serverKey_, 1000 + random() % 2));
    // About a quarter of the clients go on without a handshake.
    if (!maybe(4)) (void)client.Authenticate();
    // Sends none to seven frames and reads no reply, so a client may leave while the module still
    // works on its calls.
    for (int frames = random() % 8; frames > 0; frames--) {
      const auto [program, procedure] = kProcedures[random() % std::size(kProcedures)];
      standin::Frame frame = client.Request(program, procedure, request_.SerializeAsString());
      standin::FrameHeader& header = frame.header;
      header.request = !maybe(5);
      if (maybe(5)) header.connId = random() % 3;
      // Gives a key of 0 to 39 bytes, so most of these have a length that no proper session key
      // has.
      if (maybe(5)) header.sessionKey = std::string(random() % 40, 'k');
      if (maybe(5)) header.nextSessionKey = std::string(random() % 40, 'n');
      if (maybe(5)) header.flags = random();
      if (maybe(5)) header.epoch = random();
      if (maybe(2)) frame.data = standin::Payload(std::string(random() % 100000, 'd'));
      if (maybe(20)) frame.key.clear();
      // A failed send means that the module has closed the connection, so this client is done.
      if (client.socket().Send(frame)) break;
    }
  }
  // An ordinary client with a good ticket must still get through after all of them.
  standin::FrameClient client(port_, standin::MakeTicket(serverKey_, 1000));
  ASSERT_EQ(client.Authenticate(), 0);
  EXPECT_EQ(client.Call(kId, kEcho, request_, &reply_), 0);
}

TEST_F(SecureRpc, TicketsAreRenewedAndRevoked) {
  auto renew = [this](standin::FrameClient& client, const standin::Holder& holder) {
    RefreshTicketReq request;
    RefreshTicketResp reply;
    request.set_encryptedticket(standin::MakeTicket(serverKey_, holder).encryptedticket());
    EXPECT_EQ(client.Call(SecureServerProgramId, RefreshTicketProc, request, &reply), 0);
    // The call is expected to succeed in any case; what the server made of the ticket is in the
    // status.
    return reply.status();
  };
  // One with other rights may have been seen on the wire: its holder connects anew.
  for (const standin::Holder& other :
       {standin::Holder{.uid = 0}, {.uid = 1000, .mayActForOthers = true}}) {
    standin::FrameClient client(port_, standin::MakeTicket(serverKey_, 1000));
    ASSERT_EQ(client.Authenticate(), 0);
    // A new ticket for the same user is accepted, and the connection goes on working.
    EXPECT_EQ(renew(client, {.uid = 1000}), 0);
    EXPECT_EQ(client.Call(kId, kEcho, request_, &reply_), 0);
    // A ticket for another user, or for the same one with more rights, is refused, and the
    // connection does not survive the attempt.
    EXPECT_EQ(renew(client, other), EINVAL);
    EXPECT_EQ(client.Call(kId, kEcho, request_, &reply_), ECONNRESET);
  }

  // Only external users can be locked out.
  auto external = [&](uint32_t uid) {
    TicketAndKey ticket;
    EXPECT_EQ(Security::GetSecurityInstance()->GenerateTicketAndKey(
                  ServerKey, {.uid = uid, .expiryTime = Security::MAX_EXPIRY_TIME},
                  {.isExternal = true}, &ticket),
              0);
    return ticket;
  };
  // Two external users, of whom one is locked out, so the other shows that the list hits nobody
  // else.
  standin::FrameClient revoked(port_, external(1001)), other(port_, external(1002));
  ASSERT_EQ(revoked.Authenticate(), 0);
  ASSERT_EQ(other.Authenticate(), 0);
  const BlacklistedAe user{1001, GlobalDispatch::CurrentTimeMillis() + 1000};
  RpcBinding::BlacklistUsersAndCloseConnections({&user, 1}, false);
  // The list acts on connections that stand already, not just on new handshakes.
  EXPECT_EQ(revoked.Call(kId, kEcho, request_, &reply_), ECONNRESET);
  EXPECT_EQ(other.Call(kId, kEcho, request_, &reply_), 0);
  EXPECT_EQ(standin::FrameClient(port_, external(1001)).Authenticate(), kErrInvalidTicket);
  EXPECT_EQ(standin::FrameClient(StartModule(1), external(1001)).Authenticate(), kErrInvalidTicket)
      << "a module that starts later";
  RpcBinding::RemoveFromBlacklist({&user.uid, 1});
  EXPECT_EQ(standin::FrameClient(port_, external(1001)).Authenticate(), 0);
  // Once the user is off the list, both the module that ran all along and one started afterwards
  // must let it in.
  EXPECT_EQ(standin::FrameClient(StartModule(2), external(1001)).Authenticate(), 0);
}

// A ticket that is renewed while the server looks at the old one.
TEST_F(SecureRpc, TicketsChangeDuringTheHandshake) {
  standin::ScriptedPeer peer({.serverKey = serverKey_});
  peer.Serve(kId, kEcho, Echo);
  // The delay of 100 ms holds the handshake open long enough for the ticket to be replaced within
  // it.
  peer.Inject(SecureServerProgramId, ChallengeResponseProc,
              standin::Fault::Delay(std::chrono::milliseconds(100)));
  RpcBinding* server = BindingTo(peer.port(), {0x7f000001}, kCluster);
  std::thread ask([&] { EXPECT_EQ(Ask(server), 0); });
  while (peer.calls(SecureServerProgramId, ChallengeResponseProc) == 0) std::this_thread::yield();
  // The loop above has seen the answer to the challenge arrive, so the old ticket is already with
  // the server when the new one is stored.
  UseTicket(1000);
  // The refresh must succeed while the connection is still in its handshake, and the waiting call
  // must get through as well.
  EXPECT_EQ(Refresh(), 0);
  ask.join();
}

// Where nobody answers: with one connection this port is full. Whoever connects meanwhile gets
// through with a retry once this has ended.
class SilentAddress {
 public:
  // The backlog is 0 and nothing is ever accepted, so only_ stays in the queue and fills it. Later
  // attempts to connect get no answer, where a closed port would refuse them at once. Both sockets
  // close with the object, which frees the address for another listener.
  SilentAddress(const std::string& ip, uint16_t port) {
    sockaddr_storage address;
    const socklen_t size = standin::SocketAddress(ip, port, &address);
    const int on = 1;
    setsockopt(full_.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    EXPECT_EQ(bind(full_.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
    EXPECT_EQ(listen(full_.get(), 0), 0);
    EXPECT_EQ(::connect(only_.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
  }

 private:
  const UniqueFd full_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  const UniqueFd only_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
};

// The user must log in again, and hears of it whatever becomes of the server's other address.
TEST_F(SecureRpc, TellsThatTheTicketHasExpired) {
  // The ticket ended ten seconds ago. The caller must hear EKEYEXPIRED, which is distinct from the
  // kErrInvalidTicket for a ticket that a server has refused.
  UseTicket(1000, -10);
  standin::ScriptedPeer peer({.serverKey = serverKey_});
  // Connecting to the second address hangs, so the error must not wait for the outcome there.
  const SilentAddress silent("127.0.0.2", peer.port());
  EXPECT_EQ(Ask(BindingTo(peer.port(), {0x7f000001, 0x7f000002}, kCluster)), EKEYEXPIRED);
}

// A network may let connections through and nothing that they carry.
TEST_F(SecureRpc, AuthenticatesWhereItCan) {
  // One second for a handshake leaves most of the five that Ask() allows for the other address.
  RpcPeer::handshakeSeconds_ = 1;
  standin::ScriptedPeer peer({.serverKey = serverKey_});
  peer.Serve(kId, kEcho, Echo);
  standin::ScriptedPeer other(
      {.ip = "127.0.0.2", .port = peer.port(), .serverKey = serverKey_, .others = &peer});
  // The first address accepts the connection but its answer to the handshake never arrives, so the
  // call has to go through 127.0.0.2.
  peer.Inject(SecureServerProgramId, ChallengeResponseProc,
              standin::Fault::Deliver({.silent = true}));
  EXPECT_EQ(Ask(BindingTo(peer.port(), {0x7f000001, 0x7f000002}, kCluster)), 0);
}

// Servers that are just starting may take their time. They get all their connections in the end.
TEST_F(SecureRpc, AHandshakeThatIsAnsweredLateCounts) {
  // Holds back the first handshake request that it gets and passes the later ones to a real
  // SecureServer. The test hands over the stored request itself when it wants that connection to
  // be finished.
  struct LateServer final : RpcProgram {
    LateServer() : RpcProgram(SecureServerProgramId) {}
    void RequestArrived(RpcBinding* r, RpcCallContext* ctx) override {
      if (first) return server.RequestArrived(r, ctx);
      binding = r;
      first = ctx;
    }
    SecureServer server;
    RpcBinding* binding = nullptr;
    RpcCallContext* first = nullptr;
  };
  const std::vector<IpAddr> ips = RpcThr::GetLocalIpAddresses();
  if (ips.size() < 2) GTEST_SKIP() << "this host has no two addresses but loopback ones";
  RpcPeer::handshakeSeconds_ = 1;
  auto* const server = static_cast<RpcPeer*>(
      RpcBinding::GetBindingTo(std::span(ips).first(2), StartModule(1), kCluster, 0));
  auto* const program = new LateServer;
  // Put in place before the first call, so that the handshakes of both connections go through it.
  g_Server[0][1].load()->ExportProgram(program, GlobalDispatch::GetRPCQid(1));
  // Counts on module 0, where the binding lives, so the list of connections does not change under
  // the loop.
  const auto connected = [&] {
    return RpcThr::RunOnModule(0, [&] {
      return std::ranges::count(server->connections_, RpcPeer::Connected,
                                [](const auto& conn) { return conn->connectState_; });
    });
  };
  EXPECT_EQ(Ask(server), 0);
  // The call went through on the connection that was answered, while the other still waits for its
  // handshake.
  EXPECT_EQ(connected(), 1);
  // Runs on the module that received the request, and the late answer goes back to the connection
  // that asked.
  RpcThr::RunOnModule(1, [&] {
    program->server.RequestArrived(program->binding, program->first);
    return 0;
  });
  EXPECT_TRUE(Eventually([&] { return connected() == 2; }));
  // Further calls must not cost either connection, so the count is checked once more after them.
  for (int i = 0; i < 5; i++) EXPECT_EQ(Ask(server), 0);
  EXPECT_EQ(connected(), 2);
}

// The first address of a server that has started anew may be one that was slow to connect before.
TEST_F(SecureRpc, ServersForgetTheirKeys) {
  auto peer = std::make_unique<standin::ScriptedPeer>(
      standin::ScriptedPeer::Options{.serverKey = serverKey_});
  peer->Serve(kId, kEcho, Echo);
  std::optional<SilentAddress> silent(std::in_place, "127.0.0.2", peer->port());

  RpcBinding* server = BindingTo(peer->port(), {0x7f000001, 0x7f000002}, kCluster);
  ASSERT_EQ(Ask(server), 0);
  peer->Stop();
  // Gives the address free before the next server binds the same one.
  silent.reset();
  standin::ScriptedPeer again(
      {.ip = "127.0.0.2", .port = peer->port(), .serverKey = serverKey_, .others = peer.get()});
  // The session with the stopped server is of no use here, so the binding has to authenticate anew
  // at the other address.
  EXPECT_EQ(Ask(server), 0);
}

// Also where this side has connected. Nothing is done for its user there.
TEST_F(SecureRpc, AServerMayShowARenewedTicket) {
  standin::ScriptedPeer peer({.serverKey = serverKey_});
  uint64_t sequence = 0;
  // Puts a request of the server's own in front of each reply, so this process has to handle both
  // on one connection.
  peer.Serve(kId, kEcho, [&](standin::Call& call) {
    Echo(call);
    RefreshTicketReq request;
    // The ticket is for user 0. From a client with another user's ticket such a renewal is refused
    // and ends the connection, as TicketsAreRenewedAndRevoked shows.
    request.set_encryptedticket(standin::MakeTicket(serverKey_, 0).encryptedticket());
    standin::Frame renewal;
    // The request is sealed with the key of the reply that it precedes.
    renewal.key = call.reply.key;
    renewal.header.request = true;
    renewal.header.program = SecureServerProgramId;
    renewal.header.procedure = RefreshTicketProc;
    // Counts up over all calls, since a number used twice would look like a replay.
    renewal.header.sequence = ++sequence;
    renewal.message = request.SerializeAsString();
    const std::string bytes = EncodeFrame(renewal, standin::Layout::kSecure);
    // bytes is captured by copy, because the edit may run after this handler has returned.
    call.delivery.edit = [bytes](std::string* reply) { reply->insert(0, bytes); };
  });
  RpcBinding* server = BindingTo(peer.port(), {0x7f000001}, kCluster);
  for (int i = 0; i < 3; i++) EXPECT_EQ(Ask(server), 0);
  // One connection for all three calls shows that none of the renewals made the process close it
  // and connect again.
  EXPECT_EQ(peer.connections(), 1);
}

TEST_F(SecureRpc, ShowsRenewedTickets) {
  standin::ScriptedPeer peer({.serverKey = serverKey_});
  peer.Serve(kId, kEcho, Echo);
  RpcBinding* server = BindingTo(peer.port(), {0x7f000001}, kCluster);
  EXPECT_EQ(Refresh(), 0);   // nobody is connected
  EXPECT_EQ(Refresh(3), 0);  // does not run
  // Makes the connection on which the new ticket can be shown.
  ASSERT_EQ(Ask(server), 0);
  UseTicket(1000);
  EXPECT_EQ(Refresh(), 0);
  auto shown = peer.requests<RefreshTicketReq>(SecureServerProgramId, RefreshTicketProc);
  TicketAndKey mine;
  EXPECT_EQ(Security::GetSecurityInstance()->GetTicketAndKeyForCluster(ServerKey, kCluster, &mine),
            0);
  // Exactly one request, so the two refreshes before the first call have sent nothing.
  ASSERT_EQ(shown.size(), 1u);
  EXPECT_EQ(shown[0].encryptedticket(), mine.encryptedticket());
  peer.Inject(SecureServerProgramId, RefreshTicketProc, standin::Fault::Status(EINVAL));
  // The server's refusal of the ticket is passed on to whoever asked for the refresh.
  EXPECT_EQ(Refresh(), EINVAL);
  // After the refusal the binding must still be good for calls.
  EXPECT_EQ(Ask(server), 0);
}

}  // namespace
}  // namespace kivo::fs
