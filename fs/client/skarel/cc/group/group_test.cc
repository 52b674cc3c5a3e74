/*
 * Runs consumers against a simulated cluster and checks which partitions each one holds and at
 * which offset it goes on when members come, leave, are expelled or get late answers, or when
 * topics, streams and servers change. Faults and hooks on the cluster's procedures set the order
 * of events. Requests and heartbeats run in the background, so the tests wait for them with
 * Eventually. What the answers change is applied by polls, unless callbacks are asynchronous, so a
 * new assignment is awaited with PollUntil.
 */
#include "fs/client/skarel/cc/group/group_member.h"
#include "fs/client/skarel/cc/listener/cursors.h"
#include "fs/client/skarel/cc/listener/test_consumer.h"
#include "fs/proto/diva.pb.h"
#include "testing/cluster/bare_user.h"

namespace kivo::fs::test {
namespace {

class Group : public ConsumerTest {
 protected:
  Group() { config.SetGroupId("g"); }

  // Waits for exactly this number of partitions, and with 0 for the loss of all. It has to poll,
  // since a revocation or an assignment that has arrived may wait for a poll to apply it.
  static void PollUntilHeHas(ListenerImpl& consumer, size_t count) {
    PollUntil(consumer, [&](Polled&) { return NumAssigned(consumer) == count; });
  }
  // Counts distinct owners, so two partitions of one member count once, and 0 means that nobody in
  // the group holds any of the topic.
  size_t NumOwners() {
    std::set<std::string> owners;
    for (const auto& [id, owner] : streams.Owners(stream, "t", "g")) owners.insert(owner);
    return owners.size();
  }
  // Those of "away" and of "t" are in different containers from then on.
  void SplitCursors() {
    standin::Tables& tables = cluster.tables();
    tables.hooks.maySplit = nullptr;
    // "b" sorts between "away" and "t", so a split at its cursor key parts the two. If both halves
    // are still in one container, one of them is moved.
    const std::string key = CursorKey(SkarelTopicFeed("/s", "b", 0), 0, "");
    ASSERT_TRUE(tables.Split(stream, key));
    const auto cid = [&](int i) { return tables.TabletsOf(stream)[i].fid.cid; };
    if (cid(0) == cid(1)) tables.MoveTablet(stream, key);
  }
  void MoveAll(int server) {
    std::vector<uint32_t> cids;
    {
      // The ids are copied under the cluster's lock, which ends with the braces. The moves then
      // neither run under it nor touch the map while it is walked.
      std::lock_guard lock(cluster.mutex);
      for (const auto& [cid, container] : cluster.containers) cids.push_back(cid);
    }
    for (const uint32_t cid : cids) cluster.MoveContainer(cid, {server});
  }
  void SilenceCursorsOfAway() {
    const auto silence = [this](standin::Call& call) {
      // Reads that do not mention a cursor of "away" are answered as usual. The fault stays in
      // force until it is lifted, so repeated reads are silent too.
      if (call.request.message.find("ctaway") == std::string::npos) return;
      call.delivery.silent = true;
      ++numSilent;
    };
    cluster.Inject(kTableServers, GetProc, {0, silence}, cluster.kAlways);
  }
  // Returns what sends the answer.
  std::function<void()> RefreshWithoutAnswer(ListenerImpl& consumer) {
    std::function<void()> answer;
    std::atomic<bool> isHeld = false;
    const auto hold = [&](standin::Call& call) {
      // The answer is stored before isHeld is set, because the waiting thread returns it as soon
      // as it sees the flag. That wait also keeps the locals alive which the hook refers to.
      answer = call.Hold(std::chrono::minutes(1), [](standin::Call&) {});
      isHeld = true;
    };
    cluster.Inject(kStreamServers, ListenerSubscriptionProc, {0, hold});
    consumer.RefreshTopicSubscriptions();
    EXPECT_TRUE(Eventually([&] { return isHeld.load(); }));
    return answer;
  }
  std::atomic<int> numSilent = 0;
};

TEST_F(Group, SharesATopicAndIsListed) {
  streams.Configure(
      [](auto& settings) { settings.refuseUnknownMembers = settings.emptyUnsubscriptions = true; });
  config.SetClientId("a");
  const Consumer a = Subscribed();
  PollUntilHeHas(*a, 2);
  // The first rebalance reports an empty revocation before it reports the two partitions.
  EXPECT_EQ(TakeEvents(), (Texts{"-", "+t0t1"}));

  // The first three acknowledgements fail. One that fails stays due and is sent again after a
  // later heartbeat, so the handover below is delayed but not lost.
  cluster.Inject(kStreamServers, ListenerSubscrUpdateAckProc, Fault::Status(EIO), 3);
  config.SetClientId("b");
  const Consumer b = Subscribed();
  // Both have to be polled: the first member gives up its partition in a poll of its own, and the
  // second can be dealt it after that.
  PollUntil(*b, [&](Polled& polled) { return polled.Poll(*a), NumAssigned(*b) == 1; });
  EXPECT_EQ(NumAssigned(*a), 1u);
  EXPECT_EQ(a->CommitAll(true), 0);

  uint32_t numGroups;
  std::vector<AssignInfo> listed;
  ASSERT_EQ(b->GetConsumerGroupListFromStream("/s", nullptr, -1, &numGroups, &listed), 0);
  ASSERT_EQ(std::tuple(numGroups, listed.size()), std::tuple(1u, 1u));
  EXPECT_EQ(std::tie(listed[0].topic, listed[0].groupId, listed[0].err), std::tuple("t", "g", 0));
  EXPECT_EQ(std::set(listed[0].listeners.begin(), listed[0].listeners.end()),
            (std::set<std::string>{"a", "b"}));
  // The order counts here, unlike that of the listeners: partition 0 in one list, partition 1 in
  // the other.
  EXPECT_EQ(listed[0].listenerAssignment, (std::vector<std::vector<int32_t>>{{0}, {1}}));
  ASSERT_EQ(b->GetConsumerGroupListFromStream("/s", "other", -1, &numGroups, &listed), 0);
  EXPECT_TRUE(listed.empty());

  ASSERT_EQ(a->Unsubscribe(), 0);  // and nobody polls for it
  EXPECT_EQ(NumAssigned(*a), 0u);
  PollUntilHeHas(*b, 2);
  // An unsubscription is tried up to three times, after pauses of 0, 100 and 400 ms. Two failures
  // therefore leave the third try to get through.
  cluster.Inject(kStreamServers, ListenerSubscriptionProc, Fault::Status(EIO), 2);
  b->Close(kLongMs);  // and nobody polls for it
  EXPECT_EQ(NumOwners(), 0u);
  EXPECT_EQ(events.back(), "-t0t1");
}

TEST_F(Group, ATopicThatIsMadeAgainIsReadFromItsStart) {
  // With "latest" the five messages from before the subscription are skipped, so the first one
  // read has offset 5.
  ASSERT_EQ(config.SetAutoOffsetReset("latest"), 0);
  Append(0, 5);
  const Consumer consumer = Subscribed();
  PollUntilHeHas(*consumer, 2);
  Append(0, 1);
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Range(5, 6));
  streams.DeleteTopic(stream, "t");
  PollUntilHeHas(*consumer, 0);
  streams.SetTopic(stream, "t", 2);
  // These are written before the consumer has been dealt the new topic. By "latest" it would start
  // at 2 and miss both, but a topic made again is read from 0.
  Append(0, 2);
  EXPECT_EQ(Read(*consumer, 2).offsets(0), Range(0, 2));
}

// The new one's server deals the same partitions, with the same number.
TEST_F(Group, AStreamThatIsMadeAgainIsReadWhateverCallHasMissedIt) {
  ListenerImpl::heartbeatPeriod = std::chrono::milliseconds(200);  // they notice it as well
  const Consumer consumer = Subscribed();
  Append(0, 1);
  Read(*consumer, 1);
  // The path stays the same but the identity is new. The member is reassigned because the helpers
  // that append or look up cursors go by it.
  stream = streams.AddStream("/s");
  streams.SetTopic(stream, "t", 2);
  (void)consumer->FeedCount("/s:t");  // it closes the old one, if no heartbeat has
  Append(1, 2);
  EXPECT_EQ(Read(*consumer, 2).offsets(1), Range(0, 2));

  // Once the stream is gone for good, the count turns into an error and a poll takes the
  // partitions away.
  ASSERT_EQ(standin::BareUser(&cluster).Unlink(standin::BareUser::root(), "s"), 0);
  EXPECT_LT(consumer->FeedCount("/s:t"), 0);
  PollUntilHeHas(*consumer, 0);
}

// The new one's numbers begin again, when an assignment of the old one still waits for a poll, and
// another is on its way.
TEST_F(Group, AStreamThatIsMadeAgainOutdoesWhatTheOldOneHasDealt) {
  const Consumer consumer = Subscribed();
  PollUntilHeHas(*consumer, 2);
  // Puts the old stream's number far above those that the new one starts with. Compared with each
  // other, the new assignment would look outdated, which is why OfferUpdate compares numbers under
  // one topicuniq alone.
  streams.SetCursor(At(0), "g", {.assignment = 100});
  std::atomic<bool> isOnItsWay = false;
  // The flag goes up when the server handles the request, half a second before the answer arrives.
  // The stream can so be replaced in between, and the answer belongs to a stream that is no longer
  // the current one.
  const auto answerLate = [&](standin::Call& call) {
    call.delivery.delay = std::chrono::milliseconds(500);
    isOnItsWay = true;
  };
  cluster.Inject(kStreamServers, ListenerSubscriptionProc, {0, answerLate});
  streams.SetTopic(stream, "t", 1);
  consumer->RefreshTopicSubscriptions();
  ASSERT_TRUE(Eventually([&] { return isOnItsWay.load(); }));
  stream = streams.AddStream("/s");
  streams.SetTopic(stream, "t", 2);
  // The old topic has been set to one partition and the new one has two, so a count of 2 shows
  // that the new stream is the one being seen.
  ASSERT_TRUE(Eventually([&] { return consumer->FeedCount("/s:t") == 2; }));
  Append(1, 1);
  Read(*consumer, 1);
}

// A topic that was missing is asked for before a heartbeat notices.
TEST_F(Group, AStreamThatIsMadeAgainHearsOfAllTopics) {
  // Three seconds between heartbeats leave time for FeedCount and the scan to find the new stream
  // first.
  ListenerImpl::heartbeatPeriod = std::chrono::seconds(3);
  const Consumer consumer = Subscribed({"/s:t", "/s:u"});
  PollUntilHeHas(*consumer, 2);
  ASSERT_TRUE(Eventually([&] { return streams.parked(stream) == 2; }));
  stream = streams.AddStream("/s");
  for (const char* topic : {"t", "u"}) streams.SetTopic(stream, topic, 2);
  (void)consumer->FeedCount("/s:t");
  consumer->ScanUnknownTopics();
  Append(1, 1);
  Read(*consumer, 1);
}

// It has read that there is no such topic, which the group's server knows better by now.
TEST_F(Group, ALateLookUpTakesNoPartitionAway) {
  const Consumer consumer = Subscribed({"/s:u"});
  Polled().Poll(*consumer, 0);
  std::atomic<bool> hasRead = false;
  const auto answerLate = [&](standin::Call& call) {
    // The read is handled before "u" exists, but its answer comes half a second later, when the
    // topic has been made and dealt.
    call.delivery.delay = std::chrono::milliseconds(500);
    hasRead = true;
  };
  cluster.Inject(kTableServers, GetProc, {0, answerLate});
  std::jthread scan([&] { consumer->ScanUnknownTopics(); });
  ASSERT_TRUE(Eventually([&] { return hasRead.load(); }));
  streams.SetTopic(stream, "u", 1);
  consumer->RefreshTopicSubscriptions();
  PollUntilHeHas(*consumer, 1);
  // The scan ends after its late answer has been taken in, so the check below sees what that
  // answer has done.
  scan.join();
  EXPECT_EQ(NumAssigned(*consumer), 1u);
}

// Heartbeats have dealt the topic by then, which was missing or another one when the group's server
// answered.
TEST_F(Group, ALateAnswerTakesNoPartitionAway) {
  const Consumer consumer = Subscribed({"/s:u"});
  ASSERT_TRUE(Eventually([&] { return cluster.calls(kStreamServers, ListenerHeartbeatProc) > 0; }));
  // In the first round the held answer knows no topic "u". In the second it describes the one with
  // a single partition, which is then deleted and made again with two.
  for (const size_t count : {1, 2}) {
    const auto answer = RefreshWithoutAnswer(*consumer);
    streams.DeleteTopic(stream, "u");
    PollUntilHeHas(*consumer, 0);
    streams.SetTopic(stream, "u", count);
    PollUntilHeHas(*consumer, count);
    answer();
    // Goes on polling for half a second after the answer, because a wrong update would wait for a
    // poll and an immediate check would miss it.
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
    PollUntil(*consumer, [&](Polled&) { return std::chrono::steady_clock::now() > end; });
    EXPECT_EQ(NumAssigned(*consumer), count);
  }
}

// The member that gives one back polls no more for a while.
TEST_F(Group, ALateAnswerKeepsNoPartitionFromOthers) {
  const Consumer consumer = Subscribed();
  PollUntilHeHas(*consumer, 2);
  const auto answer = RefreshWithoutAnswer(*consumer);
  const Consumer other = Subscribed();
  PollUntilHeHas(*consumer, 1);
  // A stream's requests go one after the other, so the acknowledgement of the revocation waits
  // behind the held one until now. The answer still speaks of both partitions and must not put
  // that acknowledgement off.
  answer();
  PollUntilHeHas(*other, 1);
}

// The late answer is applied together with what the callback is about.
TEST_F(Group, ALongCallbackForOneTopicKeepsNoPartitionOfAnotherFromOthers) {
  streams.SetTopic(stream, "u", 2);
  std::atomic<bool> isWorking = false, isDone = false;
  // Blocks in the revocation of a partition of "u" until isDone is set. Assignments and
  // revocations of "t" pass at once.
  const auto work = std::make_shared<OnRebalance>([&](bool isAssigned, FeedList feeds) {
    if (isAssigned || feeds.empty() || feeds[0]->topicName() != "u") return;
    isWorking = true;
    isDone.wait(false);
  });
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeTopics(std::vector<StringRef>{"/s:t", "/s:u"}, work), 0);
  PollUntilHeHas(*consumer, 4);
  const auto answer = RefreshWithoutAnswer(*consumer);
  const Consumer other = Subscribed();
  // Of two partitions each of "t" and "u", one of "t" is given back. Its acknowledgement cannot
  // leave yet, as the refresh is still without an answer.
  PollUntilHeHas(*consumer, 3);
  const Consumer third = Subscribed({"/s:u"});
  ASSERT_TRUE(Eventually([&] { return consumer->group().HasWorkForPoll(); }));

  std::atomic<bool> hasFailed = false;
  // The fault fails the acknowledgements of all members, but the flag goes up for this one's
  // alone, known by its id in the message. The partition of "t" thus stays unacknowledged until
  // the callback is running.
  const auto fail = [&, id = consumer->group().listenerId()](standin::Call& call) {
    if (call.request.message.find(id) != std::string::npos) hasFailed = true;
  };
  cluster.Inject(kStreamServers, ListenerSubscrUpdateAckProc, {EIO, fail}, cluster.kAlways);
  answer();
  ASSERT_TRUE(Eventually([&] { return hasFailed.load(); }));
  // Needs a thread of its own, because this poll does not return while the callback blocks.
  std::jthread poll([&] { PollUntil(*consumer, [&](Polled&) { return isWorking.load(); }); });
  ASSERT_TRUE(Eventually([&] { return isWorking.load(); }));
  cluster.Heal();
  // The other member gets its partition of "t" while the callback for "u" is still blocked, so the
  // acknowledgement for "t" does not wait for that callback.
  EXPECT_TRUE(Eventually([&] { return Polled().Poll(*other), NumAssigned(*other) == 1; }));
  // The callback has to be released before the join, or the polling thread would not end.
  isDone = true;
  isDone.notify_all();
  poll.join();
  consumer->Close(kLongMs);
}

TEST_F(Group, WhatIsSentOnceAPartitionIsListedIsNotBeforeItsLatest) {
  UseAsyncCallbacks();
  ASSERT_EQ(config.SetAutoOffsetReset("latest"), 0);
  // In the second round the question for a partition's end fails until the faults are lifted, by
  // which time a newer message is there.
  for (const int status : {0, EIO}) {  // that questions for the end get
    Append(0, 1);
    clock.Advance(std::chrono::minutes(10));
    cluster.Inject(kStreamServers, TopicFeedStatProc, Fault::Status(status), cluster.kAlways);
    // A group of its own for each round, so that no cursor from the first decides where the second
    // starts.
    config.SetGroupId("g" + std::to_string(status));
    const Consumer consumer = Subscribed();
    PollUntilHeHas(*consumer, 2);
    // Round one has offset 0 before the subscription and 1 after the listing, round two 2 and 3.
    // Reading has to start at 1 and at 3, even if the end can be asked for only after the message
    // was written.
    const int64_t first = Append(0, 1);
    cluster.Heal();
    EXPECT_EQ(Read(*consumer, 1).offsets(0), Range(first, first + 1));
  }
}

// Polls go on, and a close without anything to commit ends.
TEST_F(Group, WaitsForNoServerThatIsSilent) {
  const Consumer consumer = Subscribed();
  PollUntilHeHas(*consumer, 2);
  for (const int procedure : {ListenerSubscriptionProc, ListenerSubscrUpdateAckProc}) {
    cluster.Inject(kStreamServers, procedure, Fault::Deliver({.silent = true}), cluster.kAlways);
  }
  const auto start = std::chrono::steady_clock::now();
  consumer->RefreshTopicSubscriptions();
  const Consumer other = Subscribed();
  for (const int id : {0, 1}) Append(id, 1);  // the other may be dealt one of them
  Read(*consumer, 1);
  Polled().Poll(*other, 50);
  EXPECT_EQ(other->Unsubscribe(), 0);
  consumer->Close(kLongMs);
  // Bounds the whole sequence of refresh, subscription, polls, unsubscription and close, although
  // neither kind of request gets an answer.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(8));
  cluster.Heal();
  // Lifting the fault does not answer the requests that were already swallowed. Closing the
  // connections ends them.
  for (int i = 0; i < 2; ++i) cluster.server(i).CloseConnections();
}

TEST_F(Group, StartsAPartitionWhileTheCursorsOfOtherTopicsHaveNoAnswer) {
  std::vector<std::string> names;
  // Each name is kept in full, such as "/s:away7", for the subscription, while the topic is made
  // under what follows the first three characters, "away7". The references to the names are taken
  // after the loop, when the vector no longer grows.
  for (int i = 0; i < 20; ++i)
    streams.SetTopic(stream, names.emplace_back("/s:away" + std::to_string(i)).substr(3), 1);
  Append(0, 3);
  // With the cursors of "t" in another container, their read need not share the fate of the silent
  // one.
  SplitCursors();
  SilenceCursorsOfAway();
  std::vector<StringRef> topics(names.begin(), names.end());
  topics.push_back("/s:t");
  const Consumer consumer = Subscribed(topics);
  Read(*consumer, 3);
  EXPECT_EQ(numSilent, 1);  // and takes one thread, whatever the number of topics
  EndSilence();
}

TEST_F(Group, HandsAPartitionOverWhileACommitForAnotherStreamHasNoAnswer) {
  streams.SetTopic(streams.AddStream("/r"), "away", 1);
  Append(0, 3);
  const Consumer a = Subscribed({"/r:away", "/s:t"});
  // Three partitions: the one of "away" and both of "t".
  PollUntilHeHas(*a, 3);
  SilenceCommitsFor("away");
  const SkarelTopicFeed away("/r", "away", 0), *const silent[] = {&away};
  // Does not wait for the result, which cannot come yet. The commit stays under way while the
  // partition of "t" changes hands.
  ASSERT_EQ(a->CommitFeeds(silent, Offsets{1}, {}, false), 0);
  EXPECT_EQ(a->CommitFeeds(first, Offsets{1}, {}, true), 0);
  const Consumer b = Subscribed();
  // Before it acknowledges a revocation, a member waits for the commits of that stream alone, so
  // the open one for "/r" does not hold this up.
  PollUntil(*b, [&](Polled& polled) { return polled.Poll(*a), NumAssigned(*b) == 1; });
  EndSilence();
}

TEST_F(Group, AWakeupLosesNoSubscription) {
  const Consumer consumer = Subscribed();
  consumer->Wakeup();
  ListenerResultSet set(config);
  // The poll is interrupted at a moment when the assignment may already be waiting. Later polls
  // still have to deliver it.
  EXPECT_EQ(consumer->Poll(&set, 0), EINTR);
  PollUntilHeHas(*consumer, 2);
}

TEST_F(Group, AnExpelledMemberCannotUndoACommitOfHisSuccessor) {
  Append(0, 3);
  Append(1, 3);
  const Consumer expelled = Open();
  std::vector<int> results;
  // Commits offset 1 for whatever is being taken away. If this got through after the successor's
  // commit of 3, the group would read two messages of each partition again.
  const auto commit = std::make_shared<OnRebalance>([&](bool isAssigned, FeedList feeds) {
    if (isAssigned || feeds.empty()) return;
    results.push_back(expelled->CommitFeeds(feeds, Offsets(feeds.size(), 1), {}, true));
  });
  ASSERT_EQ(expelled->SubscribeTopics(std::vector<StringRef>{"/s:t"}, commit), 0);
  Read(*expelled, 6);
  // Without answers, for a member that is refused joins again, and may get its partitions back.
  cluster.Inject(kStreamServers, ListenerHeartbeatProc, Fault::Ignore(), cluster.kAlways);
  streams.Configure([](auto& settings) { settings.memberTimeout = std::chrono::milliseconds(1); });
  const Consumer successor = Subscribed();
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  Read(*successor, 6);
  streams.Configure([](auto& settings) { settings.memberTimeout = std::chrono::minutes(1); });
  successor->RefreshTopicSubscriptions();  // this one may have been expelled too
  // A cursor may not exist yet, so it is tested before its offset is compared.
  const auto isCommitted = [&](int id) {
    const auto cursor = streams.Cursor(At(id), "g");
    return cursor && cursor->offset == 3;
  };
  // Repeats the commit, since the successor may itself have been expelled and has to be dealt its
  // partitions again before one is accepted for both.
  PollUntil(*successor, [&](Polled&) {
    return successor->CommitAll(true) == 0 && isCommitted(0) && isCommitted(1);
  });
  // With heartbeats answered again, the expelled member learns of its state, and its next polls
  // run the revocation callback.
  cluster.Heal();

  PollUntil(*expelled, [&](Polled& polled) { return polled.Poll(*successor), !results.empty(); });
  // The late commit is refused and both cursors stay at 3.
  EXPECT_EQ(results.at(0), ECANCELED);
  for (const int id : {0, 1}) EXPECT_EQ(streams.Cursor(At(id), "g")->offset, 3);
  expelled->Close(kLongMs);
}

TEST_F(Group, AMemberThatComesBackGoesOnBehindWhatOthersHaveCommitted) {
  Append(0, 3);
  Append(1, 3);
  const Consumer consumer = Subscribed();
  Read(*consumer, 6);
  // Acts as another member's commit: further on than the 3 messages read here, and under a far
  // higher assignment number.
  streams.SetCursor(At(0), "g", {.offset = 5, .assignment = 1000});
  streams.Configure([](auto& settings) { settings.memberTimeout = std::chrono::milliseconds(1); });
  const auto discoveries = [&] { return cluster.calls(kStreamServers, ListenerSubscriptionProc); };
  const uint64_t before = discoveries();
  // A new request after the timeout was shortened shows that the member has noticed its expulsion.
  // The long timeout is then restored, so that it can stay.
  ASSERT_TRUE(Eventually([&] { return discoveries() > before; }));
  streams.Configure([](auto& settings) { settings.memberTimeout = std::chrono::minutes(1); });
  PollUntil(*consumer, [&](Polled&) { return consumer->CommitAll(true) == 0; });
  // The member had read up to 3. Committing that would move the group back from 5.
  EXPECT_EQ(streams.Cursor(At(0), "g")->offset, 5);

  Append(0, 4);
  Append(1, 1);
  // Partition 0 now has offsets 3 to 6, of which 5 and 6 lie behind the other's commit. Partition
  // 1 has one new message at 3. That makes three in all.
  Polled polled = Read(*consumer, 3);
  EXPECT_EQ(polled.offsets(0), Range(5, 7));
  EXPECT_EQ(polled.offsets(1), Range(3, 4));
}

// The others may commit until the group deals it their partitions.
TEST_F(Group, AMemberThatComesBackMissesNoCommitOfThatMoment) {
  Append(0, 3);
  Append(1, 3);
  const Consumer consumer = Subscribed();
  Read(*consumer, 6);
  // Commits partition 1 alone. Partition 0 keeps its reading uncommitted, and the cursor of
  // partition 1 reveals the assignment number now in use.
  ASSERT_EQ(consumer->CommitFeeds({both + 1, 1}, Offsets{3}, {}, true), 0);
  // One above the member's own number, the smallest that still counts as a later assignment.
  const int64_t others = streams.Cursor(At(1), "g")->assignment + 1;
  std::atomic<bool> isBack = false;
  // Runs while the server handles the returning member's request, so the commit of 5 falls after
  // anything the member read before asking. Cursors looked at that early would miss it.
  const auto commit = [&](standin::Call&) {
    streams.Configure([](auto& settings) { settings.memberTimeout = std::chrono::minutes(1); });
    streams.SetCursor(At(0), "g", {.offset = 5, .assignment = others});
    isBack = true;
  };
  cluster.Inject(kStreamServers, ListenerSubscriptionProc, {0, commit});
  streams.Configure([](auto& settings) { settings.memberTimeout = std::chrono::milliseconds(1); });
  ASSERT_TRUE(Eventually([&] { return isBack.load(); }));
  PollUntil(*consumer, [&](Polled&) { return consumer->CommitAll(true) == 0; });
  EXPECT_EQ(streams.Cursor(At(0), "g")->offset, 5);
}

// The refresh is there before a heartbeat learns that the member was expelled.
TEST_F(Group, AMemberThatARefreshBringsBackUndoesNoCommit) {
  Append(0, 3);
  Append(1, 3);
  const Consumer consumer = Subscribed();
  Read(*consumer, 6);
  ASSERT_EQ(consumer->CommitFeeds({both + 1, 1}, Offsets{3}, {}, true), 0);
  const int64_t others = streams.Cursor(At(1), "g")->assignment + 1;
  cluster.Inject(kStreamServers, ListenerHeartbeatProc, Fault::Ignore(), cluster.kAlways);
  streams.Configure([](auto& settings) { settings.memberTimeout = std::chrono::milliseconds(1); });
  // Longer than the timeout of 1 ms. As its heartbeats are ignored, the member is not told of an
  // expulsion.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  streams.SetCursor(At(0), "g", {.offset = 5, .assignment = others});
  std::atomic<bool> isBack = false;
  // Restores the long timeout as soon as the refresh arrives, so that the member is not expelled
  // again before it commits.
  const auto keep = [&](standin::Call&) {
    streams.Configure([](auto& settings) { settings.memberTimeout = std::chrono::minutes(1); });
    isBack = true;
  };
  cluster.Inject(kStreamServers, ListenerSubscriptionProc, {0, keep});
  consumer->RefreshTopicSubscriptions();
  ASSERT_TRUE(Eventually([&] { return isBack.load(); }));
  PollUntil(*consumer, [&](Polled&) { return consumer->CommitAll(true) == 0; });
  // The refresh brought the member back with offset 3 in hand, and the commit of 5 has to survive
  // its CommitAll.
  EXPECT_EQ(streams.Cursor(At(0), "g")->offset, 5);
}

TEST_F(Group, AMemberThatComesBackWaitsForNoSilentCursorAndLosesNoMessage) {
  ASSERT_EQ(config.SetAutoOffsetReset("latest"), 0);
  streams.SetTopic(stream, "away", 4);
  const standin::Partition overtaken{stream, "away", 2}, uncommitted{stream, "away", 3};
  const auto append = [&](const standin::Partition& partition, int count) {
    streams.Append(partition, std::vector(count, StreamMessage{.value = "v"}));
  };
  SplitCursors();
  // Two messages from before the subscription, so with "latest" this partition starts at offset 2.
  append(uncommitted, 2);  // before its "latest"
  const Consumer consumer = Subscribed({"/s:away", "/s:t"});
  PollUntilHeHas(*consumer, 6);
  Append(0, 3);
  append(overtaken, 3);
  append(uncommitted, 3);
  Read(*consumer, 9);

  SilenceCursorsOfAway();
  // Another member's commit at 5, while this one has read up to 3. The cursor cannot be read for
  // now, so the member has no way to know.
  streams.SetCursor(overtaken, "g", {.offset = 5, .assignment = 1000});
  streams.Configure([](auto& settings) { settings.memberTimeout = std::chrono::milliseconds(1); });
  // A silent read shows that the look at the cursors has begun. The timeout can then go back, so
  // that the member stays in the group.
  ASSERT_TRUE(Eventually([&] { return numSilent > 0; }));
  streams.Configure([](auto& settings) { settings.memberTimeout = std::chrono::minutes(1); });
  events.clear();
  PollUntil(*consumer, [&](Polled&) { return !events.empty(); });
  Append(0, 1);
  // "t" goes on at 3 while the cursors of "away" are still without an answer.
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Range(3, 4));

  append(overtaken, 3);
  EndSilence();
  // The overtaken partition has offsets 3 to 5 and goes on at the other's commit, which leaves 5.
  // The uncommitted one is read again from its start at 2, offsets 2 to 4, and not from "latest",
  // which would skip them. Together that is four.
  Polled polled = Read(*consumer, 4);
  EXPECT_EQ(polled.offsets(2), Range(5, 6));
  EXPECT_EQ(polled.offsets(3), Range(2, 5));
  EXPECT_EQ(consumer->CommitAll(true), 0);
  EXPECT_EQ(streams.Cursor(overtaken, "g")->offset, 6);
}

TEST_F(Group, AMemberThatWasNotExpelledKeepsItsPartitionWhateverCursorsAreSilent) {
  streams.SetTopic(stream, "away", 2);
  const auto append = [&] {
    for (const int id : {0, 1}) streams.Append({stream, "away", id}, {StreamMessage{.value = "v"}});
  };
  append();
  const Consumer consumer = Subscribed({"/s:away"});
  Read(*consumer, 2);
  const Consumer other = Subscribed({"/s:away"});
  PollUntil(*consumer, [&](Polled& polled) {
    return polled.Poll(*other), NumAssigned(*consumer) == 1 && NumAssigned(*other) == 1;
  });

  const auto beats = [&] { return cluster.calls(kStreamServers, ListenerHeartbeatProc); };
  const auto discoveries = [&] { return cluster.calls(kStreamServers, ListenerSubscriptionProc); };
  const uint64_t before = discoveries(), beatsBefore = beats();
  // The server answers eight heartbeats with ENOENT though it has expelled nobody. The members ask
  // anew and should find their assignments unchanged.
  cluster.Inject(kStreamServers, ListenerHeartbeatProc, Fault::Status(ENOENT), 8);
  // Each member has had the last such answer once it sends on, and then that of its discovery.
  ASSERT_TRUE(Eventually([&] { return beats() >= beatsBefore + 16 && discoveries() > before; }));
  PollUntil(*consumer, [&](Polled& polled) {
    return polled.Poll(*other), !consumer->group().IsSubscribing();
  });
  // From here on the cursor of a newly dealt partition cannot be read, so the consumer has no
  // starting point for the one it takes over.
  SilenceCursorsOfAway();
  other->Close(kLongMs);
  PollUntil(*consumer, [&](Polled&) { return NumAssigned(*consumer) == 2; });
  append();
  Polled polled = Read(*consumer, 1);
  // Both partitions have a new message at offset 1, but just one arrives: that of the partition
  // the consumer has held throughout, whose position it knows.
  EXPECT_EQ(polled.offsets(0).size() + polled.offsets(1).size(), 1u);
  EXPECT_TRUE(polled.offsets(0) == Range(1, 2) || polled.offsets(1) == Range(1, 2));
  EndSilence();
}

TEST_F(Group, HeartbeatsGoOnDuringACallbackAndFollowTheTablet) {
  UseAsyncCallbacks();
  const Consumer consumer = Open();
  // Shared with the hook, which stays installed after the callback has returned and may still
  // count heartbeats.
  const auto heard = std::make_shared<std::atomic<int>>(0);
  std::atomic<bool> isDone = false;
  const auto slow = std::make_shared<OnRebalance>([&](bool isAssigned, FeedList) {
    // One assignment is enough. Later ones must not move the tablet again.
    if (!isAssigned || isDone) return;
    cluster.tables().MoveTablet(stream, "");
    const standin::Fid tablet = cluster.tables().TabletsOf(stream).front().fid;
    const auto count = [heard, tablet](standin::Call& call) {
      HeartbeatRequest request;
      *heard += request.ParseFromString(call.request.message) &&
                tablet.cinum == request.streamfids(0).cinum() &&
                tablet.cid == request.streamfids(0).cid();
    };
    cluster.Inject(kStreamServers, ListenerHeartbeatProc, {0, count}, cluster.kAlways);
    // Waits inside the callback for more than three heartbeats that name the tablet's new place.
    // They have to be sent while the callback still runs.
    EXPECT_TRUE(Eventually([&] { return *heard > 3; }));
    isDone = true;
  });
  ASSERT_EQ(consumer->SubscribeTopics(std::vector<StringRef>{"/s:t"}, slow), 0);
  Polled().Poll(*consumer, 0);  // waits for the subscription
  EXPECT_TRUE(isDone);
  consumer->Close(kLongMs);
}

TEST_F(Group, AHeartbeatWithoutAnAnswerIsSoonFollowedByTheNext) {
  const Consumer consumer = Subscribed();
  PollUntilHeHas(*consumer, 2);
  std::atomic<bool> isIgnored = false;
  Fault ignore = Fault::Ignore();
  // Wraps the fault's own hook, which is copied first because the assignment replaces it. The flag
  // then tells when a heartbeat was really swallowed.
  ignore.after = [&, silence = ignore.after](standin::Call& call) {
    silence(call);
    isIgnored = true;
  };
  cluster.Inject(kStreamServers, ListenerHeartbeatProc, ignore);
  ASSERT_TRUE(Eventually([&] { return isIgnored.load(); }));
  // Counted after the loss, so a higher number means a further heartbeat and not the ignored one.
  const uint64_t before = cluster.calls(kStreamServers, ListenerHeartbeatProc);
  EXPECT_TRUE(
      Eventually([&] { return cluster.calls(kStreamServers, ListenerHeartbeatProc) > before; }));
}

// Their tablets stay what they were, so nobody needs to ask the silent server for them.
TEST_F(Group, HeartbeatsFollowTheStreamsToAnotherServerWhileTheLastOneIsSilent) {
  constexpr int kStreams = 50;
  // Puts all containers on one server, so that freezing it hits the heartbeats of all 50 streams
  // at once.
  MoveAll(0);
  std::deque<std::string> names;
  for (int i = 0; i < kStreams; ++i) {
    const std::string path = "/s" + std::to_string(i);
    const standin::Fid added = streams.AddStream(path);
    streams.SetTopic(added, "t", 1);
    cluster.tables().MoveTablet(added, "");  // into another container than the stream's file
    names.push_back(path + ":t");
  }
  const Consumer consumer = Subscribed(std::vector<StringRef>(names.begin(), names.end()));
  PollUntilHeHas(*consumer, kStreams);

  cluster.server(0).Freeze();
  MoveAll(1);
  const auto questions = [&] { return cluster.calls(DivaProgramId, diva::ContainerLookupProc); };
  const uint64_t before = questions();
  // Waits until the newest heartbeat at the second server names all 50 streams, since they may
  // move over in several steps.
  EXPECT_TRUE(Eventually([&] {
    const auto heard =
        cluster.server(1).requests<HeartbeatRequest>(kStreamServers, ListenerHeartbeatProc);
    return !heard.empty() && heard.back().streamfids_size() == kStreams;
  }));
  // Fewer than 25 questions for 50 streams, so the place is not asked for stream by stream.
  EXPECT_LT(questions() - before, kStreams / 2u);  // once for each container
  cluster.server(0).Thaw();
}

// What it has asked the last server may stay without an answer for minutes.
TEST_F(Group, AMemberTellsItsNextServerWhatTheLastOneKeeps) {
  MoveAll(0);
  const Consumer consumer = Subscribed();
  PollUntilHeHas(*consumer, 2);
  standin::ScriptedPeer &last = cluster.server(0), &next = cluster.server(1);
  const auto requests = [](const standin::ScriptedPeer& server) {
    return server.calls(kStreamServers, ListenerSubscriptionProc);
  };
  const uint64_t before = requests(last);
  last.Inject(kStreamServers, ListenerSubscriptionProc, Fault::Ignore(), cluster.kAlways);
  consumer->RefreshTopicSubscriptions();
  ASSERT_TRUE(Eventually([&] { return requests(last) > before; }));
  // Failing heartbeats make the member look for another server, while its request to this one is
  // still open.
  last.Inject(kStreamServers, ListenerHeartbeatProc, Fault::Status(EIO), cluster.kAlways);
  MoveAll(1);
  // The member does not wait for the old request to end before it asks the next server, which
  // otherwise would not know of it.
  EXPECT_TRUE(Eventually([&] { return requests(next) > 0; }));
  last.Heal();
  last.CloseConnections();
}

// Joins the group "joined" and joins again when told to. It has to be made with make_shared,
// because it hands a shared pointer to itself to the consumer.
struct Joiner final : JoinCallback, std::enable_shared_from_this<Joiner> {
  explicit Joiner(Consumer consumer) : consumer(std::move(consumer)) { desc.set_groupid("joined"); }
  void Join() {
    // A rejoin may come from a callback while the first join is still storing its member id. The
    // lock makes the second wait, so that it sends the id that it was given and counts as the same
    // member.
    std::lock_guard lock(mutex);
    const JoinGroupResponse reply = consumer->Join(desc, shared_from_this());
    EXPECT_EQ(reply.joinstatus(), STATUS_OK);
    desc.set_memberid(reply.memberid());
  }
  void OnJoin(const JoinGroupInfo& info) override { numMembers = info.members_size(); }
  void OnRejoin(const JoinGroupInfo&) override { Join(); }

  const Consumer consumer;
  std::mutex mutex;
  JoinGroupDesc desc;
  std::atomic<int> numMembers = 0;
};

TEST_F(Group, ThoseWhoJoinHearOfEachOther) {
  config.SetGroupId("");
  // With neither a group's stream nor a consumer stream set, there is no server to join at.
  EXPECT_EQ(Open()->Join({}, nullptr).joinstatus(), STREAM_UNAVAILABLE);
  config.SetConsumerStream("/s");
  const auto a = std::make_shared<Joiner>(Open()), b = std::make_shared<Joiner>(Open());
  a->Join();
  ASSERT_TRUE(Eventually([&] { return a->numMembers == 1; }));
  // Moves the tablet between the two joins. The first member has to follow it, or it would not
  // hear of the second.
  cluster.tables().MoveTablet(stream, "");
  b->Join();
  // Both see two members, so the first one was told to join again and did.
  EXPECT_TRUE(Eventually([&] { return a->numMembers == 2 && b->numMembers == 2; }));
}

}  // namespace
}  // namespace kivo::fs::test
