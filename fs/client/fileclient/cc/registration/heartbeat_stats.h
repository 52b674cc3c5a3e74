// How the node is doing, as its statistics segment (fs/common/trace/stats.h) has it.
#pragma once

#include "fs/common/trace/stats.h"

namespace kivo::fs {

namespace diva {
class FileServerHeartbeatStats;
}

// From now on the process counts in the node's segment, which is made if need be. Once that has
// succeeded, further calls change nothing. After false it goes on counting in its own memory.
bool AttachNodeStats(StatsProcessId kind);

// Gauges as they are, counters by their growth since the process's last call.
void FillHeartbeatStats(diva::FileServerHeartbeatStats* stats);

}  // namespace kivo::fs
