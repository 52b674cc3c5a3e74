// The base utilities beside what they are measured by: a trace point that is off beside one branch,
// the checksum beside memcpy, each compressor beside its library.
#include <benchmark/benchmark.h>
#include <lz4.h>
#include <zlib.h>

#include <cstring>
#include <random>
#include <string>

#include "fs/common/compress/checksum.h"
#include "fs/common/compress/compress.h"
#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

void BM_OneBranch(benchmark::State& state) {
  std::atomic<uint8_t> level = 1;
  for (auto _ : state) {
    // Makes the compiler assume that the level may have changed, so it must load and test it in
    // each round. At 1 the branch is never taken.
    benchmark::DoNotOptimize(level);
    if (level.load(std::memory_order_relaxed) >= 4) [[unlikely]]
      state.SkipWithError("never");
  }
}
BENCHMARK(BM_OneBranch);

void BM_TracePointOff(benchmark::State& state) {
  int value = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(value);
    KTRACE(Client, Debug, "value %d of %s", value, "nothing");
  }
}
BENCHMARK(BM_TracePointOff);

// Measures a trace point that is written out, with the thread's own tracer turned to /dev/null to
// leave out the cost of a real file.
void BM_TracePointKept(benchmark::State& state) {
  FILE* null = fopen("/dev/null", "w");
  GTraceSingleThread* tracer = GT.load()->GetMyGT();
  (void)tracer->Initialize(2 << 20, GTraceMode::DEFAULT, nullptr, 0, 64);
  tracer->SetFile(null, false);
  int value = 0;
  for (auto _ : state) KTRACE(Client, Err, "value %d of %p", ++value, &state);
  // Must come before fclose, or the tracer would be left with a closed file.
  tracer->SetFile(stderr, false);
  fclose(null);
}
BENCHMARK(BM_TracePointKept);

// The seed is fixed, so every case and every run works on the same bytes. Rows are 11 to 13
// characters long, such as "row7=value;", and the last is cut to fit the chunk. Much of the text
// repeats, which gives the compressors something to find.
std::string Chunk() {
  std::string chunk;
  std::mt19937 random(7);
  while (chunk.size() < CompressChunkSize)
    chunk += "row" + std::to_string(random() % 1000) + "=value;";
  chunk.resize(CompressChunkSize);
  return chunk;
}

void CountBytes(benchmark::State& state) {
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * CompressChunkSize));
}

void BM_Memcpy(benchmark::State& state) {
  std::string from = Chunk(), to = from;
  for (auto _ : state) {
    benchmark::DoNotOptimize(from.data());
    memcpy(to.data(), from.data(), from.size());
    // Tells the compiler that memory may be read here, so the copy cannot be dropped as unused.
    benchmark::ClobberMemory();
  }
  CountBytes(state);
}
BENCHMARK(BM_Memcpy);

void BM_XorCrc32(benchmark::State& state) {
  std::string from = Chunk();
  for (auto _ : state) benchmark::DoNotOptimize(XorCrc32::Compute(from.data(), from.size()));
  CountBytes(state);
}
BENCHMARK(BM_XorCrc32);

void BM_Compress(benchmark::State& state) {
  // The output has only the room of the input, so a result larger than the chunk has nowhere to
  // go.
  std::string in = Chunk(), out = in;
  iovec vec{out.data(), out.size()};
  uint16_t length;
  uint32_t checksum;
  for (auto _ : state) {
    if (Compressor::Compress(state.range(0), in.data(), in.size(), {&vec, 1}, &length, &checksum)) {
      state.SkipWithError("compression failed");
    }
  }
  CountBytes(state);
  state.SetLabel(CompressionName(state.range(0)));
}
BENCHMARK(BM_Compress)->DenseRange(1, 3);

void BM_Lz4Alone(benchmark::State& state) {
  std::string in = Chunk(), out = in;
  // Allocated once, outside the loop. LZ4 initialises the state itself on each call, so nothing
  // carries over between rounds.
  auto lz4 = std::make_unique<LZ4_stream_t>();
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        LZ4_compress_fast_extState(lz4.get(), in.data(), out.data(), in.size(), out.size(), 1));
  }
  CountBytes(state);
}
BENCHMARK(BM_Lz4Alone);

void BM_ZlibAlone(benchmark::State& state) {
  std::string in = Chunk(), out = in;
  z_stream stream{};
  // Window bits of 13 mean a window of 8 KiB.
  if (deflateInit2(&stream, 6, Z_DEFLATED, 13, 6, Z_DEFAULT_STRATEGY) != Z_OK) return;
  for (auto _ : state) {
    // Starts a new stream but keeps the allocated state, so the loop measures compression and not
    // set-up. The pointers and counts below must be set again because deflate moves them on.
    deflateReset(&stream);
    stream.next_in = reinterpret_cast<Bytef*>(in.data());
    stream.avail_in = in.size();
    stream.next_out = reinterpret_cast<Bytef*>(out.data());
    stream.avail_out = out.size();
    benchmark::DoNotOptimize(deflate(&stream, Z_FINISH));
  }
  deflateEnd(&stream);
  CountBytes(state);
}
BENCHMARK(BM_ZlibAlone);

}  // namespace
}  // namespace kivo::fs
