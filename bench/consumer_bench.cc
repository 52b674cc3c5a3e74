// What polls cost beside bare fetch calls for the same rows, to a server that replays its replies.
// Each case runs both in turns and tells the ratio.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <thread>

#include "bench/compare.h"
#include "bench/report.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/client/test_rows.h"
#include "fs/client/skarel/cc/listener/partitions.h"
#include "fs/client/skarel/cc/listener/result_set.h"
#include "fs/client/skarel/cc/producer/producer.h"
#include "fs/common/skarel/key_format.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"

namespace kivo::fs {
namespace {

using bench::Check;
using bench::CheckNoError;
using bench::Compare;
using std::chrono::milliseconds;

// Members are initialised in the order of declaration: home and stream both use the cluster, so it
// must stay first.
struct World {
  World() { standin::StandInCluster::KeepFreedMemory(); }

  standin::StandInCluster cluster{{.servers = 3}};
  standin::KivoHome home{{&cluster}};
  standin::Fid stream = cluster.streams().AddStream("/s", {.partitions = 4});
  // Gives each Topic a name of its own, so that no case reads the messages of an earlier one.
  int numTopics = 0;
};

World& TheWorld() {
  static World& world = *new World;  // lives as long as its threads
  return world;
}

// A new topic with so many messages in each partition, and a consumer who has all of them.
class Topic {
 public:
  Topic(int numPartitions, int each, size_t size, bool replays) : total_(numPartitions * each) {
    World& world = TheWorld();
    // A setting of the shared cluster, not of this topic: the Topic made last decides for all.
    world.cluster.tables().Configure([&](auto& settings) { settings.replayReads = replays; });
    world.cluster.streams().SetTopic(world.stream, name_, numPartitions);
    const std::vector messages(each, standin::StreamMessage{.value = std::string(size, 'v')});
    for (int id = 0; id < numPartitions; ++id) {
      if (each > 0) world.cluster.streams().Append(At(id), messages);
      list_.push_back(&feeds_.emplace_back("/s", name_, id));
    }
    SkarelConfig config;
    CheckNoError(config.SetAutoOffsetReset("earliest"));
    Check((consumer = ListenerImpl::GetListener(&config)) != nullptr);
  }
  ~Topic() { consumer->Close(0); }

  standin::Partition At(int id) const { return {TheWorld().stream, name_, id}; }
  void Subscribe() { CheckNoError(consumer->SubscribeFeeds(list_, ListenerImpl::REPLACE)); }

  void PollMany() {
    Rewind();
    ListenerResultSet set(consumer->config());
    for (int left = total_; left > 0; left -= set.numMessages()) {
      // The count of the last poll is subtracted before this runs, so the set can be emptied for
      // the next.
      set.Clear();
      // An error code and an empty set both end the run. Without the second test, a poll that
      // brings nothing would leave `left` as it is and the loop could go on for ever.
      CheckNoError(consumer->Poll(&set, 10'000) || set.empty());
    }
  }
  void PollOne() {
    auto* set = OneMessageListenerResultSet::New(consumer->config());
    CheckNoError(consumer->Poll(set, 10'000) || set->EncodeCResultSet().empty());
    // Gives up the reference that New returned; each message gets a set of its own.
    set->DecRefCount();
  }
  void PollOneByOne() {
    Rewind();
    for (int left = total_; left > 0; --left) PollOne();
  }

  // One call after the other, to the partition's end.
  void FetchBare(int id) {
    const FeedRef feed = consumer->partitions().Hold(feeds_[id]);
    KivClient& client = feed->stream->kivClient();
    TabletRef tablet;
    RpcBinding* server;
    MessageFetchRequest request;
    MessageFetchResponse reply;
    CheckNoError(feed->stream->inode().GetTabletEntry(feed->endKey, &tablet));
    CheckNoError(client.GetMasterServerId(tablet->fid, &server));
    CheckNoError(client.AddCredentials(request.mutable_creds()));
    request.set_listenerid("bare");
    request.set_bufsz(256 << 10);
    ScanRequest& scan = *request.add_requests();
    *scan.mutable_creds() = request.creds();
    tablet->fid.Put(scan.mutable_tablet());
    scan.set_bufsz(64 << 10);
    scan.set_skarelcompactedrowok(true);
    scan.set_startkey(feed->KeyOf(0));
    scan.set_endkey(feed->endKey);
    for (; !scan.startkey().empty(); scan.set_startkey(reply.responses(0).nextkey())) {
      std::vector<ScanBuffer> buffers;
      CheckNoError(client.SkarelMessageFetchRPC(server, &request, &reply, &buffers));
      CheckNoError(reply.responses(0).status());
    }
  }
  // The partitions side by side, as a consumer asks for them.
  void FetchAllBare() {
    // The threads are joined when the vector goes out of scope, so the measured time ends with the
    // slowest partition.
    std::vector<std::jthread> threads;
    for (size_t id = 0; id < feeds_.size(); ++id)
      threads.emplace_back([this, id] { FetchBare(id); });
  }

  std::shared_ptr<ListenerImpl> consumer;

 private:
  void Rewind() {
    // One offset for each partition, all zero, so that every round reads the topic from its start.
    std::vector<int64_t> offsets(list_.size());
    CheckNoError(consumer->Seek(list_, offsets));
  }

  const std::string name_ = "t" + std::to_string(++TheWorld().numTopics);
  const int total_;
  // A deque, because list_ points at its elements and growing a vector would move them.
  std::deque<SkarelTopicFeed> feeds_;
  std::vector<const SkarelTopicFeed*> list_;
};

// In per cent of one processor, with what the servers in this process take. A table is open, a
// producer has sent, and a member of a group has read and polls on.
void IdleProcess(benchmark::State& state) {
  constexpr int kIdleMs = 10'000;
  World& world = TheWorld();
  world.cluster.tables().AddTable("/table");
  SkarelConfig config;
  config.SetGroupId("idle");
  CheckNoError(config.SetAutoOffsetReset("earliest"));
  SkarelProducer* producer = SkarelProducer::GetProducer(&config);
  const auto consumer = ListenerImpl::GetListener(&config);
  Check(producer && consumer);

  InodeRef table;
  test::EncodedRow row(test::KeyOf(0), "value");
  CheckNoError(producer->GetDefaultKivClient()->OpenTable("/table", &table));
  // Here and below, || runs the next step only if the one before returned 0, so the order of the
  // operands is the order of work.
  CheckNoError(row.PutInto(*table) || table->FlushPutBuffers());
  const SkarelTopicFeed feed("/s", "idle", 0);
  ProducerRecordC record(&feed, "", "value");
  const auto stored = [](int32_t err, ProducerRecordCommon*, int, int64_t, void*) {
    CheckNoError(err);
  };
  CheckNoError(producer->Send(&record, stored, nullptr) || producer->Flush());
  const StringRef topics[] = {feed.topicFullName()};
  ListenerResultSet set(config);
  // The first poll must bring the message, which shows that the group has been joined and
  // partitions are being read before the clock starts.
  CheckNoError(consumer->SubscribeTopics(topics, nullptr) || consumer->Poll(&set, kIdleMs) ||
               set.empty());
  set.Clear();

  // clock() adds up the processor time of all threads, while waiting costs nothing.
  const clock_t before = clock();
  for (auto _ : state) CheckNoError(consumer->Poll(&set, kIdleMs));
  const double usedMs = (clock() - before) * 1000.0 / CLOCKS_PER_SEC;
  consumer->Close(kIdleMs);
  CheckNoError(producer->Close());
  // 30 ms used in 10000 ms are 0.3 per cent; the limit is 50 ms. The division counts one idle
  // period, so the case must keep to one iteration.
  bench::Report(state, {.value = 100 * usedMs / kIdleMs, .atMost = 0.5});
}
BENCHMARK(IdleProcess)->Iterations(1);

void PollsOverBareFetches(benchmark::State& state) {
  const size_t size = state.range(0);
  // Each partition gets 2 MiB of small values or 16 MiB of large ones: 20971 messages of 100
  // bytes, or 4096 of 4096.
  Topic topic(4, (size < 1000 ? 2 << 20 : 16 << 20) / size, size, true);
  topic.Subscribe();
  const double ratio = Compare(state, [&] { topic.FetchAllBare(); }, [&] { topic.PollMany(); });
  // Polls may take four times as long as the bare fetches for small messages, and about 1.4 times
  // for large ones.
  bench::Report(state, {.value = ratio, .atLeast = size < 1000 ? 0.25 : 0.7});
}
BENCHMARK(PollsOverBareFetches)->Arg(100)->Arg(4096)->UseManualTime();

void OneMessagePollsOverMany(benchmark::State& state) {
  Topic topic(4, 20'000, 100, true);
  topic.Subscribe();
  // Both sides poll here, and PollMany stands in the place of the bare requests. For the same
  // 80000 messages, single polls may take three times as long.
  const double ratio = Compare(state, [&] { topic.PollMany(); }, [&] { topic.PollOneByOne(); });
  bench::Report(state, {.value = ratio, .atLeast = 1.0 / 3});
}
BENCHMARK(OneMessagePollsOverMany)->UseManualTime();

// From the moment that a message is stored, in bare fetches of an empty partition. Medians.
void WakingAParkedPartition(benchmark::State& state) {
  Topic topic(2, 0, 0, false);
  topic.Subscribe();
  std::vector<double> bare, ours;
  for (auto _ : state) {
    std::this_thread::sleep_for(milliseconds(5));
    // Partition 1 stays empty, as messages go to partition 0 only. The bare fetch thus finds the
    // same state in every round.
    bare.push_back(bench::Seconds([&] { topic.FetchBare(1); }));
    TheWorld().cluster.streams().Append(topic.At(0), {{.value = "v"}});
    // The clock starts after Append has returned, so storing the message is not counted.
    ours.push_back(bench::Seconds([&] { topic.PollOne(); }));
    state.SetIterationTime(ours.back());
  }
  bench::Report(state, {.value = bench::Median(ours) / bench::Median(bare), .atMost = 5});
}
BENCHMARK(WakingAParkedPartition)->UseManualTime()->Iterations(200);

// A server holds a call for a second.
void HeldCallsForEachServerOfIdlePartitions(benchmark::State& state) {
  standin::StandInCluster& cluster = TheWorld().cluster;
  Topic topic(1000, 0, 0, false);
  topic.Subscribe();
  // Lets the calls made by subscribing die down before the count begins.
  std::this_thread::sleep_for(milliseconds(3000));
  const uint64_t before = cluster.calls(standin::kStreamServers, MessageFetchProc);
  for (auto _ : state) std::this_thread::sleep_for(milliseconds(2900));
  const uint64_t calls = cluster.calls(standin::kStreamServers, MessageFetchProc) - before;
  // With a hold of one second, a chain of calls starts at most 3 within 2.9 s. One chain for each
  // of the 3 servers makes 9 calls at most, and 9 / 3 / 3 is 1, the limit.
  bench::Report(state, {.value = calls / 3.0 / cluster.options().servers, .atMost = 1});
}
BENCHMARK(HeldCallsForEachServerOfIdlePartitions)->Iterations(1);

void MemoryOfAConsumerWhoNeverPolls(benchmark::State& state) {
  const auto inUse = [] {
    const auto heap = mallinfo2();
    return static_cast<double>(heap.uordblks + heap.hblkhd);
  };
  Topic topic(1000, 700, 100, false);
  // Taken after the topic is filled, so its 70 MB of values count as there before and only the
  // consumer's growth is measured.
  const double before = inUse(), budget = topic.consumer->config().bufferMaxSize();
  for (auto _ : state) {
    topic.Subscribe();
    // Waits until the consumer has filled its budget without a single poll. The topic must hold
    // enough to reach it, or this does not end. The pause that follows gives any overshoot time to
    // show.
    while (topic.consumer->partitions().memoryInUse() < budget)
      std::this_thread::sleep_for(milliseconds(10));
    std::this_thread::sleep_for(milliseconds(500));
  }
  bench::Report(state, {.value = (inUse() - before) / budget, .atMost = 1.5});
}
BENCHMARK(MemoryOfAConsumerWhoNeverPolls)->Iterations(1);

}  // namespace
}  // namespace kivo::fs
