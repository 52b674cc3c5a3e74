// The tracers behind KTRACE: they keep records in memory and turn them into text, for a log file or
// standard error.
#pragma once

#include <array>
#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>

#include "fs/common/callback.h"
#include "fs/common/cpu_queue.h"
#include "fs/common/export.h"
#include "fs/common/trace/rotating_file.h"
#include "fs/common/trace/trace_control.h"
#include "fs/common/trace/trace_record.h"

namespace kivo::fs {

enum class GTraceMode : uint8_t {
  DEFAULT,           // records wait in memory, for a full buffer, a FATAL one, or GTraceFlusher
  CONTINUOUS,        // each is printed at once
  CONTINUOUS_SHORT,  // the same, with the time once a second and the place only
};

// One tracer. Any thread may use it.
class KIVO_EXPORT GTraceSingleThread {
 public:
  static constexpr uint32_t kMinBufSize = 1024;

  // Says whose log it is, at the top of each new file. `custmsg` replaces the module names.
  struct Header {
    std::string hostname;
    uint32_t ip = 0;
    uint32_t port = 0;
    uint32_t pid = 0;
    std::string program;
    std::string custmsg;
    timeval startTime{};
  };

  // Sets the tracer up: `size` bytes of records, strings cut to `maxstrlen`, and a log file of
  // `maxLogSize` MiB with its older ones, or standard error without one. Returns 0, or EINVAL when
  // the log file can't be opened; the text then goes to standard error.
  [[nodiscard]] int Initialize(uint32_t size, GTraceMode mode, const char* logFile,
                               uint32_t maxLogSize, uint32_t maxstrlen);

  // Writes a record. The format is a literal.
  [[gnu::format(printf, 7, 8)]] void Gtrace(uint16_t fileId, uint16_t line, uint8_t module,
                                            uint8_t level, uint64_t uid, const char* fmt, ...);
  void Gtrace(uint16_t fileId, uint16_t line, uint8_t module, uint8_t level, uint64_t uid,
              const char* fmt, va_list args);

  // Writes a finished message, which a line shows alone when it is printed at once.
  void Gtrace(const char* message);

  // Prints the records held and empties the buffer.
  void Dump();

  // Drops the records held.
  void Reset();

  // Renders the header and the records held, the newest first, into the buffer. Returns the bytes
  // used: all of them when the text was cut, which ends with a zero.
  size_t Print(char* buffer, size_t length);

  void SetMode(GTraceMode mode);
  GTraceMode mode() const { return mode_; }

  // Changes the size of the record buffer, at least 1024 bytes, after printing what it holds.
  [[nodiscard]] int Resize(uint32_t size);
  uint32_t traceBufSize() const { return traceBufSize_; }

  // Writes to the stream from now on, if there is one.
  void SetFile(FILE* fp, bool changePerms);
  void FlushOutput();
  bool WritesToStandardError();
  void SetHeader(const Header& header);

  // Called around a fork, so that the child finds the tracer in order and its parent's records
  // printed.
  void BeforeFork();
  void AfterFork(bool isChild);

  // Loads a record buffer that was saved to a file: its size, and the bytes in use. Returns 0, or
  // EINVAL after telling why on standard output.
  [[nodiscard]] int SetBuffer(const char* file, uint32_t size, uint32_t current);

  // Prints the loaded records to standard output, once. Their formats come from a file of `lines`
  // lines, each the format's address in the process that wrote the records, a blank, and the
  // format. Returns 0, or EINVAL after telling why.
  [[nodiscard]] int Dump(const char* file, uint32_t lines);

  static uint8_t GetModuleLevel(int module);

  // Whether anybody has asked for debug lines.
  static inline std::atomic<bool> debugTraceEnabled_ = false;

 private:
  void Write(trace::Record* record);
  void PrintHeld(std::unique_lock<std::mutex>& lock);
  std::string BeginText(const trace::Entry& first);
  void PrintEntry(const trace::Entry& entry, GTraceMode mode, std::string* text);
  std::string HeaderLine(const timeval& time) const;

  // Guards the records that are written to, and changes of what stands below.
  std::mutex traceMtx_;
  trace::RecordBuffer records_{kMinBufSize};
  std::atomic<GTraceMode> mode_ = GTraceMode::CONTINUOUS;
  std::atomic<uint32_t> traceBufSize_ = kMinBufSize;
  std::atomic<uint32_t> maxstrlen_bytes_ = 64;

  // Guards the output and the records that are being printed, while others are written. Taken after
  // traceMtx_.
  std::mutex outputMtx_;
  trace::RecordBuffer printing_{kMinBufSize};
  RotatingFile out_;
  std::optional<Header> header_;
  time_t lastSecond_ = 0;  // that a short line showed
};

// The tracers of the process: one for all threads, or one for each dispatcher queue.
class GTrace {
 public:
  // Sets up `thrCount` tracers of instance `iid`, each as GTraceSingleThread::Initialize does, with
  // a log file of its own where there are several. A file client also gets the control segment and
  // the thread that prints the records every minute and after an error, on standard error every
  // second. Called before other threads trace.
  [[nodiscard]] int Initialize(uint32_t size, GTraceMode mode, bool isFileClient,
                               const char* logFile, uint32_t maxLogSize, uint8_t thrCount,
                               uint8_t iid, uint32_t maxstrlen);

  // The calling thread's tracer, and its stream.
  GTraceSingleThread* GetMyGT();
  void SetFile(FILE* fp, bool changePerms);

  // These reach the tracers of the calling thread's instance.
  void SetMode(GTraceMode mode);
  void Dump();
  void SetHeader(const GTraceSingleThread::Header& header);
  std::span<GTraceSingleThread> MyTracers();

  // Sets a module's level and reports 0, or -EINVAL for a level or module that does not exist.
  static void SetTraceLevel(int module, int level, CallbackFunc cb, void* cbarg);

  // The control segment's id, -1 when there is none, and the segment itself or null.
  int get_shmid() const { return shmid_; }
  debuglevel_t* debugShm() const { return debugShm_; }

  // Does what the control segment asks for.
  void ApplyLevelRequests();

  // Has the flusher thread print the records held, since they tell of an error and the process may
  // be about to crash. Writing here would make the caller wait for the log's disk, or for itself if
  // the log lies on its own mount.
  void PrintSoon();

  // Operations that take longer are traced, 0 for none.
  std::atomic<uint64_t> slowOpsThresholdMillis_ = 0;

 private:
  void createFileClientShm();
  void PublishLevels();
  void FlusherThread();

  GTraceSingleThread gtSingleObj_;
  std::atomic<uint8_t> thrCount_ = 1;
  std::array<std::unique_ptr<GTraceSingleThread[]>, kMaxInstances> GTArray_;
  int shmid_ = -1;
  debuglevel_t* debugShm_ = nullptr;
  std::atomic<uint32_t> printSoon_ = 0;  // the flusher thread sleeps on it
};

// A format of saved records, and its address in the process that wrote them.
struct fmt_t {
  uintptr_t key = 0;
  std::string val;
};

// The format with that address, or null.
KIVO_EXPORT const char* LookupFmtStr(std::span<const fmt_t> fmts, uintptr_t key);

// Prints them to standard output, in the form in which GTraceSingleThread::Dump reads them.
KIVO_EXPORT void DumpFmts(std::span<const fmt_t> fmts);

// There is nothing to tell about tracing: calls back with success at once.
KIVO_EXPORT void GetTracingInfo(void* resp, CallbackFunc cb, void* cbarg);

// The process tracer. From the start there is one, which prints to standard error at once.
extern std::atomic<GTrace*> GT;

// Sets the process tracer up, once: the first call wins. With a tracer of the host's, that one
// becomes GT. Otherwise the log goes to the file named by KIVO_GTRACE_DEFAULT_PATH, else to
// `logFile`, else to standard error. Returns 0, or the error of that one set-up.
int InitGT(GTrace* gt, const char* logFile, uint32_t maxstrlen);

// What InitGT is given by this library: paths stand whole in the log.
inline constexpr uint32_t kTraceTextLength = 256;

// Logs an error that whoever starts the program has to mend, such as a setting that can't be read:
// at once, and on standard error whatever the log is. The same line comes once a minute at most.
void TellUser(const std::string& line);

}  // namespace kivo::fs
