// One process with producers and consumers for several users of a secure cluster.
#include "fs/client/skarel/cc/listener/test_consumer.h"
#include "testing/cluster/side_by_side.h"

namespace kivo::fs::test {
namespace {

using standin::SideBySide;

// Sends a message, and waits until it has come back.
struct Pen {
  Pen(const SkarelConfig& config, const SavedIdentity& user, const SkarelTopicFeed& feed)
      : feed(feed),
        producer(SkarelProducer::GetProducer(&config, {.user = user})),
        consumer(ListenerImpl::GetListener(&config, user)) {
    const SkarelTopicFeed* const feeds[] = {&this->feed};
    EXPECT_EQ(consumer->SubscribeFeeds(feeds, ListenerImpl::REPLACE), 0);
  }
  ~Pen() { consumer->Close(kLongMs); }

  int Work() {
    TestRecord& record = records.emplace_back(&feed, StreamMessage{.value = "v"});
    if (int err = record.SendWith(producer.get())) return err;
    (void)producer->Flush();
    if (record.err != 0) return std::abs(record.err);
    Polled polled;
    const bool hasCome = Eventually([&] {
      polled.Poll(*consumer);
      return polled.count > 0;
    });
    return hasCome ? 0 : ENOMSG;
  }

  const SkarelTopicFeed feed;
  std::deque<TestRecord> records;
  Producer producer;
  const Consumer consumer;
};

TEST(StreamUsers, AreServedInTheirNamesThroughBadDays) {
  SideBySide people({});
  UnreachableDivas::directory = people.home.path().c_str();
  standin::Streams& streams = people.cluster.streams();
  streams.SetTopic(streams.AddStream("/s", {.partitions = 3}), "t", 3);
  SkarelConfig config;
  config.SetAutoCommitEnabled(false);
  ASSERT_EQ(config.SetAutoOffsetReset("earliest"), 0);
  std::deque<Pen> pens;
  const auto add = [&](uint32_t uid, const SavedIdentity& user) {
    Pen& pen = pens.emplace_back(config, user, SkarelTopicFeed("/s", "t", pens.size()));
    people.Add({uid, [&pen] { return pen.Work(); }});
  };
  add(SideBySide::kProcess, {});
  add(1, currentUserInfo{.userName = "daemon"});
  add(2, currentUserInfo{.userName = "bin"});
  people.LiveOn();

  // A put that a server wants again has a new leave.
  std::atomic<bool> isFirst = true;
  streams.Configure([&](auto& settings) {
    settings.rowStatus = [&](const standin::Partition&, int) {
      if (!isFirst.exchange(false)) return 0;
      people.cluster.callers().EndLeaves();
      return EAGAIN;
    };
  });
  EXPECT_EQ(pens.back().Work(), 0);
}

}  // namespace
}  // namespace kivo::fs::test
