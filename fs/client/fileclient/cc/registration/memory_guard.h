// Keeps a daemon's memory within its limits: above the first it has the heap trimmed and raises an
// alarm, which heartbeats report; above the second it ends the process, with status 0.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>

#include "fs/client/fileclient/cc/location/memory_limits.h"
#include "fs/common/net/nodeutil.h"

namespace kivo::fs {

namespace diva {
class FileServerHeartbeatStats;
}

// Any thread may use it.
class MemoryGuard {
 public:
  // The limits are looked at with each check; while one of them is 0, nothing happens.
  explicit MemoryGuard(const MemoryLimits& limits, std::function<int(VMInfo*)> measure = GetVMInfo)
      : limits_(limits), measure_(std::move(measure)) {}

  void CheckMemoryThresholds();
  // Tells of the alarm while it is raised.
  void PopulateMemoryStats(diva::FileServerHeartbeatStats* stats) const;

 private:
  bool IsMemUsageLowToClearAlarm(uint64_t kb) const { return kb < limits_.maxHeapMemKB; }
  bool IsMemUsageHighToRaiseAlarm(uint64_t kb) const {
    return kb > limits_.highMemThresholdKBToAlarm;
  }
  bool IsMemUsageHighToDie(uint64_t kb) const { return kb > limits_.highMemThresholdKBToDie; }
  bool Measure(uint64_t* kb) const;
  void Record(uint64_t kb);

  const MemoryLimits& limits_;
  const std::function<int(VMInfo*)> measure_;

  mutable std::mutex mutex_;  // guards the two below
  bool highMemUsage_ = false;
  uint64_t currVmUsageKB_ = 0;
};

}  // namespace kivo::fs
