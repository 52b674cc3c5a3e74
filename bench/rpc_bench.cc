// The RPC engine against bare sockets. Both call the same echo server, and take turns within the
// same run, so that `ratio` means something on a busy machine too.
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <functional>
#include <map>
#include <thread>

#include "bench/bare_echo.h"
#include "bench/compare.h"
#include "bench/report.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/compression_service.h"
#include "fs/rpc/proto_service.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_call.h"
#include "fs/rpc/rpc_server.h"
#include "fs/rpc/rpcadminserver.pb.h"
#include "testing/frame_client.h"
#include "testing/onc/nfs_program.h"
#include "testing/onc/record_client.h"
#include "testing/scripted_peer.h"

namespace kivo::fs {
namespace {

using bench::Median;

// Most cases hand Compare two functions that make calls until they are told to stop and return how
// many they made. Measure runs one of them for a fifth of a second and works out its rate and
// processor time; Compare does so for both in every iteration and reports the median of the
// ratios. Callers and Asynchronous drive the engine as a client, waiting or by callbacks. For the
// ONC cases this process is the server and Exchange a plain socket client. OffloadedParsing stands
// apart: it compares the delays of small calls on two modules.
constexpr uint16_t kProgram = 40;
constexpr uint16_t kSmall = 1;

// The first call starts the engine and binds to the echo server on the loopback address; later
// calls return the same binding.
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

// The work should complete at least one call, as the processor time is divided by their number.
// 10,000 calls in 0.2 s that used 0.3 s of processor time give 50,000 a second and 30 microseconds
// each.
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
  // Taken after the join, so that the calls still under way at the stop count with the time they
  // took. The join also makes it fine to read `calls`, a plain number that the other thread wrote.
  std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
  return {calls / took.count(), (cpu() - cpuBefore) / calls};
}

// Shows the medians, and that of the ratios.
void Compare(benchmark::State& state, double target, const Work& bare, const Work& engine) {
  // Called ahead of the loop so that starting the engine isn't measured. The ONC cases depend on
  // it too, as they use g_Server only later, inside their work.
  Server();
  std::map<std::string, std::vector<double>> values;
  for (auto _ : state) {
    // The elements of a braced list are evaluated from left to right, so the bare side runs first
    // and the engine right after it.
    Speed of[] = {Measure(bare), Measure(engine)};
    values["bare/s"].push_back(of[0].callsPerSecond);
    values["bare us cpu"].push_back(of[0].cpuMicros);
    values["engine/s"].push_back(of[1].callsPerSecond);
    values["engine us cpu"].push_back(of[1].cpuMicros);
    // The ratio is taken within one iteration, where both sides met much the same load, and its
    // median later. Dividing the two medians could pair different moments.
    values["ratio"].push_back(of[1].callsPerSecond / of[0].callsPerSecond);
  }
  for (auto& [name, all] : values) state.counters[name] = Median(all);
  bench::Report(state, {.value = state.counters["ratio"], .atLeast = target});
}

// Callers that wait for each of their calls.
uint64_t Callers(const std::atomic<bool>& stop, int callers, uint16_t procedure) {
  std::atomic<uint64_t> calls = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < callers; i++) {
    threads.emplace_back([&] {
      // Only the bulk procedure sends data beside its reply. For the others the buffer is empty
      // and the iovec has length 0.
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
      // Each thread counts for itself and adds its sum once, so the threads don't fight over one
      // counter at every call.
      calls += mine;
    });
  }
  // Joins the threads. Without it the result would be read before they had added their counts.
  threads.clear();
  return calls;
}

// One dispatcher-style client: every reply starts the next call.
uint64_t Asynchronous(const std::atomic<bool>& stop, int inFlight) {
  // Holds the request and the reply of one call, since both must stay in place until the callback
  // has run. A slot has one call under way at a time, so its count can be a plain number.
  struct Slot {
    const std::atomic<bool>* stop;
    std::atomic<int>* running;
    RpcTraceRequest request;
    RpcTraceResponse reply;
    uint64_t calls = 0;

    void Send() {
      RpcThr::SendRequest(Server(), kProgram, kSmall, &request, &reply, &Slot::Replied, this);
    }
    // After the stop a slot no longer sends but signs off, and the last one to do so wakes the
    // waiting thread. The call is counted first, so the sum includes those that end after the
    // stop.
    static void Replied(void* arg, int err) {
      auto* slot = static_cast<Slot*>(arg);
      if (err) abort();
      slot->calls++;
      if (!*slot->stop) return slot->Send();
      if (--*slot->running == 0) slot->running->notify_one();
    }
  };
  // Starts at the full number before the first send, so it can't reach zero while some slots
  // haven't started.
  std::atomic<int> running = inFlight;
  // Sized once, because the address of a slot travels with its call; a vector that grew would move
  // them.
  std::vector<Slot> slots(inFlight);
  for (Slot& slot : slots) {
    // The slot must be complete before Send, as the reply may arrive on another thread right away.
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
  Compare(state, 1.45, bench::BareHandOff, [](auto& stop) { return Callers(stop, 1, kSmall); });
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
      state, 0.25, [](auto& stop) { return bench::BarePipeline(stop, 1000); },
      [](auto& stop) { return Asynchronous(stop, 1000); });
}

// ---- This process as the server

class NativeNull final : public ProtoService {
 public:
  NativeNull() : ProtoService(kProgram, kProcedures) {}

 private:
  // Does nothing, so that the time of a call is that of the engine around it.
  int Null(const RpcTraceRequest&, RpcTraceResponse*, RpcBinding*, RpcCallContext*) { return 0; }
  static const Procedure kProcedures[1];
};
const ProtoService::Procedure NativeNull::kProcedures[] = {{kSmall, Serve<&NativeNull::Null>}};

// Exports both programs and opens the ONC port on the first call, and only then. An error from
// ListenONC is not told apart here.
uint16_t OncPort() {
  static const int port = [] {
    RpcServer* server = g_Server[0][0];
    server->ExportProgram(new standin::NfsProgram, GlobalDispatch::CpuQ_Rpc);
    server->ExportProgram(new NativeNull, GlobalDispatch::CpuQ_Rpc);
    return server->ListenONC(0);
  }();
  return port;
}

// Sends so many copies of a request at once, and waits for as many answers of one size.
uint64_t Exchange(const std::atomic<bool>& stop, uint16_t port, const std::string& request,
                  int depth) {
  // Sends one request first to learn the size of an answer, then expects `depth` times that from
  // each batch. The answers of a batch must fit into 64 KiB and all have the same size: at 56
  // bytes and a depth of 8 that makes 448.
  standin::RecordClient client(port);
  std::string requests, answers(64 << 10, 0);
  for (int i = 0; i < depth; i++) requests += request;
  if (client.Send(request)) abort();
  const ssize_t size = depth * recv(client.fd(), answers.data(), answers.size(), 0);
  uint64_t calls = 0;
  for (; !stop; calls += depth) {
    if (client.Send(requests) || recv(client.fd(), answers.data(), size, MSG_WAITALL) != size)
      abort();
  }
  return calls;
}

void OncNull(benchmark::State& state) {
  auto native = [](auto& stop) {
    // Called for its effect: it exports NativeNull, which answers the native requests, though they
    // go to another port.
    OncPort();
    const uint16_t port = g_Server[0][0].load()->listenPort();
    standin::Frame frame = standin::FrameClient(port).Request(kProgram, kSmall);
    frame.header.capabilities = 1;  // so that all replies tell theirs, and have one size
    return Exchange(stop, port, EncodeFrame(frame, standin::Layout::kPlain), 32);
  };
  Compare(state, 1, native, [](auto& stop) {
    return Exchange(stop, OncPort(), standin::Record(standin::NfsNull(1)), 32);
  });
}

void OncWrite128KiB(benchmark::State& state) {
  // Encoded once, outside the work, so that neither side pays for making 128 KiB of data.
  const std::string write = standin::Record(standin::NfsWrite(1, 0, std::string(128 << 10, 'w')));
  auto bare = [&](auto& stop) {
    // Listening without a bind lets the system choose a free port, which getsockname then tells.
    const UniqueFd listener(socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address;
    socklen_t length = sizeof address;
    if (listen(listener.get(), 1) ||
        getsockname(listener.get(), reinterpret_cast<sockaddr*>(&address), &length))
      abort();
    // Takes the one connection that Exchange makes. When Exchange returns, its socket closes, recv
    // yields 0, and the loop ends, so the join at the end of the lambda doesn't hang.
    std::jthread server([&] {
      const UniqueFd client(accept(listener.get(), nullptr, nullptr));
      const int on = 1;
      // Sends the short answers at once; otherwise they could be held back until earlier ones are
      // acknowledged.
      setsockopt(client.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      // Copied only to get a buffer of exactly one request, so that MSG_WAITALL returns once for
      // each write.
      std::string file = write;
      while (recv(client.get(), file.data(), file.size(), MSG_WAITALL) > 0)
        send(client.get(), file.data(), 56, MSG_NOSIGNAL);
    });
    return Exchange(stop, ntohs(address.sin_port), write, 8);
  };
  Compare(state, 0.7, bare, [&](auto& stop) { return Exchange(stop, OncPort(), write, 8); });
}

// ---- Offloading

// The 99th percentile, in microseconds, of small calls on a module that also gets listings.
double SmallCallsBesideListings(int module, uint16_t listingPort) {
  auto bindingTo = [&](uint16_t port) {
    RpcBindingRequest request;
    request.add_ip()->set_host(0x7f000001);
    request.set_port(port);
    // The module's number goes into both bindings, so that the listings and the small calls meet
    // on the same module.
    request.set_serverid(module);
    return RpcBinding::GetBindingTo(request);
  };
  RpcTraceRequest request;
  std::atomic<int> listings = 0;
  std::jthread lister([&](std::stop_token stop) {
    for (QueryBindingsResponse reply; !stop.stop_requested(); listings++) {
      if (RpcThr::SendRequest(bindingTo(listingPort), kProgram, kSmall, &request, &reply)) abort();
    }
  });
  RpcBinding* server = bindingTo(bench::EchoServerPort());
  std::vector<double> micros;
  // Goes on until there are 30 listings and 100 samples, so that a fast run of either alone isn't
  // enough.
  for (RpcTraceResponse reply; listings < 30 || micros.size() < 100;) {
    const auto start = std::chrono::steady_clock::now();
    if (RpcThr::SendRequest(server, kProgram, kSmall, &request, &reply)) abort();
    micros.push_back(
        std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start)
            .count());
    std::this_thread::sleep_for(std::chrono::microseconds(200));
  }
  std::ranges::sort(micros);
  // With 100 samples this is index 99, the slowest; with 1,000 it is index 990, which leaves nine
  // slower ones out.
  return micros[micros.size() * 99 / 100];
}

void OffloadedParsing(benchmark::State& state) {
  Compression().Initialize(2, "bench", 0, false);
  // Module 1 keeps the defaults, while module 2 gets a threshold of 16,384 bytes and two threads.
  // The two differ in nothing else, so the ratio shows what these settings do.
  if (RpcThr::InitializeModule({}, 1) <= 0 ||
      RpcThr::InitializeModule({.minLenForDeserialization = 16384, .compressionThreads = 2}, 2) <=
          0)
    abort();
  QueryBindingsResponse listing;
  // Each entry takes at least two bytes, its tag and its length, so the message has 60,000 or more
  // and is well above the threshold of module 2.
  for (int i = 0; i < 30000; i++) listing.add_connections()->set_sock(i);
  standin::ScriptedPeer peer;
  // Serialized once and kept by the handler, so the peer doesn't encode the listing again for
  // every call.
  peer.Serve(kProgram, kSmall, [bytes = listing.SerializeAsString()](standin::Call& call) {
    call.reply.message = bytes;
  });
  std::vector<double> ratios;
  for (auto _ : state) {
    const double here = state.counters["inline us"] = SmallCallsBesideListings(1, peer.port());
    const double away = state.counters["offloaded us"] = SmallCallsBesideListings(2, peer.port());
    // Below 1 means that small calls wait less on module 2: 900 microseconds there against 3,000
    // on module 1 give 0.3, which is within the target.
    ratios.push_back(away / here);
  }
  bench::Report(state, {.value = Median(ratios), .atMost = 0.33});
}

// Five iterations give five ratios, so the median is the third, and one or two disturbed runs
// don't decide the result.
BENCHMARK(SynchronousCall)->Iterations(5);
BENCHMARK(Callers64)->Iterations(5);
BENCHMARK(Replies1MiB)->Iterations(5);
BENCHMARK(InFlight1000)->Iterations(5);
BENCHMARK(OncNull)->Iterations(5);
BENCHMARK(OncWrite128KiB)->Iterations(5);
BENCHMARK(OffloadedParsing)->Iterations(5);

}  // namespace
}  // namespace kivo::fs
