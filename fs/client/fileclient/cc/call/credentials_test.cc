/*
 * Checks which user, groups and leave a client puts into its requests, first on a cluster without
 * a key and then on one where a ticket decides. A Sender asks the client once and keeps the
 * answer, which the tests compare with the process, the thread's user, a name or the ticket. The
 * cluster has to exist before the home that is built from it, and the home's files have to be in
 * place before a client is opened. The environment, the thread's user and some switches are shared
 * by the whole process or thread, so a value set in one step still counts in later ones.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/common/files.h"
#include "fs/common/host_users.h"
#include "fs/common/security/key_file.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/frame_client.h"
#include "testing/login_service.h"
#include "testing/ticket.h"

namespace kivo::fs {
namespace {

using standin::KivoHome;
using standin::LoginService;
using standin::StandInCluster;
using Groups = std::vector<uint32_t>;

// Who a request with these credentials comes from.
struct Sender {
  explicit Sender(KivClient& client, const char* userName = nullptr)
      : err(client.AddCredentials(&creds, userName, &owner)),
        gids(creds.gids().begin(), creds.gids().end()) {}

  // The order of these fields matters, as members are initialised in it: both messages must exist
  // before err is set by the call that fills them, and gids can be copied only after that call.
  CredentialsMsg creds;
  SetattrMsg owner;
  int err;
  Groups gids;
};

TEST(Credentials, NameTheThreadsUserOrTheProcesss) {
  StandInCluster cluster;
  KivoHome home({&cluster});
  setenv("KIVO_JWT_TOKEN_LOCATION", "/etc/passwd", 1);  // for other clusters than this
  const auto client = OpenTestClient();

  // Taken before the loop gives the thread a user, as its groups are the expected ones of the last
  // row.
  const Sender process(*client);
  EXPECT_EQ(process.err, 0);
  EXPECT_EQ(process.creds.uid(), getuid());
  // The effective group leads the credentials, while a new file's owner gets the real one. The two
  // differ in a set-group-id process.
  EXPECT_EQ(process.gids.front(), getegid());
  EXPECT_EQ(process.owner.uid(), getuid());
  EXPECT_EQ(process.owner.gid(), getgid());

  // Above the largest signed 32-bit number, 2'147'483'647, so a uid that passes through an int on
  // its way would show.
  const uint32_t stranger = 3'999'999'999;
  const struct {
    uint32_t uid;
    Groups groups;
    uint32_t egid;
    int err;
    // The effective group comes first, as if it were appended when absent and then swapped with
    // the first: 5, 6 with 7 becomes 5, 6, 7 and then 7, 6, 5. With neither groups nor an
    // effective group there is nothing to send, hence EINVAL.
    Groups sent;
  } cases[] = {
      {stranger, {5, 6}, kNoGroup, 0, {5, 6}},
      {stranger, {5, 6}, 6, 0, {6, 5}},
      {stranger, {5, 6}, 7, 0, {7, 6, 5}},
      {stranger, {}, 7, 0, {7}},
      {stranger, {}, kNoGroup, EINVAL, {}},
      {getuid(), {5, 6}, 6, 0, process.gids},  // nobody else
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    SetThreadLocalUserInfo(test.uid, test.groups, test.egid, "leave", 0x0a000001);
    const Sender sender(*client);
    EXPECT_EQ(sender.err, test.err);
    EXPECT_EQ(sender.gids, test.sent);
    if (test.err != 0) continue;
    EXPECT_EQ(sender.creds.uid(), test.uid);
    EXPECT_EQ(sender.creds.clientip(), 0x0a000001u);
    // For the process's own uid the thread's groups and leave are dropped, and the request looks
    // like one without a thread user.
    EXPECT_EQ(sender.creds.encryptedimpersonationmsg(), test.uid == stranger ? "leave" : "");
    EXPECT_EQ(sender.owner.uid(), test.uid);
    // The front exists: the one stranger without groups to send has left the loop with its error.
    EXPECT_EQ(sender.owner.gid(), test.uid == stranger ? test.sent.front() : getgid());
  }

  // A name counts more than the thread's user.
  HostUser root;
  ASSERT_EQ(FindHostUser(0u, &root), 0);
  const Sender named(*client, root.name.c_str());
  EXPECT_EQ(named.err, 0);
  EXPECT_EQ(named.creds.uid(), 0u);
  EXPECT_EQ(named.gids, GroupsOf(root));
  // An unknown name is an error and does not fall back to the thread's user, who is still set
  // here.
  EXPECT_EQ(Sender(*client, "no such user").err, EINVAL);
}

// Also without a cache, when an operation asks about its own user only once.
TEST(Credentials, AreOfTheUserForWhomAStepIsDone) {
  StandInCluster cluster;
  KivoHome home({&cluster});
  KivClientInitParams settings;
  settings.uidCacheTimeoutSeconds = 0;
  const auto client = OpenTestClient(TestClientOptions(nullptr, settings));
  const auto user = [](uint32_t uid) { return Asker{currentUserInfo{.userID = uid}, nullptr}; };
  CredentialsMsg creds;
  Op op(*client, user(1));
  EXPECT_EQ(op.AddCredentials(&creds), 0);
  {
    // Holds until the end of the block, then user 1 is back. The op has already given credentials
    // for user 1, so an answer kept from then would show up here as the wrong uid.
    const Op::ActingAs asOther(op, user(2));
    EXPECT_EQ(op.AddCredentials(&creds), 0);
    EXPECT_EQ(creds.uid(), 2u);
  }
  EXPECT_EQ(op.AddCredentials(&creds), 0);
  EXPECT_EQ(creds.uid(), 1u);
}

class SecureCluster : public testing::Test {
 protected:
  static constexpr uint32_t kUser = 4711;

  // Puts a ticket into the user's file. A client knows a new one by the file's time, which some
  // hosts tell only to a few milliseconds.
  void GiveTicket(const TicketAndKey& ticket) {
    // Writing goes on until the time differs from this one, since two writes within one tick of
    // the file's clock would look like the same ticket. A failed ASSERT leaves just this helper,
    // and the test goes on.
    const int64_t before = Security::GetSecurityInstance()->GetTicketUpdatedTime();
    do {
      ASSERT_EQ(ReplaceFile(home.path() + "/ticket", "standin " + EncodeEntry(ticket) + "\n"), 0);
    } while (Security::GetSecurityInstance()->GetTicketUpdatedTime() == before);
  }
  TicketAndKey Ticket(uint32_t uid) { return standin::MakeTicket(key, uid); }

  // Declared first because the cluster takes it as its server key, and the home in turn needs the
  // cluster.
  const std::string key = std::string(32, 'k');
  StandInCluster cluster{{.serverKey = key}};
  KivoHome home{{&cluster}};
};

TEST_F(SecureCluster, StrangersCannotCutAClientOff) {
  GiveTicket(Ticket(kUser));
  const auto client = OpenTestClient();
  RemoveBindingRequest request;
  RemoveBindingResponse reply;
  request.set_host(0x7f000001);
  standin::FrameClient stranger(g_Server[0][0].load()->listenPort());
  // The stranger has been given a port but no ticket or key. It is cut off without a reply, not
  // answered with an error status.
  EXPECT_EQ(stranger.Call(RpcAdminServerProgramId, RemoveIpFromBindingProc, request, &reply),
            ECONNRESET);
}

TEST_F(SecureCluster, TheTicketSaysWhoTheUserIs) {
  TicketAndKey ticket = Ticket(kUser);
  ticket.mutable_usercreds()->set_username("ann");
  ticket.mutable_usercreds()->add_gids(12);
  GiveTicket(ticket);
  KivClientInitParams settings;
  settings.ticketRefreshInterval = 1;
  const auto client = OpenTestClient(TestClientOptions(nullptr, settings));

  SetThreadLocalUserInfo(5, Groups{5});  // counts for nothing: the ticket gives no right to it
  const Sender sender(*client);
  EXPECT_EQ(sender.creds.uid(), kUser);
  EXPECT_EQ(sender.gids, (Groups{kUser, 12}));
  EXPECT_EQ(sender.owner.gid(), kUser);
  EXPECT_EQ(Sender(*client, "ann").creds.uid(), kUser);

  // A new ticket, with which the user may act for others.
  ticket = Ticket(kUser + 1);
  ticket.set_canuserimpersonate(true);
  // Has to be counted before the next ticket is written: as long as the file is unchanged, the
  // client has no reason to ask for a refresh.
  EXPECT_EQ(cluster.diva(0).calls(SecureServerProgramId, RefreshTicketProc), 0u) << "nothing new";
  GiveTicket(ticket);
  while (client->clientUid() == kUser || !client->ImpersonationEnabled_) usleep(10'000);
  // The thread's user is still the 5 set above. It was ignored under the first ticket and counts
  // now that the ticket allows impersonation.
  EXPECT_EQ(Sender(*client).creds.uid(), 5u);
}

TEST_F(SecureCluster, AnNfsServerHasItsOwnTicketAndActsForOthers) {
  g_isNfs4Client = true;
  GiveTicket(Ticket(kUser));
  // The file holds a ticket for 4711 and this key one for 4712, so the client's uid tells which of
  // them it took.
  ASSERT_EQ(Security::GetSecurityInstance()->SetTicketAndKey(DivaKey, "standin", Ticket(kUser + 1)),
            0);
  const auto client = OpenTestClient();
  EXPECT_EQ(client->clientUid(), kUser + 1);
  SetThreadLocalUserInfo(5, Groups{5});
  EXPECT_EQ(Sender(*client).creds.uid(), 5u);
  g_isNfs4Client = false;
}

TEST_F(SecureCluster, ATokenBringsATicket) {
  // The port of the login service is fixed, so each process has an address of its own.
  const int pid = getpid();
  // Pid 70000 gives 127.2.17.112. The second number is at least 1, which keeps clear of 127.0.0.1.
  const std::string host = "127." + std::to_string(1 + (pid >> 16) % 254) + "." +
                           std::to_string(pid >> 8 & 0xff) + "." + std::to_string(pid & 0xff);
  standin::ScriptedPeer diva({.ip = host, .serverKey = key, .others = &cluster});
  const std::string conf = "standin secure=true " + host + ":" + std::to_string(diva.port()) + "\n";
  ASSERT_EQ(ReplaceFile(home.path() + "/conf/kivo-clusters.conf", conf), 0);
  ASSERT_EQ(ReplaceFile(home.path() + "/conf/ssl_truststore.pem", LoginService::Certificate()), 0);
  ASSERT_EQ(ReplaceFile(home.path() + "/token", "abc\n"), 0);
  // Without this file a ticket can come only by way of the token.
  unlink((home.path() + "/ticket").c_str());

  TestClientOptions options;
  std::shared_ptr<KivClient> client;
  EXPECT_NE(KivClient::GetClient(options, &client), 0);

  setenv("KIVO_JWT_TOKEN_LOCATION", (home.path() + "/token").c_str(), 1);
  // The token is there now, but nobody listens at the login port yet, so this fails too.
  EXPECT_NE(KivClient::GetClient(options, &client), 0);

  LoginService login(host, 7443, [&](const GetJwtTicketRequest& request) {
    // The line break at the end of the token file is not part of the token.
    EXPECT_EQ(request.authtoken(), "abc");
    GetJwtTicketResponse response;
    response.set_status(0);
    response.set_kivoticket(EncodeEntry(Ticket(kUser)));
    response.set_accesstoken("def");
    return LoginService::Body(response);
  });
  // Switched on first, so that finding it off below shows that opening the client did it.
  configuredLocalIO = true;
  ASSERT_EQ(KivClient::GetClient(options, &client), 0);
  EXPECT_EQ(client->clientUid(), kUser);
  EXPECT_FALSE(configuredLocalIO);  // no server may use the memory of this user's process
}

}  // namespace
}  // namespace kivo::fs
