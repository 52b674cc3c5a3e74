// What tables cost beside bare requests to the same server, which discards puts and replays reads.
// Each case runs both in turns and tells the ratio.
#include <benchmark/benchmark.h>

#include <chrono>
#include <deque>
#include <random>
#include <thread>

#include "bench/compare.h"
#include "bench/open_client.h"
#include "bench/report.h"
#include "fs/client/fileclient/cc/client/test_rows.h"
#include "fs/client/fileclient/cc/table/table_settings.h"
#include "fs/client/fileclient/cc/tableops/put.h"
#include "fs/client/fileclient/cc/tableops/scan.h"
#include "fs/client/fileclient/cc/tablerows/put.h"
#include "fs/common/compress/checksum.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/tables/tables.h"
#include "testing/table_calls.h"

namespace kivo::fs {
namespace {

using bench::Compare;
using bench::Seconds;
using test::EncodedRow;
using test::KeyOf;

// Most cases hand Compare two functions, a more direct one and the one under test, and get the
// time of the first over that of the second, so 0.5 means that the second took twice as long.
// Table stores its rows while the server still keeps puts, then switches the server over, and
// offers Send for requests that go round the client's own buffers and look-ups. The cluster, the
// clients and the server's settings are shared by the process. CGets adds up its own times, and
// CMemory reads its numbers from another program.
constexpr size_t kRowOverhead = 9 + 14;  // key and tokens
constexpr size_t kBytesPerTurn = 8 << 20;

// Takes an error code, so a condition given to it must be true for failure, as in Check(seen !=
// table.rows.size()).
void Check(int err) {
  if (err != 0) abort();
}

// A table of one tablet, with rows that are stored in it.
class Table {
 public:
  explicit Table(size_t rowSize) {
    World& world = TheWorld();
    standin::Tables& tables = world.cluster.tables();
    // An earlier Table leaves both settings on; with puts discarded, there would be no rows to
    // read.
    tables.Configure([](auto& settings) { settings.discardPuts = settings.replayReads = false; });
    path = "/t" + std::to_string(++world.numTables);
    tables.AddTable(path);
    Check(world.client->OpenTable(path, &inode));
    for (size_t i = 0; i < kBytesPerTurn / rowSize; ++i) {
      // Key, tokens and value together make rowSize: a row of 100 bytes has a value of 77.
      rows.emplace_back(KeyOf(i), std::string(rowSize - kRowOverhead, 'v'));
    }
    PutAll();
    // Only after PutAll has flushed, or rows still in the buffers would be discarded.
    tables.Configure([](auto& settings) { settings.discardPuts = settings.replayReads = true; });
    Check(inode->GetTabletEntry("", &tablet));
    Check(world.client->GetMasterServerId(tablet->fid, &server));
  }

  void PutAll() {
    for (EncodedRow& row : rows) Check(row.PutInto(*inode));
    Check(inode->FlushPutBuffers());
  }

  template <class Request>
  Request NewRequest() {
    Request request;
    tablet->fid.Put(request.mutable_tablet());
    Check(inode->client().AddCredentials(request.mutable_creds()));
    request.set_schemaversion(inode->schemaVersion());
    return request;
  }

  template <class Request, class Reply>
  void Send(int procedure, const Request& request, Reply* reply, const RpcCallOptions& options) {
    // A call can fail in two ways: on its way, or with an error status in a reply that did arrive.
    Check(RpcThr::SendRequest(server, DBServerProgramId, procedure, &request, reply, options));
    Check(reply->status());
  }

  // Another table, which stores nothing, whose tablets begin with KeyOf(0), KeyOf(1) ...
  static InodeRef WithTablets(int count) {
    World& world = TheWorld();
    standin::Tables::Options options;
    // Starts at 1, as the first tablet needs no split: 9 splits make 10 tablets.
    for (int i = 1; i < count; ++i) options.splits.push_back(KeyOf(i));
    const std::string path = "/t" + std::to_string(++world.numTables);
    world.cluster.tables().AddTable(path, options);
    world.cluster.tables().Configure([](auto& settings) { settings.discardPuts = true; });
    InodeRef table;
    Check(world.client->OpenTable(path, &table));
    return table;
  }

  static hb_client_t CClient() { return TheWorld().cClient; }

  std::string path;
  InodeRef inode;
  TabletRef tablet;
  RpcBinding* server;
  std::deque<EncodedRow> rows;

 private:
  struct World {
    World() {
      standin::StandInCluster::KeepFreedMemory();
      client = bench::OpenClient();
      hb_connection_t connection;
      Check(hb_connection_create(nullptr, nullptr, &connection));
      Check(hb_client_create(connection, &cClient));
    }
    standin::StandInCluster cluster;
    standin::KivoHome home{{&cluster}};
    std::shared_ptr<KivClient> client;
    hb_client_t cClient = nullptr;
    int numTables = 0;
  };
  static World& TheWorld() {
    static World& world = *new World;  // lives as long as its threads
    return world;
  }
};

// The bare requests are as large as the buffers, and sent by as many threads as flush those.
void BufferedPuts(benchmark::State& state) {
  const size_t rowSize = state.range(0);
  Table table(rowSize);
  std::vector<std::pair<PutRequest, std::string>> requests;
  for (const EncodedRow& row : table.rows) {
    // Starts another request when the row would not fit, so one exceeds the buffer size only if a
    // single row does.
    if (requests.empty() ||
        requests.back().second.size() + row.bytes.size() > TARGET_PUTBUFFER_SIZE()) {
      requests.emplace_back(table.NewRequest<PutRequest>(), "");
    }
    CompressedRow& crow = *requests.back().first.add_compressedrows() = row.crow;
    // The bytes of the rows travel beside the request, not in it; the request has for each row its
    // CompressedRow, with a checksum over just that row's bytes.
    crow.set_crc(XorCrc32::Compute(row.bytes.data(), row.bytes.size()));
    requests.back().second += row.bytes;
  }
  const auto bare = [&] {
    // Shared by the senders, each of which takes the next unsent request, so each request goes out
    // once a turn. Declared before the threads, it is destroyed after they have been joined, which
    // ends the turn.
    std::atomic<size_t> next = 0;
    std::vector<std::jthread> senders(ClientSettings().get_numWriters());
    for (std::jthread& sender : senders) {
      sender = std::jthread([&] {
        PutResponse reply;
        for (size_t i = next++; i < requests.size(); i = next++) {
          const iovec bytes{requests[i].second.data(), requests[i].second.size()};
          table.Send(PutProc, requests[i].first, &reply, {.requestData = {&bytes, 1}});
        }
      });
    }
  };
  const double ratio = Compare(state, bare, [&] { table.PutAll(); });
  state.SetItemsProcessed(state.iterations() * table.rows.size());
  // At 0.6 our way may take up to 1.67 times as long as the bare one, at 0.85 up to 1.18 times.
  bench::Report(state, {.value = ratio, .atLeast = rowSize < 4096 ? 0.6 : 0.85});
}
BENCHMARK(BufferedPuts)->Arg(100)->Arg(4096)->UseManualTime()->Unit(benchmark::kMillisecond);

// The time of a put that is waited for, with rows all over 10,000 tablets, over that with 10. The
// client keeps 4099 tablets unless it is set to keep more, and looks up each that it has let go.
void OnePutAmongTablets(benchmark::State& state) {
  constexpr int kMany = 10'000, kPuts = 500;
  const InodeRef few = Table::WithTablets(10), many = Table::WithTablets(kMany);
  const KivClientInitParams before = ClientSettings();
  KivClientInitParams settings = before;
  if (state.range(0)) settings.tabletLruLimitKB = 2048;
  SetClientSettings(settings);
  std::minstd_rand random;
  const auto put = [&](Inode& table, int tablets) {
    for (int i = 0; i < kPuts; ++i) {
      EncodedRow row(KeyOf(random() % tablets), std::string(100 - kRowOverhead, 'v'));
      Check(row.PutInto(table));
      // Flushed one at a time, so that no two puts share a request.
      Check(table.FlushPutBuffers());
    }
  };
  TabletRef tablet;
  // Looks up the tablets ahead of the clock. Where all are kept, the timed puts find theirs; where
  // 4099 are, about 59 of 100 puts to random tablets have to look theirs up again.
  for (int i = 0; i < kMany; ++i) Check(many->GetTabletEntry(KeyOf(i), &tablet));
  const double ratio = Compare(state, [&] { put(*few, 10); }, [&] { put(*many, kMany); });
  // Leaves none of these entries to the cases that follow.
  many->ClearTabletCache();
  SetClientSettings(before);
  state.SetItemsProcessed(state.iterations() * kPuts);
  // Few came first, so the inverse is the time with many over that with few.
  bench::Report(state, {.value = 1 / ratio, .atMost = 1.25});
}
BENCHMARK(OnePutAmongTablets)
    ->ArgName("allKept")
    ->Arg(1)
    ->Arg(0)
    ->Iterations(20)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void Scan(benchmark::State& state) {
  Table table(state.range(0));
  std::string room(1 << 20, 0);
  const iovec into{room.data(), room.size()};
  const auto bare = [&] {
    // Made anew for each turn, since the loop below moves its start key along.
    auto request = table.NewRequest<ScanRequest>();
    request.set_bufsz(128 << 10);
    ScanResponse reply;
    do {
      table.Send(ScanProc, request, &reply, {.replyData = {&into, 1}});
      request.set_startkey(reply.nextkey());
    } while (reply.has_nextkey());
  };
  std::vector<ScannedRow> batch(100);
  const auto ours = [&] {
    Scanner scanner;
    Check(scanner.Init(*table.inode, "", "", {}));
    size_t seen = 0;
    // The 1 only gets the loop started. A batch may hold fewer than 100 rows; just a count of 0
    // ends the scan.
    for (int count = 1; count > 0; seen += count) Check(scanner.Next(100, batch.data(), &count));
    Check(seen != table.rows.size());
  };
  const double ratio = Compare(state, bare, ours);
  state.SetItemsProcessed(state.iterations() * table.rows.size());
  bench::Report(state, {.value = ratio, .atLeast = 0.9});
}
BENCHMARK(Scan)->Arg(100)->Arg(4096)->UseManualTime()->Unit(benchmark::kMillisecond);

// With all that a get needs: the flush of its range and the look-up of its tablet.
void Get(benchmark::State& state) {
  constexpr int kGets = 100;
  Table table(4096);
  const std::string key = KeyOf(7);
  auto request = table.NewRequest<GetRequest>();
  request.add_keys()->set_key(key);
  GetResponse reply;
  std::string room(8192, 0);
  const iovec into{room.data(), room.size()};
  const auto bare = [&] {
    for (int i = 0; i < kGets; ++i) table.Send(GetProc, request, &reply, {.replyData = {&into, 1}});
  };
  const auto ours = [&] {
    for (int i = 0; i < kGets; ++i) {
      Arena arena;
      iovec bytes;
      TabletRef tablet;
      // Both sides send the same request; what ours adds before it is this flush, which lets the
      // get see buffered puts to the key, and the look-up.
      Check(table.inode->FlushRange(key));
      Check(table.inode->GetTabletEntry(key, &tablet));
      Check(table.inode->client().DBGetRPC(*table.inode, tablet->fid, &request, &reply, &bytes,
                                           &arena));
    }
  };
  const double ratio = Compare(state, bare, ours);
  state.SetItemsProcessed(state.iterations() * kGets);
  bench::Report(state, {.value = 1 / ratio, .atMost = 1.15});
}
BENCHMARK(Get)->UseManualTime()->Unit(benchmark::kMillisecond);

// ---- The C interface beside the operations that it calls, with rows of 100 bytes

void CPuts(benchmark::State& state) {
  Table table(100);
  const size_t count = table.rows.size();
  const std::string value(100 - kRowOverhead, 'v');
  const auto direct = [&] {
    // The interface gets pointers to these puts and answers later, so they must not move as more
    // are added, nor go before the flush below. A deque keeps its elements in place as it grows.
    std::deque<KivoCPut> puts;
    for (const EncodedRow& row : table.rows) {
      KivoCPut& put = puts.emplace_back(TYPE_PUT_ROW_ASYNC, StringRef(row.bytes).substr(0, 9));
      Check(put.addCell("f", "q", value, KivoCKeyValue::kLatest));
      put.rc.columnFamilies[0].id = 1;
      put.setCallBackMethod([](int err, void*) { Check(err); });
      ApiCommonPut* const one = &put;
      Check(apiCommonPutOrDelete({&one, 1}, *table.inode));
    }
    Check(apiCommonFlushPuts(*table.inode));
  };
  const double ratio =
      Compare(state, direct, [&] { Check(pelq::PutMany(table.CClient(), table.path, 0, count)); });
  state.SetItemsProcessed(state.iterations() * count);
  bench::Report(state, {.value = ratio, .atLeast = 0.5});
}
BENCHMARK(CPuts)->UseManualTime()->Unit(benchmark::kMillisecond);

void CGets(benchmark::State& state) {
  constexpr int kGets = 1000;
  Table table(100);
  std::vector<std::string> keys;
  for (int i = 0; i < 100; ++i) keys.push_back(KeyOf(i * 7));
  auto request = table.NewRequest<GetRequest>();
  request.add_keys()->set_key(keys[0]);
  const auto bare = [&] {
    for (int i = 0; i < kGets; ++i) {
      Arena arena;
      iovec bytes;
      GetResponse reply;
      Check(table.inode->client().DBGetRPC(*table.inode, table.tablet->fid, &request, &reply,
                                           &bytes, &arena));
    }
  };
  const auto together = [&](int inFlight) {
    // Sized once, as the callbacks hold pointers to the elements. kGets has to be a multiple of
    // inFlight: 1 gives 1000 rounds of one get, 1000 a single round.
    std::vector<pelq::Answer> answers(inFlight);
    std::vector<hb_get_t> gets(inFlight);
    for (int done = 0; done < kGets; done += inFlight) {
      for (int i = 0; i < inFlight; ++i) {
        gets[i] = pelq::NewGet(table.path, keys[0]);
        hb_get_send(table.CClient(), gets[i], &pelq::Answer::OfRow, &answers[i]);
      }
      for (int i = 0; i < inFlight; ++i) {
        // An answer is reset and its get destroyed only after the wait, since until then the
        // callback may still use them.
        Check(answers[i].Wait());
        answers[i].Reset();
        hb_get_destroy(gets[i]);
      }
    }
  };
  const auto multi = [&] {
    // Ten multi-gets of 100 keys, so this too comes to 1000 rows.
    for (size_t done = 0; done < kGets; done += keys.size()) {
      pelq::Answer answer;
      hb_multiget_t get = pelq::NewMultiGet(table.path, keys);
      hb_multiget_send(table.CClient(), get, &pelq::Answer::OfRows, &answer);
      Check(answer.Wait());
      hb_multiget_destroy(get);
    }
  };
  // An untimed round, so that what happens only on first use isn't measured.
  multi();
  double ofBare = 0, ofOne = 0, ofMany = 0, ofMulti = 0;
  for (auto _ : state) {
    ofBare += Seconds(bare);
    ofOne += Seconds([&] { together(1); });
    ofMany += Seconds([&] { together(kGets); });
    ofMulti += Seconds(multi);
  }
  bench::Report(state, {{.value = ofOne / ofBare, .atMost = 2, .name = "one at a time"},
                        {.value = ofOne / ofMany, .atLeast = 3, .name = "1000 in flight"},
                        {.value = ofOne / ofMulti, .atLeast = 10, .name = "multi-get of 100"}});
}
BENCHMARK(CGets)->UseRealTime()->Unit(benchmark::kMillisecond);

void CScan(benchmark::State& state) {
  Table table(100);
  const auto direct = [&] {
    Scanner scanner;
    Check(scanner.Init(*table.inode, "", "", {}));
    size_t seen = 0;
    for (int count = 1; count > 0; seen += count) {
      std::vector<KivoCResult> rows(100);
      std::array<ApiCommonResult*, 100> toFill;
      // The vector has its full size already, so these pointers hold until the batch is done.
      for (size_t i = 0; i < rows.size(); ++i) toFill[i] = &rows[i];
      Check(apiCommonScanNext(toFill, scanner, &count));
    }
    Check(seen != table.rows.size());
  };
  const double ratio = Compare(state, direct, [&] {
    Check(pelq::CountCells(table.CClient(), table.path) != table.rows.size());
  });
  state.SetItemsProcessed(state.iterations() * table.rows.size());
  bench::Report(state, {.value = ratio, .atLeast = 0.6});
}
BENCHMARK(CScan)->UseManualTime()->Unit(benchmark::kMillisecond);

// KIVO_BENCH_ROWS in the environment makes it shorter.
void CMemory(benchmark::State& state) {
  double before = 1, after = 0;
  for (auto _ : state) {
    // The shell that popen starts fills in the variable; unset, it leaves the program without that
    // argument.
    FILE* program = popen(TABLE_MEMORY " $KIVO_BENCH_ROWS", "r");
    // The order matters: nothing is read from a null stream, and pclose comes last, as it waits
    // for the program and gives its exit status.
    Check(!program || fscanf(program, "%lf %lf", &before, &after) != 2 || pclose(program) != 0);
  }
  bench::Report(state, {.value = after / before, .atMost = 1.2});
}
BENCHMARK(CMemory)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kivo::fs
