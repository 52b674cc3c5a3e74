// A daemon starts, connects, and says for whom it acts.

#include <cstring>
#include <fstream>
#include <mutex>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/client_stats.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/daemon/call.h"
#include "fs/client/fileclient/cc/daemon/daemon_file.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/lookupcache.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/gtrace.h"
#include "fs/common/words.h"
#include "fs/proto/diva.pb.h"
#include "fs/rpc/gtrace_program.h"

using namespace kivo::fs;

namespace {

// Only the first word of /proc/self/comm counts. With library index 2 the name is "knfs4ga2" under
// ganesha.nfsd and "kfuse2" under any other command, or when the file can't be read and the word
// stays empty.
std::string ProcessName(uint32_t libIndex) {
  std::string command;
  std::ifstream("/proc/self/comm") >> command;
  return (command == "ganesha.nfsd" ? "knfs4ga" : "kfuse") + std::to_string(libIndex);
}

// Threads may still read a name that is replaced, so none is ever freed.
void SetClustersFile(const char* path) {
  // A list never moves its strings, so the pointer handed out earlier stays good as more paths are
  // added. TakeSettings calls this under clientInitMutex, which guards the list.
  static auto* names = new std::list<std::string>;
  g_clusterConfFile = names->emplace_back(path).c_str();
}

// Runs under clientInitMutex, as fuseInit may be called more than once. A null path keeps what was
// set before, and the NFS4 mark and flushInline can be turned on here but not off again. The other
// settings take the value of the latest call.
void TakeSettings(const init_params_t& config) {
  std::lock_guard lock(clientInitMutex);
  SetMaxRASessions(config.ra_sessions);
  if (config.ticket_path) Security::SetUserTicketPath(config.ticket_path);
  if (config.conf_file) SetClustersFile(config.conf_file);
  if (config.isNFS4Client) {
    addReferralsCb = config.addReferralsCb;
    clearReferralsCb = config.clearReferralsCb;
    g_isNfs4Client = true;
  }
  usePhantomFilesDir = config.usePhantomFilesDir;
  // The client settings are replaced as a whole, so a copy is changed and set, and only if the
  // flag is not on yet.
  if (config.flushInline && !ClientSettings().flushInline) {
    KivClientInitParams params = ClientSettings();
    params.flushInline = true;
    SetClientSettings(params);
  }
  confFastLocalDirectIO = config.fastLocalDirectIO;
  confEvenlySpreadData = config.evenlySpreadData;
  // The exported variable is a plain int, so the store goes through an atomic_ref in case other
  // threads are at it.
  std::atomic_ref<int>{g_libIndex}.store(config.lib_index);
  // What follows serves only the callback forms, so a daemon that makes just blocking calls starts
  // no pools here.
  if (!config.asyncMode) return;
  // Both tell the log what goes wrong, and start with their first user if they are not there.
  (void)KivoThreadPool::InitForClient();
  (void)AsyncTaskExecutor::Init(2);
  // Has to come after the NFS4 mark is settled above, since the mark picks the kind of client.
  g_asyncWASlabs.Init(g_isNfs4Client ? diva::NFS_V4 : diva::POSIX_CLIENT_FUSE);
}

// The operation acts for that user, who has been looked up.
Task<int> MakeCredentials(Op& op, const FuseCreds* user, void** out) {
  // A refusal here leaves *out untouched, as out itself may be null. From here on *out is null
  // unless the credentials are complete.
  if (!op.hasClient() || !user || !out) co_return AsRefusal(EINVAL);
  *out = nullptr;
  // The message belongs to this coroutine until AddCredentials succeeds. Then the daemon owns it
  // and gives it back through clear_client_creds; on an error it is freed here.
  auto creds = std::make_unique<CredentialsMsg>();
  const int err = op.AddCredentials(creds.get());
  if (err == 0) {
    *out = creds.release();
  } else {
    KTRACE(FuseSupportAsync, Err, "AddCreds err %d", err);
  }
  co_return err;
}

// Blocks until the divas have answered. The text in noFs goes with the check for a null fs, and is
// all that sets the two exported callers apart.
int DiskStatus(hdfsFS fs, const char* noFs, uint64_t* capacity, uint64_t* used) {
  Call call(fs, kMinusOne, {{fs, noFs}});
  if (!call) return call.refusal();
  return call.Wait(call.client().cidCache_->divas().getDiskStatus(call.op(), capacity, used));
}

}  // namespace

extern "C" {

KIVO_EXPORT int g_libIndex = 0;

// The order matters: init comes first, then the settings, and only then is the chunk size read
// from the configuration and handed back in config, which is thus both input and output. A failure
// of init ends the call before any setting is taken.
KIVO_EXPORT int fuseInit(const char* logFile, init_params_t* config) {
  if (IsForkedChild()) return Report(ENOTCONN);
  if (!config) return Report(EINVAL);
  const std::string processName = ProcessName(config->lib_index);
  // The cast comes before the max, so 0 threads, or a number that is negative as an int, becomes
  // 1. The process name is kept in a local string because init gets only a pointer to it.
  if (init({.numRpcThreads = std::max(static_cast<int>(config->numRpcThreads), 1),
            .numListenThreads = 1,
            .coreSitePath = config->core_site_path,
            .confFile = config->conf_file,
            .logFile = logFile,
            .processName = processName.c_str()}) != 0) {
    return Report(EIO);
  }
  TakeSettings(*config);
  config->chunksize = ccp.load()->fuseChunkSize;
  KTRACE(FuseAPI, Err,
         "Shmid to be used by the client debug tool %d, qelt %u, libindex %d, async_mode %d",
         GT.load()->get_shmid(), config->qelt_shmid, static_cast<int>(config->lib_index),
         config->asyncMode);
  KTRACE(FuseAPI, Err, "Shmid for client qelt: %d\n", g_clientShmid.load());
  return 0;
}

// Whoever passes fs finds it null after every failure, since it is cleared first and set last.
// Until then the unique_ptr owns the handle, so an early return frees it. The clusterid is
// optional.
KIVO_EXPORT int fuseConnectCluster(const char* cluster, hdfsFS* fs, uint64_t* clusterid) {
  if (fs) *fs = nullptr;
  if (IsForkedChild()) return Report(ENOTCONN);
  if (!cluster || !fs) return Report(EINVAL);
  // The word "default" stands for the configured cluster, and there may be none; that null is what
  // the next check turns into ENOENT.
  if (SameWord(cluster, "default")) cluster = getDefaultClusterName();
  if (!cluster) return Report(ENOENT);
  auto handle = std::make_unique<hdfs_internal>();
  if (int err = GetKivClient(cluster, &handle->client)) return Report(err);
  handle->isDaemons = true;
  KivClient& client = *handle->client;
  client.isFuseClient_ = true;
  client.direntCache_->Disable();  // the daemon, or its kernel, has one
  client.cidCache_->lifetimeSecs_ = 3600;
  static std::once_flag exported;
  // The program belongs to the process and not to a cluster, so a second connection must not
  // export it again.
  std::call_once(exported, [] { RpcThr::ExportProgram(new GTraceProgram); });
  if (clusterid) *clusterid = client.clusterId_;
  *fs = handle.release();
  return 0;
}

// The count is -1 until the names are known, and after that the number of entries filled in. Each
// entry comes from strdup, so the caller has to free it.
KIVO_EXPORT int fuseGetClusters(char** list, int num, int* count) {
  if (count) *count = -1;
  if (IsForkedChild()) return Report(ENOTCONN);
  if (!ccp) return Report(EIO);
  if (!list || num < 0 || !count) return Report(EINVAL);
  std::vector<std::string> names;
  // Cleared so that a value found after a failure comes from GetClusters; if it set none, EIO is
  // given.
  errno = 0;
  if (ccp.load()->GetClusters(num, &names) != 0) return errno != 0 ? errno : errno = EIO;
  *count = 0;
  for (const std::string& name : names) {
    // The count moves on only after a copy succeeded, so when memory runs out it still tells how
    // many entries there are to free.
    if (!(list[*count] = strdup(name.c_str()))) return ENOMEM;
    ++*count;
  }
  return 0;
}

KIVO_EXPORT int fuseMarkClient(hdfsFS fs, uint32_t) { return GetKivClntFromFS(fs) ? 0 : -1; }

// Names the user for the calling thread alone. A daemon has to call it on each thread before that
// thread makes blocking calls for the user.
KIVO_EXPORT int fusePopulateUserInfo(hdfsFS fs, uid_t uid, gid_t gid, uint32_t clientIp) {
  const Call call(fs, kMinusOne, {{fs, "Null fs"}});
  if (call) SetThreadLocalUserInfo(uid, {}, gid, {}, clientIp);
  return call.Result(0);
}

// It refuses on a queue as well, once there are queues.
KIVO_EXPORT void get_client_creds(hdfsFS fs, FuseCreds* inCreds, void** outCreds, CallbackFunc cb,
                                  void* cbArg, void*) {
  // The slot for credentials is null, as this call is the one that makes them. A null fs gives a
  // null client, which MakeCredentials refuses.
  AsyncCall call({nullptr, cb, cbArg, fs ? fs->client.get() : nullptr}, {kMinusOne, kCode},
                 {clientInit.load()});
  if (!call) return;
  Op& op = call.op();
  // The user has to be entered before the coroutine starts, because AddCredentials works for the
  // user the operation has by then. Without inCreds this is skipped, and MakeCredentials answers
  // EINVAL.
  if (op.hasClient() && inCreds) {
    const currentUserInfo user{
        .userID = inCreds->uid, .egid = inCreds->gid, .clientIp = inCreds->clientIp};
    op.Enter(op.client(), {user, nullptr});
  }
  call.StartOn(GetYormCpuQid(0), MakeCredentials(op, inCreds, outCreds));
}

// The type must match what MakeCredentials released, or the wrong destructor would run. Null does
// nothing, and a pointer may be given only once.
KIVO_EXPORT void clear_client_creds(hdfsFS, void* creds) {
  delete static_cast<CredentialsMsg*>(creds);
}

// Gives 0 for a null fs but -1 for one without a client, so a caller should not take every nonzero
// answer for a yes.
KIVO_EXPORT int fuseIsPartOfGroup(hdfsFS fs, uid_t uid, gid_t gid) {
  if (!fs) return 0;
  const ClientLease* client = GetKivClntFromFS(fs);
  return client ? (*client)->IsPartOfGroup(uid, gid) : -1;
}

// The answer is the return value, and the callback is never called, so a caller must not wait for
// it.
KIVO_EXPORT int fuseAsyncIsPartOfGroup(hdfsFS fs, uid_t uid, gid_t gid, FuseCreds*, CallbackFunc,
                                       void*, void*) {
  return fuseIsPartOfGroup(fs, uid, gid);
}

KIVO_EXPORT int fuseGetDiskStatus(hdfsFS fs, uint64_t* capacity, uint64_t* used) {
  return DiskStatus(fs, "Null fs", capacity, used);
}

KIVO_EXPORT int get_diskstatus(hdfsFS fs, uint64_t* cap, uint64_t* used) {
  return DiskStatus(fs, "fs is NULL", cap, used);
}

// As with the group question, this blocks, answers by its return value and leaves the callback
// alone.
KIVO_EXPORT int get_diskstatus_async(hdfsFS fs, uint64_t* cap, uint64_t* used, FuseCreds*,
                                     CallbackFunc, void*, void*) {
  return get_diskstatus(fs, cap, used);
}

KIVO_EXPORT uint64_t get_time_of_day() { return WallMillis(); }

}  // extern "C"
