#include "fs/client/skarel/cc/client.h"

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/client/process_init.h"
#include "fs/client/fileclient/cc/openfile/client_options.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/client/fileclient/cc/openfile/paths.h"
#include "fs/client/fileclient/cc/tableops/user.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

constexpr StringRef kClusterFullPathPrefix = "/kivo/";

std::atomic<KivClient*> skarelDefaultKivClient = nullptr;

// A cluster that streams have used stays connected.
KivClient* Keep(ClientLease lease) {
  static auto* mutex = new std::mutex;
  static auto* kept = new std::map<KivClient*, ClientLease>;
  std::lock_guard lock(*mutex);
  return kept->try_emplace(lease.get(), std::move(lease)).first->first;
}

}  // namespace

SkarelClient::SkarelClient(const SkarelConfig* config, int32_t magic, SavedIdentity user)
    : SkarelMagic(magic), config_(config ? *config : SkarelConfig()), user_(std::move(user)) {}

int SkarelClient::OpenClient() {
  if (IsForkedChild()) return ENOTCONN;
  if (int err = SetClientOptions(config_.rpcTimeoutMs(), config_.hardMount())) return err;
  std::optional<ScopedIdentity> identity;
  return ActAsUser(*GetDefaultKivClient(), &identity);
}

int SkarelClient::ActAsUser(KivClient& cluster, std::optional<ScopedIdentity>* identity) const {
  identity->reset();
  const KivClient* const own = GetDefaultKivClient();
  SavedIdentity user;
  if (int err = apiCommonFindUser(cluster, user_, own && own->HadImpersonation(), &user)) {
    return std::abs(err);
  }
  identity->emplace(user);
  return 0;
}

int SkarelClient::SetClientOptions(int rpcTimeoutMs, bool hardMount) {
  if (GetDefaultKivClient()) return 0;
  constexpr int kFlusherThreads = 64;
  SetDBClientOptions({.numThreads = kFlusherThreads,
                      .rpcTimeoutSec = rpcTimeoutMs / 1000,
                      .doHardMount = hardMount,
                      .skipCoreSiteXml = false});
  ClientLease lease;
  if (int err = connectKivoDBClusterDefault(nullptr, &lease)) return err;
  KivClient* cluster = Keep(std::move(lease));
  if (KivClient* none = nullptr; skarelDefaultKivClient.compare_exchange_strong(none, cluster)) {
    KTRACE(StreamsClient, Info, "Opening default cluster (%s) prefix (%s) kivclient (%p)",
           cluster->clusterName_.c_str(), cluster->clusterPath_.c_str(), cluster);
  }
  return 0;
}

KivClient* SkarelClient::GetDefaultKivClient() { return skarelDefaultKivClient; }

StringRef SkarelClient::GetDefaultClusterPrefixInfo() {
  const KivClient* cluster = GetDefaultKivClient();
  return cluster ? StringRef(cluster->clusterPath_) : StringRef();
}

KivClient* SkarelClient::LookupOrAddCluster(StringRef path) {
  const std::string name = parseClusterName(path);
  ClientLease lease;
  if (GetKivClient(name.c_str(), &lease) == 0) return Keep(std::move(lease));
  KTRACE(StreamsClient, Err, "Cannot open cluster, %s", name.c_str());
  return nullptr;
}

StringRef SkarelClient::GetNormalizedStreamName(StringRef name) {
  const StringRef prefix = GetDefaultClusterPrefixInfo();
  const bool hasPrefix =
      name.size() > prefix.size() + 1 && name.starts_with(prefix) && name[prefix.size()] == '/';
  return hasPrefix ? name.substr(prefix.size()) : name;
}

size_t SkarelClient::GetIndexOfStreamPath(StringRef path) {
  if (!path.starts_with(kClusterFullPathPrefix)) return 0;
  const size_t slash = path.find('/', kClusterFullPathPrefix.size());
  return slash == StringRef::npos ? 0 : slash;
}

}  // namespace kivo::fs
