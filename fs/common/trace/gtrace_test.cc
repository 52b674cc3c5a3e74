/*
 * Drives the process-wide tracer, tracers of a test's own, the rotating file and the printing of
 * saved records with real files, pipes and child processes, and compares the text that comes out.
 * Tests that use GT first call Start() or InitGT(), which point it at a log in a fresh folder;
 * they then trace with KTRACE and read the file back. SavedTraceTest instead builds an image of
 * linked records in memory, saves it beside a list of formats, and has a separate tracer print the
 * two.
 */
#include "fs/common/trace/gtrace.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/shm.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <random>
#include <regex>
#include <set>
#include <sstream>
#include <thread>

#include "fs/common/trace/security_log.h"
#include "fs/common/trace/trace.h"
#include "fs/common/trace/trace_tables.h"
#include "fs/common/unique_fd.h"
#include "testing/clock/real_clock.h"
#include "testing/eventually.h"

namespace kivo::fs {
namespace {

// A file that can't be opened reads as an empty string, so a test can poll for a log that does not
// exist yet.
std::string Slurp(const std::filesystem::path& path) {
  std::ifstream in(path);
  return (std::stringstream() << in.rdbuf()).str();
}

// The newline that ends the text adds no further line, but an empty line in the middle counts:
// "a\n\nb\n" gives three.
std::vector<std::string> Lines(const std::string& text) {
  std::vector<std::string> lines;
  std::istringstream in(text);
  for (std::string line; std::getline(in, line);) lines.push_back(line);
  return lines;
}

// A folder for the test, and the process tracer writing to a file in it.
class TraceTest : public testing::Test {
 protected:
  TraceTest() {
    // An array and not a pointer to a literal, since mkdtemp writes the name it chose over the
    // X's.
    char name[] = "/tmp/trace_test.XXXXXX";
    dir_ = mkdtemp(name);
    log_ = dir_ / "log";
  }
  ~TraceTest() override { std::filesystem::remove_all(dir_); }

  // A failed ASSERT leaves this method but not the test that called it.
  void Start(GTraceMode mode, uint32_t size = 64 << 10) {
    ASSERT_EQ(GT.load()->Initialize(size, mode, false, log_.c_str(), 1, 1, 0, 64), 0);
  }

  // The lines printed so far.
  std::vector<std::string> Printed() {
    // Without the flush, lines could still sit in the stream's buffer. It does not bring out
    // records that are merely held in DEFAULT mode; those need a Dump(), a FATAL record or another
    // mode.
    GT.load()->GetMyGT()->FlushOutput();
    return Lines(Slurp(log_));
  }

  std::filesystem::path dir_, log_;
};

TEST_F(TraceTest, LinesReadAsPrintfWould) {
  Start(GTraceMode::CONTINUOUS);
  // A long string is cut to 60 characters and three dots where it is the sole argument, but comes
  // out whole in the "%s %d %s" case.
  std::string fields(70, 'x'), cut = std::string(60, 'x') + "...";
  double ratio = 0.5;
  KTRACE(Client, Err, "plain");
  KTRACE(Client, Err, "%s:%lu %lu", "abc", 5UL, 6UL);
  KTRACE(Client, Err, "%d %s", -7, "x");
  KTRACE(Client, Err, "%u %#x %c %lld%%", 7U, 255, 'y', -1LL);
  KTRACE(Client, Err, "%s", fields.c_str());
  // getenv returns null for the unset variable, which must print as "(nil)" and not crash.
  KTRACE(Client, Err, "%s %s", "one", getenv("NO_SUCH_VARIABLE"));
  // No binary form has these.
  KTRACE(Client, Err, "%s %d %s", "one", 2, fields.c_str());
  KTRACE(Client, Err, "%.*s %g", 2, "abcd", ratio);
  KTRACE(Client, Err, "100%%");
  // The number of the statement right above, which the prefix check expects in the last line;
  // nothing may come between the two.
  int line = __LINE__ - 1;

  std::vector<std::string> lines = Printed();
  const std::string messages[] = {"plain",     "abc:5 6",         "-7 x",   "7 0xff y -1%", cut,
                                  "one (nil)", "one 2 " + fields, "ab 0.5", "100%"};
  // Ends the test on a wrong count, so that the loop can't index past the messages.
  ASSERT_EQ(lines.size(), std::size(messages));
  for (size_t i = 0; i < lines.size(); i++) {
    EXPECT_TRUE(lines[i].ends_with(" " + messages[i])) << lines[i];
  }
  std::regex prefix(
      "\\d{4}-\\d\\d-\\d\\d \\d\\d:\\d\\d:\\d\\d,\\d{4} ERROR Client "
      "fs/common/trace/gtrace_test.cc:" +
      std::to_string(line) + " Thread: " + std::to_string(GetMyThreadId()) + " .*");
  EXPECT_TRUE(std::regex_match(lines.back(), prefix)) << lines.back();
}

TEST_F(TraceTest, ModulesKeepUpToTheirLevel) {
  Start(GTraceMode::CONTINUOUS);
  // Counts how often an argument is evaluated: a statement whose level is off must not even
  // compute its arguments.
  int evaluated = 0;
  auto count = [&] { return ++evaluated; };
  auto all = [&] {
    KTRACE(Client, Fatal, "%d", count());
    KTRACE(Client, Err, "%d", count());
    KTRACE(Client, Warn, "%d", count());
    KTRACE(Client, Info, "%d", count());
    KTRACE(Client, Debug, "%d", count());
  };
  all();
  EXPECT_EQ(evaluated, 2) << "a client module starts at ERROR";

  // Levels run from 0 to 4, and modules -1 and 117 are both out of range. Slot 56 is Client, so
  // the last change opens all five statements above.
  struct {
    int module, level, result;
  } changes[] = {
      {-1, 3, -EINVAL}, {117, 3, -EINVAL}, {5, 5, -EINVAL}, {5, -1, -EINVAL}, {56, 4, 0}};
  for (auto [module, level, result] : changes) {
    // Starts at a value that is no expected result, so a callback that is not called fails the
    // check too.
    int got = 1;
    GTrace::SetTraceLevel(
        module, level, [](void* arg, int err) { *static_cast<int*>(arg) = err; }, &got);
    EXPECT_EQ(got, result) << module << " " << level;
  }
  EXPECT_EQ(GTraceSingleThread::GetModuleLevel(56), 4);
  EXPECT_EQ(GTraceSingleThread::GetModuleLevel(117), 0);
  EXPECT_TRUE(GTraceSingleThread::debugTraceEnabled_);
  all();
  // The second round evaluates all five: 2 + 5 = 7, and as many lines are printed.
  EXPECT_EQ(evaluated, 7);
  EXPECT_EQ(Printed().size(), 7u);
}

TEST_F(TraceTest, RecordsWaitUntilTheyArePrintedOut) {
  Start(GTraceMode::DEFAULT);
  KTRACE(Client, Err, "one");
  EXPECT_EQ(Printed().size(), 0u);
  KTRACE(Client, Fatal, "two");
  EXPECT_EQ(Printed().size(), 2u) << "a FATAL record brings all";
  GT.load()->GetMyGT()->Gtrace("a message");
  GT.load()->Dump();
  EXPECT_TRUE(Printed().back().ends_with(" INFO Global Total:0 a message")) << Printed().back();

  KTRACE(Client, Err, "three");
  char text[256];
  // When the text fits, the length leaves out the terminating zero. When it does not, as with 10
  // bytes below, the result is the whole room: nine characters and the zero.
  size_t length = GT.load()->GetMyGT()->Print(text, sizeof text);
  EXPECT_TRUE(std::string(text, length).ends_with(" three\n"));
  EXPECT_EQ(GT.load()->GetMyGT()->Print(text, 10), 10u);
  EXPECT_EQ(text[9], '\0');

  EXPECT_EQ(GT.load()->GetMyGT()->Resize(1023), EINVAL);
  EXPECT_EQ(GT.load()->GetMyGT()->Resize(1024), 0);
  EXPECT_EQ(Printed().size(), 5u) << "the third record and the message";
  for (int i = 0; i < 1000; i++) KTRACE(Client, Err, "%d", i);
  // Leaving DEFAULT mode must not lose what was held: 5 earlier lines and the 1000 records make
  // 1005.
  GT.load()->SetMode(GTraceMode::CONTINUOUS_SHORT);
  EXPECT_EQ(Printed().size(), 1005u);
  KTRACE(Client, Err, "short");
  GT.load()->GetMyGT()->Gtrace("a finished message");
  // Short lines keep the time and the source position but drop the date, level, module and thread.
  // A message from Gtrace() gets no prefix at all in this mode.
  std::vector<std::string> lines = Printed();
  EXPECT_TRUE(std::regex_match(
      lines[1005], std::regex("\\d\\d:\\d\\d:\\d\\d fs/common/trace/gtrace_test.cc:\\d+ short")));
  EXPECT_EQ(lines[1006], "a finished message");
}

TEST_F(TraceTest, NobodyWaitsForAStandardErrorThatNobodyReads) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  // Keeps the real standard error, which the last line of the test puts back for the tests that
  // follow.
  const UniqueFd before(dup(STDERR_FILENO));
  dup2(ends[1], STDERR_FILENO);
  // Standard error is now the one write end. The read end stays open but is not read, so the pipe
  // fills up, and a writer that blocked would hang the test here.
  close(ends[1]);
  GTraceSingleThread tracer;
  EXPECT_EQ(tracer.Initialize(1 << 20, GTraceMode::DEFAULT, nullptr, 1, 64), 0);
  const auto print = [&] {
    for (int i = 0; i < 2000; i++) tracer.Gtrace(0, 1, 0, 0, 0, "line %d of more than fit", i);
    tracer.Dump();
    SecurityLog(0, "%9000s\n", "more than a pipe takes when it is full");
  };
  print();
  // From now on a write to the pipe raises SIGPIPE, whose default action ends the process; the
  // second round has to survive that.
  close(ends[0]);
  print();  // with SIGPIPE as it is at first
  dup2(before.get(), STDERR_FILENO);
}

TEST_F(TraceTest, ManyThreadsLoseNothing) {
  // A buffer much smaller than the default, so that 8000 records have to pass through it many
  // times over.
  Start(GTraceMode::DEFAULT, 4096);
  constexpr int kThreads = 4, kEach = 2000;
  {
    std::vector<std::jthread> threads;
    for (int t = 0; t < kThreads; t++) {
      threads.emplace_back([t] {
        for (int i = 0; i < kEach; i++) KTRACE(Client, Err, "<%d %d %s>", t, i, "end");
      });
    }
    // Switches modes and dumps while the threads trace, to catch records lost between the two ways
    // of printing.
    for (int i = 0; i < 20; i++) {
      GT.load()->SetMode(i % 2 ? GTraceMode::DEFAULT : GTraceMode::CONTINUOUS);
      GT.load()->Dump();
    }
  }
  // The block above has joined the threads, so this dump finds each record complete.
  GT.load()->SetMode(GTraceMode::DEFAULT);
  GT.load()->Dump();
  // One set for each thread. The texts of a thread differ in their number, so 2000 entries mean
  // that none was lost.
  std::vector<std::set<std::string>> seen(kThreads);
  for (const std::string& line : Printed()) {
    size_t begin = line.find('<');
    // Must come before the digit after '<' is used as an index; that digit is a single one because
    // there are four threads.
    ASSERT_TRUE(begin != line.npos && line.ends_with(" end>")) << line;
    seen[line[begin + 1] - '0'].insert(line.substr(begin));
  }
  for (const auto& lines : seen) EXPECT_EQ(lines.size(), size_t{kEach});
}

TEST_F(TraceTest, AFullLogRotates) {
  // Stands for an earlier rotation. It is expected to move on to ".2" and, since just one rotation
  // is due, no further.
  std::ofstream(log_.string() + ".1") << "older";
  Start(GTraceMode::DEFAULT);
  GTraceSingleThread::Header header;
  header.program = "fileclient";
  // The address has its first part in the highest byte: 10 << 24 | 1 is 0x0a000001, printed as
  // 10.0.0.1.
  header.ip = 10 << 24 | 1;
  GT.load()->SetHeader(header);
  std::string longText(200, 'x');
  for (int i = 0; i < 10000; i++) KTRACE(Client, Err, "%d %d %s", i, i, longText.c_str());
  GT.load()->Dump();

  EXPECT_EQ(Slurp(log_.string() + ".2"), "older");
  // RotatingFile looks at the size after every 64 KiB or so, not at each line, so a full file goes
  // somewhat beyond 1 MiB, here by less than 200 KiB.
  size_t full = std::filesystem::file_size(log_.string() + ".1");
  EXPECT_GE(full, 1u << 20);
  EXPECT_LT(full, (1u << 20) + (200u << 10));
  std::vector<std::string> lines = Printed();
  EXPECT_NE(lines[0].find(" Program: fileclient on Host: NULL IP: 10.0.0.1, Port: 0, PID: 0"),
            std::string::npos)
      << lines[0];
  // The new file begins with the header line, which is no record and is taken off; the two files
  // together must hold all 10000.
  EXPECT_EQ(lines.size() - 1 + Lines(Slurp(log_.string() + ".1")).size(), 10000u);
  struct stat status;
  ASSERT_EQ(stat(log_.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST_F(TraceTest, ARemovedLogIsBegunAnew) {
  Start(GTraceMode::DEFAULT);
  KTRACE(Client, Fatal, "before");
  // The open stream still leads to the removed file. RotateIfFull() notices that the path is gone
  // and opens a new one.
  std::filesystem::remove(log_);
  KTRACE(Client, Fatal, "after");
  ASSERT_TRUE(std::filesystem::exists(log_));
  EXPECT_TRUE(Printed().back().ends_with(" after"));

  // One that is moved is kept where no other can be begun.
  const std::filesystem::path moved = dir_ / "moved";
  std::filesystem::rename(log_, moved);
  // A directory in the log's place can't be opened for writing, so the stream that leads to the
  // moved file is taken up again.
  std::filesystem::create_directory(log_);
  KTRACE(Client, Fatal, "at last");
  GT.load()->GetMyGT()->FlushOutput();
  EXPECT_TRUE(Lines(Slurp(moved)).back().ends_with(" at last"));
}

TEST_F(TraceTest, AForkedChildTracesForItself) {
  setenv("KIVO_GTRACE_DEFAULT_PATH", log_.c_str(), 1);
  ASSERT_EQ(InitGT(nullptr, nullptr, 64), 0);
  std::atomic<bool> stop = false;
  // Keeps tracing during the forks, so that a child may be born while another thread is in the
  // middle of a record.
  std::jthread other([&] {
    while (!stop) KTRACE(Client, Err, "other");
  });
  // Traced once before the forks. A child that printed records it inherited would make this line
  // appear again.
  KTRACE(Client, Err, "parent");
  for (int i = 0; i < 5; i++) {
    pid_t child = fork();
    if (child == 0) {
      // In the first thread of a process the thread id equals the process id, so the difference is
      // 0, unless the child still used an id remembered from its parent.
      KTRACE(Client, Err, "child %ld", GetMyThreadId() - getpid());
      // _exit runs no destructors or exit handlers, so the child has to print its records itself.
      GT.load()->Dump();
      _exit(0);
    }
    int status;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    ASSERT_EQ(status, 0);
  }
  // Must precede the join, as the thread runs until it sees this.
  stop = true;
  other.join();
  GT.load()->Dump();
  int parents = 0, children = 0;
  for (const std::string& line : Printed()) {
    parents += line.ends_with(" parent");
    children += line.ends_with(" child 0");
  }
  EXPECT_EQ(parents, 1);
  EXPECT_EQ(children, 5);
}

TEST_F(TraceTest, ALogThatIsNoFileKeepsItsRights) {  // such as /dev/null
  ASSERT_EQ(mkfifo(log_.c_str(), 0600), 0);
  // The umask may have taken rights away from what mkfifo was given; chmod sets them exactly.
  ASSERT_EQ(chmod(log_.c_str(), 0666), 0);
  // Opening a pipe for writing without blocking fails while it has no reader. The reader itself
  // opens at once thanks to O_NONBLOCK.
  const UniqueFd reader(open(log_.c_str(), O_RDONLY | O_NONBLOCK));
  RotatingFile file;
  ASSERT_EQ(file.Open(log_, 1), 0);
  struct stat status;
  ASSERT_EQ(stat(log_.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0666u);
}

TEST_F(TraceTest, RotatingFileCountsItsFiles) {
  // Up to 10240 MiB there are five files: 1024 / 5 = 204 each. Above that the number grows and the
  // size stays: 20480 / 2048 = 10 files. A total of 4 or 0 would give 0 MiB each and is raised to
  // 1.
  struct {
    uint32_t total, files, each;
  } cases[] = {{1024, 5, 204}, {20480, 10, 2048}, {12288, 6, 2048}, {4, 5, 1}, {0, 5, 1}};
  for (const auto& c : cases) {
    RotatingFile file;
    ASSERT_EQ(file.Open(log_, c.total), 0);
    EXPECT_EQ(file.maxFiles(), c.files) << c.total;
    EXPECT_EQ(file.maxMiBPerFile(), c.each) << c.total;
  }
  RotatingFile file;
  EXPECT_EQ(file.Open(dir_ / "no/such/folder", 1), EINVAL);
  ASSERT_EQ(mkfifo((dir_ / "unread").c_str(), 0600), 0);
  // A pipe without a reader is refused at once; a blocking open would wait here for good.
  EXPECT_EQ(file.Open(dir_ / "unread", 1), EINVAL);
  file.Write("");  // goes to standard error
  file.Flush();
}

TEST_F(TraceTest, AnErrorIsPrintedBeforeACrashCouldLoseIt) {
  setenv("KIVO_GTRACE_DEFAULT_PATH", log_.c_str(), 1);
  ASSERT_EQ(InitGT(nullptr, nullptr, 64), 0);
  const auto start = RealClock::now();
  for (const char* error : {"first", "second", "third"}) {
    KTRACE(Client, Err, "%s", error);
    // Reads the file directly, since Printed() would flush and hide a tracer that does not do so
    // itself. Waiting for each error before the next makes every one arrive on its own.
    ASSERT_TRUE(Eventually([&] { return Slurp(log_).ends_with(std::string(error) + '\n'); }));
  }
  EXPECT_LT(RealClock::now() - start, std::chrono::seconds(50)) << "it waited for the next minute";
}

TEST_F(TraceTest, AToolChangesLevelsThroughTheSegment) {
  setenv("KIVO_GTRACE_DEFAULT_PATH", log_.c_str(), 1);
  ASSERT_EQ(InitGT(nullptr, nullptr, 64), 0);
  // Attaches the tracer's segment a second time, as another process would, so both sides see the
  // same memory.
  auto* tool = static_cast<debuglevel_t*>(shmat(GT.load()->get_shmid(), nullptr, 0));
  // shmat reports failure as -1, not as null.
  ASSERT_NE(tool, reinterpret_cast<void*>(-1));
  constexpr int client = static_cast<int>(Module::Client);
  EXPECT_EQ(tool->traceLevel[client], 1);
  // -1 in a slot means that no change is asked for.
  EXPECT_EQ(tool->setLevel[client], -1);
  // Plays the tool: it fills in the level, raises both flags and has the tracer apply it. The
  // cleared flags are the answer that the request was handled.
  auto request = [&](int slot, int level) {
    tool->setLevel[slot] = level;
    tool->isPut = 1;
    tool->modifyDebug = 1;
    GT.load()->ApplyLevelRequests();
    EXPECT_EQ(tool->modifyDebug, 0);
    EXPECT_EQ(tool->isPut, 0);
  };
  request(client, 3);
  EXPECT_TRUE(trace::Enabled(Module::Client, TraceLevel::Info));
  EXPECT_EQ(tool->traceLevel[client], 3);
  EXPECT_EQ(tool->setLevel[client], -1);
  request(client, 9);
  EXPECT_EQ(tool->traceLevel[client], 3) << "no such level";
  // A refused level stays in its slot, while an accepted one is reset to -1.
  EXPECT_EQ(tool->setLevel[client], 9);
  tool->setLevel[client] = 0;
  // Client asks for 0 in its own slot and the slot for all asks for the defaults; were the order
  // reversed, Client would end at 0.
  request(debuglevel_t::kAllModules, debuglevel_t::kDefaultLevel);
  EXPECT_EQ(tool->traceLevel[client], 1) << "the request for all comes last";
  shmdt(tool);
}

// The records of a process, as a tool finds them in files.
class SavedTraceTest : public TraceTest {
 protected:
  // Appends one record, linked by offsets into the image: with two of 120 bytes, the second has
  // prevEntry 0 and nextEntry 240. The address is a mere key to look up in the list of formats and
  // is not followed. The attribute counts from 3 because `this` is the first argument.
  [[gnu::format(printf, 3, 4)]] void Add(uintptr_t address, const char* format, ...) {
    trace::Record record;
    va_list args;
    va_start(args, format);
    trace::Encode(&record, 64, format, args);
    va_end(args);
    record.head.module = static_cast<uint8_t>(Module::Client);
    record.head.fmt = reinterpret_cast<const char*>(address);
    record.head.prevEntry = prev_;
    prev_ = image_.size();
    record.head.nextEntry = prev_ + record.head.size();
    image_.append(reinterpret_cast<const char*>(&record), record.head.size());
  }

  // Prints the saved records as a tool would.
  int Print(const std::string& formats, std::string* text) {
    // The temporary stream closes at the end of the statement, so the file is complete before the
    // tracer reads it.
    std::ofstream(dir_ / "image", std::ios::binary) << image_;
    std::ofstream(dir_ / "formats") << formats;
    // Every path below must reach GetCapturedStdout(), since gtest allows one capture at a time.
    testing::internal::CaptureStdout();
    GTraceSingleThread tracer;
    int err =
        tracer.SetBuffer((dir_ / "image").c_str(), used_ ? used_ : image_.size(), image_.size());
    if (!err) err = tracer.Dump((dir_ / "formats").c_str(), Lines(formats).size());
    *text = testing::internal::GetCapturedStdout();
    return err;
  }

  std::string image_;
  // The offset of the record added last.
  uint32_t prev_ = 0;
  // How many bytes the tool is told are in use; 0 stands for the real size of the image.
  uint32_t used_ = 0;
};

TEST_F(SavedTraceTest, RecordsHaveTheStoredForm) {
  Add(0x1000, "%s %s %d %d", "ab", "cd", 1, 2);
  // 48 bytes of head, two strings of 64 and two numbers of 8: the strings begin at 48 and 112, the
  // numbers at 176 and 184, and the end is 192.
  ASSERT_EQ(image_.size(), 192u);
  EXPECT_EQ(image_[2], 18);
  EXPECT_EQ(image_[3], 25);
  EXPECT_EQ(image_.substr(48, 3), std::string("ab\0", 3));
  EXPECT_EQ(image_.substr(112, 3), std::string("cd\0", 3));
  EXPECT_EQ(image_[176], 1);
  EXPECT_EQ(image_[184], 2);
}

TEST_F(SavedTraceTest, PrintsWithTheFormatsOfAFile) {
  Add(0x1000, "%lu %s", 7UL, "seven");
  Add(0x2000, "plain");
  std::string text;
  // The formats may come in another order than the records, with empty lines between. The text
  // follows the file's format, hence the added "is".
  ASSERT_EQ(Print("0x2000 plain\n\n0x1000 %lu is %s\n", &text), 0);
  std::vector<std::string> lines = Lines(text);
  ASSERT_EQ(lines.size(), 2u) << text;
  EXPECT_TRUE(lines[0].ends_with(" 7 is seven"));
  EXPECT_TRUE(lines[1].ends_with(" plain"));

  // A record without a format is reported and skipped, and is no error.
  ASSERT_EQ(Print("0x2000 plain\n", &text), 0);
  EXPECT_EQ(text,
            "No fmt string found for 0x1000\n"
            "-------- Format String Dump --------\n0x2000 plain\n");

  // The record holds a number and a string. These formats ask for more, for other types, for a
  // huge width or for %n, which would write to memory, so they must be refused before printf sees
  // them.
  for (const char* hostile : {"%s %s", "%lu %n", "%lu %s %s", "%f", "%lu %.9s", "%hl%n", "%1 %n",
                              "%2147483647d", "%lllu", "%lc", "%5%"}) {
    ASSERT_EQ(Print("0x1000 " + std::string(hostile) + "\n0x2000 plain\n", &text), 0);
    EXPECT_NE(text.find("does not fit"), std::string::npos) << hostile;
  }
}

TEST_F(SavedTraceTest, TellsWhatIsBroken) {
  for (int i = 0; i < 10; i++) Add(0x1000, "%s %d", "text", i);
  const std::string good = image_;
  std::string text;
  // Claims one byte more than the ten records of 120 bytes have.
  used_ = image_.size() + 1;
  EXPECT_EQ(Print("0x1000 %s %d\n", &text), EINVAL);
  EXPECT_NE(text.find("Failed to read 1201 bytes. instead read 1200 bytes"), std::string::npos)
      << text;
  used_ = 0;
  image_[8] = 1;  // the first record's end
  EXPECT_EQ(Print("0x1000 %s %d\n", &text), EINVAL);
  EXPECT_NE(text.find("Broken record at offset 0"), std::string::npos) << text;

  // The fixed seed gives the same damage in each run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int i = 0; i < 100; i++) {
    // Each round starts from the intact image, so damage does not add up beyond five bytes.
    image_ = good;
    for (int flips = 0; flips < 5; flips++) image_[random() % image_.size()] = random();
    (void)Print("0x1000 %s %d\n", &text);  // whatever it prints, it stays in bounds
  }
}

TEST(TraceTables, IdsPrintAsTheirModulesShowThem) {
  // The two kinds of id are laid out differently: Yorm has the address in the low 32 bits and the
  // port above it, NFS has the address in the high 32 bits.
  struct {
    PrintIDFunc print;
    uint64_t id;
    std::string text;
  } cases[] = {
      {FCPrintID, ~0ULL, "Thread: -1 "},
      {YormPrintID, 0, ""},
      {YormPrintID, 1ULL << 62 | 5660ULL << 32 | 10 << 24 | 1, "10.0.0.1:5660 "},
      {NFSPrintID, 0, "0.0.0.0:0 "},
      {NFSPrintID, 0x0a00000100000010, "10.0.0.1:0x10 "},
  };
  for (const auto& c : cases) {
    char text[64] = "";
    EXPECT_EQ(c.print(text, sizeof text, c.id), static_cast<int>(c.text.size()));
    EXPECT_EQ(text, c.text);
  }
  EXPECT_STREQ(ModuleInfo[56].name, "Client");
  EXPECT_EQ(ModuleInfo[103].defaultLevel, TraceLevel::Info);
  // A path that is not in the table falls back to the entry named "Total".
  EXPECT_STREQ(FileIdInfo(TraceFileId("/nowhere.cc")), "Total");
}

TEST(DumpPrintableString, EscapesWhatDoesNotPrint) {
  // The room includes the terminating zero, and an escape is written whole or not at all: "a",
  // four characters and the zero need 6, so with 5 just "a" remains. The backslash is escaped too,
  // which keeps the output unambiguous.
  struct {
    StringRef bytes;
    size_t room;
    const char* text;
  } cases[] = {
      {"a\\\x01z b", 64, "a\\x5c\\x01z b"},
      {"a\\\x01z", 4, "a"},
      {"a\\\x01z", 5, "a"},
      {"a\\\x01z", 6, "a\\x5c"},
      {"", 16, "(nil)"},
      {"abc", 1, ""},
      {"\xff\t", 64, "\\xff\\x09"},
  };
  for (const auto& c : cases) {
    char text[64];
    EXPECT_STREQ(DumpPrintableString(c.bytes, text, c.room), c.text);
  }
}

}  // namespace
}  // namespace kivo::fs
