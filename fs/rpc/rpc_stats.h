// What a serving process counts of its calls, in a segment of shared memory that tools read.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace kivo::fs {

struct DIVARpcStat {
  std::atomic<uint64_t> numRpcs, numRejects;
  std::atomic<uint64_t> timeTaken;  // milliseconds from arrival to reply
};

struct SlabStat {
  std::atomic<uint64_t> activeCount, availCount, unitSize;
};

enum SlabType { RpcCallCtxSlab, RpcThrWASlab, RpcBindingSlab, RpcWASlab };

// What stands behind the segment's header. More follows, which is the host's own.
struct DIVARpcStats {
  static constexpr size_t kOffset = 264;
  static constexpr int kProcedures = 428;  // higher ones are not counted

  DIVARpcStat stats[4][kProcedures];  // by module and procedure; row 0 also has a module's totals
  SlabStat slabs[4][4];               // by SlabType and module
  SlabStat jniReplyWASlab;
};
static_assert(DIVARpcStats::kOffset + offsetof(DIVARpcStats, slabs) == 41352);
static_assert(DIVARpcStats::kOffset + offsetof(DIVARpcStats, jniReplyWASlab) == 41736);

}  // namespace kivo::fs
