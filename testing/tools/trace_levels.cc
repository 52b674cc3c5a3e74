// Reads and changes the trace levels of a running process from outside.
//
//   trace_levels SEGMENT               shows them
//   trace_levels SEGMENT MODULE LEVEL  sets one: a name or "all", a level's name or "default"
//
// SEGMENT is the id of the process's control segment (`ipcs -m` lists it, with 1234 bytes).
#include <strings.h>
#include <sys/shm.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "fs/common/trace/trace_control.h"
#include "fs/common/trace/trace_tables.h"

using kivo::fs::debuglevel_t;

int main(int argc, char** argv) {
  if (argc != 2 && argc != 4) {
    fprintf(stderr, "usage: %s SEGMENT [MODULE LEVEL]\n", argv[0]);
    return 2;
  }
  int id = atoi(argv[1]);
  shmid_ds status;
  void* address = shmctl(id, IPC_STAT, &status) == 0 ? shmat(id, nullptr, 0) : nullptr;
  if (!address || address == reinterpret_cast<void*>(-1) ||
      status.shm_segsz != debuglevel_t::kSegmentSize) {
    fprintf(stderr, "%s is no control segment that can be attached\n", argv[1]);
    return 1;
  }
  auto* segment = static_cast<debuglevel_t*>(address);

  if (argc == 4) {
    int slot =
        strcasecmp(argv[2], "all") ? kivo::fs::FindModule(argv[2]) : debuglevel_t::kAllModules;
    int level =
        strcasecmp(argv[3], "default") ? kivo::fs::FindLevel(argv[3]) : debuglevel_t::kDefaultLevel;
    if (slot < 0 || level < 0) {
      fprintf(stderr, "no such %s\n", slot < 0 ? "module" : "level");
      return 2;
    }
    segment->setLevel[slot] = level;
    segment->isPut = 1;
  }
  segment->modifyDebug = 1;
  for (int i = 0; segment->modifyDebug && i < 50; i++) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  if (segment->modifyDebug) {
    fprintf(stderr, "the process does not answer\n");
    return 1;
  }
  for (int m = 0; m < debuglevel_t::kModules; m++) {
    printf("%-22s %s\n", kivo::fs::ModuleInfo[m].name, kivo::fs::LevelInfo[segment->traceLevel[m]]);
  }
}
