// The C interface, call by call. testing/system/streams_soak.cc proves it as a whole.
#include <gmock/gmock.h>
#include <sys/wait.h>

#include "fs/client/skarel/cc/listener/listenerimpl.h"
#include "fs/client/skarel/cc/test_stream.h"
#include "include/kivo/streams.h"

namespace kivo::fs::test {
namespace {

// What a send's callback was told. The initial values occur in no expected answer: a failed send
// gives -1 for partition and offset, so -2 means that no call came.
struct Answer {
  static void Note(int32_t err, void*, int partition, int64_t offset, void* ctx) {
    *static_cast<Answer*>(ctx) = {err, partition, offset};
  }
  bool operator==(const Answer&) const = default;

  int err = -1;
  int partition = -2;
  int64_t offset = -2;
};

// Each test gets topic t with two partitions, and a producer and a consumer made from the same
// settings.
class ApiTest : public StreamTest {
 protected:
  ApiTest() {
    SetClientClock(nullptr);  // polls wait for real
    ListenerImpl::heartbeatPeriod = std::chrono::milliseconds(50);
    streams.SetTopic(stream, "t", 2);
    EXPECT_EQ(streams_config_create(&settings), 0);
    // Several tests lean on these. The long buffer time keeps a sent record unanswered until the
    // flush; the limit of 8 bytes lets k with value through, 6 in all, and refuses too long!,
    // which is 9. With earliest, a consumer without a cursor reads what was there before it came,
    // and without auto-commit its cursors move only by the test's own commits.
    for (const auto& [key, value] : {std::pair{"group.id", "g"},
                                     {"client.id", "me"},
                                     {"auto.offset.reset", "earliest"},
                                     {"enable.auto.commit", "false"},
                                     {"streams.buffer.max.time.ms", "1000000"},
                                     {"message.max.bytes", "8"}}) {
      EXPECT_EQ(streams_config_set(settings, key, value), 0);
    }
    EXPECT_EQ(streams_producer_create(settings, &producer), 0);
    EXPECT_EQ(streams_consumer_create(settings, &consumer), 0);
  }
  ~ApiTest() override {
    EXPECT_EQ(streams_producer_destroy(producer), 0);
    // Null once a test has destroyed the consumer itself.
    EXPECT_EQ(consumer ? streams_consumer_destroy(consumer) : 0, 0);
    EXPECT_EQ(streams_config_destroy(settings), 0);
    for (void* tp : {any, first, second}) EXPECT_EQ(streams_topic_partition_destroy(tp), 0);
  }

  // The partition is the caller's to destroy. An id of -1 is accepted here; calls that need a
  // fixed partition refuse it later.
  static void* Partition(int id) {
    void* tp = nullptr;
    EXPECT_EQ(streams_topic_partition_create("/s:t", id, &tp), 0);
    return tp;
  }

  void* Poll() {
    void** records = nullptr;
    uint32_t count = 0;
    // Waits up to 600 times 100 ms, which is a minute. A poll that finds nothing gives 0 and
    // leaves count at 0.
    for (int i = 0; i < 600 && count == 0; ++i) {
      EXPECT_EQ(streams_consumer_poll(consumer, 100, &records, &count), 0);
    }
    return count == 1 ? records[0] : nullptr;
  }

  static std::string ValueOf(void* record) {
    void* value = nullptr;
    uint32_t size = 0;
    EXPECT_EQ(streams_msg_get_value(record, 0, &value, &size), 0);
    return std::string(StringRef(static_cast<char*>(value), size));
  }

  std::string Next() {
    void* record = Poll();
    const std::string value = ValueOf(record);
    EXPECT_EQ(streams_consumer_record_destroy(record), 0);
    return value;
  }

  void *settings = nullptr, *producer = nullptr, *consumer = nullptr;
  void *any = Partition(-1), *first = Partition(0), *second = Partition(1);
};

// The text must be a literal, for it is joined with the newline. That newline pins the end of the
// message, while its start may follow other log output.
#define REFUSED(call, text)                                                             \
  do {                                                                                  \
    testing::internal::CaptureStderr();                                                 \
    const int code = streams_##call;                                                    \
    /* The log may come there, too. */                                                  \
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr(text "\n")); \
    EXPECT_EQ(code, EINVAL);                                                            \
  } while (false)

// Many calls have several bad arguments, and the text shows which check comes first. So config_set
// with a wrong handle and a null value names the value, and the handle only once a value is given.
TEST_F(ApiTest, TheFirstBadArgumentIsNamed) {
  // The array two holds a good partition before a bad one: with a count of 1 it passes, with 2 the
  // second element must be found.
  void *out, *none = nullptr, *two[] = {first, any};
  int64_t offset = -1;
  uint32_t count;
  int number;
  const char* noName = nullptr;
  REFUSED(config_set(consumer, "a", nullptr), "Param value is NULL");
  REFUSED(config_set(consumer, "a", "b"), "Invalid streams_config_t");
  REFUSED(topic_partition_create("", -2, &out), "Topic name has length zero");
  REFUSED(topic_partition_create("s", -2, &out), "Partition id can not be negative");
  REFUSED(topic_partition_create("/s:t*", 0, &out), "Topic name is not valid");
  REFUSED(topic_partition_destroy(settings), "Invalid streams_topic_partition_t");
  REFUSED(get_end_offsets(settings, nullptr, 0, &offset, 0), "topic partition array is NULL");
  REFUSED(get_end_offsets(settings, two, 1, &offset, 0), "Invalid streams_client_t");
  REFUSED(get_begin_offsets(producer, &any, 1, &offset, &number, 0), "Invalid topic partition Id");
  REFUSED(producer_create(consumer, &out), "Invalid streams_config_t");
  // A value without a size is told before a size without a key; the next call gives the value its
  // size, and the key comes up.
  REFUSED(producer_record_create(first, nullptr, 1, "v", 0, &out),
          "value is not NULL but value size is 0");
  REFUSED(producer_record_create(first, nullptr, 1, "v", 1, &out), "key is NULL");
  // Callback, producer, record: each of these three calls mends one argument, which shows the
  // order of the checks.
  REFUSED(producer_send(consumer, first, nullptr, nullptr), "callback is NULL");
  REFUSED(producer_send(consumer, first, Answer::Note, nullptr), "Invalid streams_producer_t send");
  REFUSED(producer_send(producer, first, Answer::Note, nullptr),
          "Invalid streams_producer_record_t");
  REFUSED(producer_send_buffer_get_size(producer, nullptr), "count is NULL");
  REFUSED(consumer_assign_partitions(producer, two, 2), "Invalid streams_consumer_t");
  REFUSED(consumer_assign_partitions(consumer, two, 2), "Invalid topic partition id");
  REFUSED(consumer_assign_partitions(consumer, &none, 1), "Invalid streams_topic_partition_t");
  REFUSED(consumer_pause(consumer, two, 2), "Partition id is negative");
  REFUSED(consumer_subscribe_topics(consumer, &noName, 1, nullptr, nullptr, nullptr),
          "topic name is NULL");
  REFUSED(consumer_poll(producer, 0, nullptr, &count), "Record array is NULL");
  REFUSED(consumer_commit_sync(consumer, two, nullptr, 1), "cursor array is NULL");
  REFUSED(consumer_commit_sync(consumer, two, &offset, 1), "cursor value is negative");
  // Here both faults are told, one to a line, before EINVAL comes back.
  REFUSED(consumer_commit_async(nullptr, two, &offset, 1, nullptr, nullptr),
          "consumer handle is NULL\nconsumer commit callback is NULL");
  REFUSED(consumer_seek(producer, any, -1), "offset is negative");
  REFUSED(consumer_get_offsets_for_times(consumer, two, 1, 0, nullptr, &offset, nullptr, &number),
          "times array is NULL");
  REFUSED(msg_get_offset(first, 0, &offset), "Invalid streams_consumer_record_t");
  REFUSED(assign_info_destroy(nullptr, 0), "assign info is NULL");
}

TEST_F(ApiTest, EachSendIsAnsweredOnce) {
  void *thrower, *record, *big;
  ASSERT_EQ(streams_producer_record_create(second, nullptr, 0, nullptr, 0, &thrower), 0);
  ASSERT_EQ(streams_producer_record_create_v10(second, "k", 1, "value", 5, 5000, &record), 0);
  ASSERT_EQ(streams_producer_record_create(second, nullptr, 0, "too long!", 9, &big), 0);
  Answer answer;
  // 9 bytes exceed the limit of 8. The callback has already run when the call returns, with the
  // same code and no place.
  EXPECT_EQ(streams_producer_send(producer, big, Answer::Note, &answer), E2BIG);
  EXPECT_EQ(answer, (Answer{E2BIG, -1, -1}));

  // The record may be destroyed inside its own callback, while before it that is refused. The
  // exception must not keep the next record from its answer.
  const auto throws = [](int32_t, void* own, int, int64_t, void*) {
    EXPECT_EQ(streams_producer_record_destroy(own), 0);
    throw std::runtime_error("the caller's");
  };
  EXPECT_EQ(streams_producer_send(producer, thrower, throws, nullptr), 0);
  EXPECT_EQ(streams_producer_send(producer, record, Answer::Note, &answer), 0);
  // Nothing has been flushed yet, so the record still waits for its callback.
  REFUSED(producer_send(producer, record, Answer::Note, &answer),
          "Cannot send the record again before callback is returned");
  REFUSED(producer_record_destroy(record),
          "Cannot destroy the record before the callback is returned");
  int status;
  if (fork() == 0) {  // for which nobody would let go of the schedule's mutex
    _exit(streams_producer_send_buffer_get_size(producer, &status) == ENOTCONN ? 0 : 1);
  }
  EXPECT_TRUE(wait(&status) > 0 && status == 0);
  // Once it returns, the callbacks have run. answer.err was E2BIG until then, so 0 proves a second
  // answer.
  EXPECT_EQ(streams_producer_flush(producer), 0);
  EXPECT_EQ(answer.err, 0);
  const std::vector<StreamMessage> stored = streams.Messages({stream, "t", 1});
  ASSERT_EQ(stored.size(), 2u);
  // The thrower has no key. If it lies first, empty() is true and picks index 1; else index 0 is
  // the record with the key.
  const StreamMessage& message = stored[stored[0].key.empty()];
  EXPECT_EQ(std::tie(message.key, message.value, message.time, message.offset),
            std::tuple("k", "value", 5000, answer.offset));
  for (void* done : {record, big}) EXPECT_EQ(streams_producer_record_destroy(done), 0);
}

TEST_F(ApiTest, SeeksAndARecordOutlivesItsConsumer) {
  const int64_t begin = streams.Append({stream, "t", 0}, {{.value = "a", .time = 1000}});
  streams.Append({stream, "t", 0}, {{.value = "b", .time = 2000}});
  int64_t offset, time = 1500;
  int err;
  EXPECT_EQ(streams_consumer_position(consumer, first, &offset), ENOENT);
  ASSERT_EQ(streams_consumer_assign_partitions(consumer, &first, 1), 0);
  EXPECT_EQ(Next(), "a");
  EXPECT_EQ(streams_consumer_seek_to_end(consumer, &first, 1), 0);
  EXPECT_EQ(streams_consumer_position(consumer, first, &offset), 0);
  EXPECT_EQ(offset, begin + 2);
  EXPECT_EQ(streams_get_begin_offsets(producer, &first, 1, &offset, &err, 60'000), 0);
  EXPECT_EQ(offset, begin);
  // Turns a reply into a single row with EACCES and takes its data away, so that the table server
  // seems to refuse the read.
  const auto refuse = [](GetResponse& reply, auto& rows) {
    reply.clear_rows();
    reply.add_rows()->set_row_status(EACCES);
    reply.clear_respsz();
    rows.Clear();
  };
  cluster.Inject(kTableServers, GetProc, Fault::Alter<GetResponse>(refuse));
  EXPECT_EQ(streams_get_begin_offsets(producer, &first, 1, &offset, &err, 60'000), EACCES);
  EXPECT_EQ(err, EACCES);
  cluster.Inject(kTableServers, GetProc, Fault::Alter<GetResponse>(refuse), 3);  // so many tries
  EXPECT_EQ(streams_producer_get_num_partitions(producer, "/s:t", &err), EACCES);
  // The first message from 1500 on is b, as the seek and the next read show.
  EXPECT_EQ(streams_consumer_get_offsets_for_times(consumer, &first, 1, 60'000, &time, &offset,
                                                   nullptr, &err),
            0);
  EXPECT_EQ(streams_consumer_seek(consumer, first, offset), 0);
  EXPECT_EQ(Next(), "b");
  EXPECT_EQ(streams_consumer_seek_to_beginning(consumer, &first, 1), 0);

  void **records, *lent;
  uint32_t count;
  // The alarm kills a child that hangs, and the parent then finds a status other than 0.
  if (fork() == 0) {  // which has nobody to commit, and nothing to end
    alarm(60);
    const bool isRefused = streams_consumer_commit_all_sync(consumer) == ENOTCONN;
    _exit(isRefused && streams_consumer_destroy(consumer) == 0 ? 0 : 1);
  }
  EXPECT_TRUE(wait(&err) > 0 && err == 0);
  // A wakeup that comes before the poll isn't lost: the next poll ends with EINTR though a is
  // there to read, and it clears both outputs. The one after it works again.
  EXPECT_EQ(streams_consumer_wakeup(consumer), 0);
  EXPECT_EQ(streams_consumer_poll(consumer, 60'000, &records, &count), EINTR);
  EXPECT_TRUE(count == 0 && !records);
  void* record = Poll();
  // The exchange leaves null behind, so that the destructor doesn't destroy the consumer twice.
  EXPECT_EQ(streams_consumer_destroy(std::exchange(consumer, nullptr)), 0);
  EXPECT_EQ(ValueOf(record), "a");
  EXPECT_EQ(streams_msg_get_timestamp(record, 0, &time, nullptr), 0);
  EXPECT_EQ(time, 1000);
  REFUSED(msg_get_offset(record, 1, &offset), "Invalid message index");
  char* name;
  ASSERT_EQ(streams_consumer_record_get_topic_partition(record, &lent), 0);
  // This partition belongs to the record and is only lent.
  EXPECT_EQ(streams_topic_partition_destroy(lent), EINVAL);
  ASSERT_EQ(streams_topic_partition_get_topic_name(lent, &name), 0);
  EXPECT_STREQ(name, "/s:t");
  EXPECT_EQ(streams_consumer_record_destroy(record), 0);
}

TEST_F(ApiTest, ACommitFreesOnlyWhatWasTheCallersAndThatOnce) {
  const int64_t begin = streams.Append({stream, "t", 0}, {{.value = "a"}});
  ASSERT_EQ(streams_consumer_assign_partitions(consumer, &first, 1), 0);
  ASSERT_EQ(streams_consumer_assign_more_partitions(consumer, &second, 1), 0);
  void* record = Poll();
  // Taken over by the commit, which frees them; hence malloc, and no free here.
  auto* tps = static_cast<void**>(malloc(3 * sizeof(void*)));
  auto* cursors = static_cast<int64_t*>(malloc(3 * sizeof(int64_t)));
  EXPECT_EQ(streams_consumer_record_get_topic_partition(record, &tps[0]), 0);
  // The same handle twice, though it may be freed only once. tps[0] is lent by the record and may
  // not be freed at all.
  tps[1] = tps[2] = Partition(1);
  cursors[0] = begin + 1;
  cursors[1] = cursors[2] = begin;
  std::atomic<int> result = -1;
  const auto done = [](void** shown, int64_t*, uint32_t count, int32_t err, void* ctx) {
    EXPECT_EQ(count, 3u);
    for (uint32_t i = 0; i < count; ++i) {
      int id = -1;
      // None of the three can be destroyed here: the first is lent, the others are already taken
      // by the library.
      EXPECT_EQ(streams_topic_partition_destroy(shown[i]), EINVAL);
      EXPECT_EQ(streams_topic_partition_get_partition_id(shown[i], &id), 0);
      EXPECT_EQ(id, i > 0);
    }
    *static_cast<std::atomic<int>*>(ctx) = err;
  };
  EXPECT_EQ(streams_consumer_commit_async(consumer, tps, cursors, 3, done, &result), 0);
  // The commit may still be under way, and must not need the record any more.
  EXPECT_EQ(streams_consumer_record_destroy(record), 0);
  ASSERT_TRUE(Eventually([&] { return result != -1; }));
  EXPECT_EQ(result, 0);
  int64_t offset;
  EXPECT_EQ(streams_consumer_committed(consumer, first, &offset), 0);
  EXPECT_EQ(offset, begin + 1);
  EXPECT_EQ(streams.Cursor({stream, "t", 0}, "g").value().offset, begin + 1);
}

TEST_F(ApiTest, ListsWhatItsGroupReads) {
  char** names;
  uint32_t count = 9, groups;
  EXPECT_EQ(streams_consumer_get_subscription(consumer, &names, &count), 0);
  EXPECT_TRUE(count == 0 && !names);
  // Each name is an allocation of its own beside the array, so both are freed.
  const auto takeOnlyName = [&] {
    ASSERT_EQ(count, 1u);
    EXPECT_STREQ(names[0], "/s:t");
    free(names[0]);
    free(names);
  };
  int32_t* numbers;
  ASSERT_EQ(streams_consumer_list_topics(consumer, "/s", &names, &numbers, &count), 0);
  takeOnlyName();
  EXPECT_EQ(numbers[0], 2);
  free(numbers);

  streams.Append({stream, "t", 0}, {{.value = "a"}});
  uint32_t assigned = 0;
  const auto add = [](void**, uint32_t more, void* ctx) { *static_cast<uint32_t*>(ctx) += more; };
  ASSERT_EQ(streams_consumer_subscribe_regex(consumer, "/s:t.*", nullptr, add, nullptr, &assigned),
            0);
  // A record can only come after the assignment, so add has run by now.
  EXPECT_EQ(Next(), "a");
  EXPECT_EQ(assigned, 2u);
  ASSERT_EQ(streams_consumer_get_subscription(consumer, &names, &count), 0);
  takeOnlyName();
  void **tps, *list;
  ASSERT_EQ(streams_consumer_get_assignment(consumer, &tps, &count), 0);
  EXPECT_EQ(count, 2u);
  // These handles are the caller's, as is the array.
  for (uint32_t i = 0; i < count; ++i) EXPECT_EQ(streams_topic_partition_destroy(tps[i]), 0);
  free(tps);

  ASSERT_EQ(streams_consumer_list_groups(consumer, "/s", nullptr, 60'000, &groups, &count, &list),
            0);
  EXPECT_TRUE(groups == 1 && count == 1);
  const char* group;
  int size;
  ASSERT_EQ(streams_assign_info_get_groupid(list, 0, &group, &count), 0);
  EXPECT_EQ(StringRef(group, count), "g");
  ASSERT_EQ(streams_assign_info_list_consumers(list, 0, &names, &size), 0);
  ASSERT_EQ(size, 1);
  EXPECT_STREQ(names[0], "me");
  // The group has one consumer, so index 1 is out of range.
  EXPECT_EQ(streams_assign_info_get_assignment(list, 0, 1, &numbers, &size), EINVAL);
  ASSERT_EQ(streams_assign_info_get_assignment(list, 0, 0, &numbers, &size), 0);
  EXPECT_EQ(std::vector(numbers, numbers + size), (std::vector{0, 1}));
  free(numbers);
  REFUSED(assign_info_destroy(list, 1), "index is Invalid");
  EXPECT_EQ(streams_assign_info_destroy(list, 0), 0);
  // A destroyed entry is refused, but the list stays until destroy_all.
  EXPECT_EQ(streams_assign_info_get_error(list, 0, &size), EINVAL);
  EXPECT_EQ(streams_assign_info_destroy_all(list), 0);

  // What was found before an error comes with it.
  cluster.Inject(kTableServers, ScanProc,
                 Fault::Alter<ScanResponse>([](auto& reply, auto&) { reply.set_nextkey("\3az"); }));
  // The first reply was made to name a next key, so a second scan follows, and this one fails.
  cluster.Inject(kTableServers, ScanProc, Fault::Status(EACCES));
  EXPECT_EQ(streams_consumer_list_groups(consumer, "/s", nullptr, 60'000, &groups, &count, &list),
            EACCES);
  EXPECT_TRUE(groups == 1 && count == 1);
  EXPECT_EQ(streams_assign_info_destroy_all(list), 0);
  EXPECT_EQ(streams_consumer_unsubscribe(consumer), 0);
}

}  // namespace
}  // namespace kivo::fs::test
