// One process with producers and consumers for several users of a secure cluster.
#include "fs/client/skarel/cc/listener/test_consumer.h"
#include "fs/proto/diva.pb.h"
#include "testing/cluster/side_by_side.h"

namespace kivo::fs::test {
namespace {

using standin::SideBySide;

// Sends a message, and waits until it has come back.
struct Pen {
  // The parameter hides the member of the same name, so `this->feed` is needed to subscribe with
  // the one that lasts.
  Pen(const SkarelConfig& config, const SavedIdentity& user, const SkarelTopicFeed& feed)
      : feed(feed),
        producer(SkarelProducer::GetProducer(&config, {.user = user})),
        consumer(ListenerImpl::GetListener(&config, user)) {
    const SkarelTopicFeed* const feeds[] = {&this->feed};
    EXPECT_EQ(consumer->SubscribeFeeds(feeds, ListenerImpl::REPLACE), 0);
  }
  ~Pen() { consumer->Close(kLongMs); }

  // Returns 0 or a positive error, and ENOMSG if the message was sent but never polled.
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
  // A deque leaves its elements where they are as it grows. Declared before the producer, the
  // records are also destroyed after it.
  std::deque<TestRecord> records;
  Producer producer;
  const Consumer consumer;
};

// Three users write and read at once, each in a partition of his own, so what a pen polls was
// written by that pen. Afterwards one put is refused just when all leaves have ended.
TEST(StreamUsers, AreServedInTheirNamesThroughBadDays) {
  SideBySide people({});
  UnreachableDivas::directory = people.home.path().c_str();
  standin::Streams& streams = people.cluster.streams();
  streams.SetTopic(streams.AddStream("/s", {.partitions = 3}), "t", 3);
  SkarelConfig config;
  config.SetAutoCommitEnabled(false);
  // Without it a consumer that first polls after the send could start behind the message.
  ASSERT_EQ(config.SetAutoOffsetReset("earliest"), 0);
  std::deque<Pen> pens;
  const auto add = [&](uint32_t uid, const SavedIdentity& user) {
    // The size is taken before the pen is added, which gives partitions 0, 1 and 2. The lambda
    // below keeps a reference to the pen, so the container must not move it.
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
      // Only the first put is refused. The repeat finds isFirst false and goes through.
      if (!isFirst.exchange(false)) return 0;
      people.cluster.callers().EndLeaves();
      return EAGAIN;
    };
  });
  EXPECT_EQ(pens.back().Work(), 0);
}

TEST(StreamUsers, OneWhoseLeaveNobodyRenewsHoldsUpNoOthersCommits) {
  constexpr int kHisConsumers = 24;  // more than have a thread at one container
  SideBySide people({});
  UnreachableDivas::directory = people.home.path().c_str();
  standin::Streams& streams = people.cluster.streams();
  streams.SetTopic(streams.AddStream("/s"), "t", 1);
  SkarelConfig config;
  config.SetAutoCommitEnabled(false);
  config.SetGroupId("g");
  const SkarelTopicFeed feed("/s", "t", 0), *const feeds[] = {&feed};
  std::vector<Consumer> consumers;
  // The loop makes 25 consumers: 24 for daemon and a last one for bin, which consumers.back()
  // refers to below.
  for (int i = 0; i <= kHisConsumers; ++i) {
    const char* const name = i < kHisConsumers ? "daemon" : "bin";
    consumers.push_back(ListenerImpl::GetListener(&config, currentUserInfo{.userName = name}));
    ASSERT_EQ(consumers.back()->SubscribeFeeds(feeds, ListenerImpl::REPLACE), 0);
  }

  const auto silence = [](standin::Call& call) {
    diva::ResolveUserRequest request;
    request.ParseFromString(call.request.message);
    // Only questions about daemon go unanswered, and a call that was silent already stays so.
    call.delivery.silent |= request.username() == "daemon";
  };
  people.cluster.Inject(DivaProgramId, diva::ResolveUserProc, {0, silence}, people.cluster.kAlways);
  // The clock moves after the silence is in place, so whatever renewal this brings about already
  // meets it.
  AdvanceClock(std::chrono::hours(2));
  struct Ended final : ListenerCommitCallback {
    void OnCommitCompletion(std::span<const CommitEntry>, int32_t) override { ++count; }
    std::atomic<int> count = 0;
  };
  const auto his = std::make_shared<Ended>(), others = std::make_shared<Ended>();
  for (const Consumer& consumer : consumers) {
    const auto& ended = consumer == consumers.back() ? others : his;
    ASSERT_EQ(consumer->CommitFeeds(feeds, Offsets{1}, {}, false, ended), 0);
  }
  EXPECT_TRUE(Eventually([&] { return others->count == 1; }));
  // With fewer than 12 of the 24 ended, the other user's commit can't have waited for all of them
  // to fail.
  EXPECT_LT(his->count, kHisConsumers / 2);  // which may fail one after the other
  // Comes before the closing, so that the consumers don't have to close against a silent server.
  people.cluster.Heal();
  people.cluster.diva(0).CloseConnections();
  for (const Consumer& consumer : consumers) consumer->Close(kLongMs);
}

}  // namespace
}  // namespace kivo::fs::test
