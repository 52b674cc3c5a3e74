// What names cost: look-ups, stats and creates from one thread and from many, beside a single bare
// request to the same server. `requests` tells how many of those each operation needs.
#include <benchmark/benchmark.h>

#include "fs/client/fileclient/cc/core/client_init_params.h"
#include "fs/client/fileclient/cc/core/kivclient.h"
#include "fs/client/fileclient/cc/core/process_init.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/common/clustertable.h"
#include "fs/common/diva_ip_port_info.h"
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

  std::shared_ptr<KivClient> client;
  Fid directory;
  Fid file;

 private:
  Bench() {
    standin::StandInCluster::KeepFreedMemory();
    const KivClientInitParams settings;
    Check(JavaInit(&settings, 1));
    FCClusterConfEntry* entry = ccp.load()->GetDefaultClusterEntry();
    DivaIpPortInfo divas;
    FCClusterConfParser::GetClusterHostPorts(entry, &divas);
    Check(KivClient::GetClient({.clusterName = entry->GetClusterName(), .divaIpPortInfo = &divas},
                               &client));
    Check(client->TraverseAndCreateDirs(kDirectory, "", {}, true, &directory));
    InodeRef made;
    Check(client->Create(directory, "file", {}, &made));
    file = made->primaryFid_;
  }

  uint64_t Requests() const {
    uint64_t requests = 0;
    for (const int procedure : {GetattrProc, CreateProc, PathWalkPlusProc}) {
      requests += cluster_.calls(standin::kFileServers, procedure);
    }
    return requests;
  }

  standin::StandInCluster cluster_;
  standin::KivoHome home_{{&cluster_}};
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

BENCHMARK(OneRequest)->Threads(1)->Threads(32)->UseRealTime();
BENCHMARK(WarmLookup)->Threads(1)->Threads(32)->UseRealTime();
BENCHMARK(Stat)->Threads(1)->Threads(32)->UseRealTime();
BENCHMARK(Create)->Threads(1)->Threads(32)->UseRealTime();

}  // namespace
}  // namespace kivo::fs
