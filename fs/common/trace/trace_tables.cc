/*
 * Holds the tables behind the trace modules, levels and source files, with the lookups between
 * names and numbers. One macro list yields the Module enum, ModuleInfo and the current levels, so
 * a module's number indexes them all. Each module also names the function that prints its records'
 * ids.
 */
#include "fs/common/trace/trace_tables.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <string_view>

#include "fs/common/words.h"

namespace kivo::fs {

#define KIVO_TRACE_MODULE(name, level, printer) {#name, TraceLevel::level, printer##PrintID},
const std::array<moduleInfo, static_cast<size_t>(Module::Total)> ModuleInfo = {
    {KIVO_TRACE_MODULES(KIVO_TRACE_MODULE)}};
#undef KIVO_TRACE_MODULE

#define KIVO_TRACE_MODULE(name, level, printer) static_cast<uint8_t>(TraceLevel::level),
// Constant initialization puts the default levels in place before any constructor of a global
// object can trace.
constinit std::atomic<uint8_t> trace::g_levels[] = {KIVO_TRACE_MODULES(KIVO_TRACE_MODULE)};
#undef KIVO_TRACE_MODULE

// Indexed by TraceLevel, so the order must follow that enum.
const std::array<const char*, static_cast<size_t>(TraceLevel::Total)> LevelInfo = {
    "FATAL", "ERROR", "WARN", "INFO", "DEBUG"};

int FindModule(const char* name) {
  auto found = std::ranges::find_if(
      ModuleInfo, [&](const moduleInfo& module) { return SameWord(module.name, name); });
  return found == ModuleInfo.end() ? -1 : static_cast<int>(found - ModuleInfo.begin());
}

int FindLevel(const char* name) {
  auto found =
      std::ranges::find_if(LevelInfo, [&](const char* level) { return SameWord(level, name); });
  return found == LevelInfo.end() ? -1 : static_cast<int>(found - LevelInfo.begin());
}

// The top two bits must be 01. Bits 32 to 47 hold the port, so 0x162e there prints as 5678, and
// the low 32 bits hold the address, highest byte first.
int YormPrintID(char* buffer, int size, uint64_t id) {
  if (id >> 62 != 1) return 0;  // not an address
  return snprintf(buffer, size, "%u.%u.%u.%u:%u ", uint8_t(id >> 24), uint8_t(id >> 16),
                  uint8_t(id >> 8), uint8_t(id), uint16_t(id >> 32));
}

// Here the address is in the upper half, and the lower half is printed in hex.
int NFSPrintID(char* buffer, int size, uint64_t id) {
  return snprintf(buffer, size, "%d.%d.%d.%d:%#lx ", uint8_t(id >> 56), uint8_t(id >> 48),
                  uint8_t(id >> 40), uint8_t(id >> 32), id & 0xffffffff);
}

int FCPrintID(char* buffer, int size, uint64_t id) {
  return snprintf(buffer, size, "Thread: %ld ", static_cast<long>(id));
}

namespace {

constexpr std::string_view kFiles[] = {
#include "fs/common/trace_files.inc"
    "Total",
};
// The last entry stands for an unknown file and is left out of the sorted range.
constexpr uint16_t kTotal = std::size(kFiles) - 1;
static_assert(std::is_sorted(kFiles, kFiles + kTotal));

}  // namespace

// What stands before a file's path in the tree depends on where it was compiled.
uint16_t TraceFileId(std::string_view file) {
  // Drops one leading directory per round until the rest is in the table: /src/fs/a.cc,
  // src/fs/a.cc, then fs/a.cc. The longest match wins.
  while (true) {
    const std::string_view* found = std::lower_bound(kFiles, kFiles + kTotal, file);
    // When nothing sorts at or after `file`, this reads the "Total" entry, which is still inside
    // the array.
    if (*found == file) return found - kFiles;
    const size_t slash = file.find('/');
    if (slash == file.npos) return kTotal;
    file.remove_prefix(slash + 1);
  }
}

const char* FileIdInfo(uint16_t fileId) { return kFiles[std::min(fileId, kTotal)].data(); }

}  // namespace kivo::fs
