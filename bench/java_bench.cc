// What Java's natives cost beside the same calls from C++. The VM runs in this process.
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <latch>

#include "bench/compare.h"
#include "bench/linked_natives.h"
#include "bench/report.h"
#include "fs/client/fileclient/cc/base/shmem.h"
#include "fs/client/fileclient/cc/client/test_rows.h"
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/client/fileclient/cc/tableops/get.h"
#include "fs/client/fileclient/cc/tableops/put.h"
#include "fs/client/fileclient/cc/tableops/scan.h"
#include "fs/client/fileclient/cc/tablerows/get.h"
#include "fs/rpc/rpc_binding.h"
#include "include/kivo/hdfs.h"
#include "include/kivo/kvtable.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/cluster/tables/tables.h"

namespace kivo::fs {
namespace {

using bench::Check;
using bench::Seconds;

// What the benchmarks below share. The order of the members matters: the home is given the
// cluster, the connection comes after the home, and the file is opened through the connection.
struct Bench {
  static Bench& Get() {
    static Bench& bench = *new Bench;  // lives as long as its threads
    return bench;
  }

  // Ends the run early if the file did not open or the pages could not be had, since Write uses
  // both. The first write gives the reads something to find, as JavaRead demands more than zero
  // bytes. Both sides have then written once before a benchmark starts.
  Bench() {
    standin::StandInCluster::KeepFreedMemory();
    Check(file && shmem.AllocIov(pages));
    // Echoes each request. The numbers 600 and 1 must match those that JavaRequest passes to
    // SendRequest.
    peer.Serve(600, 1, [](standin::Call& call) { call.reply.message = call.request.message; });
    Write(1);
    Java("Timed.writeRPC", 1);
  }

  // Prints what Java threw before the check fails, or the reason would be lost. When nothing was
  // thrown, the string is empty and prints nothing. The result comes back as text, which a caller
  // such as JavaListing parses.
  template <class... Arguments>
  std::string Java(const char* method, const Arguments&... arguments) {
    const standin::JavaVm::Outcome outcome = vm.Run(method, arguments...);
    fputs(outcome.thrown.c_str(), stderr);
    Check(outcome.thrown.empty());
    return outcome.result;
  }

  // The flush belongs to the work that is timed: without it a run could end with its writes still
  // in buffers. With zero times it does nothing but flush.
  void Write(int times) {
    Inode& inode = file->file->inode();
    while (times-- > 0) Check(fs->client->WriteBuffered(inode, 0, pages, {}) > 0);
    Check(inode.FlushBuffers() == 0);
  }

  standin::StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  standin::ScriptedPeer peer;
  bench::LinkedVm vm;
  const hdfsFS fs = hdfsConnect("default", 0);
  const hdfsFile file = hdfsOpenFile(fs, "/native", O_RDWR, 0, 0, 0);
  iovec pages[64];
};

// The two take turns. Returns how many times as long Java took.
template <class Native, class Java>
double Compare(benchmark::State& state, Native native, Java java) {
  java();  // which has the VM compile it
  // Sums over all iterations, so that long ones weigh more than they would in a mean of ratios. If
  // C++ takes 2 and 2 seconds and Java 3 and 3, the result is 6 / 4 = 1.5.
  double ofNative = 0, ofJava = 0;
  for (auto _ : state) {
    ofNative += Seconds(native);
    ofJava += Seconds(java);
  }
  return ofJava / ofNative;
}

constexpr int kTimes = 200;

void JavaRead(benchmark::State& state) {
  Bench& b = Bench::Get();
  const auto native = [&] {
    bool eof;
    for (int i = 0; i < kTimes; ++i)
      Check(b.fs->client->ReadRPC(b.file->file->inode(), 0, b.pages, &eof) > 0);
  };
  // The inverse turns times into rates: if Java takes 1.25 times as long, the value is 0.8. The
  // bound of 0.9 thus lets Java take about 1.11 times as long.
  bench::Report(state,
                {.value = 1 / Compare(state, native, [&] { b.Java("Timed.readRPC", kTimes); }),
                 .atLeast = 0.9});
}
// The time that the library prints spans both sides and the warm-up of neither is told apart in
// it. The value given to Report is what compares them.
BENCHMARK(JavaRead)->UseRealTime();

void JavaWrite(benchmark::State& state) {
  Bench& b = Bench::Get();
  const double longer =
      Compare(state, [&] { b.Write(kTimes); }, [&] { b.Java("Timed.writeRPC", kTimes); });
  bench::Report(state, {.value = 1 / longer, .atLeast = 0.9});
}
BENCHMARK(JavaWrite)->UseRealTime();

// Sends 5 * 200 = 1000 requests of 100 bytes on each side, all to the peer that Bench set up to
// echo them.
void JavaRequest(benchmark::State& state) {
  Bench& b = Bench::Get();
  IpAddr loopback;
  loopback.CopyFrom(0x7f000001u);
  // Obtained once, outside the timing, so that native measures requests and not the search for a
  // binding. Java is handed the same port.
  RpcBinding* const peer = RpcBinding::GetBindingTo({&loopback, 1}, b.peer.port(), "standin", 0);
  char bytes[100] = {};
  const iovec request{bytes, sizeof bytes};
  const auto native = [&] {
    for (int i = 0; i < 5 * kTimes; ++i)
      Check(RpcThr::SendRequest(peer, 600, 1, nullptr, nullptr, {.requestData = {&request, 1}}) ==
            0);
  };
  const double longer =
      Compare(state, native, [&] { b.Java("Timed.sendRequest", 5 * kTimes, b.peer.port()); });
  bench::Report(state, {.value = 1 / longer, .atLeast = 0.8});
}
BENCHMARK(JavaRequest)->UseRealTime();

void JavaListing(benchmark::State& state) {
  constexpr int kEntries = 100'000;
  Bench& b = Bench::Get();
  // The benchmark library may enter this function several times while it settles on a number of
  // iterations. The directory must be filled only the first time, or the count would no longer be
  // kEntries.
  if (hdfsExists(b.fs, "/many") != 0) {
    Check(hdfsCreateDirectory(b.fs, "/many") == 0);
    b.cluster.Fill(b.cluster.Walk("/many")->fid, kEntries);
  }
  // Freeing the entries is timed too, as part of what a listing costs a caller in C++.
  const auto native = [&] {
    int count = 0;
    hdfsFileInfo* entries = hdfsListDirectory(b.fs, "/many", &count);
    Check(count == kEntries);
    hdfsFreeFileInfo(entries, count);
  };
  const auto java = [&] { Check(std::stoi(b.Java("Timed.readdirplus", "/many")) == kEntries); };
  // Not inverted, unlike the benchmarks above: the value is Java's time over that of C++, so the
  // bound is an upper one.
  bench::Report(state, {.value = Compare(state, native, java), .atMost = 2});
}
BENCHMARK(JavaListing)->UseRealTime();

// A table of rows of 100 bytes. Its server drops further puts, and repeats its answers.
Inode& Rows() {
  // Set by the first call and kept for all later ones. The benchmarks that use the table therefore
  // work in any order, and the setup below runs once.
  static InodeRef& table = *new InodeRef;
  if (table) return *table;
  Bench& b = Bench::Get();
  b.cluster.tables().AddTable("/rows");
  Check(b.fs->client->OpenTable("/rows", &table) == 0);
  for (int i = 0; i < 20'000; ++i) {
    Check(test::Put(*table, test::KeyOf(i), std::string(90, 'v')) == 0);
  }
  // Must come before discardPuts is set. Rows still waiting in the client's buffers would
  // otherwise reach a server that drops them, and the scans and gets would miss them.
  Check(table->FlushPutBuffers() == 0);
  b.cluster.tables().Configure([](auto& to) { to.discardPuts = to.replayReads = true; });
  return *table;
}

// Each side makes 20 calls of 1000 puts, 20,000 in all, with values as long as those stored. The
// server drops them, so the table stays as Rows left it.
void JavaPuts(benchmark::State& state) {
  // Static so that the lambda given to Compare can use it without a capture, although Java takes
  // its arguments by reference.
  static constexpr int kCalls = 20;
  Inode& table = Rows();
  const std::string value(90, 'v');
  std::vector<std::string> keys;
  // Keys are made ahead of the timing, which leaves the building of the puts and their sending to
  // be measured.
  for (int i = 0; i < 1000; ++i) keys.push_back(test::KeyOf(i));
  const auto native = [&] {
    std::vector<ApiCommonPut*> puts;
    // Clearing forgets the pointers but deletes no put. It keeps the vector's capacity, so later
    // calls fill it without growing it.
    for (int call = 0; call < kCalls; ++call, puts.clear()) {
      for (const std::string& key : keys) puts.push_back(new test::CellPut(key, value, [](int) {}));
      Check(apiCommonPutOrDelete(puts, table) == 0);
    }
    // Puts may still be buffered when the last call returns, so the flush is timed with them.
    Check(apiCommonFlushPuts(table) == 0);
  };
  const double longer = Compare(state, native, [] { Bench::Get().Java("TimedRows.puts", kCalls); });
  bench::Report(state, {.value = 1 / longer, .atLeast = 0.4});
}
BENCHMARK(JavaPuts)->UseRealTime();

// Takes of a row what Java does: a copy of its bytes, undecoded.
struct CopiedRow final : ApiCommonResult {
  // Key and row lie one after the other from data on, so one copy of both lengths takes the whole
  // row. The ParsedRow stays untouched.
  int parseScannedRow(const ScannedRow& row, ParsedRow&, bool) override {
    bytes = std::string(row.data, row.keyLength + row.rowLength);
    return 0;
  }
  // The scans here are meant to go through parseScannedRow alone. An error keeps a call that comes
  // this way from passing for a row with no bytes.
  int extractResult(const char*, const CompressedRow*) override { return EINVAL; }
  std::string bytes;
};

void JavaScan(benchmark::State& state) {
  Inode& table = Rows();
  // Room for one batch, used again for each. The vector must keep its size from here on, since
  // results points into it.
  std::vector<CopiedRow> rows(1000);
  std::vector<ApiCommonResult*> results;
  for (CopiedRow& row : rows) results.push_back(&row);
  const auto native = [&] {
    Scanner scanner;
    Check(scanner.Init(table, "", "", {}) == 0);
    // Starts at 1 only to enter the loop. Each call then sets it, and a batch of no rows ends the
    // scan.
    for (int count = 1; count > 0;) {
      Check(apiCommonScanNext(results, scanner, &count) == 0);
    }
  };
  native();  // from now on the server repeats its answers
  const double longer = Compare(state, native, [] { Bench::Get().Java("TimedRows.scans"); });
  bench::Report(state, {.value = 1 / longer, .atLeast = 0.4});
}
BENCHMARK(JavaScan)->UseRealTime();

void JavaGet(benchmark::State& state) {
  Inode& table = Rows();
  const auto native = [&] {
    for (int i = 0; i < kTimes; ++i) {
      // One of the rows that Rows stored. Each round builds a new get, as the arena that the
      // answer leaves in it is freed at the end of the round.
      KivoCGet get("k00000007");
      ApiCommonGet* const gets[] = {&get};
      Check(apiCommonGet(gets, table) == 0);
      apiCommonFreeArenas(get.arena);
    }
  };
  const double longer = Compare(state, native, [] { Bench::Get().Java("TimedRows.gets", kTimes); });
  bench::Report(state, {.value = 1 / longer, .atLeast = 0.85});
}
BENCHMARK(JavaGet)->UseRealTime();

// Look-ups in a key-value store with 256 in flight, by those of one thread that waits for each.
void KvLookupAsync(benchmark::State& state) {
  // Each side does 256 * 8 = 2048 look-ups.
  constexpr int kInFlight = 256, kRounds = 8;
  KivClient* const client = Bench::Get().fs->client.get();
  // Declared before the store, which gets a bare pointer to it, so that it is destroyed after the
  // store.
  const std::shared_ptr<RpcEventQueue> queue = NewRpcEventQueue(client);
  const CredentialsMsg creds;
  KVTable<unsigned> store;
  Check(store.Init(client, "/", "store", UintKey, &creds, queue.get()) == 0);
  // All look-ups ask for this one key, so none may fail for want of a value.
  Check(store.Insert(7, std::string(100, 'v').data(), 100) == 0);
  // One of the 256 sequences of look-ups. It holds all that a look-up in flight writes to, and so
  // must stay in place until its last callback.
  struct Chain {
    // Both the start of a chain and the callback of its look-ups. Calls 1 to 8 find rounds at 0 to
    // 7 and each start a look-up. The ninth finds 8 and counts down. Nothing may touch the chain
    // after that, since the waiting thread may then destroy it.
    static void Step(void* arg, int err) {
      Chain& self = *static_cast<Chain*>(arg);
      Check(err == 0);
      if (self.rounds++ == kRounds) return self.ended->count_down();
      self.store->LookupAsync(7, self.value, &self.length, &Step, arg, &self.wa);
    }
    KVTable<unsigned>* store;
    std::latch* ended;
    int rounds = 0;
    char value[100];
    // The buffer and the stored value both have 100 bytes, so this is right for the next round
    // whether or not a look-up sets it.
    size_t length = sizeof value;
    KVStoreLookupWA wa;
  };
  const auto inFlight = [&] {
    std::latch ended(kInFlight);
    // Made at full size at once, because the callbacks hold the addresses of its elements. The
    // wait below keeps both the chains and the latch alive until the last chain has ended.
    std::vector<Chain> chains(kInFlight);
    for (Chain& chain : chains) {
      chain.store = &store;
      chain.ended = &ended;
      Chain::Step(&chain, 0);
    }
    ended.wait();
  };
  const auto oneByOne = [&] {
    char value[100];
    size_t length = sizeof value;
    for (int i = 0; i < kInFlight * kRounds; ++i) Check(store.Lookup(7, value, &length) == 0);
  };
  // Here the one-by-one look-ups take the place of Java in Compare. The value is their time over
  // that of the look-ups in flight, so 3 means three times the rate.
  bench::Report(state, {.value = Compare(state, inFlight, oneByOne), .atLeast = 3});
}
BENCHMARK(KvLookupAsync)->UseRealTime();

// The resident size after a million calls, by that before.
void JavaMemory(benchmark::State& state, const char* method) {
  // Builds the table before the first measurement, so that its memory is not taken for growth.
  Rows();
  const auto afterMillion = [&] {
    Bench::Get().Java(method, 1'000'000);
    // The first two numbers are the total and the resident size, in pages. The first is read only
    // to get past it, and the unit drops out of the ratio.
    double size, resident = 0;
    std::ifstream("/proc/self/statm") >> size >> resident;
    return resident;
  };
  // The first million calls fill caches, pools and Java's heap. What grows during the second
  // million is more likely kept by the calls themselves. From 100,000 pages, up to 102,000 pass.
  const double before = afterMillion();
  double after = 0;
  for (auto _ : state) after = afterMillion();
  bench::Report(state, {.value = after / before, .atMost = 1.02});
}
// A single iteration, since each one is a million calls and the last alone gives the value.
BENCHMARK_CAPTURE(JavaMemory, Files, "Timed.smallCalls")->Iterations(1)->UseRealTime();
BENCHMARK_CAPTURE(JavaMemory, Gets, "TimedRows.gets")->Iterations(1)->UseRealTime();

}  // namespace
}  // namespace kivo::fs
