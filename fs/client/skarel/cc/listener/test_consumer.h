// For tests: consumers of the stream "/s", whose topic "t" has two partitions.
#pragma once

#include <algorithm>
#include <set>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/openfile/client_options.h"
#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/client/skarel/cc/listener/result_set.h"
#include "fs/client/skarel/cc/test_stream.h"

namespace kivo::fs::test {

using Consumer = std::shared_ptr<ListenerImpl>;
using Offsets = std::vector<int64_t>;
using Texts = std::vector<std::string>;

// A minute, in the milliseconds that Close takes.
inline constexpr int64_t kLongMs = 60'000;

// What polls have given, by partition.
struct Polled {
  // Copies everything out of the set, which Poll destroys on return. Entries are filed by
  // partition number alone, so partition 0 of several topics shares one list, and `count` runs
  // over all of them.
  void Add(ListenerResultSet& set) {
    for (const ListenerResultSetFeed* entry : set.entries()) {
      const int id = entry->topicFeed()->topicFeedID();
      // An error does not count as a message, so waiting for a number of messages with Read is not
      // ended by errors.
      if (entry->error() != 0) errors[id].push_back(entry->error());
      for (const MessageInfo& info : entry->msgList()) {
        StreamMessage& message = messages[id].emplace_back();
        message.key = set.bytes(info.key);
        message.value = set.bytes(info.value);
        message.producer = set.bytes(info.producer);
        for (const MessageHeaderInfo& header : set.headers(info)) {
          message.headers.emplace_back(set.bytes(header.key), set.bytes(header.value));
        }
        message.time = info.timestamp;
        message.offset = info.seq;
        ++count;
      }
    }
  }
  void Poll(ListenerImpl& consumer, uint64_t timeoutMs = 2) {
    ListenerResultSet set(consumer.config());
    EXPECT_EQ(consumer.Poll(&set, timeoutMs), 0);
    Add(set);
  }
  // Gives an empty list for a partition without messages. The lookup creates that entry, which is
  // why this can't be const.
  Offsets offsets(int id) {
    Offsets offsets;
    for (const StreamMessage& message : messages[id]) offsets.push_back(message.offset);
    return offsets;
  }

  std::map<int, std::vector<StreamMessage>> messages;
  std::map<int, std::vector<int>> errors;
  size_t count = 0;
};

// Turns both callbacks into calls of one function, so that a test sees assignments and revocations
// in their common order.
struct OnRebalance final : ListenerRebalanceCallback {
  using Function = std::function<void(bool isAssigned, FeedList feeds)>;
  explicit OnRebalance(Function function) : function(std::move(function)) {}
  void DoPartitionAssignCallback(FeedList feeds) override { function(true, feeds); }
  void DoPartitionRevokeCallback(FeedList feeds) override { function(false, feeds); }
  Function function;
};

class ConsumerTest : public StreamTest {
 protected:
  explicit ConsumerTest(standin::StandInCluster::Options options = {.servers = 2})
      : StreamTest(std::move(options)) {
    // A static member, so it is set before any consumer of the test is opened.
    ListenerImpl::heartbeatPeriod = std::chrono::milliseconds(5);
    streams.SetTopic(stream, "t", 2);
    streams.Configure([](standin::StreamSettings& settings) {
      settings.longestHold = std::chrono::milliseconds(200);
      settings.memberTimeout = std::chrono::minutes(1);
    });
    config.SetAutoCommitEnabled(false);
    // Tests of "latest" change this before they open a consumer, as the configuration is handed
    // over there.
    EXPECT_EQ(config.SetAutoOffsetReset("earliest"), 0);
  }
  // Nothing may keep a consumer for good.
  ~ConsumerTest() override {
    // Faults go first, since closing may need the servers. The pointer from lock() lives only for
    // the `if`, so it can't keep the consumer from expiring. A consumer that something still owns
    // fails the test here.
    cluster.Heal();
    for (const std::weak_ptr<ListenerImpl>& made : made_) {
      if (const Consumer consumer = made.lock()) consumer->Close(kLongMs);
      EXPECT_TRUE(Eventually([&] { return made.expired(); }));
    }
  }

  Consumer Open(std::shared_ptr<ListenerCommitCallback> autoCommitCb = nullptr) {
    Consumer consumer = ListenerImpl::GetListener(&config, {}, std::move(autoCommitCb));
    if (!consumer) abort();
    // Kept weakly, so that the fixture itself doesn't prolong the consumer's life.
    made_.push_back(consumer);
    return consumer;
  }
  // Its callbacks go to `events`: "+t0t1" for an assignment, "-" for a revocation of nothing.
  Consumer Subscribed(std::vector<StringRef> topics = {"/s:t"}) {
    const Consumer consumer = Open();
    EXPECT_EQ(consumer->SubscribeTopics(topics, Recorder()), 0);
    return consumer;
  }
  std::shared_ptr<OnRebalance> Recorder() {
    return std::make_shared<OnRebalance>([this](bool isAssigned, FeedList feeds) {
      std::string event = isAssigned ? "+" : "-";
      for (const SkarelTopicFeed* feed : feeds) {
        event += std::string(feed->topicName()) + std::to_string(feed->topicFeedID());
      }
      events.push_back(event);
    });
  }
  // Empties the record, so each check covers only what came since the last one.
  Texts TakeEvents() { return std::exchange(events, {}); }
  // Before the first consumer.
  static void UseAsyncCallbacks() { clientInitParams.asyncSubscriptionCallbackEnabled = true; }

  standin::Partition At(int id) const { return {stream, "t", id}; }
  // Returns the offset of the first message appended: 5 if the partition held five before.
  int64_t Append(int id, int count, size_t size = 1) {
    return streams.Append(At(id),
                          std::vector(count, StreamMessage{.value = std::string(size, 'v')}));
  }
  // The server stores them, and does not answer.
  void SilenceCommitsFor(const char* topic) {
    // The name is copied because the handler outlives this call. `|=` keeps a silence that was
    // already set.
    const auto silence = [topic = std::string(topic)](standin::Call& call) {
      call.delivery.silent |= call.request.data.text().find(topic) != std::string::npos;
    };
    cluster.Inject(kTableServers, JsonUpdateAndGetProc, {0, silence}, cluster.kAlways);
  }
  void EndSilence() {
    // Healing comes before closing: a request repeated on a new connection would otherwise meet
    // the same fault again.
    cluster.Heal();
    for (int i = 0; i < cluster.options().servers; ++i) cluster.server(i).CloseConnections();
  }
  // The end is excluded: Range(3, 5) is {3, 4}, and Range(0, 0) is empty.
  static Offsets Range(int64_t first, int64_t end) {
    Offsets offsets;
    while (first < end) offsets.push_back(first++);
    return offsets;
  }

  // The condition is checked before the first poll, so one that already holds polls nothing. After
  // 40 seconds it fails the test but still returns what has come.
  static Polled PollUntil(ListenerImpl& consumer, const std::function<bool(Polled&)>& isEnough) {
    Polled polled;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(40);
    while (!isEnough(polled) && std::chrono::steady_clock::now() < end) polled.Poll(consumer);
    EXPECT_TRUE(isEnough(polled)) << "after " << polled.count << " messages";
    return polled;
  }
  static Polled Read(ListenerImpl& consumer, size_t count) {
    // Counts messages of all partitions, and may return more than asked for, as one poll can bring
    // several.
    return PollUntil(consumer, [&](Polled& polled) { return polled.count >= count; });
  }
  static size_t NumAssigned(const ListenerImpl& consumer) {
    std::vector<FeedName> feeds;
    EXPECT_EQ(consumer.GetAssignmentList(&feeds), 0);
    return feeds.size();
  }
  static int Seek(ListenerImpl& consumer, const SkarelTopicFeed& feed, int64_t offset) {
    const SkarelTopicFeed* const feeds[] = {&feed};
    return consumer.Seek(feeds, {&offset, 1});
  }
  // Or the negated error.
  static int64_t Position(ListenerImpl& consumer, const SkarelTopicFeed& feed) {
    int64_t offset;
    const int err = consumer.QueryPosition(feed, &offset);
    // `offset` is read only after success, as it has no value before.
    return err != 0 ? -err : offset;
  }

  const SkarelTopicFeed t0{"/s", "t", 0}, t1{"/s", "t", 1};
  const SkarelTopicFeed* const both[2] = {&t0, &t1};
  // A view of the first element of `both`, so it means partition 0 alone and must be declared
  // after the array.
  const FeedList first{both, 1};
  Texts events;

 private:
  std::vector<std::weak_ptr<ListenerImpl>> made_;
};

}  // namespace kivo::fs::test
