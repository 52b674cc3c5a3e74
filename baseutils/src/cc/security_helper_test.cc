// The nodes of a secure cluster's location service, played by scripted peers, hand out keys and
// tickets.
#include "baseutils/src/cc/security_helper.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "baseutils/src/cc/server_key_retriever.h"
#include "fs/common/blocking_queue.h"
#include "fs/common/cluster/cluster_options.h"
#include "fs/common/security/key_file.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/queues/dispatch.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_call.h"
#include "testing/scripted_peer.h"
#include "testing/seal.h"
#include "testing/temp_home.h"
#include "testing/ticket.h"

namespace kivo::fs {
namespace {

const std::string kDivaKey(32, 'd');

Key MakeKey(char c, int size = 32) {
  Key key;
  key.set_key(std::string(size, c));
  return key;
}

}  // namespace

class SecurityHelperTest : public ::testing::Test {
 protected:
  SecurityHelperTest() {
    setenv("KIVO_TICKETFILE_LOCATION", (home_.path() / "none").c_str(), 1);
    home_.Write("conf/kivo-clusters.conf", "alpha 127.0.0.1:7222\nbeta 127.0.0.1:7222\n");
    TicketAndKey ticket = standin::MakeTicket(kDivaKey, 2000);
    ticket.mutable_usercreds()->add_gids(12);
    ticket.mutable_encryptedticket()->at(2) = DivaKey;
    const std::string line = " " + EncodeEntry(ticket) + "\n";
    home_.Write("conf/kivoserverticket", "alpha" + line + "beta" + line);
    SetClusterConfParsingDone();
  }

  // Three nodes. The first does not run; each of the others goes through its answers.
  void StartNodes(const std::string& cluster) {
    ASSERT_GE(RpcThr::Initialize({.isClient = true}, 1), 0);
    ServerKeyRetriever::MIN_WAITING_TIME_IN_SECS = 0;
    nodes_[0].Stop();
    for (standin::ScriptedPeer& node : nodes_) {
      node.on<diva::GetServerKeyRequest, diva::GetServerKeyResponse>(
          DivaProgramId, diva::GetServerKeyProc,
          [this](const diva::GetServerKeyRequest& request, diva::GetServerKeyResponse& response,
                 standin::Call&) {
            EXPECT_EQ(request.creds().uid(), 2000u);
            EXPECT_TRUE(request.sendblacklistinfo());
            response = keyResponse_;
            return 0;
          });
      RpcBindingRequest request;
      request.add_ip()->set_host(0x7F000001);
      request.set_port(node.port());
      request.set_clustername(cluster);
      request.set_keytype(DivaKey);
      divas_.push_back(RpcBinding::GetBindingTo(request));
    }
  }

  void NodeAnswers(int node, int status, int times = 1) {
    nodes_[node].Inject(DivaProgramId, diva::GetServerKeyProc, standin::Fault::Status(status),
                        times);
  }
  uint64_t Calls(int node) { return nodes_[node].calls(DivaProgramId, diva::GetServerKeyProc); }

  std::string KeyOf(ServerKeyType type) {
    Key key;
    return security_->GetKey(type, &key) ? "" : key.key();
  }

  kivo::testing::TempHome home_;
  Security* security_ = Security::GetSecurityInstance();
  standin::ScriptedPeer nodes_[3] = {standin::ScriptedPeer({.serverKey = kDivaKey}),
                                     standin::ScriptedPeer({.serverKey = kDivaKey}),
                                     standin::ScriptedPeer({.serverKey = kDivaKey})};
  std::vector<RpcBinding*> divas_;
  diva::GetServerKeyResponse keyResponse_;
};

TEST_F(SecurityHelperTest, TheTicketOfTheNodesUtilities) {
  ASSERT_EQ(SecurityHelper::PopulateYormUtilsTicket(), 0);
  TicketAndKey server, utilities;
  ASSERT_EQ(security_->GetTicketAndKeyForCluster(DivaKey, "alpha", &server), 0);
  ASSERT_EQ(security_->GetTicketAndKeyForCluster(YormUtilKey, "alpha", &utilities), 0);
  EXPECT_EQ(KeyOf(YormUtilKey), server.userkey().key());
  Ticket ticket;
  ASSERT_EQ(standin::OpenTicket(server.userkey().key(), utilities.encryptedticket(), &ticket), 0);
  EXPECT_EQ(ticket.usercreds().uid(), 2000u);
  EXPECT_EQ(ticket.usercreds().gids_size(), 2);
  EXPECT_EQ(ticket.expirytime(), Security::MAX_EXPIRY_TIME);

  home_.Write("conf/kivo-clusters.conf", "gamma 127.0.0.1\n");
  EXPECT_EQ(SecurityHelper::PopulateYormUtilsTicket(), -1);
  EXPECT_EQ(SecurityHelper::PopulateYormUtilsTicket(home_.path() / "missing"), -1);
}

TEST_F(SecurityHelperTest, KeyOfTheNodesOwnCluster) {
  StartNodes("alpha");
  *keyResponse_.mutable_serverkey() = MakeKey('s');
  *keyResponse_.mutable_clusterkey() = MakeKey('c');
  auto* user = keyResponse_.add_blacklistedaes();
  user->set_id(7);
  user->set_blacklisttime(5000);
  NodeAnswers(1, EROFS);
  NodeAnswers(2, ESRCH, 2);
  ASSERT_EQ(SecurityHelper::PopulateKivoServerKeyAwait(divas_, "alpha"), 0);
  EXPECT_EQ(Calls(1), 1u);
  EXPECT_EQ(Calls(2), 3u);
  EXPECT_EQ(KeyOf(ServerKey), std::string(32, 's'));
  EXPECT_EQ(KeyOf(ClusterKey), std::string(32, 'c'));
  TicketAndKey made;
  ASSERT_EQ(security_->GetTicketAndKeyForCluster(ServerKey, "alpha", &made), 0);
  Ticket ticket;
  ASSERT_EQ(standin::OpenTicket(KeyOf(ServerKey), made.encryptedticket(), &ticket), 0);
  EXPECT_EQ(ticket.usercreds().uid(), 2000u);

  // The blacklist came along. It belongs to the RPC thread.
  ticket.mutable_usercreds()->set_uid(7);
  ticket.set_isexternal(true);
  ticket.set_creationtimesec(5);
  const std::string sealed =
      std::string{2, 8, ServerKey} + standin::Seal(KeyOf(ServerKey), ticket.SerializeAsString());
  const int size = static_cast<int>(sealed.size());
  EXPECT_EQ(security_->DecryptTicket(sealed.data(), size, &ticket), 0);
  EXPECT_EQ(security_->DecryptTicketAwait(sealed.data(), size, &ticket), EKEYREVOKED);

  // It is there now.
  EXPECT_EQ(SecurityHelper::PopulateKivoServerKeyAwait(divas_, "alpha"), 0);
  EXPECT_EQ(Calls(2), 3u);
  EXPECT_EQ(RpcThr::RunOnModule(
                0, [&] { return SecurityHelper::PopulateKivoServerKeyAwait(divas_, "alpha"); }),
            EDEADLK);
}

TEST_F(SecurityHelperTest, AnotherClustersKeyIsNotKept) {
  StartNodes("beta");
  *keyResponse_.mutable_serverkey() = MakeKey('s');
  GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_FS);  // which stands still while it waits
  ASSERT_EQ(SecurityHelper::PopulateKivoServerKeyAwait(divas_, "beta"), 0);
  EXPECT_EQ(KeyOf(ServerKey), "");
  EXPECT_EQ(SecurityHelper::CheckTicketPresence("beta", ServerKey), 0);
}

TEST_F(SecurityHelperTest, WhatEndsARequest) {
  StartNodes("alpha");
  ASSERT_EQ(security_->SetKey(ServerKey, MakeKey('g')), 0);
  struct {
    int status;
    int result;
    uint64_t callsOfLast;
  } cases[] = {{EPERM, EPERM, 0}, {5, 5, 0}, {0, EINVAL, 0}, {EROFS, EROFS, 1}};
  *keyResponse_.mutable_serverkey() = MakeKey('s', 31);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.status);
    if (c.status) NodeAnswers(1, c.status);
    if (c.status == EROFS) NodeAnswers(2, c.status);
    EXPECT_EQ(SecurityHelper::PopulateKivoServerKeyAwait(divas_, "alpha"), c.result);
    EXPECT_EQ(Calls(2), c.callsOfLast);
  }
  EXPECT_EQ(KeyOf(ServerKey), std::string(32, 'g'));
  EXPECT_EQ(SecurityHelper::CheckTicketPresence("alpha", ServerKey), ENOENT);

  EXPECT_EQ(SecurityHelper::PopulateKivoServerKeyAwait({}, "alpha"), EROFS);
  EXPECT_EQ(SecurityHelper::PopulateKivoServerKeyAwait(divas_, "gamma"), ENOENT);
  ASSERT_EQ(ParseClusterOptions("open", "secure=false"), 0);
  EXPECT_EQ(SecurityHelper::PopulateKivoServerKeyAwait(divas_, "open"), 0);
}

TEST_F(SecurityHelperTest, ATicketForAnotherClusterWithoutWaiting) {
  StartNodes("alpha");
  ASSERT_EQ(SecurityHelper::LoadKivoServerTicketEntries(), 0);
  TicketAndKey sent;
  nodes_[1].on<diva::GetServerTicketRequest, diva::GetServerTicketResponse>(
      DivaProgramId, diva::GetServerTicketProc,
      [&](const diva::GetServerTicketRequest& request, diva::GetServerTicketResponse& response,
          standin::Call&) {
        EXPECT_EQ(request.clustername(), "gamma");
        EXPECT_EQ(request.keytype(), ClusterKey);
        *response.mutable_serverticket() = sent;
        return 0;
      });
  static auto& results = *new BlockingQueue<int>;  // outlives the thread that fills it
  auto fetch = [&] {
    (void)RpcThr::RunOnModule(0, [&] {
      SecurityHelper::PopulateKivoServerTicket(
          divas_, "alpha", "gamma", ClusterKey,
          [](void* arg, int err) {
            EXPECT_EQ(GlobalDispatch::GetMyQid(), GlobalDispatch::CpuQ_Rpc);
            static_cast<BlockingQueue<int>*>(arg)->Enqueue(err);
          },
          &results);
      return 0;
    });
    return results.Dequeue();
  };
  EXPECT_EQ(fetch(), EINVAL);
  EXPECT_EQ(SecurityHelper::CheckTicketPresence("gamma", ClusterKey), ENOENT);
  sent = standin::MakeTicket(std::string(32, 'x'), 3);
  EXPECT_EQ(fetch(), 0);
  EXPECT_EQ(SecurityHelper::CheckTicketPresence("gamma", ClusterKey), 0);
}

}  // namespace kivo::fs
