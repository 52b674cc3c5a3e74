#include "fs/client/fileclient/cc/openfile/client_registry.h"

#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <mutex>
#include <vector>

#include "fs/client/fileclient/cc/core/backoff.h"
#include "fs/client/fileclient/cc/core/kivclient.h"
#include "fs/client/fileclient/cc/core/process_init.h"
#include "fs/client/fileclient/cc/core/user_names.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/openfile/client_options.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/common/clustertable.h"
#include "fs/common/diva_ip_port_info.h"
#include "fs/common/periodic_thread.h"

namespace kivo::fs {
namespace {

constexpr uint64_t kSoftAfterMillis = 30 * 60 * 1000;
constexpr uint64_t kCloseAfterMillis = 60 * 60 * 1000;

std::mutex kivClientCreateMutex;  // held while a client is opened, so that a cluster gets one

std::mutex g_clientListMutex;  // guards the list, and counting users up from 0
std::vector<std::shared_ptr<KivClient>>& ClientList() {
  static auto* list = new std::vector<std::shared_ptr<KivClient>>;  // in use until the process ends
  return *list;
}

// Closes clients that nobody has used for long.
void CleanupStaleClients() {
  std::vector<std::shared_ptr<KivClient>> stale;
  {
    std::lock_guard lock(g_clientListMutex);
    std::erase_if(ClientList(), [&](const std::shared_ptr<KivClient>& client) {
      const uint64_t idle = NowMillis() - std::min(NowMillis(), client->disconnectedTime_.load());
      if (client->numConnected_ != 0 || idle <= kSoftAfterMillis) return false;
      if (client->cidCache_->hardMount_.exchange(false) || idle <= kCloseAfterMillis) return false;
      client->disconnected_ = true;  // its cluster's next user gets a new one
      stale.push_back(client);
      return true;
    });
  }
  for (auto& client : stale) {
    if (FCClusterConfEntry* entry = ccp.load()->LookupCluster(client->clusterName_.c_str());
        entry && entry->GetClient() == client) {
      entry->SetClient(nullptr);
    }
    KivClient::PutClient(std::move(client));
  }
}

std::atomic<int> hdfsNumWriterThreads = 0;  // 0: the site file says

int InitOnce(const ConnectOptions& options) {
  static auto& params = *new KivClientInitParams;  // the clients keep using it
  InterfaceOptions interface;
  if (int err = parseOptions(options.coreSitePath, &params, &interface)) return err;
  if (hdfsNumWriterThreads != 0) params.numWriters = hdfsNumWriterThreads;
  hdfsNumWriterThreads = params.get_numWriters();
  CommonInitOptions common{.numRpcThreads = options.numRpcThreads,
                           .retryOnBindError = params.bindRetries};
  if (const char* count = getenv("KIVO_CLIENT_NUM_RPC_THREADS"); count && atoi(count) >= 1) {
    common.numRpcThreads = atoi(count);
  }
  if (!ccp) ccp = new FCClusterConfParser(options.coreSitePath);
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

FCClusterConfEntry* FindCluster(const char* host, uint16_t port) {
  FCClusterConfParser& table = *ccp;
  if (strcasecmp(host, "default") == 0) return table.GetDefaultClusterEntry();
  if (FCClusterConfEntry* entry = table.LookupCluster(host, port)) return entry;
  (void)table.RefreshClusters();  // what it does not find, DNS may know
  if (FCClusterConfEntry* entry = table.LookupCluster(host, port)) return entry;
  if (table.LookupClusterInDns(host) == 0) {
    if (FCClusterConfEntry* entry = table.LookupCluster(host, port)) return entry;
  }
  return table.AddCluster(host, port);
}

// The cluster's client that may still be given out.
ClientLease ClientInUse(FCClusterConfEntry& entry) {
  std::lock_guard lock(g_clientListMutex);
  std::shared_ptr<KivClient> client = entry.GetClient();
  if (!client || client->IsMarkedForDisconnect()) return {};
  return ClientLease(std::move(client));
}

}  // namespace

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

int setWriterThreads(int threads) { return hdfsNumWriterThreads.exchange(threads); }

int connectCluster(const char* host, uint16_t port, ClientLease* lease,
                   const ConnectOptions& options) {
  if (!host || !*host) return EINVAL;
  if (int err = init(options)) return err < 0 ? ENOENT : err;
  FCClusterConfEntry* entry = FindCluster(host, port);
  if (!entry) return ENOENT;
  if (!options.newInstance && (*lease = ClientInUse(*entry))) return 0;

  std::lock_guard creating(kivClientCreateMutex);
  if (!options.newInstance && (*lease = ClientInUse(*entry))) return 0;
  DivaIpPortInfo divas;
  if (FCClusterConfParser::GetClusterHostPorts(entry, &divas) == 0) return EHOSTUNREACH;
  const KivClientInitParams& params = ClientSettings();
  std::shared_ptr<KivClient> client;
  if (int err = KivClient::GetClient({.clusterName = entry->GetClusterName(),
                                      .divaIpPortInfo = &divas,
                                      .dontCache = ccp.load()->disableNameCache,
                                      .numRpcThreads = options.numRpcThreads,
                                      .params = &params},
                                     &client)) {
    return err;
  }
  std::lock_guard lock(g_clientListMutex);
  if (!options.newInstance) entry->SetClient(client);
  ClientList().push_back(client);
  *lease = ClientLease(std::move(client));
  return 0;
}

const char* getDefaultClusterName() { return ccp ? ccp.load()->GetDefaultClusterName() : nullptr; }

}  // namespace kivo::fs
