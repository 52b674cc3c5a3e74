// A daemon's own lines in the library's log.
#include <sys/time.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <iterator>

#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/common/trace/standard_error.h"
#include "fs/common/trace/trace_tables.h"
#include "include/kivo/kivo_daemon.h"

using namespace kivo::fs;

namespace {

// By the daemon's numbers. fs/common/CMakeLists.txt makes the files known to the tracer.
constexpr struct Source {
  Module module;
  const char* file;
} kSources[] = {
    {Module::Fuse, "fs/client/fuse/cc/fuse"},
    {Module::Fusell, "fs/client/fuse/cc/fuse_ll"},
    {Module::FuseOps, "fs/client/fuse/cc/fuse_ops_ll"},
    {Module::FuseMonitor, "fs/client/fuse/cc/fusemonitor"},
    {Module::FuseIno, "fs/client/fuse/cc/fuseino"},
    {Module::NFSExport, "fs/client/nfs/cc/export"},
    {Module::NFSHandle, "fs/client/nfs/cc/handle"},
    {Module::FuseMain, "fs/client/fuse/cc/fuse_main"},
    {Module::UniqCache, "fs/client/fuse/cc/uniqcache"},
    {Module::DirentCache, "fs/client/fuse/cc/direntcache"},
    {Module::FuseOpsAsync, "fs/client/fuse/cc/async/fuse_ops_ll"},
    {Module::FuseCommonAsync, "fs/client/fuse/cc/async/common_layer"},
    {Module::FuseCommonAsync, "fs/client/fuse/cc/async/common_layer_rw"},
    {Module::FuseCommonAsync, "fs/client/fuse/cc/async/common_layer_rename"},
    {Module::FuseCommonAsync, "fs/client/fuse/cc/async/fuse_special_ll"},
};
// File numbers outside the table are logged as fs/client/fuse/cc/fuse_ops_ll, the entry at index
// 2.
constexpr size_t kOtherSource = 2;

void Print(const Source& source, unsigned line, TraceLevel level, const char* message) {
  timeval now;
  gettimeofday(&now, nullptr);
  tm local;
  char time[64];
  // The limit of 20 is exactly the 19 characters of date and time plus the terminator. The
  // returned length leaves the terminator out, so the next write starts on top of it.
  const size_t length = strftime(time, 20, "%F %T", localtime_r(&now.tv_sec, &local));
  snprintf(time + length, 32, ",%04ld", now.tv_usec);
  PrintError("%.24s %s %s %s:%u %s\n", time, LevelInfo[static_cast<size_t>(level)],
             ModuleInfo[static_cast<size_t>(source.module)].name, source.file, line, message);
}

// A record keeps 127 characters of each of its texts.
void Record(const Source& source, int line, TraceLevel level, const char* message) {
  // Four pieces of 127 make 508 characters at most, and the rest is dropped. A message of 300
  // becomes pieces of 127, 127 and 46, written with "%s%s%s".
  constexpr size_t kPiece = 127;
  static constexpr const char* kFormats[] = {"%s", "%s%s", "%s%s%s", "%s%s%s%s"};
  char pieces[std::size(kFormats)][kPiece + 1] = {};
  size_t count = 0;
  // Runs at least once, so an empty message still makes a record and count - 1 below is a valid
  // index.
  do {
    const size_t length = strnlen(message, kPiece);
    memcpy(pieces[count++], message, length);
    message += length;
  } while (*message && count < std::size(kFormats));
  trace::Write(source.module, level, source.file, line, kFormats[count - 1], pieces[0], pieces[1],
               pieces[2], pieces[3]);
}

}  // namespace

extern "C" KIVO_EXPORT void fuseLogging(int file, uint16_t line, uint8_t level, const char* fmt,
                                        ...) {
  // A negative number turns into a huge one here, so the single comparison below catches both
  // ends.
  const size_t index = file;
  const Source& source = kSources[index < std::size(kSources) ? index : kOtherSource];
  // Read once, so that the filter and the choice of output agree even if the client is set up in
  // between. Until then no level is filtered out.
  const bool hasLog = clientInit;
  if (!fmt || (hasLog && !trace::Enabled(source.module, TraceLevel{level}))) return;
  char message[1024];
  va_list args;
  va_start(args, fmt);
  // After a failed format the buffer's content cannot be relied on, so the message is made empty.
  if (vsnprintf(message, sizeof message, fmt, args) < 0) message[0] = 0;
  va_end(args);
  // The level arrives as any byte. Print uses it as an index into LevelInfo, so it is capped at
  // Debug.
  const TraceLevel known = std::min(TraceLevel{level}, TraceLevel::Debug);
  hasLog ? Record(source, line, known, message) : Print(source, line, known, message);
}
