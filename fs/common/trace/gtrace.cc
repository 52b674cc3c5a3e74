/*
 * Carries a trace point from KTRACE to the log. trace::Write picks the calling thread's tracer,
 * which encodes the arguments into a record and either holds it in memory or prints it at once.
 * Held records are printed when the buffer is full, on a fatal record, by the flusher thread or at
 * exit; two buffers are swapped for this, so that tracing goes on meanwhile. Where a tracer's
 * locks are taken one by one, traceMtx_ comes before outputMtx_, and new code must keep to that
 * order.
 */
#include "fs/common/trace/gtrace.h"

#include <pthread.h>
#include <sys/shm.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <utility>

#include "fs/common/errors.h"
#include "fs/common/futex.h"
#include "fs/common/local_time.h"
#include "fs/common/thread.h"
#include "fs/common/trace/standard_error.h"
#include "fs/common/trace/trace.h"
#include "fs/common/trace/trace_tables.h"

namespace kivo::fs {

// Trace points that run before this initializer find null. The tracer is not deleted at exit, so
// late handlers can still use it.
std::atomic<GTrace*> GT = new GTrace;

namespace {
constinit thread_local int64_t t_threadId = 0;  // 0 until it is asked for
}

int64_t GetMyThreadId() {
  if (t_threadId == 0) t_threadId = gettid();
  return t_threadId;
}

void trace::Write(Module module, TraceLevel level, const char* file, int line, const char* format,
                  ...) {
  GTrace* gt = GT;
  if (!gt) return;  // the library is still being loaded
  va_list args;
  va_start(args, format);
  gt->GetMyGT()->Gtrace(TraceFileId(file), line, static_cast<uint8_t>(module),
                        static_cast<uint8_t>(level), GetMyThreadId(), format, args);
  va_end(args);
  // A fatal record needs no such call, as the tracer prints it before returning.
  if (level == TraceLevel::Err) gt->PrintSoon();
}

int GTraceSingleThread::Initialize(uint32_t size, GTraceMode mode, const char* logFile,
                                   uint32_t maxLogSize, uint32_t maxstrlen) {
  std::scoped_lock lock(outputMtx_, traceMtx_);
  debugTraceEnabled_ = false;
  traceBufSize_ = std::max(size, kMinBufSize);
  records_.Clear(traceBufSize_);
  mode_ = mode;
  // Rounded down to a multiple of 8, then held within the limits: 100 gives 96 before they apply.
  maxstrlen_bytes_ = std::clamp(maxstrlen / 8 * 8, trace::kMinSlot, trace::kMaxSlot);
  return logFile ? out_.Open(logFile, maxLogSize) : 0;
}

void GTraceSingleThread::Gtrace(uint16_t fileId, uint16_t line, uint8_t module, uint8_t level,
                                uint64_t uid, const char* fmt, ...) {
  va_list args;
  va_start(args, fmt);
  Gtrace(fileId, line, module, level, uid, fmt, args);
  va_end(args);
}

void GTraceSingleThread::Gtrace(uint16_t fileId, uint16_t line, uint8_t module, uint8_t level,
                                uint64_t uid, const char* fmt, va_list args) {
  // Built on the caller's stack before a lock is taken, so that encoding holds up no other thread.
  trace::Record record;
  trace::Encode(&record, maxstrlen_bytes_, fmt, args);
  record.head.level = level;
  record.head.module = module;
  record.head.source = {fileId, line};
  record.head.userDefID = uid;
  Write(&record);
}

void GTraceSingleThread::Gtrace(const char* message) {
  trace::Record record;
  trace::EncodeMessage(&record, maxstrlen_bytes_, message);
  record.head.level = static_cast<uint8_t>(TraceLevel::Info);
  record.head.source.fileId = TraceFileId("");
  Write(&record);
}

// Adds the record under traceMtx_. In the DEFAULT mode that is all, unless it is fatal. In the
// others the line is printed at once, and the buffer only keeps the latest records for Print.
void GTraceSingleThread::Write(trace::Record* record) {
  const trace::Entry& entry = record->head;
  bool flush = entry.level == static_cast<uint8_t>(TraceLevel::Fatal);
  std::unique_lock lock(traceMtx_);
  // A loop, since PrintHeld lets go of the lock: before it is taken again, other threads may have
  // filled the buffer or changed the mode.
  while (!records_.Add(record)) {
    if (mode_ == GTraceMode::DEFAULT) {
      PrintHeld(lock);
      lock.lock();
    } else {
      records_.Clear(traceBufSize_);  // all of them have been printed
    }
  }
  if (mode_ == GTraceMode::DEFAULT) {
    if (flush) PrintHeld(lock);
    return;
  }
  // traceMtx_ is still held, so that lines come out in the order in which their records were
  // added.
  std::lock_guard output(outputMtx_);
  std::string text = BeginText(entry);
  PrintEntry(entry, mode_, &text);
  out_.Write(text);
  if (flush) out_.Flush();
}

// Prints the records while others can be written to the other buffer. Releases the lock.
void GTraceSingleThread::PrintHeld(std::unique_lock<std::mutex>& lock) {
  constexpr size_t kChunk = 32 << 10;
  // Waits for a thread that is still printing from printing_, which must not be cleared under it.
  // The caller's traceMtx_ stays held meanwhile, so writers wait too until the buffers are
  // swapped.
  std::lock_guard output(outputMtx_);
  printing_.Clear(traceBufSize_);
  std::swap(records_, printing_);
  lock.unlock();
  std::string text;
  for (const trace::Entry* entry = printing_.At(0); entry; entry = printing_.At(entry->nextEntry)) {
    // The log changes files only here, at the start of a chunk, so a header stands before the
    // chunk's first record.
    if (text.empty()) text = BeginText(*entry);
    PrintEntry(*entry, GTraceMode::DEFAULT, &text);
    if (text.size() < kChunk) continue;
    out_.Write(text);
    text.clear();
  }
  out_.Write(text);
  out_.Flush();
}

void GTraceSingleThread::Dump() {
  std::unique_lock lock(traceMtx_);
  if (mode_ == GTraceMode::DEFAULT) return PrintHeld(lock);
  // In the other modes the records have been printed already, and only the stream is left to
  // flush.
  records_.Clear(traceBufSize_);
  lock.unlock();
  FlushOutput();
}

void GTraceSingleThread::Reset() {
  std::lock_guard lock(traceMtx_);
  records_.Clear(traceBufSize_);
}

void GTraceSingleThread::SetMode(GTraceMode mode) {
  std::unique_lock lock(traceMtx_);
  // Changed under the lock, so that no writer adds a record by the old mode afterwards. What
  // DEFAULT held is printed now, because Write in the new mode would drop it as already printed.
  GTraceMode before = mode_.exchange(mode);
  if (mode == before) return;
  if (before == GTraceMode::DEFAULT) return PrintHeld(lock);
  lock.unlock();
  FlushOutput();
}

// Both locks stay held across the fork. A mutex that another thread held at that moment would stay
// locked in the child, where only the forking thread lives on.
void GTraceSingleThread::BeforeFork() {
  Dump();
  traceMtx_.lock();
  outputMtx_.lock();
  out_.Flush();  // what others wrote since, or the child would write it again
}

void GTraceSingleThread::AfterFork(bool isChild) {
  if (isChild) records_.Clear(traceBufSize_);  // written since; the parent prints them
  outputMtx_.unlock();
  traceMtx_.unlock();
}

int GTraceSingleThread::Resize(uint32_t size) {
  if (size < kMinBufSize) return EINVAL;
  // Stored before the Dump, which clears the buffer to this size in either mode.
  if (traceBufSize_.exchange(size) == size) return 0;
  Dump();
  std::lock_guard output(outputMtx_);
  out_.Write("****** Resizing trace buffer new size is " + std::to_string(size) + " bytes.\n");
  out_.Flush();
  return 0;
}

// A text begins with the header if it goes to a new log file.
std::string GTraceSingleThread::BeginText(const trace::Entry& first) {
  return out_.RotateIfFull() ? HeaderLine(first.timestamp) : "";
}

void GTraceSingleThread::PrintEntry(const trace::Entry& entry, GTraceMode mode, std::string* text) {
  char line[4096];
  size_t length = 0;
  auto room = [&] { return sizeof line - length; };
  // snprintf returns the length it wanted, or a negative number on failure. The length is held to
  // 4095, so if 5000 were wanted, room() is still 1 and not a huge number.
  auto add = [&](int written) {
    length = std::min(length + std::max(written, 0), sizeof line - 1);
  };
  const char* time = LogTime(entry.timestamp);
  const char* file = FileIdInfo(entry.source.fileId);
  if (entry.type == trace::kMessage && mode != GTraceMode::DEFAULT) {
    // A finished message stands alone.
  } else if (mode == GTraceMode::CONTINUOUS_SHORT) {
    if (std::exchange(lastSecond_, entry.timestamp.tv_sec) != entry.timestamp.tv_sec) {
      // sizeof counts the closing zero, so the date's 10 characters give 11, which also skips the
      // blank behind it. The 8 characters of the time follow.
      constexpr int kDate = sizeof "2026-12-26", kTime = sizeof "05:03:11" - 1;
      add(snprintf(line, room(), "%.*s ", kTime, time + kDate));
    }
    add(snprintf(line + length, room(), "%s:%u ", file, entry.source.lineNo));
  } else {
    // A number beyond the tables takes their last entry.
    const moduleInfo& module = ModuleInfo[std::min<size_t>(entry.module, ModuleInfo.size() - 1)];
    const char* level = LevelInfo[std::min<size_t>(entry.level, LevelInfo.size() - 1)];
    const char* name =
        header_ && !header_->custmsg.empty() ? header_->custmsg.c_str() : module.name;
    add(snprintf(line, room(), "%s %s %s %s:%u ", time, level, name, file, entry.source.lineNo));
    add(module.printIDBuf(line + length, static_cast<int>(room()), entry.userDefID));
  }
  add(trace::PrintData(line + length, room(), entry, maxstrlen_bytes_));
  text->append(line, length) += '\n';
}

std::string GTraceSingleThread::HeaderLine(const timeval& time) const {
  if (!header_) return "";
  auto nameOr = [](const std::string& name) { return name.empty() ? "NULL" : name.c_str(); };
  const Header& h = *header_;
  char line[1024];
  // The address is printed from its highest byte down: 0x0A000001 gives 10.0.0.1.
  snprintf(line, sizeof line, "%s Program: %s on Host: %s IP: %u.%u.%u.%u, Port: %u, PID: %u\n",
           LogTime(time), nameOr(h.program), nameOr(h.hostname), h.ip >> 24, h.ip >> 16 & 255,
           h.ip >> 8 & 255, h.ip & 255, h.port, h.pid);
  return line;
}

size_t GTraceSingleThread::Print(char* buffer, size_t length) {
  std::scoped_lock lock(traceMtx_, outputMtx_);
  std::string text = header_ ? HeaderLine(header_->startTime) : "";
  for (const trace::Entry* entry = records_.Newest(); entry && text.size() < length;
       entry = records_.Older(*entry)) {
    // DEFAULT gives finished messages their time and place too, and leaves lastSecond_ to the log.
    PrintEntry(*entry, GTraceMode::DEFAULT, &text);
  }
  size_t used = text.copy(buffer, length);
  // A text that just fits loses its last byte as well. A shorter one gets no closing zero, so the
  // caller must go by the count.
  if (used > 0 && used == length) buffer[length - 1] = '\0';
  return used;
}

void GTraceSingleThread::SetFile(FILE* fp, bool changePerms) {
  if (!fp) return;
  // If this fails, the stream is used all the same.
  if (changePerms && fchmod(fileno(fp), 0600) != 0) {
    PrintError("Failed to set file permissions with err %s %d\n", strerror(errno), errno);
  }
  std::lock_guard output(outputMtx_);
  out_.SetStream(fp);
}

void GTraceSingleThread::FlushOutput() {
  std::lock_guard output(outputMtx_);
  out_.Flush();
}

bool GTraceSingleThread::WritesToStandardError() {
  std::lock_guard output(outputMtx_);
  return out_.isStandardError();
}

void GTraceSingleThread::SetHeader(const Header& header) {
  std::lock_guard output(outputMtx_);
  header_ = header;
}

uint8_t GTraceSingleThread::GetModuleLevel(int module) {
  bool known = module >= 0 && module < static_cast<int>(Module::Total);
  return known ? trace::g_levels[module].load() : 0;
}

int GTrace::Initialize(uint32_t size, GTraceMode mode, bool isFileClient, const char* logFile,
                       uint32_t maxLogSize, uint8_t thrCount, uint8_t iid, uint32_t maxstrlen) {
  thrCount_ = thrCount;
  int err = 0;
  if (thrCount <= 1) {
    err = gtSingleObj_.Initialize(size, mode, logFile, maxLogSize, maxstrlen);
  } else {
    // Each tracer writes a file of its own, such as "log-0" and "log-1" for "log", so there must
    // be a name.
    if (!logFile || iid >= kMaxInstances) return EINVAL;
    GTArray_[iid] = std::make_unique<GTraceSingleThread[]>(thrCount);
    for (int i = 0; i < thrCount && !err; i++) {
      std::string file = std::string(logFile) + "-" + std::to_string(i);
      err = GTArray_[iid][i].Initialize(size, mode, file.c_str(), maxLogSize, maxstrlen);
    }
  }
  // An error does not end a file client's set-up: the text then goes to standard error, and held
  // records still have to be printed.
  if (!isFileClient) return err;
  createFileClientShm();
  // The first local time reads the environment, which the host may be changing once a thread runs.
  (void)LogTime({});
  // Without the thread the records are still printed when the buffer is full.
  (void)StartThread("GTraceFlusher", [this] { FlusherThread(); });
  atexit([] { GT.load()->Dump(); });
  pthread_atfork([] { GT.load()->gtSingleObj_.BeforeFork(); },
                 [] { GT.load()->gtSingleObj_.AfterFork(false); },
                 [] {
                   GT.load()->gtSingleObj_.AfterFork(true);
                   // The thread has another kernel id in the child, so the cached one is dropped.
                   t_threadId = 0;
                 });
  return err;
}

// The tracers of the thread's dispatcher instance, or the single one if the thread has no instance
// or its instance was not set up. The span is never empty.
std::span<GTraceSingleThread> GTrace::MyTracers() {
  if (thrCount_ > 1) {
    int instance = MyCpuQueue().instance;
    if (instance >= 0 && instance < kMaxInstances && GTArray_[instance]) {
      return {GTArray_[instance].get(), thrCount_};
    }
  }
  return {&gtSingleObj_, 1};
}

GTraceSingleThread* GTrace::GetMyGT() {
  std::span<GTraceSingleThread> mine = MyTracers();
  size_t queue = mine.size() > 1 ? MyCpuQueue().queue : 0;
  // A queue number without a tracer falls back to the first.
  return &mine[queue < mine.size() ? queue : 0];
}

void GTrace::SetMode(GTraceMode mode) {
  for (GTraceSingleThread& tracer : MyTracers()) tracer.SetMode(mode);
}

void GTrace::Dump() {
  for (GTraceSingleThread& tracer : MyTracers()) tracer.Dump();
}

void GTrace::SetFile(FILE* fp, bool changePerms) { GetMyGT()->SetFile(fp, changePerms); }

void GTrace::SetHeader(const GTraceSingleThread::Header& header) {
  for (GTraceSingleThread& tracer : MyTracers()) tracer.SetHeader(header);
}

void GTrace::SetTraceLevel(int module, int level, CallbackFunc cb, void* cbarg) {
  PrintError("SetTrace(%d, %d)", module, level);
  if (module < 0 || module >= static_cast<int>(Module::Total) || level < 0 ||
      level >= static_cast<int>(TraceLevel::Total)) {
    return cb(cbarg, -EINVAL);
  }
  if (level == static_cast<int>(TraceLevel::Debug)) GTraceSingleThread::debugTraceEnabled_ = true;
  trace::g_levels[module] = level;
  cb(cbarg, 0);
}

void GTrace::createFileClientShm() {
  shmid_ = shmget(IPC_PRIVATE, debuglevel_t::kSegmentSize, IPC_CREAT | IPC_EXCL | 0644);
  if (shmid_ < 0) {
    PrintError("%s(%d): Shmget failed for IPC_PRIVATE : errno %d \n", __func__, __LINE__, errno);
    return;
  }
  void* address = shmat(shmid_, nullptr, 0);
  if (address == reinterpret_cast<void*>(-1)) {
    PrintError("%s(%d): Could not attach to shared memory id %d,  errno %d\n", __func__, __LINE__,
               shmid_, errno);
  } else {
    debugShm_ = static_cast<debuglevel_t*>(address);
    // A new segment is all zeros, and 0 is a level. Without this, a tool that fills one slot and
    // sets isPut would set the other modules to 0 as well.
    for (auto& slot : debugShm_->setLevel) slot = debuglevel_t::kNoRequest;
    PublishLevels();
  }
  // Goes away with the last process that is attached. Until then a tool can still attach.
  shmctl(shmid_, IPC_RMID, nullptr);
}

void GTrace::PublishLevels() {
  for (int m = 0; m < debuglevel_t::kModules; m++) debugShm_->traceLevel[m] = trace::g_levels[m];
}

// Serves a tool that has set modifyDebug: with isPut its requests are applied first, without it
// the levels are only published. The flag is cleared last, so that a tool waiting for that finds
// the new levels.
void GTrace::ApplyLevelRequests() {
  if (!debugShm_ || !debugShm_->modifyDebug) return;
  if (debugShm_->isPut) {
    // The slot for all modules comes last and so overrides requests for single ones.
    for (int slot = 0; slot <= debuglevel_t::kAllModules; slot++) {
      int level = debugShm_->setLevel[slot];
      if (level < 0 || level > debuglevel_t::kDefaultLevel) continue;
      bool all = slot == debuglevel_t::kAllModules;
      for (int m = all ? 0 : slot; m <= (all ? debuglevel_t::kModules - 1 : slot); m++) {
        trace::g_levels[m] = level == debuglevel_t::kDefaultLevel
                                 ? static_cast<uint8_t>(ModuleInfo[m].defaultLevel)
                                 : level;
      }
      debugShm_->setLevel[slot] = debuglevel_t::kNoRequest;
    }
    debugShm_->isPut = 0;
  }
  PublishLevels();
  debugShm_->modifyDebug = 0;
}

void GTrace::PrintSoon() {
  // Only the first error since the flusher's last look costs a system call; later ones find the
  // flag set.
  if (printSoon_.exchange(1) == 0) Futex(&printSoon_, FUTEX_WAKE, 1);
}

void GTrace::FlusherThread() {
  constexpr int kSecondsBetweenDumps = 60, kErrorsAtOnce = 100;
  constexpr timespec kSecond = {.tv_sec = 1, .tv_nsec = 0};
  // Counts rounds, not seconds, as a wake-up cuts a round short. One round in 60, beginning with
  // the first, prints even without an error.
  for (int second = 0, errors = 0;; second = (second + 1) % kSecondsBetweenDumps) {
    ApplyLevelRequests();
    // Cleared before the Dump, so that an error arriving during it sets the flag again and gets
    // another round.
    const bool hasError = printSoon_.exchange(0) != 0;
    if (hasError || second == 0 || gtSingleObj_.WritesToStandardError()) Dump();
    // Rounds in a row that saw an error; from the 101st on, each pauses for 10 ms.
    errors = hasError ? errors + 1 : 0;
    // Many are printed together. Printing may even cause them, if the log lies on a broken mount.
    if (errors > kErrorsAtOnce) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // Sleeps only if the flag is still 0, so an error since the exchange above is not slept
    // through.
    Futex(&printSoon_, FUTEX_WAIT, 0, &kSecond);
  }
}

namespace {

// Thousands of threads may try to connect, each of them again and again.
bool WasJustTold(const std::string& line) {
  using Clock = std::chrono::steady_clock;
  static std::mutex mutex;
  static auto& told = *new std::map<std::string, Clock::time_point>;  // guarded by the mutex
  const Clock::time_point now = Clock::now();
  std::lock_guard lock(mutex);
  // Keeps the map to the lines of the last minute, and lets an older line be told again.
  std::erase_if(told,
                [=](const auto& last) { return now - last.second > std::chrono::minutes(1); });
  // A known line keeps its old time, so one that is repeated every second still gets through after
  // a minute.
  return !told.try_emplace(line, now).second;
}

}  // namespace

void TellUser(const std::string& line) {
  if (WasJustTold(line)) return;
  KTRACE(Client, Err, "%.*s", static_cast<int>(line.size()), line.data());  // whole, so formatted
  GTraceSingleThread& tracer = *GT.load()->GetMyGT();
  // The caller prints at once and does not wait for the flusher. If the log is standard error, the
  // line has its place there and is not written twice.
  tracer.Dump();
  if (!tracer.WritesToStandardError()) WriteLog(stderr, line + '\n');
}

int InitGT(GTrace* gt, const char* logFile, uint32_t maxstrlen) {
  static std::once_flag once;
  int err = 0;
  std::call_once(once, [&] {
    if (gt) {
      // The host's tracer is taken as it is, without set-up or header. The former one is not
      // deleted, since a thread may still be using it.
      GT = gt;
      return;
    }
    const char* path = getenv("KIVO_GTRACE_DEFAULT_PATH");
    if (path && *path) logFile = path;
    // 2 MiB of records, a log file of 1024 MiB, and one tracer for all threads.
    err = GT.load()->Initialize(2 << 20, GTraceMode::DEFAULT, true, logFile, 1024, 1, 0, maxstrlen);
    if (err) {
      PrintError("Failed to initialize trace buffer error: %s(%d)\n", STRERROR(err), err);
    }
    GTraceSingleThread::Header header;
    header.program = "fileclient";
    gettimeofday(&header.startTime, nullptr);
    GT.load()->SetHeader(header);
  });
  return err;
}

}  // namespace kivo::fs
