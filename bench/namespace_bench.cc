// What names cost: look-ups, stats and creates from one thread and from many, beside a single bare
// request to the same server. `requests` tells how many of those each operation needs.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <latch>
#include <thread>

#include "bench/compare.h"
#include "bench/open_client.h"
#include "bench/report.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/namespace/readdiriter.h"
#include "fs/common/ace/ace_utils.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/policyserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

using bench::Check;
using bench::CheckNoError;
using bench::Seconds;

// The constructor of Bench makes this directory and creates "file" in it. The two paths must keep
// agreeing, or the look-ups of kFile fail.
constexpr char kDirectory[] = "/some/where/deep/down";
constexpr char kFile[] = "/some/where/deep/down/file";

// One cluster and one client for all benchmarks and their threads. What one of them leaves behind,
// such as cached names and created files, is still there for the next.
class Bench {
 public:
  static Bench& Get() {
    static Bench& bench = *new Bench;  // lives as long as its threads
    return bench;
  }

  // Does `operation` again and again, in each of the benchmark's threads.
  template <class Operation>
  void Run(benchmark::State& state, const Operation& operation) {
    // The loop below makes all threads wait for one another at its start and its end. The first
    // thread thus reads the count before any operation begins and again after all have ended.
    const uint64_t before = Requests();
    for (auto _ : state) operation();
    state.SetItemsProcessed(state.iterations());
    // The cluster counts the requests of all threads together. One thread reports them, or the
    // library would add up the same total once for each thread.
    if (state.thread_index() != 0) return;
    // Each thread runs the same number of iterations. With 32 threads of 1000 each, 64,000
    // requests would give 2 for each operation.
    const double all = static_cast<double>(state.iterations()) * state.threads();
    state.counters["requests"] = static_cast<double>(Requests() - before) / all;
  }

  standin::StandInCluster cluster;
  std::shared_ptr<KivClient> client;
  Fid directory;
  Fid file;

  // Adds up only the procedures listed here. A benchmark that causes requests of another kind
  // needs it added, or they go unseen.
  uint64_t Requests() const {
    uint64_t requests = cluster.calls(PolicyServerProgramId, GetCompositePolicyIdProc);
    for (const int procedure : {GetattrProc, CreateProc, PathWalkPlusProc, SetattrSUProc}) {
      requests += cluster.calls(standin::kFileServers, procedure);
    }
    return requests;
  }

 private:
  Bench() {
    standin::StandInCluster::KeepFreedMemory();
    // Opened here and not in an initializer, because home_ is declared after client and would not
    // exist yet.
    client = bench::OpenClient();
    CheckNoError(client->TraverseAndCreateDirs(kDirectory, "", {}, true, &directory));
    InodeRef made;
    CheckNoError(client->Create(directory, "file", {}, &made));
    file = made->primaryFid_;
  }

  standin::KivoHome home_{{&cluster}};
};

// The yardstick for the others: it has the fid already, so no name needs to be resolved.
void OneRequest(benchmark::State& state) {
  Bench& bench = Bench::Get();
  bench.Run(state, [&] {
    KivClntFileAttr attr;
    CheckNoError(bench.client->DoGetAttr(bench.file, &attr));
  });
}

void WarmLookup(benchmark::State& state) {
  Bench& bench = Bench::Get();
  bench.Run(state, [&] {
    Fid fid;
    CheckNoError(bench.client->LookupFid(kFile, &fid));
  });
}

// The same look-up as in WarmLookup, but it wants the attributes too, so the difference between
// them is what those cost.
void Stat(benchmark::State& state) {
  Bench& bench = Bench::Get();
  bench.Run(state, [&] {
    Fid fid;
    KivClntFileAttr attr;
    CheckNoError(bench.client->LookupFid(kFile, &fid, &attr));
  });
}

void Create(benchmark::State& state) {
  // Shared by all threads and kept between runs, so no name comes twice and each create makes a
  // new file.
  static std::atomic<int> number = 0;
  Bench& bench = Bench::Get();
  bench.Run(state, [&] {
    InodeRef file;
    CheckNoError(
        bench.client->Create(bench.directory, "new" + std::to_string(++number), {}, &file));
  });
}

// So many look-ups that no cache answers, or creates: by threads that wait, or by callbacks.
class Crowd {
 public:
  // Both ways do 8192 operations: on average 128 for each waiting thread, or 32 for each slot in
  // flight.
  static constexpr int kOperations = 8192, kThreads = 64, kInFlight = 256;

  // An object serves one run of Block or CallBack. That run uses up left_, and a latch cannot be
  // set again.
  explicit Crowd(bool creates) : creates_(creates) {}

  void Block() {
    // The threads join as the vector is destroyed, so Block returns only after the last operation.
    std::vector<std::jthread> threads(kThreads);
    for (std::jthread& thread : threads) {
      thread = std::jthread([this] {
        // The decrement claims one operation, so no two threads take the same. Each thread makes
        // one more that finds nothing left, which takes the counter down to -64 and is why it is
        // signed.
        for (Slot slot; left_-- > 0;) {
          CheckNoError(creates_ ? bench_.client->Create(bench_.directory, NewName(), {}, &slot.file)
                                : bench_.client->LookupFid(kFile, &slot.fid, nullptr, nullptr,
                                                           {.skipCache = true}));
        }
      });
    }
  }

  void CallBack() {
    // Sized once, as the callbacks hold pointers to the slots. They live here until the latch
    // opens.
    std::vector<Slot> slots(kInFlight);
    for (Slot& slot : slots) {
      slot.crowd = this;
      Next(&slot, 0);
    }
    ended_.wait();
  }

 private:
  // What one operation in flight needs until its callback. The name is kept here because Create
  // gets only a pointer to its characters.
  struct Slot {
    Crowd* crowd;
    std::string name;
    Fid fid;
    InodeRef file;
    Op wa;
  };

  static std::string NewName() {
    // The prefix differs from that in Create, which makes files in the same directory, so the two
    // counters cannot collide.
    static std::atomic<int> number = 0;
    return "crowd" + std::to_string(++number);
  }
  // Starts a slot, with an error of 0, and is the callback of each operation after that. An ended
  // operation thus starts the next, and 256 stay in flight until none are left to claim. Each slot
  // then counts down once and must not be used again, since CallBack may return and free it.
  static void Next(void* arg, int err) {
    CheckNoError(err);
    Slot& slot = *static_cast<Slot*>(arg);
    Crowd& crowd = *slot.crowd;
    KivClient& client = *crowd.bench_.client;
    if (crowd.left_-- <= 0) return crowd.ended_.count_down();
    if (crowd.creates_) {
      slot.name = NewName();
      client.Create(crowd.bench_.directory, slot.name.c_str(), {}, nullptr, &slot.file, nullptr,
                    nullptr, nullptr, Next, arg, &slot.wa);
    } else {
      client.LookupFid(kFile, nullptr, nullptr, &slot.fid, true, nullptr, nullptr, nullptr, nullptr,
                       false, true, false, nullptr, Next, arg, &slot.wa);
    }
  }

  Bench& bench_ = Bench::Get();
  const bool creates_;
  std::atomic<int> left_ = kOperations;
  std::latch ended_{kInFlight};
};

void InFlightOverThreads(benchmark::State& state, bool creates) {
  Bench& bench = Bench::Get();
  double blocking = 0, callbacks = 0, blockingRequests = 0, callbackRequests = 0;
  for (auto _ : state) {
    // Both ways take turns within an iteration, each with a fresh Crowd. The count read between
    // them ends the first and begins the second.
    const uint64_t before = bench.Requests();
    blocking += Seconds([&] { Crowd(creates).Block(); });
    const uint64_t between = bench.Requests();
    callbacks += Seconds([&] { Crowd(creates).CallBack(); });
    blockingRequests += between - before;
    callbackRequests += bench.Requests() - between;
  }
  // Blocking time over callback time is the callbacks' gain in rate. The second bound keeps them
  // from winning time by sending more requests.
  bench::Report(state,
                {{.value = blocking / callbacks, .atLeast = 1, .name = "rate"},
                 {.value = callbackRequests / blockingRequests, .atMost = 1, .name = "requests"}});
}

void KnownPoliciesOverChmod(benchmark::State& state) {
  Bench& bench = Bench::Get();
  // Runs once, even if the library enters the function again. The policies must exist before the
  // file is given them, and giving them once beforehand is what makes them known in the loop.
  static const bool isKnown = bench.cluster.AddPolicy("hr") && bench.cluster.AddPolicy("legal") &&
                              bench.client->SetSecurityPolicy(bench.file, "hr,legal") == 0;
  Check(isKnown);
  KivClntFileAttr mode;
  mode.mask = ModeBit;
  mode.mode = 0644;
  double policies = 0, chmod = 0, requests = 0;
  for (auto _ : state) {
    chmod += Seconds([&] { CheckNoError(bench.client->SetAttr(bench.file, mode)); });
    // Read after the chmod, whose own request must not be counted.
    const uint64_t before = bench.Requests();
    policies += Seconds([&] {
      CheckNoError(bench.client->SetXAttr(bench.file, "security.kivo.policy", "hr,legal"));
    });
    requests += bench.Requests() - before;
  }
  // Requests() also counts those that ask the policy server for an id. At most one request in all
  // may be spent on each setting of the policies.
  bench::Report(state, {{.value = policies / chmod, .atMost = 1.2, .name = "time"},
                        {.value = requests / state.iterations(), .atMost = 1, .name = "requests"}});
}

// The time for 100,000 operands over that for 10,000.
void RenderLongExpression(benchmark::State& state) {
  const auto render = [](int operands) {
    // Operators follow their operands: three operands give " r:a r:a & r:a &". The text is built
    // before the clock starts.
    std::string stored = " r:a", text;
    for (int i = 1; i < operands; ++i) stored += " r:a &";
    return Seconds([&] { CheckNoError(AceUtils::ToInfix(stored, &text)); });
  };
  double few = 0, many = 0;
  for (auto _ : state) {
    few += render(10'000);
    many += render(100'000);
  }
  // Ten times the operands should take about ten times as long. Up to 15 allows for noise, while
  // quadratic work would come near 100.
  bench::Report(state, {.value = many / few, .atMost = 15});
}

// Lists and removes a directory of 100,000 files. `MiB` is how far the heap grew meanwhile, with
// that of the servers, who free what is removed.
void LargeDirectory(benchmark::State& state) {
  constexpr int kFiles = 100'000;
  Bench& bench = Bench::Get();
  // Atomic because the watching thread updates it while this one runs.
  std::atomic<size_t> most = 0;
  size_t before = 0;
  for (auto _ : state) {
    // Each iteration removes the directory at its end, so it has to be made and filled again,
    // outside the timing.
    state.PauseTiming();
    Fid large;
    CheckNoError(bench.client->TraverseAndCreateDirs("/large", "", {}, true, &large));
    bench.cluster.Fill({large.cid, large.cinum, large.uniq}, kFiles);
    // Taken after the filling, so the files themselves are not part of the growth. As most starts
    // from the same value and only rises, the difference below cannot wrap.
    before = mallinfo2().uordblks;
    most = before;
    state.ResumeTiming();

    std::atomic<bool> isDone = false;
    // Samples the heap every 10 ms, so a shorter peak can be missed. It is declared after isDone
    // and therefore joins while the flag still exists.
    std::jthread watch([&] {
      for (; !isDone; std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
        most = std::max<size_t>(most, mallinfo2().uordblks);
      }
    });
    int listed = 0;
    // Counts the entry and returns 0, which lets the listing go on.
    const DirEntryCb count = [&](const DirEntryCtx&) { return ++listed, 0; };
    CheckNoError(ReaddirIter(count, true, {}).ForEachDirEntry(bench.client, "/large"));
    Check(listed == kFiles + 1);
    CheckNoError(bench.client->RmdirsBatched(bench.client->GetRootFid(), "large"));
    // Without this the watching thread would never end, and its join at the end of the scope would
    // hang.
    isDone = true;
  }
  state.SetItemsProcessed(state.iterations() * kFiles);
  state.counters["MiB"] = static_cast<double>(most - before) / (1 << 20);
}

// Wall time, since a caller mostly waits for servers and RPC threads, and its own processor time
// would leave that out.
BENCHMARK(OneRequest)->Threads(1)->Threads(32)->UseRealTime();
BENCHMARK(WarmLookup)->Threads(1)->Threads(32)->UseRealTime();
BENCHMARK(Stat)->Threads(1)->Threads(32)->UseRealTime();
BENCHMARK(Create)->Threads(1)->Threads(32)->UseRealTime();
BENCHMARK_CAPTURE(InFlightOverThreads, Lookup, false)->UseRealTime();
BENCHMARK_CAPTURE(InFlightOverThreads, Create, true)->UseRealTime();
BENCHMARK(KnownPoliciesOverChmod)->UseRealTime();
BENCHMARK(RenderLongExpression);
BENCHMARK(LargeDirectory)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

}  // namespace
}  // namespace kivo::fs
