// What all clients of the process share: its start, once.
#pragma once

#include <atomic>
#include <mutex>

namespace kivo::fs {

struct KivClientInitParams;

// Held while the process is initialised, by whichever interface comes first. Outermost of all.
extern std::mutex clientInitMutex;
// The process is initialised. Set with the mutex held.
extern std::atomic<bool> clientInit;

// Whether this process was forked off one that had been initialised. The library's threads did not
// come along, and some lock may be held for good: each call must fail before it does anything.
bool IsForkedChild();

struct CommonInitOptions {
  int numRpcThreads = 1;  // 0: no RPC layer
  bool retryOnBindError = false;
  const char* processName = nullptr;
  const char* clusterName = nullptr;
  bool disableRdmaTransport = true;
  int numListenThreads = 0;
};

// The two halves of the start, in this order and with the mutex held. Each does its work once: a
// repeated call goes on where a failed one stopped. Log lines, the RPC layer, the host's addresses
// and the statistics; then what the settings ask for: threads, shared memory, time-outs.
[[nodiscard]] int common_init(const CommonInitOptions& options);
[[nodiscard]] int hadoop_common_init(const KivClientInitParams& params);

// Starts any process, not only those that run Java: both halves of the start with settings, without
// them the first. Each new client calls it, on any thread.
[[nodiscard]] int JavaInit(const KivClientInitParams* params, int numRpcThreads);

// How long a request may take with all its tries, 30 to 904 seconds. Else -1, below also EINVAL in
// errno.
int SetRpcTimeoutSec(int seconds);

// Whether KIVO_USE_ASYNC_DATA_PROCS is 1, or ever was.
bool useAsyncDataProcs();

// How many pages of 8 KiB the shared memory has, as the settings and the environment ask for it.
struct ShMemSizes {
  int total;
  int readAhead;      // of these, for reading ahead
  int largePagePool;  // of these, for large pages
};
ShMemSizes getEnvShMemVariables(int defSize);

}  // namespace kivo::fs
