/*
 * Turns one level name into the levels of a fixed list of modules and switches the tracer to
 * printing at once. The levels are shared by the whole process, so they count for other threads'
 * trace points too.
 */
#include "fs/common/trace/client_tracing.h"

#include <array>

#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace_tables.h"
#include "fs/common/words.h"

namespace kivo::fs {
namespace {

constexpr std::array kClientModules = [] {
  using enum Module;
  // clang-format off
  return std::array{
      TTokenCache, ProfileRpc, Cidcache, Policycache, Client, Fidcache, Volcache, Pathcache, Fidmap,
      Inode, ApiCommon, JniCommon, Shmem, Table, FSCommon, Tabletcache, LibHdfsApi,
      LibHdfsApiSupport, LibHdfsFCClusterConf, StreamsClient, StreamsProducer, StreamsListener,
      BulkLoadClient, FuseAPI, Fuse, Fusell, FuseOps, FuseOpsAsync, FuseCommonAsync,
      FuseSupportAsync, FuseMonitor, FuseIno, NFSExport, NFSHandle, UniqCache, DirentCache};
  // clang-format on
}();
static_assert(kClientModules.size() == 36);

}  // namespace

void SetClientTracing(const char* level) {
  if (level == nullptr) return;
  const int named = FindLevel(level);
  const bool byDefault = SameWord(level, "DEFAULT");
  // Decided before the loop, so that a wrong name can't leave some modules changed.
  if (named < 0 && !byDefault) return;
  for (const Module module : kClientModules) {
    const auto index = static_cast<size_t>(module);
    trace::g_levels[index] = byDefault ? static_cast<int>(ModuleInfo[index].defaultLevel) : named;
  }
  // If the tracer was in the DEFAULT mode, this also prints the records held so far.
  GT.load()->SetMode(GTraceMode::CONTINUOUS);
}

}  // namespace kivo::fs
