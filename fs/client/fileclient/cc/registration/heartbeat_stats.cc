/*
 * Fills a heartbeat with the node's statistics and attaches the process to the shared segment that
 * holds them. Gauges are copied as they stand; counters are told as growth, for which prevStats
 * keeps the values of the previous call. There is one prevStats per process, so each fill, the one
 * for a registration included, starts the span that the next one covers. One mutex guards both the
 * attaching and these earlier values.
 */
#include "fs/client/fileclient/cc/registration/heartbeat_stats.h"

#include <sys/time.h>

#include <algorithm>
#include <mutex>

#include "fs/common/trace/gtrace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/diva.pb.h"

namespace kivo::fs {
namespace {

// The segment must have room for all instances; the assertion stops the build should Stats outgrow
// it.
constexpr int kNodeStatsSize = 212104;
static_assert(kNodeStatsSize >= kStatsInstances * sizeof(Stats));

std::mutex g_mutex;  // guards the two below
bool g_attached = false;
Stats prevStats;  // has only the counters whose growth is told

// Each counter is read once, so what is added meanwhile is told the next time.
uint64_t Growth(const StatCounter& counter, StatCounter& before) {
  const uint64_t now = counter;
  // With 100 told before and 130 now, this gives 30, and 130 becomes the new base.
  const uint64_t growth = now - before;
  before = now;
  return growth;
}

void FillNetwork(const NetworkStats& now, NetworkStats& before,
                 diva::FileServerHeartbeatStats* stats) {
  // The pointer to member lets one loop serve all four arrays, with the same device index in each.
  const auto sum = [&](StatCounter(NetworkStats::* counters)[8]) {
    uint64_t total = 0;
    for (int device = 0; device < 8; ++device) {
      // The base moves even for a device that is then left out. The test is on bytesIn for all
      // four sums, so a device that has received nothing adds nothing to the bytes sent either.
      const uint64_t growth = Growth((now.*counters)[device], (before.*counters)[device]);
      if (now.bytesIn[device] != 0) total += growth;
    }
    return total;
  };
  stats->set_networkbytesrecd(sum(&NetworkStats::bytesIn));
  stats->set_networkbytesxmit(sum(&NetworkStats::bytesOut));
  stats->set_pktsin(sum(&NetworkStats::pktsIn));
  stats->set_pktsout(sum(&NetworkStats::pktsOut));
}

void FillGauges(const Stats& now, diva::FileServerHeartbeatStats* stats) {
  stats->set_cpucount(now.cpu.cpuCount);
  stats->set_cpusystem(now.cpu.sys);
  stats->set_cpunice(now.cpu.nice);
  stats->set_cpuuser(now.cpu.user);
  stats->set_memorytotalmb(now.mem.totalMB);
  stats->set_memoryusedmb(now.mem.usedMB);
  stats->set_memorycached(now.mem.cached);
  stats->set_memoryshared(now.mem.shared);
  stats->set_memorybuffers(now.mem.buffers);
  stats->set_swaptotal(now.mem.swapTotal);
  stats->set_swapfree(now.mem.swapFree);
  stats->set_loadoneperc(now.load.load_one_perc);
  stats->set_loadfiveperc(now.load.load_five_perc);
  stats->set_procrun(now.load.proc_run);
  stats->set_diskcount(now.disk.diskCount);
  stats->set_localdiskflags(now.localdisk.flags);
  stats->set_ttmapslots(now.tt.totalMapSlots);
  stats->set_ttmapused(now.tt.runningMaps);
  stats->set_ttreduceslots(now.tt.totalReduceSlots);
  stats->set_ttreduceused(now.tt.runningReducers);
}

}  // namespace

// After a failure the flag stays false and serverStats is untouched, so a later call tries again.
// After a success the kind given by later calls is ignored.
bool AttachNodeStats(StatsProcessId kind) {
  std::lock_guard lock(g_mutex);
  if (g_attached) return true;
  Stats* segment = Stats::CreateShm(Stats::GetYormPort(), kNodeStatsSize, kind, 0666);
  if (segment) serverStats = segment;
  return g_attached = segment != nullptr;
}

void FillHeartbeatStats(diva::FileServerHeartbeatStats* stats) {
  timeval time;
  gettimeofday(&time, nullptr);
  stats->mutable_servertime()->set_sec(time.tv_sec);
  // Counts in units of 100 microseconds: 123456 becomes 1234.
  stats->mutable_servertime()->set_husec(time.tv_usec / 100);
  if (GTraceSingleThread::debugTraceEnabled_) stats->set_debugloglevel(true);

  Stats& now = StatsOf(0);
  FillGauges(now, stats);

  // A client offers no space.
  stats->set_servercapacitysizemb(0);
  stats->set_serveravailablesizemb(0);
  stats->set_serverusedsizemb(0);
  // The segment is set to zero as well, so that it agrees with what the heartbeat says.
  now.fsadd.servercapacitysizemb = 0;
  now.fsadd.serveravailablesizemb = 0;
  now.fsadd.serverusedsizemb = 0;
  now.fsadd.totalkivodisks = 0;
  now.fsadd.faileddisks = 0;

  // Reading the old values and storing the new ones has to be one step; otherwise two heartbeats
  // at the same time could both tell the same growth.
  std::lock_guard lock(g_mutex);
  Stats& before = prevStats;
  const uint64_t idle = Growth(now.cpu.idle, before.cpu.idle);
  const uint64_t uptime = Growth(now.cpu.uptime, before.cpu.uptime);
  // Idle 450 of 500 gives 90; 500 of 500 would give 100 and is capped at 99. Without any growth in
  // uptime it is 99 too, which avoids a division by zero.
  stats->set_cpuidle(uptime == 0 ? 99 : std::min<uint64_t>(idle * 100 / uptime, 99));
  FillNetwork(now.netw, before.netw, stats);
  stats->set_rpccount(Growth(now.rpc.callsRecd, before.rpc.callsRecd));
  stats->set_rpcinbytes(Growth(now.rpc.bytesRecd, before.rpc.bytesRecd));
  stats->set_rpcoutbytes(Growth(now.rpc.bytesSent, before.rpc.bytesSent));
  stats->set_diskreadops(Growth(now.disk.readOps, before.disk.readOps));
  stats->set_diskwriteops(Growth(now.disk.writeOps, before.disk.writeOps));
  stats->set_diskreadkbytes(Growth(now.disk.readKBytes, before.disk.readKBytes));
  stats->set_diskwritekbytes(Growth(now.disk.writeKBytes, before.disk.writeKBytes));
}

}  // namespace kivo::fs
