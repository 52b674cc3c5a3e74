/*
 * Runs ReadFile and ReplaceFile against a real directory and checks contents, mode, links in the
 * way, racing threads and the errno values of failures. The fixture is built anew for each test:
 * it makes the directory and removes it with all that is inside. So a test can count the
 * directory's entries to show that a replacement left no temporary file behind.
 */
#include "fs/common/files.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <thread>
#include <vector>

namespace kivo::fs {

class Files : public testing::Test {
 protected:
  Files() { std::filesystem::create_directories(dir_); }
  ~Files() override { std::filesystem::remove_all(dir_); }

  std::string Read(const std::string& path) {
    std::string content;
    return ReadFile(path, &content) ? "(error)" : content;
  }

  // The process id keeps runs that overlap out of each other's directory.
  std::string dir_ = testing::TempDir() + "files_test." + std::to_string(getpid());
  std::string path_ = dir_ + "/file";
};

TEST_F(Files, ReplacedWholeForTheOwnerOnly) {
  std::string large(100000, 'x');
  ASSERT_EQ(ReplaceFile(path_, "old"), 0);
  ASSERT_EQ(ReplaceFile(path_, large), 0);
  struct stat status;
  std::string content;
  ASSERT_EQ(ReadFile(path_, &content, &status), 0);
  EXPECT_EQ(content, large);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  // A temporary file left by either replacement would raise the count to 2.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir_), {}), 1);
}

TEST_F(Files, ReplacingNeverWritesThroughALink) {
  std::string victim = dir_ + "/victim";
  // The name that the replacement is expected to give its temporary file: the path and the id of
  // the calling thread. The link planted there tests something only while the two names agree.
  std::string temporary = path_ + "." + std::to_string(gettid());
  ASSERT_EQ(ReplaceFile(victim, "precious"), 0);
  std::filesystem::create_symlink(victim, temporary);
  std::filesystem::create_symlink(victim, path_);
  ASSERT_EQ(ReplaceFile(path_, "new"), 0);
  EXPECT_EQ(Read(victim), "precious");
  EXPECT_EQ(Read(path_), "new");
  EXPECT_FALSE(std::filesystem::is_symlink(path_));
}

TEST_F(Files, ThreadsReplaceOneAnothersFilesWhole) {
  // A jthread joins when it is destroyed, so the writers are done before the fixture removes the
  // directory, even if an assertion leaves the loop early.
  std::vector<std::jthread> threads;
  for (char c : {'a', 'b', 'c', 'd'}) {
    threads.emplace_back([this, c] {
      for (int i = 0; i < 30; i++) EXPECT_EQ(ReplaceFile(path_, std::string(50000, c)), 0);
    });
  }
  std::string content;
  for (int i = 0; i < 100; i++) {
    // There is no file until the first replacement is complete.
    if (ReadFile(path_, &content) != 0) continue;
    ASSERT_EQ(content.size(), 50000u);
    // One letter throughout means that no two writers' bytes were mixed.
    ASSERT_EQ(content.find_first_not_of(content[0]), std::string::npos);
  }
}

TEST_F(Files, FailuresKeepTheOldFile) {
  EXPECT_EQ(ReplaceFile("/dev/full/x", "new"), ENOTDIR);
  EXPECT_EQ(ReplaceFile(dir_ + "/none/file", "new"), ENOENT);
  std::string content;
  EXPECT_EQ(ReadFile(path_, &content), ENOENT);
  EXPECT_EQ(ReadFile(dir_, &content), EISDIR);
  // The device never ends, so only the limit on the size can stop this read.
  EXPECT_EQ(ReadFile("/dev/zero", &content), EFBIG);
  ASSERT_EQ(mkfifo((dir_ + "/pipe").c_str(), 0600), 0);
  // Nobody has the pipe open for writing, so an ordinary blocking open would hang here.
  EXPECT_EQ(ReadFile(dir_ + "/pipe", &content), 0);  // at once
  // The count below must see the directory at `path_` and nothing else.
  std::filesystem::remove(dir_ + "/pipe");

  // A directory in the file's place: the rename fails, and nothing is left behind.
  std::filesystem::create_directories(path_ + "/inside");
  EXPECT_NE(ReplaceFile(path_, "new"), 0);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir_), {}), 1);
}

}  // namespace kivo::fs
