#include "fs/client/fileclient/cc/openfile/client_registry.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <numeric>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/openfile/client_options.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/cluster/diva_ip_port_info.h"
#include "fs/common/net/ipaddr.h"
#include "fs/common/periodic_thread.h"
#include "fs/common/thread.h"
#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace.h"
#include "fs/common/words.h"
#include "fs/proto/diva.pb.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs {
namespace {

constexpr uint64_t kSoftAfterMillis = 30 * 60 * 1000;
constexpr uint64_t kCloseAfterMillis = 60 * 60 * 1000;

std::mutex g_clientListMutex;  // guards what follows, and counting users up from 0
std::vector<std::shared_ptr<KivClient>>& ClientList() {
  static auto* list = new std::vector<std::shared_ptr<KivClient>>;  // in use until the process ends
  return *list;
}

// One for each cluster: the users of others need not wait.
struct Opening {
  std::mutex kivClientCreateMutex;  // held while a client is opened, so that a cluster gets one
  std::atomic<uint32_t> timeOuts = 0;
  std::vector<IpAddr> silent;  // guarded by the mutex: whom the last one to time out had asked
};
Opening& OpeningOf(const FCClusterConfEntry& cluster) {
  static auto* openings = new std::map<const FCClusterConfEntry*, Opening>;
  std::lock_guard lock(g_clientListMutex);
  return (*openings)[&cluster];
}

// Closes clients that nobody has used for long.
void CleanupStaleClients() {
  std::vector<std::shared_ptr<KivClient>> stale;
  {
    std::lock_guard lock(g_clientListMutex);
    for (const std::shared_ptr<KivClient>& client : ClientList()) {
      const uint64_t idle = NowMillis() - std::min(NowMillis(), client->disconnectedTime_.load());
      if (client->numConnected_ != 0 || idle <= kSoftAfterMillis) continue;
      client->disconnected_ = true;  // its cluster's next user gets a new one, which is not soft
      if (client->cidCache_->hardMount_.exchange(false) || idle <= kCloseAfterMillis) continue;
      stale.push_back(client);
    }
  }
  for (auto& client : stale) RemoveAndPurgeClient(std::move(client));
}

std::atomic<int> hdfsNumWriterThreads = 0;  // 0: the site file says

void SetIfGiven(int threads, auto* setting) {
  if (threads != 0) *setting = threads;
}

int InitOnce(const ConnectOptions& options) {
  (void)InitGT(nullptr, options.logFile, kTraceTextLength);  // says itself what went wrong
  KivClientInitParams& params = clientInitParams;
  SetIfGiven(options.numThreadPoolThreads, &params.numThreadPoolThreads);
  SetIfGiven(options.numHighPriThreadPoolThreads, &params.highPriThreadPoolThreads);
  SetIfGiven(options.numDBAsyncWorkThreads, &params.dbAsyncWorkThreads);
  if (options.numFlusherThreads != 0) {
    params.OverrideDefaultNumberOfThreads(options.numFlusherThreads);
  }
  InterfaceOptions interface;
  if (!g_skipCoreSiteXml) {
    if (parseOptions(options.coreSitePath, &params, &interface) != 0) return errno;
  }
  if (hdfsNumWriterThreads != 0) params.numWriters = hdfsNumWriterThreads;
  hdfsNumWriterThreads = params.get_numWriters();
  CommonInitOptions common{.numRpcThreads = options.numRpcThreads,
                           .retryOnBindError = params.bindRetries,
                           .processName = options.processName,
                           .disableRdmaTransport = params.disableRdmaTransport,
                           .numListenThreads = options.numListenThreads};
  if (const char* count = getenv("KIVO_CLIENT_NUM_RPC_THREADS"); count && atoi(count) >= 1) {
    common.numRpcThreads = atoi(count);
  }
  if (!ccp) {
    ccp = options.confFile
              ? new FCClusterConfParser(options.confFile, true, true, options.coreSitePath)
              : new FCClusterConfParser(options.coreSitePath);
  }
  common.clusterName = ccp.load()->GetDefaultClusterName();
  if (int err = common_init(common)) return err;
  if (int err = hadoop_common_init(params)) return err;
  if (int err = setWorkingDirectory(interface.workingDir.empty() ? "/user/$USERNAME"
                                                                 : interface.workingDir)) {
    return err;
  }
  if (interface.staleClientCleanInt > 0) {
    g_honorDisconnect = true;
    static auto* cleaner = new PeriodicThread;
    return cleaner->Start("StaleClients", std::chrono::seconds(interface.staleClientCleanInt),
                          CleanupStaleClients);
  }
  return 0;
}

// The process's table of clusters. A service may begin before its clusters file is there: whoever
// connects then reads it, and the RPC layer learns whether to let in callers without a ticket.
FCClusterConfParser& Clusters() {
  FCClusterConfParser& table = *ccp;
  if (table.initSuccess) return table;
  table.ReadClusters();
  for (RpcServer* server : g_Server[0]) {
    if (table.initSuccess && server && server->clusterName().empty()) {
      server->SetCluster(table.GetDefaultClusterName());
    }
  }
  return table;
}

// Has the default cluster tell the members of its group. A call that wants another cluster waits
// only a few seconds for the default one, which may have to be connected to first.
void AskForClusterGroup(FCClusterConfParser& table) {
  struct Question {
    std::mutex mutex;  // guards what follows
    std::condition_variable ended;
    bool isAsked = false;
    uint64_t numEnded = 0;
  };
  static auto& question = *new Question;  // in use until the process ends
  std::unique_lock lock(question.mutex);
  const uint64_t before = question.numEnded;
  if (!question.isAsked) {
    question.isAsked = StartThread("ClusterGroup", [&table] {
                         (void)table.UpdateClustersFromGNS();  // says itself what went wrong
                         std::lock_guard ending(question.mutex);
                         question.isAsked = false;
                         ++question.numEnded;
                         question.ended.notify_all();
                       }) == 0;
    if (!question.isAsked) return;
  }
  question.ended.wait_for(lock, std::chrono::seconds(5),
                          [before] { return question.numEnded != before; });
}

// What the look-up finds, perhaps after another look at the clusters file. That may by now have a
// line for a host that only callers have named, and that could not be connected to.
FCClusterConfEntry* FindInFile(FCClusterConfParser& table, auto lookup) {
  FCClusterConfEntry* entry = lookup();
  if (entry && (!table.IsOnlyNamed(*entry) || entry->GetClient())) return entry;
  (void)table.RefreshClusters();  // what is not found there, others may know
  return lookup();
}

// The cluster that the table has, perhaps after another look at where clusters are told.
FCClusterConfEntry* FindCluster(const char* host, uint16_t port) {
  FCClusterConfParser& table = Clusters();
  if (FCClusterConfEntry* entry =
          FindInFile(table, [&] { return table.LookupCluster(host, port); })) {
    return entry;
  }
  AskForClusterGroup(table);
  (void)table.RefreshClusters();
  if (FCClusterConfEntry* entry = table.LookupCluster(host, port)) return entry;
  return table.LookupClusterInDns(host) == 0 ? table.LookupCluster(host, port) : nullptr;
}

void TellOfUnknown(const std::string& cluster, const char* otherPlaces) {
  TellUser("No line of " + ccp.load()->ConfFile() + " is for " + cluster + otherPlaces);
}
constexpr char kNorOthers[] = ", and neither the default cluster nor DNS knows it";

bool IsDefault(const char* host) { return SameWord(host, "default"); }

// The cluster's client that may still be given out.
ClientLease ClientInUse(FCClusterConfEntry& entry) {
  std::lock_guard lock(g_clientListMutex);
  std::shared_ptr<KivClient> client = entry.GetClient();
  if (!client || client->IsMarkedForDisconnect()) return {};
  return ClientLease(std::move(client));
}

// Gives out the cluster's client, and opens one if it has none.
int GetClient(FCClusterConfEntry& entry, ClientLease* lease, KivClient::OpenOptions open,
              bool newInstance) {
  if (!newInstance && (*lease = ClientInUse(entry))) return 0;

  Opening& opening = OpeningOf(entry);
  const uint32_t timeOuts = opening.timeOuts;
  std::lock_guard creating(opening.kivClientCreateMutex);
  if (!newInstance && (*lease = ClientInUse(entry))) return 0;
  DivaIpPortInfo divas;
  if (!open.divaIpPortInfo) {
    if (FCClusterConfParser::GetClusterHostPorts(&entry, &divas) == 0) return EHOSTUNREACH;
    open.divaIpPortInfo = &divas;
  }
  // It takes minutes to find that a cluster is silent. Those who have waited for it don't ask the
  // same servers anew, one after the other.
  const int32_t* const numIps = open.divaIpPortInfo->numIpsPerDiva;
  const std::span asked(open.divaIpPortInfo->divaIps,
                        std::accumulate(numIps, numIps + open.divaIpPortInfo->numDivas, size_t{0}));
  const auto isSame = [](const IpAddr& a, const IpAddr& b) { return a.Equals(b); };
  if (opening.timeOuts != timeOuts && std::ranges::equal(asked, opening.silent, isSame)) {
    return ETIMEDOUT;
  }
  open.clusterName = entry.GetClusterName();
  std::shared_ptr<KivClient> client;
  if (int err = KivClient::GetClient(open, &client)) {
    if (err == ETIMEDOUT) {
      opening.silent.assign(asked.begin(), asked.end());
      ++opening.timeOuts;
    }
    return err;
  }
  *lease = ClientLease(client);
  if (newInstance) return 0;
  {
    std::lock_guard lock(g_clientListMutex);
    entry.SetClient(client);
  }
  AddClient(std::move(client));
  return 0;
}

int GetClient(FCClusterConfEntry* entry, ClientLease* lease, const ConnectOptions& options) {
  if (!entry) return ENOENT;
  return GetClient(*entry, lease,
                   {.clusterName = {},
                    .dontCache = ccp.load()->disableNameCache,
                    .numRpcThreads = options.numRpcThreads,
                    .params = &ClientSettings()},
                   options.newInstance);
}

// Takes over what dbclient.conf says.
int ReadDbClientConf() {
  std::lock_guard lock(clientInitMutex);
  if (!clientInit) return getDbClientConf(&clientInitParams);
  KivClientInitParams params = ClientSettings();
  const int err = getDbClientConf(&params);
  if (err == 0 && !(params == ClientSettings())) SetClientSettings(params);
  return err;
}

}  // namespace

// The default cluster's entry is at hand, so nothing here comes back through FindCluster.
int FCClusterConfParser::UpdateClustersFromGNS() {
  FCClusterConfEntry* entry = GetDefaultClusterEntry();
  if (!entry) {
    KTRACE(LibHdfsFCClusterConf, Err, "UpdateClustersFromGNS: failed to get default cluster ");
    return -1;
  }
  ClientLease client;
  if (int err = GetClient(entry, &client, {})) {
    KTRACE(LibHdfsFCClusterConf, Warn,
           "UpdateClustersFromGNS: failed to get default clnt object %d ", err);
    return -1;
  }
  const int status = client->cidCache_->GetCGInfoAndUpdateGlobalConf().status();
  if (status != 0) {
    KTRACE(LibHdfsFCClusterConf, Err, "UpdateClustersFromGNS: failed to update clusters from GNS.");
  }
  return status;
}

ClientLease::ClientLease(std::shared_ptr<KivClient> client) : client_(std::move(client)) {
  if (client_) ++client_->numConnected_;
}

ClientLease::~ClientLease() {
  if (!client_) return;
  client_->disconnectedTime_ = NowMillis();  // before the count says that nobody is left
  --client_->numConnected_;
}

int init(const ConnectOptions& options) {
  if (clientInit) return 0;
  std::lock_guard lock(clientInitMutex);
  if (clientInit) return 0;
  const int err = InitOnce(options);
  if (err == 0) clientInit = true;
  return err;
}

int setWriterThreads(int threads) {
  if (threads > 0) return hdfsNumWriterThreads.exchange(threads);
  errno = EINVAL;
  return -1;
}

int connectCluster(const char* host, uint16_t port, ClientLease* client,
                   const ConnectOptions& options) {
  if (!host || !*host) return EINVAL;
  if (int err = init(options)) return err < 0 ? ENOENT : err;
  FCClusterConfParser& table = Clusters();
  if (IsDefault(host)) return GetClient(table.GetDefaultClusterEntry(), client, options);
  FCClusterConfEntry* entry = FindCluster(host, port);
  if (!entry) entry = table.AddCluster(host, port);
  const int err = GetClient(entry, client, options);
  if (err != 0 && (!entry || table.IsOnlyNamed(*entry))) {
    TellOfUnknown(port != 0 ? host + (':' + std::to_string(port)) : host, kNorOthers);
  }
  return err;
}

int GetKivClient(const char* clusterName, ClientLease* client, const ConnectOptions& options) {
  if (!clusterName || !*clusterName) return EINVAL;
  if (int err = init(options)) return err < 0 ? ENOENT : err;
  FCClusterConfEntry* entry = FindCluster(clusterName, 0);
  if (!entry) {
    TellOfUnknown(clusterName, kNorOthers);
    return ENOENT;
  }
  const int err = GetClient(entry, client, options);
  if (err == 0 && options.isTirnGateway) (*client)->isTirnGateway_ = true;
  return err;
}

int connectQuonToCluster(const char* cluster, const char* coreSitePath, ClientLease* client) {
  return GetKivClient(cluster, client, {.numDBAsyncWorkThreads = 64, .coreSitePath = coreSitePath});
}

int connectPath(const char* uri, ClientLease* client) {
  if (!uri || !*uri) return EINVAL;
  if (*uri == '/') return GetKivClient(parseClusterName(uri).c_str(), client);
  std::string host;
  uint16_t port;
  if (int err = FCClusterConfParser::SplitURI(uri, &host, &port)) return err;
  if (!host.empty()) return connectCluster(host.c_str(), port, client);
  const char* path = parsePath(uri);
  return path && *path == '/' ? connectPath(path, client) : EINVAL;
}

int connectKivoDBCluster(const char* hosts, ClientLease* client) {
  if (ReadDbClientConf() != 0) return ENOENT;
  if (int err = init()) return err < 0 ? ENOENT : err;
  if (!hosts) return EINVAL;
  FCClusterConfParser& table = Clusters();
  if (IsDefault(hosts)) return GetClient(table.GetDefaultClusterEntry(), client, {});
  FCClusterConfEntry* entry = FindInFile(table, [&] { return table.LookupKivoDBCluster(hosts); });
  if (!entry) entry = table.AddKivoDBCluster(hosts);
  const int err = GetClient(entry, client, {});
  if (err != 0 && (!entry || table.IsOnlyNamed(*entry))) TellOfUnknown(hosts, "");
  return err;
}

int connectKivoDBClusterDefault(const char* hosts, ClientLease* client) {
  if (hosts) return connectKivoDBCluster(hosts, client);
  if (int err = init()) return err < 0 ? ENOENT : err;
  return GetKivClient(getDefaultClusterName(), client);
}

int OpenCluster(const HostsCluster& cluster, ClientLease* client) {
  const KivClient::OpenOptions open{
      .clusterName = cluster.name,
      .divaIpPortInfo = cluster.divas.numDivas > 0 ? &cluster.divas : nullptr,
      .dontCache = cluster.dontCache,
      .params = &cluster.params};
  if (FCClusterConfEntry* entry = *cluster.name ? FindCluster(cluster.name, 0) : nullptr) {
    return GetClient(*entry, client, open, /*newInstance=*/false);
  }
  if (!open.divaIpPortInfo) return ENOENT;
  std::shared_ptr<KivClient> own;
  const int err = KivClient::GetClient(open, &own);
  *client = ClientLease(std::move(own));
  return err;
}

int AddClient(std::shared_ptr<KivClient> client) {
  if (!client) return -1;
  std::lock_guard lock(g_clientListMutex);
  auto& list = ClientList();
  if (std::find(list.begin(), list.end(), client) == list.end()) list.push_back(std::move(client));
  return 0;
}

int RemoveAndPurgeClient(std::shared_ptr<KivClient> client) {
  if (!client) return -1;
  FCClusterConfEntry* entry = ccp.load()->LookupCluster(client->clusterName_.c_str());
  {
    std::lock_guard lock(g_clientListMutex);
    if (entry && entry->GetClient() == client) entry->SetClient(nullptr);
    std::erase(ClientList(), client);
  }
  KivClient::PutClient(std::move(client));
  return 0;
}

const char* getDefaultClusterName() { return ccp ? Clusters().GetDefaultClusterName() : nullptr; }

}  // namespace kivo::fs
