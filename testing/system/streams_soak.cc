// Producers send numbered messages while servers come and go. Every acknowledged one must then be
// read at its offset and in order, by one consumer and by a group whose members change.
//
//   cluster --servers 3 --replicas 3 --unrest --stream /s:8 -- streams_soak [SECONDS [SEED]]
#include <streams.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

#include "testing/clock/real_clock.h"
#include "testing/system/check.h"

namespace {

using Clock = kivo::fs::RealClock;

constexpr int kPartitions = 8;
constexpr int kSenders = 2;
constexpr int kPatienceMs = 60'000;
const char* topic = "/s:soak";
// Filled by main before a thread starts and destroyed after the last one has ended, so the threads
// read it without a lock.
std::array<streams_topic_partition_t, kPartitions> partitions;

// Travels as its raw bytes, so it must stay trivially copyable; Poll checks the size and copies it
// back.
struct Value {
  int sender = 0;
  int number = 0;  // counts within the sender's partition
  bool operator==(const Value&) const = default;
};

// The producer's callback gets the address of one of these, so it must not move while its message
// is under way.
struct Sent {
  Value value;
  int partition;
  int64_t offset = -1;  // until it is acknowledged
};

struct Read {
  int partition;
  int64_t offset;
  Value value;
};

using Log = std::array<std::map<int64_t, Value>, kPartitions>;

// Serves producers and consumers alike, as both handles are plain pointers. Without a group no
// group.id is set, and the consumer must be assigned its partitions.
template <class Create>
void* NewClient(Create create, const char* group = nullptr) {
  streams_config_t config;
  void* client;
  CHECK(streams_config_create(&config) == 0);
  // Parallel flushers could store a partition's later messages before its earlier ones, and main
  // checks that order.
  CHECK(streams_config_set(config, "streams.parallel.flushers.per.partition", "false") == 0);
  CHECK(streams_config_set(config, "streams.buffer.max.time.ms", "20") == 0);
  CHECK(streams_config_set(config, "auto.offset.reset", "earliest") == 0);
  // The group's cursors must move by explicit commits alone, since Group compares what it reads
  // with the commits it has noted.
  CHECK(streams_config_set(config, "enable.auto.commit", "false") == 0);
  CHECK(!group || streams_config_set(config, "group.id", group) == 0);
  CHECK(create(config, &client) == 0);
  CHECK(streams_config_destroy(config) == 0);
  return client;
}

void Produce(int sender, unsigned seed, std::chrono::seconds time, std::deque<Sent>* all) {
  const auto stored = [](int32_t err, void* record, int partition, int64_t offset, void* ctx) {
    Sent& sent = *static_cast<Sent*>(ctx);
    // The offset is still -1 at the first callback, so a second one for the same message fails
    // here.
    CHECK(err == 0 && partition == sent.partition && sent.offset == -1 && offset >= 0);
    sent.offset = offset;
    CHECK(streams_producer_record_destroy(record) == 0);
  };
  std::mt19937 random(seed + sender);
  std::array<int, kPartitions> next = {};
  streams_producer_t producer = NewClient(streams_producer_create);
  // The reader waits for a message in each partition, however slow the machine is.
  for (const auto end = Clock::now() + time; Clock::now() < end || std::ranges::min(next) == 0;) {
    for (int burst = 1 + random() % 40; burst > 0; --burst) {
      const int id = random() % kPartitions;
      // A deque keeps its elements in place as it grows, so the pointers given to the record and
      // the callback below hold. With a vector they would dangle.
      Sent& sent = all->emplace_back(Sent{{sender, next[id]++}, id});
      streams_producer_record_t record;
      CHECK(streams_producer_record_create(partitions[id], nullptr, 0, &sent.value, sizeof(Value),
                                           &record) == 0);
      CHECK(streams_producer_send(producer, record, stored, &sent) == 0);
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  // Must come before the sender counts as finished: main looks up the offset of each message, so
  // the callbacks have to be over by then.
  CHECK(streams_producer_destroy(producer) == 0);
}

// False without a message. A partition that has failed is tried again.
bool Poll(streams_consumer_t consumer, Read* read) {
  streams_consumer_record_t* records;
  uint32_t count, size;
  CHECK(streams_consumer_poll(consumer, 50, &records, &count) == 0);
  if (count == 0) return false;
  // From here count is the number of messages in the record. With none, the record is still
  // destroyed and read is left unset.
  CHECK(streams_consumer_record_get_message_count(records[0], &count) == 0);
  if (count > 0) {
    void *tp, *value;
    CHECK(streams_consumer_record_get_topic_partition(records[0], &tp) == 0);
    CHECK(streams_topic_partition_get_partition_id(tp, &read->partition) == 0);
    CHECK(streams_msg_get_offset(records[0], 0, &read->offset) == 0);
    CHECK(streams_msg_get_value(records[0], 0, &value, &size) == 0 && size == sizeof(Value));
    memcpy(&read->value, value, size);
  }
  CHECK(streams_consumer_record_destroy(records[0]) == 0);
  return count > 0;
}

// Reads beside the producers, and then up to the end.
Log ReadAlone(const std::atomic<int>& producing) {
  streams_consumer_t consumer = NewClient(streams_consumer_create);
  CHECK(streams_consumer_assign_partitions(consumer, partitions.data(), kPartitions) == 0);
  Log log;
  const auto step = [&] {
    Read read;
    if (!Poll(consumer, &read)) return;
    auto& messages = log.at(read.partition);
    // Offsets must be dense from the first one read: after 41 only 42 passes, so a gap, a repeat
    // and a step back all fail.
    CHECK(messages.empty() || read.offset == messages.rbegin()->first + 1);
    messages[read.offset] = read.value;
  };
  while (producing > 0) step();
  int64_t ends[kPartitions];
  // Asked once the producers are done, so the ends no longer move. An end is one past the last
  // message: if that is at 99, the end is 100.
  CHECK(streams_get_end_offsets(consumer, partitions.data(), kPartitions, ends, kPatienceMs) == 0);
  for (int id = 0; id < kPartitions; ++id) {
    while (log[id].empty() || log[id].rbegin()->first + 1 < ends[id]) step();
  }
  CHECK(streams_consumer_destroy(consumer) == 0);
  return log;
}

// Members that read a share, commit now and then, and leave with or without a last commit.
class Group {
 public:
  explicit Group(const Log& log) : log_(log), unread_(log) {
    for (const auto& messages : log) total_ += messages.size();
  }

  // Each round is the life of one member. What it read since its last commit may come again to a
  // later member, so the work is done when each message was read at least once, by whichever
  // member.
  void ComeAndGo(unsigned seed) {
    std::mt19937 random(seed);
    while (!IsDone()) {
      streams_consumer_t consumer = NewClient(streams_consumer_create, "g");
      // Outlives the consumer, which is destroyed at the end of the round and whose callback
      // writes to it.
      Member member{this, {}};
      CHECK(streams_consumer_subscribe_topics(consumer, &topic, 1, Assigned, nullptr, &member) ==
            0);
      // With 3000 messages a share is 500 to 549, so it takes at least six lives to read them all.
      for (int share = total_ / 6 + random() % 50; share > 0 && !IsDone();) {
        Read read;
        if (!Poll(consumer, &read)) continue;
        --share;
        CHECK(read.offset >= member.floor.at(read.partition));
        CHECK(log_[read.partition].at(read.offset) == read.value);
        // A commit names the next message to read: after offset 41 it is 42.
        const int64_t cursor = read.offset + 1;
        // A failed commit is no error. The noted cursor then stays lower, which is still a valid
        // floor if the server did store the new one. The mutex is not held during the call.
        const bool isCommitted =
            random() % 20 == 0 &&
            streams_consumer_commit_sync(consumer, &partitions[read.partition], &cursor, 1) == 0;
        std::lock_guard lock(mutex_);
        // Erasing does nothing if the message was read before.
        unread_[read.partition].erase(read.offset);
        if (isCommitted) committed_[read.partition] = cursor;
      }
      CHECK(streams_consumer_destroy(consumer) == 0);
    }
  }

 private:
  using Offsets = std::array<int64_t, kPartitions>;
  struct Member {
    Group* group;
    Offsets floor;  // what had been committed when the member got each partition
  };

  // Locks the mutex, so no consumer call that may run this callback can be made while holding it.
  static void Assigned(streams_topic_partition_t* tps, uint32_t count, void* ctx) {
    Member& member = *static_cast<Member*>(ctx);
    std::lock_guard lock(member.group->mutex_);
    for (uint32_t i = 0; i < count; ++i) {
      int id;
      CHECK(streams_topic_partition_get_partition_id(tps[i], &id) == 0);
      member.floor.at(id) = member.group->committed_[id];
    }
  }

  bool IsDone() {
    std::lock_guard lock(mutex_);
    // Equal to an empty log only when no partition has a message left.
    return unread_ == Log();
  }

  const Log& log_;
  int total_ = 0;
  std::mutex mutex_;  // guards what follows
  Log unread_;
  Offsets committed_ = {};
};

}  // namespace

int main(int argc, char** argv) {
  const std::chrono::seconds time(argc > 1 ? atoi(argv[1]) : 5);
  const unsigned seed = argc > 2 ? strtoul(argv[2], nullptr, 10) : std::random_device()();
  fprintf(stderr, "seed %u\n", seed);
  streams_producer_t maker = NewClient(streams_producer_create);
  int count;
  CHECK(streams_producer_get_num_partitions(maker, topic, &count) == 0 && count == kPartitions);
  CHECK(streams_producer_destroy(maker) == 0);
  for (int id = 0; id < kPartitions; ++id) {
    CHECK(streams_topic_partition_create(topic, id, &partitions[id]) == 0);
  }

  std::array<std::deque<Sent>, kSenders> sent;
  std::atomic<int> producing = kSenders;
  std::vector<std::jthread> threads;
  for (int sender = 0; sender < kSenders; ++sender) {
    threads.emplace_back([&, sender] {
      Produce(sender, seed, time, &sent[sender]);
      // Comes after the producer's destroy, so at zero ReadAlone can ask for the final ends.
      --producing;
    });
  }
  const Log log = ReadAlone(producing);
  // Destroying a jthread joins it, so the lists of sent messages can be read from here on.
  threads.clear();

  size_t acknowledged = 0, stored = 0;
  for (const auto& ofSender : sent) {
    for (const Sent& one : ofSender) CHECK(log[one.partition].at(one.offset) == one.value);
    acknowledged += ofSender.size();
  }
  for (const auto& messages : log) {
    std::array<int, kSenders> next = {};
    for (const auto& [offset, value] : messages) {
      // For one sender 0, 1, 0, 1, 2 passes, as the second 0 and 1 are copies; 0, 2 fails, because
      // 1 was skipped.
      CHECK(value.number <= next.at(value.sender));  // a lower one is a second copy
      if (value.number == next[value.sender]) ++next[value.sender];
    }
    stored += messages.size();
  }
  fprintf(stderr, "%zu acknowledged, %zu stored\n", acknowledged, stored);

  Group group(log);
  for (unsigned member : {1, 2})
    threads.emplace_back([&, member] { group.ComeAndGo(seed ^ member); });
  threads.clear();
  for (void* tp : partitions) CHECK(streams_topic_partition_destroy(tp) == 0);
}
