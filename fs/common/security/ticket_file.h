// The file from which this process takes the tickets it presents. Others renew the tickets in it,
// so it is read again whenever it has changed.
#pragma once

#include <sys/stat.h>

#include <ctime>
#include <mutex>
#include <string>
#include <tuple>

namespace kivo::fs {

class TicketAndKeyStore;

// Any thread may call at any time; no lock is held while the file is read.
class TicketFile {
 public:
  // The path that the host program names; empty for none.
  static void SetUserPath(std::string path);
  // That path, else KIVO_TICKETFILE_LOCATION, else /tmp/kivoticket_UID.
  static std::string UserPath();

  using Version = std::tuple<ino_t, off_t, time_t, long>;  // inode, size, time of change

  // Whether the tickets of the file at this path, with this status, may be used.
  static bool IsTrusted(const std::string& path, const struct stat& status);

  // Reads the tickets of any file.
  [[nodiscard]] static int Read(const std::string& path, TicketAndKeyStore* store,
                                Version* version = nullptr);

  // Reads the file and makes it the ticket file, unless it is no good: then tells why.
  [[nodiscard]] int Load(const std::string& path, TicketAndKeyStore* store);

  // Whether the file has changed since it was read last. False until it is known which it is.
  bool IsUpdated() const;
  // Reads the file if it has. The first call settles which file it is, unless one was loaded. From
  // a damaged file come the tickets before the damage; those read earlier stay in force.
  void Refresh(TicketAndKeyStore* store);

  // After Refresh brought no ticket for a cluster: "PATH: why".
  std::string Fault() const;

  // When the file was written last, in nanoseconds; -1 while there is none. Tells it before the
  // file is read, too: who remembers the time and then takes a ticket misses no later one.
  int64_t ModifiedTime() const;

 private:
  std::string Path() const;

  mutable std::mutex mutex_;
  std::string path_;
  Version read_;  // of the file when it was read; none fits when it may have changed unseen
  int readError_ = 0;
};

}  // namespace kivo::fs
