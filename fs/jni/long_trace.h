// Log lines of natives, which may be longer than a trace record: paths, and texts given as strings.
//
//   JNI_TRACE(Err, "getattr failed for file %s", path.c_str());
//
// A line is written in pieces, which a reader joins by the number that each begins with.
#pragma once

#include <string_view>
#include <vector>

#include "fs/common/trace/trace.h"

#define JNI_TRACE(level, ...) JNI_TRACE_AT(::kivo::fs::TraceLevel::level, __VA_ARGS__)

#define JNI_TRACE_AT(level, ...)                                                       \
  do {                                                                                 \
    if (::kivo::fs::trace::Enabled(::kivo::fs::Module::JniCommon, level)) [[unlikely]] \
      ::kivo::fs::jni::WriteLong(level, __FILE__, __LINE__, __VA_ARGS__);              \
  } while (false)

namespace kivo::fs::jni {

[[gnu::format(printf, 4, 5), gnu::cold]] void WriteLong(TraceLevel level, const char* file,
                                                        int line, const char* format, ...);

// What the records of a line hold of it: 189 characters each, and 21 records at most.
std::vector<std::string_view> PiecesOf(std::string_view text);

}  // namespace kivo::fs::jni
