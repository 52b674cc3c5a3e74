// From how much memory on a process counts as ill, for daemons that watch themselves.
#pragma once

#include <cstdint>

namespace kivo::fs {

// In kilobytes; 0 when nobody wants to know.
struct MemoryLimits {
  uint64_t maxHeapMemKB = 0;  // what it should do with,
  uint64_t highMemThresholdKBToAlarm = 0;
  uint64_t highMemThresholdKBToDie = 0;

  static MemoryLimits ForHeap(uint64_t heapMb);
  // By a percentage of the host's memory, but never less than the process needs already.
  static MemoryLimits ForHost(unsigned percentage, uint64_t physMemMb, uint64_t processKb);

  bool operator==(const MemoryLimits&) const = default;
};

// What the environment (NFS4_HEAPSIZE, in megabytes) and the client's settings ask for. EINVAL for
// a size that is no number.
[[nodiscard]] int ReadMemoryLimits(MemoryLimits* limits);

}  // namespace kivo::fs
