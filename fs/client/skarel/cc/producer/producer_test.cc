/*
 * Runs producers against simulated servers, and checks what callers, callbacks and the stored
 * partitions get to see. A test usually adjusts `config`, calls Open, sends through the fixture,
 * and then flushes or closes before it reads `records` or Stored, since answers come from other
 * threads. Server faults are injected per procedure, and some tests move the clock by hand. Where
 * a background thread has to act first, Eventually waits for the outcome.
 */
#include <sys/wait.h>

#include <latch>

#include "fs/client/skarel/cc/test_stream.h"
#include "fs/common/errors.h"
#include "fs/common/trace/gtrace.h"

namespace kivo::fs::test {
namespace {

// The members' order matters: they are destroyed from the last to the first, so the producer
// closes and answers its records while `records` and the feeds still exist.
class ProducerTest : public StreamTest {
 protected:
  // With no limit in time, records leave on a flush, with a full batch or when the pool runs
  // short, so a test decides when puts happen.
  ProducerTest() { config.SetBufferMaxMillis(INT64_MAX); }

  void Open(ProducerOptions options = {}) {
    // Closes the old producer before the new one is made. The next line alone would make the new
    // one first, and both would run for a while.
    producer.reset();
    producer.reset(SkarelProducer::GetProducer(&config, std::move(options)));
    ASSERT_TRUE(producer);
  }
  TestRecord& Record(StreamMessage message = {.value = "v"}, const SkarelTopicFeed* to = nullptr) {
    return records.emplace_back(to ? to : &first, std::move(message));
  }
  TestRecord& Send(StreamMessage message = {.value = "v"}, const SkarelTopicFeed* to = nullptr) {
    EXPECT_EQ(Record(std::move(message), to).SendWith(producer.get()), 0);
    return records.back();
  }
  // The error of Send, or else of the callback.
  int Outcome(const SkarelTopicFeed* to = nullptr) {
    // A record that was accepted has its answer once Flush returns, so reading `err` right after
    // is no race.
    if (int err = Record({.value = "v"}, to).SendWith(producer.get())) return err;
    EXPECT_EQ(producer->Flush(), 0);
    return records.back().err;
  }
  // `status` is asked for each row that a put brings; 0 stores the row. The function stays in
  // place until it is replaced, so what it captures by reference must live that long.
  void AnswerRows(std::function<int(int row)> status) {
    streams.Configure([&](standin::StreamSettings& settings) {
      settings.rowStatus = [status](const standin::Partition&, int row) { return status(row); };
    });
  }
  std::vector<StreamMessage> Stored(int partition = 0) {
    return streams.Messages({stream, "t", partition});
  }

  const SkarelTopicFeed first{"/s", "t", 0};
  const SkarelTopicFeed any{"/s", "t", SkarelTopicFeed::kAnyPartition};
  // Large enough to fill a row alone, so that tests can count rows by records.
  const StreamMessage wholeRow{.value = std::string(16'384, 'x')};
  // A deque, because the producer and the tests keep pointers to records while more are added at
  // the end.
  std::deque<TestRecord> records;
  Producer producer;
};

TEST_F(ProducerTest, ChoosesPartitionsByKeyOrByTurns) {
  // The lengths cover each path of the hash: 3 and 1 bytes are only a rest, 4 are one word without
  // a rest, 5 and 7 are both. The last key has high bits set, where the signed shifts matter.
  for (const auto& [key, hash] : {std::pair("abc", 819168619),
                                  {"a", 1563341436},
                                  {"abcd", 2114544539},
                                  {"key-1", 1053424992},
                                  {"\xff\xfe\xfd\xfc\xfb\xfa\xf9", 166293317}}) {
    EXPECT_EQ(SkarelProducer::CalculateTopicFeedHashFromKey(key), hash);
  }
  streams.SetTopic(stream, "t", 3);
  Open();
  for (int i = 0; i < 3 * 64; ++i) Send({}, &any);
  const TestRecord& keyed = Send({.key = "abc"}, &any);
  EXPECT_EQ(producer->GetSendBuffersSize(), 3);
  ASSERT_EQ(producer->Flush(), 0);
  EXPECT_EQ(producer->GetSendBuffersSize(), 0);
  // 819168619 modulo 3 is 1.
  EXPECT_EQ(keyed.partition, 1);
  int turns = 0;
  // Counts the changes of partition between neighbours. Turns of 64 make 2 changes in 192 records,
  // or 3 if the first turn had begun before, as in 54 + 64 + 64 + 10. Each partition gets 64 in
  // both cases, and partition 1 has the keyed record on top.
  for (int i = 1; i < 3 * 64; ++i) turns += records[i].partition != records[i - 1].partition;
  EXPECT_LE(turns, 3);
  EXPECT_EQ(std::tuple(Stored(0).size(), Stored(1).size()), std::tuple(64u, 65u));
}

TEST_F(ProducerTest, StoresTimesAsTheTopicAsksInEitherLayout) {
  cluster.tables().Configure([](standin::TableSettings& settings) {
    settings.newStreamLayout = false;
    settings.clock = [] { return 777; };
  });
  config.SetClientId("me");
  Open();
  // A time of -1 is replaced by the producer's present time. 872 after 873 shows that times may go
  // back and are stored as given.
  for (const int64_t time : {-1, 873, 872, 1000}) Send({.time = time});
  ASSERT_EQ(producer->Flush(), 0);
  cluster.tables().Configure([](auto& settings) { settings.newStreamLayout = true; });
  const int64_t now = WallMillis();
  EXPECT_EQ(Outcome(), 0);

  std::vector<int64_t> times;
  streams.ChangeTopic(stream, "t", [](auto& topic) { topic.set_timestamptype(LogAppendTime); });
  int partitions;
  uint32_t uniq;
  // Reading from the server is what tells the producer of the new timestamp type. The 5 sent next
  // is then replaced by the server's 777.
  ASSERT_EQ(producer->GetNumPartitionsTopicUniqAndTag("/s:t", &partitions, &uniq, {}, false, true),
            0);
  Send({.time = 5});
  // Closing also sends what is still buffered, so no flush is needed before Stored.
  producer.reset();
  for (const StreamMessage& message : Stored()) times.push_back(message.time);
  EXPECT_EQ(times, (std::vector<int64_t>{now, 873, 872, 1000, now, 777}));
  // The first record in the old layout has offset 1, whereas other tests see offsets start at 0.
  EXPECT_EQ(std::tuple(records[0].offset, Stored()[0].producer), std::tuple(1, "me"));
  const auto puts = cluster.requests<PutRequest>(kTableServers, PutProc);
  // The last put used the new layout, whose row key is two bytes longer.
  EXPECT_EQ(puts.back().compressedrows(0).compressedkeylength(),
            puts[0].compressedrows(0).compressedkeylength() + 2);
}

TEST_F(ProducerTest, EachRowHasItsOwnAnswer) {
  Open();
  // The first put takes five codes: row 0 has to try again, 1 is stored, 2 fails, 3 has to try
  // again, 4 fails. The second takes 0 and EAGAIN for rows 0 and 3. Row 3 alone takes the last
  // EAGAIN, and is stored when the script has run out.
  const std::deque<int> script = {EAGAIN, 0, EACCES, ERANGE, EIO, 0, EAGAIN, EAGAIN};
  // The function gets copied on its way to the server, and the shared pointer makes all copies
  // advance the same position.
  AnswerRows([script, next = std::make_shared<size_t>()](int) {
    return *next < script.size() ? script[(*next)++] : 0;
  });
  for (int i = 0; i < 5; ++i) Send({.key = std::to_string(i), .value = wholeRow.value});
  ASSERT_EQ(producer->Flush(), 0);
  std::vector<std::pair<int, int64_t>> answers;
  for (const TestRecord& record : records) answers.emplace_back(record.err, record.offset);
  // EACCES reaches the callback as it is, while EIO arrives as EINVAL. Offsets follow the order of
  // storing, so row 0 comes after row 1.
  EXPECT_EQ(answers, (decltype(answers){{0, 1}, {0, 0}, {EACCES, -1}, {0, 2}, {EINVAL, -1}}));
  std::string keys;
  for (const StreamMessage& message : Stored()) keys += message.key;
  EXPECT_EQ(keys, "103");
  // One wait before each of the three repeated puts. It is 100 again after the round that stored
  // row 0, and doubles after the round that stored nothing.
  EXPECT_EQ(clock.TakeSleeps(), (std::vector<int64_t>{100, 100, 200}));

  // A put that succeeds but does not say where the record went is an error too.
  cluster.Inject(kTableServers, PutProc,
                 Fault::Alter<PutResponse>([](auto& reply, auto&) { reply.clear_skarelseqnum(); }));
  EXPECT_EQ(Outcome(), EINVAL);
  cluster.Inject(kTableServers, PutProc, Fault::Status(EOPNOTSUPP));
  EXPECT_EQ(Outcome(), EOPNOTSUPP);
}

TEST_F(ProducerTest, SmallAndLargePutsAreSentAgainWhenTheServerAsks) {
  Open();
  // The status stands for the whole put and not for a row. An answer of 0 shows that the put was
  // repeated without the caller noticing.
  for (const int status : {kErrQuickRetry, kErrAuthenticateAgain}) {
    for (const StreamMessage& message : {StreamMessage{.value = "v"}, wholeRow}) {
      cluster.Inject(kTableServers, PutProc, Fault::Status(status));
      const TestRecord& record = Send(message);
      EXPECT_EQ(producer->Flush(), 0);
      EXPECT_EQ(record.err, 0) << status << ", " << message.value.size() << " bytes";
    }
  }
}

TEST_F(ProducerTest, APutMayHaveThousandsOfRows) {
  Open();
  // These values of one byte would share rows by size; the 100'000 between their times is what
  // sets them apart.
  for (int i = 0; i < 3000; ++i) Send({.time = 100'000 * (i + 1)});
  ASSERT_EQ(producer->Flush(), 0);
  EXPECT_EQ(std::tuple(records.back().err, records.back().offset), std::tuple(0, 2999));
}

TEST_F(ProducerTest, RefusesBadRecordsAndKeepsNothingOfThem) {
  streams.AddStream("/closed", {.autoCreate = false});
  config.SetMaxMessageSize(10);
  Open();
  const struct {
    SkarelTopicFeed feed;
    StreamMessage message;
    int err;
    const char* logged;
  } cases[] = {
      {{"/s", "t", 2}, {}, EINVAL, "Partition id is out of bounds, got 2, numPartitions 2"},
      {{"/s", "t", -2}, {}, EINVAL, "Partition id cannot be negative, -2"},
      {{"s", "t", 0}, {}, EINVAL, "Send: invalid topic s:t, err 22"},
      {{"/none", "t", 0}, {}, EINVAL, "/none does not exist"},
      {{"/closed", "t", 0}, {}, EPERM, "Can't create topic, autoCreateTopics disabled."},
      {first, {.value = "12345678901"}, E2BIG, "too big (11), configued Max size (10)"},
      {first, {.headers = {{"", "v"}}}, EINVAL, "Send:  invalid inputs record"},
  };
  for (const auto& [feed, message, err, logged] : cases) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(Record(message, &feed).SendWith(producer.get()), err) << logged;
    // The trace has to be dumped while stderr is still captured, or the log would lack the
    // message.
    GT.load()->Dump();
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_NE(log.find(logged), log.npos) << log;
  }
  EXPECT_EQ(producer->Send(nullptr, nullptr, nullptr), EINVAL);
  // Some of the refusals came after the pool had granted a claim, and those bytes must be back.
  EXPECT_EQ(producer->bufferPool().BytesUsed(), 0u);
  // The child works on its own copy of `records`, and leaves by _exit so that no destructor or
  // test code of the parent runs in it.
  if (fork() == 0) _exit(Outcome() == ENOTCONN && producer->Close() == ENOTCONN ? 0 : 1);
  int status;
  EXPECT_TRUE(wait(&status) > 0 && status == 0);
  // The value has exactly the permitted 10 bytes, and the key is longer than that.
  Send({.key = "a key does not count", .value = "1234567890"});
  producer.reset();
  // The comparison gives 1 for the last record and 0 for the others: a refused record never gets a
  // callback.
  for (const TestRecord& record : records) EXPECT_EQ(record.answers, &record == &records.back());
}

TEST_F(ProducerTest, AThreadMaySendAsItEnds) {
  Open();
  // Another topic than the thread's last one, so the late send has to look it up and replace what
  // the thread remembers.
  const SkarelTopicFeed second("/s", "u", 0);
  std::thread([&] {
    struct AtThreadEnd {
      std::function<void()> work;
      ~AtThreadEnd() { work(); }
    };
    // Objects of a thread are destroyed in the reverse order of their making. It must therefore
    // exist before the first Send, so that its destructor sends when the thread's other objects
    // are gone.
    thread_local AtThreadEnd host;  // goes after all that the thread makes from now on
    host.work = [&] { Send({}, &second); };
    Send();
  }).join();
  ASSERT_EQ(producer->Flush(), 0);
  EXPECT_EQ(std::tuple(records[0].err, records[1].err), std::tuple(0, 0));
}

TEST_F(ProducerTest, RecordsLeaveUnaskedAfterTheirTimeOrWhenThePoolRunsShort) {
  config.SetBufferMaxSize(0);
  Open();
  const SkarelTopicFeed second("/s", "t", 1);
  // 1167 + 3 * 2000 = 7167 bytes still fit although the pool is set to 0. The one byte of `last`
  // makes 7168, and that sets off a put.
  const TestRecord& small = Send({.value = std::string(1167, 'x')}, &second);
  for (int i = 0; i < 3; ++i) Send({.value = std::string(2000, 'x')});
  EXPECT_EQ(cluster.calls(kTableServers, PutProc), 0u);
  const TestRecord& last = Send();
  EXPECT_TRUE(Eventually([&] { return last.answers == 1; }));
  // Partition 0 with its 6001 bytes leaves, and partition 1 with 1167 stays.
  EXPECT_EQ(small.answers, 0);

  config.SetBufferMaxMillis(0);
  Open();
  // Each record is answered before the next is sent, so the flusher has to notice a newly filled
  // buffer three times.
  for (int i = 0; i < 3; ++i) {
    const TestRecord& idle = Send();
    EXPECT_TRUE(Eventually([&] { return idle.answers == 1; }));
  }
}

TEST_F(ProducerTest, FollowsATopicThatGrowsIsDeletedOrLosesItsStream) {
  std::atomic<int> toldCount = -1;
  Open({.listener = [&](auto topics) { toldCount = topics[0].numPartitions; }});
  ASSERT_EQ(Outcome(), 0);
  streams.SetTopic(stream, "t", 3);
  ASSERT_EQ(Outcome(), 0);
  // The listener reports 2, the count before the topic grew, while partition 2, which exists only
  // since then, already takes a record below.
  ASSERT_TRUE(Eventually([&] { return toldCount == 2; }));
  // Another path to the same stream; normalizing makes it the topic that the map knows as /s:t.
  const SkarelTopicFeed third("/kivo/standin/s", "t", 2);
  EXPECT_EQ(Outcome(&third), 0);

  // Stays in its buffer while the topic is deleted, so it is answered with an error, and a
  // negative one. The send after it finds the entry deleted and makes the topic again, as the new
  // topicuniq of 2 shows.
  const TestRecord& doomed = Send({}, &third);
  streams.DeleteTopic(stream, "t");
  clock.Advance(std::chrono::minutes(5));
  ASSERT_TRUE(Eventually([&] { return producer->topics().Find("/s:t")->isDeleted(); }));
  EXPECT_EQ(Outcome(), 0);
  EXPECT_EQ(doomed.err, -ENOENT);
  EXPECT_EQ(streams.Topic(stream, "t")->topicuniq(), 2);

  // Sends fail until the refresher has seen what happened.
  const auto recovers = [&](int meanwhile) {
    // The code may come back with either sign, as a buffered record gets a negative one.
    const int err = Outcome();
    EXPECT_TRUE(err == 0 || std::abs(err) == meanwhile) << err;
    return err == 0;
  };
  streams.DeleteTopic(stream, "t");
  EXPECT_TRUE(Eventually([&] { return recovers(ENOENT); }));
  EXPECT_EQ(streams.Topic(stream, "t")->topicuniq(), 3);
  stream = streams.AddStream("/s");
  EXPECT_TRUE(Eventually([&] { return recovers(ESTALE); }));
  // The replaced stream starts empty, and the retries end with the first success, so it holds
  // exactly one record.
  EXPECT_EQ(Stored().size(), 1u);
}

TEST_F(ProducerTest, MakesATopicThoughTheReplyIsLost) {
  Open();
  // The topic is made but the producer does not hear of it, so another try has to cope with a
  // topic that exists already. The fault is set for both procedures that can make the change.
  cluster.Inject(kTableServers, UpdateAndGetProc, Fault::Drop());
  cluster.Inject(kTableServers, JsonUpdateAndGetProc, Fault::Drop());
  EXPECT_EQ(Outcome(), 0);
}

TEST_F(ProducerTest, APrunedTopicKeepsItsRecordsAndTheirOrder) {
  Open();
  Send({.value = "before"});
  // The send marked the topic as active, which costs one cycle. It then takes 60 idle ones, so the
  // 61st call is the first to prune.
  for (int cycle = 0; cycle <= 60; ++cycle) {
    EXPECT_EQ(producer->topics().PruneIdleTopics().size(), cycle == 60) << cycle;
  }
  Send({.value = "after"});
  // Still one busy partition: the record sent after the pruning joined the buffer that holds
  // "before". With two buffers the order of the records would be open.
  EXPECT_EQ(producer->GetSendBuffersSize(), 1);
  // Even without its entry in the map, the topic must have its records flushed.
  producer->topics().Remove(producer->topics().Find("/s:t"));
  ASSERT_EQ(producer->Flush(), 0);
  EXPECT_EQ(std::tuple(records[0].offset, records[1].offset), std::tuple(0, 1));
}

TEST_F(ProducerTest, CallbacksMaySendAndDestroyButNotWait) {
  config.SetBufferMaxSize(10'240);
  config.SetBufferMaxMillis(2);
  Open();
  // A callback is a plain function pointer and can capture nothing, so the counters and the
  // callback itself are static.
  static std::atomic<int> toResend = 200, destroyed = 0;
  static const ProducerCallback answered = [](int32_t err, ProducerRecordCommon* record, int,
                                              int64_t, void* ctx) {
    auto* sender = static_cast<SkarelProducer*>(ctx);
    EXPECT_EQ(std::tuple(err, sender->Flush(), sender->Close()), std::tuple(0, EDEADLK, EDEADLK));
    // 200 answers lead to another send, and the 20 after them delete their record. With the first
    // 20 sends that makes 220 stored records.
    if (--toResend >= 0) {
      EXPECT_EQ(sender->Send(record, answered, ctx), 0);
    } else {
      delete record;
      ++destroyed;
    }
  };
  // 20 * 2000 bytes are about four times the pool, so this loop has to wait for room while the
  // callbacks overdraw it.
  for (int i = 0; i < 20; ++i) {
    auto* record = new TestRecord(&any, {.value = std::string(2000, 'x')});
    ASSERT_EQ(producer->Send(record, answered, producer.get()), 0);
  }
  ASSERT_TRUE(Eventually([&] { return destroyed == 20; }));
  ASSERT_EQ(producer->Flush(), 0);
  EXPECT_EQ(producer->bufferPool().BytesUsed(), 0u);
  EXPECT_EQ(Stored(0).size() + Stored(1).size(), 220u);
}

TEST_F(ProducerTest, CloseRefusesThoseWhoWaitAndAnswersTheRest) {
  for (const bool forPool : {true, false}) {
    config.SetBufferMaxSize(forPool ? 100'000 : 32 << 20);
    Open();
    ASSERT_EQ(Outcome(), 0);
    std::atomic<bool> isStalled = true;
    AnswerRows([&](int) { return Eventually([&] { return !isStalled; }) ? 0 : EIO; });
    records.clear();
    // For the pool, 6 * 16'384 = 98'304 bytes fit into 100'000 and a seventh record does not. For
    // the partition, 64 * 16'384 is exactly the mebibyte that may be unanswered, in a pool with
    // plenty of room.
    for (int i = 0; i < (forPool ? 6 : 64); ++i) Send(wholeRow);
    TestRecord& late = Record(wholeRow);
    if (forPool) {
      EXPECT_EQ(late.SendWith(producer.get(), false), ENOMEM);
    }

    // Close frees the producer, so the fixture must give it up first.
    SkarelProducer* closing = producer.release();
    std::jthread sender([&] {
      // The server stalls until this send has been refused. Close must therefore turn away those
      // who wait before it waits for answers, or neither would end.
      EXPECT_EQ(late.SendWith(closing), EINVAL);
      isStalled = false;
    });
    const BufferPool& pool = closing->bufferPool();
    // Close may start only when the sender really waits. In the pool it shows as a waiter; at the
    // partition it has its claim already, which makes 65 * 16'384 bytes, more than 1 << 20.
    EXPECT_TRUE(Eventually([&] { return pool.HasWaiters() || pool.BytesUsed() > 1 << 20; }));
    EXPECT_EQ(closing->Close(), 0);
    for (const TestRecord& record : records) {
      EXPECT_EQ(std::tuple(record.answers.load(), record.err),
                &record == &late ? std::tuple(0, -1) : std::tuple(1, 0));
    }
    // The old function refers to `isStalled`, which ends with this round.
    AnswerRows([](int) { return 0; });
  }
}

TEST_F(ProducerTest, ASilentServerHoldsUpNeitherOtherStreamsNorTheClose) {
  streams.AddStream("/r");
  const SkarelTopicFeed away("/r", "away", 0);
  Open();
  ASSERT_EQ(Outcome(&away), 0);
  ASSERT_EQ(Outcome(), 0);
  std::atomic<bool> isSilent = false;
  const auto silence = [&](standin::Call& call) {
    // Only requests that mention the topic "away" stay unanswered, so other reads on the same
    // servers go through.
    if (call.request.message.find("away") == std::string::npos) return;
    call.delivery.silent = isSilent = true;
  };
  cluster.Inject(kTableServers, GetProc, {0, silence}, cluster.kAlways);
  clock.Advance(std::chrono::minutes(5));
  ASSERT_TRUE(Eventually([&] { return isSilent.load(); }));
  // Sends to a replaced stream recover once the refresher has looked at it, which must happen
  // while its question about the other stream hangs.
  stream = streams.AddStream("/s");
  EXPECT_TRUE(Eventually([&] { return Outcome() == 0; }));

  const auto start = std::chrono::steady_clock::now();
  producer.reset();
  // Measured in real time, as the clock of the test would not show a Close that hangs.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST_F(ProducerTest, EachProducerActsForItsOwnUser) {
  const auto open = [&](uint32_t uid) {
    const currentUserInfo user{.userID = uid, .groups = {uid}};
    return Producer(SkarelProducer::GetProducer(&config, {.user = user}));
  };
  config.SetIsIdempotentProducer(true);
  // The thread acts as a third user, so a call made under the thread's identity instead of the
  // producer's would show up as 999.
  const ScopedIdentity asSomebodyElse(currentUserInfo{.userID = 999, .groups = {999}});
  const standin::Fid own[] = {streams.AddStream("/a"), streams.AddStream("/b")};
  const SkarelTopicFeed ownFeeds[] = {{"/a", "t", 0}, {"/b", "t", 0}};
  Producer producers[] = {open(1000), open(1001)};
  for (const int i : {0, 1, 0, 1}) {
    ASSERT_EQ(Record({}, &ownFeeds[i]).SendWith(producers[i].get()), 0);
    // The feed caches a topic for each producer; mixing them up would send the record as the wrong
    // client.
    ASSERT_EQ(Record().SendWith(producers[i].get()), 0);  // one handle for both
    ASSERT_EQ(producers[i]->Flush(), 0);
    EXPECT_EQ(records.back().err, 0);
    EXPECT_EQ(Stored().back().producer, producers[i]->config().clientId());
    const SkarelTopicFeed* feed = &ownFeeds[i];
    int64_t end;
    EXPECT_EQ(producers[i]->EndOffsetsSync({&feed, 1}, &end, 1000), 0);
  }
  for (const int i : {0, 1}) {
    // Closing first includes the calls that retire the ids among those checked.
    producers[i].reset();
    for (const auto& [procedure, uid] : cluster.tables().Users(own[i])) {
      EXPECT_EQ(uid, 1000u + i) << procedure;
    }
  }
  EXPECT_EQ(SaveThreadLocalUserInfo()->userID, 999u);
  // Without a user the process's own identity counts, and not the 999 that the thread still acts
  // as.
  Open();
  EXPECT_EQ(Outcome(), 0);
  EXPECT_EQ(cluster.requests<PutRequest>(kTableServers, PutProc).back().creds().uid(), getuid());
}

TEST_F(ProducerTest, AnIdempotentOneGetsUsesAndRetiresItsIds) {
  config.SetIsIdempotentProducer(true);
  Open();
  const auto idRequests = [&] { return cluster.calls(kStreamServers, InitPIDProc); };
  cluster.Inject(kStreamServers, InitPIDProc, Fault::Status(EACCES));
  EXPECT_EQ(Outcome(), EACCES);
  streams.Configure([](auto& settings) { settings.window = 0; });
  Send(wholeRow);
  EXPECT_EQ(Outcome(), EPROTO);
  EXPECT_EQ(idRequests(), 12u);

  streams.Configure([](auto& settings) { settings.window = 2; });
  cluster.Inject(kTableServers, PutProc, Fault::Drop(), 2, 1);
  for (int i = 0; i < 20; ++i) Send(wholeRow);
  ASSERT_EQ(producer->Flush(), 0);
  // One further request for an id served all 20 rows, and the puts whose replies were lost left no
  // duplicates.
  EXPECT_EQ(std::tuple(Stored().size(), idRequests()), std::tuple(20u, 13u));

  streams.ExpireProducerIds(stream);
  // The server's refusal arrives by callback. From then on the producer knows, and Send itself
  // refuses the record without a put.
  EXPECT_EQ(Outcome(), EKEYEXPIRED);
  const uint64_t puts = cluster.calls(kTableServers, PutProc);
  EXPECT_EQ(Record().SendWith(producer.get()), EKEYEXPIRED);
  producer.reset();
  // Close expires the id of each partition. Partition 0 refuses the expiry record, as its id is
  // known to have expired; partition 1 sends one, which leaves no message behind.
  EXPECT_EQ(cluster.calls(kTableServers, PutProc), puts + 1);  // for the other partition
  EXPECT_TRUE(Stored(1).empty());
}

// All that the process writes would miss the threads.
TEST_F(ProducerTest, PartitionsWaitForTheirIdsWithoutThreads) {
  constexpr int kPartitions = 140;  // the write queue has fewer threads
  config.SetIsIdempotentProducer(true);
  streams.SetTopic(stream, "t", kPartitions);
  Open();
  cluster.Inject(kStreamServers, InitPIDProc, Fault::Deliver({.silent = true}), cluster.kAlways);
  std::deque<SkarelTopicFeed> feeds;
  // Each record fills a row in a partition of its own, so 140 partitions need an id at the same
  // time.
  for (int i = 0; i < kPartitions; ++i) Send(wholeRow, &feeds.emplace_back("/s", "t", i));
  std::jthread flush([&] { EXPECT_EQ(producer->Flush(), 0); });
  EXPECT_TRUE(
      Eventually([&] { return cluster.calls(kStreamServers, InitPIDProc) == kPartitions; }));
  cluster.Heal();
  // The silent calls would go on waiting after the faults are lifted; losing the connection makes
  // them try again.
  cluster.server(0).CloseConnections();
  flush.join();
  for (const TestRecord& record : records) EXPECT_EQ(record.err, 0);
}

TEST_F(ProducerTest, AnExpiredIdIsForgottenWithItsIdleTopic) {
  config.SetIsIdempotentProducer(true);
  Open();
  std::latch hasSent(1), isOver(1);
  // The thread stays alive and keeps its reference to the topic, so forgetting the id must not
  // depend on the last reference going away.
  const std::jthread idle([&] {  // whatever a thread remembers of its sends
    EXPECT_EQ(Outcome(), 0);
    hasSent.count_down();
    isOver.wait();
  });
  hasSent.wait();
  for (const bool isNoticed : {true, false}) {
    streams.ExpireProducerIds(stream);
    if (isNoticed) {
      EXPECT_EQ(Outcome(), EKEYEXPIRED);
    }
    for (int cycle = 0; cycle <= 60; ++cycle) {
      // Refused sends do not mark the topic as active, so it ages through its 60 idle cycles in
      // spite of them.
      if (isNoticed && cycle > 0) {
        EXPECT_EQ(Record().SendWith(producer.get()), EKEYEXPIRED);
      }
      (void)producer->topics().PruneIdleTopics();
    }
    // The topic comes back with a new id. In the second round nobody had noticed the expiry, and
    // the old id would have failed here.
    EXPECT_EQ(Outcome(), 0);
  }
  // `idle` is joined at the end of the scope, and would wait at the latch for ever without this.
  isOver.count_down();
}

}  // namespace
}  // namespace kivo::fs::test
