// From a stream's partitions to a consumer's polls, and on to the next member of its group.
#include <mutex>
#include <random>

#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/client/skarel/cc/listener/result_set.h"
#include "fs/client/skarel/cc/test_stream.h"

namespace kivo::fs::test {
namespace {

// Runs consumers against a small cluster and checks that each partition's messages arrive in
// order, without a gap or a repeat. Message values are running numbers: `stored` counts what was
// appended to each partition, and Reader::Poll compares each value with the count in `read`. Equal
// counters therefore mean that everything has arrived. The counters belong to the test and not to
// a consumer, so they also check that one member of a group goes on where another stopped.
constexpr int kPartitions = 4;

// Polls a consumer, and checks that each partition goes on exactly where it was.
class Reader {
 public:
  explicit Reader(const SkarelConfig& config) : consumer(ListenerImpl::GetListener(&config)) {}
  // Closes before the next reader of a test begins, so in a group the successor finds what this
  // one committed last.
  ~Reader() { consumer->Close(10'000); }

  int Subscribe(std::shared_ptr<ListenerRebalanceCallback> callback = nullptr) {
    const StringRef topic = "/s:t";
    return consumer->SubscribeTopics({&topic, 1}, std::move(callback));
  }

  // `next` has the number of each partition's next message, which is its value.
  int Poll(std::vector<int>* next) {
    ListenerResultSet set(consumer->config());
    EXPECT_EQ(consumer->Poll(&set, 20), 0);
    for (const ListenerResultSetFeed* entry : set.entries()) {
      if (entry->error() != 0) lastError = entry->error();
      // A reference into the caller's counters. If 7 is expected, two messages must be "7" and
      // "8", and 9 is expected by the next poll, whichever consumer makes it.
      int& number = next->at(entry->topicFeed()->topicFeedID());
      for (uint32_t i = 0; i < entry->getMessageCount(); ++i) {
        EXPECT_EQ(entry->GetMsgValue(i), std::to_string(number++));
        EXPECT_EQ(entry->GetMsgKey(i), "k");
        EXPECT_EQ(set.headers(entry->msgList()[i]).size(), 1u);
      }
    }
    return set.numMessages();
  }

  const std::shared_ptr<ListenerImpl> consumer;
  int lastError = 0;
};

class ReadingTest : public StreamTest {
 protected:
  ReadingTest() : StreamTest({.servers = 3}) {
    SetClientClock(nullptr);  // polls wait for real
    // Static, thus shared by all listeners, and set before any consumer is made. It lets group
    // changes come about quickly.
    ListenerImpl::heartbeatPeriod = std::chrono::milliseconds(50);
    stream = streams.AddStream("/s", {.partitions = kPartitions});
    streams.SetTopic(stream, "t", kPartitions);
    // Tests append before they subscribe, and the counters begin at 0, so reading has to begin at
    // the first message.
    EXPECT_EQ(config.SetAutoOffsetReset("earliest"), 0);
  }

  // Returns the offset of the first.
  int64_t Append(int partition, int count) {
    std::vector<StreamMessage> messages;
    while (std::ssize(messages) < count) {
      // The key and the single header are what Reader::Poll expects of each message.
      messages.push_back({"k", std::to_string(stored[partition]++), {{"h", "v"}}});
    }
    return streams.Append({stream, "t", partition}, messages);
  }
  void AppendToAll(int count) {
    for (int partition = 0; partition < kPartitions; ++partition) Append(partition, count);
  }
  bool ReadsAll(Reader& reader) {
    // A failed check ends the wait early. The result is true then, but the test has already
    // failed.
    return Eventually([&] { return reader.Poll(&read), read == stored || HasFailure(); });
  }

  std::vector<int> stored = std::vector<int>(kPartitions), read = stored;
};

TEST_F(ReadingTest, TheNextOfAGroupBeginsAtTheLastOnesFinalCommit) {
  config.SetGroupId("g");
  // The second turn's reader meets counters that stand at the end of the first. Had the final
  // commit been lost, it would get "0" again and fail.
  for (int turn = 0; turn < 2; ++turn) {
    AppendToAll(1500);
    Reader reader(config);
    ASSERT_EQ(reader.Subscribe(), 0);
    ASSERT_TRUE(ReadsAll(reader));
    Append(2, 1);  // into a partition that is parked by now
    ASSERT_TRUE(ReadsAll(reader));
    // All has been read, so one more poll must bring nothing twice.
    EXPECT_EQ(reader.Poll(&read), 0);
  }
  const standin::Partition partition{stream, "t", 2};
  EXPECT_EQ(streams.Cursor(partition, "g").value().offset, streams.NextOffset(partition));
}

TEST_F(ReadingTest, SeeksAndPausesHoldWhileTabletsMove) {
  const int64_t first = Append(0, 200);
  Reader reader(config);
  ASSERT_EQ(reader.Subscribe(), 0);
  const SkarelTopicFeed zero("/s", "t", 0);
  const SkarelTopicFeed* const feed = &zero;
  std::mt19937 random(1);  // NOLINT: the same every time
  for (int step = 0; step < 150 && !HasFailure(); ++step) {
    Append(random() % kPartitions, 1 + random() % 100);
    if (step % 10 == 0) cluster.tables().Stir(random);
    if (step % 25 == 0) cluster.server(random() % 3).CloseConnections();
    if (step % 7 == 0) {
      // The first append stored values 0 to 199 from `first` on. Seeking to `first` + 37 therefore
      // makes "37" the next value expected.
      int64_t offset = first + (read[0] = random() % 200);
      ASSERT_EQ(reader.consumer->Seek({&feed, 1}, {&offset, 1}), 0);
    }
    const bool pauses = step % 5 == 0;
    const int before = read[0];
    // Comes after the seek, which would end the pause.
    if (pauses) {
      ASSERT_EQ(reader.consumer->Pause({&feed, 1}), 0);
    }
    reader.Poll(&read);
    // Other partitions may go on during a pause, but partition 0 must not.
    EXPECT_TRUE(!pauses || read[0] == before);
    ASSERT_EQ(reader.consumer->Resume({&feed, 1}), 0);
  }
  EXPECT_TRUE(ReadsAll(reader));
}

TEST_F(ReadingTest, MembersThatCommitWhenRevokedSeeEachMessageOnce) {
  struct Commits : ListenerRebalanceCallback {
    void DoPartitionAssignCallback(FeedList feeds) override { held += feeds.size(); }
    void DoPartitionRevokeCallback(FeedList feeds) override {
      held -= feeds.size();
      // The partitions are still held during this callback, so the commit reaches the cursors
      // before the next member begins.
      EXPECT_EQ(consumer->CommitAll(/*sync=*/true), 0);
    }
    ListenerImpl* consumer = nullptr;
    std::atomic<int> held = 0;
  };
  config.SetGroupId("g");
  config.SetAutoCommitEnabled(false);
  config.SetMaxPollRecords(10);
  const auto join = [&](Reader& reader) {
    auto callback = std::make_shared<Commits>();
    // A plain pointer, for the consumer keeps the callback and a shared one would make a cycle. It
    // is set before subscribing, since a callback may follow at once.
    callback->consumer = reader.consumer.get();
    EXPECT_EQ(reader.Subscribe(callback), 0);
    return callback;
  };
  Reader stays(config);
  const auto ofFirst = join(stays);
  for (int turn = 0; turn < 3; ++turn) {
    Reader comes(config);
    const auto ofSecond = join(comes);
    // Four partitions among two members make two each. Appending in every round gives the newcomer
    // something to read whenever it gets its share.
    ASSERT_TRUE(Eventually([&] {
      AppendToAll(3);
      stays.Poll(&read);
      return (comes.Poll(&read) > 0 && ofFirst->held == 2 && ofSecond->held == 2) || HasFailure();
    }));
  }
  EXPECT_TRUE(ReadsAll(stays));
}

TEST_F(ReadingTest, ARefusedCommitIsToldAndACloseEndsWithoutServers) {
  config.SetGroupId("g");
  config.SetAutoCommitEnabled(false);
  AppendToAll(5);
  Reader reader(config);
  ASSERT_EQ(reader.Subscribe(), 0);
  ASSERT_TRUE(ReadsAll(reader));
  const standin::Partition partition{stream, "t", 1};
  // A cursor with a far higher assignment number stands for a later owner. The commit must fail
  // with ECANCELED and leave its offset at 2.
  streams.SetCursor(partition, "g", {.offset = 2, .assignment = 1'000'000});
  EXPECT_EQ(reader.consumer->CommitAll(/*sync=*/true), ECANCELED);
  EXPECT_EQ(streams.Cursor(partition, "g").value().offset, 2);

  for (int i = 0; i < 3; ++i) cluster.server(i).StopAndWait();
  // This poll would wait ten minutes with no server to answer it, so the close has to wake it.
  std::jthread blocked([&] {
    ListenerResultSet set(config);
    (void)reader.consumer->Poll(&set, 600'000);
  });
  const auto start = std::chrono::steady_clock::now();
  reader.consumer->Close(200);
  blocked.join();
  // Far more than the 200 ms given to the close, and far less than the poll's own wait.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

}  // namespace
}  // namespace kivo::fs::test
