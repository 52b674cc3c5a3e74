// How one kind of request to the location service (DIVA) is tried again: see CidCache::CallDiva.
//
//   constexpr DivaPolicy kLookup{.procedure = 4, .name = "ContainerLookup"};
#pragma once

#include <cstdint>

namespace kivo::fs {

struct DivaPolicy {
  uint16_t procedure;        // of the DIVA program
  const char* name;          // for log lines
  bool needsMaster = false;  // from the first try on; else any DIVA may answer, until one says no
  bool quiet = false;  // the caller can do without an answer: failures are no errors in the log
};

}  // namespace kivo::fs
