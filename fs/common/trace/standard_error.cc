#include "fs/common/trace/standard_error.h"

#include <poll.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>

#include "fs/common/no_sigpipe.h"
#include "fs/common/thread.h"

namespace kivo::fs {
namespace {

// Whether standard error takes PIPE_BUF bytes at once, now or within that time.
bool HasRoom(int millis) {
  pollfd output = {.fd = fileno(stderr), .events = POLLOUT, .revents = 0};
  return poll(&output, 1, millis) > 0 && output.revents == POLLOUT;
}

// Writes the beginning of the text. False when for that time there was no room, or another thread
// kept the stream: one of the host may be stuck in a print of its own.
bool WriteSome(std::string_view* text, int millis) {
  if (!HasRoom(millis)) return false;
  for (; ftrylockfile(stderr) != 0; --millis) {
    if (millis <= 0) return false;
    poll(nullptr, 0, 1);
  }
  if (HasRoom(0)) {  // no other thread was faster
    const size_t length = std::min<size_t>(text->size(), PIPE_BUF);
    fwrite_unlocked(text->data(), 1, length, stderr);
    fflush_unlocked(stderr);  // the host may have given it a buffer
    text->remove_prefix(length);
  }
  funlockfile(stderr);
  return true;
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
