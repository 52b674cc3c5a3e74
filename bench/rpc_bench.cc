// The RPC engine against bare sockets. Both call the same echo server, and take turns within the
// same run, so that `ratio` means something on a busy machine too.
#include <benchmark/benchmark.h>

#include <functional>
#include <map>
#include <thread>

#include "bench/bare_echo.h"
#include "bench/report.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_call.h"
#include "fs/rpc/rpcadminserver.pb.h"

namespace kivo::fs {
namespace {

constexpr uint16_t kProgram = 40;
constexpr uint16_t kSmall = 1;

RpcBinding* Server() {
  static RpcBinding* server = [] {
    if (RpcThr::Initialize({.processName = "bench", .isClient = true}, 1) <= 0) abort();
    RpcBindingRequest request;
    request.add_ip()->set_host(0x7f000001);
    request.set_port(bench::EchoServerPort());
    return RpcBinding::GetBindingTo(request);
  }();
  return server;
}

using Work = std::function<uint64_t(const std::atomic<bool>& stop)>;

struct Speed {
  double callsPerSecond;
  double cpuMicros;  // of all threads, for one call
};

Speed Measure(const Work& work) {
  auto cpu = [] {
    timespec time;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return time.tv_sec * 1e6 + time.tv_nsec / 1e3;
  };
  std::atomic<bool> stop = false;
  uint64_t calls = 0;
  double cpuBefore = cpu();
  auto start = std::chrono::steady_clock::now();
  std::thread run([&] { calls = work(stop); });
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  stop = true;
  run.join();
  std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
  return {calls / took.count(), (cpu() - cpuBefore) / calls};
}

// Shows the medians, and that of the ratios.
void Compare(benchmark::State& state, double target, const Work& bare, const Work& engine) {
  Server();
  std::map<std::string, std::vector<double>> values;
  for (auto _ : state) {
    Speed of[] = {Measure(bare), Measure(engine)};
    values["bare/s"].push_back(of[0].callsPerSecond);
    values["bare us cpu"].push_back(of[0].cpuMicros);
    values["engine/s"].push_back(of[1].callsPerSecond);
    values["engine us cpu"].push_back(of[1].cpuMicros);
    values["ratio"].push_back(of[1].callsPerSecond / of[0].callsPerSecond);
  }
  for (auto& [name, all] : values) {
    std::ranges::sort(all);
    state.counters[name] = all[all.size() / 2];
  }
  bench::Report(state, {.value = state.counters["ratio"], .atLeast = target});
}

// Callers that wait for each of their calls.
uint64_t Callers(const std::atomic<bool>& stop, int callers, uint16_t procedure) {
  std::atomic<uint64_t> calls = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < callers; i++) {
    threads.emplace_back([&] {
      std::vector<char> buffer(procedure == bench::kBulkProcedure ? bench::kBulkSize : 0);
      const iovec data{buffer.data(), buffer.size()};
      RpcTraceRequest request;
      RpcTraceResponse reply;
      request.set_level(1);
      uint64_t mine = 0;
      for (; !stop; mine++) {
        int err = RpcThr::SendRequest(Server(), kProgram, procedure, &request, &reply,
                                      {.replyData = {&data, 1}});
        if (err) abort();
      }
      calls += mine;
    });
  }
  threads.clear();
  return calls;
}

// One dispatcher-style client: every reply starts the next call.
uint64_t Asynchronous(const std::atomic<bool>& stop, int inFlight) {
  struct Slot {
    const std::atomic<bool>* stop;
    std::atomic<int>* running;
    RpcTraceRequest request;
    RpcTraceResponse reply;
    uint64_t calls = 0;

    void Send() {
      RpcThr::SendRequest(Server(), kProgram, kSmall, &request, &reply, &Slot::Replied, this);
    }
    static void Replied(void* arg, int err) {
      auto* slot = static_cast<Slot*>(arg);
      if (err) abort();
      slot->calls++;
      if (!*slot->stop) return slot->Send();
      if (--*slot->running == 0) slot->running->notify_one();
    }
  };
  std::atomic<int> running = inFlight;
  std::vector<Slot> slots(inFlight);
  for (Slot& slot : slots) {
    slot.stop = &stop;
    slot.running = &running;
    slot.request.set_level(1);
    slot.Send();
  }
  while (int left = running) running.wait(left);
  uint64_t calls = 0;
  for (Slot& slot : slots) calls += slot.calls;
  return calls;
}

void SynchronousCall(benchmark::State& state) {
  Compare(state, 0.67, bench::BareHandOff, [](auto& stop) { return Callers(stop, 1, kSmall); });
}

void Callers64(benchmark::State& state) {
  Compare(
      state, 0.5, [](auto& stop) { return bench::BareCallers(stop, 64); },
      [](auto& stop) { return Callers(stop, 64, kSmall); });
}

void Replies1MiB(benchmark::State& state) {
  Compare(state, 0.8, bench::BareBulk,
          [](auto& stop) { return Callers(stop, 1, bench::kBulkProcedure); });
}

void InFlight1000(benchmark::State& state) {
  Compare(
      state, 0.1, [](auto& stop) { return bench::BarePipeline(stop, 1000); },
      [](auto& stop) { return Asynchronous(stop, 1000); });
}

BENCHMARK(SynchronousCall)->Iterations(5);
BENCHMARK(Callers64)->Iterations(5);
BENCHMARK(Replies1MiB)->Iterations(5);
BENCHMARK(InFlight1000)->Iterations(5);

}  // namespace
}  // namespace kivo::fs
