// The same calls on files, made two ways: of the kernel, and of the library's interface for
// daemons. Each gives 0 or an errno value. A path is that of an entry in one of a few directories.
#pragma once

#include <sys/stat.h>

#include <functional>
#include <memory>
#include <string>

namespace kivo::testing {

struct Path {
  std::string directory;  // empty for the top one
  std::string name;
};

class FileCalls {
 public:
  // Below a directory of this host; below a new one of the default cluster.
  static std::unique_ptr<FileCalls> OfKernel(const std::string& top);
  static std::unique_ptr<FileCalls> OfLibrary();
  virtual ~FileCalls() = default;

  // Who makes the calls that follow. The group has the user's number.
  virtual void Become(uid_t user) = 0;

  // Open files have the numbers that the caller gives them.
  virtual int Open(int number, const Path& path, int flags, mode_t mode) = 0;
  virtual int Close(int number) = 0;
  virtual int Read(int number, size_t offset, size_t size, std::string* bytes) = 0;
  virtual int Write(int number, size_t offset, const std::string& bytes) = 0;
  virtual int Sync(int number) = 0;

  virtual int Stat(const Path& path, struct stat* attributes) = 0;
  virtual int Truncate(const Path& path, size_t size) = 0;
  virtual int Chmod(const Path& path, mode_t mode) = 0;
  virtual int Mkdir(const Path& path, mode_t mode) = 0;
  virtual int Symlink(const std::string& target, const Path& path) = 0;
  virtual int Readlink(const Path& path, std::string* target) = 0;
  virtual int Link(const Path& from, const Path& to) = 0;
  virtual int Rename(const Path& from, const Path& to) = 0;
  virtual int Remove(const Path& path) = 0;
  // `each` may make other calls.
  virtual int List(const std::string& directory, const std::function<void(std::string)>& each) = 0;

  virtual int SetXattr(const Path& path, const std::string& name, const std::string& value) = 0;
  // Without a name: all names, each ended by a zero.
  virtual int GetXattr(const Path& path, const std::string& name, std::string* value) = 0;
  virtual int RemoveXattr(const Path& path, const std::string& name) = 0;
};

}  // namespace kivo::testing
