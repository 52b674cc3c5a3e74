/*
 * Prints trace lines straight to standard error from the calling thread, and keeps no records.
 * Only Fatal and Err pass, whatever the module, and a text of more than 1023 bytes is cut.
 */
#include "fs/common/trace.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <cstdarg>
#include <string>

namespace kivo::fs {

int64_t GetMyThreadId() {
  static thread_local const int64_t id = syscall(SYS_gettid);
  return id;
}

namespace trace {

bool Enabled(Module, TraceLevel level) { return level <= TraceLevel::Err; }

void Write(Module module, TraceLevel level, const char* file, int line, const char* format, ...) {
  char text[1024];
  va_list args;
  va_start(args, format);
  vsnprintf(text, sizeof text, format, args);
  va_end(args);
  fprintf(stderr, "%d %d %s:%d %s\n", static_cast<int>(level), static_cast<int>(module), file, line,
          text);
}

}  // namespace trace
}  // namespace kivo::fs
