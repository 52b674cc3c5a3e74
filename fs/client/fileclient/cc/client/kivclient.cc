/*
 * Opens and closes the clients of a process. GetClient initialises the process, constructs the
 * client, gets a ticket by token where one applies, and runs Init, which finds the root container
 * and starts the monitor last; only then does the client enter the process's list. Closing has two
 * steps: BeginClose makes waiting work end soon, and the destructor, run when the last shared
 * pointer goes, waits for the operations that are left. The texts kept for Java have a mutex of
 * their own.
 */
#include "fs/client/fileclient/cc/client/kivclient.h"

#include <unistd.h>

#include <cstdlib>
#include <thread>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/crew.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/base/thread_pool.h"
#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/inode/fidmap.h"
#include "fs/client/fileclient/cc/inode/idleflusher.h"
#include "fs/client/fileclient/cc/inode/inodetab.h"
#include "fs/client/fileclient/cc/inode/writequeue.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/lookupcache.h"
#include "fs/client/fileclient/cc/names/namecaches.h"
#include "fs/client/fileclient/cc/names/uidcache.h"
#include "fs/client/util/client_debug_program.h"
#include "fs/common/cluster/diva_ip_port_info.h"
#include "fs/common/compress/checksum.h"
#include "fs/common/errors.h"
#include "fs/common/security/security.h"
#include "fs/common/thread.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rpc_call.h"

namespace kivo::fs {

namespace {

// The clients of the process, oldest first. Never destroyed: threads run while the process ends.
std::mutex g_clientsMutex;
// Weak pointers, so that being listed keeps no client alive.
auto& g_clients = *new std::vector<std::weak_ptr<KivClient>>;

void AppendToList(const std::shared_ptr<KivClient>& client) {
  std::lock_guard lock(g_clientsMutex);
  std::erase_if(g_clients, [](const auto& other) { return other.expired(); });
  g_clients.push_back(client);
}

// A client waits for its operations, so it cannot end on a thread that they need.
void Destroy(KivClient* client) {
  if (GlobalDispatch::GetMyQid() == 0 && !Crew::IsOnAny()) {
    delete client;
  } else if (int err = StartThread("ClientClose", [client] { delete client; })) {
    KTRACE(Client, Err, "Failed to close a client, error %s(%d)", STRERROR(err), err);
  }
}

// No token buys the ticket of an NFS server.
std::string TokenPath(const KivClientInitParams* params) {
  // The environment variable comes before the settings, even when it is empty.
  if (g_isNfs4Client) return "";
  if (const char* path = getenv("KIVO_JWT_TOKEN_LOCATION")) return path;
  return params ? params->ssoTokenPath : "";
}

}  // namespace

// The initialisers follow the order of declaration: the paths and the id are made from
// clusterName_, which must stay declared before them, as the parameter has been moved from by
// then.
KivClient::KivClient(std::string clusterName, std::string tokenPath)
    : clusterName_(std::move(clusterName)),
      clusterPath_("/kivo/" + clusterName_),
      clusterPathSlash_(clusterPath_ + '/'),
      clusterId_(
          MurmurHash64A(clusterName_.data(), static_cast<int>(clusterName_.size()), 0x7fffffff)),
      securityEnabled_(Security::GetSecurityInstance()->IsSecurityEnabled(clusterName_.c_str())),
      cidCache_(std::make_unique<CidCache>(*this)),
      itab_(std::make_unique<InodeTab>(*this)),
      fidmap_(std::make_unique<Fidmap>(*this)),
      idleFlusherList_(std::make_unique<IdleFlusherList>(*this)),
      fidCache_(std::make_unique<FidCache>()),
      direntCache_(std::make_unique<LookupCache>()),
      volumeCache_(std::make_unique<VolumeCache>()),
      pathCache_(std::make_unique<PathCache>()),
      uidCache_(std::make_shared<UidCache>(*this)),
      ticketPushes_(std::make_shared<std::atomic<int>>(0)) {
  // A path that cannot be read is dropped, and tokenPath_ stays empty as if none had been given.
  if (access(tokenPath.c_str(), R_OK) == 0) tokenPath_ = std::move(tokenPath);
  // Comes before everything that may ask for the process's user, since processUser() dereferences
  // its pointer without a test for null.
  SetProcessUser(HostsUser());
  if (securityEnabled_) {
    ImpersonationEnabled_ = true;
    ticketLastRefreshTime_ = Security::GetSecurityInstance()->GetTicketUpdatedTime();
    (void)UpdateCredentials();  // without a ticket no request succeeds, and each says why
  } else {
    PerformImpersonationCheck_ = true;
    // Being set is what counts, whatever the variable's value.
    const bool needsName = getenv("KIVO_IMPERSONATION_ENABLED");  // which may take a DIVA
    CheckImpersonation(needsName ? apiCommonGetUserName(getuid()) : "");
  }
}

// What the client's threads are in the middle of ends soon once it closes; then they are waited
// for. What is written last goes out while everything else still stands.
KivClient::~KivClient() {
  // Needed here, too, because a client can lose its last user without PutClient.
  BeginClose();
  monitor_.Stop();
  StopSyncStateTrackers();
  ClosePutBuffers();
  // An operation's last step is to count itself out, so it has nothing left to wake anybody with.
  const auto waitForOps = [this] {
    while (startedOps_.load(std::memory_order_acquire) != 0) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  };
  waitForOps();
  idleFlusherList_->Close();
  // Closing the flusher can start operations of its own, which the first wait could not have seen.
  waitForOps();
  CloseTiering();
}

int KivClient::GetClient(const OpenOptions& options, std::shared_ptr<KivClient>* client) {
  if (int err = JavaInit(options.params, options.numRpcThreads)) {
    KTRACE(Client, Err, "JavaInit: failed with err: %d", err);
    return err;
  }
  const std::string tokenPath = TokenPath(options.params);
  // Destroy is the deleter, so the early returns below also close the half-opened client in the
  // proper way. *client is set on success only.
  const std::shared_ptr<KivClient> made(new KivClient(options.clusterName, tokenPath), &Destroy);
  // The ticket must be there before Init, which already sends requests to a secure cluster.
  if (made->securityEnabled_ && !tokenPath.empty() && made->ShouldHonourToken()) {
    int err = made->CheckAndGetTicket();
    if (err == 0) err = made->UpdateCredentials();
    if (err != 0) {
      KTRACE(Client, Err, "Failed to Get Ticket for cluster %s, error %s(%d)",
             options.clusterName.c_str(), STRERROR(err), err);
      made->TellIfNoTicket();
      return err;
    }
  }
  if (int err = made->Init(options)) {
    KTRACE(Client, Err, "Failed to initialize client for cluster %s, error %s(%d)",
           options.clusterName.c_str(), STRERROR(err), err);
    made->TellIfNoTicket();
    return err;
  }
  AppendToList(made);
  *client = made;
  return 0;
}

// The object itself lives on until its last holder lets go. Null is accepted.
void KivClient::PutClient(std::shared_ptr<KivClient> client) {
  if (client) client->BeginClose();
}

// Requests give up after a few tries from now on, and nobody waits between them.
void KivClient::BeginClose() {
  // The flag is set before the sleepers wake; otherwise one could look, find the client open and
  // sleep again.
  closeInProgress = true;
  WakeSleepers();
  BeginClosePutBuffers();
}

bool KivClient::IsMarkedForDisconnect() const { return g_honorDisconnect && disconnected_; }

std::string KivClient::getAuthority() const {
  std::lock_guard lock(textsMutex_);
  return authority_;
}

void KivClient::OfferAuthority(const std::string& authority) {
  std::lock_guard lock(textsMutex_);
  if (authority_.empty()) authority_ = authority;
}

// The time of the last fetch stays as it is, so a string told here does not count as freshly
// fetched.
void KivClient::KeepZkConnectString(const std::string& told) {
  std::lock_guard lock(textsMutex_);
  zkConnectString_ = told;
}

std::string KivClient::getZkConnectString(bool cached) {
  constexpr uint32_t kSeconds = 1800;
  const uint32_t now = NowSecs();
  std::unique_lock lock(textsMutex_);
  // A string fetched at 1000 serves through 2800. From 2801 on the cluster is asked again.
  if (cached && !zkConnectString_.empty() && now <= zkFetchTime_ + kSeconds)
    return zkConnectString_;
  // The request may take long, and getAuthority needs the same mutex.
  lock.unlock();
  std::string fetched = cidCache_->divas().getZkConnectString();
  lock.lock();
  // An empty answer changes neither text nor time, so the old string is returned and the next call
  // asks again.
  if (!fetched.empty()) {
    zkConnectString_ = std::move(fetched);
    zkFetchTime_ = now;
  }
  return zkConnectString_;
}

std::shared_ptr<KivClient> KivClient::GetClientforDebug() {
  std::lock_guard lock(g_clientsMutex);
  for (const auto& client : g_clients) {
    if (auto alive = client.lock()) return alive;
  }
  return nullptr;
}

int KivClient::Init(const OpenOptions& options) {
  const KivoClusterDefaults defaults;
  // Blocking calls use the queues, too, and would wait forever for a thread that could not start.
  if (int err = KivoThreadPool::InitForClient()) return err;
  // Unless the process has settings, which say how many threads.
  if (int err = g_WriteQueue.Init(16)) return err;
  isHostStatsLocal_ = IsHostStatsLocal();
  if (options.params) {
    setSeperateAuditPath_ = options.params->setSeperateAuditPath;
    asyncSubscriptionCallbackEnabled_ = options.params->asyncSubscriptionCallbackEnabled;
  }

  // Either one counts as given, yet both are needed: a rootCid without a server ends in EINVAL
  // below, as does a key-value client with neither.
  const bool isRootGiven = options.rootCid != 0 || options.rootCidServer;
  // Such a client keeps an empty rootVolumeName_, and dontCache_ stays false whatever the options
  // say. Only the dirent cache below still follows options.dontCache.
  if (isRootGiven && !options.isKvStoreClient) {
    cidCache_->lifetimeSecs_ = 0;
  } else {
    rootVolumeName_ = defaults.clusterrootname();
    dontCache_ = options.dontCache;
  }
  disableDirentCache_ = options.dontCache || (options.params && options.params->disableDirentCache);
  if (dontCache_) fidCache_->Disable();
  if (disableDirentCache_) direntCache_->Disable();

  uint32_t rootCid = options.rootCid;
  int err;
  if (!isRootGiven && !options.isKvStoreClient) {
    err = cidCache_->Init(rootVolumeName_.c_str(), options.divaIpPortInfo, &rootCid);
  } else if (options.rootCid != 0 && options.rootCidServer) {
    err = cidCache_->Init(rootCid, *options.rootCidServer, options.divaIpPortInfo);
  } else {
    err = EINVAL;
  }
  if (err != 0) {
    const DivaIpPortInfo* divas = options.divaIpPortInfo;
    const bool hasDiva = divas && divas->numDivas > 0 && divas->numIpsPerDiva[0] > 0;
    KTRACE(Client, Err,
           "Init: Failed to initialize cidCache for cluster %s, DIVA [%s]:%u, error %d",
           clusterName_.c_str(), hasDiva ? divas->divaIps[0].toString().c_str() : "Invalid IP",
           hasDiva ? divas->divaPort[0] : 0, err);
    return err;
  }
  if (!isRootGiven && securityEnabled_) {
    if ((err = PopulateServerTicketAndKey()) != 0) {
      KTRACE(Client, Err, "Error %d returned during population of server ticket and key.", err);
      return err;
    }
  }
  // A key-value client takes the container after the lowest read-write one, not the rootCid it was
  // opened with.
  rootCid_ = options.isKvStoreClient ? defaults.rwcontainermin() + 1 : rootCid;
  rootCidLastRefreshed_ = NowSecs();
  isKvStoreClient_ = options.isKvStoreClient;

  // From here on another thread uses the client, so the plain fields that are constant after
  // opening must be set above.
  StartMonitorThread();
  if (ClientDebugProgram::IsWanted()) ClientDebugProgram::Export();
  return 0;
}

}  // namespace kivo::fs
