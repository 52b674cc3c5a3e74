// File contents against a bare socket copy, in turns: `ratio` is the library's bytes a second over
// the socket's, the middle one of all turns. The cluster is a stand-in in this process.
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <sys/socket.h>
#include <unistd.h>

#include <latch>
#include <random>
#include <thread>

#include "bench/compare.h"
#include "bench/report.h"
#include "fs/client/fileclient/cc/async/yormcomm.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/namespace/options.h"
#include "fs/client/fileclient/cc/openfile/path_open.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_workarea.h"
#include "testing/cluster/kivo_home.h"
#include "testing/cluster/standin_cluster.h"
#include "testing/cluster/tier.h"
#include "testing/seal.h"

namespace kivo::fs {
namespace {

constexpr size_t kPiece = 1 << 20;
constexpr size_t kFileSize = size_t{1} << 30;

using bench::Check;
using bench::Median;
using bench::Seconds;

// Sends a file's worth of memory over a loopback connection, in pieces of the same size.
void BareCopy() {
  static const std::vector<char>& contents = *new std::vector<char>(kFileSize, 'x');
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  Check(bind(listener, reinterpret_cast<sockaddr*>(&address), size) == 0);
  Check(listen(listener, 1) == 0);
  getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
  std::jthread sender([&] {
    const int out = socket(AF_INET, SOCK_STREAM, 0);
    Check(connect(out, reinterpret_cast<sockaddr*>(&address), size) == 0);
    for (size_t sent = 0; sent < kFileSize;) {
      sent += write(out, contents.data() + sent, std::min(kPiece, kFileSize - sent));
    }
    close(out);
  });
  const int in = accept(listener, nullptr, nullptr);
  std::vector<char> piece(kPiece);
  size_t got = 0;
  while (const ssize_t n = read(in, piece.data(), kPiece)) got += n;
  Check(got == kFileSize);
  close(in);
  close(listener);
}

double HeapInUse() { return static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd); }

struct Fixture {
  Fixture() {
    standin::StandInCluster::KeepFreedMemory();
    const double before = HeapInUse();
    Check(connectCluster("default", 0, &client) == 0);
    clientHeap = HeapInUse() - before;
    Write();  // the servers' memory is there from now on
  }

  std::unique_ptr<InodePlus> Open(hdfsStreamType type, const char* path = "/file") {
    std::unique_ptr<InodePlus> file;
    Check((type == INPUT_STREAM ? open(client, path, type, &file)
                                : create(client, path, type, {}, &file)) == 0);
    return file;
  }
  void Write() { WriteTo("/file"); }
  void WriteTo(const char* path) {
    const auto file = Open(OUTPUT_STREAM, path);
    const std::vector<char> piece(kPiece, 'y');
    for (size_t at = 0; at < kFileSize; at += kPiece) {
      Check(file->write(piece.data(), kPiece) == kPiece);
    }
    Check(file->closeFile() == 0);
  }
  void Read() {
    const auto file = Open(INPUT_STREAM);
    std::vector<char> piece(kPiece);
    size_t got = 0;
    while (const tSize n = file->read(piece.data(), kPiece)) got += n;
    Check(got == kFileSize);
  }

  // From now on the server drops what it is sent, as the receiver of the copy does. To keep it
  // would cost as much again, on processors that are not a client's.
  static void DropWrites(standin::StandInCluster& cluster) {
    const auto drop = [](const WriteFileRequest& request, WriteFileResponse& reply,
                         standin::Call&) {
      reply.set_count(request.count());
      reply.set_islastfilelet(true);
      return 0;
    };
    cluster.on<WriteFileRequest, WriteFileResponse>(standin::kFileServers, FileWriteMCProc, drop);
  }

  standin::StandInCluster cluster;
  standin::StandInCluster secure{
      {.name = "secure", .serverKey = standin::RandomBytes(standin::kKeySize)}};
  standin::KivoHome home{{&cluster, &secure}};
  ClientLease client;
  double clientHeap;  // what it takes with no file open
};

Fixture& Files() {
  static auto* files = new Fixture;
  return *files;
}

void Compare(benchmark::State& state, bool local, void (Fixture::*work)()) {
  Fixture& files = Files();
  configuredLocalIO = local;
  std::vector<double> ratios, speeds;
  for (auto _ : state) {
    const double bare = Seconds(BareCopy);
    const double library = Seconds([&] { (files.*work)(); });
    ratios.push_back(bare / library);
    speeds.push_back((kFileSize >> 20) / library);
  }
  bench::Report(state, {.value = Median(ratios), .atLeast = local ? 1 : 0.85});
  state.counters["MB/s"] = Median(speeds);
}

void SequentialRead(benchmark::State& state) { Compare(state, state.range(0), &Fixture::Read); }
void SequentialWrite(benchmark::State& state) {
  const bool local = state.range(0);
  if (!local) Fixture::DropWrites(Files().cluster);
  Compare(state, local, &Fixture::Write);
}

// Against the cipher alone, on one processor. The server does not use it: it drops what is written,
// and answers all reads of one size with the same sealed bytes.
void Encrypted(benchmark::State& state, bool writes) {
  standin::StandInCluster& cluster = Files().secure;
  const std::string key = standin::RandomBytes(standin::kKeySize);
  Fixture::DropWrites(cluster);
  cluster.on<ReadFileRequest, ReadFileResponse>(
      standin::kFileServers, FileReadMCProc,
      [key](const ReadFileRequest& request, ReadFileResponse& reply, standin::Call& call) {
        thread_local std::map<uint32_t, standin::Payload> sealed;
        standin::Payload& bytes = sealed[request.count()];
        if (!bytes.size()) bytes.Add(standin::Seal(key, std::string(request.count(), 'y')));
        for (uint32_t done = 0; done < request.count(); done += BlockSize) {
          ReadResponseBlockInfo* block = reply.add_blockinfo();
          block->set_length(BlockSize);
          block->set_crc(0);  // that of any block of equal bytes
          block->set_iscompressed(false);
        }
        reply.set_count(request.count());
        reply.mutable_datakey()->set_key(key);
        reply.set_encryptedlength(bytes.size());
        call.reply.data = bytes;
        return 0;
      });
  configuredLocalIO = false;
  ClientLease client;
  std::unique_ptr<InodePlus> made;
  Check(connectCluster("secure", 0, &client) == 0 &&
        create(client, "/file", OUTPUT_STREAM, {}, &made) == 0);
  made->inode().encryptOnWire_ = true;
  std::vector<char> piece(kPiece, 'y'), sealed(kPiece);
  const auto write = [&] {
    for (size_t at = 0; at < kFileSize; at += kPiece) {
      Check(made->pwrite(at, piece.data(), kPiece) == kPiece);
    }
    Check(made->flushBuffers() == 0);
  };
  const auto read = [&] {
    InodePlus file(client, InodeRef::Of(made->inode()), INPUT_STREAM);
    for (size_t at = 0; at < kFileSize; at += kPiece) {
      Check(file.read(piece.data(), kPiece) == kPiece);
    }
  };
  const auto cipher = [&] {
    constexpr int kMessage = 256 << 10;
    const KeyBytes bytes{reinterpret_cast<const uint8_t*>(key.data()), key.size()};
    for (size_t at = 0; at < kFileSize; at += kMessage) {
      Check(Security::Encrypt(bytes, piece.data(), kMessage, sealed.data(), kPiece, nullptr) == 0);
    }
  };
  write();
  std::vector<double> ratios;
  for (auto _ : state) {
    const double library = writes ? Seconds(write) : Seconds(read);
    ratios.push_back(Seconds(cipher) / library);
    state.counters["MB/s"] = (kFileSize >> 20) / library;
  }
  bench::Report(state, {.value = Median(ratios), .atLeast = 0.7});
}

// At most 2: reads of 4 KiB at random places, against the cheapest call to the same server.
void RandomRead(benchmark::State& state) {
  Fixture& files = Files();
  configuredLocalIO = false;
  const auto file = files.Open(INPUT_STREAM);
  std::minstd_rand random;
  char page[4096];
  std::vector<double> costs;
  for (auto _ : state) {
    const double bare = Seconds([&] {
      KivClntFileAttr attr;
      for (int i = 0; i < 2000; ++i) {
        Check(files.client->GetAttr(file->inode().primaryFid_, &attr, {.skipCacheRead = true}) ==
              0);
      }
    });
    const double library = Seconds([&] {
      for (int i = 0; i < 2000; ++i) {
        const uint64_t at = random() % (kFileSize / sizeof page) * sizeof page;
        Check(file->pread(at, page, sizeof page) == sizeof page);
      }
    });
    costs.push_back(library / bare);
  }
  bench::Report(state, {.value = Median(costs), .atMost = 2});
}

// Keeps so many calls in flight, on one queue, until `total` have ended. begin(slot, i, cb) starts
// call i, whose callback takes the slot.
template <class Begin>
void KeepInFlight(uint32_t queue, int width, int total, int expected, const Begin& begin) {
  struct Loop {
    const Begin& begin;
    int total, expected, next;
    std::latch done;
  } loop{begin, total, expected, 0, std::latch(width)};
  struct Slot {
    static void Next(void* arg, int result) {
      auto* slot = static_cast<Slot*>(arg);
      Loop& loop = *slot->loop;
      Check(result == loop.expected);
      if (loop.next == loop.total) return loop.done.count_down();
      loop.begin(slot, loop.next++, &Next);
    }
    Loop* loop;
    GlobalDispatchWA post;
    Op op;
    RpcWorkArea rpc;
    GetattrResponse response;
    std::vector<uint8_t> bytes;
  };
  std::vector<Slot> slots(width);
  for (Slot& slot : slots) {
    slot.loop = &loop;
    GlobalDispatch::ExecuteAt(queue, &Slot::Next, &slot, expected, &slot.post);
  }
  loop.done.wait();
}

// At least 0.85: small calls with a callback, against a loop of callbacks right on the binding.
void SmallCallsInFlight(benchmark::State& state) {
  constexpr int kCalls = 50'000;
  KivClient& client = *Files().client;
  const Fid root = client.GetRootFid();
  const uint32_t queue = QueueOf(root);
  GetattrRequest request;
  root.Put(request.mutable_node());
  RpcBinding* server;
  int serverId;
  Check(client.cidCache_->GetBinding(root.cid, false, &server, &serverId) == 0);
  std::vector<double> ratios;
  for (auto _ : state) {
    const double bare = Seconds([&] {
      KeepInFlight(queue, 256, kCalls, 0, [&](auto* slot, int, CallbackFunc cb) {
        server->SendRequest(FileServerProgramId, GetattrProc, &request, &slot->response, cb, slot,
                            &slot->rpc);
      });
    });
    const double library = Seconds([&] {
      KeepInFlight(queue, 256, kCalls, 0, [&](auto* slot, int, CallbackFunc cb) {
        YormComms::SendRequestToYorm(client, root, FileServerProgramId, GetattrProc, &request,
                                     &slot->response, false, queue, false, cb, slot, &slot->op);
      });
    });
    ratios.push_back(bare / library);
  }
  bench::Report(state, {.value = Median(ratios), .atLeast = 0.85});
}

// At least 1: eight reads of 1 MiB with a callback, against the blocking sequential read.
void ReadsInFlight(benchmark::State& state) {
  Fixture& files = Files();
  configuredLocalIO = false;
  const auto file = files.Open(INPUT_STREAM);
  std::vector<double> ratios;
  for (auto _ : state) {
    const double blocking = Seconds([&] { files.Read(); });
    const double library = Seconds([&] {
      KeepInFlight(QueueOf(file->inode().primaryFid_), 8, kFileSize / kPiece, kPiece,
                   [&](auto* slot, int i, CallbackFunc cb) {
                     slot->bytes.resize(kPiece);
                     file->pread(slot->bytes.data(), i * kPiece, kPiece, nullptr, cb, slot,
                                 &slot->op);
                   });
    });
    ratios.push_back(blocking / library);
  }
  bench::Report(state, {.value = Median(ratios), .atLeast = 1});
}

// At least 0.75, in at most 1.25 times the memory: an offloaded file, against its twin on the
// file servers. Memory is the heap of the client, the reader's buffers and the file, read to its
// end.
void TieredRead(benchmark::State& state) {
  Fixture& files = Files();
  standin::Tier& tier = files.cluster.tier();
  configuredLocalIO = false;
  if (!tier.enabled()) {
    tier.Enable({.stripeDepth = 4 << 20});  // as clusters have by default
    files.WriteTo("/tiered");
    tier.Offload("/tiered");
  }
  const auto read = [&](const char* path, std::vector<double>* speeds, std::vector<double>* bytes) {
    auto file = files.Open(INPUT_STREAM, path);
    std::vector<uint8_t> pieces(state.range(0) ? 8 * kPiece : kPiece);
    speeds->push_back(1 / Seconds([&] {
                        if (!state.range(0)) {
                          for (size_t at = 0; at < kFileSize; at += kPiece)
                            Check(file->read(pieces.data(), kPiece) == kPiece);
                          return;
                        }
                        KeepInFlight(QueueOf(file->inode().primaryFid_), 8, kFileSize / kPiece,
                                     kPiece, [&](auto* slot, int i, CallbackFunc cb) {
                                       file->pread(&pieces[i % 8 * kPiece], i * kPiece, kPiece,
                                                   nullptr, cb, slot, &slot->op);
                                     });
                      }));
    const double used = HeapInUse();
    file.reset();
    pieces = std::vector<uint8_t>();
    bytes->push_back(files.clientHeap + used - HeapInUse());
  };
  std::vector<double> speeds[2], bytes[2];
  for (auto _ : state) {
    read("/file", &speeds[0], &bytes[0]);
    read("/tiered", &speeds[1], &bytes[1]);
  }
  bench::Report(state,
                {{.value = Median(speeds[1]) / Median(speeds[0]), .atLeast = 0.75, .name = "speed"},
                 {.value = Median(bytes[1]) / Median(bytes[0]), .atMost = 1.25, .name = "memory"}});
}

// At most 16: the KiB that each of 10,000 reads takes while its request is under way.
void MemoryInFlight(benchmark::State& state) {
  constexpr int kReads = 10'000;
  configuredLocalIO = false;
  const auto file = Files().Open(INPUT_STREAM);
  double each = 0;
  for (auto _ : state) {
    const double before = HeapInUse();
    std::unique_lock noReplies(Files().cluster.mutex);
    std::latch begun(1);
    std::jthread reads([&] {
      KeepInFlight(QueueOf(file->inode().primaryFid_), kReads, kReads, 1,
                   [&](auto* slot, int i, CallbackFunc cb) {
                     slot->bytes.resize(1);
                     file->pread(slot->bytes.data(), i, 1, nullptr, cb, slot, &slot->op);
                     if (i == kReads - 1) begun.count_down();
                   });
    });
    begun.wait();
    each = (HeapInUse() - before) / kReads / 1024;
    noReplies.unlock();
  }
  bench::Report(state, {.value = each, .atMost = 16, .name = "KiB"});
}

BENCHMARK(SmallCallsInFlight)->Iterations(9)->UseRealTime();
BENCHMARK(ReadsInFlight)->Iterations(9)->UseRealTime();
BENCHMARK(MemoryInFlight)->Iterations(1)->UseRealTime();
BENCHMARK(SequentialRead)->ArgName("local")->Arg(0)->Arg(1)->Iterations(9)->UseRealTime();
BENCHMARK_CAPTURE(Encrypted, read, false)->Iterations(5)->UseRealTime();
BENCHMARK_CAPTURE(Encrypted, write, true)->Iterations(5)->UseRealTime();
BENCHMARK(RandomRead)->Iterations(9)->UseRealTime();
BENCHMARK(TieredRead)->ArgName("callback")->Arg(0)->Arg(1)->Iterations(9)->UseRealTime();
// The last one leaves no file to be read.
BENCHMARK(SequentialWrite)->ArgName("local")->Arg(1)->Arg(0)->Iterations(9)->UseRealTime();

}  // namespace
}  // namespace kivo::fs
