// How a process becomes the gateway: its security, its clusters, its pages and its counters.

#include <algorithm>
#include <set>

#include "baseutils/src/cc/security_helper.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/crew.h"
#include "fs/client/fileclient/cc/base/large_page_pool.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/client/fileclient/cc/gateway/call.h"
#include "fs/client/fileclient/cc/gateway/entries.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/client/fileclient/cc/tier/vol_cache.h"
#include "fs/common/cluster/clusterconf.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/stats.h"
#include "fs/common/words.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs::gateway {
namespace {

int Connect(const std::string& cluster, bool isQuon, ClientLease* client) {
  if (!isQuon) return GetKivClient(cluster.c_str(), client);
  return GetKivClient(cluster.c_str(), client,
                      {.numRpcThreads = 4,
                       .numThreadPoolThreads = 64,
                       .numFlusherThreads = 64,
                       .coreSitePath = "/conf/quon-core-site.xml"});
}

struct QuonTimerWA {
  GlobalDispatchWA gdWA;
  std::atomic<KivClient*> client;
} gQuonTimerWA;

void QuonTimer(void*, int) {
  gQuonTimerWA.client.load()->cidCache_->CheckMemoryThresholds();
  GlobalDispatch::AddTimed(60'000, &QuonTimer, nullptr, 0, &gQuonTimerWA.gdWA);
}

void QuonTimerInit() {
  g_isQuon = true;
  slabs.Init(slabs.client_);
  for (Slab* busy : {slabs.asyncReadWASlab_, slabs.asyncWriteProcWASlab_, slabs.kcWriteWASlab_}) {
    if (busy) busy->SetMaxFreeCount(256);
  }
  if (ClientSettings().quonDirectTieredDataRead) VolCache::InitForVcdReads();
  GlobalDispatch::ExecuteAt(ClientCpuQMasterDIVA, &QuonTimer, nullptr, 0, &gQuonTimerWA.gdWA);
}

void GetFileSystem(const char* clusterName, bool isQuon, uint64_t* fs, CallbackFunc cb, void* arg) {
  const bool isDefault = !clusterName || !*clusterName || SameWord(clusterName, "default");
  Find(nullptr, {cb, arg}, [=, name = std::string(isDefault ? "" : clusterName)] {
    ClientLease client;
    int err = isDefault ? GetClientFromPath("/", isQuon, &client) : Connect(name, isQuon, &client);
    if (err == 0) err = KivoThreadPool::Init();
    if (err != 0) return err;
    *fs = KeepForGood(*client);
    if (isQuon) {
      gQuonTimerWA.client = client.get();
      static std::once_flag once;
      std::call_once(once, QuonTimerInit);
    }
    return 0;
  });
}

void InitQUONStats(uint64_t* address) {
  constexpr int kSize = 212104;  // of the node's segment
  static_assert(kSize >= kStatsInstances * sizeof(Stats));
  static_assert(offsetof(Stats, quon) == 6232 && sizeof(QUONStats) == 272);
  const int key = Stats::GetYormPort();
  Stats* segment = Stats::AttachShm(key, kSize, StatsProcessIdQUON);
  if (!segment) segment = Stats::CreateShm(key, kSize, StatsProcessIdQUON, 0644);
  if (segment) serverStats = segment;
  *address = HandleOf(&StatsOf(0).quon);
}

}  // namespace

int InitSecurity(bool server) {
  ClusterConfParser clusters(nullptr);
  const char* cluster = clusters.GetDefaultClusterName();
  if (!cluster) return ENOENT;
  static auto& names = *new std::set<std::string>;  // the host may still look at an earlier one
  gni_ClusterName = names.insert(cluster).first->c_str();
  Security& security = *Security::GetSecurityInstance();
  if (!security.IsSecurityEnabled(cluster)) return 0;

  if (server) {
    if (int err = SecurityHelper::PopulateYormUtilsTicket()) return err;
  } else {
    const std::string path = Security::GetUserTicketAndKeyFileLocation();
    if (path.size() >= 1024) return ENOSPC;
    if (int err = security.LoadTicketFile(path)) return err;
  }
  TicketAndKey ticket;
  if (int err = security.GetTicketAndKeyForCluster(ServerKey, cluster, &ticket)) return err;
  if (ticket.userkey().key().empty()) return EINVAL;
  if (int err = security.SetKey(ServerKey, ticket.userkey())) return err;
  return security.SetKey(YormUtilKey, ticket.userkey());
}

void RunOn(LateCrew& crew, size_t threads, AsyncTask task) {
  if (crew.HasThreads(threads)) return crew.Add(task);
  AsyncTaskExecutor::SubmitTask(&task, 0);
}

void RunFinder(const AsyncTask& task) {
  static auto& finders = *new LateCrew("Finder", /*mostAtOnce=*/1, /*most=*/1024);
  (void)AsyncTaskExecutor::TaskExecInstance();  // has its size from now on
  RunOn(finders, std::max(AsyncTaskExecutor::GetPoolSize(), 1), task);
}

uint64_t KeepForGood(KivClient& client) {
  static std::mutex mutex;
  static auto& kept = *new std::map<KivClient*, ClientLease>;
  const std::lock_guard lock(mutex);
  kept.try_emplace(&client, client.shared_from_this());
  return HandleOf(&client);
}

int GetClientFromPath(const std::string& uri, bool isQuon, ClientLease* client, std::string* rest) {
  if (!uri.starts_with('/')) return EINVAL;
  bool isNamed = false;
  const std::string cluster = parseClusterName(uri, &isNamed);
  if (int err = Connect(cluster, isQuon, client)) return err;
  if (rest) {
    const size_t end = uri.find('/', uri.find(cluster, std::size("/kivo")));
    *rest = !isNamed ? uri : end == uri.npos ? "/" : uri.substr(end);
  }
  return 0;
}

int CreateCredentials(const GniCreds* creds, std::shared_ptr<const CredentialsMsg>* message) {
  if (!creds) return 0;
  if (creds->numGroups > std::ssize(creds->gids)) return EINVAL;
  auto made = std::make_shared<CredentialsMsg>();
  made->set_uid(creds->uid);
  for (int i = 0; i < creds->numGroups; ++i) made->add_gids(creds->gids[i]);
  *message = std::move(made);
  return 0;
}

}  // namespace kivo::fs::gateway

using namespace kivo::fs;
using namespace kivo::fs::gateway;

// Hosts count words: a member never moves.
static_assert(sizeof gniFileClientCalls == 28 * sizeof(void*) &&
              sizeof gniSharedMemoryCalls == 3 * sizeof(void*));
static_assert(sizeof(GniFid) == 12 && sizeof(GniCreds) == 72 && sizeof(GniPathWalkResultWA) == 56);

KIVO_EXPORT const char* gni_ClusterName = nullptr;

KIVO_EXPORT constinit GniFileClientCalls gniFileClientCalls = {
    .cgoCallback = nullptr,
    .fsAsyncInit = AsyncTaskExecutor::Init,
    .fileOpen = Open,
    .fileRead = ReadFile,
    .fileWrite = WriteFile,
    .fileClose = Close,
    .getFS = GetFileSystem,
    .createDanglingFid = CreateDanglingFid,
    .openFid = OpenFid,
    .statFid = FidStat,
    .statFile = FileStat,
    .syncFileAndConfirm = SyncFileAndConfirm,
    .getPathFromFid = GetPathFromFid,
    .deleteFid = DeleteDangling,
    .createBucket = CreateS3Bucket,
    .removeBucket = RemoveS3Bucket,
    .createAccount = CreateS3Account,
    .deleteAccount = DeleteS3Account,
    .sendRequestToYorm = SendRequestToYorm,
    .sendRequestToLocalService = SendRequestToLocalService,
    .pathWalk = PathWalk,
    .adviseFid = AdviseFid,
    .importFileChunks = ImportFileChunks,
    .getInterfaces = GetInterfaces,
    .getVipInterfaces = GetVipInterfaces,
    .setRdmaTransport = [](uint64_t fs, bool on) { ClientOf(fs).SetSupportRdmaTransport(on); },
    .invalClntCaches = InvalClntCaches,
    .fetchFids = FetchFids,
};

KIVO_EXPORT constinit GniShmemCalls gniSharedMemoryCalls = {
    .getSharedMemPages = [](int wanted, uint64_t* pages, int* given, CallbackFunc cb,
                            void* arg) { largePagePool.BulkAlloc(wanted, pages, given, cb, arg); },
    .freeSharedMemPages = [](int count,
                             const uint64_t* pages) { largePagePool.BulkFree(count, pages); },
    .getSharedMemInfo = [](uint64_t* base, uint64_t* size) { largePagePool.GetInfo(base, size); },
};

KIVO_EXPORT constinit GniQUONStatsCalls gniQUONStatsCalls = {.initQUONStats = InitQUONStats};
