// Fetching, polling and positions.

#include "fs/client/skarel/cc/listener/partitions.h"
#include "fs/client/skarel/cc/listener/test_consumer.h"
#include "fs/rpc/rpc_binding.h"
#include "testing/clock/clock.h"
#include "testing/rows/binary_row.h"

namespace kivo::fs::test {
namespace {

class Poll : public ConsumerTest {
 protected:
  ~Poll() override {
    // Shortened first, so that calls which AreAllParked let the servers hold for a minute do not
    // slow down the end of the test.
    HoldNotificationCalls(std::chrono::milliseconds(100));
    EndSilence();
  }
  void HoldNotificationCalls(std::chrono::milliseconds time) {
    streams.Configure([time](auto& settings) { settings.longestHold = time; });
  }
  // Looks for the tablet whose range holds the partition's key, start included and end excluded;
  // an empty end means no upper bound. It is the container that moves, so whatever else lies in it
  // moves along.
  void GiveToServer(int id, int server) {
    const std::string key = streams.KeyOf(At(id));
    for (const auto& tablet : cluster.tables().TabletsOf(stream)) {
      if (key < tablet.start || (!tablet.end.empty() && key >= tablet.end)) continue;
      cluster.MoveContainer(tablet.fid.cid, {server});
    }
  }
  uint64_t calls() { return cluster.calls(kStreamServers, MessageFetchProc); }
  // The servers hold the notification calls from then on.
  bool AreAllParked(size_t count) {
    HoldNotificationCalls(std::chrono::minutes(1));
    return Eventually([&] {
      // The right number of parked partitions is not enough, since a call could still be on its
      // way. The count of calls must also stand still for 200 ms, and it is read before the sleep
      // for that reason.
      const uint64_t before = calls();
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
      return streams.parked(stream) == count && calls() == before;
    });
  }
};

TEST_F(Poll, IdlePartitionsCostOneHeldCallAServerAndWakeUp) {
  streams.SetTopic(stream, "t", 100);
  const Consumer consumer = Subscribed();
  ASSERT_TRUE(AreAllParked(100));
  const uint64_t before = calls();
  Append(77, 1);
  EXPECT_EQ(Read(*consumer, 1).offsets(77), Range(0, 1));
  // With 100 partitions parked, one message may cost a handful of calls but not one for each
  // partition.
  EXPECT_LE(calls() - before, 6u);

  // A server that starts anew has forgotten what was parked.
  for (int i = 0; i < 2; ++i) cluster.server(i).StopAndWait();
  // Appended while both servers are down, so there is nobody to send a notice. The consumer gets
  // the message only if it asks for the partition again after the restart.
  Append(3, 1);
  for (int i = 0; i < 2; ++i) cluster.server(i).Start();
  EXPECT_EQ(Read(*consumer, 1).offsets(3), Range(0, 1));
}

// So a server can tell the next one from the last one, sent again.
TEST_F(Poll, EachNotificationCallHasANumberOfItsOwn) {
  // Held for just 5 ms, the calls follow each other fast enough for more than 20 to gather.
  HoldNotificationCalls(std::chrono::milliseconds(5));
  const Consumer consumer = Subscribed();
  ASSERT_TRUE(Eventually([&] { return calls() > 20; }));
  std::set<uint64_t> numbers;
  for (const auto& call : cluster.requests<MessageFetchRequest>(kStreamServers, MessageFetchProc)) {
    if (!call.isnotificationrpc()) continue;
    EXPECT_TRUE(numbers.insert(call.notificationrpcseq()).second) << call.notificationrpcseq();
  }
  EXPECT_GT(numbers.size(), 5u);
}

TEST_F(Poll, ANoticeThatWasOvertakenParksNothing) {
  // Both partitions live on one server, so that a single notification call can speak for both.
  // Partition 1 is subscribed first to get those calls going; partition 0 joins once the injected
  // handler is in place.
  GiveToServer(0, 0);
  GiveToServer(1, 0);
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds({both + 1, 1}, ListenerImpl::REPLACE), 0);
  // The first notification call wakes all.
  ASSERT_TRUE(Eventually([&] { return calls() > 5; }));
  const auto putBehindIt = [this](standin::Call& call) {
    MessageFetchResponse reply;
    if (!reply.ParseFromString(call.reply.message) || reply.activetoinactivefeeds().empty()) return;
    // The handler stays injected, but once partition 0 has a message it lets replies pass. The
    // append and the delay thus happen once.
    if (streams.NextOffset(At(0)) > 0) return;
    // The reply that parks partitions is already written when the message is appended, and is then
    // kept back for 300 ms. The consumer hears of the parking after the message has arrived, and
    // must not go to sleep on it.
    Append(0, 1);
    call.Hold(std::chrono::milliseconds(300), [](standin::Call&) {});
  };
  cluster.Inject(kStreamServers, MessageFetchProc, {0, putBehindIt}, cluster.kAlways);
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::INCREMENTAL), 0);
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Range(0, 1));
}

// The server works the call off once it has parked the partition for a later one.
TEST_F(Poll, ALateCallLeavesNoPartitionParked) {
  Append(0, 5);
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::REPLACE), 0);
  const auto seekToEnd = [&] { return Seek(*consumer, t0, ListenerImpl::kEnd); };
  const auto subscribeAnew = [&] {
    return consumer->UnsubscribeFeeds(first) +
           consumer->SubscribeFeeds(first, ListenerImpl::INCREMENTAL);
  };
  // Both ways of beginning anew have to outdate the call that is still out: a seek within the same
  // subscription, and a subscription that replaces the old one.
  for (const auto& beginAgain : {std::function<int()>(seekToEnd), {subscribeAnew}}) {
    ASSERT_TRUE(AreAllParked(1));
    std::function<void()> workOff;
    std::atomic<bool> isLate = false, isDone = false;
    const auto hold = [&](standin::Call& call) {
      workOff = call.Hold(std::chrono::minutes(1), [&](standin::Call& held) {
        cluster.Run(&held);
        isDone = true;
      });
      isLate = true;
    };
    // The consumer's call counts as lost, yet the server keeps it and can still run it later
    // through workOff.
    cluster.Inject(kStreamServers, MessageFetchProc, {0, hold, /*isLost=*/true});
    ASSERT_EQ(Seek(*consumer, t0, 0), 0);
    ASSERT_TRUE(Eventually([&] { return isLate.load(); }));
    ASSERT_EQ(beginAgain(), 0);
    ASSERT_TRUE(AreAllParked(1));
    // The old call reaches the server only now, after a newer one has parked the partition. If it
    // undid the parking unnoticed, no notice would come for the message appended next, which has
    // offset 5 in the first round and 6 in the second.
    workOff();
    // The held call writes to variables of this round, so the round must not end before it is
    // done.
    ASSERT_TRUE(Eventually([&] { return isDone.load(); }));
    const int64_t offset = Append(0, 1);
    PollUntil(*consumer,
              [&](Polled& so) { return so.count > 0 && so.offsets(0).back() == offset; });
  }
}

TEST_F(Poll, APartitionWithTwoNamesGoesOnWhileOneIsPaused) {
  Append(0, 100, 1000);  // more than is fetched ahead
  // The two paths differ in their slashes but name the same partition, so the consumer keeps two
  // feeds for it.
  const SkarelTopicFeed other("//s", "t", 0), *const others[] = {&other};
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::REPLACE), 0);
  Read(*consumer, 100);
  ASSERT_TRUE(Eventually([&] { return streams.parked(stream) == 1; }));
  ASSERT_EQ(consumer->SubscribeFeeds(others, ListenerImpl::INCREMENTAL), 0);
  // The first name has been read to its end, so it is the second one that fills the memory: up to
  // 100 messages of 1000 bytes. Paused and unread, it must not keep the notice for message 100
  // from the first.
  ASSERT_TRUE(Eventually([&] { return consumer->partitions().memoryInUse() >= 65536; }));
  ASSERT_EQ(consumer->Pause(others), 0);
  Append(0, 1);
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Range(100, 101));
}

TEST_F(Poll, ALostNoticeIsMadeUpForInMinutes) {
  HoldNotificationCalls(std::chrono::milliseconds(5));
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::REPLACE), 0);
  ASSERT_TRUE(Eventually([&] { return streams.parked(stream) == 1 && calls() > 5; }));
  const uint64_t before = calls();
  cluster.Inject(kStreamServers, MessageFetchProc,
                 Fault::Alter<MessageFetchResponse>(
                     [](auto& reply, auto&) { reply.clear_inactivetoactivefeeds(); }),
                 cluster.kAlways);
  // Two further calls make sure that the handler, which strips the notices, is in force before the
  // message is appended.
  ASSERT_TRUE(Eventually([&] { return calls() > before + 1; }));
  Append(0, 1);
  // Twelve steps of 30 seconds make six minutes. Waiting for a new call after each step keeps the
  // clock from running past a call that is still open. The notices stay stripped throughout, so
  // the consumer must find the message by asking for the partition itself.
  for (int i = 0; i < 12; ++i) {
    const uint64_t sent = calls();
    AdvanceClock(std::chrono::seconds(30));  // less than a call may take
    ASSERT_TRUE(Eventually([&] { return calls() > sent; }));
  }
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Range(0, 1));
}

TEST_F(Poll, AllPartitionsLeaveASilentServerWithTheirContainers) {
  constexpr int kPartitions = 200;  // more than the first calls ask for
  streams.SetTopic(stream, "t", kPartitions);
  for (const int id : {0, 1}) GiveToServer(id, 0);
  const Consumer consumer = Subscribed();
  ASSERT_TRUE(AreAllParked(kPartitions));
  // The silent server never answers, so its calls end by timeout, and the test has to wait for
  // that.
  RpcBinding::timeoutSeconds_ = 2;
  standin::ScriptedPeer& silent = cluster.server(0);
  const auto asked = [&] { return silent.calls(kStreamServers, MessageFetchProc); };
  silent.Inject(cluster.kAny, cluster.kAny, Fault::Ignore(), cluster.kAlways);
  const uint64_t before = asked();
  // Breaks the held notification call. The consumer then asks this server for its partitions again
  // and hears nothing more.
  silent.CloseConnections();  // all are asked for again
  ASSERT_TRUE(Eventually([&] { return asked() > before; }));
  for (const int id : {0, 1}) GiveToServer(id, 1);
  for (int id = 0; id < kPartitions; ++id) Append(id, 1);
  Read(*consumer, kPartitions);
  // Three calls of 64 cover 192 of the 200 partitions. The remaining 8 must follow their
  // containers to server 1 without first being asked for at the silent server.
  EXPECT_EQ(asked(), before + 3);  // for 64 partitions each
  EXPECT_EQ(silent.calls(kTableServers, ScanProc), 0u);
  silent.Heal();
}

TEST_F(Poll, GoesOnWithAServerThatNeverParks) {
  cluster.Inject(kStreamServers, MessageFetchProc,
                 Fault::Alter<MessageFetchResponse>(
                     [](auto& reply, auto&) { reply.clear_activetoinactivefeeds(); }),
                 cluster.kAlways);
  const Consumer consumer = Subscribed();
  // A server that reports nothing as parked could be asked without a break; the sleep of 1000
  // shows that the consumer spaces its calls out.
  ASSERT_TRUE(Eventually([&] { return std::ranges::count(clock.TakeSleeps(), 1000) > 0; }));
  Append(1, 1);
  EXPECT_EQ(Read(*consumer, 1).offsets(1), Range(0, 1));
}

TEST_F(Poll, KeepsToTheBudget) {
  constexpr int kPartitions = 40, kEach = 192, kBudget = 1 << 20;
  streams.SetTopic(stream, "t", kPartitions);
  // 40 partitions with 192 messages of 1000 bytes make 7,680,000 bytes, more than seven times the
  // budget of 1,048,576.
  for (int id = 0; id < kPartitions; ++id) Append(id, kEach, 1000);
  config.SetBufferMaxSize(kBudget);
  const Consumer consumer = Subscribed();
  ASSERT_TRUE(Eventually([&] { return consumer->partitions().memoryInUse() >= kBudget; }));
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  // Replies to calls already sent may still come in after the budget is reached, so half as much
  // again is allowed.
  EXPECT_LE(consumer->partitions().memoryInUse(), kBudget * 3 / 2);
  Polled polled = Read(*consumer, kPartitions * kEach);
  for (int id = 0; id < kPartitions; ++id) EXPECT_EQ(polled.offsets(id), Range(0, kEach));
  // A used reply is given back only when TakeRows moves past it. The last ones therefore need one
  // more poll before the memory in use falls to 0.
  polled.Poll(*consumer, 0);
  EXPECT_EQ(consumer->partitions().memoryInUse(), 0);
}

TEST_F(Poll, SeeksPausesAndTellsPositions) {
  Append(0, 200);
  // Offsets below 64 expire and 102 to 104 are compacted away, which gives the seeks below a start
  // other than 0 and a gap to land in.
  streams.Expire(At(0), 64);
  streams.Compact(At(0), [](int64_t offset) { return offset < 102 || offset > 104; });
  ASSERT_EQ(config.SetAutoOffsetReset("latest"), 0);
  config.SetMaxPollRecords(10);
  const Consumer consumer = Subscribed();
  Append(0, 1);
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Range(200, 201));
  EXPECT_EQ(Position(*consumer, t1), 0);

  // The beginning is 64 because of the expiry, and the end is 201 after the append. 500 lies
  // behind the end and is kept as it is, while 103 falls into the gap and moves on to 105.
  for (const auto& [to, position] : {std::pair<int64_t, int64_t>{ListenerImpl::kBeginning, 64},
                                     {ListenerImpl::kEnd, 201},
                                     {500, 500},
                                     {103, 105}}) {
    ASSERT_EQ(Seek(*consumer, t0, to), 0);
    EXPECT_EQ(Position(*consumer, t0), position) << to;
  }
  EXPECT_EQ(Read(*consumer, 10).offsets(0), Range(105, 115));

  const SkarelTopicFeed other("/s", "t", 2);
  const SkarelTopicFeed* const feeds[] = {&t0, &other};
  int64_t offsets[] = {0, 0};
  // One unknown partition makes the whole seek fail. Partition 0 was to go to offset 0, yet the
  // read after Resume goes on at 115, so it was not moved either.
  EXPECT_EQ(consumer->Seek(feeds, offsets), ENOENT);
  EXPECT_EQ(Position(*consumer, other), -ENOENT);

  std::vector<FeedName> paused;
  // Unlike Seek, Pause takes a list with an unknown partition and pauses the one it knows.
  ASSERT_EQ(consumer->Pause(feeds), 0);
  ASSERT_EQ(consumer->Paused(&paused), 0);
  EXPECT_EQ(paused.size(), 1u);
  Append(1, 1);
  // The single message read is the one of partition 1; partition 0 gives nothing while it is
  // paused.
  EXPECT_EQ(Read(*consumer, 1).offsets(0), Offsets());
  ASSERT_EQ(consumer->Resume(feeds), 0);
  EXPECT_EQ(Read(*consumer, 10).offsets(0), Range(115, 125));

  // Behind the last message, a consumer is told the end.
  const int64_t late = INT64_MAX - 1;
  int64_t offset, time;
  int err;
  ASSERT_EQ(consumer->OffsetsForTimes(first, kLongMs, &late, &offset, &time, &err), 0);
  EXPECT_EQ(offset, 201);
}

TEST_F(Poll, GivesAgainWhatWasTakenBack) {
  Append(0, 5);
  streams.AppendRow(At(1), "nonsense", 3);
  config.SetGroupId("g");
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(both, ListenerImpl::REPLACE), 0);
  ListenerResultSet set(config);
  Polled lost;
  // Each set is taken back right after it was counted, so the consumer's own position gains
  // nothing from these polls, however many it takes.
  while (lost.count < 5 || lost.errors.empty()) {
    ASSERT_EQ(consumer->Poll(&set, kLongMs), 0);
    lost.Add(set);
    consumer->TakeBack(set);
    set.Clear();
    if (lost.count == 5) {
      // A commit at 2 must not shift the position: all five messages of partition 0 are expected
      // again below, where going on from the commit would give three.
      ASSERT_EQ(consumer->CommitFeeds(first, Offsets{2}, {}, true), 0);
    }
  }
  const Polled polled = PollUntil(
      *consumer, [](Polled& so) { return so.messages[0].size() == 5 && !so.errors.empty(); });
  EXPECT_EQ(polled.errors.at(1), std::vector{EINVAL});
  EXPECT_EQ(streams.Cursor(At(0), "g")->offset, 2);
}

TEST_F(Poll, GivesAgainWhatCameBehindThePartitionsEnd) {
  config.SetNegativeOffsetOnEof(true);
  // The end marker alone does not reach 1000 bytes, so the poll goes on waiting and the message of
  // 2000 bytes lands behind the marker in the same set. TakeBack must then skip the marker and set
  // the partition back to offset 0.
  config.SetFetchMsgMinBytes(1000);
  config.SetFetchMaxWaitMs(kLongMs);
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::REPLACE), 0);
  const std::jthread later([&] {
    EXPECT_TRUE(Eventually([&] { return calls() > 2; }));
    Append(0, 1, 2000);
  });
  ListenerResultSet set(config);
  ASSERT_EQ(consumer->Poll(&set, kLongMs), 0);
  consumer->TakeBack(set);
  EXPECT_EQ(Read(*consumer, 1).offsets(0).front(), 0);
}

TEST_F(Poll, TellsTheEndOnceForEachPosition) {
  config.SetNegativeOffsetOnEof(true);
  Append(0, 2);
  const Consumer consumer = Subscribed();
  // Four entries: the messages 0 and 1 and the end of partition 0, and the end of partition 1,
  // which is told although that partition is empty.
  Polled polled = Read(*consumer, 4);
  EXPECT_EQ(polled.offsets(0), (Offsets{0, 1, kSkarelInvalidOffset}));
  EXPECT_EQ(polled.offsets(1), Offsets{kSkarelInvalidOffset});
  // The move makes the consumer look for partition 0 anew. Nothing was read there since its end
  // was told, so the end must not be told again.
  cluster.tables().MoveTablet(stream, streams.KeyOf(At(0)));
  Append(1, 1);
  polled = Read(*consumer, 2);
  // One more short poll, to catch a marker too many.
  polled.Poll(*consumer, 50);
  EXPECT_EQ(polled.offsets(0), Offsets());
  EXPECT_EQ(polled.offsets(1), (Offsets{0, kSkarelInvalidOffset}));
}

TEST_F(Poll, AWakeupEndsOnePollAndLosesNothing) {
  config.SetFetchMsgMinBytes(1000);
  config.SetFetchMaxWaitMs(kLongMs);
  const Consumer consumer = Subscribed();
  ListenerResultSet set(config);
  consumer->Wakeup();
  // The second wakeup adds nothing. If it were counted, the next poll would return EINTR instead
  // of message 0.
  consumer->Wakeup();
  EXPECT_EQ(consumer->Poll(&set, UINT64_MAX), EINTR);
  Append(0, 1);
  const std::jthread waker([&] {
    // The position becomes 1 when message 0 lies in the set of the poll that is still waiting. The
    // wakeup then ends that poll with its message and a result of 0, and the EINTR falls to the
    // poll after it.
    EXPECT_TRUE(Eventually([&] { return Position(*consumer, t0) == 1; }));
    consumer->Wakeup();
  });
  EXPECT_EQ(consumer->Poll(&set, UINT64_MAX), 0);
  EXPECT_EQ(set.numMessages(), 1);
  set.Clear();
  EXPECT_EQ(consumer->Poll(&set, UINT64_MAX), EINTR);
}

TEST_F(Poll, ChangesBecomeTextsAlsoOfAFamilyThatIsNew) {
  const auto addFamily = [&](int id, const char* name) {
    streams.ChangeTopic(stream, "t", [&](SkarelTopicMetaEntry& topic) {
      ColumnFamily& family = *topic.mutable_tag()->add_srccolumnfamilymap();
      family.set_id(id);
      family.set_name(name);
      topic.mutable_tag()->mutable_cdcinfo()->set_version(1);
    });
  };
  // Builds a change of one row: the key "k", one byte long, followed by an empty encoded row as
  // the block of the given family.
  const auto changeOf = [](int id) {
    const std::string block = standin::rows::EncodeRow({});
    RawChangeData change;
    change.mutable_crow()->set_compressedkeylength(1);
    change.mutable_crow()->add_families()->set_id(id);
    change.mutable_crow()->mutable_families(0)->set_length(block.size());
    return StreamMessage{.value = standin::Streams::ChangeRecord(change, "k" + block)};
  };
  addFamily(1, "old");
  const Consumer consumer = Subscribed();
  // Set after the first consumer was made, so that one gives texts and the second gives the
  // records unchanged.
  config.SetCDCOpenFormatType(COFT_CDRECORD);
  const Consumer ofRawRecords = Subscribed();
  // Added after both consumers subscribed, so the tag they began with lacks family 2 and has to be
  // read again. Family 3 is never added: its change comes with an empty value and EIO, but raw
  // records need no family and pass it through.
  addFamily(2, "new");
  for (const int id : {1, 2, 3}) streams.Append(At(0), {changeOf(id)});

  Polled polled = Read(*consumer, 3);
  EXPECT_TRUE(polled.messages[0].at(0).value.starts_with('{'));
  EXPECT_TRUE(polled.messages[0].at(1).value.starts_with('{'));
  EXPECT_EQ(polled.messages[0].at(2).value, "");
  EXPECT_EQ(polled.errors[0], std::vector{EIO});
  EXPECT_EQ(Read(*ofRawRecords, 3).messages[0].at(2).value, changeOf(3).value);
}

// ---- Failures of partition 0, which has the messages 0 to 9, and a commit at 4 if in a group

struct Failure {
  const char* name;
  const char* reset;
  int program, procedure;
  int status;  // that the partition's requests get
  int told;    // 0: it is only tried again
  int64_t goesOnAt;
};
// GoogleTest finds this by its signature and prints the name instead of the bytes of the struct.
void PrintTo(const Failure& failure, std::ostream* out) { *out << failure.name; }

class Failing : public ConsumerTest, public testing::WithParamInterface<Failure> {};

TEST_P(Failing, IsToldOrTriedAgainWhileOthersFlow) {
  const Failure& failure = GetParam();
  const bool isInGroup = failure.goesOnAt == 4;
  Append(0, 10);
  Append(1, 3);
  clock.Advance(std::chrono::minutes(10));
  // Stored even without a group, so that the check after CommitAll can expect 4 in each case.
  streams.SetCursor(At(0), "g", {4});
  if (isInGroup) config.SetGroupId("g");
  ASSERT_EQ(config.SetAutoOffsetReset(failure.reset), 0);
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds({both + 1, 1}, ListenerImpl::REPLACE), 0);
  // Where the reset is "latest", partition 1 would otherwise begin behind its three messages.
  ASSERT_EQ(Seek(*consumer, t1, 0), 0);

  const std::string key = streams.KeyOf(At(0)).substr(0, 5);
  const auto hits = std::make_shared<std::atomic<int>>(0);
  const auto refuse = [=](standin::Call& call) {
    // Requests that carry neither string pass untouched, which keeps partition 1 flowing.
    if (call.request.message.find(key) == std::string::npos &&
        call.request.message.find("p000Gg") == std::string::npos) {
      return;
    }
    ScanResponse refusal;  // all these replies begin with their status
    refusal.set_status(failure.status);
    MessageFetchResponse fetched;
    *fetched.add_responses() = refusal;
    MessageFetchRequest fetch;
    const bool isFetch = fetch.ParseFromString(call.request.message) && fetch.has_canwait();
    // A fetch that begins with another partition gets an empty list of responses, since the
    // refusal would otherwise count against that partition.
    if (isFetch && !fetch.requests(0).startkey().starts_with(key)) fetched.clear_responses();
    call.reply.message = isFetch ? fetched.SerializeAsString() : refusal.SerializeAsString();
    call.reply.data = {};
    ++*hits;
  };
  cluster.Inject(failure.program, failure.procedure, {0, refuse}, cluster.kAlways);
  if (failure.procedure == ScanProc && failure.program == kTableServers) {
    // Rows come by fetch calls as well as by scans, so both are refused.
    cluster.Inject(kStreamServers, MessageFetchProc, {0, refuse}, cluster.kAlways);
  }
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::INCREMENTAL), 0);

  Polled polled = PollUntil(*consumer, [&](Polled& so) {
    // A told error has to come at least twice, which shows that the consumer keeps trying. ESTALE
    // is never told, so there the refused requests are counted instead.
    return so.messages[1].size() == 3 && (failure.told ? so.errors[0].size() > 1 : *hits > 6);
  });
  EXPECT_EQ(polled.offsets(0), Offsets());
  EXPECT_EQ(std::set(polled.errors[0].begin(), polled.errors[0].end()),
            failure.told ? std::set{failure.told} : std::set<int>());
  EXPECT_TRUE(polled.errors[1].empty());
  if (failure.told) {
    EXPECT_EQ(Position(*consumer, t0), -failure.told);
  }
  ASSERT_EQ(consumer->CommitAll(true), 0);
  // Partition 0 has no position yet, so the commit succeeds without touching its cursor.
  EXPECT_EQ(streams.Cursor(At(0), "g")->offset, 4);

  cluster.Heal();
  EXPECT_EQ(Position(*consumer, t0), failure.goesOnAt);
  Append(0, 1);
  // Offsets 0 to 10 exist by now, so going on at 4 gives seven messages and going on at 10 gives
  // one.
  EXPECT_EQ(Read(*consumer, 11 - failure.goesOnAt).offsets(0), Range(failure.goesOnAt, 11));
}

INSTANTIATE_TEST_SUITE_P(
    Partition, Failing,
    testing::Values(Failure{"Cursor", "earliest", kTableServers, standin::Procedures::kAny, EACCES,
                            EACCES, 4},
                    Failure{"End", "latest", kStreamServers, TopicFeedStatProc, EACCES, EACCES, 10},
                    Failure{"Refused", "earliest", kTableServers, ScanProc, EACCES, EACCES, 0},
                    Failure{"Stale", "earliest", kTableServers, ScanProc, ESTALE, 0, 0}));

TEST_F(Poll, ADamagedRowIsToldOnce) {
  Append(0, 2);
  // The damaged row stands for offsets 2 to 4, so the next good message is 5.
  streams.AppendRow(At(0), "nonsense", 3);
  Append(0, 2);
  const Consumer consumer = Subscribed();
  Polled polled = Read(*consumer, 4);
  EXPECT_EQ(polled.offsets(0), (Offsets{0, 1, 5, 6}));
  EXPECT_EQ(polled.errors[0], std::vector{EINVAL});
  // A scan for position 5 may begin at the damaged row again. It ends before 5, as 5 - 2 >= 3, and
  // is passed over without an error.
  ASSERT_EQ(Seek(*consumer, t0, 5), 0);
  EXPECT_TRUE(Read(*consumer, 2).errors.empty());
}

TEST_F(Poll, WithoutACommitOrAPolicyThereIsNoPosition) {
  Append(0, 3);
  config.SetGroupId("g");
  ASSERT_EQ(config.SetAutoOffsetReset("none"), 0);
  const Consumer consumer = Open();
  ASSERT_EQ(consumer->SubscribeFeeds(first, ListenerImpl::REPLACE), 0);
  // Pausing and resuming must not make the consumer forget that it still has to tell the missing
  // position.
  ASSERT_EQ(consumer->Pause(first) + consumer->Resume(first), 0);
  Polled polled = PollUntil(*consumer, [](Polled& so) { return !so.errors.empty(); });
  EXPECT_EQ(std::tuple(polled.errors[0].front(), polled.count), std::tuple(ENOENT, 0u));
  EXPECT_EQ(Position(*consumer, t0), -ENOENT);
  ASSERT_EQ(consumer->CommitAll(true), 0);
  // Without a position there is nothing to commit, so the call succeeds but no cursor comes into
  // being.
  EXPECT_FALSE(streams.Cursor(At(0), "g"));
  ASSERT_EQ(Seek(*consumer, t0, 1), 0);
  EXPECT_EQ(Read(*consumer, 2).offsets(0), Range(1, 3));
}

TEST_F(Poll, ASilentServerHoldsUpNoOther) {
  GiveToServer(0, 0);
  GiveToServer(1, 1);
  Append(1, 500, 1000);
  // With a budget of one byte any reply exceeds it. The call that server 0 never answers must not
  // use up what partition 1 needs in order to go on.
  config.SetBufferMaxSize(1);
  cluster.server(0).Inject(kStreamServers, MessageFetchProc, Fault::Deliver({.silent = true}),
                           cluster.kAlways);
  const Consumer consumer = Subscribed();
  EXPECT_EQ(Read(*consumer, 500).offsets(1), Range(0, 500));
  cluster.server(0).Heal();
  cluster.server(0).CloseConnections();
}

TEST_F(Poll, OfManyConsumersFewWaitForTheScansOfASilentServer) {
  constexpr int kConsumers = 40;  // more than there are threads at first
  GiveToServer(0, 0);
  GiveToServer(1, 1);
  std::vector<Consumer> consumers;
  while (consumers.size() < kConsumers) {
    consumers.push_back(Open());
    const SkarelTopicFeed* const feeds[] = {&t0, &t1};
    ASSERT_EQ(consumers.back()->SubscribeFeeds(feeds, ListenerImpl::REPLACE), 0);
  }
  for (int id : {0, 1}) Append(id, 1);
  // Each consumer reads both partitions once, so all have their positions before the server falls
  // silent.
  for (const Consumer& consumer : consumers) Read(*consumer, 2);

  standin::ScriptedPeer& silent = cluster.server(0);
  const auto scans = [&] { return silent.calls(kTableServers, ScanProc); };
  const uint64_t before = scans();
  // Static, so the handler can reach it without a capture and a late call still finds it alive.
  static std::atomic<int> refused = 0;
  silent.Inject(kTableServers, ScanProc, Fault::Ignore(), cluster.kAlways);
  silent.Inject(kStreamServers, MessageFetchProc,
                {EIO,
                 [](standin::Call& call) {
                   MessageFetchRequest request;
                   refused += request.ParseFromString(call.request.message) &&
                              !request.isnotificationrpc();
                 }},
                cluster.kAlways);
  Append(0, 1);
  ASSERT_TRUE(Eventually([&] { return refused >= kConsumers && scans() - before >= 8; }));
  // While scans of the silent server hang, a consumer must still get a thread for partition 1 on
  // the other server.
  ASSERT_EQ(Seek(*consumers.back(), t1, 0), 0);
  Read(*consumers.back(), 1);
  // Fewer than 20 scans for 40 consumers: the rest do not tie up threads on the same silent
  // server.
  EXPECT_LT(scans() - before, kConsumers / 2u);
  silent.Heal();
  silent.CloseConnections();
}

TEST_F(Poll, CloseEndsInItsTimeAndRecordsOutliveIt) {
  Append(0, 300, 1000);
  config.SetGroupId("g");
  config.SetAutoCommitEnabled(true);
  // With an endless interval the commit at Close is the only automatic one.
  config.SetAutoCommitIntervalMillis(INT64_MAX);
  config.SetBufferMaxSize(1);
  Consumer consumer = Subscribed();
  auto* const set = OneMessageListenerResultSet::New(config);
  ASSERT_EQ(consumer->Poll(set, kLongMs), 0);
  const ListenerResultSetFeed* const record = set->EncodeCResultSet().front();

  // With both servers down the final commit cannot finish before Close returns.
  for (int i = 0; i < 2; ++i) cluster.server(i).StopAndWait();
  std::jthread poller([&] {  // takes what there is, and waits for more
    ListenerResultSet more(config);
    int err = 0;
    for (; err == 0; more.Clear()) err = consumer->Poll(&more, UINT64_MAX);
    EXPECT_EQ(err, EINVAL);
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  const std::jthread later([] {
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    AdvanceClock(std::chrono::seconds(5));  // that the final commit has in any case
  });
  consumer->Close(100);
  // The poller uses consumer by reference, so it must be done before the pointer is given up
  // below.
  poller.join();
  EXPECT_FALSE(consumer->isConsumer());
  EXPECT_EQ(consumer->CommitAll(true), EINVAL);
  EXPECT_EQ(consumer->Unsubscribe(), EINVAL);

  // The final commit goes on in the background.
  for (int i = 0; i < 2; ++i) cluster.server(i).Start();
  const std::weak_ptr<ListenerImpl> weak = std::exchange(consumer, nullptr);
  // The background commit holds the last reference, and the listener goes when that commit is
  // over.
  ASSERT_TRUE(Eventually([&] { return weak.expired(); }));
  EXPECT_TRUE(streams.Cursor(At(0), "g"));
  EXPECT_EQ(record->topicFeed()->topicFullName(), "/s:t");
  // The record's set has its own reference count, so name and value stay readable after the
  // listener is gone, until DecRefCount gives the set up.
  EXPECT_EQ(record->GetMsgValue(0), std::string(1000, 'v'));
  record->parentResultSet()->DecRefCount();
}

}  // namespace
}  // namespace kivo::fs::test
