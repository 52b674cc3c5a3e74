// The trace and log facility that every layer writes through.
//
//   KTRACE(Cidcache, Warn, "container %u moved to %s", cid, PeerText(binding).c_str());
//
// A trace point names a module, a level and a printf format with its arguments: integers,
// pointers and strings. Below the module's level it costs one branch, and its arguments are
// not evaluated. The format must be a literal: a record keeps its address. Never trace a key, a
// ticket, a token or user data.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "fs/common/export.h"
#include "fs/common/memory/string_ref.h"
#include "fs/common/trace/trace_modules.h"

namespace kivo::fs {

enum class TraceLevel : uint8_t { Fatal, Err, Warn, Info, Debug, Total };

#define KIVO_TRACE_MODULE(name, level, printer) name,
enum class Module : uint8_t { KIVO_TRACE_MODULES(KIVO_TRACE_MODULE) Total };
#undef KIVO_TRACE_MODULE

// The kernel's id of the calling thread, asked for once per thread.
int64_t GetMyThreadId();

// Writes the bytes into `dst` as text for a trace line, always terminated and at most `dstLen`
// long: what does not print becomes \x and two digits, and no bytes at all read "(nil)". Returns
// `dst`.
KIVO_EXPORT char* DumpPrintableString(StringRef src, char* dst, size_t dstLen);

namespace trace {

// The current level of every module. A record is kept up to its module's level.
extern std::atomic<uint8_t> g_levels[static_cast<size_t>(Module::Total)];

inline bool Enabled(Module module, TraceLevel level) {
  return static_cast<uint8_t>(level) <=
         g_levels[static_cast<size_t>(module)].load(std::memory_order_relaxed);
}

[[gnu::format(printf, 5, 6), gnu::cold]] void Write(Module module, TraceLevel level,
                                                    const char* file, int line, const char* format,
                                                    ...);

}  // namespace trace
}  // namespace kivo::fs

#define KTRACE(module, level, ...)                                                             \
  do {                                                                                         \
    if (::kivo::fs::trace::Enabled(::kivo::fs::Module::module, ::kivo::fs::TraceLevel::level)) \
        [[unlikely]]                                                                           \
      ::kivo::fs::trace::Write(::kivo::fs::Module::module, ::kivo::fs::TraceLevel::level,      \
                               __FILE__, __LINE__, __VA_ARGS__);                               \
  } while (false)
