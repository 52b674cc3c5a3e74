#include "baseutils/src/cc/security_helper.h"

#include <cerrno>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "baseutils/src/cc/server_key_retriever.h"
#include "fs/common/cluster/clusterconf.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/errors.h"
#include "fs/common/futex.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/security_log.h"
#include "fs/proto/security.pb.h"
#include "fs/queues/dispatch.h"

namespace kivo::fs {
namespace {

// The first cluster of the clusters file: the one that this node belongs to. Empty for none.
std::string LocalCluster() {
  ClusterConfParser clusters(nullptr, ClusterConfParser::Options::kSkip);
  const char* name = clusters.GetDefaultClusterName();
  return name ? name : "";
}

// Ends a wait for a callback.
class Waiter {
 public:
  static void Done(void* arg, int result) {
    auto* waiter = static_cast<Waiter*>(arg);
    std::lock_guard lock(waiter->mutex_);
    waiter->result_ = result;
    waiter->done_.notify_one();  // under the lock: afterwards the waiter may be gone
  }

  int Wait() {
    std::unique_lock lock(mutex_);
    MayWaitHere();
    done_.wait(lock, [this] { return result_.has_value(); });
    return *result_;
  }

 private:
  std::mutex mutex_;
  std::condition_variable done_;
  std::optional<int> result_;
};

ServerKeyRetriever::Request MakeRequest(std::span<RpcBinding* const> divas, const char* cluster,
                                        CallbackFunc callback, void* arg) {
  // A thread without a queue gets its callback on the RPC queue.
  const uint32_t queue = std::max(GlobalDispatch::GetMyQid(), GlobalDispatch::CpuQ_Rpc);
  ServerKeyRetriever::Request request{{}, cluster, callback, arg, queue};
  std::ranges::copy_if(divas, std::back_inserter(request.divas), std::identity());
  return request;
}

// Fetches the key unless there is something to report at once.
void FetchServerKey(ServerKeyRetriever::Request request, bool checkKeyPresence) {
  SecurityLog(2, "Call to populate the server key for cluster %s.\n", request.cluster.c_str());
  Security* security = Security::GetSecurityInstance();
  const char* cluster = request.cluster.c_str();
  TicketAndKey mine;
  int err = 0;
  if (!security->IsSecurityEnabled(cluster) ||
      (checkKeyPresence ? SecurityHelper::CheckKeyPresence(ServerKey)
                        : SecurityHelper::CheckTicketPresence(cluster, ServerKey)) == 0 ||
      (err = SecurityHelper::LoadKivoServerTicketEntries()) != 0 ||
      (err = security->GetTicketAndKeyForCluster(DivaKey, cluster, &mine)) != 0 ||
      (err = request.divas.empty() ? EROFS : 0) != 0) {
    return request.callback(request.arg, err);
  }
  const bool isLocal = request.cluster == LocalCluster();
  ServerKeyRetriever::GetAndInstallServerKeyAndTicket(std::move(request), mine.usercreds(),
                                                      isLocal);
}

}  // namespace

std::string SecurityHelper::GetServerTicketFileLocation() {
  return InstallPath("/conf/kivoserverticket");
}

int SecurityHelper::LoadKivoServerTicketEntries() {
  return Security::GetSecurityInstance()->LoadTicketFile(GetServerTicketFileLocation());
}

int SecurityHelper::AddNewKivoServerTicketEntries() {
  return Security::GetSecurityInstance()->SetTicketAndKeyFile(GetServerTicketFileLocation());
}

int SecurityHelper::SetTicketAndKeyWithEncodedString(const char* cluster,
                                                     std::string_view encoded) {
  return Security::GetSecurityInstance()->SetTicketAndKeyWithEncodedString(cluster, encoded);
}

int SecurityHelper::PopulateYormUtilsTicket(const std::string& serverTicketFile) {
  return PopulateYormUtilsTicketForKey(serverTicketFile, DivaKey);
}

int SecurityHelper::PopulateYormUtilsTicketForKey(const std::string& serverTicketFile,
                                                  ServerKeyType type) {
  Security* security = Security::GetSecurityInstance();
  if (int err = security->LoadTicketFile(serverTicketFile); err != 0) {
    SecurityLog(0, "Failed to set the server ticket file %s, err (%d) %s\n",
                serverTicketFile.c_str(), err, STRERROR(err));
    return -1;
  }
  const std::string cluster = LocalCluster();
  TicketAndKey server, utilities;
  if (int err = security->GetTicketAndKeyForCluster(type, cluster.c_str(), &server); err != 0) {
    SecurityLog(0, "Could not find ticketandkey entry err (%d) %s\n", err, STRERROR(err));
    return -1;
  }
  const auto& groups = server.usercreds().gids();
  const std::vector<uint32_t> gids(groups.begin(), groups.end());
  const TicketTerms terms{
      .uid = server.usercreds().uid(), .gids = gids, .expiryTime = Security::MAX_EXPIRY_TIME};
  const Key& key = server.userkey();
  const bool done =
      !gids.empty() &&
      security->GenerateTicketAndKeyUsingServerKey(YormUtilKey, key, terms, {}, &utilities) == 0 &&
      security->SetKey(YormUtilKey, key) == 0 &&
      security->SetTicketAndKey(YormUtilKey, cluster.c_str(), utilities) == 0;
  return done ? 0 : -1;
}

int SecurityHelper::CheckTicketPresence(const char* cluster, ServerKeyType type) {
  TicketAndKey ticket;
  return Security::GetSecurityInstance()->GetTicketAndKeyForCluster(type, cluster, &ticket);
}

int SecurityHelper::CheckKeyPresence(ServerKeyType type) {
  Key key;
  return Security::GetSecurityInstance()->GetKey(type, &key);
}

int SecurityHelper::PopulateKivoServerKeyAwait(std::span<RpcBinding* const> divas,
                                               const char* cluster) {
  if (GlobalDispatch::GetMyQid() == GlobalDispatch::CpuQ_Rpc) return EDEADLK;
  Waiter waiter;
  auto request = MakeRequest(divas, cluster, &Waiter::Done, &waiter);
  request.callbackQueue = GlobalDispatch::CpuQ_Rpc;  // that of the caller stands still
  FetchServerKey(std::move(request), false);
  return waiter.Wait();
}

void SecurityHelper::PopulateKivoServerKey(std::span<RpcBinding* const> divas, const char* cluster,
                                           bool checkKeyPresence, CallbackFunc callback,
                                           void* arg) {
  FetchServerKey(MakeRequest(divas, cluster, callback, arg), checkKeyPresence);
}

void SecurityHelper::PopulateKivoServerTicket(std::span<RpcBinding* const> divas,
                                              const char* cluster, const char* targetCluster,
                                              ServerKeyType type, CallbackFunc callback,
                                              void* arg) {
  SecurityLog(2, "Call to populate the ticket for cluster %s.\n", targetCluster);
  Security* security = Security::GetSecurityInstance();
  TicketAndKey mine;
  int err = 0;
  ServerKeyRetriever::Request request = MakeRequest(divas, targetCluster, callback, arg);
  if (!security->IsSecurityEnabled(cluster) || CheckTicketPresence(targetCluster, type) == 0 ||
      (err = security->GetTicketAndKeyForCluster(DivaKey, cluster, &mine)) != 0 ||
      (err = request.divas.empty() ? EROFS : 0) != 0) {
    return callback(arg, err);
  }
  ServerKeyRetriever::GetAndInstallTicket(std::move(request), mine.usercreds(), type);
}

}  // namespace kivo::fs
