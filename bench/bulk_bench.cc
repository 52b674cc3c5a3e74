// The key index of a spill against LevelDB's table builder, and a whole load against a sequential
// write of a file. The server drops the bytes of both.
#include <benchmark/benchmark.h>
#include <leveldb/env.h>
#include <leveldb/table_builder.h>
#include <malloc.h>

#include "bench/compare.h"
#include "bench/report.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/bulkload/bulkloader.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/openfile/path_open.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/server/db/ldb/table_builder.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/tables/tables.h"

namespace kivo::fs {
namespace {

using bench::Check;
using bench::Median;
using bench::Seconds;

constexpr size_t kLoadBytes = 512 << 20;

// The middle of several ratios of the baseline's time to ours.
template <class Baseline, class Ours>
void Compare(benchmark::State& state, double target, const Baseline& baseline, const Ours& ours) {
  // Both run back to back in each iteration, so slow changes of the machine touch both. A baseline
  // of 3 s against 1.5 s gives 2, and more than 1 means that ours is faster.
  std::vector<double> ratios;
  for (auto _ : state) {
    const double theirs = Seconds(baseline);
    ratios.push_back(theirs / Seconds(ours));
  }
  bench::Report(state, {.value = Median(ratios), .atLeast = target});
}

// Keeps the table in memory, so that no disk time enters the comparison.
struct MemoryFile : leveldb::WritableFile {
  leveldb::Status Append(const leveldb::Slice& data) override {
    bytes.CopyIn(data.data(), data.size());
    return {};
  }
  leveldb::Status Close() override { return {}; }
  leveldb::Status Flush() override { return {}; }
  leveldb::Status Sync() override { return {}; }
  FixedIOVWriter bytes;
};

void KeyIndex(benchmark::State& state) {
  std::vector<std::string> keys;
  // Numbers run from 100000000 to 101399993, all of nine digits, so the order of the strings is
  // that of the numbers. The table builder needs its keys ascending.
  for (int i = 0; i < 200'000; ++i) keys.push_back("user" + std::to_string(100'000'000 + 7 * i));
  const std::string value(16, 'v');
  const auto theirs = [&] {
    leveldb::Options options;
    options.block_size = 8192;
    options.block_restart_interval = 5;
    options.compression = leveldb::kNoCompression;
    MemoryFile file;
    leveldb::TableBuilder table(options, &file);
    for (const std::string& key : keys) table.Add(key, value);
    // LevelDB requires Finish or Abandon before a builder is destroyed.
    Check(table.Finish().ok());
  };
  Compare(state, 2, theirs, [&] {
    LDBTableBuilder table(8192);
    for (const std::string& key : keys) table.Add(key, value);
    benchmark::DoNotOptimize(table.Finish());
  });
}

struct Fixture {
  Fixture() {
    configuredLocalIO = false;
    cluster.tables().Configure([](auto& settings) { settings.discardPuts = true; });
    // Answers each file write with the count asked for and stores nothing, so the client takes
    // every write as complete.
    cluster.on<WriteFileRequest, WriteFileResponse>(standin::kFileServers, FileWriteMCProc,
                                                    [](const auto& request, auto& reply, auto&) {
                                                      reply.set_count(request.count());
                                                      reply.set_islastfilelet(true);
                                                      return 0;
                                                    });
    standin::Tables::Options options;
    options.attr.set_bulkload(true);
    const standin::Fid full = cluster.tables().AddTable("/full", options);
    cluster.tables().ChangeSchema(full, [](standin::Schema& schema) {
      schema.families[1].mutable_schfamily()->set_compression(FCT_OFF);
    });
    cluster.tables().AddTable("/incremental");
    Check(connectCluster("default", 0, &client) == 0);
  }

  // Rows of an 8-byte key and one value.
  void Load(const char* path, size_t rowSize, size_t bytes) {
    InodeRef table;
    BulkLoader loader;
    Check(client->OpenTable(path, &table) == 0 && loader.Init(*client, *table) == 0);
    const std::string value(rowSize - 8, 'v');
    uint64_t key;
    BulkLoadRow row;
    // The row points at the variable `key`, so the loop only has to change the number in place.
    row.key = {reinterpret_cast<char*>(&key), sizeof key};
    row.famInfos[row.nFam++] = {.id = 1, .data = value, .timeRange = {1, 1}};
    for (uint64_t i = 0; i < bytes / rowSize; ++i) {
      // Big-endian bytes sort like the numbers. In little-endian order 256 (00 01) would come
      // before 1 (01 00).
      key = htobe64(i);
      Check(loader.AppendRow(row) == 0);
    }
    Check(loader.FinishBulkLoad() == 0);
  }

  standin::StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  ClientLease client;
};

// Built on first use and never destroyed. The cases share it, so whatever one changes in the
// cluster lasts for the next.
Fixture& Cluster() {
  static auto* fixture = new Fixture;
  return *fixture;
}

void WholeLoad(benchmark::State& state) {
  const auto writeFile = [] {
    std::unique_ptr<InodePlus> file;
    Check(create(Cluster().client, "/file", OUTPUT_STREAM, {}, &file) == 0);
    const std::string piece(1 << 20, 'y');
    // 512 writes of 1 MiB, against 524288 rows of 1 KiB in the load.
    for (size_t at = 0; at < kLoadBytes; at += piece.size())
      Check(file->write(piece.data(), piece.size()) > 0);
    Check(file->closeFile() == 0);
  };
  // A target of 0.5 lets the load take twice as long as the file. FinishBulkLoad is part of the
  // measured time.
  Compare(state, 0.5, writeFile, [] { Cluster().Load("/full", 1024, kLoadBytes); });
}

// The most memory that a load takes while its server is slow, over its budget.
void SlowServer(benchmark::State& state) {
  // Large blocks are mapped outside the heap and counted only in hblkhd, so both numbers are
  // needed. They cover the whole process, not just the loader.
  const auto inUse = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  Fixture& f = Cluster();
  f.cluster.Inject(standin::kTableServers, f.cluster.kAny,
                   standin::Fault::Delay(std::chrono::milliseconds(300)), f.cluster.kAlways);
  const size_t before = inUse(), rowSize = state.range(1);
  // Starting at `before` keeps the difference below from going negative.
  size_t most = before;
  for (auto _ : state) {
    // Samples every 20 ms, so a shorter peak can be missed. The thread is stopped and joined at
    // the end of the iteration, which makes it right to read `most` after the loop without a lock.
    std::jthread watcher([&](std::stop_token stop) {
      for (; !stop.stop_requested(); usleep(20'000)) most = std::max(most, inUse());
    });
    // 100 MiB in rows of 16 bytes are 6553600 rows; 300 MiB in rows of 1024 are 307200.
    f.Load(state.range(0) ? "/full" : "/incremental", rowSize,
           rowSize < 100 ? 100 << 20 : 300 << 20);
  }
  // The delay applies to every call until it is lifted, and other cases use the same cluster.
  f.cluster.Heal();
  bench::Report(state,
                {.value = double(most - before) / BLQueueSize(), .atMost = 1.5, .name = "memory"});
}

// Odd numbers of iterations give the median a true middle: the eighth of 15 here.
BENCHMARK(KeyIndex)->Iterations(15);
BENCHMARK(WholeLoad)->Iterations(5)->UseRealTime();
BENCHMARK(SlowServer)->ArgNames({"full", "row"})->ArgsProduct({{1, 0}, {16, 1024}})->Iterations(1);

}  // namespace
}  // namespace kivo::fs
