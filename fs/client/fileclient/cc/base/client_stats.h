// The client's counters, which the node's statistics viewer reads.
#pragma once

#include <atomic>
#include <cstdint>

#include "fs/common/trace/stats.h"

namespace kivo::fs {

// Counts into private memory until the process is initialised. Never null.
extern std::atomic<Stats*> clientStats;
// The segment that holds them from then on, -1 without one.
inline std::atomic<int> g_clientShmid = -1;

// Around every remote call, whatever its outcome.
void ClientStatsRpcStart(uint16_t progId, uint16_t procId);
void ClientStatsRpcEnd(uint16_t progId, uint16_t procId);

}  // namespace kivo::fs
