// Producers against what the stand-in has stored. SEED repeats a run as far as threads allow, and
// RECORDS sets how many are sent.

#include <random>

#include "fs/client/skarel/cc/test_stream.h"
#include "testing/seal.h"

namespace kivo::fs::test {
namespace {

using standin::StandInCluster;

// Sends random records through producers and compares the partition and offset that each was told
// with what the test clusters have stored. The first test covers a plain and a secure stream and
// also asks for offsets by time. The second has four threads send while another splits and moves
// tablets, restarts servers and loses replies. Both wait until the producer is done before they
// read the store, and both demand exactly one answer for each record.
int Setting(const char* name, int usual) { return getenv(name) ? atoi(getenv(name)) : usual; }

class Random : public std::mt19937 {
 public:
  using std::mt19937::mt19937;
  // Yields 0 to limit - 1, so the limit must be positive.
  int Below(int limit) { return (*this)() % limit; }
};

// Mostly small messages with a few extremes, so that batches of very different sizes arise. Half
// of them have a key.
StreamMessage AnyMessage(Random& random, int number) {
  StreamMessage message;
  if (random.Below(2)) message.key = "key" + std::to_string(random.Below(1000));
  message.value = std::to_string(number);
  // In 499 of 500 cases the padding stays below 200 bytes; otherwise it may reach 39,999.
  message.value.append(random.Below(random.Below(500) ? 200 : 40'000), random.Below(256));
  // Starts between -17 and 2, so 18 of 20 messages get no header, one gets one and one gets two.
  for (int i = random.Below(20) - 17; i > 0; --i) {
    message.headers.emplace_back("h", std::string(random.Below(3), 'v'));
  }
  // Times grow by 10 a message but are shifted by up to 499, and now and then by far more. Number
  // 7 lies between 1,000,070 and 1,000,569 as a rule, so a later record is often older than its
  // neighbour.
  message.time = 1'000'000 + 10 * number + random.Below(random.Below(300) ? 500 : 100'000);
  return message;
}

// Needs at least one stored message, as it takes the last one and picks another at random.
void ExpectOffsetsOf(const std::vector<StreamMessage>& stored, const SkarelTopicFeed* feed,
                     SkarelProducer& producer, Random& random) {
  int64_t offset, time;
  ASSERT_EQ(producer.EndOffsetsSync({&feed, 1}, &offset, 60'000), 0);
  // Offsets count from 0 without gaps, so the end is the number of messages.
  EXPECT_EQ(offset, std::ssize(stored));
  // Asks for the very first message, for one that exists, for a time just after the last one,
  // which an earlier message may still reach, and for a time beyond them all.
  for (const int64_t asked : {int64_t{0}, stored[random.Below(stored.size())].time,
                              stored.back().time + 1, int64_t{1} << 40}) {
    int err;
    ASSERT_EQ(producer.OffsetsForTimes({&feed, 1}, 60'000, &asked, &offset, &time, &err), 0);
    // The answer is the first message in offset order that is recent enough, not the one with the
    // nearest time.
    const auto found = std::ranges::find_if(stored, [&](auto& one) { return one.time >= asked; });
    // If there is none, offset and time must be those of an empty message.
    const StreamMessage expected = found == stored.end() ? StreamMessage() : *found;
    EXPECT_EQ(std::tie(offset, time), std::tie(expected.offset, expected.time));
  }
}

TEST(Producer, EveryRecordLiesAtTheOffsetThatItWasTold) {
  constexpr int kPartitions = 3;
  StandInCluster plain({.servers = 2});
  StandInCluster secure({.name = "secure", .serverKey = standin::RandomBytes(standin::kKeySize)});
  const standin::KivoHome home({&plain, &secure});
  UnreachableDivas::directory = home.path().c_str();
  const std::tuple<StandInCluster&, standin::Fid, const char*> streams[] = {
      {plain, plain.streams().AddStream("/s", {.partitions = kPartitions}), "/s"},
      {secure, secure.streams().AddStream("/s", {.partitions = kPartitions, .wireSecure = true}),
       "/kivo/secure/s"}};
  std::deque<SkarelTopicFeed> feeds;
  for (const auto& [cluster, fid, path] : streams) {
    for (const char* topic : {"a", "b"}) {
      // -1 leaves the choice of the partition to the producer. Two streams, two topics and four
      // numbers make 16 feeds.
      for (int id = -1; id < kPartitions; ++id) feeds.emplace_back(path, topic, id);
    }
  }

  Random random(Setting("SEED", 1));
  // A deque leaves its elements in place while it grows, so records under way keep their
  // addresses. It is declared before the producer and so outlives it.
  std::deque<TestRecord> records;
  const Producer producer(SkarelProducer::GetProducer(nullptr));
  ASSERT_TRUE(producer);
  for (int i = Setting("RECORDS", 30'000); i > 0; --i) {
    records.emplace_back(&feeds[random.Below(feeds.size())], AnyMessage(random, records.size()));
    ASSERT_EQ(records.back().SendWith(producer.get()), 0);
  }
  ASSERT_EQ(producer->Flush(), 0);

  std::map<std::pair<StringRef, int>, std::map<int64_t, StreamMessage>> told;
  for (const TestRecord& record : records) {
    ASSERT_EQ(std::tuple(record.answers.load(), record.err), std::tuple(1, 0));
    if (record.topicFeedID() >= 0) {
      // A partition that the sender names must be kept.
      ASSERT_EQ(record.partition, record.topicFeedID());
    }
    auto& partition = told[{record.topicFullName(), record.partition}];
    // Fails if two records were told the same offset.
    ASSERT_TRUE(partition.emplace(record.offset, record.message).second);
  }
  for (const SkarelTopicFeed& feed : feeds) {
    // Records sent with -1 are checked under the partition that they were told.
    if (feed.topicFeedID() < 0) continue;
    // The comparison serves as the index: 0 for "/s", 1 for the path in the secure cluster.
    const auto& [cluster, fid, path] = streams[feed.streamName() != "/s"];
    const auto stored =
        cluster.streams().Messages({fid, std::string(feed.topicName()), feed.topicFeedID()});
    auto& expected = told[{feed.topicFullName(), feed.topicFeedID()}];
    size_t found = 0;
    for (const StreamMessage& message : stored) {
      const auto one = expected.find(message.offset);
      if (one == expected.end() && message.replyLost) continue;  // it was stored once more
      ASSERT_NE(one, expected.end()) << feed.topicFullName() << " at " << message.offset;
      // The sent message lacks what is known only after storing. These fields are filled in so
      // that the comparison decides on the content, such as key, value, headers and time.
      one->second.offset = message.offset;
      one->second.producer = producer->config().clientId();
      one->second.replyLost = message.replyLost;
      ASSERT_TRUE(message == one->second) << feed.topicFullName() << " at " << message.offset;
      ++found;
    }
    // The loop finds messages nobody was told of; this finds records that were told an offset
    // where nothing lies.
    ASSERT_EQ(found, expected.size());
    ExpectOffsetsOf(stored, &feed, *producer, random);
  }
}

// Whether it is idempotent, and whether it has parallel flushers.
class ProducerModel : public StreamTest,
                      public testing::WithParamInterface<std::tuple<bool, bool>> {
 protected:
  static constexpr int kServers = 3;

  ProducerModel() : StreamTest({.servers = kServers, .replicas = 2}) {}

  // Disturbs the cluster every few milliseconds until it is asked to stop. partitions needs no
  // lock: no other thread uses it meanwhile, and the test reads it again after this thread has
  // been joined.
  void MakeUnrest(const std::stop_token& stop) {
    for (Random random(seed); !stop.stop_requested();) {
      std::this_thread::sleep_for(std::chrono::milliseconds(random.Below(10)));
      const standin::Partition partition{stream, "t", random.Below(partitions)};
      standin::ScriptedPeer& server = cluster.server(random.Below(kServers));
      switch (random.Below(8)) {
        case 0:
          // Splits where the partition's next message will go, so old and new messages end up in
          // different tablets.
          cluster.tables().Split(stream, streams.KeyOf(partition, streams.NextOffset(partition)));
          break;
        case 1:
          cluster.tables().MoveTablet(stream, random.Below(4) ? streams.KeyOf(partition) : "");
          break;
        case 2:
          cluster.tables().Stir(random);
          break;
        case 3:
          server.StopAndWait();
          std::this_thread::sleep_for(std::chrono::milliseconds(random.Below(5)));
          server.Start();
          break;
        case 4:
          // Partitions are added up to 8 while the senders are at work, so feeds with -1 may begin
          // to use them midway.
          if (partitions < 8) streams.SetTopic(stream, "t", ++partitions);
          break;
        case 5:
          cluster.Inject(kTableServers, PutProc, Fault::Drop());
          break;
        default:
          // Cases 6 and 7: two more puts will be cut short by RowStatus.
          busyPuts += 2;
      }
    }
  }

  // A server that is too busy for a row takes none behind it.
  int RowStatus(int row) {
    // Kept per thread, because busyFrom has to last from row 0 to the last row of a put. The rows
    // of one put must therefore be asked in order on one thread.
    thread_local Random random(seed);
    thread_local int busyFrom;
    // Decided once for a put. With 1, row 0 is stored and those from 1 on get EAGAIN; INT_MAX
    // refuses none. The second comparison is needed as another thread may use up the count after
    // the first.
    if (row == 0) busyFrom = busyPuts > 0 && busyPuts-- > 0 ? random.Below(3) : INT_MAX;
    return row >= busyFrom ? EAGAIN : 0;
  }

  void Send(SkarelProducer* producer, int thread, std::deque<TestRecord>* records) {
    // The unrest uses the seed itself, so the senders start one above it and draw different
    // numbers.
    Random random(seed + 1 + thread);
    for (int i = 0, count = Setting("RECORDS", 8000) / 4; i < count; ++i) {
      // Numbers don't collide between threads: thread 1 sends 1, 5, 9 and so on.
      records->emplace_back(&feeds[random.Below(3)], AnyMessage(random, 4 * i + thread));
      ASSERT_EQ(records->back().SendWith(producer), 0);
      if (random.Below(100) != 0) continue;
      ASSERT_EQ(producer->Flush(), 0);
      // Once Flush returns, this thread's records must have been answered, even though other
      // threads keep sending.
      for (const TestRecord& record : *records) ASSERT_EQ(record.answers, 1);
    }
  }

  // The shift keeps a random seed below 2^30, so it isn't negative and the senders' additions
  // can't overflow.
  const int seed = Setting("SEED", std::random_device()() >> 2);
  const SkarelTopicFeed feeds[3] = {{"/s", "t", -1}, {"/s", "t", 0}, {"/s", "t", 1}};
  int partitions = 2;
  std::atomic<int> busyPuts = 0;
};

TEST_P(ProducerModel, AnswersEveryRecordOnceAndTruly) {
  printf("SEED=%d\n", seed);
  const auto [isIdempotent, isParallel] = GetParam();
  config.SetIsIdempotentProducer(isIdempotent);
  config.SetParallelFlushers(isParallel);
  // Odd seeds take a small buffer that large messages nearly fill, even ones a megabyte.
  config.SetBufferMaxSize(seed % 2 ? 50'000 : 1 << 20);
  config.SetBufferMaxMillis(10);
  streams.SetTopic(stream, "t", partitions);
  streams.Configure([&](standin::StreamSettings& settings) {
    settings.rowStatus = [&](const standin::Partition&, int row) { return RowStatus(row); };
  });
  std::deque<TestRecord> sent[4];
  {
    // The order of declaration governs the end: the senders are joined first, then the producer is
    // destroyed, and the unrest stops last. So the final deliveries are disturbed as well.
    const std::jthread unrest([&](const std::stop_token& stop) { MakeUnrest(stop); });
    const Producer producer(SkarelProducer::GetProducer(&config));
    ASSERT_TRUE(producer);
    std::vector<std::jthread> senders;
    for (int i = 0; i < 4; ++i) senders.emplace_back([&, i] { Send(producer.get(), i, &sent[i]); });
  }

  std::vector<std::vector<StreamMessage>> stored;
  for (int id = 0; id < partitions; ++id) stored.push_back(streams.Messages({stream, "t", id}));
  std::set<std::pair<int, int64_t>> told;
  for (const std::deque<TestRecord>& records : sent) {
    std::vector<int64_t> last(partitions, -1);
    for (const TestRecord& record : records) {
      ASSERT_EQ(std::tuple(record.answers.load(), record.err), std::tuple(1, 0));
      // The offset serves as the index. A partition or offset that doesn't exist makes at() throw.
      const StreamMessage& there = stored.at(record.partition).at(record.offset);
      ASSERT_TRUE(there.value == record.message.value && there.time == record.message.time);
      // Without parallel flushers, the records of one thread must keep their order within a
      // partition: 9 may follow 4, but 3 may not. Threads aren't compared with each other.
      ASSERT_TRUE(isParallel || std::exchange(last[record.partition], there.offset) < there.offset);
      told.emplace(record.partition, record.offset);
    }
  }
  int copies = 0;
  for (int id = 0; id < partitions; ++id) {
    for (const StreamMessage& message : stored[id]) {
      if (told.contains({id, message.offset})) continue;
      // A message that nobody was told of can only be a copy, sent again after a lost reply, and
      // an idempotent producer must leave none.
      ASSERT_TRUE(!isIdempotent && message.replyLost) << id << " at " << message.offset;
      ++copies;
    }
  }
  printf("%lu lost replies, %d copies, %d partitions\n", streams.lostPuts(), copies, partitions);
}

// Runs the four combinations of the two switches.
INSTANTIATE_TEST_SUITE_P(All, ProducerModel, testing::Combine(testing::Bool(), testing::Bool()));

}  // namespace
}  // namespace kivo::fs::test
