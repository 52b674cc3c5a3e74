// Counts the memory that arenas hold, by the owner named at their construction. Off unless
// somebody raises MemDebugEnabled, in a debugger or a test.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

// clang-format off
#define KIVO_ARENA_TAGS(X)                                                                         \
  X(TagMisc) X(TagPut) X(TagLogWriter) X(TagMemIndex) X(TagBucketRec) X(TagSpill)                  \
  X(TagPrefetchScanner) X(TagColSet) X(TagValueCache) X(TagSpillGet) X(TagSpillScan)               \
  X(TagSkarel) X(TagBucketRowFetcher) X(TagJsonComparator) X(TagArAggregator) X(TagArSender)       \
  X(TagInitPid1) X(TagInitPid2) X(TagTopicPurge) X(TagRowIndexInfo) X(TagFPTree)                   \
  X(TagArrayElementFilter) X(TagLcUserTopic) X(TagPartition) X(TagRowBuilder) X(TagInitPidTGWA)    \
  X(TagSkarelRecoveryTGWA) X(TagTopicAsyncTGWA) X(TagMTGGetOneTGWA) X(TagUpdateAndGetOneRowTGWA)   \
  X(TagGetOneTGWA) X(TagApplyFilterTGWA) X(TagAtomicUpdateTGWA) X(TagTransformDeleteTopTGWA)       \
  X(TagStack) X(TagValueCache2) X(TagSiDecoder) X(TagTopicMetaFetchTGWA) X(TagBucketRowFetcher2)   \
  X(TagMergeScanner) X(TagPartitionGetWA) X(TagGetContext) X(TagSpillScanner) X(TagMergeRowDesc)   \
  X(TagIpStateCleanup) X(TagUpdateAndGet) X(TagJsonUpdateAndGet) X(TagKMetadata)                   \
  X(TagKFindCoordinator) X(TagKJoinGroup) X(TagKSyncGroup) X(TagKHeartbeat) X(TagKLeaveGroup)      \
  X(TagKOffsetCommit) X(TagKOffsetFetch) X(TagKListGroups) X(TagKDescribeGroups)                   \
  X(TagKDeleteGroups) X(TagKApiVersions) X(TagKFetch) X(TagKFallback) X(TagSkarelGroup)            \
  X(TagKListOffsets) X(TagKWLPAdminAPIs) X(TagKProduce) X(TagDDMFilter) X(TagBrask)                \
  X(TagOLTStats) X(TagMax)
// clang-format on

namespace kivo::fs::ArenaDbg {

#define KIVO_ARENA_TAG(tag) tag,
// Numbers the tags from 0 in the order of the list. TagMax must stay last: its value is then the
// number of real tags, which sizes AllocCnt.
enum Id : uint32_t { KIVO_ARENA_TAGS(KIVO_ARENA_TAG) };
#undef KIVO_ARENA_TAG

#define KIVO_ARENA_TAG(tag) #tag,
// Made from the same list, so Names[tag] always fits its Id.
inline constexpr const char* Names[] = {KIVO_ARENA_TAGS(KIVO_ARENA_TAG)};
#undef KIVO_ARENA_TAG

// The counters of one tag, shared by the arenas that carry it, on whatever threads they live.
// Outstanding values fall again when memory is freed, totals only grow. Each counter is atomic by
// itself, so a reader may see them out of step with one another.
struct MemoryUse {
  std::atomic<int64_t> outstandingArenas, totalArenas;
  std::atomic<int64_t> outstandingBytes, totalBytes;
  std::atomic<int64_t> outstandingBlocks, totalBlocks;
  // A block of 4096 bytes has a bit width of 13 and counts in entry 12. Blocks of 2^30 bytes and
  // more share the last entry, 30.
  std::array<std::atomic<int64_t>, 31> sizes;  // entry k: blocks of 2^k up to 2^(k+1) bytes
};

// Raise it before the arenas of interest are made: one that exists already would later subtract
// blocks that were never added.
inline std::atomic<bool> MemDebugEnabled = false;
// Indexed by tag. TagMax has no entry here and must not be given to an arena.
inline std::array<MemoryUse, TagMax> AllocCnt;

}  // namespace kivo::fs::ArenaDbg
