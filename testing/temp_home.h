// A temporary installation directory for the tests of one process.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

namespace kivo::testing {

// Sets KIVO_HOME, so make it before anything reads it: each test runs in a process of its own.
class TempHome {
 public:
  TempHome() {
    std::string name = std::filesystem::temp_directory_path() / "kivo.XXXXXX";
    path_ = mkdtemp(name.data());
    setenv("KIVO_HOME", path_.c_str(), 1);
  }
  TempHome(const TempHome&) = delete;
  // The library's threads go on, and may make a file while others are removed.
  ~TempHome() {
    std::error_code error;
    for (int tries = 0; tries < 10; ++tries) {
      std::filesystem::remove_all(path_, error);
      if (!error) return;
    }
  }

  // Writes a file below the directory, for example "conf/yorm.conf", and returns its path.
  std::string Write(std::string_view file, std::string_view text) const {
    const std::filesystem::path path = path_ / file;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << text;
    return path;
  }

  const std::filesystem::path& path() const { return path_; }

 private:
  std::filesystem::path path_;
};

}  // namespace kivo::testing
