#include "fs/rpc/rpc_trace.h"

#include <sys/time.h>

#include <cstdarg>
#include <cstdio>
#include <ctime>

#include "fs/rpc/dispatch.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs::rpctrace {
namespace {
std::atomic<uint16_t> g_levels[MAX_RPC_THREADS_PER_INSTANCE];
}

uint16_t Level(int module) { return g_levels[module].load(std::memory_order_relaxed); }

void SetLevel(int module, uint16_t level) {
  g_levels[module].store(level, std::memory_order_relaxed);
  highest = *std::max_element(std::begin(g_levels), std::end(g_levels));
}

bool Enabled(int level) {
  return Level(GlobalDispatch::GetRPCServerIdx(GlobalDispatch::GetMyQid())) >= level;
}

void Write(int line, const char* format, ...) {
  timeval now;
  GlobalDispatch::CurrentTimeMillis(&now);
  tm local;
  localtime_r(&now.tv_sec, &local);
  char text[1024];  // the whole line, so that lines of several threads do not mix
  size_t length = snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d,%04ld :%4d ",
                           local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour,
                           local.tm_min, local.tm_sec, now.tv_usec / 100, line);
  va_list args;
  va_start(args, format);
  length += vsnprintf(text + length, sizeof text - length, format, args);
  va_end(args);
  length = std::min(length, sizeof text - 1);
  text[length] = '\n';
  fwrite(text, 1, length + 1, stderr);
}

}  // namespace kivo::fs::rpctrace

namespace kivo::fs {

int LogThrottle::Hit() {
  uint64_t now = GlobalDispatch::CurrentTimeMillis();
  if (++hits_ <= 100 && now - lastLogTime_ <= 60000) return 0;
  lastLogTime_ = now;
  return hits_.exchange(0);
}

}  // namespace kivo::fs
