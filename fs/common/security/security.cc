#include "fs/common/security/security.h"

#include <unistd.h>

#include <algorithm>
#include <memory>

#include "fs/common/cpu_queue.h"
#include "fs/common/host_users.h"
#include "fs/common/security/ossl_dynlib.h"
#include "fs/common/trace/security_log.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

std::string LoginName(uint32_t uid) {
  HostUser user;
  return FindHostUser(uid, &user) == 0 ? user.name : "";
}

}  // namespace

Security* Security::GetSecurityInstance() {
  static std::array<std::atomic<Security*>, kMaxInstances> instances;
  static std::mutex mutex;
  std::atomic<Security*>& slot = instances[MyCpuQueue().instance];
  Security* security = slot.load(std::memory_order_acquire);
  if (!security) [[unlikely]] {
    std::lock_guard lock(mutex);
    security = slot.load(std::memory_order_relaxed);
    if (!security) slot.store(security = new Security, std::memory_order_release);
  }
  return security;
}

Security::Security()
    : options_(KivoClusterOptions::OfMyInstance()),
      uid_(getuid()),
      egid_(getegid()),
      gids_(GroupsOfProcess()),
      username_(LoginName(uid_)) {
  std::string report;
  int err = OsslDyn::init(&report);
  SecurityLog(err != 0 ? 0 : 2, "%s\n", report.c_str());
  SecurityLog(1, "Security log level configured at level %d PROD_BUILD 1\n", SecurityLogLevel());
}

CredentialsMsg Security::GetCredentials() const {
  CredentialsMsg creds;
  creds.set_uid(uid_);
  uint32_t adminGid = adminGid_;
  creds.add_gids(adminGid);
  creds.add_gids(egid_);
  for (uint32_t gid : gids_) {
    if (gid != adminGid && gid != egid_) creds.add_gids(gid);
  }
  if (!username_.empty()) creds.set_username(username_);
  return creds;
}

int Security::GetTicketAndKeyForCluster(ServerKeyType type, const char* cluster,
                                        TicketAndKey* out) {
  if (!ticketFile_.IsUpdated() && tickets_.GetTicketAndKeyForCluster(type, cluster, out) == 0) {
    return 0;
  }
  ticketFile_.Refresh(&tickets_);
  return tickets_.GetTicketAndKeyForCluster(type, cluster, out);
}

int Security::GetTicketAndKeyEntry(ServerKeyType type, int index, std::string* cluster,
                                   TicketAndKey* out) {
  if (tickets_.GetTicketAndKeyEntry(type, index, cluster, out) == 0) return 0;
  ticketFile_.Refresh(&tickets_);
  return tickets_.GetTicketAndKeyEntry(type, index, cluster, out);
}

}  // namespace kivo::fs
