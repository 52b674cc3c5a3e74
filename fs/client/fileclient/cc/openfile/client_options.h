// The client's options: in the Hadoop site file, in "conf/dbclient.conf", and by call.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/base/client_init_params.h"

namespace kivo::fs {

class GTrace;

// The settings with which the process will be initialised. Guarded by clientInitMutex.
extern KivClientInitParams& clientInitParams;

// What the site file sets beside the client's own settings. For keys that the cluster table knows
// too, see clustertable.h.
struct InterfaceOptions {
  std::string workingDir;       // of relative paths; empty: the user's directory
  int staleClientCleanInt = 0;  // seconds between two looks for clients that nobody uses; 0: none
};

// Reads the options. Those that the file lacks, or that make no sense, stay as they are. -1 when
// there is no site file to be found.
[[nodiscard]] int parseOptions(const char* coreSitePath, KivClientInitParams* params,
                               InterfaceOptions* options);

// ==== For tables and streams

// Reads "conf/dbclient.conf", of lines "key=value". -1 when it cannot be read.
[[nodiscard]] int getDbClientConf(KivClientInitParams* params);

// What the streams client wants before it connects. What is not given stays as it is.
struct DBClientOptions {
  GTrace* gt = nullptr;         // takes the log lines, unless the process has a tracer already
  int numThreads = 0;           // that send what was written
  int dbPutBufferMaxMemMb = 0;  // PUT_BUFFER_MEMORY_THRESHOLD
  // The site file no longer changes these two.
  int rpcTimeoutSec = 0;
  std::optional<bool> doHardMount = {};
  std::optional<bool> skipCoreSiteXml = {};  // the site file is not read at all
};
void SetDBClientOptions(const DBClientOptions& options);

extern std::atomic<bool> g_skipCoreSiteXml;

inline uint32_t getTableOpenThresholdSec() { return ClientSettings().tableOpenThresholdSec; }
inline bool IsScanBackGroundFetchEnabled() { return !ClientSettings().scanDisableBackgroundFetch; }
inline uint64_t GetScanPrefetchBytes() { return ClientSettings().scanPrefetchBytes; }
inline bool getAsyncSubscriptionCallbackEnabled() {
  return ClientSettings().asyncSubscriptionCallbackEnabled;
}

}  // namespace kivo::fs
