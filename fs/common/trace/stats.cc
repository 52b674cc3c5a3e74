/*
 * Creates and attaches the System V segments that hold Stats records, and registers the process in
 * them. The ways to get a segment go through Attach() and then FillProcessInfo(), which writes
 * name, pid and start time to the slot of the process's kind; AttachShm() leaves that out for the
 * viewer, whose mapping is read-only. Until another address is stored in serverStats, counts go to
 * a private array. Failures with segments are printed and come back as null or as an errno value.
 */
#include "fs/common/trace/stats.h"

#include <sys/ipc.h>
#include <sys/shm.h>
#include <unistd.h>

#include <cassert>
#include <cerrno>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <sstream>
#include <string>

#include "fs/common/cluster/install_paths.h"
#include "fs/common/host_users.h"
#include "fs/common/trace/standard_error.h"

namespace kivo::fs {

// Every process of the node relies on this layout.
static_assert(sizeof(StatsProcessInfo) == 24 && offsetof(StatsProcessInfo, startTime) == 16);
// Ten slots of 24 bytes put lastPid at 240. It takes 4 bytes, and 4 of padding follow, since
// counters are aligned to 8: hence nfs at 248.
static_assert(sizeof(Stats) == 6504 && offsetof(Stats, lastPid) == 240);
static_assert(offsetof(Stats, nfs) == 248);
static_assert(offsetof(Stats, client) == 480);
static_assert(offsetof(Stats, gateway) == 1112);
static_assert(offsetof(Stats, tirngateway) == 1184);
static_assert(offsetof(Stats, disk) == 1592);
static_assert(offsetof(Stats, mem) == 1632);
static_assert(offsetof(Stats, netw) == 1688);
static_assert(offsetof(Stats, tt) == 1944);
static_assert(offsetof(Stats, fsadd) == 1976);
static_assert(offsetof(Stats, load) == 2016);
static_assert(offsetof(Stats, swap) == 2048);
static_assert(offsetof(Stats, localdisk) == 2064);
static_assert(offsetof(Stats, cpu) == 2080);
static_assert(offsetof(Stats, rpc) == 2136);
static_assert(offsetof(Stats, fs) == 2320);
static_assert(offsetof(Stats, alloc) == 4192);
static_assert(offsetof(Stats, cache) == 4256);
static_assert(offsetof(Stats, cleaner) == 4408);
static_assert(offsetof(Stats, io) == 4576);
static_assert(offsetof(Stats, log) == 4728);
static_assert(offsetof(Stats, btree) == 4792);
static_assert(offsetof(Stats, resync) == 4872);
static_assert(offsetof(Stats, db) == 4976);
static_assert(offsetof(Stats, dbrepl) == 5872);
static_assert(offsetof(Stats, skarel) == 5984);
static_assert(offsetof(Stats, tier) == 6040);
static_assert(offsetof(Stats, vcdStats) == 6080);
static_assert(offsetof(Stats, hb) == 6144);
static_assert(offsetof(Stats, quon) == 6232);

namespace {

constexpr int kDefaultYormPort = 5660;

// Indexed by StatsProcessId, so the order must be that of the enum. A kind without a name here
// would hand strncpy() a null pointer. With its final zero a name must fit the 8 bytes of
// procName.
constexpr const char* kProcessNames[StatsProcessIdMax] = {
    "YORM", "HSTATS", "NFS", "FUSE", "CLNT", "DBGW", "TOVK", "QELT", "TIRNGW", "QUON"};

// Static and therefore zero at the start: 32 records of 6504 bytes.
Stats privateStats[kStatsInstances];

// When this process started, in clock ticks since the node booted: field 22 of its status. The
// second field, the command's name in parentheses, may itself hold blanks and parentheses.
uint64_t GetProcessStartTime() {
  const char* path = "/proc/self/stat";
  std::string status;
  if (!std::getline(std::ifstream(path), status)) {
    PrintError("%s: %s\n", path, strerror(errno));
    return 0;
  }
  // What follows the last parenthesis begins with field 3, so the loop drops 19 words, fields 3 to
  // 21, and the next read yields field 22.
  std::istringstream fields(status.substr(status.rfind(')') + 1));
  std::string skipped;
  for (int field = 3; field < 22; field++) fields >> skipped;
  uint64_t startTime = 0;
  fields >> startTime;
  return startTime;
}

Stats* Attach(int shmid, int flags = 0) {
  void* address = shmat(shmid, nullptr, flags);
  // shmat() reports failure as the address -1; callers test for null.
  return address == reinterpret_cast<void*>(-1) ? nullptr : static_cast<Stats*>(address);
}

}  // namespace

// Set at compile time, so that constructors of static objects elsewhere can count before this
// file's own have run.
constinit std::atomic<Stats*> serverStats = privateStats;

Stats* Stats::CreateAnonymousShm(int size, int* shmid, StatsProcessId kind) {
  assert(kind < StatsProcessIdMax);
  *shmid = shmget(IPC_PRIVATE, size, IPC_CREAT | 0666);
  if (*shmid < 0) {
    printf("***shmget failed, errno %d\n", errno);
    return nullptr;
  }
  // Comes before the mark for removal, as a marked segment that nobody has attached is gone at
  // once. If attaching fails, the mark still sees to it that no segment is left behind.
  Stats* stats = Attach(*shmid);
  if (stats == nullptr) {
    printf("shmat: could not attach to shared memory id %d, errno %d\n", *shmid, errno);
  }
  // Marked for removal now, the segment goes with the last process attached to it.
  if (shmctl(*shmid, IPC_RMID, nullptr) != 0) {
    printf("Failed shm-rmid for shmid %d, error %d\n", *shmid, errno);
    return nullptr;
  }
  if (stats != nullptr) FillProcessInfo(stats, kind);
  return stats;
}

Stats* Stats::CreateShm(int key, int size, StatsProcessId kind, uint16_t mode) {
  for (;;) {
    // Fails for an existing segment that is smaller than size or does not grant us the mode. One
    // that fits is taken as it is, with its counts and its own permissions.
    const int shmid = shmget(key, size, IPC_CREAT | (mode & 0777));
    if (shmid >= 0) return AttachShm(shmid, kind);

    // Size 0 and no permission bits match an existing segment whatever its size and mode. If the
    // key has vanished meanwhile, nothing can be created with size 0 and the call fails.
    const int old = shmget(key, 0, IPC_CREAT);
    if (old < 0) {
      printf("***shmget failed, key %d, errno %d\n", key, errno);
      return nullptr;
    }
    // Frees the key, so the next round can make a new segment. Processes attached to the old one
    // keep it and no longer share counts with those that come later.
    if (shmctl(old, IPC_RMID, nullptr) != 0) {
      printf(
          "ERROR: shmctl IPC_RMID of old shmid failed, errno %d. To remove old shmid, Run ipcrm "
          "-M %d\n",
          errno, key);
      return nullptr;
    }
  }
}

Stats* Stats::AttachShm(int shmid, StatsProcessId kind) {
  const bool reader = kind == StatsProcessIdQelt;
  // Writing through a read-only mapping would end the process with a signal, which is why the
  // viewer is not registered below.
  Stats* stats = Attach(shmid, reader ? SHM_RDONLY : 0);
  if (stats == nullptr) {
    printf("shmat: could not attach, errno %d\n", errno);
  } else if (!reader) {
    FillProcessInfo(stats, kind);
  }
  return stats;
}

Stats* Stats::AttachShm(int key, int size, StatsProcessId kind) {
  // Without IPC_CREAT a missing segment is an error here, and so is one smaller than size.
  const int shmid = shmget(key, size, 0);
  if (shmid < 0) {
    printf("***shmget failed, key %d, errno %d\n", key, errno);
    return nullptr;
  }
  return AttachShm(shmid, kind);
}

int Stats::ShmChangePerms(int key, uint64_t size, uint32_t mode, const char* user,
                          const char* group) {
  // Makes the segment if the key has none yet. The result of the method is 0 or an errno value.
  const int shmid = shmget(key, size, IPC_CREAT | 0666);
  if (shmid < 0) {
    // Kept before printf(), which may change errno.
    const int err = errno;
    printf("Could not get the shared memory with key %d\n", key);
    return err;
  }
  shmid_ds state;
  // IPC_SET writes owner, group and mode together, so those that the caller leaves out must hold
  // their present values.
  if (shmctl(shmid, IPC_STAT, &state) != 0) {
    const int err = errno;
    printf("Could not perform IPC_STAT on shared memory with id %d\n", shmid);
    return err;
  }
  if (user != nullptr) {
    HostUser owner;
    if (const int err = FindHostUser(user, &owner)) {
      printf("Could not get the %s user details\n", user);
      return err;
    }
    state.shm_perm.uid = owner.uid;
  }
  if (group != nullptr) {
    HostGroup owner;
    if (const int err = FindHostGroup(group, &owner)) {
      printf("Could not get %s group details\n", group);
      return err;
    }
    state.shm_perm.gid = owner.gid;
  }
  if (mode != 0) state.shm_perm.mode = mode;
  if (shmctl(shmid, IPC_SET, &state) != 0) {
    const int err = errno;
    printf("Could not set appropriate permissions to shared memory with id %d\n", shmid);
    return err;
  }
  return 0;
}

int Stats::GetYormPort() {
  const std::string path = InstallPath("/conf/yorm.conf");
  std::ifstream file(path);
  if (!file) {
    printf("cant open %s. shm key uses default port %d", path.c_str(), kDefaultYormPort);
    return kDefaultYormPort;
  }
  for (std::string line; std::getline(file, line);) {
    int port;
    // The line must begin with the key, without blanks before the equals sign:
    // "yorm.server.port=5661" gives 5661. The first match wins.
    if (sscanf(line.c_str(), "yorm.server.port=%d", &port) == 1) {
      printf("shm key uses port %d", port);
      return port;
    }
  }
  printf("no yorm.server.port found. shm key uses default port %d", kDefaultYormPort);
  return kDefaultYormPort;
}

void Stats::FillProcessInfo(Stats* stats, StatsProcessId kind) {
  StatsProcessInfo& info = stats->attachedProcesses[kind];
  // strncpy() fills the rest with zeros, so "NFS" leaves nothing of a longer name that stood there
  // before.
  strncpy(info.procName, kProcessNames[kind], sizeof info.procName);
  info.pid = getpid();
  // Together with the pid this tells the process from a later one that was given the same pid.
  info.startTime = GetProcessStartTime();
  stats->lastPid = info.pid;
}

}  // namespace kivo::fs
