// The statistics that the node's processes share: records of counters in System V shared memory,
// written by this library and its peers and read by the node's statistics viewer.
#pragma once

#include <atomic>
#include <cstdint>

#include "fs/common/trace/stats_layout.h"

namespace kivo::fs {

// The kinds of process, each with a slot of its own in a record.
enum StatsProcessId : uint32_t {
  StatsProcessIdYORM,       // file server
  StatsProcessIdHoststats,  // host statistics service
  StatsProcessIdNFS,
  StatsProcessIdFuse,
  StatsProcessIdClient,  // an application that uses this library
  StatsProcessIdDBGateway,
  StatsProcessIdTovk,
  StatsProcessIdQelt,  // statistics viewer: attaches to read and never registers
  StatsProcessIdTIRNGateway,
  StatsProcessIdQUON,  // object store
  StatsProcessIdMax
};

struct StatsProcessInfo {
  char procName[8];
  int32_t pid;
  uint64_t startTime;  // clock ticks since the node booted
};

// One record: who counts, and what they counted.
struct Stats {
  StatsProcessInfo attachedProcesses[StatsProcessIdMax];
  int32_t lastPid;  // the process that registered last
  NFSServerStats nfs;
  ClientStats client;
  GatewayStats gateway;
  TirnGatewayStats tirngateway;
  DiskStats disk;
  MemoryStats mem;
  NetworkStats netw;
  TaskTrackerStats tt;
  FileServerAddStats fsadd;
  LoadStats load;
  SwapStats swap;
  LocalDiskStats localdisk;
  CpuStats cpu;
  RpcStats rpc;
  FileserverStats fs;
  AllocatorStats alloc;
  CacheStats cache;
  CleanerStats cleaner;
  IoStats io;
  LogStats log;
  BTreeStats btree;
  ResyncStats resync;
  DBStats db;
  DBReplStats dbrepl;
  SkarelStats skarel;
  FileServerTierStats tier;
  VcdMapStats vcdStats;
  HeartBeatStats hb;
  QUONStats quon;

  // Each returns the address of the attached segment, or null after a message on standard output.
  // A segment stays attached until the process ends.

  // A private segment, gone with the last process attached. Others attach it by `*shmid`.
  static Stats* CreateAnonymousShm(int size, int* shmid, StatsProcessId kind);
  // The segment of a key. One that is too small or closed to us is removed and made anew.
  static Stats* CreateShm(int key, int size, StatsProcessId kind, uint16_t mode);
  static Stats* AttachShm(int shmid, StatsProcessId kind);
  static Stats* AttachShm(int key, int size, StatsProcessId kind);

  // Sets owner, group and mode of the segment of a key. A null name or a mode of 0 changes nothing.
  [[nodiscard]] static int ShmChangePerms(int key, uint64_t size, uint32_t mode, const char* user,
                                          const char* group);

  // The file server's port, which is also the key of the node's segment.
  static int GetYormPort();

  static void FillProcessInfo(Stats* stats, StatsProcessId kind);
};

// The records of this process, one per RPC instance: private memory until a daemon's start puts
// the node's segment in its place. Write `StatsOf(instance).rpc.callsMade++`.
inline constexpr int kStatsInstances = 32;
extern std::atomic<Stats*> serverStats;

inline Stats& StatsOf(int instance) {
  return serverStats.load(std::memory_order_acquire)[instance];
}

}  // namespace kivo::fs
