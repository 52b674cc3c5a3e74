// RDMA reads through the transport against a bare loop that posts and polls, on the same verbs
// library: the simulated one, or a device that KIVO_TEST_RDMA_ADDRESS names.
#include <unistd.h>

#include <ctime>
#include <future>

#include "bench/compare.h"
#include "bench/report.h"
#include "fs/common/blocking_queue.h"
#include "fs/rpc/rdma_helper.h"
#include "fs/rpc/rpc_server.h"
#include "testing/rdma/bare_end.h"
#include "testing/rdma/mover.h"
#include "testing/rdma_network.h"

namespace kivo::fs::bench {
namespace {

using standin::BareEnd;
using standin::Mover;

// Times rounds of 500 RDMA reads that copy pages from the upper half of one memory region to the
// lower half, within a single process. Client sets up the engine's connection once; Read adds a
// bare connection and prepares the same pages for both ways. The bare loop posts and polls by
// itself, while Reader starts a new transport read from the callback of the one that ended. A last
// case takes the processor time of a process whose ONC connection is idle.
constexpr uint16_t kRdmaPort = 21000, kBarePort = 21001, kOncPort = 21002;
constexpr size_t kPage = 8192;
constexpr int kTransfers = 500;  // of a round

const bool g_hasNetwork = testing::EnterRdmaNetwork();  // starts the program anew

// The server's binding to a client in the same process; null without RDMA.
RpcBinding* Client() {
  static RpcBinding* const client = []() -> RpcBinding* {
    if (!g_hasNetwork) return nullptr;
    RpcBinding* server = Mover::StartClient(1, Mover::StartServer(kRdmaPort), kRdmaPort);
    Mover::RegisterMemory();
    const bool ready = g_RdmaHelper->isRdmaLibrariesLoaded && Mover::GetReady(server);
    return ready ? Mover::lastCaller.load() : nullptr;
  }();
  return client;
}

// Keeps so many reads under way from the server's RPC thread, as a program does.
struct Reader {
  // Runs at the end of each read and starts the next one while there are any left. At a depth of
  // 16 the 500th starts after 484 have ended; later ends are only counted, and the last one wakes
  // Round.
  static void Next(void* arg, int err) {
    auto* self = static_cast<Reader*>(arg);
    self->failed |= err != 0;
    if (++self->ended == kTransfers) return self->over.Enqueue(true);
    if (self->started < kTransfers) self->Start();
  }

  // Counts before it posts, so that the number is already right when the read's callback runs.
  void Start() {
    started++;
    g_RdmaHelper->RdmaReadFunc({Client(), {}}, local, remote, Next, this);
  }

  // The counters can be reset here without a lock, because the Dequeue of the round before
  // returned only after its last read had ended. The depth must not exceed kTransfers.
  void Round(int depth) {
    started = ended = 0;
    RpcThr::RunOnModule(0, [&] {
      while (started < depth) Start();
      return 0;
    });
    over.Dequeue();
  }

  BlockingQueue<bool> over;
  std::vector<iovec> local, remote;
  int started = 0, ended = 0;
  bool failed = false;
};

void Read(benchmark::State& state) {
  if (!Client()) return state.SkipWithError("no RDMA");
  const int pages = state.range(0), depth = state.range(1);
  const std::span<char> memory = Mover::Memory();
  BareEnd near, far;
  near.Listen(kBarePort);
  // Connect runs on another thread because this one has to be in Accept for the two to meet.
  auto connected = std::async(std::launch::async, [&] { return far.Connect(kBarePort); });
  near.Accept();
  if (!connected.get()) return state.SkipWithError("no bare connection");
  // The same memory is registered at both ends: the near end's lkey lets it write there, and the
  // far end's rkey lets it be read from afar.
  const ibv_mr *mine = near.Register(memory), *theirs = far.Register(memory);
  if (!mine || !theirs) return state.SkipWithError("no locked memory");

  Reader reader;
  // Both vectors have their full size from the start, as the requests point to pieces and to one
  // another.
  std::vector<ibv_sge> pieces(pages);
  std::vector<ibv_send_wr> chain(pages);
  for (int i = 0; i < pages; i++) {
    char *to = &memory[i * kPage], *from = to + memory.size() / 2;
    reader.local.push_back({to, kPage});
    reader.remote.push_back({from, kPage});
    pieces[i] = {reinterpret_cast<uintptr_t>(to), kPage, mine->lkey};
    chain[i].next = i + 1 < pages ? &chain[i + 1] : nullptr;
    chain[i].sg_list = &pieces[i];
    chain[i].num_sge = 1;
    chain[i].opcode = IBV_WR_RDMA_READ;
    chain[i].wr.rdma = {reinterpret_cast<uintptr_t>(from), theirs->rkey};
  }
  // Only the last request of a chain reports its end, so a completion stands for a whole transfer
  // of 1 or 8 pages, as a callback does in Reader.
  chain.back().send_flags = IBV_SEND_SIGNALED;
  auto bare = [&] {
    // Tops up to `depth` chains under way: after 3 completions it posts 3 more, up to 500 in all.
    // A failure ends the loop, since the completions it waits for might not come.
    for (int started = 0, ended = 0; ended < kTransfers && !reader.failed;) {
      for (ibv_send_wr* bad; started < std::min(ended + depth, kTransfers); started++) {
        reader.failed |= ibv_post_send(near.qp(), chain.data(), &bad) != 0;
      }
      ibv_wc done[32];
      const int count = ibv_poll_cq(near.cq(), std::size(done), done);
      for (int i = 0; i < count; i++, ended++) reader.failed |= done[i].status != IBV_WC_SUCCESS;
    }
  };
  const double ratio = Compare(state, bare, [&] { reader.Round(depth); });
  if (reader.failed) return state.SkipWithError("a read failed");
  state.SetBytesProcessed(state.iterations() * kTransfers * pages * kPage);
  Report(state, {.value = ratio, .atLeast = 0.8});
}
BENCHMARK(Read)
    ->ArgNames({"pages", "depth"})
    ->ArgsProduct({{1, 8}, {1, 16}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// In percent of a processor, for the whole process.
void IdleOncConnection(benchmark::State& state) {
  if (!Client()) return state.SkipWithError("no RDMA");
  // Static, so that the port is opened once even if the case is run again.
  static const int port = g_Server[0][0].load()->ListenONC(0, kOncPort);
  BareEnd client;
  if (port <= 0 || !client.Connect(kOncPort)) return state.SkipWithError("no connection");
  // This clock counts the processor time of all threads, and the main one sleeps. 0.01 s used in 2
  // s of sleep makes 0.5 percent.
  const std::clock_t before = std::clock();
  double seconds = 0;
  for (auto _ : state) seconds += Seconds([] { sleep(2); });
  Report(state, {.value = 100.0 * (std::clock() - before) / CLOCKS_PER_SEC / seconds, .atMost = 1});
}
BENCHMARK(IdleOncConnection)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace kivo::fs::bench
