// A log file that is renamed when it has reached its size, and keeps a few older ones beside it.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

#include "fs/common/export.h"

namespace kivo::fs {

// Renames a log file to P.1, P.1 to P.2 and so on, so that the newest `files` - 1 remain beside a
// new one. Returns 0, or the error when the file itself can't be renamed.
[[nodiscard]] int ShiftLogFiles(const std::string& path, int files);

// The file P goes on as P.1, P.1 as P.2, and so on up to the number kept. Only the owner can read
// them. Without a file, or when one can no longer be made, the text goes to standard error. One
// thread at a time.
class KIVO_EXPORT RotatingFile {
 public:
  // Appends to the file from now on. All files together hold up to `totalMiB`. Returns 0, or EINVAL
  // after telling why on standard error.
  [[nodiscard]] int Open(const std::string& path, uint32_t totalMiB);

  // Writes to a stream of the caller's from now on.
  void SetStream(FILE* stream);

  // Begins a new file if this one is full, and returns whether it did. Follows others that began
  // one.
  bool RotateIfFull();

  void Write(std::string_view text);
  void Flush();

  bool isStandardError() const { return stream() == stderr; }
  uint32_t maxFiles() const { return maxFiles_; }
  uint32_t maxMiBPerFile() const { return maxMiBPerFile_; }

 private:
  struct Close {
    void operator()(FILE* file) const { fclose(file); }
  };

  FILE* stream() const { return file_ ? file_.get() : stream_ ? stream_ : stderr; }
  bool OpenFile();
  bool Rotate();

  std::string path_;
  bool isOurs_ = false;    // to restrict and to rename: no device, and no stream of the host
  bool isDevice_ = false;  // a pipe, a terminal or the like, which perhaps nobody reads
  bool isStuck_ = false;   // then nobody waits for it anew
  std::unique_ptr<FILE, Close> file_;
  FILE* stream_ = nullptr;
  uint32_t maxFiles_ = 0;
  uint32_t maxMiBPerFile_ = 0;
  size_t unchecked_ = 0;  // bytes written since the size was last looked at
};

}  // namespace kivo::fs
