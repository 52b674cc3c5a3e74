// Asking the container location cache for a server, as every request does, beside the least that
// could take: one look into a hash map under one lock.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <mutex>
#include <new>
#include <unordered_map>

#include "bench/count_allocations.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/net/ipaddr.h"

namespace kivo::fs {
namespace {

// Both benchmarks hold this many entries and walk them in the same order, so they differ only in
// how they look one up.
constexpr uint32_t kContainers = 1000;

// The first call builds the client and fills its cache, with each container on the same three
// servers. Other threads wait for that in the static's initializer. JavaInit must succeed before
// the client is made.
CidCache& Cache() {
  static KivClient* client = [] {
    const KivClientInitParams settings;
    if (JavaInit(&settings, 1) != 0) abort();
    auto* client = new KivClient("bench");
    std::vector<IpAddr> ips(3);
    for (uint32_t i = 0; i < 3; ++i) ips[i].CopyFrom(0x0a000001 + i);
    const std::vector<uint16_t> ports(3, 5660);
    for (uint32_t cid = 1; cid <= kContainers; ++cid) {
      client->cidCache_->AddEntriesForCid(cid, ips, ports, "bench");
    }
    return client;
  }();
  return *client->cidCache_;
}

void BM_LockAndHashMap(benchmark::State& state) {
  static std::mutex mutex;
  static std::unordered_map<uint32_t, uint32_t> map = [] {
    std::unordered_map<uint32_t, uint32_t> map;
    for (uint32_t cid = 1; cid <= kContainers; ++cid) map[cid] = cid;
    return map;
  }();
  // Starts the threads 100 containers apart, so that they do not ask for the same one in step.
  uint32_t cid = state.thread_index() * 100;
  for (auto _ : state) {
    std::lock_guard lock(mutex);
    // Runs through 1 to 1000: from 0 it gives 2, and from 999 it wraps to 1. Those are the keys in
    // the map, so find never returns the end.
    benchmark::DoNotOptimize(map.find(++cid % kContainers + 1)->second);
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_LockAndHashMap)->Threads(1)->Threads(8)->UseRealTime();

void BM_GetBinding(benchmark::State& state) {
  CidCache& cache = Cache();
  uint32_t cid = state.thread_index() * 100;
  // Read after Cache(), so that filling the cache is not counted.
  const uint64_t before = allocations;
  for (auto _ : state) {
    RpcBinding* binding;
    int serverId;
    // The server's number is used only if GetBinding succeeded in setting it.
    if (cache.GetBinding(++cid % kContainers + 1, true, &binding, &serverId) != 0 ||
        !cache.IsServerAlive(serverId)) {
      state.SkipWithError("no server");
    }
  }
  const uint64_t made = allocations - before;
  state.SetItemsProcessed(state.iterations());
  state.counters["allocations"] = static_cast<double>(made);
}
BENCHMARK(BM_GetBinding)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
}  // namespace kivo::fs
