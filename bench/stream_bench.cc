// The C interface of streams beside librdkafka, each with its own servers in this process: three of
// them, which store the messages of eight partitions. One thread sends or polls, nothing is copied
// for the caller or compressed, and every acknowledgement is awaited.
#include <benchmark/benchmark.h>
#include <librdkafka/rdkafka.h>
#include <librdkafka/rdkafka_mock.h>
#include <malloc.h>

#include <string>

#include "bench/compare.h"
#include "bench/report.h"
#include "include/kivo/streams.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/streams/streams.h"

namespace kivo::fs {
namespace {

using bench::Check;
using bench::CheckNoError;

// Ours and Peer offer the same two operations: Produce sends messages to the partitions in turn
// and flushes, and Consume reads them with a consumer of its own and returns the seconds. A
// benchmark hands CompareTurns a function that runs both sides once; it sums the turns and reports
// the peer's time over ours, so more than 1 means that ours is faster. Ours keeps one cluster for
// the process and a topic for each object, while a Peer's servers live inside its producer.
// Messages must be produced before they are consumed, and ours stay for later turns until
// DropMessages.
constexpr int kServers = 3;
constexpr int kPartitions = 8;
constexpr int kPatienceMs = 10'000;

// The seconds from the first of `count` messages to the last.
template <class Poll>
double TimePolls(int count, const Poll& poll) {
  // Outside the clock, as it also waits for connections and the first fetch. Of 8000 polls, 7999
  // are timed.
  poll();
  return bench::Seconds([&] {
    for (int i = 1; i < count; ++i) poll();
  });
}

class Ours {
 public:
  Ours() {
    streams().SetTopic(World::Get().stream, topic_, kPartitions);
    for (int id = 0; id < kPartitions; ++id) {
      CheckNoError(streams_topic_partition_create(("/s:" + topic_).c_str(), id, &partitions_[id]));
    }
    CheckNoError(streams_producer_create(nullptr, &producer_));
  }
  // The producer goes before the partitions that it sends to. The cluster outlives this object, so
  // messages left in it would take up memory during later cases.
  ~Ours() {
    CheckNoError(streams_producer_destroy(producer_));
    for (streams_topic_partition_t tp : partitions_)
      CheckNoError(streams_topic_partition_destroy(tp));
    DropMessages();
  }

  void Produce(int count, const std::string& value) {
    // The record has to live until it is acknowledged, so the callback frees it, not the loop.
    // Lacking captures, the lambda converts to the plain function pointer of the C interface.
    const auto stored = [](int32_t err, streams_producer_record_t record, int, int64_t, void*) {
      CheckNoError(err || streams_producer_record_destroy(record));
    };
    for (int i = 0; i < count; ++i) {
      streams_producer_record_t record;
      CheckNoError(streams_producer_record_create(partitions_[i % kPartitions], nullptr, 0,
                                                  value.data(), value.size(), &record));
      CheckNoError(streams_producer_send(producer_, record, stored, nullptr));
    }
    CheckNoError(streams_producer_flush(producer_));
  }

  double Consume(int count) {
    streams_config_t config;
    streams_consumer_t consumer;
    // Stops at the first error. A new consumer that begins at the earliest offset and commits
    // nothing finds the same messages in each turn.
    CheckNoError(streams_config_create(&config) ||
                 streams_config_set(config, "auto.offset.reset", "earliest") ||
                 streams_config_set(config, "enable.auto.commit", "false") ||
                 streams_consumer_create(config, &consumer) || streams_config_destroy(config) ||
                 streams_consumer_assign_partitions(consumer, partitions_, kPartitions));
    const double seconds = TimePolls(count, [&] {
      streams_consumer_record_t* records;
      uint32_t found, size;
      void* value;
      // Insists on one message a poll, so that count polls are count messages; a poll that ends
      // with none fails the run.
      CheckNoError(streams_consumer_poll(consumer, kPatienceMs, &records, &found) || found != 1);
      CheckNoError(streams_msg_get_value(records[0], 0, &value, &size) ||
                   streams_consumer_record_destroy(records[0]));
    });
    CheckNoError(streams_consumer_destroy(consumer));
    return seconds;
  }

  // The peer's servers do that by themselves.
  void DropMessages() {
    for (int id = 0; id < kPartitions; ++id) {
      const standin::Partition partition{World::Get().stream, topic_, id};
      // The next offset lies just past the last message, so this takes in all that are stored.
      streams().Expire(partition, streams().NextOffset(partition));
    }
  }

 private:
  struct World {
    static World& Get() {
      static World& world = *new World;  // lives as long as its threads
      return world;
    }
    World() {
      standin::StandInCluster::KeepFreedMemory();
      mallopt(M_TOP_PAD, 64 << 20);  // also the heaps of other threads, on both sides
    }

    standin::StandInCluster cluster{{.servers = kServers}};
    standin::KivoHome home{{&cluster}};
    standin::Fid stream = cluster.streams().AddStream("/s", {.partitions = kPartitions});
    int numTopics = 0;
  };
  static standin::Streams& streams() { return World::Get().cluster.streams(); }

  // Initialized before the constructor's body, which makes the World on first use. The count gives
  // t1, t2 and so on, so an object never meets another's messages.
  const std::string topic_ = "t" + std::to_string(++World::Get().numTopics);
  streams_topic_partition_t partitions_[kPartitions];
  streams_producer_t producer_;
};

class Peer {
 public:
  Peer() {
    // Setting the number of mock brokers makes the producer start the servers itself. The queue
    // must hold the up to 250,000 messages of a run, as rd_kafka_produce fails when it is full.
    rd_kafka_conf_t* conf = Conf({{"test.mock.num.brokers", std::to_string(kServers)},
                                  {"queue.buffering.max.messages", "1000000"}});
    rd_kafka_conf_set_dr_msg_cb(conf, [](rd_kafka_t*, const rd_kafka_message_t* message, void*) {
      CheckNoError(message->err);
    });
    Check((producer_ = rd_kafka_new(RD_KAFKA_PRODUCER, conf, nullptr, 0)) != nullptr);
    CheckNoError(rd_kafka_mock_topic_create(cluster(), "t", kPartitions, 1));
    Check((topic_ = rd_kafka_topic_new(producer_, "t", nullptr)) != nullptr);
  }
  ~Peer() {
    rd_kafka_topic_destroy(topic_);
    rd_kafka_destroy(producer_);
  }

  void Produce(int count, std::string& value) {
    for (int i = 0; i < count; ++i) {
      // With flags of 0 librdkafka neither copies nor frees the value, so it must stay unchanged
      // until the flush below has seen it delivered.
      CheckNoError(rd_kafka_produce(topic_, i % kPartitions, 0, value.data(), value.size(), nullptr,
                                    0, nullptr));
      // Runs the delivery callbacks due by now, without waiting, so that reports don't pile up
      // until the flush.
      if (i % 1024 == 0) rd_kafka_poll(producer_, 0);
    }
    CheckNoError(rd_kafka_flush(producer_, kPatienceMs));
  }

  // With its default queue it would pause for a second whenever that is full.
  double Consume(int count) {
    rd_kafka_conf_t* conf =
        Conf({{"bootstrap.servers", rd_kafka_mock_cluster_bootstraps(cluster())},
              {"group.id", "g"},
              {"enable.auto.commit", "false"},
              {"queued.min.messages", "1000000"},
              {"fetch.wait.max.ms", "10"}});
    rd_kafka_t* consumer = rd_kafka_new(RD_KAFKA_CONSUMER, conf, nullptr, 0);
    Check(consumer != nullptr);
    rd_kafka_topic_partition_list_t* list = rd_kafka_topic_partition_list_new(kPartitions);
    for (int id = 0; id < kPartitions; ++id) {
      // An explicit offset of 0 starts each turn at the first message, with no regard to what the
      // group has committed.
      rd_kafka_topic_partition_list_add(list, "t", id)->offset = 0;
    }
    CheckNoError(rd_kafka_assign(consumer, list));
    rd_kafka_topic_partition_list_destroy(list);
    const double seconds = TimePolls(count, [&] {
      rd_kafka_message_t* message = rd_kafka_consumer_poll(consumer, kPatienceMs);
      // Null means that the time ran out; an error comes as a message with err set.
      Check(message && message->err == 0);
      rd_kafka_message_destroy(message);
    });
    CheckNoError(rd_kafka_consumer_close(consumer));
    rd_kafka_destroy(consumer);
    return seconds;
  }

 private:
  static rd_kafka_conf_t* Conf(
      std::initializer_list<std::pair<const char*, std::string>> settings) {
    rd_kafka_conf_t* conf = rd_kafka_conf_new();
    CheckNoError(rd_kafka_conf_set(conf, "log_level", "3", nullptr, 0));
    for (const auto& [key, value] : settings) {
      CheckNoError(rd_kafka_conf_set(conf, key, value.c_str(), nullptr, 0));
    }
    return conf;
  }
  rd_kafka_mock_cluster_t* cluster() const { return rd_kafka_handle_mock_cluster(producer_); }

  rd_kafka_t* producer_;
  rd_kafka_topic_t* topic_;
};

// One turn of each side, in seconds. The first is a warm-up.
struct Turn {
  double peer, ours;
};

template <class Take>
void CompareTurns(benchmark::State& state, int count, double target, const Take& take) {
  take();
  Turn total{};
  for (auto _ : state) {
    const Turn turn = take();
    total = {total.peer + turn.peer, total.ours + turn.ours};
    state.SetIterationTime(turn.ours);
  }
  state.counters["ours"] = state.iterations() * count / total.ours;
  state.counters["peer"] = state.iterations() * count / total.peer;
  bench::Report(state, {.value = total.peer / total.ours, .atLeast = target});
}

void ProducingBesidePeer(benchmark::State& state) {
  std::string value(state.range(0), 'v');
  const bool isSmall = value.size() < 1000;
  const int count = isSmall ? 250'000 : 25'000;
  Ours ours;
  Peer peer;
  CompareTurns(state, count, isSmall ? 0.8 : 1, [&] {
    // Outside both clocks. The braces below are evaluated from left to right, so the peer's turn
    // ends before ours begins.
    ours.DropMessages();
    return Turn{bench::Seconds([&] { peer.Produce(count, value); }),
                bench::Seconds([&] { ours.Produce(count, value); })};
  });
}
BENCHMARK(ProducingBesidePeer)->Arg(100)->Arg(4096)->UseManualTime()->Iterations(5);

// The peer's servers keep some 5 MB of a partition, so there can't be more.
void PollingBesidePeer(benchmark::State& state) {
  std::string value(state.range(0), 'v');
  // 8000 messages of 4096 bytes are 1000 or 4.1 MB to a partition, and 250,000 of 100 bytes are
  // 3.1 MB, both under that bound.
  const int count = value.size() < 1000 ? 250'000 : 8000;
  Ours ours;
  Peer peer;
  ours.Produce(count, value);
  peer.Produce(count, value);
  CompareTurns(state, count, 0.7, [&] { return Turn{peer.Consume(count), ours.Consume(count)}; });
}
BENCHMARK(PollingBesidePeer)->Arg(100)->Arg(4096)->UseManualTime()->Iterations(5);

}  // namespace
}  // namespace kivo::fs
