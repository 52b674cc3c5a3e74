// The trace modules in the order of their numbers: name, default level, and whose printer shows
// the ids of its records.
#pragma once

// clang-format off
#define KIVO_TRACE_MODULES(M)                                                                      \
  M(Global, Info, Yorm) M(RPC, Err, Yorm) M(MessageQueue, Err, Yorm) M(CacheMgr, Info, Yorm)      \
  M(IO, Info, Yorm) M(IOMgr, Info, Yorm) M(Transaction, Err, Yorm) M(Log, Err, Yorm)              \
  M(Cleaner, Info, Yorm) M(Allocator, Err, Yorm) M(BTreeMgr, Err, Yorm) M(BTree, Err, Yorm)       \
  M(BTreeDelete, Err, Yorm) M(BTreeOwnership, Info, Yorm) M(KivServerFile, Err, Yorm)             \
  M(KivServerDir, Info, Yorm) M(YormReadAhead, Info, Yorm) M(Container, Info, Yorm)               \
  M(ConAlloc, Info, Yorm) M(Snapshot, Info, Yorm) M(Util, Err, Yorm) M(DIVAHA, Info, Yorm)        \
  M(Replication, Info, Yorm) M(PunchHole, Info, Yorm) M(KvStore, Info, Yorm)                      \
  M(Truncate, Err, Yorm) M(Orphanage, Info, Yorm) M(FileServer, Info, Yorm)                       \
  M(Heartbeat, Err, Yorm) M(Defer, Err, Yorm) M(ServerCommand, Info, Yorm) M(Write, Err, Yorm)    \
  M(DB, Info, Yorm) M(DBRpc, Info, Yorm) M(DBFilters, Info, Yorm) M(HighLatency, Info, Yorm)      \
  M(DBLocks, Err, Yorm) M(DBMemIndex, Err, Yorm) M(DBPermission, Info, Yorm)                      \
  M(DBRepl, Info, Yorm) M(AceCache, Err, FC) M(XAttr, Err, FC) M(Skarel, Info, Yorm)              \
  M(SkarelLG, Info, Yorm) M(LogStream, Info, Yorm) M(FileAccess, Info, Yorm)                      \
  M(FSProfile, Info, Yorm) M(Resync, Info, Yorm) M(SnapIdCache, Info, Yorm)                       \
  M(PolicyServerHA, Err, Yorm) M(DivaS3ServerHA, Err, Yorm) M(PolicyCache, Info, Yorm)            \
  M(S3Server, Info, Yorm) M(NFSD, Info, NFS) M(NFSDProfile, Info, NFS) M(Cidcache, Err, FC)       \
  M(Client, Err, FC) M(Fidcache, Err, FC) M(Fidmap, Err, FC) M(Inode, Err, FC)                    \
  M(JniCommon, Err, FC) M(Shmem, Err, FC) M(Table, Err, FC) M(FSCommon, Err, FC)                  \
  M(LibHdfsApi, Err, FC) M(LibHdfsApiSupport, Err, FC) M(LibHdfsFCClusterConf, Err, FC)           \
  M(FSCK, Info, Yorm) M(FsckInf, Info, Yorm) M(Hoststats, Err, FC) M(Tabletcache, Err, FC)        \
  M(Replicator, Info, FC) M(BulkLoadClient, Info, FC) M(ApiCommon, Err, FC)                       \
  M(LibHbaseApi, Err, FC) M(JniGateway, Info, FC) M(ReadAhead, Err, FC)                           \
  M(StreamsClient, Err, FC) M(StreamsProducer, Err, FC) M(StreamsListener, Err, FC)               \
  M(FuseAPI, Err, FC) M(UidCache, Err, FC) M(Fuse, Err, FC) M(Audit, Info, FC)                    \
  M(Fusell, Err, FC) M(FuseOps, Err, FC) M(FuseOpsAsync, Err, FC) M(FuseCommonAsync, Err, FC)     \
  M(FuseSupportAsync, Err, FC) M(FuseMonitor, Info, FC) M(FuseIno, Err, FC) M(FuseMain, Err, FC)  \
  M(ProfileRpc, Info, FC) M(NFSExport, Err, FC) M(NFSHandle, Err, FC) M(UniqCache, Err, FC)       \
  M(DirentCache, Err, FC) M(AuditStreams, Err, FC) M(Volcache, Err, FC) M(Pathcache, Err, FC)     \
  M(TableMetrics, Err, FC) M(VcdidMapMgr, Info, FC) M(VcdIO, Info, FC) M(TirnGateway, Info, FC)   \
  M(EC, Info, FC) M(TTokenCache, Info, FC) M(FCDirentCache, Err, FC) M(Kafka, Info, Yorm)         \
  M(Policycache, Err, FC) M(DBPolicyManager, Info, Yorm) M(TirnGatewayStm, Info, FC)              \
  M(KVTable, Info, FC) M(RDMA, Info, Yorm) M(TirnGatewayFcr, Info, FC) M(Brask, Info, FC)         \
  M(StreamMetrics, Info, FC) M(TirnGatewayIEC, Err, FC)
// clang-format on
