// A file descriptor that closes itself, and leaves alone those of the standard streams.
#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

namespace kivo::fs {

class UniqueFd {
 public:
  UniqueFd() = default;
  explicit UniqueFd(int fd) : fd_(LeaveStandardStreams(fd)) {}
  UniqueFd(UniqueFd&& other) noexcept : fd_(other.Release()) {}
  UniqueFd& operator=(UniqueFd&& other) noexcept {
    Reset(other.Release());
    return *this;
  }
  ~UniqueFd() { Reset(); }

  int get() const { return fd_; }
  explicit operator bool() const { return fd_ >= 0; }

  // Gives the descriptor up: the caller closes it.
  [[nodiscard]] int Release() { return std::exchange(fd_, -1); }

  // Closes the descriptor held and takes over the other. errno stays as it was, so that the
  // reason of a failure survives the clean-up.
  void Reset(int fd = -1) {
    int old = std::exchange(fd_, LeaveStandardStreams(fd));
    if (old >= 0 && old != fd) Close(old);
  }

 private:
  // Where the host has closed a standard stream, the next file gets its number, and with it what is
  // printed there. Such a file takes another one; if there is none it fails, as its opening would.
  static int LeaveStandardStreams(int fd) {
    if (fd < 0 || fd > STDERR_FILENO) return fd;
    const int other = fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    Close(fd);
    return other;
  }

  static void Close(int fd) {
    const int saved = errno;
    close(fd);
    errno = saved;
  }

  int fd_ = -1;
};

}  // namespace kivo::fs
