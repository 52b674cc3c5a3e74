/*
 * Runs a consumer's commits against a simulated cluster and compares what the callback was told,
 * what the consumer reports as committed and which cursor the server keeps. Faults injected into
 * the table servers' calls delay, refuse or swallow requests, so that commits pile up, fail or
 * outlast a Close. Where a result is checked without Eventually, the call before it must have
 * finished the work itself.
 */
#include <filesystem>
#include <fstream>

#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/skarel/cc/listener/test_consumer.h"
#include "testing/clock/clock.h"

namespace kivo::fs::test {
namespace {

using standin::StoredCursor;

struct Outcome final : ListenerCommitCallback {
  void OnCommitCompletion(std::span<const CommitEntry> entries, int32_t error) override {
    // `err` is set last, so a test that sees it leave -1 knows that `then` has returned.
    if (then) then();
    numEntries = entries.size();
    err = error;
  }
  std::function<void()> then;
  std::atomic<size_t> numEntries = 0;
  std::atomic<int> err = -1;
};

class Commit : public ConsumerTest {
 protected:
  static std::pair<int64_t, std::string> Committed(ListenerImpl& consumer,
                                                   const SkarelTopicFeed& feed) {
    std::pair<int64_t, std::string> result;
    // An error takes the place of the offset, negated, so one comparison covers both: 3 is an
    // offset, -ENOMSG an error.
    if (int err = consumer.QueryCommitted(feed, &result.first, &result.second)) result.first = -err;
    return result;
  }
  const std::shared_ptr<Outcome> outcome = std::make_shared<Outcome>();
};

TEST_F(Commit, StaysInMemoryWithoutAGroup) {
  Append(0, 3);
  const Consumer consumer = Subscribed();
  Read(*consumer, 3);
  ASSERT_EQ(consumer->CommitAll(false, outcome), 0);
  // Needs no wait: without a group even an asynchronous commit is applied and told before the call
  // returns. Only t0 was read, hence one entry.
  EXPECT_EQ(std::tuple(outcome->err.load(), outcome->numEntries.load()), std::tuple(0, 1u));
  EXPECT_EQ(Committed(*consumer, t0).first, 3);
  EXPECT_EQ(Committed(*consumer, t1).first, -ENOMSG);
  EXPECT_EQ(Committed(*consumer, {"/s", "t", 2}).first, -EINVAL);
  ASSERT_EQ(Seek(*consumer, t0, 1), 0);
  EXPECT_EQ(Committed(*consumer, t0).first, -ENOMSG);
}

TEST_F(Commit, AreStoredInTheirOrderAlsoAfterClose) {
  config.SetGroupId("g");
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::REPLACE), 0);
  // This could not get through if the callback came under the main lock or before its own commit's
  // turn was over.
  outcome->then = [&] { EXPECT_EQ(consumer->CommitFeeds(first, Offsets{7}, {}, true), 0); };
  // Only partition 0 is subscribed, so the 5 for partition 1 is reported but no cursor is written.
  ASSERT_EQ(consumer->CommitFeeds(both, Offsets{5, 5}, {}, false, outcome), 0);
  ASSERT_TRUE(Eventually([&] { return outcome->err == 0; }));
  EXPECT_EQ(streams.Cursor(At(0), "g")->offset, 7);
  EXPECT_FALSE(streams.Cursor(At(1), "g"));

  cluster.Inject(kTableServers, cluster.kAny, Fault::Delay(std::chrono::milliseconds(50)));
  // The offsets fall from 30 to 1, so the highest and the last differ: a cursor at 1 proves that
  // order decides, not size.
  for (int64_t offset = 30; offset > 0; --offset) {
    const std::string text = "at " + std::to_string(offset);
    ASSERT_EQ(consumer->CommitFeeds(first, Offsets{offset}, std::vector<StringRef>{text}, false),
              0);
  }
  consumer->Close(kLongMs);
  EXPECT_EQ(Committed(*Open(), t0), std::pair(int64_t{1}, std::string("at 1")));
}

TEST_F(Commit, APartitionThatComesBackGoesOnBehindItsLastCommit) {
  Append(0, 3);
  config.SetGroupId("g");
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::REPLACE), 0);
  Read(*consumer, 3);
  // The delay keeps the commit of 1 on its way while CommitAll queues 3 behind it and the
  // partition is replaced. Reading must go on at 3; a cursor read too early would bring old
  // messages again.
  cluster.Inject(kTableServers, JsonUpdateAndGetProc, Fault::Delay(std::chrono::milliseconds(200)));
  ASSERT_EQ(consumer->CommitFeeds(first, Offsets{1}, {}, false), 0);
  ASSERT_TRUE(Eventually([&] { return cluster.calls(kTableServers, JsonUpdateAndGetProc) > 0; }));
  ASSERT_EQ(consumer->CommitAll(false), 0);  // waits for its turn
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::REPLACE), 0);
  Append(0, 1);
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Range(3, 4));
}

// A program may commit after each message, much faster than the server stores.
TEST_F(Commit, OfThoseThatWaitForOnePartitionTheLastIsStoredForAll) {
  constexpr int64_t kCommits = 50'000;
  config.SetGroupId("g");
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(both, ListenerImpl::REPLACE), 0);
  cluster.Inject(kTableServers, JsonUpdateAndGetProc, Fault::Delay(std::chrono::milliseconds(5)),
                 cluster.kAlways);
  std::atomic<int64_t> numAnswers = 0;
  outcome->then = [&] { ++numAnswers; };
  // Odd offsets go to partition 1, even ones to partition 0, so the last for partition 1 is
  // 49,999. Stored one by one at 5 ms each, all would take 250 seconds.
  for (int64_t offset = 1; offset <= kCommits; ++offset) {
    ASSERT_EQ(consumer->CommitFeeds({both + offset % 2, 1}, Offsets{offset}, {}, false, outcome),
              0);
  }
  const auto numStored = [&] { return cluster.calls(kTableServers, JsonUpdateAndGetProc); };
  const uint64_t before = numStored();
  // Lower than the 50,000 queued before it, but accepted last, so it has to win.
  ASSERT_EQ(consumer->CommitFeeds(first, Offsets{7}, {}, true), 0);
  consumer->Close(kLongMs);
  EXPECT_LE(numStored() - before, 4u);  // those under way, and the last of each
  // Commits whose rows were passed over are answered too, each by a call of its own.
  EXPECT_EQ(numAnswers, kCommits);
  EXPECT_EQ(streams.Cursor(At(0), "g")->offset, 7);
  EXPECT_EQ(streams.Cursor(At(1), "g")->offset, kCommits - 1);
}

TEST_F(Commit, TheFinalOneIsStoredAndToldBeforeACloseWithoutTime) {
  Append(0, 3);
  config.SetGroupId("g");
  config.SetAutoCommitEnabled(true);
  config.SetAutoCommitIntervalMillis(kLongMs);
  const Consumer consumer = Open(outcome);
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::REPLACE), 0);
  Read(*consumer, 3);
  cluster.Inject(kTableServers, JsonUpdateAndGetProc, Fault::Drop());
  cluster.Inject(kTableServers, JsonUpdateAndGetProc, Fault::Delay(std::chrono::milliseconds(50)));
  // Even with no time given, Finish allows its commit 5 seconds, enough to get over the dropped
  // request and the delayed one. The callback comes before Close returns.
  consumer->Close(0);
  EXPECT_EQ(outcome->err, 0);
  EXPECT_EQ(streams.Cursor(At(0), "g")->offset, 3);
}

TEST_F(Commit, CloseWaitsForTheCallbackOfACommitInARevocation) {
  Append(0, 3);
  config.SetGroupId("g");
  std::atomic<bool> ended = false;
  outcome->then = [&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    ended = true;
  };
  const Consumer consumer = Open();
  const auto callback = std::make_shared<OnRebalance>([&](bool isAssigned, FeedList feeds) {
    if (isAssigned || feeds.empty()) return;
    // Accepted while Close revokes the partition. Its callback must end before Close returns, as
    // `ended` is read without a wait.
    EXPECT_EQ(consumer->CommitAll(false, outcome), 0);
  });
  ASSERT_EQ(consumer->SubscribeTopics(std::vector<StringRef>{"/s:t"}, callback), 0);
  Read(*consumer, 3);
  consumer->Close(kLongMs);
  EXPECT_TRUE(ended);
}

TEST_F(Commit, ItsCallbackMayCloseTheConsumerOnTheOnlyThreadThatStores) {
  // The callback runs on the only thread of the write queue and calls Close there.
  // WaitForCallbacks doesn't wait for `callbacksDue_` on such a thread; otherwise it would wait
  // for its own caller until the deadline.
  ASSERT_EQ(g_WriteQueue.Init(1), 0);
  Append(0, 3);
  config.SetGroupId("g");
  config.SetAutoCommitEnabled(true);
  config.SetAutoCommitIntervalMillis(kLongMs);
  const Consumer consumer = Subscribed();
  Read(*consumer, 3);
  std::atomic<bool> closed = false;
  outcome->then = [&] {
    consumer->Close(kLongMs);
    closed = true;
  };
  ASSERT_EQ(consumer->CommitFeeds(first, Offsets{1}, {}, false, outcome), 0);
  ASSERT_TRUE(Eventually([&] { return closed.load(); }));
  // The 1 came from the explicit commit, the 3 from the final one made by Close.
  EXPECT_EQ(streams.Cursor(At(0), "g")->offset, 3);
}

TEST_F(Commit, TellsOfARowThatIsRefusedOrFenced) {
  Append(0, 3);
  Append(1, 3);
  config.SetGroupId("g");
  const Consumer consumer = Subscribed();
  Read(*consumer, 6);

  cluster.Inject(kTableServers, JsonUpdateAndGetProc, Fault::Status(EACCES));
  // The fault meets partition 0, whose row is stored first. Partition 1 is stored all the same,
  // and the commit as a whole reports the error.
  EXPECT_EQ(consumer->CommitFeeds(both, Offsets{1, 1}, {}, true, outcome), EACCES);
  EXPECT_EQ(outcome->err, EACCES);
  EXPECT_EQ(Committed(*consumer, t0).first, -ENOMSG);
  EXPECT_EQ(Committed(*consumer, t1).first, 1);

  // The cursor changes behind the consumer's back. The conditional store then gives ECANCELED and
  // leaves it as it is, while partition 0 moves on to 3.
  streams.SetCursor(At(1), "g", {2, 1000});
  EXPECT_EQ(consumer->CommitAll(true), ECANCELED);
  EXPECT_EQ(streams.Cursor(At(0), "g")->offset, 3);
  EXPECT_EQ(streams.Cursor(At(1), "g"), (StoredCursor{2, 1000}));
  EXPECT_EQ(Position(*consumer, t1), 3);
}

TEST_F(Commit, ComesByItself) {
  Append(0, 3);
  config.SetGroupId("g");
  config.SetAutoCommitEnabled(true);
  config.SetAutoCommitIntervalMillis(0);
  const Consumer consumer = Open(outcome);
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::REPLACE), 0);
  Read(*consumer, 3);
  EXPECT_TRUE(Eventually([&] { return Committed(*consumer, t0).first == 3 && outcome->err == 0; }));
  consumer->Close(kLongMs);
  // The one reference left is the fixture's, though `consumer` still exists. A pass may hold its
  // copy a moment longer, hence the wait.
  EXPECT_TRUE(Eventually([&] { return outcome.use_count() == 1; }));
}

TEST_F(Commit, AutomaticOnesGoOnWhileAnotherStreamsServerIsSilent) {
  const standin::Fid other = streams.AddStream("/r");
  streams.SetTopic(other, "away", 1);
  streams.Append({other, "away", 0}, {StreamMessage{}});
  SilenceCommitsFor("away");
  config.SetGroupId("g");
  config.SetAutoCommitEnabled(true);
  config.SetAutoCommitIntervalMillis(20);
  const Consumer consumer = Open(outcome);
  const SkarelTopicFeed away("/r", "away", 0), *const feeds[] = {&away, &t0};
  ASSERT_EQ(consumer->SubscribeFeeds(feeds, ListenerImpl::REPLACE), 0);
  Read(*consumer, 1);
  // The cursor is written though no answer comes back, so the pass that sent it is now stuck.
  ASSERT_TRUE(Eventually([&] { return streams.Cursor({other, "away", 0}, "g").has_value(); }));
  Append(0, 3);
  Read(*consumer, 3);
  // Six seconds exceed the 5 of a pass. The next one skips `away`, whose commit is still on its
  // way, and stores partition 0.
  AdvanceClock(std::chrono::seconds(6));  // that pass has waited long enough
  EXPECT_TRUE(Eventually([&] {
    const auto cursor = streams.Cursor(At(0), "g");
    return cursor && cursor->offset == 3;
  }));
  EndSilence();
  consumer->Close(kLongMs);
  EXPECT_EQ(outcome->err, 0);
}

TEST_F(Commit, OneWithoutAnAnswerKeepsNoThreadOfAClosedConsumer) {
  SilenceCommitsFor("t");
  config.SetGroupId("g");
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::REPLACE), 0);
  ASSERT_EQ(consumer->TopicRefresherList(std::vector<StringRef>{"/s:t"}, nullptr), 0);
  ASSERT_EQ(consumer->CommitFeeds(first, Offsets{5}, {}, false), 0);
  ASSERT_TRUE(Eventually([&] { return streams.Cursor(At(0), "g").has_value(); }));
  // One of the threads is in the middle of a look-up.
  const auto numScans = [&] { return cluster.calls(kTableServers, ScanProc); };
  const uint64_t before = numScans();
  cluster.Inject(kTableServers, ScanProc, Fault::Ignore(), cluster.kAlways);
  ASSERT_EQ(consumer->TopicRefresherRegex("/s:.*", nullptr, nullptr), 0);
  ASSERT_TRUE(Eventually([&] { return numScans() > before; }));
  consumer->Close(0);
  // Linux keeps at most 15 characters of a thread's name in `comm`, and these all fit. A thread
  // that ends during the listing leaves `name` empty, which is not in the set.
  const std::set<std::string> its = {"MetaRefresher", "UnknownTopics", "Heartbeater",
                                     "TopicWatcher"};
  EXPECT_TRUE(Eventually([&] {
    return std::ranges::none_of(std::filesystem::directory_iterator("/proc/self/task"),
                                [&](const auto& thread) {
                                  std::string name;
                                  std::getline(std::ifstream(thread.path() / "comm"), name);
                                  return its.contains(name);
                                });
  }));
  EndSilence();
}

TEST_F(Commit, AreStoredWhileTheServerOfManyOtherStreamsIsSilent) {
  constexpr int kSilent = 60;  // streams; more than there are threads at first
  cluster.AddVolume("far", "/far");
  for (const auto& [cid, container] : cluster.containers) {
    // The comparison gives the server's index: 1 for containers of the far volume, 0 for the
    // others.
    cluster.MoveContainer(cid, {cluster.volumes[container.volume].name == "far"});
  }
  // A deque leaves its elements in place as it grows, so the pointers in `silent` stay valid.
  std::deque<SkarelTopicFeed> feeds;
  std::vector<const SkarelTopicFeed*> silent;
  for (int i = 0; i < kSilent; ++i) {
    const std::string path = "/far/s" + std::to_string(i);
    streams.SetTopic(streams.AddStream(path), "t", 1);
    silent.push_back(&feeds.emplace_back(path, "t", 0));
  }
  config.SetGroupId("g");
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(silent, ListenerImpl::REPLACE), 0);
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::INCREMENTAL), 0);
  // Done while the server still answers, so that the requests counted below are those of the
  // second round.
  ASSERT_EQ(consumer->CommitFeeds(silent, Offsets(kSilent, 1), {}, true), 0);

  standin::ScriptedPeer& server = cluster.server(1);
  const auto numAsked = [&] { return server.calls(kTableServers, JsonUpdateAndGetProc); };
  const uint64_t before = numAsked();
  server.Inject(kTableServers, JsonUpdateAndGetProc, Fault::Ignore(), cluster.kAlways);
  ASSERT_EQ(consumer->CommitFeeds(silent, Offsets(kSilent, 2), {}, false), 0);
  ASSERT_EQ(consumer->CommitFeeds(first, Offsets{2}, {}, false, outcome), 0);
  EXPECT_TRUE(Eventually([&] { return outcome->err == 0; }));
  // An unanswered request keeps its thread, so fewer than 30 of the 60 may have been sent.
  EXPECT_LT(numAsked() - before, kSilent / 2u);  // each with a thread
  server.Heal();
  EndSilence();
}

TEST_F(Commit, NoAutomaticCallbackRunsOnAfterClose) {
  config.SetAutoCommitEnabled(true);
  config.SetAutoCommitIntervalMillis(0);
  std::atomic<int> begun = 0, ended = 0;
  outcome->then = [&] {
    if (++begun == 1) std::this_thread::sleep_for(std::chrono::milliseconds(200));
    ++ended;
  };
  const Consumer consumer = Open(outcome);
  // Nothing was read or subscribed, but an automatic pass calls back even with no entries.
  ASSERT_TRUE(Eventually([&] { return begun > 0; }));
  consumer->Close(kLongMs);
  // Had Close returned during the first callback's sleep, `begun` would be ahead of `ended`.
  EXPECT_EQ(ended, begun);
}

}  // namespace
}  // namespace kivo::fs::test
