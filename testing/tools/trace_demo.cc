// Shows the log of a process: lines of all levels, a level changed from outside, a full log file.
//
//   trace_demo FOLDER    keeps the log there
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <string>

#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace.h"

using namespace kivo::fs;
namespace fs = std::filesystem;

int main(int argc, char** argv) {
  if (argc != 2) {
    std::cerr << "usage: " << argv[0] << " FOLDER\n";
    return 2;
  }
  const fs::path log = fs::path(argv[1]) / "client.log";
  constexpr int kMiB = 1;
  int err = GT.load()->Initialize(2 << 20, GTraceMode::DEFAULT, true, log.c_str(), kMiB, 1, 0, 64);
  if (err) return err;
  std::ifstream written(log);
  auto traceAllLevels = [&] {
    KTRACE(Client, Fatal, "a FATAL line");
    KTRACE(Client, Err, "an ERROR line, such as %s (%d)", "Stale File handle", 116);
    KTRACE(Client, Warn, "a WARN line");
    KTRACE(Client, Info, "an INFO line");
    KTRACE(Client, Debug, "a DEBUG line");
    GT.load()->Dump();
    written.clear();
    for (std::string line; std::getline(written, line);) std::cout << "  " << line << "\n";
  };

  std::cout << "At first the client module writes FATAL and ERROR:\n";
  traceAllLevels();

  fs::path tool = fs::read_symlink("/proc/self/exe").replace_filename("trace_levels");
  std::string request = std::to_string(GT.load()->get_shmid()) + " Client DEBUG";
  std::cout << "\nAnother process asks for more with `trace_levels " << request << "`:\n";
  if (system(("'" + tool.string() + "' " + request + " >/dev/null").c_str()) != 0) return 1;
  traceAllLevels();

  std::cout << "\nA full log file is renamed, here at " << kMiB << " MiB:\n";
  for (int i = 0; i < 30000; i++) KTRACE(Client, Info, "line %d", i);
  GT.load()->Dump();
  for (const auto& file : fs::directory_iterator(argv[1])) {
    std::cout << "  " << file.path().filename().string() << " " << file.file_size() << " bytes\n";
  }
}
