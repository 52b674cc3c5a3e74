/*
 * Hooks into the protobuf runtime's log: messages that name a kivo.fs. type go to the trace, and
 * the rest to the handler found at installation.
 */
#include "fs/proto/runtime_log.h"

#include <google/protobuf/stubs/logging.h>

#include <mutex>
#include <string>

#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

google::protobuf::LogHandler* hostHandler = nullptr;

void Handle(google::protobuf::LogLevel level, const char* file, int line,
            const std::string& message) {
  if (message.find("kivo.fs.") != std::string::npos) {
    KTRACE(FSCommon, Err, "%s", message.c_str());
  } else if (hostHandler != nullptr) {
    hostHandler(level, file, line, message);
  }
}

}  // namespace

void TraceProtobufRuntime() {
  static std::once_flag once;
  // A second installation would save Handle as hostHandler, and it would then call itself without
  // end.
  std::call_once(once, [] { hostHandler = google::protobuf::SetLogHandler(Handle); });
}

}  // namespace kivo::fs
