// The interface for daemons against the C interface for files, and a mount against what it is made
// of. Each ratio is the middle one of all turns. DAEMON_BENCH_MB sets the size of the file.
#include <benchmark/benchmark.h>
#include <fcntl.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "bench/compare.h"
#include "bench/report.h"
#include "fs/client/fileclient/cc/openfile/page_cache.h"
#include "include/kivo/kivo_daemon.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

using bench::Check;
using bench::Median;
using bench::Seconds;

constexpr uint32_t kPiece = 1 << 20;
const uint64_t kPieces = getenv("DAEMON_BENCH_MB") ? atoi(getenv("DAEMON_BENCH_MB")) : 512;

// Of a side of a comparison: does its work, and tells how many seconds that took.
using Side = std::function<double()>;

Side Timed(std::function<void()> work) {
  return [work] { return Seconds(work); };
}

void Compare(benchmark::State& state, const Side& baseline, const Side& ours, double target) {
  std::vector<double> ratios;
  for (auto _ : state) ratios.push_back(baseline() / ours());
  bench::Report(state, {.value = Median(ratios), .atLeast = target});
}

struct Fixture {
  Fixture() {
    static const standin::KivoHome installation({&cluster});  // goes at the end, unlike the cluster
    home = installation.path();
    standin::StandInCluster::KeepFreedMemory();
    init_params_t params = {};
    params.ra_sessions = 1000;
    params.asyncMode = true;
    FuseFileAttr attr;
    Check(fuseInit((home + "/log").c_str(), &params) == 0);
    Check(fuseConnectCluster("default", &daemon, nullptr) == 0);
    Check(getattrpath_ll(daemon, "/", &root, &attr) == 0);
    Check((plain = hdfsConnect("default", 0)));
    WritePlainly();  // the servers' memory is there from now on
    Check(lookup_ll(daemon, &root, "file", &fid, &attr) == 0);
  }

  hdfsFile Open(int flags) {
    hdfsFile file = open_ll(daemon, &fid, flags, 0, nullptr, nullptr, nullptr, nullptr, 0, true);
    Check(file);
    return file;
  }
  void ReadPiece(hdfsFile file, uint64_t offset, uint32_t length) {
    iovec pieces[kPiece / 8192];
    void* pages[kPiece / 8192];
    int count, pastCache;
    bool eof;
    Check(read_ll(daemon, file, pieces, &count, offset, length, &eof, pages, &pastCache, 1, 0) ==
          static_cast<tSize>(length));
    release_pages(file, pages, count, pastCache);
  }
  void Read() {
    hdfsFile file = Open(O_RDONLY);
    for (uint64_t i = 0; i < kPieces; ++i) ReadPiece(file, i * kPiece, kPiece);
    Check(closefile_ll(daemon, file, false) == 0);
  }
  void Write() { WriteWith(O_TRUNC); }
  void Overwrite() { WriteWith(0); }
  void WriteWith(int flags) {
    hdfsFile file = Open(O_WRONLY | flags);
    iovec data = {buffer.data(), kPiece};
    for (uint64_t i = 0; i < kPieces; ++i)
      Check(writev_ll(daemon, file, &data, 1, i * kPiece, kPiece) == kPiece);
    Check(closefile_ll(daemon, file, true) == 0);
  }
  void ReadPlainly() {
    hdfsFile file = hdfsOpenFile(plain, "/file", O_RDONLY, 0, 0, 0);
    uint64_t got = 0;
    for (tSize n; (n = hdfsRead(plain, file, buffer.data(), kPiece)) > 0;) got += n;
    Check(got == kPieces * kPiece && hdfsCloseFile(plain, file) == 0);
  }
  void WritePlainly() {
    hdfsFile file = hdfsOpenFile(plain, "/file", O_WRONLY, 0, 0, 0);
    for (uint64_t i = 0; i < kPieces; ++i)
      Check(hdfsWrite(plain, file, buffer.data(), kPiece) == kPiece);
    Check(hdfsCloseFile(plain, file) == 0);
  }

  // The seconds that dd takes on a mount of its own. Negative where nothing can be mounted.
  double OnMount(const std::string& options, bool writes) {
    std::filesystem::create_directory(home + "/mount");
    const std::string file = home + "/mount/file";
    const std::string dd =
        writes ? "if=/dev/zero conv=notrunc of=" + file : "of=/dev/null if=" + file;
    const std::string command =
        KIVO_MOUNT " " + options + " " + home +
        "/mount -- bash -c 'dd status=none bs=1M count=64 " + dd +  // the daemon's memory is there
        "; TIMEFORMAT=%R; time dd status=none bs=1M count=" + std::to_string(kPieces) + " " + dd +
        "' 2>" + home + "/time >/dev/null";
    double seconds = -1;
    if (system(("LC_ALL=C KIVO_MOUNT_LOG=" + home + "/mount.log " + command).c_str()) == 0) {
      std::ifstream(home + "/time") >> seconds;
    }
    return seconds;
  }

  standin::StandInCluster cluster;
  std::string home;
  hdfsFS daemon = nullptr, plain = nullptr;
  FuseFid root = {}, fid = {};
  std::vector<char> buffer = std::vector<char>(kPiece, 'x');
};

Fixture& Files() {
  static auto* files = new Fixture;
  return *files;
}

Side Timed(void (Fixture::*work)()) {
  return Timed([&files = Files(), work] { (files.*work)(); });
}

void SequentialRead(benchmark::State& state) {
  Compare(state, Timed(&Fixture::ReadPlainly), Timed(&Fixture::Read), 1.0);
}
void SequentialWrite(benchmark::State& state) {
  Compare(state, Timed(&Fixture::WritePlainly), Timed(&Fixture::Write), 0.9);
}

// Each of 256 look-ups in flight is followed by the next.
void LookupsInFlight(benchmark::State& state) {
  constexpr int kInFlight = 256;
  const int rounds = static_cast<int>(kPieces / 8) + 1;
  Fixture& files = Files();
  struct Slot {
    std::atomic<bool> busy = false;
    FuseFid fid;
    FuseFileAttr attr;
  };
  static Slot slots[kInFlight];
  const auto oneByOne = [&] {
    for (int i = 0; i < rounds * kInFlight; ++i) {
      Check(lookup_ll(files.daemon, &files.root, "file", &slots->fid, &slots->attr) == 0);
    }
  };
  const auto inFlight = [&] {
    const auto done = [](void* slot, int err) {
      Check(err == 0);
      static_cast<Slot*>(slot)->busy = false;
      static_cast<Slot*>(slot)->busy.notify_one();
    };
    for (int i = 0; i < rounds * kInFlight; ++i) {
      Slot& slot = slots[i % kInFlight];
      slot.busy.wait(true);
      slot.busy = true;
      lookup_async_ll(files.daemon, &files.root, "file", &slot.fid, &slot.attr, nullptr, done,
                      &slot, nullptr);
    }
    for (Slot& slot : slots) slot.busy.wait(true);
  };
  Compare(state, Timed(oneByOne), Timed(inFlight), 3);
}

// Against the slower of the library alone and the daemon without it.
void OnMount(benchmark::State& state, const char* form, bool writes) {
  Fixture& files = Files();
  if (files.OnMount(form, writes) < 0)
    return state.SkipWithError("skipped: nothing can be mounted");
  const Side alone = Timed(writes ? &Fixture::Overwrite : &Fixture::Read);
  const auto slower = [&] {
    return std::max(alone(), files.OnMount(form + std::string(" --without-library"), writes));
  };
  Compare(state, slower, [&] { return files.OnMount(form, writes); }, 0.6);
}

// The most pages that 1,000 open files have cached, over how many they may.
void ManyOpenFiles(benchmark::State& state) {
  constexpr uint64_t kBudget = 16384;
  Fixture& files = Files();
  const uint64_t usual = maxCachedPages;
  fuseSetMaxCachedPages(kBudget);
  uint64_t most = 0;
  for (auto _ : state) {
    std::vector<hdfsFile> open(1000);
    for (hdfsFile& file : open) file = files.Open(O_RDONLY);
    for (uint64_t offset = 0; offset < kPiece; offset += kPiece / 8) {
      for (hdfsFile file : open) {
        files.ReadPiece(file, offset, kPiece / 8);
        most = std::max<uint64_t>(most, PageCache::CachedPages());
      }
    }
    for (hdfsFile file : open) Check(closefile_ll(files.daemon, file, false) == 0);
  }
  fuseSetMaxCachedPages(usual);
  bench::Report(state, {.value = static_cast<double>(most) / kBudget, .atMost = 1});
}

BENCHMARK(SequentialRead)->Iterations(5);
BENCHMARK(SequentialWrite)->Iterations(5);
BENCHMARK(LookupsInFlight)->Iterations(5);
BENCHMARK_CAPTURE(OnMount, read, "", false)->Iterations(5);
BENCHMARK_CAPTURE(OnMount, write, "", true)->Iterations(5);
BENCHMARK_CAPTURE(OnMount, read_callbacks, "--callbacks", false)->Iterations(5);
BENCHMARK_CAPTURE(OnMount, write_callbacks, "--callbacks", true)->Iterations(5);
BENCHMARK(ManyOpenFiles)->Iterations(1);

}  // namespace
}  // namespace kivo::fs
