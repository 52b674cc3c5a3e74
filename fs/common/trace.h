// The trace and log facility that every layer writes through.
//
//   KTRACE(Cidcache, Warn, "container %u moved to %s", cid, PeerText(binding).c_str());
//
// A trace point names a module, a level and a printf format with its arguments: integers,
// pointers and strings. Below the module's level it costs one branch, and its arguments are
// not evaluated. Never trace a key, a ticket, a token or user data.
#pragma once

#include <cstdint>
#include <cstdio>

namespace kivo::fs {

enum class TraceLevel : uint8_t { Fatal, Err, Warn, Info, Debug, Total };

enum class Module : uint8_t {
  Global, RPC, MessageQueue, CacheMgr, IO, IOMgr, Transaction, Log, Cleaner, Allocator, BTreeMgr,
  BTree, BTreeDelete, BTreeOwnership, KivServerFile, KivServerDir, YormReadAhead, Container,
  ConAlloc, Snapshot, Util, DIVAHA, Replication, PunchHole, KvStore, Truncate, Orphanage,
  FileServer, Heartbeat, Defer, ServerCommand, Write, DB, DBRpc, DBFilters, HighLatency, DBLocks,
  DBMemIndex, DBPermission, DBRepl, AceCache, XAttr, Skarel, SkarelLG, LogStream, FileAccess,
  FSProfile, Resync, SnapIdCache, PolicyServerHA, DivaS3ServerHA, PolicyCache, S3Server, NFSD,
  NFSDProfile, Cidcache, Client, Fidcache, Fidmap, Inode, JniCommon, Shmem, Table, FSCommon,
  LibHdfsApi, LibHdfsApiSupport, LibHdfsFCClusterConf, FSCK, FsckInf, Hoststats, Tabletcache,
  Replicator, BulkLoadClient, ApiCommon, LibHbaseApi, JniGateway, ReadAhead, StreamsClient,
  StreamsProducer, StreamsListener, FuseAPI, UidCache, Fuse, Audit, Fusell, FuseOps,
  FuseOpsAsync, FuseCommonAsync, FuseSupportAsync, FuseMonitor, FuseIno, FuseMain, ProfileRpc,
  NFSExport, NFSHandle, UniqCache, DirentCache, AuditStreams, Volcache, Pathcache, TableMetrics,
  VcdidMapMgr, VcdIO, TirnGateway, EC, TTokenCache, FCDirentCache, Kafka, Policycache,
  DBPolicyManager, TirnGatewayStm, KVTable, RDMA, TirnGatewayFcr, Brask, StreamMetrics,
  TirnGatewayIEC, Total
};

// The kernel's id of the calling thread, asked for once per thread.
int64_t GetMyThreadId();

namespace trace {

bool Enabled(Module module, TraceLevel level);
[[gnu::format(printf, 5, 6)]] void Write(Module module, TraceLevel level, const char* file,
                                         int line, const char* format, ...);

}  // namespace trace
}  // namespace kivo::fs

#define KTRACE(module, level, ...)                                                           \
  do {                                                                                       \
    if (::kivo::fs::trace::Enabled(::kivo::fs::Module::module,                               \
                                   ::kivo::fs::TraceLevel::level)) [[unlikely]]              \
      ::kivo::fs::trace::Write(::kivo::fs::Module::module, ::kivo::fs::TraceLevel::level,    \
                               __FILE__, __LINE__, __VA_ARGS__);                             \
  } while (false)
