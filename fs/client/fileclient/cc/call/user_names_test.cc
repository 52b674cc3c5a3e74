#include "fs/client/fileclient/cc/call/user_names.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/common/host_users.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/system/footprint.h"

namespace kivo::fs {
namespace {

// Above 2^31, so these also cover ids that are negative on the wire.
constexpr uint32_t kAnn = 3'000'000'001, kNobody = 3'000'000'002;

TEST(UserNames, ComeFromThisHostOrElseFromTheCluster) {
  standin::StandInCluster cluster;
  cluster.on<diva::ResolveKeyCloakUserRequest, diva::ResolveKeyCloakUserResponse>(
      DivaProgramId, diva::ResolveKeyCloakUserProc,
      [](const auto& request, auto& reply, standin::Call&) {
        if (request.username() != "ann" && request.uid() != static_cast<int>(kAnn)) return ENOENT;
        reply.mutable_creds()->set_uid(kAnn);
        reply.mutable_creds()->set_username("ann");
        return 0;
      });
  standin::KivoHome home({&cluster});

  HostUser root;
  ASSERT_EQ(FindHostUser(0u, &root), 0);
  uint32_t uid = 1;
  EXPECT_EQ(GetUid(root.name.c_str(), &uid), 0);
  EXPECT_EQ(uid, 0u);
  EXPECT_EQ(GetUserName(0), root.name);
  EXPECT_EQ(GetUserName(kAnn), std::to_string(kAnn));  // there is no client yet

  const auto client = OpenTestClient();
  FCClusterConfParser::SetClient(ccp.load()->GetDefaultClusterEntry(), client);
  EXPECT_EQ(GetUserName(kAnn), "ann");
  EXPECT_EQ(GetUserName(kNobody), std::to_string(kNobody));
  EXPECT_EQ(GetUid("ann", &uid), 0);
  EXPECT_EQ(uid, kAnn);
  EXPECT_EQ(GetUid("no such user", &uid), EINVAL);
  EXPECT_EQ(GetGid("no such group", &uid), EINVAL);
  EXPECT_EQ(GetGroupName(kNobody), std::to_string(kNobody));

  // For a while nobody is asked again.
  FakeClock clock;
  apiCommonSetIdName(kAnn, "anna");
  clock.Advance(std::chrono::seconds(29));
  EXPECT_EQ(apiCommonGetUserName(kAnn), "anna");
  clock.Advance(std::chrono::seconds(1));
  EXPECT_EQ(apiCommonGetUserName(kAnn), "ann");

  // While the cluster is silent, ids are good enough for people to read.
  cluster.diva(0).Freeze();
  const auto start = std::chrono::steady_clock::now();
  // The first lookup finds the DIVA silent and notes it, and the other three return at once. Four
  // full waits would endanger the limit of ten seconds.
  for (const uint32_t id : {kAnn, kNobody}) {
    EXPECT_EQ(GetUserName(id), std::to_string(id));
    EXPECT_EQ(GetGroupName(id), std::to_string(id));
  }
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
  // A lookup by name ignores the noted silence and waits until the DIVA thaws.
  std::thread asker([&uid] { EXPECT_EQ(GetUid("ann", &uid), 0) << "which has to wait"; });
  cluster.diva(0).Thaw();
  asker.join();
  clock.Advance(std::chrono::seconds(30));
  EXPECT_EQ(GetUserName(kAnn), "ann");
}

TEST(UserNames, OldOnesMakeRoomForNewOnes) {
  FakeClock clock;
  const auto remember = [](uint32_t first) {
    // One round holds about 19,500 KiB of names. The second uses other ids, so it overwrites
    // nothing and stays within 5000 KiB only if the first round's names are dropped.
    for (uint32_t i = 0; i < 2000; ++i) apiCommonSetIdName(first + i, std::string(10'000, 'a'));
    return Footprint::Take().kib;
  };
  const long before = remember(1'000'000);
  clock.Advance(std::chrono::seconds(30));
  EXPECT_LT(remember(2'000'000), before + 5000);
}

}  // namespace
}  // namespace kivo::fs
