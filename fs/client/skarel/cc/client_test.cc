/*
 * Exercises the stream client against a simulated cluster: opening and caching streams, making and
 * merging topics, reading compaction progress and offsets, and sending group requests. The fixture
 * opens one client, and the tests drive it while they change the servers behind it through
 * `streams`, `cluster` and `clock`. Some results are read from the simulated store instead of
 * through the client, so that what was written is checked apart from what the client remembers.
 * Steps within a test build on each other, since update counts and opened streams carry over, so a
 * step can't be moved or dropped alone.
 */
#include "fs/client/skarel/cc/client.h"

#include "fs/client/skarel/cc/test_stream.h"

namespace kivo::fs::test {
namespace {

namespace rows = standin::rows;

class StreamClientTest : public StreamTest {
 protected:
  // GoogleTest's fatal assertions can't be used in a constructor, so a failed open is recorded but
  // doesn't keep the test body from running.
  StreamClientTest() { EXPECT_EQ(client.OpenClient(), 0); }

  // Zero partitions leaves the number to the stream. The result is the client's error number, with
  // EEXIST for a topic that is already there.
  int Create(StringRef topic, int partitions = 0, const ChangelogSource& source = {}) {
    return client.MatchOrCreateTopicInternal("/s", topic, partitions, NoTimestampType, false,
                                             source, nullptr);
  }
  static ColumnFamily Family(int id) {
    ColumnFamily family;
    family.set_id(id);
    family.set_name("f" + std::to_string(id));
    return family;
  }
  // Makes eight calls at once, numbered 0 to 7. Each thread has its own copy of the function, but
  // what that captured by reference is shared. The vector joins its threads when it goes out of
  // scope, so the caller may read the results once Race returns.
  static void Race(const std::function<void(int)>& run) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) threads.emplace_back(run, i);
  }

  SkarelClient client{nullptr, SKAREL_INVALID_MAGIC};
};

TEST_F(StreamClientTest, KeepsAStreamUnderOneNameUntilItIsStale) {
  // None of these is shortened: the first has nothing after the cluster's prefix, the second only
  // resembles it, and the third has no prefix. Below, "/kivo/standin/s" does become "/s".
  for (const char* same : {"/kivo/standin/", "/kivo/standin2/s", "/s"}) {
    EXPECT_EQ(client.GetNormalizedStreamName(same), same);
  }
  const SkarelTopicFeed brief("/s", "t", 1), full("/kivo/standin/s", "t", 1), other("/s", "t", 0);
  full.Normalize();
  EXPECT_EQ(full.topicFullName(), "/s:t");
  EXPECT_TRUE(full.equals(brief) && full.hash() == brief.hash() && !full.equals(other));

  StreamUse use;
  ASSERT_EQ(use.Open(client, "/s", false), 0);
  const Fid fid = use->fid();
  // Opening with false doesn't make the stream known by its fid. Once the plain open has done so,
  // another open with false shares the info that the lookup finds.
  EXPECT_FALSE(client.LookupFid(fid));
  ASSERT_EQ(use.Open(client, "/kivo/standin/s"), 0);
  ASSERT_EQ(use.Open(client, "/s", false), 0);
  EXPECT_EQ(use.info(), client.LookupFid(fid));
  use.Done(-ESTALE);
  EXPECT_FALSE(client.LookupFid(fid));

  cluster.tables().AddTable("/table");
  // The explicit length of 4 keeps the zero byte and the "x" behind it in the path, which would
  // otherwise look like the valid "/s".
  for (const StringRef bad : {StringRef(), StringRef("/none"), StringRef("/table"),
                              StringRef("/kivo//"), StringRef("/s\0x", 4)}) {
    EXPECT_EQ(use.Open(client, bad), EINVAL) << bad;
  }
  EXPECT_FALSE(SaveThreadLocalUserInfo());
}

TEST_F(StreamClientTest, MakesATopicOnceAndAgainWhenItIsDeleted) {
  std::atomic<int> made = 0, found = 0;
  Race([&](int) {
    const int err = Create("t");
    made += err == 0;
    found += err == EEXIST;
  });
  EXPECT_EQ(std::pair(made.load(), found.load()), std::pair(1, 7));
  // Create asked for zero partitions, so the two come from the stream's own default.
  EXPECT_EQ(streams.Topic(stream, "t")->feedids_size(), 2);

  streams.DeleteTopic(stream, "t");
  ASSERT_EQ(Create("t", 4095), 0);
  const auto again = streams.Topic(stream, "t");
  // A topic made again is a new one with uniq 2, while its update count goes on: made, deleted and
  // made again gives 3.
  EXPECT_EQ(std::tuple(again->topicuniq(), again->updateseq(), again->feedids_size()),
            std::tuple(2, 3, 4095));
  // 4095 partitions were accepted above, so 4096 is the first number that is too big.
  for (const auto& [name, partitions] : {std::pair("u", 4096), {"u", -1}, {"..", 1}, {"a b", 1}}) {
    EXPECT_EQ(Create(name, partitions), EINVAL) << name << partitions;
  }

  stream = streams.AddStream("/s", {.partitions = 0, .autoCreate = false});
  // The true asks as an automatic creation would, which this stream forbids. Create passes false
  // and still succeeds, with one partition because the stream's default is zero.
  EXPECT_EQ(client.CreateTopicInternal("/s", "t", 0, NoTimestampType, true, nullptr), EPERM);
  ASSERT_EQ(Create("t"), 0);
  EXPECT_EQ(streams.Topic(stream, "t")->feedids_size(), 1);

  StreamUse use;
  ASSERT_EQ(use.Open(client, "/s"), 0);
  // The second round finds the topic and still returns 0, but leaves it with 3 partitions instead
  // of 5.
  for (const int partitions : {3, 5}) {
    EXPECT_EQ(client.CreateNewTopicWithStreamFid(use->fid(), "u", partitions, LogAppendTime,
                                                 use->kivClient()),
              0);
    EXPECT_EQ(streams.Topic(stream, "u")->feedids_size(), 3);
  }
}

TEST_F(StreamClientTest, RacingMergesLoseNoFamily) {
  ASSERT_EQ(Create("t"), 0);
  // Each thread adds a different family to the same entry, so a merge that overwrote another's
  // result would leave fewer than eight.
  Race([&](int i) { EXPECT_EQ(client.MergeTopicEntryColumnFamily("/s:t", {{Family(i)}}), 0); });
  EXPECT_EQ(client.MergeTopicEntryColumnFamily("/s:t", {{Family(3)}}), 0);
  EXPECT_EQ(client.MergeTopicEntryColumnFamily("/s:none", {{Family(3)}}), ENOENT);
  StreamUse use;
  SkarelTopicMetaEntry entry;
  ASSERT_EQ(use.Open(client, "/s"), 0);
  ASSERT_EQ(client.LookupTopicMetaEntry(use, "t", &entry), 0);
  EXPECT_EQ(entry.tag().srccolumnfamilymap_size(), 8);
  // Creation counts one and the eight merges one each. Merging family 3 again changes nothing and
  // so isn't counted.
  EXPECT_EQ(entry.updateseq(), 9);
}

TEST_F(StreamClientTest, ATopicServesTheTableThatHasItFirst) {
  TableUpstreamDesc ours, theirs;
  ours.set_tableuuid("ours");
  theirs.set_tableuuid("theirs");
  const ColumnFamily families[] = {Family(1), Family(2)};
  const auto first = std::span(families).first(1);
  // With the flag set, a source is only matched to an existing topic, so nothing is created here.
  EXPECT_EQ(Create("t", 0, {first, &ours, true}), ENOENT);
  ASSERT_EQ(Create("t"), 0);
  ASSERT_EQ(client.MergeTopicEntryColumnFamily("/s:t", first), 0);
  // Each step starts from what the last one left. The topic has family 1 but no table, so "ours"
  // is refused until the flag lets it take the topic over, which is update 3. From then on "ours"
  // needs no flag, "theirs" is refused even with it, and a second family from "ours" is merged as
  // update 4.
  const struct {
    ChangelogSource source;
    int err, updateSeq, families;
  } steps[] = {
      {{first, &ours}, EEXIST, 2, 1}, {{first, &ours, true}, 0, 3, 1},
      {{first, &ours}, 0, 3, 1},      {{families, &theirs, true}, EEXIST, 3, 1},
      {{families, &ours}, 0, 4, 2},
  };
  for (const auto& step : steps) {
    SkarelTopicMetaEntry entry;
    const int err =
        client.MatchOrCreateTopicInternal("/s", "t", 0, CreateTime, false, step.source, &entry);
    // The entry is compared after refusals too, so it must be filled in even when the result is
    // EEXIST.
    EXPECT_EQ(std::tuple(err, entry.updateseq(), entry.tag().srccolumnfamilymap_size()),
              std::tie(step.err, step.updateSeq, step.families));
  }
}

TEST_F(StreamClientTest, ReadsHowFarCompactionHasCome) {
  streams.SetTopic(stream, "t", 2);
  const auto number = [](const char* name, int64_t value, rows::Kind kind = rows::kInt64) {
    return rows::Named(name, rows::Number(kind, value));
  };
  const rows::Field second =
      rows::Map({number("lcFeedId", 1), number("lastLcTime", 7), number("lastLcCompactTime", 5),
                 number("lcStatus", 2, rows::kInt8)});
  // The stats speak of 3 feeds and describe only partition 1, while the topic has 2 partitions.
  // The result follows the topic, and partition 0 keeps the status of one not started.
  const rows::Field stats = rows::Map({number("lcNumFeeds", 3), rows::Named("\3p001", second)});
  streams.SetDocument(stream, "\3Ltt:00000001", "partitionAssigns",
                      rows::Map({rows::Named("lcStats", stats)}));
  StreamUse use;
  SkarelTopicMetaEntry entry;
  ASSERT_EQ(use.Open(client, "/s"), 0);
  ASSERT_EQ(client.LookupTopicMetaEntry(use, "t", &entry), 0);
  ASSERT_EQ(client.LookupLcStats(use, "t", &entry), 0);
  const auto& partitions = entry.lcprogress().topicfeedlcstatus();
  ASSERT_EQ(partitions.size(), 2);
  EXPECT_EQ(partitions[0].lcstatus(), LC_NOT_STARTED);
  EXPECT_EQ(std::tuple(partitions[1].lastlctimems(), partitions[1].lastlccompactedtimems(),
                       partitions[1].lcstatus()),
            std::tuple(7u, 5u, LC_DONE_SUCCESS));
}

TEST_F(StreamClientTest, OffsetsAreAskedForUntilTheyCanBeTold) {
  streams.SetTopic(stream, "t", 2);
  streams.Append({stream, "t", 1}, {{.value = "a", .time = 50}, {.value = "b", .time = 60}});
  const SkarelTopicFeed empty("/s", "t", 0), full("/s", "t", 1), missing("/s", "t", 2);
  const SkarelTopicFeed* const feeds[] = {&empty, &full, &missing};
  const auto existing = std::span(feeds).first(2);
  using Numbers = std::array<int64_t, 3>;
  Numbers offsets{}, found{}, times{0, 55, 0};
  int errors[3];

  cluster.Inject(kStreamServers, TopicFeedStatProc, Fault::Status(EACCES), 2);
  EXPECT_EQ(client.EndOffsetsSync(existing, offsets.data(), 1000), 0);
  // Partition 1 holds two records, so its end is 2. The last slot belongs to no requested feed and
  // stays 0.
  EXPECT_EQ(offsets, (Numbers{0, 2, 0}));
  for (const std::optional<int64_t> last : {std::optional<int64_t>(), {INT64_MAX}}) {
    cluster.Inject(kStreamServers, TopicFeedStatProc,
                   Fault::Alter<TopicFeedStatResponse>([last](auto& reply, auto&) {
                     reply.mutable_feedinfos(0)->clear_maxseq();
                     if (last) reply.mutable_feedinfos(0)->set_maxseq(*last);
                   }));
    EXPECT_EQ(client.EndOffsetsSync(existing.first(1), offsets.data(), 1000), 0);
    EXPECT_EQ(offsets[0], 0);
  }
  // Partition 2 doesn't exist, as the topic has only 0 and 1, so it is asked for until the 20 ms
  // are over.
  EXPECT_EQ(client.EndOffsetsSync(feeds, offsets.data(), 20), ETIME);
  // Drops the sleeps of the calls above, so that the next check sees only those of
  // OffsetsForTimes.
  clock.TakeSleeps();
  EXPECT_EQ(client.OffsetsForTimes(feeds, 20, times.data(), offsets.data(), found.data(), errors),
            ETIME);
  // The waits grow, and the last is cut to what remains: 1 + 3 + 7 leaves 9 of the 20 ms.
  EXPECT_EQ(clock.TakeSleeps(), (std::vector<int64_t>{1, 3, 7, 9}));
  // For time 55 the first record that is late enough is "b", at offset 1 with time 60. The empty
  // partition gives -1.
  EXPECT_EQ(std::tie(offsets, found, errors[2]),
            std::tuple(Numbers{-1, 1, 0}, Numbers{-1, 60, 0}, ENOENT));
  EXPECT_EQ(cluster.requests<ScanRequest>(kTableServers, ScanProc).back().maxrows(), 1u);

  // The stream is replaced under the same path while the feeds stay the same, so the client must
  // move on to the new one. Its only record has time 70, which gives offset 0 for time 55 and an
  // end of 1.
  for (const bool byTime : {false, true}) {
    stream = streams.AddStream("/s");
    streams.SetTopic(stream, "t", 2);
    streams.Append({stream, "t", 1}, {{.value = "a", .time = 70}});
    EXPECT_EQ(byTime ? client.OffsetsForTimes(existing, 1000, times.data(), offsets.data(), nullptr,
                                              errors)
                     : client.EndOffsetsSync(existing, offsets.data(), 1000),
              0);
    EXPECT_EQ(offsets[1], byTime ? 0 : 1);
  }
}

// Others would miss the threads if a server were silent.
TEST_F(StreamClientTest, PartitionsAreAskedForTheirEndsWithoutThreads) {
  constexpr int kPartitions = 16, kCallers = 9;  // together more than a pool has threads
  streams.SetTopic(stream, "t", kPartitions);
  cluster.Inject(kStreamServers, TopicFeedStatProc, Fault::Deliver({.silent = true}),
                 cluster.kAlways);
  std::atomic<bool> stop = false;
  std::vector<std::jthread> callers;
  for (int i = 0; i < kCallers; ++i) {
    callers.emplace_back([&] {
      StreamUse use;
      SkarelTopicMetaEntry entry;
      const StopsWith ends(&stop);
      EXPECT_EQ(use.Open(client, "/s"), 0);
      EXPECT_EQ(client.LookupTopicMetaEntry(use, "t", &entry, true), ECANCELED);
    });
  }
  // All 144 requests must be out at once though none is answered. This can't be an ASSERT:
  // returning here would leave `stop` unset, and joining the callers would wait for lookups that
  // nothing cancels.
  EXPECT_TRUE(Eventually(
      [&] { return cluster.calls(kStreamServers, TopicFeedStatProc) == kPartitions * kCallers; }));
  // Set before the wake-up, so that a woken caller finds it and gives up with ECANCELED.
  stop = true;
  WakeSleepers();
}

TEST_F(StreamClientTest, GroupRequestsFollowTheFirstTablet) {
  config.SetConsumerStream("/s");
  const SkarelClient member(&config, SKAREL_CONSUMER_MAGIC);
  Fid before, after, asked;
  ASSERT_EQ(member.GetMetaServerTablet("/s", &before), 0);
  cluster.tables().MoveTablet(stream, "");
  SubscriptionRequest request;
  SubscriptionResponse reply;
  cluster.Inject(kStreamServers, ListenerSubscriptionProc, Fault::Status(EACCES), 1, 1);
  EXPECT_EQ(member.SkarelSubscriptionRequest("/s", &request, &reply, &asked), EACCES);
  ASSERT_EQ(member.GetMetaServerTablet("/s", &after), 0);
  EXPECT_NE(before, after);

  JoinGroupRequest join;
  JoinGroupResponse joined;
  cluster.Inject(kStreamServers, SkarelJoinGroupProc, Fault::Reject(2), cluster.kAlways);
  member.SkarelJoinGroupRequest(&join, &joined);
  EXPECT_EQ(joined.joinstatus(), FUNCTION_UNAVAILABLE);
  // This client was built without a config and so has no consumer stream to ask, which gives a
  // different status from a server that rejects the call.
  client.SkarelJoinGroupRequest(&join, &joined);
  EXPECT_EQ(joined.joinstatus(), STREAM_UNAVAILABLE);
}

}  // namespace
}  // namespace kivo::fs::test
