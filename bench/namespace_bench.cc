// What names cost: look-ups, stats and creates from one thread and from many, beside a single bare
// request to the same server. `requests` tells how many of those each operation needs.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <thread>

#include "bench/open_client.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/namespace/readdiriter.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

constexpr char kDirectory[] = "/some/where/deep/down";
constexpr char kFile[] = "/some/where/deep/down/file";

void Check(int err) {
  if (err != 0) abort();
}

class Bench {
 public:
  static Bench& Get() {
    static Bench& bench = *new Bench;  // lives as long as its threads
    return bench;
  }

  // Does `operation` again and again, in each of the benchmark's threads.
  template <class Operation>
  void Run(benchmark::State& state, const Operation& operation) {
    const uint64_t before = Requests();
    for (auto _ : state) operation();
    state.SetItemsProcessed(state.iterations());
    if (state.thread_index() != 0) return;
    const double all = static_cast<double>(state.iterations()) * state.threads();
    state.counters["requests"] = static_cast<double>(Requests() - before) / all;
  }

  standin::StandInCluster cluster;
  std::shared_ptr<KivClient> client;
  Fid directory;
  Fid file;

 private:
  Bench() {
    standin::StandInCluster::KeepFreedMemory();
    client = bench::OpenClient();
    Check(client->TraverseAndCreateDirs(kDirectory, "", {}, true, &directory));
    InodeRef made;
    Check(client->Create(directory, "file", {}, &made));
    file = made->primaryFid_;
  }

  uint64_t Requests() const {
    uint64_t requests = 0;
    for (const int procedure : {GetattrProc, CreateProc, PathWalkPlusProc}) {
      requests += cluster.calls(standin::kFileServers, procedure);
    }
    return requests;
  }

  standin::KivoHome home_{{&cluster}};
};

void OneRequest(benchmark::State& state) {
  Bench& bench = Bench::Get();
  bench.Run(state, [&] {
    KivClntFileAttr attr;
    Check(bench.client->DoGetAttr(bench.file, &attr));
  });
}

void WarmLookup(benchmark::State& state) {
  Bench& bench = Bench::Get();
  bench.Run(state, [&] {
    Fid fid;
    Check(bench.client->LookupFid(kFile, &fid));
  });
}

void Stat(benchmark::State& state) {
  Bench& bench = Bench::Get();
  bench.Run(state, [&] {
    Fid fid;
    KivClntFileAttr attr;
    Check(bench.client->LookupFid(kFile, &fid, &attr));
  });
}

void Create(benchmark::State& state) {
  static std::atomic<int> number = 0;
  Bench& bench = Bench::Get();
  bench.Run(state, [&] {
    InodeRef file;
    Check(bench.client->Create(bench.directory, "new" + std::to_string(++number), {}, &file));
  });
}

// Lists and removes a directory of 100,000 files. `MiB` is how far the heap grew meanwhile, with
// that of the servers, who free what is removed.
void LargeDirectory(benchmark::State& state) {
  constexpr int kFiles = 100'000;
  Bench& bench = Bench::Get();
  std::atomic<size_t> most = 0;
  size_t before = 0;
  for (auto _ : state) {
    state.PauseTiming();
    Fid large;
    Check(bench.client->TraverseAndCreateDirs("/large", "", {}, true, &large));
    bench.cluster.Fill({large.cid, large.cinum, large.uniq}, kFiles);
    before = mallinfo2().uordblks;
    most = before;
    state.ResumeTiming();

    std::atomic<bool> isDone = false;
    std::jthread watch([&] {
      for (; !isDone; std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
        most = std::max<size_t>(most, mallinfo2().uordblks);
      }
    });
    int listed = 0;
    const DirEntryCb count = [&](const DirEntryCtx&) { return ++listed, 0; };
    Check(ReaddirIter(count, true, {}).ForEachDirEntry(bench.client, "/large"));
    Check(listed == kFiles + 1 ? 0 : EIO);
    Check(bench.client->RmdirsBatched(bench.client->GetRootFid(), "large"));
    isDone = true;
  }
  state.SetItemsProcessed(state.iterations() * kFiles);
  state.counters["MiB"] = static_cast<double>(most - before) / (1 << 20);
}

BENCHMARK(OneRequest)->Threads(1)->Threads(32)->UseRealTime();
BENCHMARK(WarmLookup)->Threads(1)->Threads(32)->UseRealTime();
BENCHMARK(Stat)->Threads(1)->Threads(32)->UseRealTime();
BENCHMARK(Create)->Threads(1)->Threads(32)->UseRealTime();
BENCHMARK(LargeDirectory)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

}  // namespace
}  // namespace kivo::fs
