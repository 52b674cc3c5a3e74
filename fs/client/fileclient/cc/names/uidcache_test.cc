#include "fs/client/fileclient/cc/names/uidcache.h"

#include <gtest/gtest.h>

#include <thread>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/fake_clock.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/proto/diva.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/eventually.h"
#include "testing/system/footprint.h"

namespace kivo::fs {
namespace {

using standin::Fault;

TEST(UidCache, AsksAboutAUserEveryHalfHour) {
  FakeClock clock;
  standin::StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  KivClientInitParams settings;
  settings.resolveUserAtServer = true;
  const auto client = OpenTestClient(TestClientOptions(nullptr, settings));
  UidCache cache(*client);
  uint64_t seen = cluster.calls(DivaProgramId, diva::ResolveUserProc);
  const auto asks = [&] {
    const uint64_t before =
        std::exchange(seen, cluster.calls(DivaProgramId, diva::ResolveUserProc));
    return seen - before;
  };
  const auto groupsOf = [&](uint32_t uid) {
    std::vector<uint32_t> groups;
    cache.getGroups(uid, &groups);
    return groups.size();
  };
  const auto fail = [&](Fault fault) {
    cluster.Inject(DivaProgramId, diva::ResolveUserProc, std::move(fault));
  };
  constexpr uint32_t kNobody = 123'456'789;

  EXPECT_GT(groupsOf(0), 0u);
  EXPECT_EQ(groupsOf(kNobody), 0u);
  EXPECT_EQ(asks(), 2u);
  clock.Advance(std::chrono::milliseconds(1'799'999));
  EXPECT_GT(groupsOf(0), 0u);
  EXPECT_EQ(groupsOf(kNobody), 0u);
  EXPECT_EQ(asks(), 0u);
  clock.Advance(std::chrono::milliseconds(1));
  EXPECT_GT(groupsOf(0), 0u);
  EXPECT_EQ(asks(), 1u);

  // What can't be said now may be said in a moment.
  cache.resetCache();
  fail(Fault::Status(EOPNOTSUPP));
  EXPECT_EQ(groupsOf(0), 0u);
  EXPECT_GT(groupsOf(0), 0u);
  EXPECT_EQ(asks(), 2u);

  // An answer from before a reset is not kept.
  cache.resetCache();
  fail({.after = [&](standin::Call&) { cache.resetCache(); }});
  EXPECT_GT(groupsOf(0), 0u);
  EXPECT_GT(groupsOf(0), 0u);
  EXPECT_EQ(asks(), 2u);

  // The cluster's leave to act for a user is asked for until there is one.
  currentUserInfo user;
  const auto update = [&](bool needsMsg = true, bool mayAsk = true) {
    return cache.Update(&user, needsMsg, mayAsk);
  };
  const auto giveLeave = [&](const char* leave) {
    fail(Fault::Alter<diva::ResolveUserResponse>([=](diva::ResolveUserResponse& reply, auto&) {
      reply.mutable_creds()->set_encryptedimpersonationmsg(leave);
    }));
  };
  EXPECT_TRUE(update());
  EXPECT_EQ(user.known->encryptedImpersonationMsg, "");
  EXPECT_FALSE(update(/*needsMsg=*/true, /*mayAsk=*/false));
  giveLeave("leave");
  EXPECT_TRUE(update());
  EXPECT_TRUE(update(/*needsMsg=*/true, /*mayAsk=*/false));
  EXPECT_EQ(user.known->encryptedImpersonationMsg, "leave");
  EXPECT_EQ(user.known->name, "root");
  EXPECT_EQ(asks(), 2u);

  // While no new answer comes the old one is good, and nobody asks more often than every 5 seconds.
  for (const bool isReset : {false, true}) {
    clock.Advance(std::chrono::minutes(30));
    if (isReset) cache.resetCache();
    fail({EOPNOTSUPP, [&](standin::Call&) {  // one asks, the others need not wait for the answer
            currentUserInfo other;
            EXPECT_EQ(cache.Update(&other, /*needsMsg=*/true, /*mayAsk=*/false), !isReset);
          }});
    EXPECT_TRUE(update());
    EXPECT_TRUE(update());
    EXPECT_EQ(user.known->encryptedImpersonationMsg, "leave");
    EXPECT_EQ(asks(), 1u);
  }
  clock.Advance(std::chrono::seconds(5));
  giveLeave("younger");
  EXPECT_TRUE(update());
  EXPECT_EQ(user.known->encryptedImpersonationMsg, "younger");

  // An old one that ends while no new answer comes says nothing of one that is younger.
  clock.Advance(std::chrono::minutes(29));
  giveLeave("another's");
  currentUserInfo another{.userID = 1};
  EXPECT_TRUE(cache.Update(&another, /*needsMsg=*/true, /*mayAsk=*/true));
  clock.Advance(std::chrono::minutes(1));
  fail(Fault::Status(EOPNOTSUPP));
  EXPECT_TRUE(update());
  cache.Doubt(user);
  EXPECT_TRUE(cache.Update(&another, /*needsMsg=*/true, /*mayAsk=*/false));
  clock.Advance(std::chrono::seconds(5));
  EXPECT_EQ(asks(), 3u);

  // One that a server does not accept is asked for anew: once for all who have it.
  currentUserInfo other = user;
  giveLeave("youngest");
  cache.Doubt(user);
  EXPECT_TRUE(update());
  cache.Doubt(other);
  EXPECT_TRUE(cache.Update(&other, /*needsMsg=*/true, /*mayAsk=*/true));
  EXPECT_EQ(other.known, user.known);
  EXPECT_EQ(user.known->encryptedImpersonationMsg, "youngest");
  EXPECT_EQ(asks(), 1u);

  // Who gets no answer has what another was told meanwhile.
  cache.Doubt(user);
  fail({EOPNOTSUPP,
        [](standin::Call& call) { call.delivery.delay = std::chrono::milliseconds(300); }});
  std::jthread late([&] { EXPECT_TRUE(update()); });
  ASSERT_TRUE(Eventually([&] { return asks() == 1; }));
  giveLeave("quicker");
  other = {};
  EXPECT_TRUE(cache.Update(&other, /*needsMsg=*/true, /*mayAsk=*/true));
  late.join();
  EXPECT_EQ(user.known->encryptedImpersonationMsg, "quicker");
  EXPECT_EQ(asks(), 1u);

  // What another was told since may have ended, too.
  int err;
  EXPECT_TRUE(cache.Ask(0, {}, &err));
  clock.Advance(std::chrono::seconds(2));
  cache.Doubt(user);
  EXPECT_TRUE(update(/*needsMsg=*/false));
  EXPECT_EQ(asks(), 2u);

  // A name is remembered like a number.
  currentUserInfo named{.userName = "root"};
  EXPECT_TRUE(cache.Update(&named, false, true));
  EXPECT_TRUE(cache.Update(&named, false, false));
  EXPECT_EQ(named.known->uid, 0u);
  EXPECT_EQ(asks(), 1u);

  // One whom nobody has may come soon.
  currentUserInfo awaited{.userName = "nobody-yet"};
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(cache.Update(&awaited, false, true));
    EXPECT_FALSE(awaited.known && awaited.known->exists);
    EXPECT_EQ(asks(), 1u);
    clock.Advance(std::chrono::seconds(2));
  }

  // While the location service is silent, one look-up a minute asks whether it is back. Who
  // has no good leave asks every 5 seconds.
  cache.resetCache();
  currentUserInfo first, second{.userID = 1}, old{.userID = 2};
  const auto use = [&](currentUserInfo& who) {
    return cache.Update(&who, false, true) ? asks() : 0;
  };
  for (currentUserInfo* who : {&old, &first, &second}) use(*who);
  clock.Advance(std::chrono::minutes(30));
  cluster.Inject(DivaProgramId, diva::ResolveUserProc, Fault::Status(ESRCH), cluster.kAlways);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(use(first) + use(second), 1u);
    clock.Advance(std::chrono::milliseconds(59'999));
    EXPECT_EQ(use(first) + use(second), 0u);
    clock.Advance(std::chrono::milliseconds(1));
  }
  EXPECT_TRUE(cache.Doubt(old));
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(use(old), 1u);
    EXPECT_TRUE(old.known->isAwaited);
    EXPECT_FALSE(cache.Doubt(old));
    EXPECT_EQ(use(old) + use(first) + use(second), 0u);
    clock.Advance(std::chrono::seconds(5));
  }
  // It may be silent about this one only: others' answers must not become too old.
  clock.Advance(std::chrono::minutes(30));
  for (currentUserInfo* who : {&old, &second}) EXPECT_EQ(use(*who), 1u);
  clock.Advance(std::chrono::seconds(5));
  cluster.Heal();
  EXPECT_EQ(use(old) + use(first) + use(second), 3u);
  EXPECT_FALSE(old.known->isAwaited);

  // Whose question is cut short has learnt nothing, and leaves it to the next to ask.
  currentUserInfo next = old;
  clock.Advance(std::chrono::seconds(2));
  cache.Doubt(old);
  fail(Fault::Deliver({.silent = true}));
  {
    const std::atomic<bool> stop = true;
    const StopsWith stopped(&stop);
    use(old);
  }
  EXPECT_EQ(use(next), 1u);

  // Users who have not come again make room for others.
  cluster.on<diva::ResolveUserRequest, diva::ResolveUserResponse>(
      DivaProgramId, diva::ResolveUserProc, [](const auto& request, auto& reply, standin::Call&) {
        reply.mutable_creds()->set_uid(request.uid());
        reply.mutable_creds()->set_username("ann");
        reply.mutable_creds()->add_gids(1);
        reply.mutable_creds()->set_encryptedimpersonationmsg(std::string(10'000, 'a'));
        return 0;
      });
  const auto remember = [&](uint32_t first) {
    for (uint32_t i = 0; i < 2000; ++i) groupsOf(first + i);
    return Footprint::Take().kib;
  };
  const long before = remember(1000);
  clock.Advance(std::chrono::minutes(30));
  EXPECT_LT(remember(5000), before + 5000);
}

}  // namespace
}  // namespace kivo::fs
