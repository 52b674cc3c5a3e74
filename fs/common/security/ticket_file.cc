/*
 * Reads ticket files into a store and follows one of them, so that it is read again only after a
 * change. Refresh settles the path once, compares the file's status with the remembered version
 * and, if they differ, passes the text to the store; Load reads a given path without comparing and
 * then makes it the one to follow. The object's mutex guards path, version and error but is free
 * during reading, so two threads may read the same file at once. The path named by the host
 * program has its own lock and counts only if set before the first Refresh.
 */
#include "fs/common/security/ticket_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdlib>

#include "fs/common/errors.h"
#include "fs/common/files.h"
#include "fs/common/security/ticket_store.h"
#include "fs/common/trace/security_log.h"

namespace kivo::fs {
namespace {

std::string DefaultPath() { return "/tmp/kivoticket_" + std::to_string(geteuid()); }

struct UserPathSetting {
  std::mutex mutex;
  std::string path;
};

// Never destroyed: threads of the library outlive main.
UserPathSetting& GetUserPathSetting() {
  static auto& setting = *new UserPathSetting;
  return setting;
}

// Uses the time of change, since programs can set the time of writing at will. The inode reveals
// another file renamed into place.
TicketFile::Version VersionOf(const struct stat& status) {
  return {status.st_ino, status.st_size, status.st_ctim.tv_sec, status.st_ctim.tv_nsec};
}

// Time stamps of files move in steps. A file that changed just now can change again without a sign.
bool ChangedJustNow(const timespec& change) {
  using namespace std::chrono;
  // A change 40 ms ago counts as recent, one 150 ms ago does not. The absolute value also covers a
  // stamp slightly ahead of the clock.
  auto age =
      system_clock::now().time_since_epoch() - seconds(change.tv_sec) - nanoseconds(change.tv_nsec);
  return abs(age) < milliseconds(100);
}

bool Examine(const std::string& path, struct stat* status) {
  if (path.empty()) return false;
  if (stat(path.c_str(), status) == 0) return true;
  SecurityLog(2, "stat on ticket file %s failed\n", path.c_str());
  return false;
}

}  // namespace

void TicketFile::SetUserPath(std::string path) {
  UserPathSetting& setting = GetUserPathSetting();
  std::lock_guard lock(setting.mutex);
  setting.path = std::move(path);
}

std::string TicketFile::UserPath() {
  UserPathSetting& setting = GetUserPathSetting();
  {
    std::lock_guard lock(setting.mutex);
    if (!setting.path.empty()) return setting.path;
  }
  const char* location = getenv("KIVO_TICKETFILE_LOCATION");
  return location ? location : DefaultPath();
}

std::string TicketFile::Path() const {
  std::lock_guard lock(mutex_);
  return path_;
}

// Anyone can put a file into /tmp.
bool TicketFile::IsTrusted(const std::string& path, const struct stat& status) {
  return path != DefaultPath() || status.st_uid == geteuid() || status.st_uid == 0;
}

int TicketFile::Read(const std::string& path, TicketAndKeyStore* store, Version* version) {
  std::string text;
  struct stat status;
  int err = ReadFile(path, &text, &status);
  if (err == 0) {
    // After a very recent change the version stays as the caller made it, all zeros in Load and
    // Refresh, which fits no real file, so the next Refresh reads again. It is set before the
    // checks, so that a refused file is remembered too.
    if (version && !ChangedJustNow(status.st_ctim)) *version = VersionOf(status);
    err = IsTrusted(path, status) ? store->SetTicketAndKeyLines(path, text) : EPERM;
  }
  if (err != 0) {
    SecurityLog(2, "Failed to set ticket and key file %s, err %s (%u)\n", path.c_str(),
                STRERROR(err), err);
  }
  return err;
}

int TicketFile::Load(const std::string& path, TicketAndKeyStore* store) {
  Version version;
  if (int err = Read(path, store, &version); err != 0) return err;
  // Path and version change under one lock, so that no thread compares the new file with the old
  // version.
  std::lock_guard lock(mutex_);
  path_ = path;
  read_ = version;
  readError_ = 0;
  return 0;
}

bool TicketFile::IsUpdated() const {
  struct stat status;
  if (!Examine(Path(), &status)) return false;
  // Locked only after Path has returned, as Path takes the same mutex and that is not recursive.
  std::lock_guard lock(mutex_);
  return VersionOf(status) != read_;
}

void TicketFile::Refresh(TicketAndKeyStore* store) {
  std::string path;
  {
    std::lock_guard lock(mutex_);
    if (path_.empty()) path_ = UserPath();
    path = path_;
  }
  if (!IsUpdated()) return;
  Version version;
  // A damaged file counts as read, too: only a change can mend it.
  const int err = Read(path, store, &version);
  std::lock_guard lock(mutex_);
  read_ = version;
  readError_ = err;
}

std::string TicketFile::Fault() const {
  struct stat status;
  const std::string path = Path();
  const int missing = stat(path.c_str(), &status) == 0 ? 0 : errno;
  std::lock_guard lock(mutex_);
  // A file that cannot be found now outranks the error of the last read.
  switch (const int err = missing ? missing : readError_) {
    case 0:
      return path + ": none is for this cluster";
    case EPERM:
      return path + ": it belongs to another user";
    case EINVAL:
    case EBADF:
    case E2BIG:
      return path + ": it is damaged";
    default:
      return path + ": " + STRERROR(err);
  }
}

int64_t TicketFile::ModifiedTime() const {
  const std::string path = Path();
  struct stat status;
  if (!Examine(path.empty() ? UserPath() : path, &status)) return -1;
  // The denominator of std::nano is 1000000000, so 2 seconds and 5 nanoseconds give 2000000005.
  return status.st_mtim.tv_sec * std::nano::den + status.st_mtim.tv_nsec;
}

}  // namespace kivo::fs
