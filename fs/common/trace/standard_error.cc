#include "fs/common/trace/standard_error.h"

#include <fcntl.h>
#include <poll.h>
#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <new>
#include <string>
#include <utility>

#include "fs/common/no_sigpipe.h"
#include "fs/common/thread.h"

namespace kivo::fs {
namespace {

using namespace std::chrono_literals;

// As many lines as go out in one piece: others may print between two.
std::string_view FirstLines(std::string_view text) {
  if (text.size() <= PIPE_BUF) return text;
  const size_t end = text.rfind('\n', PIPE_BUF - 1);
  return text.substr(0, end == text.npos ? PIPE_BUF : end + 1);
}

using FileId = std::array<uint64_t, 3>;

// What standard error is at the moment: the host may replace it. Asks no server, which may be
// silent.
FileId CurrentFile() {
  struct statx file = {};
  statx(fileno(stderr), "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, 0, &file);
  return {file.stx_dev_major, file.stx_dev_minor, file.stx_ino};
}

// Blocks until the lines are written, also where the host has made the file non-blocking.
void WriteAll(std::string_view lines, const FileId& file) {
  while (true) {
    const ssize_t put = write(fileno(stderr), lines.data(), lines.size());
    if (put == 0 || (put < 0 && errno != EAGAIN && errno != EINTR)) return;
    lines.remove_prefix(std::max<ssize_t>(put, 0));
    if (lines.empty()) return;
    poll(nullptr, 0, 10);
    if (file != CurrentFile()) return;  // another file begins with a whole line
  }
}

// Has one thread write what all others hand it; what comes while it writes goes out together. A
// terminal that nobody reads may block that thread for ever. It holds no lock then, so neither the
// others nor fork() wait for it.
class Writer {
 public:
  // Returns once the text is written or lost; false, having done nothing, without a thread.
  bool Write(std::string_view text);

  // In a forked child: it has no such thread, and one of its parent's may have held the lock.
  void BeginAnew() {
    const bool isStuck = isStuck_;
    const FileId file = file_;
    new (this) Writer;
    isStuck_ = isStuck;
    file_ = file;
  }

 private:
  void Run(int thread);

  std::mutex mutex_;  // guards all that follows
  std::condition_variable called_;
  std::condition_variable ended_;
  std::string next_;    // the texts that the thread has not taken yet
  uint64_t taken_ = 0;  // bytes of all texts so far
  uint64_t done_ = 0;   // those that are written or lost
  int thread_ = 0;      // the number of the one that writes; those before end
  bool hasThread_ = false;
  bool isStuck_ = false;  // then nobody waits for it
  FileId file_{};         // that it writes to
};

bool Writer::Write(std::string_view text) {
  std::unique_lock lock(mutex_);
  // The host has replaced the file that blocks the thread: another thread writes to the new one.
  if (isStuck_ && file_ != CurrentFile()) isStuck_ = hasThread_ = false;
  if (isStuck_ && hasThread_) return true;
  if (!hasThread_) {
    hasThread_ = StartThread("StandardError", [this, thread = ++thread_] { Run(thread); }) == 0;
    if (!hasThread_) return false;
  }
  next_ += text;
  const uint64_t end = taken_ += text.size();
  called_.notify_one();
  if (isStuck_) return true;  // it was so before a fork: else each child would wait for a second
  // Twice half a second: the whole process may have been stopped during one.
  uint64_t done = done_;
  for (int idle = 0; !ended_.wait_for(lock, 500ms, [&] { return done_ >= end; });) {
    idle = done == done_ ? idle + 1 : 0;
    done = done_;
    if (idle < 2) continue;
    isStuck_ = true;
    next_.clear();
    done_ = taken_;
    ended_.notify_all();
  }
  return true;
}

void Writer::Run(int thread) {
  std::string texts;
  std::unique_lock lock(mutex_);
  while (thread == thread_) {
    if (next_.empty()) {
      isStuck_ = false;
      called_.wait(lock);
      continue;
    }
    texts = std::exchange(next_, {});
    const uint64_t end = taken_;
    for (std::string_view rest = texts; done_ < end;) {  // until they are written or lost
      const std::string_view lines = FirstLines(rest);
      const FileId file = file_ = CurrentFile();
      lock.unlock();
      WriteAll(lines, file);
      lock.lock();
      rest.remove_prefix(lines.size());
      done_ = std::max(done_, end - rest.size());
    }
    ended_.notify_all();
  }
}

// Threads use it until the process has ended.
Writer& TheWriter() {
  static Writer& writer = *new Writer;
  return writer;
}
[[maybe_unused]] const int g_watched =
    (TheWriter(), pthread_atfork(nullptr, nullptr, [] { TheWriter().BeginAnew(); }));

}  // namespace

bool WriteIfRoom(int fd, std::string_view text, int millis) {
  using std::chrono::steady_clock;
  const NotCancelled thatWouldLeaveHalfALine;
  const NoSigpipe whoReadsMayEnd;
  const auto room = std::chrono::milliseconds(millis);
  for (auto end = steady_clock::now() + room; !text.empty();) {
    const int left = std::max<int>(0, (end - steady_clock::now()) / 1ms);
    pollfd output = {.fd = fd, .events = POLLOUT, .revents = 0};
    const int ready = poll(&output, 1, left);
    if (ready == 0 || output.revents & ~POLLOUT) return false;
    const ssize_t put = ready < 0 ? ready : write(fd, text.data(), FirstLines(text).size());
    if (put > 0) {
      text.remove_prefix(put);
      end = steady_clock::now() + room;
    } else if (put == 0 || (errno != EAGAIN && errno != EINTR) || left == 0) {
      return false;
    } else {
      poll(nullptr, 0, 1);  // a terminal is ready when it has room for one byte
    }
  }
  return true;
}

void WriteLog(FILE* stream, std::string_view text) {
  if (stream != stderr) {
    fwrite(text.data(), 1, text.size(), stream);
    return;
  }
  if (text.empty()) return;
  const NotCancelled whileOthersWaitForTheLock;
  const int saved = errno;
  if (!TheWriter().Write(text)) {
    static std::atomic<bool> isStuck = false;  // then nobody waits anew
    isStuck = !WriteIfRoom(fileno(stderr), text, isStuck ? 0 : 1000);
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
