#include "fs/common/trace/standard_error.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdlib>

#include "fs/common/no_sigpipe.h"
#include "fs/common/thread.h"

namespace kivo::fs {
namespace {

// Writes the beginning of the text. False when for that time another thread kept the stream, or
// there was no room: one of the host may be stuck in a print of its own.
bool WriteSome(std::string_view* text, int millis) {
  using namespace std::chrono;
  const auto end = steady_clock::now() + milliseconds(millis);
  const auto left = [&] { return std::max<int>(0, (end - steady_clock::now()) / 1ms); };
  while (ftrylockfile(stderr) != 0) {
    if (left() == 0) return false;
    poll(nullptr, 0, 1);
  }
  pollfd output = {.fd = fileno(stderr), .events = POLLOUT, .revents = 0};
  int ready;
  do {
    ready = poll(&output, 1, left());
  } while (ready < 0 && errno == EINTR);  // by a signal of the host
  ssize_t put = -1;
  if (ready > 0 && output.revents == POLLOUT) {
    // Past the stream: the host may have given it a large buffer, or wide characters.
    put = write(output.fd, text->data(), std::min<size_t>(text->size(), PIPE_BUF));
  }
  funlockfile(stderr);
  if (put > 0) text->remove_prefix(put);
  return put > 0;
}

}  // namespace

void WriteLog(FILE* stream, std::string_view text) {
  if (stream != stderr) {
    fwrite(text.data(), 1, text.size(), stream);
    return;
  }
  static std::atomic<bool> isStuck = false;  // then nobody waits anew
  const NotCancelled whileItIsLocked;
  const NoSigpipe whoReadsMayEnd;
  const int saved = errno;
  while (!text.empty()) {
    isStuck = !WriteSome(&text, isStuck ? 0 : 1000);
    if (isStuck) break;
  }
  errno = saved;
}

void VPrintError(const char* format, va_list args) {
  char* text = nullptr;
  const int length = vasprintf(&text, format, args);
  if (length < 0) return;
  WriteLog(stderr, {text, static_cast<size_t>(length)});
  free(text);
}

void PrintError(const char* format, ...) {
  va_list args;
  va_start(args, format);
  VPrintError(format, args);
  va_end(args);
}

}  // namespace kivo::fs
