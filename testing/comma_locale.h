// The process has a locale with a decimal comma while this lives, as a host may have.
#pragma once

#include <clocale>
#include <cstdlib>
#include <string>
#include <tuple>

#include "testing/temp_home.h"

namespace kivo::testing {

class CommaLocale {
 public:
  CommaLocale() {
    const std::string source = home_.Write(
        "comma.def",
        "LC_NUMERIC\ndecimal_point \",\"\nthousands_sep \".\"\ngrouping 3\nEND LC_NUMERIC\n");
    // Its status tells of the categories that are missing.
    std::ignore = system(("localedef -c -i " + source + " $KIVO_HOME/comma 2>/dev/null").c_str());
    setenv("LOCPATH", home_.path().c_str(), 1);
    setlocale(LC_NUMERIC, "comma");
  }
  ~CommaLocale() { setlocale(LC_NUMERIC, "C"); }

  bool works() const { return strtod("0,5", nullptr) == 0.5; }

 private:
  TempHome home_;
};

}  // namespace kivo::testing
