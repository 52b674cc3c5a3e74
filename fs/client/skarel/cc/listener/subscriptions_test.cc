#include "fs/client/skarel/cc/listener/test_consumer.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/clock/clock.h"
#include "testing/cluster/bare_user.h"

namespace kivo::fs::test {
namespace {

class Subscribe : public ConsumerTest {
 protected:
  static Texts Subscription(const ListenerImpl& consumer) {
    Texts topics;
    EXPECT_EQ(consumer.GetSubscriptionList(&topics), 0);
    return topics;
  }
};

TEST_F(Subscribe, FollowsATopicThroughItsLife) {
  // Four names go in and one topic comes out. The events show a single assignment, preceded by a
  // revocation of nothing.
  const Consumer consumer = Subscribed({"/s:t", "/kivo/standin/s:t", "/s:bad name", "s:t"});
  EXPECT_EQ(Subscription(*consumer), Texts{"/s:t"});
  EXPECT_EQ(TakeEvents(), (Texts{"-", "+t0t1"}));
  Append(0, 2);
  Read(*consumer, 2);

  streams.SetTopic(stream, "t", 3);
  consumer->RefreshTopicSubscriptions();
  // Growth from two partitions to three revokes nothing, and the assignment lists all three
  // partitions, not just t2.
  EXPECT_EQ(TakeEvents(), Texts{"+t0t1t2"});
  cluster.Inject(kTableServers, cluster.kAny, Fault::Status(EIO), cluster.kAlways);
  consumer->RefreshTopicSubscriptions();  // a row that can't be read says nothing
  cluster.Heal();
  EXPECT_EQ(TakeEvents(), Texts());
  // Two messages were read before the topic grew, so 2 means that neither the growth nor the
  // failed look moved the position.
  EXPECT_EQ(Position(*consumer, t0), 2);

  streams.DeleteTopic(stream, "t");
  consumer->RefreshTopicSubscriptions();
  streams.SetTopic(stream, "t", 1);
  Append(0, 1);
  consumer->ScanUnknownTopics();
  // The first look finds no topic and revokes all three partitions. The scan then finds the new
  // topic, which has one partition.
  EXPECT_EQ(TakeEvents(), (Texts{"-t0t1t2", "+t0"}));
  // The new topic starts at offset 0. Had the old position 2 been kept, its only message would
  // have been missed.
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Range(0, 1));

  // Unlike EIO above, a refusal takes the partitions away, and the next poll reports the error
  // under partition 0.
  cluster.Inject(kTableServers, cluster.kAny, Fault::Status(EACCES), cluster.kAlways);
  consumer->RefreshTopicSubscriptions();
  Polled polled;
  polled.Poll(*consumer);
  EXPECT_EQ(polled.errors[0], std::vector{EACCES});
  EXPECT_EQ(NumAssigned(*consumer), 0u);
}

TEST_F(Subscribe, LatestMissesNothingThatIsYoungerThanTheSubscription) {
  ASSERT_EQ(config.SetAutoOffsetReset("latest"), 0);
  const Consumer consumer = Subscribed({"/s:u"});
  // Appends to the newest partition before the consumer looks, so that "latest" taken at the time
  // of the look would give 1. The expected 0 shows that a partition made after the subscription is
  // read from its beginning.
  const auto makeAndFind = [&](int partitions) {
    streams.SetTopic(stream, "u", partitions);
    streams.Append({stream, "u", partitions - 1}, {StreamMessage{.value = "v"}});
    consumer->RefreshTopicSubscriptions();
    EXPECT_EQ(Position(*consumer, {"/s", "u", partitions - 1}), 0);
  };
  makeAndFind(1);  // it was awaited
  makeAndFind(2);  // it has grown
  streams.DeleteTopic(stream, "u");
  makeAndFind(1);  // it was made again between two looks

  // A consumer that was refused for a while goes on where it stopped.
  Read(*consumer, 1);
  // This fault is gone by the second refresh, which needs no Heal: the first one takes the
  // partition away, the second brings it back.
  cluster.Inject(kTableServers, GetProc, Fault::Status(EACCES));
  consumer->RefreshTopicSubscriptions();
  EXPECT_EQ(NumAssigned(*consumer), 0u);
  streams.Append({stream, "u", 0}, {StreamMessage{.value = "w"}});
  consumer->RefreshTopicSubscriptions();
  // Offset 0 was read before the refusal and "w" came at 1 during it. Starting anew at the
  // beginning would repeat 0, and starting at the end would skip 1.
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Range(1, 2));
}

TEST_F(Subscribe, LatestMissesNothingThatWasSentWhileAServerFailed) {
  ASSERT_EQ(config.SetAutoOffsetReset("latest"), 0);
  // Each case breaks another step of subscribing: the partition's state, the topic's row with an
  // I/O error, the same row with a refusal, and the path of the stream.
  const std::tuple<int, int, int> cases[] = {{kStreamServers, TopicFeedStatProc, EIO},
                                             {kTableServers, GetProc, EIO},
                                             {kTableServers, GetProc, EACCES},
                                             {standin::kFileServers, PathWalkPlusProc, EIO}};
  for (const auto& [program, procedure, status] : cases) {
    Append(0, 5);
    clock.Advance(std::chrono::minutes(10));  // the path is forgotten, too
    cluster.Inject(program, procedure, Fault::Status(status), cluster.kAlways);
    // The fault is in force while the consumer subscribes, and the two messages that count are
    // appended before it is lifted.
    const Consumer consumer = Subscribed();
    const int64_t first = Append(0, 2);
    cluster.Heal();
    consumer->ScanUnknownTopics();
    // In the first round offsets 0 to 4 are older than the subscription and `first` is 5, so
    // exactly 5 and 6 must come. The partition is kept between rounds, so the second one expects
    // 12 and 13.
    EXPECT_EQ(Read(*consumer, 2).offsets(0), Range(first, first + 2)) << procedure << ' ' << status;
  }
}

TEST_F(Subscribe, ASilentServerCostsOneWaitAndNoMessage) {
  ASSERT_EQ(config.SetAutoOffsetReset("latest"), 0);
  for (const char* topic : {"u", "v", "w"}) streams.SetTopic(stream, topic, 1);
  // Only "w" has a message from before the subscription, which "latest" must skip even though its
  // end can't be asked for at first.
  streams.Append({stream, "w", 0}, {StreamMessage{}});
  clock.Advance(std::chrono::minutes(10));
  cluster.Inject(kStreamServers, TopicFeedStatProc, Fault::Deliver({.silent = true}),
                 cluster.kAlways);
  const auto seconds = [] {  // for which AdvanceClock is of no account
    timespec now;
    clock_gettime(CLOCK_MONOTONIC_RAW, &now);
    return now.tv_sec;
  };
  const auto start = seconds();
  // It waits until a request is on its way and then moves the clock just once, so three waits in a
  // row, one for each topic, would not be covered by it.
  const std::jthread later([&] {
    EXPECT_TRUE(Eventually([&] { return cluster.calls(kStreamServers, TopicFeedStatProc) > 0; }));
    AdvanceClock(std::chrono::seconds(6));
  });
  const Consumer consumer = Subscribed({"/s:u", "/s:v", "/s:w"});
  // Measured on the raw clock, since the six seconds above are not really spent.
  EXPECT_LT(seconds() - start, 5);
  for (const char* topic : {"u", "v", "w"}) streams.Append({stream, topic, 0}, {StreamMessage{}});
  cluster.Heal();
  for (int i = 0; i < 2; ++i) cluster.server(i).CloseConnections();
  Read(*consumer, 3);
  // The three messages read are offset 0 of "u", offset 0 of "v" and offset 1 of "w", which leaves
  // "w" at 2. Its older message was not among them.
  EXPECT_EQ(Position(*consumer, {"/s", "w", 0}), 2);
}

TEST_F(Subscribe, ASilentServerHidesNoPartitionOfAnotherStream) {
  streams.SetTopic(streams.AddStream("/r"), "away", 1);
  const Consumer consumer = Subscribed({"/r:away", "/s:t"});
  std::atomic<bool> isSilent = false;
  // Picks out requests that mention "away", so that only the look at "/r" hangs while rows of "/s"
  // are answered as usual.
  const auto silence = [&](standin::Call& call) {
    if (call.request.message.find("away") == std::string::npos) return;
    call.delivery.silent = isSilent = true;
  };
  cluster.Inject(kTableServers, GetProc, {0, silence}, cluster.kAlways);
  // The second round starts while "/r" has still not answered, so a pending look there must not
  // keep "/s" from being looked at again.
  for (const int partitions : {3, 4}) {
    streams.SetTopic(stream, "t", partitions);
    const std::jthread refresher([&] { consumer->RefreshTopicSubscriptions(); });
    // The extra one is the partition of "away", which stays assigned during the silence: 4 in the
    // first round, 5 in the second. This is checked before the clock moves, so the change can't
    // have waited for the silent server.
    EXPECT_TRUE(Eventually([&] { return NumAssigned(*consumer) == partitions + 1u && isSilent; }));
    AdvanceClock(std::chrono::seconds(6));  // the thread waits no longer
  }
  cluster.Heal();
  for (int i = 0; i < 2; ++i) cluster.server(i).CloseConnections();
}

TEST_F(Subscribe, NoOtherCallWaitsForALookUp) {
  const Consumer consumer = Subscribed();
  cluster.Inject(kTableServers, GetProc, Fault::Deliver({.silent = true}), cluster.kAlways);
  const uint64_t before = cluster.calls(kTableServers, GetProc);
  const std::jthread refresher([&] { consumer->RefreshTopicSubscriptions(); });
  // Without this wait Unsubscribe and Close might run before the look has begun, and the test
  // would prove nothing.
  ASSERT_TRUE(Eventually([&] { return cluster.calls(kTableServers, GetProc) > before; }));
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(consumer->Unsubscribe(), 0);
  consumer->Close(kLongMs);
  // Close may take up to a minute by its argument, so finishing within ten seconds shows that it
  // did not use up its time waiting for the look.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
  cluster.Heal();
  // The refresher thread is joined at the end of the scope, so its unanswered request must be
  // ended first.
  for (int i = 0; i < 2; ++i) cluster.server(i).CloseConnections();
}

TEST_F(Subscribe, FindsAStreamThatIsMadeAgain) {
  config.SetMetadataMaxAgeMillis(10);
  Append(0, 5);
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::REPLACE), 0);
  Read(*consumer, 5);
  stream = streams.AddStream("/s");
  streams.SetTopic(stream, "t", 1);
  Append(0, 2);
  // The consumer stands at 5 in the old stream, but the new one holds only offsets 0 and 1. It
  // must notice the change and start over without reporting an error.
  Polled polled = Read(*consumer, 2);
  EXPECT_EQ(polled.offsets(0), Range(0, 2));
  EXPECT_TRUE(polled.errors.empty());
}

TEST_F(Subscribe, TheThreeWaysExcludeEachOther) {
  for (const char* topic : {"ta", "tb", "u"}) streams.SetTopic(stream, topic, 1);
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeRegex("/s:^t.*", "/s:tb", nullptr), 0);
  // Refused calls leave the subscription alone: the regex from above still finds "tc" further
  // down.
  EXPECT_EQ(consumer->SubscribeRegex("s:u", nullptr, nullptr), EINVAL);
  EXPECT_EQ(consumer->SubscribeRegex("/s:u", "tb", nullptr), EINVAL);
  EXPECT_EQ(consumer->SubscribeTopics({}, nullptr), EINVAL);
  EXPECT_EQ(consumer->SubscribeFeeds(both, ListenerImpl::REPLACE), EINVAL);
  streams.SetTopic(stream, "tc", 1);
  consumer->RefreshTopicSubscriptions();
  EXPECT_EQ(Subscription(*consumer), (Texts{"/s:t", "/s:ta", "/s:tc"}));
  // Two partitions of "t" and one each of "ta" and "tc". "tb" matches the regex but is on the
  // blacklist.
  EXPECT_EQ(NumAssigned(*consumer), 4u);

  // A second regex replaces the first instead of adding to it.
  ASSERT_EQ(consumer->SubscribeRegex("/s:u", "", nullptr), 0);
  EXPECT_EQ(Subscription(*consumer), Texts{"/s:u"});

  // Feeds were refused while a regex was in force, so it must be given up before they can be
  // chosen.
  ASSERT_EQ(consumer->Unsubscribe(), 0);
  ASSERT_EQ(consumer->SubscribeFeeds(both, ListenerImpl::INCREMENTAL), 0);
  ASSERT_EQ(consumer->UnsubscribeFeeds(first), 0);
  consumer->RefreshTopicSubscriptions();
  // The refresh must not bring back the partition that was just given up.
  EXPECT_EQ(NumAssigned(*consumer), 1u);
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::INCREMENTAL), 0);
  EXPECT_EQ(NumAssigned(*consumer), 2u);

  // Nobody is asked about a topic of which no partition is left.
  ASSERT_EQ(consumer->UnsubscribeFeeds(both), 0);
  std::atomic<int> asked = 0;
  // Counts every request that reaches the table servers, whatever its procedure, so a single one
  // during the refresh fails the test.
  cluster.Inject(kTableServers, cluster.kAny, {.after = [&](standin::Call&) { ++asked; }},
                 cluster.kAlways);
  consumer->RefreshTopicSubscriptions();
  EXPECT_EQ(asked, 0);
  cluster.Heal();
}

TEST_F(Subscribe, ACallbackMaySeekListAndCloseButNotWaitForItself) {
  Append(0, 5);
  const Consumer consumer = Open();
  const auto callback = std::make_shared<OnRebalance>([&](bool isAssigned, FeedList feeds) {
    // Subscribing begins with a revocation of nothing, at which the two partitions counted below
    // are not there yet.
    if (feeds.empty()) return;
    ListenerResultSet set(config);
    EXPECT_EQ(consumer->Poll(&set, 0), EDEADLK);
    EXPECT_EQ(consumer->Unsubscribe(), EDEADLK);
    // Holds in both directions: partitions are already listed when their assignment is told, and
    // still listed while their revocation is.
    EXPECT_EQ(NumAssigned(*consumer), 2u);
    if (!isAssigned) return consumer->Close(kLongMs);
    EXPECT_EQ(Subscription(*consumer), Texts{"/s:t"});
    EXPECT_EQ(Seek(*consumer, t0, 3), 0);
  });
  ASSERT_EQ(consumer->SubscribeTopics(std::vector<StringRef>{"/s:t"}, callback), 0);
  // The seek made within the callback takes effect before the first message is given out: of
  // offsets 0 to 4 only 3 and 4 come.
  EXPECT_EQ(Read(*consumer, 2).offsets(0), Range(3, 5));
  EXPECT_EQ(consumer->Unsubscribe(), 0);
  // Only the test's own pointer is left, so the consumer has let go of the callback.
  EXPECT_EQ(callback.use_count(), 1);
}

TEST_F(Subscribe, APauseOutlivesTheCallbackThatMadeItAndTheTopicsGrowth) {
  Append(0, 1);
  Append(1, 1);
  const Consumer consumer = Open();
  const auto callback = std::make_shared<OnRebalance>([&](bool isAssigned, FeedList feeds) {
    // After the growth three partitions are assigned, so this does not pause again, and the pause
    // seen below is the first one kept.
    if (isAssigned && feeds.size() == 2) {
      EXPECT_EQ(consumer->Pause(first), 0);
    }
  });
  ASSERT_EQ(consumer->SubscribeTopics(std::vector<StringRef>{"/s:t"}, callback), 0);
  // Partition 0 has a message too, so the one that is read must come from partition 1.
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Offsets());
  streams.SetTopic(stream, "t", 3);
  Append(2, 1);
  consumer->RefreshTopicSubscriptions();
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Offsets());
  ASSERT_EQ(consumer->Resume(first), 0);
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Range(0, 1));
}

TEST_F(Subscribe, APartitionThatWasGivenBackStaysAwayUntilTheTopicIsMadeAgain) {
  const Consumer consumer = Subscribed();
  ASSERT_EQ(consumer->UnsubscribeFeeds(first), 0);
  cluster.Inject(kTableServers, GetProc, Fault::Status(EACCES));
  consumer->RefreshTopicSubscriptions();
  EXPECT_EQ(NumAssigned(*consumer), 0u);
  consumer->RefreshTopicSubscriptions();
  EXPECT_EQ(NumAssigned(*consumer), 1u);
  streams.SetTopic(stream, "t", 3);
  consumer->RefreshTopicSubscriptions();
  // In order: the subscription, giving back t0, the refusal, the return without t0, and the
  // growth, which adds t2 but still not t0.
  EXPECT_EQ(TakeEvents(), (Texts{"-", "+t0t1", "-t0", "-t1", "-", "+t1", "+t1t2"}));
  streams.DeleteTopic(stream, "t");
  streams.SetTopic(stream, "t", 1);
  consumer->RefreshTopicSubscriptions();
  // The topic made again is another one, so t0 is no longer held back.
  EXPECT_EQ(TakeEvents(), (Texts{"-t1t2", "+t0"}));
}

TEST_F(Subscribe, TopicsAreListedAndCounted) {
  streams.SetTopic(stream, "gone", 3);
  streams.DeleteTopic(stream, "gone");
  config.SetConsumerStream("/s");
  const Consumer consumer = Open();
  // No name lists the whole stream, a deleted topic included. A name without a stream is looked
  // for in the configured one, and a regex that matches nothing is no error.
  const std::pair<const char*, Texts> cases[] = {
      {nullptr, {"/s:gone", "/s:t"}}, {"/s:g.*", {"/s:gone"}}, {"t", {"/s:t"}}, {"/s:x", {}}};
  for (const auto& [name, expected] : cases) {
    std::vector<ListenerImpl::TopicInfo> topics;
    ASSERT_EQ(consumer->GetTopicsFromStream(name, &topics), 0);
    Texts names;
    for (const auto& [fullName, count] : topics) {
      names.push_back(fullName);
      EXPECT_EQ(consumer->FeedCount(fullName), count);
    }
    EXPECT_EQ(names, expected);
  }
  EXPECT_EQ(consumer->FeedCount("/s:t"), 2);
  EXPECT_EQ(consumer->FeedCount("/s:none"), -ENOENT);
  EXPECT_EQ(consumer->FeedCount("/s:a b"), -1);
}

// Writes each report as one bracketed group behind the earlier ones. Since the whole history is
// compared, a needless repeated report makes the expected text unreachable.
struct Reports final : TopicRefresherCallback {
  void DoUpdateTopicsCallback(FeedList topics) override {
    std::lock_guard lock(mutex);
    all += '[';
    for (auto* one : topics)
      all += std::string(one->topicName()) + std::to_string(one->topicFeedID());
    all += ']';
  }
  bool Are(const char* expected) {
    std::lock_guard lock(mutex);
    return all == expected;
  }
  std::mutex mutex;
  std::string all;
};

TEST_F(Subscribe, RefreshersTellOfChangesOnly) {
  config.SetMetadataMaxAgeMillis(2);
  const Consumer consumer = Open();
  const auto ofRegex = std::make_shared<Reports>(), ofList = std::make_shared<Reports>();
  ASSERT_EQ(consumer->TopicRefresherRegex("/s:[tu]", nullptr, ofRegex), 0);
  EXPECT_EQ(consumer->TopicRefresherRegex("/s:t", "bad", nullptr), EINVAL);
  ASSERT_EQ(consumer->TopicRefresherList(std::vector<StringRef>{"/s:t", "/s:u"}, ofList), 0);
  // The number after a name differs by kind: a regex refresher gives 0, a list refresher the
  // number of partitions, here 2.
  ASSERT_TRUE(Eventually([&] { return ofRegex->Are("[t0]") && ofList->Are("[t2]"); }));
  // Looks that fail must not be reported as vanished topics. The next report must be the one with
  // "u", and it names all topics, not only the new one.
  cluster.Inject(kTableServers, cluster.kAny, Fault::Status(EIO), 6);
  streams.SetTopic(stream, "u", 5);
  ASSERT_TRUE(Eventually([&] { return ofRegex->Are("[t0][t0u0]") && ofList->Are("[t2][t2u5]"); }));
  streams.DeleteTopic(stream, "t");
  EXPECT_TRUE(
      Eventually([&] { return ofRegex->Are("[t0][t0u0][u0]") && ofList->Are("[t2][t2u5][u5]"); }));
}

TEST_F(Subscribe, RefreshersTellThatTheirStreamIsGoneWhoeverHasNoticed) {
  const Consumer consumer = Open();
  const auto ofRegex = std::make_shared<Reports>(), ofList = std::make_shared<Reports>();
  ASSERT_EQ(consumer->TopicRefresherRegex("/s:.*", nullptr, ofRegex), 0);
  ASSERT_EQ(consumer->TopicRefresherList(std::vector<StringRef>{"/s:t"}, ofList), 0);
  ASSERT_TRUE(Eventually([&] { return ofRegex->Are("[t0]") && ofList->Are("[t2]"); }));
  ASSERT_EQ(standin::BareUser(&cluster).Unlink(standin::BareUser::root(), "s"), 0);
  EXPECT_LT(consumer->FeedCount("/s:t"), 0);  // the consumer closes the stream
  EXPECT_TRUE(Eventually([&] {
    // The default age of metadata applies here, so the clock is moved to bring on the next look.
    AdvanceClock(std::chrono::minutes(5));  // again if a refresher had yet to begin its wait
    return ofRegex->Are("[t0][]") && ofList->Are("[t2][]");
  }));

  // A refresher that starts when the stream is already gone still makes one report, an empty one.
  const auto anew = std::make_shared<Reports>();
  ASSERT_EQ(consumer->TopicRefresherRegex("/s:.*", nullptr, anew), 0);
  EXPECT_TRUE(Eventually([&] { return anew->Are("[]"); }));
}

TEST_F(Subscribe, ARefresherTellsOfOneStreamWhileTheServersOfOthersAreSilent) {
  const standin::Fid other = streams.AddStream("/r");
  streams.SetTopic(other, "away", 1);
  config.SetMetadataMaxAgeMillis(2);
  static std::atomic<int> numAsked = 0;  // the servers may be asked until they end
  const auto silence = [&](standin::Call& call) {
    if (call.request.message.find("away") == std::string::npos) return;
    // Only the second request about "away" is answered. The first hangs until its connection is
    // closed, which leads to the second.
    call.delivery.silent = ++numAsked != 2;
  };
  cluster.Inject(kTableServers, GetProc, {0, silence}, cluster.kAlways);
  const Consumer consumer = Open();
  const auto ofList = std::make_shared<Reports>();
  ASSERT_EQ(consumer->TopicRefresherList(std::vector<StringRef>{"/r:away", "/s:t"}, ofList), 0);
  ASSERT_TRUE(Eventually([&] { return numAsked == 1; }));
  AdvanceClock(std::chrono::seconds(6));  // the thread waits no longer
  // The first report goes out without "away" instead of waiting for it.
  ASSERT_TRUE(Eventually([&] { return ofList->Are("[t2]"); }));
  streams.SetTopic(stream, "t", 3);
  ASSERT_TRUE(Eventually([&] { return ofList->Are("[t2][t3]"); }));
  EXPECT_EQ(numAsked, 1);  // nobody asks again
  for (int i = 0; i < 2; ++i) cluster.server(i).CloseConnections();
  // However late an answer is, it counts: there may be none that is not.
  EXPECT_TRUE(Eventually([&] { return ofList->Are("[t2][t3][away1t3]"); }));
  EndSilence();
}

}  // namespace
}  // namespace kivo::fs::test
