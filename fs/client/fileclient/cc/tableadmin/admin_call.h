// What the operations of this folder share.
#pragma once

#include "fs/client/fileclient/cc/base/op.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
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

// Awaits ask(Op&, i), a Task<int>, for i from 0 to n - 1 side by side, in the calling thread's
// name. No other thread waits for the servers: a silent one keeps nobody's rows from being sent.
// The first error is the result.
template <class Ask>
[[nodiscard]] int AskSideBySide(KivClient& client, const Fid& table, size_t n, const Ask& ask) {
  constexpr size_t kMostAtOnce = 128;
  Op op;
  op.Enter(client);
  return op.StartAndWait(QueueOf(table), Parallel(op, n, kMostAtOnce, ask));
}

}  // namespace kivo::fs
