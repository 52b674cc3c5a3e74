// Java's natives for streams, through the shared library.
#include "include/kivo/streams.h"

#include <sys/stat.h>

#include <filesystem>

#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"
#include "testing/java/java_test.h"

namespace kivo::fs::standin {
namespace {

// Gives each test a stream /s whose topic t has one partition, so that partition 0 is where its
// messages are.
class JavaStreams : public JavaTest {
 protected:
  // The members below are initialised before this body runs, so the stream is there when its topic
  // is set.
  explicit JavaStreams(JavaVm::Options options = {}) : JavaTest({}, options) {
    streams.SetTopic(stream, "t", 1);
  }

  // Must stay declared before the stream, whose initialiser goes through this reference.
  Streams& streams = cluster.streams();
  const Fid stream = streams.AddStream("/s", {.autoCreate = false});
};

// Starts from the plain JavaTest, since Java itself has to make /s here; its fid is looked up only
// after Java has run.
TEST_F(JavaTest, MakesAStreamAndReadsWhatItSent) {
  Java("Streams.administer");
  Java("Streams.prove", 3, 0);
  const auto stored = cluster.streams().Messages({cluster.tables().Find("/s"), "t", 1});
  ASSERT_EQ(stored.size(), 500u);
  // The expected offset is taken from the stored message itself, so this compares all but the
  // offset.
  EXPECT_EQ(stored[0], (StreamMessage{"k", "v1", {{"h", "x1"}}, 5001, "p", stored[0].offset}));
}

TEST_F(JavaStreams, CAndJavaReadEachOther) {
  Java("Streams.sendOne", "j", "from Java", 5000);

  streams_config_t config;
  streams_topic_partition_t partition;
  streams_producer_t producer;
  streams_producer_record_t sent;
  ASSERT_EQ(streams_config_create(&config), 0);
  ASSERT_EQ(streams_config_set(config, "auto.offset.reset", "earliest"), 0);
  ASSERT_EQ(streams_topic_partition_create("/s:t", 0, &partition), 0);
  ASSERT_EQ(streams_producer_create(config, &producer), 0);
  // 1 and 6 are the lengths of "c" and "from C"; 6000 is the time that Java's read shows in front
  // of the record.
  ASSERT_EQ(streams_producer_record_create_v10(partition, "c", 1, "from C", 6, 6000, &sent), 0);
  const auto destroy = [](int32_t, void* record, int, int64_t, void*) {
    streams_producer_record_destroy(record);
  };
  // The callback destroys the record, so the test must not touch it after the send.
  ASSERT_EQ(streams_producer_send(producer, sent, destroy, nullptr), 0);
  ASSERT_EQ(streams_producer_destroy(producer), 0);
  EXPECT_EQ(Java("Streams.read", 2), "[5000[/s:t, j, from Java, h, x], 6000[/s:t, c, from C]]");

  streams_consumer_t consumer;
  streams_consumer_record_t* records;
  uint32_t count = 0, size;
  ASSERT_EQ(streams_consumer_create(config, &consumer), 0);
  ASSERT_EQ(streams_consumer_assign_partitions(consumer, &partition, 1), 0);
  ASSERT_EQ(streams_consumer_poll(consumer, 60'000, &records, &count), 0);
  // One record for two messages: a record can hold several, and the index 0 in the calls below
  // picks the first of them, which Java sent.
  ASSERT_EQ(count, 1u);
  void* value;
  int64_t time;
  int type;
  ASSERT_EQ(streams_msg_get_value(records[0], 0, &value, &size), 0);
  ASSERT_EQ(streams_msg_get_timestamp(records[0], 0, &time, &type), 0);
  // Built from pointer and size, so that no terminating zero is needed.
  EXPECT_EQ(std::string(static_cast<char*>(value), size), "from Java");
  EXPECT_EQ(time, 5000);
  streams_consumer_record_destroy(records[0]);
  streams_consumer_destroy(consumer);
}

TEST_F(JavaStreams, CallbacksArriveAndAreLetGo) { Java("Streams.events"); }

TEST_F(JavaStreams, ACommitIsCompletedAlsoAfterTheClose) {
  streams.Append({stream, "t", 0}, {{.value = "v"}});
  // Each answer of the table servers comes 100 ms late, which leaves the commit time to be under
  // way when Java closes.
  cluster.Inject(kTableServers, Procedures::kAny, Fault::Delay(std::chrono::milliseconds(100)),
                 Procedures::kAlways);
  Java("Streams.commitAndClose");
}

struct SmallHeap : JavaStreams {
  SmallHeap() : JavaStreams({.checked = false}) {}
};

TEST_F(SmallHeap, AnswersWaitForRoom) { Java("Streams.answerIntoAFullHeap"); }

TEST_F(JavaStreams, ACallbackEndsWhereTheProducerOrTheCodeChanges) {
  Java("Streams.twoProducersInOneRow");
  streams.Configure([](StreamSettings& settings) {
    // Refuses row 15 alone; Java is told the same error number below.
    settings.rowStatus = [](const Partition&, int row) { return row == 15 ? EINVAL : 0; };
  });
  Java("Streams.oneRefusedRow", EINVAL);
}

TEST_F(JavaStreams, AThrowingRebalanceCostsNoMessage) {
  streams.Append({stream, "t", 0}, {{.value = "v"}});
  Java("Streams.throwWhenAssigned");
}

TEST_F(JavaStreams, TellsTheFeedsOfATablet) {
  streams.Append({stream, "t", 0}, {{.value = "v"}});
  // The last tablet of the stream; its fid goes to Java as three separate numbers.
  const Fid tablet = cluster.tables().TabletsOf(stream).back().fid;
  EXPECT_NE(Java("Streams.statTablet", tablet.cid, tablet.cinum, tablet.uniq), "");
}

TEST_F(JavaStreams, AllThreadsActForTheUserOfTheOpen) {
  if (getuid() != 0) GTEST_SKIP() << "Only root can allow a process to act for others";
  setenv("KIVO_IMPERSONATION_ENABLED", "", 1);
  std::filesystem::create_directories(home.path() + "/conf/proxy/root");
  // Mode 0755 whatever the umask was, so that users other than the owner can look into the
  // directory.
  chmod((home.path() + "/conf/proxy").c_str(), 0755);
  Java("Streams.actsFor", "bin", 2);
  // Makes sure that user 2 has put something, as the loop below would also pass with nothing
  // recorded.
  EXPECT_TRUE(cluster.tables().Users(stream).contains({PutProc, 2}));
  for (const auto& [procedure, uid] : cluster.tables().Users(stream)) {
    EXPECT_EQ(uid, 2u) << procedure;
  }
}

TEST_F(JavaStreams, BadInputHurtsOnlyItself) {
  Java("Streams.badSends");
  Java("Streams.badConsumerCalls");
}

}  // namespace
}  // namespace kivo::fs::standin
