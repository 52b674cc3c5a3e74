// Messages a second from Java, over those from C: one thread, three servers, eight partitions. The
// servers number what is sent and discard it, so that their work hides little of Java's.
#include "bench/compare.h"
#include "bench/report.h"
#include "include/kivo/streams.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"
#include "testing/java/java_vm.h"

namespace kivo::fs {
namespace {

// Divides evenly: 31,250 messages in each partition. JavaPoll waits for exactly kStored messages,
// so a remainder lost in the division would keep it polling forever.
constexpr int kPartitions = 8, kStored = 250'000;

// Takes an error, not a condition: zero goes on and anything else aborts. Conditions passed to it
// must therefore say what went wrong.
void Check(int err) {
  if (err != 0) abort();
}

// The cluster comes before the home that is given it. The producer and the partitions are made in
// the constructor's body, when all members exist.
struct World {
  static World& Get() {
    static World& world = *new World;  // lives as long as its threads
    return world;
  }

  World() {
    standin::StandInCluster::KeepFreedMemory();
    standin::Streams& streams = cluster.streams();
    const standin::Fid stream = streams.AddStream("/s", {.partitions = kPartitions});
    // JavaProduce writes to one topic and JavaPoll reads the other, so neither changes what the
    // other measures.
    for (const char* topic : {"sent", "stored"}) streams.SetTopic(stream, topic, kPartitions);
    const std::vector<standin::StreamMessage> messages(kStored / kPartitions,
                                                       {.value = std::string(100, 'v')});
    for (int id = 0; id < kPartitions; ++id) {
      streams.Append({stream, "stored", id}, messages);
      Check(streams_topic_partition_create("/s:sent", id, &partitions[id]));
    }
    cluster.tables().Configure([](auto& settings) { settings.discardPuts = true; });
    Check(streams_config_create(&config));
    // A consumer with no committed position starts at the oldest message. With automatic commits
    // off as well, each new consumer reads the whole topic again, as every repetition of JavaPoll
    // needs.
    Check(streams_config_set(config, "auto.offset.reset", "earliest"));
    Check(streams_config_set(config, "enable.auto.commit", "false"));
    Check(streams_producer_create(config, &producer));
  }

  template <class... Arguments>
  void Java(const char* method, const Arguments&... arguments) {
    const std::string thrown = vm.Run(method, arguments...).thrown;
    fputs(thrown.c_str(), stderr);
    // True if something was thrown, which Check takes for an error.
    Check(!thrown.empty());
  }

  standin::StandInCluster cluster{{.servers = 3}};
  standin::KivoHome home{{&cluster}};
  standin::JavaVm vm{{.checked = false}};
  streams_config_t config;
  streams_producer_t producer;
  streams_topic_partition_t partitions[kPartitions];
};

void JavaProduce(benchmark::State& state) {
  World& world = World::Get();
  const std::string value(state.range(0), 0);
  // Sends about 16 MiB whatever the size: 167,772 messages of 100 bytes, or 4096 of 4096.
  const int messages = (16 << 20) / value.size();
  // Each record is destroyed only once it has been answered for. If err is set, the expression is
  // true without the destroy being called, and Check aborts.
  const auto answered = [](int32_t err, void* record, int, int64_t, void*) {
    Check(err || streams_producer_record_destroy(record));
  };
  const auto c = [&] {
    // Takes the partitions in turn, so that all eight get an equal share.
    for (int i = 0; i < messages; ++i) {
      streams_producer_record_t record;
      Check(streams_producer_record_create(world.partitions[i % kPartitions], nullptr, 0,
                                           value.data(), value.size(), &record));
      Check(streams_producer_send(world.producer, record, answered, nullptr));
    }
    // Sending only hands records over. The flush waits for their answers, so the timing covers
    // delivery, and no callback is left when value goes away.
    Check(streams_producer_flush(world.producer));
  };
  const auto java = [&] { world.Java("TimedStreams.produce", messages, value.size()); };
  const double ratio = bench::Compare(state, c, java);
  state.SetItemsProcessed(state.iterations() * messages);
  bench::Report(state, {.value = ratio, .atLeast = 0.6});
}
BENCHMARK(JavaProduce)->Arg(100)->Arg(4096)->UseManualTime()->Unit(benchmark::kMillisecond);

void JavaPoll(benchmark::State& state) {
  World& world = World::Get();
  // Creating, subscribing and destroying the consumer are part of the time, spread over 250,000
  // messages.
  const auto c = [&] {
    streams_consumer_t consumer;
    const char* topic = "/s:stored";
    Check(streams_consumer_create(world.config, &consumer));
    Check(streams_consumer_subscribe_topics(consumer, &topic, 1, nullptr, nullptr, nullptr));
    for (int left = kStored; left > 0;) {
      streams_consumer_record_t* records;
      uint32_t count, size;
      Check(streams_consumer_poll(consumer, 1000, &records, &count));
      // A poll may end after its second with nothing, for instance while partitions are still
      // being assigned. It is then repeated and not counted.
      if (count == 0) continue;
      void* value;
      // The size is compared only after the call succeeded, as it is not set before.
      Check(streams_msg_get_value(records[0], 0, &value, &size) || size != 100);
      Check(streams_consumer_record_destroy(records[0]));
      --left;
    }
    Check(streams_consumer_destroy(consumer));
  };
  const double ratio = bench::Compare(state, c, [&] { world.Java("TimedStreams.poll", kStored); });
  state.SetItemsProcessed(state.iterations() * kStored);
  bench::Report(state, {.value = ratio, .atLeast = 0.6});
}
BENCHMARK(JavaPoll)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kivo::fs
