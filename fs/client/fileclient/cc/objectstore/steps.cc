#include "fs/client/fileclient/cc/objectstore/steps.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

namespace kivo::fs {

ExecCmdStatus getExecCmdStatus(std::span<const std::string> output) {
  for (std::string_view line : output) {
    line.remove_prefix(std::min(line.size(), line.find_first_not_of(" \t\n\v\f\r")));
    if (line.starts_with(R"("status":"OK",)")) return ExecCmdStatus::Success;
    if (line.starts_with(R"("status":"PARTIAL",)")) return ExecCmdStatus::Partial_Success;
    if (line.starts_with(R"("status":"ERROR",)")) return ExecCmdStatus::Error;
  }
  return ExecCmdStatus::No_Response;
}

namespace objectstore {
namespace {

__attribute__((format(printf, 1, 0))) std::string Text(const char* format, va_list arguments) {
  char text[200];
  vsnprintf(text, sizeof text, format, arguments);
  return text;
}

}  // namespace

void Tell(std::string* error, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  *error = Text(format, arguments);
  va_end(arguments);
}

int Fail(int err, std::string* error, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  *error = Text(format, arguments);
  va_end(arguments);
  KTRACE(Client, Err, "%s", error->c_str());
  return err;
}

bool IsPlainWord(std::string_view value) {
  return !value.empty() && value[0] != '-' && std::ranges::none_of(value, [](unsigned char c) {
    return c <= ' ' || c == 0x7f || strchr("\"'`\\$;&|<>(){}[]*?!#~", c);
  });
}

}  // namespace objectstore
}  // namespace kivo::fs
