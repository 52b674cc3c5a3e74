// What the gateway's words cost beside the C calls that do the same. Each case runs both in turns.
#include <fcntl.h>

#include <filesystem>
#include <latch>

#include "bench/compare.h"
#include "bench/report.h"
#include "include/kivo/gni.h"
#include "include/kivo/hdfs.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/object_store.h"
#include "testing/cluster/tables/tables.h"

namespace kivo::fs {
namespace {

using bench::Check;
using bench::CheckNoError;

constexpr int kPage = 128 << 10, kPages = 256;
const GniFileClientCalls& files = gniFileClientCalls;

void Done(void* latch, int err) {
  CheckNoError(err);
  static_cast<std::latch*>(latch)->count_down();
}

// Has start(i, latch) make so many calls, and waits for them all.
template <class Start>
void Together(int calls, const Start& start) {
  // Never freed: the last callback may still be leaving it.
  static std::latch* latches = std::allocator<std::latch>().allocate(1024);
  static unsigned next = 0;
  std::latch* latch = std::construct_at(&latches[next++ % 1024], calls);
  for (int i = 0; i < calls; ++i) start(i, latch);
  latch->wait();
}

void Call(auto entry, auto... arguments) {
  Together(1, [&](int, void* latch) { entry(arguments..., Done, latch); });
}

struct World {
  World() {
    standin::StandInCluster::KeepFreedMemory();
    std::filesystem::copy(home.path() + "/hadoop/hadoop-3.3.4/etc/hadoop/core-site.xml",
                          home.path() + "/conf/quon-core-site.xml");
    setenv("KIVO_CLIENT_ADDITIONAL_SHMEM", "67108864", 1);
    cluster.tables().AddTable("/t");
    CheckNoError(files.fsAsyncInit(8));
    Call(files.getFS, nullptr, true, &fs);
    Check((hdfs = hdfsConnect("default", 0)) != nullptr);
    CheckNoError(hdfsCreateDirectory(hdfs, "/b"));
    cluster.tables().AddTable("/b/olt", {.families = {"oltdef"}});
    uint64_t connection;
    gniPelqCalls.cgoCallback = Done;
    CheckNoError(gniPelqCalls.pelqConnectionCreate(nullptr, nullptr, &connection, &fs));
    CheckNoError(gniPelqCalls.pelqClientCreate(connection, &client));
  }

  void Upload() {
    uint64_t fh, out[4];
    Call(files.fileOpen, fs, "/object", O_CREAT | O_WRONLY, 0644, &fh);
    for (int i = 0; i < kPages; ++i) {
      uint64_t page;
      int given;
      Call(gniSharedMemoryCalls.getSharedMemPages, 1, &page, &given);
      const iovec data{reinterpret_cast<void*>(page), kPage};  // NOLINT
      ssize_t written;
      Call(files.fileWrite, fh, &data, 1, off_t{i} * kPage, &written, false);
    }
    Call(files.syncFileAndConfirm, fh, nullptr, nullptr, 0, out, out + 1, out + 2, out + 3);
    Call(files.fileClose, fh);
  }

  // Each step for all objects at once.
  void UploadSmall(int count) {
    struct Object {
      GniFid fid;
      uint64_t fh, out[4];
      ssize_t written;
    };
    std::vector<Object> all(count);
    const iovec data{bytes.data(), 4096};
    const auto step = [&](auto each) {
      Together(count, [&](int i, void* latch) { each(all[i], latch); });
    };
    step([&](Object& o, void* latch) {
      files.createDanglingFid(fs, 2049, nullptr, 1, 9, 31, 0, 1 << 28, &o.fid, o.out, Done, latch);
    });
    step([&](Object& o, void* latch) {
      files.openFid(fs, &o.fid, O_WRONLY, &o.fh, nullptr, Done, latch);
    });
    step([&](Object& o, void* latch) {
      files.fileWrite(o.fh, &data, 1, 0, &o.written, true, Done, latch);
    });
    step([&](Object& o, void* latch) {
      files.syncFileAndConfirm(o.fh, nullptr, nullptr, 1, o.out, o.out + 1, o.out + 2, o.out + 3,
                               Done, latch);
    });
    step([&](Object& o, void* latch) { files.fileClose(o.fh, Done, latch); });
  }

  standin::StandInCluster cluster;
  standin::ObjectStores store{&cluster};
  standin::KivoHome home{{&cluster}, {{"fs.kivo.io.remoteonly", "true"}}};
  std::vector<char> bytes = std::vector<char>(8 * kPage, 'x');
  uint64_t fs = 0, client = 0;
  hdfsFS hdfs = nullptr;
};

World& TheWorld() {
  static World& world = *new World;
  return world;
}

void UploadBesideHdfsWrite(benchmark::State& state) {
  World& w = TheWorld();
  const auto plain = [&] {
    hdfsFile file = hdfsOpenFile(w.hdfs, "/plain", O_WRONLY, 0, 0, 0);
    for (int i = 0; i < kPages; ++i) Check(hdfsWrite(w.hdfs, file, w.bytes.data(), kPage) == kPage);
    CheckNoError(hdfsFlush(w.hdfs, file));
    CheckNoError(hdfsCloseFile(w.hdfs, file));
  };
  bench::Report(state, {bench::Compare(state, plain, [&] { w.Upload(); }), 0.9});
}
BENCHMARK(UploadBesideHdfsWrite)->UseManualTime()->Unit(benchmark::kMillisecond);

void EightReadsBesideHdfsPread(benchmark::State& state) {
  World& w = TheWorld();
  w.Upload();
  uint64_t fh;
  Call(files.fileOpen, w.fs, "/object", O_RDONLY, 0, &fh);
  hdfsFile file = hdfsOpenFile(w.hdfs, "/object", O_RDONLY, 0, 0, 0);
  const auto plain = [&] {
    for (off_t i = 0; i < kPages; i += 8) {
      Check(hdfsPread(w.hdfs, file, i * kPage, w.bytes.data(), 8 * kPage) == 8 * kPage);
    }
  };
  struct Reader {  // of every eighth page
    static void Next(void* arg, int err) {
      Reader& self = *static_cast<Reader*>(arg);
      if (err != 0 || self.page >= kPages) return Done(self.latch, err);
      const off_t at = std::exchange(self.page, self.page + 8) * kPage;
      files.fileRead(self.fh, &self.into, 1, at, &self.got, Next, arg);
    }
    uint64_t fh;
    iovec into;
    off_t page;
    void* latch;
    ssize_t got;
  };
  const auto ours = [&] {
    Reader readers[8];
    Together(8, [&](int i, void* latch) {
      readers[i] = {fh, {&w.bytes[i * kPage], kPage}, i, latch, 0};
      Reader::Next(&readers[i], 0);
    });
  };
  bench::Report(state, {bench::Compare(state, plain, ours), 0.9});
  CheckNoError(hdfsCloseFile(w.hdfs, file));
  Call(files.fileClose, fh);
}
BENCHMARK(EightReadsBesideHdfsPread)->UseManualTime()->Unit(benchmark::kMillisecond);

void GetWordsBesideTheirCalls(benchmark::State& state) {
  World& w = TheWorld();
  constexpr int kGets = 1000;
  static char key[] = "k", table[] = "/t";
  const auto plain = [&] {
    Together(kGets, [&](int, void* latch) {
      pelq_get_t get;
      CheckNoError(pelq_get_create(reinterpret_cast<byte_t*>(key), 1, &get));
      CheckNoError(pelq_get_set_table(get, table, 2));
      const hb_get_cb got = [](int32_t err, void*, void* sent, void* result, void* arg) {
        pelq_result_destroy(result);
        pelq_get_destroy(sent);
        Done(arg, err);
      };
      CheckNoError(pelq_get_send(reinterpret_cast<void*>(w.client), get, got, latch));  // NOLINT
    });
  };
  static GniPelqResultsWA records[kGets];
  const auto ours = [&] {
    const iovec row{key, 1}, name{table, 2};
    Together(kGets, [&](int i, void* latch) {
      uint64_t get;
      CheckNoError(gniPelqCalls.pelqGetCreate(&row, &get));
      CheckNoError(gniPelqCalls.pelqGetSetTableName(get, &name));
      CheckNoError(gniPelqCalls.pelqGetSend(w.client, get, latch, &records[i]));
    });
  };
  bench::Report(state, {bench::Compare(state, plain, ours), 0.9});
}
BENCHMARK(GetWordsBesideTheirCalls)->UseManualTime()->Unit(benchmark::kMillisecond);

void SmallUploadsTogetherBesideInTurn(benchmark::State& state) {
  World& w = TheWorld();
  const auto inTurn = [&] {
    for (int i = 0; i < 256; ++i) w.UploadSmall(1);
  };
  bench::Report(state, {bench::Compare(state, inTurn, [&] { w.UploadSmall(256); }), 3});
}
BENCHMARK(SmallUploadsTogetherBesideInTurn)->UseManualTime()->Iterations(8);

// The resident pages of a host, in a process of its own, after 100,000 objects have come and gone
// over those after 10,000. KIVO_BENCH_OBJECTS in the environment makes it shorter.
void MemoryOverManyObjects(benchmark::State& state) {
  double before = 1, after = 0;
  for (auto _ : state) {
    TheWorld();
    FILE* host = popen(GATEWAY " memory ${KIVO_BENCH_OBJECTS:-100000}", "r");
    Check(host && fscanf(host, "%lf %lf", &before, &after) == 2 && pclose(host) == 0);
  }
  bench::Report(state, {.value = after / before, .atMost = 1.2});
}
BENCHMARK(MemoryOverManyObjects)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kivo::fs
