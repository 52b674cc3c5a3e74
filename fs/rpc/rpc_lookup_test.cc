// What servers of secure clusters are told of this process. They know a client by its addresses and
// the port that it tells, and use all its connections alike.
#include <gtest/gtest.h>

#include <set>

#include "fs/common/cluster/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/rpc/rpc_peer.h"
#include "fs/rpc/test_caller.h"
#include "fs/rpc/test_module.h"
#include "testing/scripted_peer.h"
#include "testing/seal.h"
#include "testing/ticket.h"

namespace kivo::fs {
namespace {

constexpr auto kEcho = EchoProgram::kEcho;
constexpr auto kId = EchoProgram::kId;
constexpr uint32_t kServerIp = 0x7f010001;  // does not count as this host

class ToldPorts : public testing::Test {
 protected:
  ToldPorts() {
    SetClusterConfParsingDone();  // from now on clusters are secure
    for (const char* cluster : {"one", "two", "three"}) {
      EXPECT_EQ(Security::GetSecurityInstance()->SetTicketAndKey(ServerKey, cluster, ticket_), 0);
    }
    port_ = StartModule(0);
    for (standin::ScriptedPeer* peer : {&peer_, &other_}) {
      peer->Serve(kId, kEcho, [this](standin::Call& call) {
        told_ = call.request.header.port;
        call.reply.message = call.request.message;
      });
    }
  }

  static void UseServerKey(const std::string& bytes) {
    Key key;
    key.set_key(bytes);
    EXPECT_EQ(Security::GetSecurityInstance()->SetKey(ServerKey, key), 0);
  }

  // The server's own calls to this process.
  std::unique_ptr<Caller> ServerCalls(uint16_t port) {
    const CallerPlace place{.ip = kServerIp, .port = peer_.port()};
    auto caller = std::make_unique<Caller>(port, standin::MakeTicket(serverKey_, 0), 1, place);
    EXPECT_EQ(caller->Authenticate(), 0);
    EXPECT_EQ(caller->Call(kId, kEcho, request_, &reply_), 0);
    return caller;
  }

  // The port that comes with a call to the server.
  uint16_t ToldTo(RpcBinding* server) {
    told_ = 0;
    int err;
    do {
      err = RpcThr::SendRequest(server, kId, kEcho, &request_, &reply_, {.timeoutSeconds = 5});
    } while (err == ECONNRESET);  // sent just before the server's end was noticed
    EXPECT_EQ(err, 0);
    return told_;
  }
  static RpcBinding* Server(const standin::ScriptedPeer& peer, const char* cluster) {
    return BindingTo(peer.port(), {kServerIp}, cluster);
  }

  const std::string serverKey_ = standin::RandomBytes(standin::kKeySize);
  const TicketAndKey ticket_ = standin::MakeTicket(serverKey_, 1000);
  standin::ScriptedPeer peer_{{.ip = "127.1.0.1", .serverKey = serverKey_}};
  standin::ScriptedPeer other_{{.ip = "127.1.0.1", .serverKey = serverKey_}};
  std::atomic<uint16_t> told_ = 0;
  uint16_t port_;
  AuthenticationReq request_, reply_;
};

TEST_F(ToldPorts, EachNameOfAServerHasItsOwn) {
  Server(peer_, "three");  // is never called: it needs none yet
  std::set<uint16_t> told;
  for (const char* cluster : {"one", "two", "three"}) {
    const uint16_t port = ToldTo(Server(peer_, cluster));
    EXPECT_EQ(port == port_, told.empty());
    EXPECT_TRUE(told.insert(port).second);
    EXPECT_EQ(ToldTo(Server(other_, cluster)), port);  // no more ports for more servers
    peer_.CloseConnections();
    EXPECT_EQ(ToldTo(Server(peer_, cluster)), port);
  }
  RpcBindingRequest request;
  request.add_ip()->set_host(kServerIp);
  request.set_port(peer_.port());
  request.set_clustername("two");
  request.set_srcport(7);
  EXPECT_EQ(ToldTo(RpcBinding::GetBindingTo(request)), 7);
}

TEST_F(ToldPorts, AServerThatMayCallThisProcessIsToldAnother) {
  RpcBinding* const server = Server(peer_, "one");
  UseServerKey(ticket_.userkey().key());  // as the gateway does, for a key that opens no ticket
  EXPECT_EQ(ToldTo(server), port_);
  UseServerKey(serverKey_);
  peer_.CloseConnections();
  const uint16_t told = ToldTo(server);
  EXPECT_NE(told, port_);
  ServerCalls(told);  // it may know this process from its calls alone

  UseServerKey(ticket_.userkey().key());
  peer_.CloseConnections();
  EXPECT_EQ(ToldTo(server), told);
}

TEST_F(ToldPorts, AServerThatHasCalledThisProcessIsToldAnother) {
  UseServerKey(serverKey_);
  const auto calls = ServerCalls(port_);
  UseServerKey(ticket_.userkey().key());
  EXPECT_NE(ToldTo(Server(peer_, "one")), port_);
}

}  // namespace
}  // namespace kivo::fs
