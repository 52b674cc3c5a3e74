// What the operations of this folder share.
#pragma once

#include <optional>
#include <vector>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/table/table_call.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace kivo::fs {

// Of the families, replicas or upstreams of a table. Servers refuse more with E2BIG.
inline constexpr int kMostPerTable = 64;

constexpr TableProc AdminProc(int procedure, const char* name) {
  return {DBServerProgramId, static_cast<uint16_t>(procedure), name};
}

// Returns the code for the caller of a request that failed with `err`, and logs "<what>, error
// ...". That is the code of the reply's extended error if it has one and the caller wants it.
[[nodiscard]] int Refusal(const std::string& what, const Fid& fid, int err,
                          const ExtendedError& told, ExtendedError* wanted,
                          Module module = Module::Client);

// Runs job(&area) for all areas at once on the write queue's threads, and waits for them.
template <class Area>
void RunOnWriteQueue(std::vector<Area>& areas, void (*job)(Area*)) {
  std::vector<AsyncReqBuffer> running;
  for (Area& area : areas) {
    if (WriteQueue::IsOnFlusher()) {  // all of them could be waiting here
      job(&area);
    } else {
      running.push_back(g_WriteQueue.ScheduleAsyncRequest([job, &area] { job(&area); }));
    }
  }
  for (const AsyncReqBuffer& request : running) request.WaitOnCompletion();
}

}  // namespace kivo::fs
