/*
 * Holds each module's trace level and stream, and picks them by the queue of the calling thread.
 * RPC_TRACE first compares with the shared maximum that SetLevel maintains, and asks Enabled for
 * the module's own level only if that passes.
 */
#include "fs/rpc/rpc_trace.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

#include "fs/common/trace/security_log.h"
#include "fs/queues/dispatch.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs::rpctrace {
namespace {
std::atomic<uint16_t> g_levels[MAX_RPC_THREADS_PER_INSTANCE];
std::atomic<FILE*> g_streams[MAX_RPC_THREADS_PER_INSTANCE];

FILE* MyStream() {
  FILE* stream = g_streams[GlobalDispatch::GetRPCServerIdx(GlobalDispatch::GetMyQid())];
  return stream ? stream : stderr;
}
}  // namespace

uint16_t Level(int module) { return g_levels[module].load(std::memory_order_relaxed); }

void SetLevel(int module, uint16_t level) {
  g_levels[module].store(level, std::memory_order_relaxed);
  // Searched afresh, so that lowering works too: with levels 3 and 1, setting the first to 0
  // brings the maximum down to 1.
  highest = *std::max_element(std::begin(g_levels), std::end(g_levels));
}

void SetStream(int module, FILE* stream) {
  g_streams[module] = stream;
  SetStampedLogStream(MyStream);  // the security layer's lines go along
}

bool Enabled(int level) {
  return Level(GlobalDispatch::GetRPCServerIdx(GlobalDispatch::GetMyQid())) >= level;
}

void Write(int line, const char* format, ...) {
  va_list args;
  va_start(args, format);
  StampedLog(line, format, args);
  va_end(args);
}

int SystemError(const char* label, int err) {
  if (err) RPC_LOG("%s: %s", label, strerror(err));
  return err;
}

}  // namespace kivo::fs::rpctrace

namespace kivo::fs {

int LogThrottle::Hit() {
  uint64_t now = GlobalDispatch::CurrentTimeMillis();
  // A line is due at the 101st hit since the last one, or at the first hit more than a minute
  // after it.
  if (++hits_ <= 100 && now - lastLogTime_ <= 60000) return 0;
  lastLogTime_ = now;
  // The exchange gives the count to one thread. Another that arrives here at the same moment may
  // get 0 and then writes nothing.
  return hits_.exchange(0);
}

}  // namespace kivo::fs
