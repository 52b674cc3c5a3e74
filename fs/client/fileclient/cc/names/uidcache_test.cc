#include "fs/client/fileclient/cc/names/uidcache.h"

#include <gtest/gtest.h>

#include <deque>
#include <functional>
#include <future>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/client/test_client.h"
#include "fs/client/fileclient/cc/client/test_rows.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/putbuffer/table_writer.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/clock/clock.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/cluster/tables/tables.h"
#include "testing/eventually.h"
#include "testing/system/footprint.h"

namespace kivo::fs {
namespace {

using namespace std::chrono_literals;
using standin::Fault;

// Lets time pass until there is a result, in steps that a request's time-out counts.
template <class Result>
Result PassTime(std::future<Result> end) {
  while (end.wait_for(1ms) != std::future_status::ready) AdvanceClock(100ms);
  // A time-out of 10 seconds is over after about a hundred steps of 100 ms. Result may be void,
  // for which this return is allowed too.
  return end.get();
}

// The members are built in the order of their declaration and go in the reverse order, so the
// cluster is there while the client opens and closes. The reference to the cache doesn't keep
// alive what it refers to.
struct UidCacheTest : testing::Test {
  static std::shared_ptr<KivClient> Open() {
    KivClientInitParams settings;
    // Sends the questions to the cluster, where asks() can count them.
    settings.resolveUserAtServer = true;
    return OpenTestClient(TestClientOptions(nullptr, settings));
  }

  // How often the location service was asked about users since the last time.
  uint64_t asks() {
    // The exchange stores the new total and yields the last one: with 2 seen and 3 now, the result
    // is 1. A call whose result is dropped just starts the count afresh.
    const uint64_t now = cluster.calls(DivaProgramId, diva::ResolveUserProc);
    return now - std::exchange(seen, now);
  }
  // An unknown user gives 0, as getGroups() then appends nothing to the fresh list.
  size_t groupsOf(uint32_t uid) {
    std::vector<uint32_t> groups;
    cache.getGroups(uid, &groups);
    return groups.size();
  }
  // The launch policy matters: a deferred call would never become ready, and PassTime() would loop
  // for good. A future from std::async also waits in its destructor, so a test has to let each
  // call end.
  template <class Question>
  std::future<std::invoke_result_t<Question>> Begin(Question question) {
    return std::async(std::launch::async, question);
  }
  void fail(Fault fault, int times = 1) {
    cluster.Inject(DivaProgramId, diva::ResolveUserProc, std::move(fault), times);
  }
  // Changes one reply, the next. Later ones carry a leave only if this is called again.
  void giveLeave(const char* leave) {
    fail(Fault::Alter<diva::ResolveUserResponse>([=](diva::ResolveUserResponse& reply, auto&) {
      reply.mutable_creds()->set_encryptedimpersonationmsg(leave);
    }));
  }
  // One with a megabyte of rows on its way has too much.
  InodeRef OpenSmallTable() {
    KivClientInitParams settings = ClientSettings();
    // A row of 2 MB is thus too much on its way, and one of a single byte is not.
    settings.dbPutThresholdMB = 1;
    SetClientSettings(settings);
    cluster.tables().AddTable("/t");
    InodeRef table;
    EXPECT_EQ(client->OpenTable("/t", &table), 0);
    return table;
  }
  // From now on nobody answers about this user.
  void BeSilentAbout(int uid) {
    // The handler reads the uid out of the request, so questions about others are still answered.
    // It stays in force until Heal().
    const auto loseQuestion = [=](standin::Call& call) {
      diva::ResolveUserRequest request;
      call.delivery.silent = request.ParseFromString(call.request.message) && request.uid() == uid;
    };
    fail({0, loseQuestion}, cluster.kAlways);
  }

  standin::StandInCluster cluster{{.servers = 2, .replicas = 2}};
  standin::KivoHome home{{&cluster}};
  std::shared_ptr<KivClient> client = Open();
  UidCache& cache = *client->uidCache_;
  uint64_t seen = 0;
};

TEST_F(UidCacheTest, AsksAboutAUserEveryHalfHour) {
  constexpr uint32_t kNobody = 123'456'789;
  EXPECT_GT(groupsOf(0), 0u);
  EXPECT_EQ(groupsOf(kNobody), 0u);
  // One question for each, also for the user that doesn't exist.
  EXPECT_EQ(asks(), 2u);
  AdvanceClock(29min);
  EXPECT_GT(groupsOf(0), 0u);
  EXPECT_EQ(groupsOf(kNobody), 0u);
  EXPECT_EQ(asks(), 0u);
  // Now the answer is 30 minutes old, which is already too old; at 29 it was not.
  AdvanceClock(1min);
  EXPECT_GT(groupsOf(0), 0u);
  EXPECT_EQ(asks(), 1u);

  // An answer from before a reset serves once. Without a new one the old one is good for a minute.
  cache.resetCache();
  // The reset happens when the cluster has replied but the client has yet to take the reply. That
  // answer still serves the caller who waits for it, yet is old from the start.
  fail({.after = [&](standin::Call&) { cache.resetCache(); }});
  EXPECT_GT(groupsOf(0), 0u);
  fail(Fault::Status(EOPNOTSUPP));
  EXPECT_GT(groupsOf(0), 0u);
  EXPECT_GT(groupsOf(0), 0u);
  // The first call asked and got the answer that was old at once. The second asked and was
  // refused, which gave that old answer another minute, so the third asked nothing.
  EXPECT_EQ(asks(), 2u);
  // Ends the minute that the old answer was given, so that the next Update() has to ask.
  AdvanceClock(1min);

  // The cluster's leave to act for a user is asked for until there is one.
  currentUserInfo user;
  EXPECT_EQ(cache.Update(&user, UidCache::kLeave), 0);
  // Update() returned 0 because there was an answer, though it holds no leave. Recall() with
  // kLeave tells the two apart.
  EXPECT_FALSE(cache.Recall(&user, UidCache::kLeave));
  giveLeave("leave");
  EXPECT_EQ(cache.Update(&user, UidCache::kLeave), 0);
  EXPECT_TRUE(cache.Recall(&user, UidCache::kLeave));
  EXPECT_EQ(user.known->encryptedImpersonationMsg, "leave");
  EXPECT_EQ(user.known->name, "root");
  EXPECT_EQ(asks(), 2u);

  // One that a server refuses is asked for anew, once for all who have it.
  currentUserInfo other = user;
  // Both users point to the same answer, so this makes it old for the other one too. The first
  // Update() asks, and the second finds the new answer in the cache.
  user.known->until = 0;
  giveLeave("younger");
  EXPECT_EQ(cache.Update(&user), 0);
  EXPECT_EQ(cache.Update(&other), 0);
  EXPECT_EQ(other.known, user.known);
  EXPECT_EQ(user.known->encryptedImpersonationMsg, "younger");
  EXPECT_EQ(asks(), 1u);

  // A name is remembered like a number.
  currentUserInfo named{.userName = "root"};
  EXPECT_EQ(cache.Update(&named), 0);
  EXPECT_TRUE(cache.Recall(&named));
  EXPECT_EQ(named.known->uid, 0u);
  // The user with uid 0 was known already, but a name is a key of its own and costs a question of
  // its own.
  EXPECT_EQ(asks(), 1u);

  // One whom nobody has may come soon.
  currentUserInfo awaited{.userName = "nobody-yet"};
  EXPECT_EQ(cache.Update(&awaited), EINVAL);
  // The second call asks nothing and returns 0: the remembered answer is that there is no such
  // user, so success alone doesn't mean that the user exists. Two seconds later it is too old,
  // while the number kNobody above was good for 29 minutes.
  EXPECT_EQ(cache.Update(&awaited), 0);
  EXPECT_FALSE(awaited.known->exists);
  AdvanceClock(2s);
  EXPECT_EQ(cache.Update(&awaited), EINVAL);
  EXPECT_EQ(asks(), 2u);
}

TEST_F(UidCacheTest, AsksOnceWhereAnswersAreToLastForGood) {
  const KivClientInitParams before = ClientSettings();
  KivClientInitParams settings = before;
  settings.uidCacheTimeoutSeconds = -1;
  SetClientSettings(settings);
  EXPECT_GT(groupsOf(0), 0u);
  fail(Fault::Status(EINVAL));  // his account is yet to be made
  EXPECT_EQ(groupsOf(1), 0u);
  AdvanceClock(24h);
  EXPECT_GT(groupsOf(0), 0u);
  EXPECT_GT(groupsOf(1), 0u);
  // One question about user 0, whose answer still serves after a day, and two about user 1: that
  // nobody has the number isn't kept for good, even with this setting.
  EXPECT_EQ(asks(), 3u);
  // The settings belong to no single client, so they are put back. A failed EXPECT doesn't leave
  // the function, and this line is reached after one as well.
  SetClientSettings(before);
}

TEST_F(UidCacheTest, AQuestionOutlivesThoseWhoWaitForIt) {
  currentUserInfo user;
  EXPECT_EQ(cache.Update(&user), 0);
  const auto old = user.known;
  AdvanceClock(30min);
  BeSilentAbout(0);
  // Drops the count so far, so that the next check sees just the question that gets no answer.
  asks();

  // Whoever has an old answer goes on with it after a while, and the next ones at once.
  auto first = Begin([&] { return cache.Update(&user); });
  // Waits for the question to be sent before time moves. The poll that sees the 1 also resets the
  // count.
  EXPECT_TRUE(Eventually([&] { return asks() == 1; }));
  EXPECT_EQ(PassTime(std::move(first)), ETIMEDOUT);
  // Nobody moves the clock here, so a call that waited for another 2.5 seconds would hang.
  for (int i = 0; i < 100; ++i) EXPECT_EQ(cache.Update(&user), ETIMEDOUT);
  EXPECT_EQ(user.known, old);
  EXPECT_FALSE(cache.IsStuck(user));
  // The hundred calls joined the question that is under way. Its first try has 10 seconds, so it
  // hasn't been sent again yet either.
  EXPECT_EQ(asks(), 0u);
  EXPECT_GT(groupsOf(1), 0u);  // others are told of

  // Whoever can't do without a new one is served by the same question, unless it takes too long.
  currentUserInfo refused;
  const auto hasten = [&] {
    Op op(*client);
    return op.Wait(cache.Update(op, &refused, UidCache::kNewAnswer, /*givesUpSoon=*/true));
  };
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(PassTime(Begin(hasten)), ETIMEDOUT);
  // The first try has 10 seconds. A look-up that takes 12 is in time with the second one.
  EXPECT_GT(std::chrono::steady_clock::now() - start, 20s);
  // The flag is set before the call begins, and get() is used without PassTime(): the wait has to
  // end by the flag and not by the clock.
  const std::atomic<bool> stop = true;
  EXPECT_EQ(Begin([&] {
              const StopsWith stopped(&stop);
              return cache.Update(&refused, UidCache::kNewAnswer);
            }).get(),
            ECANCELED);
  // The question is still open, but those who waited for it have given up or gone on with the old
  // answer.
  EXPECT_FALSE(cache.IsStuck(user));
  auto second = Begin([&] { return cache.Update(&refused, UidCache::kNewAnswer); });
  EXPECT_EQ(second.wait_for(100ms), std::future_status::timeout);
  // The one who waits is `refused`, but both stand for the same uid and so share a key.
  EXPECT_TRUE(Eventually([&] { return cache.IsStuck(user); }));
  cluster.Heal();
  // Time has to move once more, since the try that got lost is not answered after the cluster
  // heals; the next one is.
  EXPECT_EQ(PassTime(std::move(second)), 0);
  EXPECT_FALSE(cache.IsStuck(user));
  EXPECT_EQ(cache.Update(&user), 0);
  // The old answer has been replaced by the very object that the other caller got, without another
  // question.
  EXPECT_EQ(user.known, refused.known);
  EXPECT_NE(user.known, old);
}

// Each of these is fetched once for all users, while the others wait.
TEST_F(UidCacheTest, OneAboutWhomNobodyAnswersHoldsUpNoOther) {
  InodeRef file, table;
  ASSERT_EQ(client->Create(client->GetRootFid(), "file", {}, &file), 0);
  cluster.tables().AddTable("/t");
  ASSERT_EQ(client->OpenTable("/t", &table), 0);
  CidCache& containers = *client->cidCache_;
  // Each round moves the clock by 61 seconds, so what is known of containers is too old by then
  // and has to be fetched again.
  containers.lifetimeSecs_ = 60;
  const auto findContainer = [&] {
    RpcBinding* binding;
    int server;
    return containers.GetBinding(client->rootCid_, false, &binding, &server);
  };
  const auto findVolume = [&] {
    uint32_t cid;
    return containers.GetCidForVolume(client->rootVolumeName_, VolLinkAttrTypeDefault, &cid);
  };
  const auto findChunk = [&] {
    Fid fid;
    return client->fidmap_->GetFidForOffset(*file, 1 << 20, false, &fid);
  };
  const auto listTablets = [&] {
    TabletLookupResponse tablets;
    return table->GetFullTabletMap("", "", &tablets);
  };
  const struct {
    int program;
    int procedure;
    std::function<int()> run;
  } fetches[] = {{DivaProgramId, diva::ContainerLookupProc, findContainer},
                 {DivaProgramId, diva::ContainerRootLookupProc, findVolume},
                 {FileServerProgramId, GetFidMapProc, findChunk},
                 {standin::kTableServers, TabletLookupProc, listTablets}};
  uint32_t stranger = 0;
  for (const auto& [program, procedure, fetch] : fetches) {
    // Each fetch gets a uid of its own, from 1 to 4. In its first round nothing is known about
    // that user; in the second there is the answer that the first round got after Heal().
    ++stranger;
    for (const bool isKnown : {false, true}) {  // but his leave has ended
      SCOPED_TRACE(testing::Message() << procedure << ' ' << isKnown);
      AdvanceClock(61s);
      table->ClearPrefetchedTabletMap();
      BeSilentAbout(stranger);
      // The refusal comes once. It makes the leave that is known useless, so the fetch must ask
      // about the user again and gets no reply.
      if (isKnown) cluster.Inject(program, procedure, Fault::Status(ETIME));
      asks();
      auto first = Begin([&] {
        const ScopedIdentity user(stranger);
        return fetch();
      });
      // The first fetch has to be stuck in its question before the second begins, or the second
      // might simply come first.
      EXPECT_TRUE(Eventually([&] { return asks() != 0; }));
      auto second = Begin(fetch);
      // The clock stands still here, so the second can't be helped by any time-out of the first.
      EXPECT_EQ(second.wait_for(10s), std::future_status::ready);
      cluster.Heal();
      EXPECT_EQ(PassTime(std::move(first)), 0);
      EXPECT_EQ(PassTime(std::move(second)), 0);
    }
  }
}

// Else nobody could put into the table while she has too much on its way, or another who waits for
// her row.
TEST_F(UidCacheTest, RowsOfOneAboutWhomNobodyAnswersTakeNoRoomFromOthers) {
  const InodeRef table = OpenSmallTable();
  // With these answers at hand, the puts below ask nothing until a server refuses one.
  for (const uint32_t uid : {1, 2, 3, 4}) EXPECT_GT(groupsOf(uid), 0u);
  asks();
  BeSilentAbout(1);
  // Hits one request, which is meant to be that of user 1: she puts and flushes first.
  cluster.Inject(standin::kTableServers, PutProc, Fault::Status(ETIME));
  TableWriter& writer = TableWriter::Of(*table);
  std::atomic<int> resumed = 0;
  const AsyncTask again{[](void* count, int) { ++*static_cast<std::atomic<int>*>(count); },
                        &resumed};
  // The three write the same row, so 3 and 4 come after 1 in it. User 3 has as much on its way as
  // user 1, and user 4 just a byte.
  for (const auto& [uid, size] : {std::pair(1, 2 << 20), {3, 2 << 20}, {4, 1}}) {
    const ScopedIdentity user(uid);
    EXPECT_EQ(test::Put(*table, "hers", std::string(size, 'v'), {}, {.canWaitForMemory = false}),
              0);
    table->FlushPutBuffersNoWait();
  }
  for (const uint32_t uid : {1, 2, 3}) EXPECT_TRUE(writer.HoldBack(uid, 1, again));
  EXPECT_TRUE(Eventually([&] { return asks() != 0; }));
  EXPECT_EQ(PassTime(Begin([&] {
              const ScopedIdentity he(2);
              return test::Put(*table, "his", "1");
            })),
            0);
  // Of the three held back above, user 2 is let go.
  EXPECT_TRUE(Eventually([&] { return resumed == 1; }));
  EXPECT_FALSE(writer.HoldBack(2, 1, again));
  EXPECT_TRUE(writer.HoldBack(1, 1, again));
  EXPECT_EQ(writer.NumHeldBack(2), 0u);
  // HoldBack() was true four times and one task has been resumed. The three left are two of user 1
  // and the one of user 3, whose row waits for hers.
  EXPECT_EQ(writer.NumHeldBack(1), 3u);
  EXPECT_EQ(writer.NumHeldBack(4), 0u);  // who has little on its way
  cluster.Heal();
  EXPECT_EQ(PassTime(Begin([&] { return table->FlushPutBuffers(); })), 0);
  // The three that were still held back follow the one of user 2.
  EXPECT_TRUE(Eventually([&] { return resumed == 4; }));
}

// Else the process would keep as much for each of its users, of whom a gateway has thousands.
TEST_F(UidCacheTest, RowsOfManyAboutWhomNobodyAnswersTakeNoEndOfMemory) {
  constexpr int kUsers = 8;
  const InodeRef table = OpenSmallTable();
  for (int uid = 1; uid <= kUsers; ++uid) EXPECT_GT(groupsOf(uid), 0u);
  // From here on every put is refused and no new leave can be had, so no row can leave the client
  // until Heal().
  fail({0, [](standin::Call& call) { call.delivery.silent = true; }}, cluster.kAlways);
  cluster.Inject(standin::kTableServers, PutProc, Fault::Status(ETIME), cluster.kAlways);
  std::atomic<int> taken = 0;
  auto writer = Begin([&] {
    for (int uid = 1; uid <= kUsers; ++uid) {
      const ScopedIdentity user(uid);
      EXPECT_EQ(test::Put(*table, std::to_string(uid), std::string(4 << 20, 'v')), 0);
      table->FlushPutBuffersNoWait();
      ++taken;
    }
  });
  // Ends once 300 steps, or 30 seconds on the clock, bring no further put and more than two have
  // been taken. Each put that gets through starts the count anew.
  for (int last = 0, still = 0; still < 300 || taken <= 2; ++still) {
    AdvanceClock(100ms);
    std::this_thread::sleep_for(1ms);
    TableWriter::Of(*table).SealOlderThan(0);
    if (std::exchange(last, taken) != taken) still = 0;
  }
  // The writer is blocked before it has handed over all of its 8 times 4 MB.
  EXPECT_LT(taken, kUsers);
  cluster.Heal();
  PassTime(std::move(writer));
  EXPECT_EQ(PassTime(Begin([&] { return table->FlushPutBuffers(); })), 0);
}

// Nobody asks for a new leave during the fetch, but without one the failure can't be reported.
TEST_F(UidCacheTest, AFetchForAllWhoseServerFailsGetsANewLeave) {
  InodeRef file;
  ASSERT_EQ(client->Create(client->GetRootFid(), "file", {}, &file), 0);
  const ScopedIdentity user(1);
  EXPECT_GT(groupsOf(1), 0u);
  CidCache& containers = *client->cidCache_;
  for (const int chunk : {1, 2}) {
    // Once the cluster has answered about the user, all faults are gone. The report of the failure
    // can therefore succeed only after a new leave has been asked for.
    fail({.after = [&](standin::Call&) { cluster.Heal(); }});
    cluster.Inject(DivaProgramId, diva::ContainerOnFileServerFailProc, Fault::Status(ETIME), 10);
    // The first round makes the client forget the master it knows; in the second the server itself
    // stops, and the fetch has to find that out.
    if (chunk == 1) {  // a reader has found the master down
      containers.RemoveServer(client->rootCid_, false, containers.KnownMaster(client->rootCid_));
    } else {
      cluster.server(0).StopAndWait();
    }
    Fid fid;
    EXPECT_EQ(client->fidmap_->GetFidForOffset(*file, chunk << 28, Fidmap::IsUpdate, &fid), 0);
    // Two reports in each round, one refused and one with the new leave, which makes 2 and then 4.
    EXPECT_EQ(cluster.calls(DivaProgramId, diva::ContainerOnFileServerFailProc), 2 * chunk);
  }

  // Several leaves may end before the server is back; but each has to be good for a while.
  Op op(*client);
  int tries = 0;
  const auto fetch = [&](std::chrono::hours outage) {
    AdvanceClock(outage);
    return Task<int>::Ready(++tries % 4 != 0 ? ETIME : 0);
  };
  EXPECT_EQ(op.Wait(op.ForAll([&] { return fetch(1h); })), 0);
  EXPECT_EQ(op.Wait(op.ForAll([&] { return fetch(0h); })), ETIME);
  // With an hour between them, tries 1 to 3 fail, each is followed by a new leave, and try 4
  // succeeds. With no time between them, try 5 fails, and when try 6 fails at once with its new
  // leave, ForAll() gives up.
  EXPECT_EQ(tries, 6);
}

TEST_F(UidCacheTest, AClientThatClosesWaitsForNoQuestion) {
  EXPECT_GT(groupsOf(0), 0u);
  AdvanceClock(30min);
  fail(Fault::Deliver({.silent = true}), cluster.kAlways);
  EXPECT_GT(PassTime(Begin([&] { return groupsOf(0); })), 0u);
  // The copy of the client keeps it, and the cache with it, alive for this thread after the test
  // has given up its own.
  auto stranger = Begin([&, held = client] { return groupsOf(1); });
  EXPECT_EQ(stranger.wait_for(100ms), std::future_status::timeout);
  const auto start = std::chrono::steady_clock::now();
  KivClient::PutClient(std::move(client));
  EXPECT_EQ(PassTime(std::move(stranger)), 0u);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 200s);  // a request may take 300
}

TEST_F(UidCacheTest, ALostQuestionIsAskedAgain) {
  fail(Fault::Deliver({.silent = true}));
  const auto start = std::chrono::steady_clock::now();
  EXPECT_GT(PassTime(Begin([&] { return groupsOf(0); })), 0u);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 200s);  // that request may take 300
  // The one that got lost counts as well as its repetition.
  EXPECT_EQ(asks(), 2u);
}

// As a Java host does with each call.
TEST_F(UidCacheTest, WhoBringsGroupsAndLeaveNeedsNoAnswer) {
  BeSilentAbout(1);
  // Time has to pass, for even this caller first waits a while for the cluster.
  EXPECT_EQ(PassTime(Begin([&] {
              const ScopedIdentity user(currentUserInfo{
                  .userID = 1, .groups = {5}, .encryptedImpersonationMsg = "leave"});
              InodeRef file;
              return client->Create(client->GetRootFid(), "file", {}, &file);
            })),
            0);
  const CreateRequest sent =
      cluster.requests<CreateRequest>(FileServerProgramId, CreateProc).back();
  // These are the values that the caller brought, as the cluster has said nothing of user 1.
  EXPECT_EQ(sent.creds().gids(0), 5u);
  EXPECT_EQ(sent.creds().encryptedimpersonationmsg(), "leave");
}

TEST_F(UidCacheTest, OldAnswersStayWhileTheyAreNeeded) {
  std::atomic<int> groups = 2;
  cluster.on<diva::ResolveUserRequest, diva::ResolveUserResponse>(
      DivaProgramId, diva::ResolveUserProc, [&](const auto& request, auto& reply, standin::Call&) {
        reply.mutable_creds()->set_uid(request.uid());
        for (int i = 0; i < groups; ++i) reply.mutable_creds()->add_gids(i);
        reply.mutable_creds()->set_encryptedimpersonationmsg(std::string(10'000, 'a'));
        return 0;
      });
  const auto remember = [&](uint32_t first) {
    for (uint32_t i = 0; i < 2000; ++i) groupsOf(first + i);
    return Footprint::Take().kib;
  };
  const long before = remember(1);
  AdvanceClock(31min);
  fail(Fault::Deliver({.silent = true}), cluster.kAlways);
  // The first, one from the middle and the last of the 2000: what is old is still there while no
  // newer answer can be had.
  for (uint32_t uid : {1, 1000, 2000}) {
    EXPECT_EQ(PassTime(Begin([=, this] { return groupsOf(uid); })), 2u);
  }

  cluster.Heal();
  groups = 1;
  EXPECT_EQ(groupsOf(7), 1u);
  // Another 2000 answers with 10,000 bytes each take some 19,500 KiB. A growth of less than 5000
  // shows that the old ones made room for them.
  EXPECT_LT(remember(5000), before + 5000);
}

TEST(HostsUsers, AreKnownInCallbacksAndHoldUpNoOthers) {
  standin::StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  const auto client = OpenTestClient();
  Op callback;
  std::promise<bool> isInGroup;
  // A call that blocks until it has its answer, made from within a callback on a queue. It must
  // not depend on the queue that it holds up.
  const auto ask = [&] { isInGroup.set_value(client->IsPartOfGroup(1, 1)); };
  callback.Enter(*client);
  callback.Start(
      GetYormCpuQid(0), Delay(callback, 1ms),
      [](void* arg, int) { (*static_cast<decltype(ask)*>(arg))(); },
      const_cast<void*>(static_cast<const void*>(&ask)));
  EXPECT_TRUE(isInGroup.get_future().get());

  // A deque builds its elements in place, and their addresses stay good for the callbacks.
  std::deque<Op> ops(300);
  std::atomic<int> known = 0;
  for (Op& op : ops) {
    op.Enter(*client);
    op.Start(
        GetYormCpuQid(0), op.ActAsUser("daemon"),
        [](void* arg, int err) { *static_cast<std::atomic<int>*>(arg) += err == 0; }, &known);
  }
  // A single operation that failed would keep the count below 300.
  EXPECT_TRUE(Eventually([&] { return known == 300; }));
}

}  // namespace
}  // namespace kivo::fs
