// Whether cost stays flat: as callers get more, and as open files, containers and servers do.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/resource.h>

#include <thread>

#include "bench/compare.h"
#include "bench/report.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/libhdfs/fs_handle.h"
#include "include/kivo/hdfs.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"

namespace kivo::fs {
namespace {

using bench::Check;

// Rate lets a number of threads repeat one member function of Files for about 200 ms and returns
// the calls per second. Threads divides the rates of 8 and 32 threads by that of one, and
// CompareSizes divides the rate over a small set by that over a large one. Files writes its files
// and opens them for reading in its constructor, so the timed loops find them ready. The clusters
// are made once, by The(), and shared by the benchmarks of the process.
constexpr int kPage = 4096;

// Files of one page, each in a volume of its own or all in one.
struct Files {
  Files(standin::StandInCluster& cluster, int count, bool inVolumes) {
    fs = hdfsConnect(cluster.options().name.c_str(), 0);
    Check(fs);
    // Counts the sets of the whole process, since the destructor closes the files but leaves them
    // in the cluster. The first set begins with /set1-0, the second with /set2-0, so no path comes
    // twice.
    static int sets = 0;
    const std::string prefix = "/set" + std::to_string(++sets) + "-";
    for (int i = 0; i < count; ++i) {
      std::string path = prefix + std::to_string(i);
      if (inVolumes) {
        cluster.AddVolume(path.substr(1), path);
        path += "/file";
      }
      const char page[kPage] = {};
      hdfsFile file = hdfsOpenFile(fs, path.c_str(), O_WRONLY, 0, 0, 0);
      Check(file && hdfsWrite(fs, file, page, kPage) == kPage && hdfsCloseFile(fs, file) == 0);
      Check(open.emplace_back(hdfsOpenFile(fs, path.c_str(), O_RDONLY, 0, 0, 0)));
      paths.push_back(path);
    }
  }
  ~Files() {
    for (hdfsFile file : open) Check(hdfsCloseFile(fs, file) == 0);
  }

  void LookUp(int i) {
    Fid fid;
    Check(fs->client->LookupFid(paths[i], &fid) == 0);
  }
  void Attributes(int i, bool cached) {
    KivClntFileAttr attr;
    Check(fs->client->GetAttr(open[i]->file->inode().primaryFid_, &attr,
                              {.skipCacheRead = !cached}) == 0);
  }
  void CachedAttributes(int i) { Attributes(i, true); }
  void Call(int i) { Attributes(i, false); }
  void CachedRead(int i) {
    char bytes[256];
    // Without the seek back, the page of 4096 bytes would be used up after 16 reads of 256. The
    // position belongs to the handle, so two threads must not share one.
    Check(hdfsSeek(fs, open[i], 0) == 0 &&
          hdfsRead(fs, open[i], bytes, sizeof bytes) == sizeof bytes);
  }
  void Pread(int i) {
    char page[kPage];
    Check(hdfsPread(fs, open[i], 0, page, kPage) == kPage);
  }

  hdfsFS fs;
  std::vector<std::string> paths;
  std::vector<hdfsFile> open;
};
using Work = void (Files::*)(int);

struct Clusters {
  // The members are built before this body runs, so the limit rises after the clusters start, yet
  // before The() returns and thus before any Files opens a handle.
  Clusters() {
    rlimit most;
    Check(getrlimit(RLIMIT_NOFILE, &most) == 0);
    most.rlim_cur = most.rlim_max;
    Check(setrlimit(RLIMIT_NOFILE, &most) == 0);
  }
  standin::StandInCluster few{{.name = "few", .servers = 3}};
  standin::StandInCluster many{{.name = "many", .servers = 3}};
  standin::StandInCluster wide{{.name = "wide", .servers = 100}};
  standin::KivoHome home{{&few, &many, &wide}, {{"fs.kivo.io.remoteonly", "true"}}};
};
Clusters& The() {
  static auto* clusters = new Clusters;
  return *clusters;
}

// How often a second so many threads do the work, each on files of its own, in turn.
double Rate(Files& files, Work work, int threads) {
  std::atomic<bool> go = false, stop = false;
  std::atomic<uint64_t> done = 0;
  std::vector<std::jthread> running;
  for (int first = 0; first < threads; ++first) {
    running.emplace_back([&, first] {
      go.wait(false);
      uint64_t mine = 0;
      // Of 32 files and 8 threads, thread 3 takes 3, 11, 19 and 27, then 35 is past the end and it
      // starts at 3 again. There must be at least as many files as threads, or a first index would
      // lie outside.
      for (size_t i = first; !stop; ++mine) {
        (files.*work)(i);
        if ((i += threads) >= files.open.size()) i = first;
      }
      // Added once at the end, so that the threads don't contend for one counter while they are
      // timed.
      done += mine;
    });
  }
  const double seconds = bench::Seconds([&] {
    go = true;
    go.notify_all();
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    stop = true;
    // Joins the threads within the measured time, so calls still running at the stop count along
    // with their time, and done is final when it is read.
    running.clear();
  });
  return done / seconds;
}

// The rate of 8 and of 32 threads over that of one.
void Threads(benchmark::State& state, Work work) {
  Files files(The().few, 32, false);
  std::vector<double> one, eight, thirtyTwo;
  for (auto _ : state) {
    one.push_back(Rate(files, work, 1));
    eight.push_back(Rate(files, work, 8) / one.back());
    thirtyTwo.push_back(Rate(files, work, 32) / one.back());
  }
  state.counters["one/s"] = bench::Median(one);
  bench::Report(state, {{.value = bench::Median(eight), .atLeast = 4, .name = "8"},
                        {.value = bench::Median(thirtyTwo), .atLeast = 4, .name = "32"}});
}

// The time of a call and of a read with many over that with few.
void CompareSizes(benchmark::State& state, Files& few, Files& many) {
  std::vector<double> calls, reads;
  for (auto _ : state) {
    state.counters["few calls/s"] = Rate(few, &Files::Call, 1);
    state.counters["many calls/s"] = Rate(many, &Files::Call, 1);
    // Rates turned upside down give times: 10,000 calls/s with few and 8000 with many make 1.25,
    // just at the limit.
    calls.push_back(state.counters["few calls/s"] / state.counters["many calls/s"]);
    reads.push_back(Rate(few, &Files::Pread, 1) / Rate(many, &Files::Pread, 1));
  }
  bench::Report(state, {{.value = bench::Median(calls), .atMost = 1.25, .name = "call"},
                        {.value = bench::Median(reads), .atMost = 1.25, .name = "read"}});
}

void TenThousandOverTen(benchmark::State& state, bool inVolumes) {
  Files few(The().few, 10, inVolumes), many(The().many, 10'000, inVolumes);
  CompareSizes(state, few, many);
}

void HundredServersOverThree(benchmark::State& state) {
  // Both have 300 files in 300 volumes, so only the number of servers differs.
  Files few(The().few, 300, true), many(The().wide, 300, true);
  CompareSizes(state, few, many);
}

BENCHMARK_CAPTURE(Threads, WarmLookup, &Files::LookUp)->Iterations(5);
BENCHMARK_CAPTURE(Threads, CachedAttributes, &Files::CachedAttributes)->Iterations(5);
BENCHMARK_CAPTURE(Threads, CachedRead, &Files::CachedRead)->Iterations(5);
BENCHMARK_CAPTURE(Threads, Pread, &Files::Pread)->Iterations(5);
BENCHMARK_CAPTURE(TenThousandOverTen, OpenFiles, false)->Iterations(5);
BENCHMARK_CAPTURE(TenThousandOverTen, Containers, true)->Iterations(5);
BENCHMARK(HundredServersOverThree)->Iterations(5);

}  // namespace
}  // namespace kivo::fs
