// What Java's natives cost beside the same calls from C++. The VM runs in this process and loads
// the shared library, so each side has a client of its own, with the same servers.
#include <unistd.h>

#include <chrono>
#include <fstream>

#include "bench/report.h"
#include "fs/client/fileclient/cc/base/shmem.h"
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "fs/rpc/rpc_binding.h"
#include "include/kivo/hdfs.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/java/java_vm.h"

namespace kivo::fs {
namespace {

void Check(bool condition) {
  if (!condition) abort();
}

struct Bench {
  static Bench& Get() {
    static Bench& bench = *new Bench;  // lives as long as its threads
    return bench;
  }

  Bench() {
    standin::StandInCluster::KeepFreedMemory();
    Check(file && shmem.AllocIov(pages));
    peer.Serve(600, 1, [](standin::Call& call) { call.reply.message = call.request.message; });
    Write(1);
    Java("Timed.writeRPC", 1);
  }

  template <class... Arguments>
  std::string Java(const char* method, const Arguments&... arguments) {
    const standin::JavaVm::Outcome outcome = vm.Run(method, arguments...);
    fputs(outcome.thrown.c_str(), stderr);
    Check(outcome.thrown.empty());
    return outcome.result;
  }

  void Write(int times) {
    Inode& inode = file->file->inode();
    while (times-- > 0) Check(fs->client->WriteBuffered(inode, 0, pages, {}) > 0);
    Check(inode.FlushBuffers() == 0);
  }

  standin::StandInCluster cluster;
  standin::KivoHome home{{&cluster}};
  standin::ScriptedPeer peer;
  standin::JavaVm vm{{.checked = false}};
  const hdfsFS fs = hdfsConnect("default", 0);
  const hdfsFile file = hdfsOpenFile(fs, "/native", O_RDWR, 0, 0, 0);
  iovec pages[64];
};

// The two take turns. Returns how many times as long Java took.
template <class Native, class Java>
double Compare(benchmark::State& state, Native native, Java java) {
  using Clock = std::chrono::steady_clock;
  java();  // which has the VM compile it
  std::chrono::duration<double> ofNative{}, ofJava{};
  for (auto _ : state) {
    const auto start = Clock::now();
    native();
    const auto between = Clock::now();
    java();
    ofNative += between - start;
    ofJava += Clock::now() - between;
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
  bench::Report(state,
                {.value = 1 / Compare(state, native, [&] { b.Java("Timed.readRPC", kTimes); }),
                 .atLeast = 0.9});
}
BENCHMARK(JavaRead)->UseRealTime();

void JavaWrite(benchmark::State& state) {
  Bench& b = Bench::Get();
  const double longer =
      Compare(state, [&] { b.Write(kTimes); }, [&] { b.Java("Timed.writeRPC", kTimes); });
  bench::Report(state, {.value = 1 / longer, .atLeast = 0.9});
}
BENCHMARK(JavaWrite)->UseRealTime();

void JavaRequest(benchmark::State& state) {
  Bench& b = Bench::Get();
  IpAddr loopback;
  loopback.CopyFrom(0x7f000001u);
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
  if (hdfsExists(b.fs, "/many") != 0) {
    Check(hdfsCreateDirectory(b.fs, "/many") == 0);
    b.cluster.Fill(b.cluster.Walk("/many")->fid, kEntries);
  }
  const auto native = [&] {
    int count = 0;
    hdfsFileInfo* entries = hdfsListDirectory(b.fs, "/many", &count);
    Check(count == kEntries);
    hdfsFreeFileInfo(entries, count);
  };
  const auto java = [&] { Check(std::stoi(b.Java("Timed.readdirplus", "/many")) == kEntries); };
  bench::Report(state, {.value = Compare(state, native, java), .atMost = 2});
}
BENCHMARK(JavaListing)->UseRealTime();

// The resident size after a million calls, by that before.
void JavaMemory(benchmark::State& state) {
  const auto afterMillion = [] {
    Bench::Get().Java("Timed.smallCalls", 1'000'000);
    double size, resident = 0;
    std::ifstream("/proc/self/statm") >> size >> resident;
    return resident;
  };
  const double before = afterMillion();
  double after = 0;
  for (auto _ : state) after = afterMillion();
  bench::Report(state, {.value = after / before, .atMost = 1.02});
}
BENCHMARK(JavaMemory)->Iterations(1)->UseRealTime();

}  // namespace
}  // namespace kivo::fs
