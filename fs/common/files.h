// Small files, read whole and written whole.
#pragma once

#include <sys/stat.h>

#include <string>
#include <string_view>

namespace kivo::fs {

// Reads the whole file, unless it is larger than 16 MiB. `status`, when wanted, tells of the very
// file that was read. Returns 0 or an errno value.
[[nodiscard]] int ReadFile(const std::string& path, std::string* content,
                           struct stat* status = nullptr);

// Puts a file in the place of another, which stays as it was unless the new one is complete. Only
// the owner may read the new file unless `mode` says otherwise, and no link leads it astray.
// Returns 0 or an errno value.
[[nodiscard]] int ReplaceFile(const std::string& path, std::string_view content,
                              mode_t mode = 0600);

struct FileOwner {
  uid_t uid = 0;
  gid_t gid = 0;
  int error = 0;  // why the file could not be given to them; it is put in place all the same
};

// The same for a file that must not be lost: it is on the disk before the old one goes. `owner` may
// be null.
[[nodiscard]] int ReplaceFileDurably(const std::string& path, std::string_view content, mode_t mode,
                                     FileOwner* owner);

}  // namespace kivo::fs
