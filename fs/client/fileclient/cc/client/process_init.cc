/*
 * Starts the process-wide parts of the client once: RPC time-outs and threads, client ids, shared
 * statistics, shared memory and the write queue. JavaInit takes clientInitMutex, runs common_init
 * and, given settings, hadoop_common_init, and sets clientInit when all of it has worked. Each
 * half keeps a plain static flag of its own, so both rely on the caller's mutex. The length of one
 * RPC try in RpcBinding ties the halves together: common_init gives it a default, and the second
 * half may change it and caps the connect time-out by it.
 */
#include "fs/client/fileclient/cc/client/process_init.h"

#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/large_page_pool.h"
#include "fs/client/fileclient/cc/base/shmem.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/base/task_executor.h"
#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/util/client_debug_program.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/errors.h"
#include "fs/common/net/ipaddr.h"
#include "fs/common/trace/client_tracing.h"
#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/standard_error.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/runtime_log.h"
#include "fs/rpc/rdma/rdma_init.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_call.h"

namespace kivo::fs {

std::mutex clientInitMutex;
std::atomic<bool> clientInit = false;

namespace {

constexpr int kRpcTimeoutSec = 300;
constexpr int kMinRpcTimeoutSec = 30;
constexpr int kMaxRpcTimeoutSec = 904;
constexpr int kMinShmemPages = 2560;
constexpr int kPageSize = 8192;

std::atomic<bool> g_isForkedChild = false;
std::atomic<bool> g_isRpcTimeoutSet = false;

int StartRpc(const CommonInitOptions& options) {
  const RpcStartOptions start{
      .processName = options.processName,
      .clusterName = options.clusterName,
      .isClient = true,
      .forceDisableVmSplice = true,
      .numThreads = std::max<int>(options.numListenThreads, ClientDebugProgram::IsWanted())};
  constexpr int kBindTries = 300;
  int result = -EADDRINUSE;
  for (int tries = 1; result == -EADDRINUSE; ++tries) {
    if (!options.disableRdmaTransport) InitRdmaHelper(false);
    result = RpcThr::Initialize(start, options.numRpcThreads);
    // The last try leaves before the sleep, so 300 tries sleep 299 seconds at most. Success and
    // other errors end the loop by its condition.
    if (!options.retryOnBindError || tries == kBindTries) break;
    if (result == -EADDRINUSE) SleepFor(std::chrono::seconds(1));
  }
  if (result >= 0) return 0;
  PrintError("Failed to initialize Rpc, error %s(%d)\n", STRERROR(result), result);
  return result;
}

// Names the process to the file servers: its host in the upper half, its process id in the lower.
void NameProcess() {
  const std::vector<IpAddr> ips = RpcThr::GetLocalIpAddresses();
  // Without a local address the upper half is 0 and the process id alone makes up the id.
  // Otherwise the shift keeps the low 32 bits of the hash.
  const uint64_t host = ips.empty() ? 0 : ips.front().hash();
  ReadaheadClientId = host << 32 | static_cast<uint32_t>(getpid());
  ScanaheadClientId = host << 32 | static_cast<uint32_t>(getpid()) << 16;
}

void ShareStatistics() {
  int shmid;
  if (Stats* shared = Stats::CreateAnonymousShm(sizeof(Stats), &shmid, StatsProcessIdClient)) {
    clientStats = shared;
    g_clientShmid = shmid;
  } else {
    KTRACE(Client, Warn, "Failed to allocate shared memory for saving client statistics");
  }
}

// Sets the time-outs of the RPC layer.
void SetRpcLimits(const KivClientInitParams& params) {
  // Settings below 30 seconds, 0 among them, keep the current time-out without a message. Above
  // 904 SetRpcTimeoutSec refuses and the time-out stays too.
  if (params.rpcTimeoutSec >= kMinRpcTimeoutSec) SetRpcTimeoutSec(params.rpcTimeoutSec);
  if (params.connectTimeout > 0) {
    // Connecting may take no longer than one try, so the time-out must be set first: with 90
    // seconds a try has 29, and a wish of 500000 ms becomes 29000.
    RpcBinding::connectTimeoutMillis_ =
        std::min(params.connectTimeout, RpcBinding::timeoutSeconds_ * 1000);
  }
  if (const unsigned threshold = params.bindingInactiveThreshold) {
    // A binding is refreshed well before its server would drop it, but not all the time.
    unsigned seconds = static_cast<unsigned>(threshold * uint64_t{3} / 4);
    if (seconds > 0) seconds = std::max(seconds, 300u);
    // The field counts tenths of a second: a threshold of 1000 seconds gives 750, stored as 7500.
    RpcBinding::inactiveThreshold100Millis_ = seconds * 10;
    KTRACE(Client, Debug, "binding inactive threshold seconds : requested %u actual %u", threshold,
           seconds);
  }
}

// A number from the environment.
template <class Number>
bool FromEnvironment(const char* name, Number* number) {
  const char* text = getenv(name);
  // Unset leaves *number untouched, so callers read it only after true or give it a value first.
  if (!text) return false;
  using Limits = std::numeric_limits<Number>;
  // The text is parsed as int64_t, so a wider maximum, that of uint64_t, is cut to INT64_MAX. Text
  // that is no number counts as 0, and a negative number becomes 0 for unsigned types.
  const int64_t most = std::min<uint64_t>(Limits::max(), INT64_MAX);
  *number = std::clamp<int64_t>(strtoll(text, nullptr, 10), Limits::min(), most);
  return true;
}

// Most containers have an IPC namespace of their own, with its own ids of shared memory. A server
// outside would find another process's segment under the id of this one's.
bool IsInFirstIpcNamespace() {
  constexpr ino_t kFirst = 0xEFFFFFFF;  // IPC_NS_INIT_INO of linux/nsfs.h
  struct stat found;
  // stat follows the link to the namespace itself, whose inode number is its identity. If it fails
  // the answer is false, which turns local I/O off in hadoop_common_init.
  return stat("/proc/thread-self/ns/ipc", &found) == 0 && found.st_ino == kFirst;
}

int StartWriting(const KivClientInitParams& params) {
  const int pages = params.memPoolSize != 0 ? std::max(params.memPoolSize, kMinShmemPages) : 0;
  const ShMemSizes sizes = getEnvShMemVariables(pages);
  KTRACE(Client, Debug, "shmemsize: %d raSize: %d largePagePoolSize: %d", sizes.total,
         sizes.readAhead, sizes.largePagePool);
  if (int err = shmem.Init(sizes.total, sizes.readAhead, sizes.largePagePool)) {
    PrintError("shmem init of %d pages failed, error: %s(%d)\n", sizes.total, STRERROR(err), err);
    return err;
  }
  if (sizes.largePagePool != 0) largePagePool.Init(sizes.largePagePool);
  (void)g_WriteQueue.Init(params.get_numWriters());  // a client that opens tries again
  return 0;
}

}  // namespace

bool IsForkedChild() { return g_isForkedChild; }

bool useAsyncDataProcs() {
  // Static, so that one sight of "1" sticks: the answer stays true even if the variable is changed
  // later.
  static std::atomic<bool> wanted = false;
  const char* text = getenv("KIVO_USE_ASYNC_DATA_PROCS");
  if (text && strcmp(text, "1") == 0) wanted = true;
  return wanted;
}

int SetRpcTimeoutSec(int seconds) {
  if (seconds < kMinRpcTimeoutSec) {
    PrintError("seconds should be >= %d \n", kMinRpcTimeoutSec);
    errno = EINVAL;
    return -1;
  }
  if (seconds > kMaxRpcTimeoutSec) return -1;
  // 300 seconds give a try 99, 30 give 9; the division rounds down, so three tries stay at least 2
  // seconds below the request's total.
  RpcBinding::timeoutSeconds_ = (seconds - 2) / 3;  // of one of three tries
  g_isRpcTimeoutSet = true;
  return 0;
}

int common_init(const CommonInitOptions& options) {
  static bool done = false;
  if (done) return 0;
  // Static, so that the handler is registered once however often a failed start is repeated. A
  // failed registration is remembered too, and every later call returns its error.
  static const int watched = pthread_atfork(nullptr, nullptr, [] { g_isForkedChild = true; });
  if (watched != 0) return watched;
  (void)InitGT(nullptr, nullptr,
               kTraceTextLength);  // says itself what went wrong; log lines then go nowhere
  TraceProtobufRuntime();
  if (!g_isRpcTimeoutSet) SetRpcTimeoutSec(kRpcTimeoutSec);  // the host may have chosen before
  if (options.numRpcThreads != 0) {
    if (int err = StartRpc(options)) return err;
  }
  NameProcess();
  ShareStatistics();
  done = true;
  return 0;
}

ShMemSizes getEnvShMemVariables(int defSize) {
  int total = defSize;
  if (int pages; FromEnvironment("KIVO_CLIENT_SHMEM", &pages)) {
    if (pages >= kMinShmemPages) {
      total = pages;
    } else {
      KTRACE(Client, Err, "Minimum value for KIVO_CLIENT_SHMEM is 2560 pages (i.e, 20 MB)");
    }
  }
  int share = 0;
  if (FromEnvironment("KIVO_CLIENT_RASHARE", &share) && (share < 0 || share > 100)) {
    KTRACE(Client, Err,
           "Invalid value for env variable KIVO_CLIENT_RASHARE, value should be between 0 to 100 "
           "percentage");
    share = 0;
  }
  int largePages = 0;
  if (uint64_t bytes; FromEnvironment("KIVO_CLIENT_ADDITIONAL_SHMEM", &bytes)) {
    constexpr uint64_t kMinBytes = 16 << 20;
    constexpr uint64_t kMaxBytes = uint64_t{1} << 40;
    if (bytes < kMinBytes) {
      KTRACE(Client, Err, "Too low value for env variable KIVO_CLIENT_ADDITIONAL_SHMEM %llu %s",
             static_cast<unsigned long long>(bytes), getenv("KIVO_CLIENT_ADDITIONAL_SHMEM"));
    }
    // Too small a value is logged yet raised to the minimum: 16777215 bytes become 16 MiB, which
    // is 2048 pages. The upper bound of 1 TiB is 2^27 pages and so fits an int.
    largePages = static_cast<int>(std::clamp(bytes, kMinBytes, kMaxBytes) / kPageSize);
  }
  // The share is taken of the pages without the large ones, in 64 bits because total * 100 can
  // exceed an int. 2561 pages at 50 percent give 1280 for reading ahead, and 2049 large pages
  // bring the total to 4610.
  return {.total = total + largePages,
          .readAhead = static_cast<int>(int64_t{total} * share / 100),
          .largePagePool = largePages};
}

int hadoop_common_init(const KivClientInitParams& params) {
  static bool done = false;
  // A call after a failure runs the steps from the top again, since done is set at the end.
  if (done) return 0;
  SetClientSettings(params);
  if (!params.allTrace.empty()) SetClientTracing(params.allTrace.c_str());

  SetRpcLimits(params);
  if (params.disableLocalIO || !IsInFirstIpcNamespace()) configuredLocalIO = false;
  if (params.slowOpsThreshold > 0) slowOpsTraceThreshold = params.slowOpsThreshold;
  if (uint32_t seconds; FromEnvironment("KIVO_CIDCACHE_EXPIRE_SECS", &seconds)) {
    SetExpireCidCacheInSecs(seconds);
  }
  // Before the writers: those take as many threads as the host may have.
  if (int err = KivoThreadPool::InitForClient()) return err;
  if (int err = StartWriting(params)) return err;
  if (useAsyncDataProcs()) {
    if (int err = AsyncTaskExecutor::Init(2)) return err;
    g_useAsyncDataProcs = true;
  }
  const char* daemon = getenv("KIVO_DAEMON");
  if (daemon && strcmp(daemon, "velmoran") == 0) isPrivilegedProcess = true;
  done = true;
  return 0;
}

int JavaInit(const KivClientInitParams* params, int numRpcThreads) {
  if (clientInit) return 0;
  std::lock_guard lock(clientInitMutex);
  // Checked again under the mutex: another thread may have finished the start while this one
  // waited.
  if (clientInit) return 0;
  // Before the RPC layer, which lets nobody in without a ticket if the cluster is a secure one.
  if (!ccp) ccp = new FCClusterConfParser;
  if (int err = common_init({.numRpcThreads = numRpcThreads,
                             .retryOnBindError = params && params->bindRetries,
                             .clusterName = ccp.load()->GetDefaultClusterName(),
                             .disableRdmaTransport = !params || params->disableRdmaTransport})) {
    KTRACE(Client, Err, "common_init: failed with err: %d", err);
    return err;
  }
  // Without settings the second half is skipped, yet clientInit is set below, so settings given by
  // a later call are not applied.
  if (params) {
    if (int err = hadoop_common_init(*params)) return err;
  }
  // Last, because callers that see it true skip the mutex and use what the start has set up.
  clientInit = true;
  return 0;
}

}  // namespace kivo::fs
