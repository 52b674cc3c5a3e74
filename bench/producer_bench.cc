// What a producer costs beside other ways of sending as much to the same server, which numbers rows
// and discards them. Each case runs both in turns and tells the ratio.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <deque>
#include <numeric>
#include <thread>

#include "bench/compare.h"
#include "bench/report.h"
#include "fs/client/fileclient/cc/client/test_rows.h"
#include "fs/client/skarel/cc/producer/producer.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/skarel/key_format.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/streams/streams.h"
#include "testing/cluster/tables/tables.h"

namespace kivo::fs {
namespace {

using bench::Check;
using bench::CheckNoError;
using bench::Compare;

constexpr size_t kBytesPerTurn = 8 << 20;
constexpr int kPartitions = 64;

// Goes with the sends so that an error that comes up after Send has returned still ends in a
// check. It leaves the record alone: the deques own their records and send them again in the next
// turn.
void Answered(int32_t err, ProducerRecordCommon*, int, int64_t, void*) { CheckNoError(err); }

// The order of the members matters: `home` takes the address of `cluster`, and `streamFid` comes
// from a call on it, so both must follow it. The constructor's body runs after them and can use
// the stream at once.
struct World {
  World() {
    standin::StandInCluster::KeepFreedMemory();
    cluster.streams().SetTopic(streamFid, "t", kPartitions);
    cluster.tables().AddTable("/table");
    cluster.tables().Configure([](auto& settings) { settings.discardPuts = true; });
    Check((producer = SkarelProducer::GetProducer(nullptr)) != nullptr);
    // Taking the producer's own client means that the table puts and the producer's puts go
    // through the same one.
    KivClient& client = *producer->GetDefaultKivClient();
    CheckNoError(client.OpenTable("/s", &stream));
    CheckNoError(client.OpenTable("/table", &table));
    // The index of a feed is its partition, so feeds[0] is partition 0. Records take pointers to
    // these elements, so the list must not change once records exist.
    for (int id = 0; id < kPartitions; ++id) feeds.emplace_back("/s", "t", id);
  }
  // Leaves the records in place, so the same deque serves every turn. They have to live until
  // Flush has returned.
  void SendAll(std::deque<ProducerRecordC>& records) {
    for (ProducerRecordC& record : records)
      CheckNoError(producer->Send(&record, Answered, nullptr));
    CheckNoError(producer->Flush());
  }

  standin::StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  standin::Fid streamFid = cluster.streams().AddStream("/s", {.partitions = kPartitions});
  SkarelProducer* producer;
  InodeRef stream, table;
  std::deque<SkarelTopicFeed> feeds;
};

// The first call starts the cluster. A case must make it before its timed loop, directly or
// through Records, or the start would count as work.
World& TheWorld() {
  static World& world = *new World;  // lives as long as its threads
  return world;
}

// A put into the first partition, made once by the reference codec.
class ReadyPut {
 public:
  // Builds one row of `messagesInRow` equal messages and repeats it `numRows` times: the
  // descriptions go into the request, the rows themselves end to end into `bytes_`. With 8 rows of
  // 4 messages of 4096 bytes, one put carries 32 values, or 128 KiB.
  ReadyPut(int numRows, int messagesInRow, const std::string& value) {
    using namespace standin::rows;  // NOLINT
    const std::vector messages(messagesInRow, Map({Named("v", Text(value, kBinary))}));
    const Doc doc{.root =
                      Map({Named("c", Number(kInt8, messagesInRow)), Named("m", Array(messages))})};
    const std::string key = SkarelKeyFormat::EncodeMsgKey("t", 0, 1);
    const std::string row = key + *EncodeDoc(doc, {.fullTimes = false});
    Inode& stream = *TheWorld().stream;
    TabletRef tablet;
    int family;
    // The tablet has to be known first, since the server is looked up by its fid.
    CheckNoError(stream.GetTabletEntry(key, &tablet));
    CheckNoError(stream.GetFamilyId("default", &family));
    CheckNoError(stream.client().GetMasterServerId(tablet->fid, &server_));
    CheckNoError(stream.client().AddCredentials(request_.mutable_creds()));
    tablet->fid.Put(request_.mutable_tablet());
    request_.set_schemaversion(stream.schemaVersion());
    for (int i = 0; i < numRows; ++i, bytes_ += row) {
      CompressedRow& crow = *request_.add_compressedrows();
      // The checksum and the payload length cover key and document together. The family's length
      // is what remains without the key, so the three lengths must change together if the layout
      // of `row` does.
      crow.set_crc(XorCrc32::Compute(row.data(), row.size()));
      crow.set_payloadlength(row.size());
      crow.set_compressedkeylength(key.size());
      crow.add_families()->set_id(family);
      crow.mutable_families(0)->set_length(row.size() - key.size());
    }
  }
  // Several threads call this on one object. The reply and the iovec are local to a call, while
  // the request and the rows are shared and must stay as the constructor left them.
  void Send() {
    PutResponse reply;
    const iovec bytes{bytes_.data(), bytes_.size()};
    CheckNoError(RpcThr::SendRequest(server_, DBServerProgramId, PutProc, &request_, &reply,
                                     {.requestData = {&bytes, 1}}));
    // A put has a status of its own and one for its row. The `||` folds them into 0 or 1, so the
    // check sees that something failed but not the code.
    CheckNoError(reply.status() || reply.row_status(0));
  }

 private:
  RpcBinding* server_;
  PutRequest request_;
  std::string bytes_;
};

// Makes as many records as fit into kBytesPerTurn by their values alone: 8,388,608 / 100 gives
// 83,886 small ones, and 4096-byte values give 2,048. They have no key and go to partition 0, the
// one that ReadyPut writes to.
std::deque<ProducerRecordC> Records(const std::string& value) {
  std::deque<ProducerRecordC> records;
  while (records.size() < kBytesPerTurn / value.size()) {
    records.emplace_back(&TheWorld().feeds[0], "", value);
  }
  return records;
}

void SmallRecordsBesideTablePuts(benchmark::State& state) {
  constexpr size_t kRowOverhead = 9 + 14;  // key and tokens
  World& world = TheWorld();
  const std::string value(100, 'v');
  auto records = Records(value);
  std::deque<test::EncodedRow> rows;
  while (rows.size() < records.size()) {
    // A table row brings 23 bytes of key and tokens along, so its value is cut to 77 bytes. Both
    // sides then handle 100 bytes an item, and as many items.
    rows.emplace_back(test::KeyOf(rows.size()), value.substr(kRowOverhead));
  }
  const auto puts = [&] {
    for (test::EncodedRow& row : rows) CheckNoError(row.PutInto(*world.table));
    CheckNoError(world.table->FlushPutBuffers());
  };
  const double ratio = Compare(state, puts, [&] { world.SendAll(records); });
  state.SetItemsProcessed(state.iterations() * records.size());
  bench::Report(state, {.value = ratio, .atLeast = 2});
}
BENCHMARK(SmallRecordsBesideTablePuts)->UseManualTime()->Unit(benchmark::kMillisecond);

// As many ready puts are on their way as a partition may have.
void LargeRecordsBesideReadyPuts(benchmark::State& state) {
  const std::string value(4096, 'v');
  auto records = Records(value);
  ReadyPut put(8, 4, value);
  const auto bare = [&] {
    // A ready put holds 32 records, so 2,048 records make 64 puts. The counter must be signed:
    // each of the eight threads takes it down once more after it has reached zero.
    std::atomic<int> left = records.size() / 32;
    // Leaving the lambda joins the threads, so a turn ends with the last answer. `left` is
    // declared earlier and therefore outlives them.
    std::vector<std::jthread> senders(8);
    for (std::jthread& sender : senders) {
      sender = std::jthread([&] {
        while (left-- > 0) put.Send();
      });
    }
  };
  const double ratio = Compare(state, bare, [&] { TheWorld().SendAll(records); });
  state.SetBytesProcessed(state.iterations() * kBytesPerTurn);
  bench::Report(state, {.value = ratio, .atLeast = 0.7});
}
BENCHMARK(LargeRecordsBesideReadyPuts)->UseManualTime()->Unit(benchmark::kMillisecond);

// In bare calls.
void FlushOfManyPartitions(benchmark::State& state) {
  std::deque<ProducerRecordC> records;
  // One record for each partition, so that a flush cannot gather them into a few large batches.
  for (const SkarelTopicFeed& feed : TheWorld().feeds) records.emplace_back(&feed, "", "value");
  ReadyPut put(1, 1, "value");
  const auto bare = [&] {
    for (int i = 0; i < kPartitions; ++i) put.Send();
  };
  const double ratio = Compare(state, bare, [&] { TheWorld().SendAll(records); });
  // The ratio is the time of 64 bare calls over that of SendAll, so 64 / ratio is the time of
  // SendAll counted in calls. At a ratio of 4 it costs as much as 16 calls, which is just within
  // the target.
  bench::Report(state, {.value = kPartitions / ratio, .atMost = 16});
}
BENCHMARK(FlushOfManyPartitions)->UseManualTime()->Unit(benchmark::kMillisecond);

// The time of a send among 10,000 partitions over that among 10. Each record goes to the next of
// five topics, and there to the partition of its key, or without one to that whose turn it is. More
// is sent than the pool holds, so a sender who is faster than the puts waits for them.
void SendAmongManyPartitions(benchmark::State& state) {
  constexpr int kTopics = 5, kRecords = 1'000'000;
  const bool hasKeys = state.range(0);
  const std::string value(100, 'v');
  // Filled to its full size before the records are made, because their keys point into it. If it
  // grew later, those pointers would dangle.
  std::vector<uint32_t> keys(kRecords);
  std::iota(keys.begin(), keys.end(), 0);
  World& world = TheWorld();
  // Both sets of topics end up here. A deque keeps its elements in place when it grows at the end,
  // so the records of the first set still point to their topics after the second is added.
  std::deque<SkarelTopicFeed> topics;
  const auto recordsFor = [&](int partitions) {
    for (int i = 0; i < kTopics; ++i) {
      const std::string name = "of" + std::to_string(partitions) + "-" + std::to_string(i);
      world.cluster.streams().SetTopic(world.streamFid, name, partitions / kTopics);
      topics.emplace_back("/s", name, SkarelTopicFeed::kAnyPartition);
    }
    std::deque<ProducerRecordC> records;
    for (const uint32_t& key : keys) {
      // Counts back from the end to pick among the five topics added last. When the second set
      // makes it ten, key 0 takes index 9 and key 4 takes index 5, so the first set's 0 to 4 are
      // left out.
      records.emplace_back(&topics[topics.size() - 1 - key % kTopics],
                           StringRef(reinterpret_cast<const char*>(&key), hasKeys ? sizeof key : 0),
                           value);
    }
    return records;
  };
  // Only the loop of sends is timed. The flush comes after the clock has stopped, so that the next
  // round doesn't begin with this one's records still in the pool.
  const auto timeSends = [&](std::deque<ProducerRecordC>& records) {
    const double seconds = bench::Seconds([&] {
      for (ProducerRecordC& record : records) {
        CheckNoError(world.producer->Send(&record, Answered, nullptr));
      }
    });
    CheckNoError(world.producer->Flush());
    return seconds;
  };
  auto few = recordsFor(10), many = recordsFor(10'000);
  // One untimed round for each set keeps what only the first sends pay out of the sums.
  timeSends(few);
  timeSends(many);
  double ofFew = 0, ofMany = 0;
  for (auto _ : state) {
    ofFew += timeSends(few);
    ofMany += timeSends(many);
  }
  // Seconds summed over the iterations become nanoseconds for one send: 0.6 s over 3 iterations is
  // 0.6e9 / 1,000,000 / 3 = 200.
  state.counters["ns_few"] = ofFew * 1e9 / kRecords / state.iterations();
  state.counters["ns_many"] = ofMany * 1e9 / kRecords / state.iterations();
  bench::Report(state, {.value = ofMany / ofFew, .atMost = 1.25});
}
BENCHMARK(SendAmongManyPartitions)->ArgName("keys")->Arg(0)->Arg(1)->Iterations(3);

// With the caller's records and values, in sizes of the pool.
void MemoryAgainstAStalledServer(benchmark::State& state) {
  World& world = TheWorld();
  // Static so that the handler below, which captures nothing, can use it from the server's
  // threads.
  static std::atomic<bool> isStalled;
  // Adds the blocks that malloc has mapped separately to those in use in its arenas; large buffers
  // would be missing without them.
  const auto inUse = [] {
    const auto heap = mallinfo2();
    return static_cast<double>(heap.uordblks + heap.hblkhd);
  };
  // Frees the value before the record that points to it. It is the callback of accepted records
  // and is also called by hand for the one that is refused.
  const auto destroy = [](int32_t, ProducerRecordCommon* record, int, int64_t, void*) {
    delete[] record->value().data();
    delete record;
  };
  int partitions;
  CheckNoError(world.producer->GetNumPartitions("/s:t", &partitions));
  world.cluster.streams().Configure([](standin::StreamSettings& settings) {
    // Holds the server's answer while the flag is true and returns at once when it is false. The
    // comma then yields 0, a good status for the row.
    settings.rowStatus = [](const auto&, int) { return isStalled.wait(true), 0; };
  });
  double grown = 0;
  for (auto _ : state) {
    isStalled = true;
    const double before = inUse();
    // Has no bound of its own: it ends when Send refuses a record. The last argument, false, asks
    // it not to wait for room, since no room would come while the server is stalled.
    for (int i = 0;; ++i) {
      auto* record = new ProducerRecordC(&world.feeds[i % kPartitions], "", {new char[100](), 100});
      if (world.producer->Send(record, destroy, nullptr, false) == 0) continue;
      // A refused record gets no callback from the producer, so it is freed here.
      destroy(0, record, 0, 0, nullptr);
      break;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(500));  // the flushers encode their puts
    grown = inUse() - before;
    // The flag must change before the waiters are woken, or they would see the old value and sleep
    // on. Flush has to come after both, as it waits for the puts held back.
    isStalled = false;
    isStalled.notify_all();
    CheckNoError(world.producer->Flush());
  }
  // Takes the handler out again, so that later cases on the same World get plain answers.
  world.cluster.streams().Configure([](auto& settings) { settings.rowStatus = nullptr; });
  bench::Report(state, {.value = grown / world.producer->config().bufferMaxSize(), .atMost = 3});
}
BENCHMARK(MemoryAgainstAStalledServer)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kivo::fs
