/*
 * Works out three limits in kilobytes, either from a heap size or from a share of the host's
 * memory. The environment is read first and the client's settings second, so a percentage there
 * replaces what the heap size gave.
 */
#include "fs/client/fileclient/cc/location/memory_limits.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/net/nodeutil.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

// Multiplies before it divides, so the fraction is lost at the end only: 2097152 KB * 110 / 100
// gives 2306867.
MemoryLimits MemoryLimits::ForHeap(uint64_t heapMb) {
  const uint64_t heap = heapMb * 1024;
  return {heap, heap * 110 / 100, heap * 130 / 100};
}

MemoryLimits MemoryLimits::ForHost(unsigned percentage, uint64_t physMemMb, uint64_t processKb) {
  // 4 << 20 kilobytes are 4 GiB, the floor for the limit to die at; the other two limits are 60%
  // and 80% of the result.
  constexpr uint64_t kLeastKb = 4 << 20;
  const uint64_t die = std::max({kLeastKb, processKb * 3 / 2, physMemMb * percentage / 100 * 1024});
  return {die * 6 / 10, die * 8 / 10, die};
}

int ReadMemoryLimits(MemoryLimits* limits) {
  if (const char* heap = getenv("NFS4_HEAPSIZE")) {
    const long megabytes = strtol(heap, nullptr, 10);
    // strtol gives 0 for text without digits, which ends here too. The cap of 2^40 below keeps the
    // products in ForHeap within 64 bits.
    if (megabytes <= 0) return EINVAL;
    *limits = MemoryLimits::ForHeap(std::min(megabytes, 1L << 40));
  }
  if (const unsigned percentage = ClientSettings().highMemoryThresholdPercentageToDie) {
    VMInfo process;
    (void)GetVMInfo(&process);  // without an answer the host's memory alone counts
    *limits = MemoryLimits::ForHost(percentage, KivClient::GetPhysMemMb(), process.vmRSS);
    KTRACE(Cidcache, Info, "highMemThresholdKBToDie_ is set to %lu",
           limits->highMemThresholdKBToDie);
  }
  return 0;
}

}  // namespace kivo::fs
