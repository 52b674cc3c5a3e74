#include "fs/common/trace/rotating_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>

#include "fs/common/trace/security_log.h"
#include "fs/common/trace/standard_error.h"
#include "fs/common/unique_fd.h"

namespace kivo::fs {
namespace {

// Other processes may write to the same file, so its size is asked for, but not for every line.
constexpr size_t kCheckEvery = 64 << 10;

}  // namespace

int ShiftLogFiles(const std::string& path, int files) {
  auto older = [&](int i) { return path + "." + std::to_string(i); };
  for (int i = files - 2; i > 0; i--) rename(older(i).c_str(), older(i + 1).c_str());
  return rename(path.c_str(), older(1).c_str()) == 0 ? 0 : errno;
}

int RotatingFile::Open(const std::string& path, uint32_t totalMiB) {
  std::error_code err;
  path_ = std::filesystem::absolute(path, err);  // the host may change its directory
  maxFiles_ = totalMiB <= 10240 ? 5 : totalMiB / 2048;
  maxMiBPerFile_ = std::max(totalMiB / maxFiles_, 1U);
  unchecked_ = kCheckEvery;
  return OpenFile() ? 0 : EINVAL;
}

bool RotatingFile::OpenFile() {
  struct stat status;
  isDevice_ = stat(path_.c_str(), &status) == 0 && !S_ISREG(status.st_mode);
  isOurs_ = !isDevice_ && !path_.starts_with("/dev/");
  // Also /dev/stdout is opened anew, so that the host's own descriptor goes on blocking.
  const int flags = O_WRONLY | O_CREAT | O_APPEND | O_NOCTTY | O_CLOEXEC;
  UniqueFd fd(open(path_.c_str(), isDevice_ ? flags | O_NONBLOCK : flags, 0600));
  file_.reset(fd ? fdopen(fd.get(), "a") : nullptr);
  if (!file_) {
    SecurityLog(0, "ERROR(%s) Failed to create log file %s for trace buffer\n", strerror(errno),
                path_.c_str());
    return false;
  }
  const int opened = fd.Release();
  // The file may be older than this rule.
  if (isOurs_ && fchmod(opened, 0600) != 0) {
    SecurityLog(0, "Failed to set permissions to file %s, err %s %d\n", path_.c_str(),
                strerror(errno), errno);
  }
  return true;
}

void RotatingFile::SetStream(FILE* stream) {
  file_.reset();
  stream_ = stream;
}

bool RotatingFile::RotateIfFull() {
  if (!file_ || !isOurs_ || unchecked_ < kCheckEvery) return false;
  unchecked_ = 0;
  fflush(file_.get());
  struct stat status;
  if (fstat(fileno(file_.get()), &status) != 0) return false;
  // Somebody else may have renamed the file, or removed it: then only begin the next one.
  struct stat current;
  bool moved =
      stat(path_.c_str(), &current) == 0 ? current.st_ino != status.st_ino : errno == ENOENT;
  if (moved) {
    auto before = std::move(file_);
    if (!OpenFile()) {  // a host without the right to: it goes on where it was, for good
      file_ = std::move(before);
      isOurs_ = false;
    }
  }
  return !moved && status.st_size >> 20 >= maxMiBPerFile_ && Rotate();
}

bool RotatingFile::Rotate() {
  if (int err = ShiftLogFiles(path_, static_cast<int>(maxFiles_))) {
    SecurityLog(0, "ERROR (%s) Failed to rotate logfile %s to new logfile %s.1\n", strerror(err),
                path_.c_str(), path_.c_str());
    return false;  // the same file goes on
  }
  return OpenFile();
}

void RotatingFile::Write(std::string_view text) {
  if (text.empty()) return;
  if (file_ && isDevice_) {
    isStuck_ = !WriteIfRoom(fileno(file_.get()), text, isStuck_ ? 0 : 1000);
  } else {
    WriteLog(stream(), text);
  }
  unchecked_ += text.size();
}

void RotatingFile::Flush() {
  if (!isStandardError()) fflush(stream());
  unchecked_ = kCheckEvery;  // who writes little must not go on for hours in a file that was moved
}

}  // namespace kivo::fs
