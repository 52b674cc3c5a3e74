// The settings of the file client.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace kivo::fs {

// Filled by the interfaces from the site file, the caller's options and the like. A number that is
// 0 stands for the built-in value unless its line says otherwise.
struct KivClientInitParams {
  // Log lines
  // The level of all modules, a name as SetClientTracing takes it. The cluster table has set it
  // from the same key (fs.kivo.trace) when the process starts; then this one counts, unless it is
  // empty.
  std::string allTrace;
  int slowOpsThreshold = 0;  // milliseconds from which on an operation is logged as slow

  // Requests
  bool hardMount = true;  // tries without end as long as an error may go away
  int rpcTimeoutSec = 0;
  int connectTimeout = 0;                 // milliseconds
  unsigned bindingInactiveThreshold = 0;  // seconds after which a connection counts as idle
  int rpcServerSelectFuncType = 0;        // how a container's server is chosen
  bool disableLocalIO = false;            // no shared memory with servers of this host
  bool disableRdmaTransport = true;
  bool bindRetries = false;  // wait for a port while none is free
  bool useSingleYormPort = false;
  bool shuffleDivaBindings = true;

  // What entry points fixed and the site file no longer changes
  bool rpcTimeoutOverridden = false;
  bool hardMountOverridden = false;

  // Reading and writing
  int memPoolSize = 2560;     // pages of 8 KiB in shared memory
  bool readBuffering = true;  // no effect
  int maxRAThreads = 0;
  int javaRAThreadsPerStream = 2;  // no effect
  bool aggregateWrites = true;
  bool flushUnaligned = false;
  bool flushInline = false;  // in the writer's thread
  int numWriters = 0;
  int overriddenDefaultNumberOfThreads = 0;
  bool idleFlusherEnabled = true;
  int idleFlusherTimeout = 3;        // seconds
  uint64_t fuseChunkSize = 2 << 20;  // no effect: that of the cluster table counts
  uint16_t maxRWClientSlabBufs = 1024;
  bool quonDirectTieredDataRead = true;

  // Names and users
  bool disableDirentCache = false;
  uint64_t uidCacheTimeoutSeconds = 1800;  // 0: no cache
  bool resolveUserAtServer = false;
  std::string spoofedUser = "root";  // no effect, like the next three
  int spoofedUid = 0;
  std::string spoofedGroup = "root";
  int spoofedGid = 0;
  bool setSeperateAuditPath = false;
  std::string ssoTokenPath;        // a single-sign-on token; empty: none
  int ticketRefreshInterval = 30;  // seconds

  // Tables and streams
  int dbPutBufSize = 0;
  int dbPutThresholdMB = 0;
  int dbPutThresholdSec = 0;
  int dbTableSchemaTTLMillis = 10'000;
  int dbTabletMapTTLMillis = 3'600'000;
  int dbTableCacheMaxLruSizeMB = 128;
  int dbTableCacheMaxSizeMB = 150;
  int tabletLruLimitKB = 0;
  int tableOpenThresholdSec = 3600;
  int blQueueSizeMB = 0;
  int blFlags = 0;
  int numThreadPoolThreads = 10;
  int maxThreadPoolQueueSize = 10'000;  // 0: no limit
  int maxThreadPoolBatchSize = 128;
  unsigned highPriThreadPoolThreads = 2;
  unsigned dbAsyncWorkThreads = 2;
  bool scanDisableBackgroundFetch = false;
  size_t scanPrefetchBytes = 0;
  bool asyncSubscriptionCallbackEnabled = false;

  bool bailOutOnLibMismatch = true;  // no effect: that of the cluster table counts
  unsigned highMemoryThresholdPercentageToDie = 0;

  // For entry points that want another number of flushers than the usual one. A negative number
  // changes nothing.
  void OverrideDefaultNumberOfThreads(int n) {
    if (n >= 0) overriddenDefaultNumberOfThreads = n;
  }
  int GetDefaultNumberOfFlushers() const {
    if (overriddenDefaultNumberOfThreads > 0) return overriddenDefaultNumberOfThreads;
    return aggregateWrites ? 8 : 64;
  }
  int get_numWriters() const { return numWriters > 0 ? numWriters : GetDefaultNumberOfFlushers(); }

  bool operator==(const KivClientInitParams&) const = default;
};

// The settings in force: built-in ones until the process is initialised, then those it was
// initialised with. A record never changes, but a table's user may bring another one. So read them
// where they are needed and keep no copies.
const KivClientInitParams& ClientSettings();
// For the process initialisation, and for tests before they start anything.
void SetClientSettings(const KivClientInitParams& params);

}  // namespace kivo::fs
