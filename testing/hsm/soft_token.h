// A temporary installation with a SoftHSM token of its own. It has no module until one is linked.
#pragma once

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "testing/temp_home.h"

namespace kivo::testing {

// What a key store needs beside a token: a log, an administrator and settings.
class HsmHome : public TempHome {
 public:
  static constexpr char kSettings[] =
      "objectstore.backend = kmip\nobjectstore.usealtbackend = false\nobjectstore.altbackend = "
      "file\n";

  HsmHome() {
    for (const char* folder : {"logs", "conf/tokens"})
      std::filesystem::create_directories(path() / folder);
    Write("conf/daemon.conf", std::string("# the administrator\n\nkivo.daemon.user=") +
                                  getpwuid(geteuid())->pw_name + "\n");
    setenv("KIVOHSM_CONF", Write("conf/kivohsm.conf", kSettings).c_str(), 1);
  }

  std::string Read(std::string_view file) const {
    std::ifstream in(path() / file);
    return {std::istreambuf_iterator<char>(in), {}};
  }

  // Runs a shell command in the directory.
  bool Run(const std::string& command) const {
    return system(("cd $KIVO_HOME && (" + command + ") >>logs/commands.log 2>&1").c_str()) == 0;
  }
};

class SoftToken : public HsmHome {
 public:
  static constexpr char kPin[] = "pin-of-user";
  static constexpr char kSoPin[] = "pin-of-officer";

  SoftToken() {
    setenv("SOFTHSM2_CONF",
           Write("softhsm2.conf", "directories.tokendir = " + (path() / "tokens").string()).c_str(),
           1);
    if (!Run(std::string(
                 "mkdir tokens && softhsm2-util --init-token --free --label kivo --so-pin ") +
             kSoPin + " --pin " + kPin)) {
      fprintf(stderr, "no token: %s\n", Read("logs/commands.log").c_str());
      abort();
    }
  }

  void Link(const char* module, std::string_view as) const {
    std::filesystem::create_directories((path() / as).parent_path());
    std::filesystem::create_symlink(module, path() / as);
  }
};

}  // namespace kivo::testing
