/*
 * Measures the resident memory of the process and compares it with the limits for clearing the
 * alarm, raising it and dying. CheckMemoryThresholds trims the heap only above the alarm limit and
 * decides on a second measurement. What Record stores under the mutex is what PopulateMemoryStats
 * later puts into a heartbeat.
 */
#include "fs/client/fileclient/cc/registration/memory_guard.h"

#include <malloc.h>
#include <unistd.h>

#include <cstdio>

#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {

// After false, *kb is no measurement and must not be used.
bool MemoryGuard::Measure(uint64_t* kb) const {
  VMInfo process;
  const int err = measure_(&process);
  if (err != 0) KTRACE(Cidcache, Err, "unable to get current memrory usage, err: %d", err);
  *kb = process.vmRSS;
  return err == 0;
}

// Between the two limits the alarm stays as it is.
void MemoryGuard::Record(uint64_t kb) {
  std::lock_guard lock(mutex_);
  currVmUsageKB_ = kb;
  if (IsMemUsageLowToClearAlarm(kb)) highMemUsage_ = false;
  // Comes second, so raising wins if the limits are such that both tests hold.
  if (IsMemUsageHighToRaiseAlarm(kb)) highMemUsage_ = true;
}

void MemoryGuard::CheckMemoryThresholds() {
  const uint64_t alarm = limits_.highMemThresholdKBToAlarm;
  const uint64_t die = limits_.highMemThresholdKBToDie;
  uint64_t kb;
  if (limits_.maxHeapMemKB == 0 || alarm == 0 || die == 0 || !Measure(&kb)) return;
  if (!IsMemUsageHighToRaiseAlarm(kb)) return Record(kb);

  KTRACE(Cidcache, Info,
         "High memory usage detected, performing trim vmRSS: %luKB, threshAlarm: %luKB, threshDie: "
         "%luKB",
         kb, alarm, die);
  // Returns freed but still resident pages to the system, so that they don't count. With limits of
  // 4000 and 6000, a process at 6500 that drops to 5000 only raises the alarm; one that stays at
  // 6500 ends.
  malloc_trim(0);
  if (!Measure(&kb)) return;
  if (IsMemUsageHighToDie(kb)) {
    KTRACE(Cidcache, Err,
           "shutdown due to extremely high memory usage, vmRSS: %luKB, threshDie: %luKB", kb, die);
    // _exit flushes no stdio buffers, so the trace and stdout have to be written out first.
    if (GTrace* log = GT) log->Dump();
    fflush(stdout);
    _exit(0);  // the host's exit handlers would run against its threads and ours
  }
  if (!IsMemUsageHighToRaiseAlarm(kb)) return;
  KTRACE(Cidcache, Err,
         "Raising high memory usage alarm, vmRSS: %luKB, threshAlarm: %luKB, threshDie: %luKB", kb,
         alarm, die);
  Record(kb);
}

void MemoryGuard::PopulateMemoryStats(diva::FileServerHeartbeatStats* stats) const {
  std::lock_guard lock(mutex_);
  if (!highMemUsage_) return;
  stats->set_yormmemoryusagehigh(true);
  stats->set_yormmemoryusagemb(currVmUsageKB_ / 1024);
  stats->set_yormmemoryhighthresholdmb(limits_.highMemThresholdKBToAlarm / 1024);
}

}  // namespace kivo::fs
