// Lines of a caller's own in the library's log.
#include <sys/time.h>
#include <unistd.h>

#include <atomic>
#include <cstdarg>
#include <ctime>

#include "fs/common/thread_local_store.h"
#include "fs/common/trace/gtrace.h"
#include "include/kivo/hb.h"

namespace kivo::fs {
namespace {

// Without the terminator, for which the buffers below have one more byte.
constexpr int kMostText = 4095;

// Kept for callers to set and to ask for. hb_log_message writes its line whatever the level is.
std::atomic<HBaseLogLevel> hbLogLevel = HBASE_LOG_LEVEL_INFO;

// What hb_format_log_message gave a thread last. On the heap, since few threads ever ask.
struct FormattedText {
  // A failed allocation leaves a null pointer instead of throwing, and hb_format_log_message tests
  // for it.
  std::unique_ptr<char[]> bytes{new (std::nothrow) char[kMostText + 1]};
};

GTraceSingleThread& Tracer() {
  (void)InitGT(nullptr, nullptr,
               kTraceTextLength);  // without its log file it writes to standard error
  GTraceSingleThread& tracer = *GT.load()->GetMyGT();
  tracer.SetMode(GTraceMode::CONTINUOUS);
  return tracer;
}

// A C caller may pass any number, which C++ must not read as the enumeration.
unsigned NumberOf(const HBaseLogLevel& level) {
  // As an unsigned number, -1 becomes the largest value, so a single comparison with the upper end
  // also catches negative levels.
  unsigned number;
  memcpy(&number, &level, sizeof number);
  return number;
}

// Passing a null pointer for %s is undefined, so each text from a caller goes through here first.
const char* OrNil(const char* text) { return text ? text : "(nil)"; }

}  // namespace
}  // namespace kivo::fs

using namespace kivo::fs;

extern "C" {

KIVO_EXPORT void pelq_log_set_stream(FILE* stream) { Tracer().SetFile(stream, false); }
KIVO_EXPORT void pelq_log_message(const char* line) { Tracer().Gtrace(OrNil(line)); }

KIVO_EXPORT void hb_log_set_stream(FILE* stream) { pelq_log_set_stream(stream); }

KIVO_EXPORT void hb_log_message(HBaseLogLevel level, int line, const char* file,
                                const char* function, const char* message) {
  static constexpr const char* kNames[] = {"?????", "FATAL", "ERROR", "WARN ",
                                           "INFO ", "DEBUG", "TRACE"};
  // Level 3 prints "WARN "; a number past the table, such as 9, prints the question marks of entry
  // 0.
  const unsigned number = NumberOf(level);
  timeval now;
  gettimeofday(&now, nullptr);
  tm local;
  char time[32];
  strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S", localtime_r(&now.tv_sec, &local));
  char text[kMostText + 1];
  // Microseconds are cut to milliseconds, so 45999 prints as 045. A line longer than the buffer is
  // cut short and still ends in a terminator.
  snprintf(text, sizeof text, "%s,%03d %s %d@%s(%s#%d): %s", time,
           static_cast<int>(now.tv_usec / 1000), kNames[number < std::size(kNames) ? number : 0],
           getpid(), OrNil(file), OrNil(function), line, OrNil(message));
  pelq_log_message(text);
}

// The text belongs to the calling thread and lasts until that thread's next call, which writes
// over it.
KIVO_EXPORT const char* hb_format_log_message(const char* format, ...) {
  char* const text = ThreadLocalStore<FormattedText>::getOrCreateLocalStore().bytes.get();
  if (!text) return "format_log_message: Unable to allocate memory buffer";
  va_list args;
  va_start(args, format);
  const int length = vsnprintf(text, kMostText + 1, OrNil(format), args);
  va_end(args);
  if (length < 0) text[0] = '\0';
  // The marker covers the last ten characters, at 4085 to 4094, and leaves the terminator at 4095
  // alone.
  if (constexpr int kMarker = 10; length > kMostText) {
    char marker[32];
    snprintf(marker, sizeof marker, "...(%05d)", length - (kMostText + 1 - kMarker));
    memcpy(&text[kMostText - kMarker], marker, kMarker);
  }
  return text;
}

KIVO_EXPORT HBaseLogLevel hb_log_get_level(void) { return hbLogLevel; }

KIVO_EXPORT void hb_log_set_level(HBaseLogLevel level) {
  // A number out of range is logged as an error, and the level stays as it was.
  if (const unsigned number = NumberOf(level); number > HBASE_LOG_LEVEL_TRACE) {
    return hb_log_message(HBASE_LOG_LEVEL_ERROR, __LINE__, __FILE_NAME__, __func__,
                          hb_format_log_message("Invalid log level: %d", static_cast<int>(number)));
  }
  hbLogLevel = level;
}

}  // extern "C"
