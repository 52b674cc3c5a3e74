/*
 * Puts pipes and pseudo-terminals in the place of the process's standard error, and checks that
 * printing there neither ends nor blocks the host and that lines arrive whole. The opening helpers
 * return the reading end, so a test chooses by that descriptor's use and lifetime whether somebody
 * reads, nobody does or the reader has left. The fixture puts the first standard error back after
 * each test.
 */
#include "fs/common/trace/standard_error.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "fs/common/trace/rotating_file.h"
#include "fs/common/unique_fd.h"

namespace kivo::fs {
namespace {

class StandardError : public testing::Test {
 protected:
  ~StandardError() override { dup2(before_.get(), STDERR_FILENO); }

  // Each makes it standard error, and returns the end to read from.
  static UniqueFd OpenPipe() {
    int ends[2];
    EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
    // Closed on return, which leaves standard error as the writing end here: replacing that later
    // gives the reader its end of file.
    const UniqueFd writer(ends[1]);
    EXPECT_EQ(dup2(writer.get(), STDERR_FILENO), STDERR_FILENO);
    return UniqueFd(ends[0]);
  }
  static UniqueFd OpenTerminal() {
    UniqueFd reader(posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC));
    EXPECT_EQ(grantpt(reader.get()) | unlockpt(reader.get()), 0);
    const UniqueFd terminal(open(ptsname(reader.get()), O_RDWR | O_NOCTTY | O_CLOEXEC));
    EXPECT_EQ(dup2(terminal.get(), STDERR_FILENO), STDERR_FILENO);
    return reader;
  }

  // Until all writers have closed it.
  static std::string ReadAll(const UniqueFd& end) {
    std::string text;
    char some[1000];
    // A pipe without writers ends with 0, a terminal with an error; both stop the loop.
    for (ssize_t got; (got = read(end.get(), some, sizeof some)) > 0;) text.append(some, got);
    return text;
  }

  static size_t Count(const std::string& text, const std::string& part) {
    size_t count = 0;
    for (size_t at = 0; (at = text.find(part, at)) != text.npos; at += part.size()) ++count;
    return count;
  }

  // Eight threads print a hundred lines each.
  static void PrintMuch() {
    // Going out of scope joins the threads, so the 800 prints have returned when PrintMuch() does.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; i++) {
      threads.emplace_back([] {
        for (int line = 0; line < 100; line++) PrintError("%s\n", Line().c_str());
      });
    }
  }
  // With its line break 901 bytes, short enough for a pipe to take in one piece; 800 of them are
  // far more than it holds by default.
  static std::string Line() { return std::string(900, 'x'); }

 private:
  const UniqueFd before_{dup(STDERR_FILENO)};
};

// With SIGPIPE as it is at first.
TEST_F(StandardError, EndsNoHostWhoseReaderLeaves) {
  for (int round = 0; round < 50; round += 5) {
    // Declared before the pipe's end and so destroyed after it: the reader leaves while the
    // threads may still print, and the join comes last.
    std::jthread printing;
    const UniqueFd end = OpenPipe();
    printing = std::jthread(PrintMuch);
    char some[1000];
    for (int i = 0; i < round; i++) EXPECT_GT(read(end.get(), some, sizeof some), 0);
  }
}

// The host may keep the stream's lock.
TEST_F(StandardError, AllLinesArriveWholeWhileTheHostPrints) {
  for (const auto open : {OpenPipe, OpenTerminal}) {
    const UniqueFd end = open();
    std::string text;
    std::jthread reader([&] { text = ReadAll(end); });
    std::atomic<bool> isDone = false;
    std::jthread library([&] {
      PrintMuch();
      isDone = true;
    });
    // Library code that took this lock would wait for ever, since it is released after isDone.
    flockfile(stderr);
    while (!isDone) fputs("host\n", stderr);
    funlockfile(stderr);
    // Takes the last writing end away, without which the join below would not return.
    const UniqueFd other = OpenPipe();
    reader.join();
    EXPECT_EQ(Count(text, Line() + (open == OpenPipe ? "\n" : "\r\n")), 800u);
  }
}

// A terminal is ready as soon as it has room for one byte, and then blocks who writes more.
TEST_F(StandardError, OneThatNobodyReadsHoldsUpNeitherPrintsNorForks) {
  for (const auto open : {OpenPipe, OpenTerminal}) {
    const UniqueFd unread = open();
    PrintMuch();
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) {
      dup2(ends[1], STDERR_FILENO);
      // Knows from its parent that the old file was stuck, but finds another one, so it waits for
      // the write before _exit().
      PrintError("last words");
      _exit(0);
    }
    close(ends[1]);
    EXPECT_EQ(ReadAll(UniqueFd(ends[0])), "last words");
    waitpid(child, nullptr, 0);

    // The host may print to another file from now on.
    const UniqueFd end = OpenPipe();
    PrintError("here");
    char text[20];
    EXPECT_EQ(read(end.get(), text, sizeof text), 4);
  }
}

TEST_F(StandardError, ALogOnATerminalThatNobodyReadsHoldsUpNobody) {
  const UniqueFd unread = OpenTerminal();
  RotatingFile log;
  ASSERT_EQ(log.Open("/dev/stderr", 1), 0);
  for (int i = 0; i < 800; i++) log.Write(Line() + '\n');
  // The flag belongs to the open file, which the host may share, not to one descriptor.
  EXPECT_EQ(fcntl(STDERR_FILENO, F_GETFL) & O_NONBLOCK, 0);
}

}  // namespace
}  // namespace kivo::fs
