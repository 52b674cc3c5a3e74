// The RPC engine against bare sockets. Both sides of each comparison take turns within the same
// run, so that `ratio` means something on a busy machine too. Both ends of every call are the
// engine's: module 0 calls module 1 of this process over loopback sockets.
#include <benchmark/benchmark.h>

#include <functional>
#include <thread>

#include "bench/bare_echo.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_call.h"
#include "fs/rpc/rpc_context.h"
#include "fs/rpc/rpc_program.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpc_workarea.h"
#include "fs/rpc/rpcadminserver.pb.h"

namespace kivo::fs {
namespace {

constexpr uint16_t kProgram = 40;
constexpr uint16_t kSmall = 1;
constexpr uint16_t kBulk = 2;
constexpr uint32_t kBulkSize = 1 << 20;

class EchoProgram final : public RpcProgram {
 public:
  EchoProgram() : RpcProgram(kProgram) {}

  void RequestArrived(RpcBinding* r, RpcCallContext* ctx) override {
    struct Answer {
      RpcTraceResponse reply;
      RpcWorkArea wa = {};
    };
    auto* answer = new Answer;
    RpcTraceRequest request;
    (void)request.ParseFromArray(ctx->message().data(), ctx->message().size());
    answer->reply.set_level(request.level());
    static char payload[kBulkSize];
    static const iovec bulk{payload, kBulkSize};
    std::span<const iovec> data;
    if (ctx->getProcedureId() == kBulk) data = {&bulk, 1};
    auto sent = [](void* answer, int) { delete static_cast<Answer*>(answer); };
    r->SendReply(ctx, &answer->reply, sent, answer, &answer->wa, data);
  }
};

// Module 1, as module 0 sees it from outside.
RpcBinding* Server() {
  static RpcBinding* server = [] {
    if (RpcThr::Initialize({.processName = "bench", .isClient = true}, 2) <= 0) abort();
    RpcServer* module = g_Server[0][1];
    module->ExportProgram(new EchoProgram, GlobalDispatch::GetRPCQid(1));
    RpcBindingRequest request;
    request.add_ip()->set_host(0x7f000001);
    request.set_port(module->listenPort());
    request.set_flags(0x200);
    return RpcBinding::GetBindingTo(request);
  }();
  return server;
}

using Work = std::function<uint64_t(const std::atomic<bool>& stop)>;

double CallsPerSecond(const Work& work) {
  std::atomic<bool> stop = false;
  uint64_t calls = 0;
  auto start = std::chrono::steady_clock::now();
  std::thread run([&] { calls = work(stop); });
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  stop = true;
  run.join();
  std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
  return calls / took.count();
}

void Compare(benchmark::State& state, const Work& bare, const Work& engine) {
  Server();
  std::vector<double> bares, engines, ratios;
  for (auto _ : state) {
    bares.push_back(CallsPerSecond(bare));
    engines.push_back(CallsPerSecond(engine));
    ratios.push_back(engines.back() / bares.back());
  }
  auto median = [](std::vector<double>& values) {
    std::ranges::nth_element(values, values.begin() + values.size() / 2);
    return values[values.size() / 2];
  };
  state.counters["bare/s"] = median(bares);
  state.counters["engine/s"] = median(engines);
  state.counters["ratio"] = median(ratios);
}

// Callers that wait for each of their calls.
uint64_t Callers(const std::atomic<bool>& stop, int callers, uint16_t procedure) {
  std::atomic<uint64_t> calls = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < callers; i++) {
    threads.emplace_back([&] {
      std::vector<char> buffer(procedure == kBulk ? kBulkSize : 0);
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

// At least 0.67: a call takes no more than half as long again as the bare hand-offs.
void SynchronousCall(benchmark::State& state) {
  Compare(state, bench::BareHandOff, [](auto& stop) { return Callers(stop, 1, kSmall); });
}

// At least 0.5.
void Callers64(benchmark::State& state) {
  Compare(
      state, [](auto& stop) { return bench::BareCallers(stop, 64); },
      [](auto& stop) { return Callers(stop, 64, kSmall); });
}

// At least 0.8.
void Replies1MiB(benchmark::State& state) {
  Compare(
      state, [](auto& stop) { return bench::BareBulk(stop, kBulkSize); },
      [](auto& stop) { return Callers(stop, 1, kBulk); });
}

// At least 0.1.
void InFlight1000(benchmark::State& state) {
  Compare(
      state, [](auto& stop) { return bench::BarePipeline(stop, 1000); },
      [](auto& stop) { return Asynchronous(stop, 1000); });
}

BENCHMARK(SynchronousCall)->Iterations(5);
BENCHMARK(Callers64)->Iterations(5);
BENCHMARK(Replies1MiB)->Iterations(5);
BENCHMARK(InFlight1000)->Iterations(5);

}  // namespace
}  // namespace kivo::fs
