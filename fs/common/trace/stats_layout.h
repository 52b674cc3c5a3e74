// The groups of counters in a statistics record (fs/common/trace/stats.h). Names, order and sizes
// are shared with every process of the node; this library writes only some of them.
#pragma once

#include <atomic>
#include <cstdint>

namespace kivo::fs {

// One counter. Threads and processes add to it without a lock and lose nothing.
class StatCounter {
 public:
  // Replaces the total, including what others have added up to then; use += to count along with
  // them.
  StatCounter& operator=(uint64_t value) {
    Shared().store(value, std::memory_order_relaxed);
    return *this;
  }
  // Relaxed order keeps each counter whole but says nothing about its neighbours: two counters
  // read one after the other may belong to different moments.
  operator uint64_t() const { return Shared().load(std::memory_order_relaxed); }
  void operator+=(uint64_t value) { Shared().fetch_add(value, std::memory_order_relaxed); }
  // Wraps modulo 2^64: taking 1 from 0 gives 18446744073709551615. Adds and subtractions that pair
  // up still come out right, in whatever order threads make them.
  void operator-=(uint64_t value) { Shared().fetch_sub(value, std::memory_order_relaxed); }
  // Returns nothing, unlike the usual postfix operator, so nobody can take the old value for a
  // unique number.
  void operator++(int) { *this += 1; }
  void operator--(int) { *this -= 1; }

 private:
  // Made anew for each access, as the shared memory holds plain 8-byte integers. Atomicity holds
  // as long as those who use a counter at the same time all go through such a reference.
  std::atomic_ref<uint64_t> Shared() const { return std::atomic_ref<uint64_t>(value_); }

  // Mutable because atomic_ref needs a non-const integer even to load. It has no initial value:
  // static records and new System V segments begin as zeros, but a local counter must be assigned
  // before it is read.
  mutable uint64_t value_;
};

// 29 counters of 8 bytes: 232 bytes from 248 bring the next group to 480. A counter added or
// dropped in any group moves all groups behind it and breaks the static assertions in stats.cc.
struct NFSServerStats {
  StatCounter numRequests, droppedCalls, inReadReqs, outReadResp, inReadDataReq, outReadDataResp,
      inWriteReq, outWriteResp, inWriteDataReq, outWriteDataResp, yormRdmaReadReq, yormRdmaReadResp,
      yormReadReq, yormRdmaWriteReq, yormWriteReq, numRequestsRdma, inReadReqRdma, outReadRespRdma,
      inReadDataReqRdma, outReadDataRespRdma, inWriteReqRdma, outWriteRespRdma, inWriteDataReqRdma,
      outWriteDataRespRdma, shmemWait, shmemWakeup, shmemAlloc, shmemFree, drcCacheSize;
};

// The order is part of the layout, even where it looks uneven: messagefetch has its completed
// counter before the one in progress, the other pairs have it after.
struct ClientStats {
  StatCounter rpcsinprogress, totalrpcscompleted, stgaalloc, mtgaalloc, aafree, getrpcsinprogress,
      getrpcscompleted, getnumrows, multitabletgetrpcsinprogress, multitabletgetrpcscompleted,
      multitabletgetnumrows, putrpcsinprogress, putrpcscompleted, putnumrows, scanrpcsinprogress,
      scanrpcscompleted, scannumrows, scannumrowsprocessed, incrrpcsinprogress, incrrpcscompleted,
      incrnumrows, apprpcsinprogress, apprpcscompleted, appnumrows, cfscanrpcsinprogress,
      cfscanrpcscompleted, schemarpcsinprogress, schemarpcscompleted, thrpoolsize,
      highprithrpoolsize, writequeuesize, numtabletentriesfetched, numindexrowencodercr,
      numindexrowencoderdel, fsrpcsinprogress, fsrpcscompleted, writerpcsinprogress,
      writerpcscompleted, yormRdmaWriteReq, yormRdmaWriteResp, yormRdmaWriteSize, yormWriteSize,
      readrpcsinprogress, readrpcscompleted, yormRdmaReadReq, yormRdmaReadResp, yormRdmaReadSize,
      yormReadSize, createrpcsinprogress, createrpcscompleted, unlinkrpcsinprogress,
      unlinkrpcscompleted, pathwalkrpcsinprogress, pathwalkrpcscompleted, getattrrpcsinprogress,
      getattrrpcscompleted, setattrrpcsinprogress, setattrrpcscompleted, messagefetchrpcscompleted,
      messagefetchrpcsinprogress, braskputrpcsinprogress, braskputrpcscompleted,
      braskcheckandputrpcsinprogress, braskcheckandputrpcscompleted, kvstorescaninprogress,
      kvstorescancompleted, tirngwrpcsinprogress, tirngwrpcscompleted, newcidtaskrpcsinprogress,
      newcidtaskrpcscompleted, cidtaskstatusrpcsinprogress, cidtaskstatusrpcscompleted,
      aborttaskrpcsinprogress, aborttaskrpcscompleted, allocvouchersrpcsinprogress,
      allocvouchersrpcscompleted, freevouchersrpcsinprogress, freevouchersrpcscompleted,
      clientNumVcdLocations;
};

// Nine counters, 72 bytes, from 1112 to 1184.
struct GatewayStats {
  StatCounter numAppendRows, numAppendBytes, numCompressedAppendBytes, numActiveStreams,
      numStreamsAlloced, numStreamsFreed, lcNumRowsFromKeyIndex, lcNumKeyIndexPuts,
      lcNumLogCompactionPuts;
};

// Swapping two of these names would pass the size and offset checks, which see whole groups, yet
// peers would read one count as the other.
struct TirnGatewayStats {
  StatCounter numYormOffloadReads, numYormPurges, numYormRecallWrites, yormOffloadReadSize,
      yormRecallWriteSize, numDbPuts, numDbGets, numDbDeletes, numTierObjPuts, numTierObjGets,
      numTierObjDeletes, tierObjPutSize, tierObjGetSize, tierObjtotalPutLatencyInMillis,
      tierObjtotalGetLatencyInMillis, tierObjtotalDeleteLatencyInMillis, numObjectRebuilds,
      numObjectRebuildsSkip, numRebuildStripeletReads, numRebuildStripeletWrites,
      rebuildOnReadBytes, numVcdLocations, numObjectRebuildsInRead, numRebuildStripeletWritesInRead,
      sizeOffloadedWithoutCompaction, sizeOffloadedForCompaction, sizeRecallWithoutCompaction,
      sizeRecallForCompaction, numFileOffloads, numFileRecalls, numEcPuts, numEcGets,
      totalEcPutSize, totalEcGetSize, numS3Puts, numS3Gets, totalS3PutSize, totalS3GetSize,
      numGatewayRegistrations, sizeRecalledDataWrittenToYorm, sizeServerReadData,
      sizeClientReadData, sizeCacheVolumeData, numS3Failures, numS3RetryTimeouts,
      totalCloudSpaceFreed, numObjectsDeleted, numObjectsCreated, numObjectsCreatedForCompaction,
      numObjectsCreatedForOffload, numRpcVcdPageCrcValidate;
};

struct DiskStats {
  StatCounter diskCount, readOps, readKBytes, writeOps, writeKBytes;
};

struct MemoryStats {
  StatCounter totalMB, usedMB, cached, shared, buffers, swapTotal, swapFree;
};

// Array after array, not interface by interface: pktsIn[2] is counter 18 of the group, 144 bytes
// in. The index must stay below 8.
struct NetworkStats {
  StatCounter bytesIn[8], bytesOut[8], pktsIn[8], pktsOut[8];
};

struct TaskTrackerStats {
  StatCounter totalMapSlots, runningMaps, totalReduceSlots, runningReducers;
};

struct FileServerAddStats {
  StatCounter servercapacitysizemb, serveravailablesizemb, serverusedsizemb, totalkivodisks,
      faileddisks;
};

struct LoadStats {
  StatCounter load_one_perc, load_five_perc, load_fifteen_perc, proc_run;
};

struct SwapStats {
  StatCounter swapin, swapout;
};

// One counter and one word of bits, 16 bytes together.
struct LocalDiskStats {
  StatCounter flags;
  // Both bits lie in one plain 8-byte word without StatCounter's atomic access: setting one
  // rewrites the other too, so writers must not do so at the same time. Further bits fit in
  // without a change of size.
  uint64_t disableMetricsCompression : 1, enableAuditAsStream : 1;
};

struct CpuStats {
  StatCounter cpuCount, uptime, idle, user, nice, sys, wio;
};

// Not a group of its own in Stats but the tail of RpcStats. Some names occur in both, so
// rpc.callsMade and rpc.rdma.callsMade are different counters.
struct RdmaStats {
  StatCounter callsMade, bytesRecd, bytesSent, numConnects, numDisconnects, numRejects,
      numAddrResolved, numRouteResolved, numConnectRequest, numConnectEstablished;
};

// Indexes 0 and 1. A third value would need a longer err, which moves rdma and all later groups.
enum { RPC_ERR_TOTAL, RPC_ERR_ECONNRESET };  // the slots of RpcStats::err

// 11 single counters, 2 in err and 10 in rdma make 23, or 184 bytes: from 2136 to 2320.
struct RpcStats {
  StatCounter callsRecd, bytesRecd, callsMade, bytesSent, localCallsRecd, splicedBytes, numConnects,
      numDisconnects, numAcceptErrors, pokes, falsePokes, err[2];
  RdmaStats rdma;
};

// 234 counters, 193 of them in arrays. The arrays of 43 share one range of indexes, 0 to 42, while
// the local ones end at 27. An index past the end meets no guard, since the next array follows
// directly: the place after stats[42] is latency[0].
struct FileserverStats {
  StatCounter reads, readBytes, localReads, localReadBytes, writes, writeBytes, localWrites,
      localWriteBytes, readCacheHits, readCacheMisses, readAheadIOS, readAheadBlocks,
      readAheadSessions, uncacheBlocks, penalizedReadAheads, slowReads, outOfWindowReads,
      randomReads, verySlowReads, raNone, raSmall, raMedium, raLarge, raJumbo, compressedBlocks,
      unCompressedBlocks, compressFailedBlocks, bulkWrites, bulkWriteBytes, shmats, shmdts,
      getInodes, getInodesTier, advUncacheBlocks, numAdvise, stats[43], latency[43], dhl[43],
      localLatency[28], localDHL[28], dhlHisto[8], totalDHL, totalLocalDHL, lastTotalLocalDHL,
      clientThrottledRpcs, yormThrottledRpcs, bulkThrottledRpcs;
};

struct AllocatorStats {
  StatCounter allocInLevel[8];
};

// Both arrays have 7 slots, so one index can serve a lookup and its miss. With the five single
// counters that makes 19, or 152 bytes.
struct CacheStats {
  StatCounter lookups[7], miss[7], nfadviseUncache, fadvlistiter, fadvlistmiss, fadvhashlookups,
      fadvhashmiss;
};

struct CleanerStats {
  StatCounter iDirties, dataDirties, metaDirties, nonRemapDirties, numDataCleans, numMetaCleans,
      numNonRemapCleans, numICleans, iReqCleans, dReqCleans, dReqBCleans, aReqCleans, numBlocksLeft,
      fileLockConflicts, numFlushAttempts, numIncompleteCleaners, allDfRefs, numFifoRetrails,
      emptyDirtyFiles, numFlushedContainers, numContainerFlushes;
};

// Reads and writes each have four pairs of a count and its bytes, in the same order; trims add a
// third counter for time.
struct IoStats {
  StatCounter reads, readBytes, readsInode, readInodeBytes, readsBTree, readBTreeBytes, readsData,
      readDataBytes, writes, writeBytes, writesInode, writeInodeBytes, writesBTree, writeBTreeBytes,
      writesData, writeDataBytes, trims, trimBytes, trimTime;
};

struct LogStats {
  StatCounter logFlushes, forceFlushes, freeSpace, cleanerSpace, spaceConsumed, numTxns,
      icLogWaiters, logSpaceWaiters;
};

struct BTreeStats {
  StatCounter cachehits, cachemisses, logbytes, lookups, inserts, deletes, reorgs, splits, merges,
      cows;
};

struct ResyncStats {
  StatCounter resyncCount, inodeResyncCount, blocksReadCount, numReadReqs, numBulkReadReqs,
      timedoutBulkReadReqs, msgSentCount, bytesSentCount, restoreCount, bytesReceivedCount,
      msgReceivedCount, throttleThreads, throttleTimeCount;
};

// The largest group after FileserverStats: 112 counters, 896 bytes. latency and dhl have 9 slots
// each, so their index must stay below 9.
struct DBStats {
  StatCounter tabletLoads, resvFree, resvWaits, putAllRpcs, putRpcs, putCurRpcs, putRowsWritten,
      putRowsRead, putBytes, tabletPuts, tabletPutsWithSI, tabletPutsWithOldValue, bucketWrites,
      bucketWriteBytes, flushes, forceFlushes, segFlushes, curFullCompacts, fullCompacts,
      miniCompacts, ttlCompacts, segCreates, spillCreates, splitBlockedPuts, getAllRpcs, getRpcs,
      getCurRpcs, getRowsRead, getRowsResp, getBytes, tabletGets, bucketGets, segGets, segBgets,
      spillGets, bloomskips, mtGetRpcs, mtGetCurRpcs, valueCacheUsedSize, valueCacheLookups,
      valueCacheHits, valueCacheFills, spillmapCacheUsedSize, spillmapCacheLookups,
      spillmapCacheHits, spillmapCacheFills, segmentmapCacheUsedSize, segmentmapCacheLookups,
      segmentmapCacheHits, segmentmapCacheFills, rowIndexIOBytesSaved, rowIndexIOs, scanRpcs,
      scanCurRpcs, scanRowsReturned, scanRowsRead, scanBytes, bucketScans, segScans, spillScans,
      spillScanRows, ldbReads, blockReads, scanRASegments, scanRASpills, scanRAAdviseRanges,
      scanRABlocks, scanRASessions, incrementRpcs, incrementCurRpcs, incrementRowsWritten,
      incrementBytes, checkAndPutAllRpcs, checkAndPutRpcs, checkAndPutCurRpcs,
      checkAndPutRowsWritten, checkAndPutBytes, updateAndGetAllRpcs, updateAndGetRpcs,
      updateAndGetCurRpcs, updateAndGetRowsWritten, updateAndGetBytes, appendRpcs, appendCurRpcs,
      appendRows, appendBytes, tabletLookupRpcs, tabletLookupCurRpcs, importSegmentRpcs,
      importBucketRpcs, getPartitionSplitsRpcs, latency[9], dhl[9], totalDHL, lastTotalDHL,
      numLargeScans;
};

struct DBReplStats {
  // A type declared inside takes no room by itself; the members made of it below do, 16 bytes
  // each.
  struct verbose {
    StatCounter bytesSent, bytesPending;
  };
  StatCounter bytesReceived, putsReceived, putsSent, bucketsSent, preCompressedBytesSent,
      postCompressedBytesSent;
  // These four follow six single counters, so replication begins 48 bytes into the group and its
  // bytesPending lies at 56.
  verbose replication, secondaryIndex, logCompaction, cdc;
};

struct SkarelStats {
  StatCounter produceRpcs, produceMsgs, produceBytes, listenRpcs, listenCurRpcs, listenMsgs,
      listenBytes;
};

struct FileServerTierStats {
  StatCounter numIncomingPurges, numIncomingRecallWrites, numOutgoingReadRecalls,
      numOutgoingWriteRecalls, numRecallDrops;
};

// Eight counters, 64 bytes, from 6080 to 6144.
struct VcdMapStats {
  StatCounter vcdInsert, vcdInsertExt, vcdDelete, vcdDeleteExt, vcdPurge, vcdPurgeExt, vcdRecall,
      vcdRecallExt;
};

// Eleven counters, 88 bytes, which bring the last group to 6232.
struct HeartBeatStats {
  StatCounter numACRs, toQueryDiva, queryDiva, becomeMaster, resyncCon, activeCon, pendingQuery,
      pendingActive, numCon, numSnapCon, numStaleCon;
};

// Its 34 counters end the record at 6504, where the record of the next instance begins. Even a
// counter added at the very end would therefore shift the records of instance 1 and up for peers
// that keep the old size.
struct QUONStats {
  StatCounter NumObjectPut[4], NumObjectGet[4], ObjectPutSizeBytes, ObjectGetSizeBytes,
      NumObjectDeletes, NumObjectDeleteMarkers, NumObjectPurges, NumObjectMultipartList,
      NumObjectMultipartInit, NumObjectMultipartAbort, NumObjectMultipartComplete,
      NumObjectPartList, NumObjectPartPuts, ObjectPartPutSizeBytes, NumMPObjectPartCopies,
      NumMPObjectPartStitches, MPObjectPartCopyBytes, MPObjectPartStitchBytes, NumObjectInfo,
      NumObjectList, NumSetAcl, NumSetTags, NumBucketCreate, NumBucketDelete, NumBucketModify,
      NumBucketInfo, NumBucketList, NumBucketStat;
};

}  // namespace kivo::fs
