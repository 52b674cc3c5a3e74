/*
 * Reads small files whole and replaces files in one step. A replacement is written under a
 * temporary name beside the target and renamed over it, so a reader finds the old content or the
 * new, not a mixture. Both replacing functions share Replace; the durable one also syncs the file
 * and then its directory.
 */
#include "fs/common/files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "fs/common/unique_fd.h"

namespace kivo::fs {

int ReadFile(const std::string& path, std::string* content, struct stat* status) {
  constexpr size_t kMaxSize = 16 << 20;
  // A pipe in the file's place is not to hold the caller up.
  UniqueFd fd(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  // The status is taken from the open file, so it belongs to the content read even if the path is
  // replaced meanwhile.
  if (!fd || (status && fstat(fd.get(), status) != 0)) return errno;
  content->clear();
  char buffer[16384];
  for (;;) {
    ssize_t got = read(fd.get(), buffer, sizeof buffer);
    if (got == 0) return 0;
    if (got > 0) {
      content->append(buffer, got);
      // Exactly 16 MiB still passes. After an error `content` may hold a part.
      if (content->size() > kMaxSize) return EFBIG;
    } else if (errno != EINTR) {
      return errno;
    }
  }
}

namespace {

int Replace(const std::string& path, std::string_view content, mode_t mode, FileOwner* owner,
            bool durably) {
  // The same directory means the same file system, which rename needs.
  std::string temporary = path + "." + std::to_string(gettid());
  unlink(temporary.c_str());  // left by an earlier thread of this number
  UniqueFd fd(open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
  if (!fd) return errno;
  // The owner comes before the mode because a change of owner may clear the set-ID bits. A failure
  // is only noted, and the replacement goes on.
  if (owner) owner->error = fchown(fd.get(), owner->uid, owner->gid) == 0 ? 0 : errno;
  // Set explicitly, since the umask would cut the mode given to open.
  int err = fchmod(fd.get(), mode) == 0 ? 0 : errno;
  while (err == 0 && !content.empty()) {
    ssize_t put = write(fd.get(), content.data(), content.size());
    if (put >= 0) {
      content.remove_prefix(put);
    } else if (errno != EINTR) {
      err = errno;
    }
  }
  // Synced before the rename, or a crash could leave the new name with incomplete content.
  if (durably && err == 0 && fsync(fd.get()) != 0) err = errno;
  // Closed by hand because a late write error may show only here.
  if (close(fd.Release()) != 0 && err == 0) err = errno;
  if (err == 0 && rename(temporary.c_str(), path.c_str()) != 0) err = errno;
  if (err != 0) unlink(temporary.c_str());
  return err;
}

}  // namespace

int ReplaceFile(const std::string& path, std::string_view content, mode_t mode) {
  return Replace(path, content, mode, nullptr, false);
}

int ReplaceFileDurably(const std::string& path, std::string_view content, mode_t mode,
                       FileOwner* owner) {
  if (int err = Replace(path, content, mode, owner, true)) return err;
  // Not every file system syncs a directory. After a crash there is then either file, whole.
  const std::string directory = path.substr(0, path.rfind('/') + 1) + ".";
  // "a/b" gives "a/."; without a slash rfind's npos plus 1 is 0, which leaves ".".
  if (UniqueFd fd{open(directory.c_str(), O_RDONLY | O_CLOEXEC)}) fsync(fd.get());
  return 0;
}

}  // namespace kivo::fs
