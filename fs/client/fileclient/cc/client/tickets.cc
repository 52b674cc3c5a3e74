// The user's ticket, without which a secure cluster does not answer. It is also where the client
// learns who its user is there.

#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "baseutils/src/cc/security_helper.h"
#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/diva/util_key.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/uidcache.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/cluster/install_paths.h"
#include "fs/common/errors.h"
#include "fs/common/security/security.h"
#include "fs/common/security/token_exchange.h"
#include "fs/common/trace/gtrace.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/rpc_server.h"

namespace kivo::fs {
namespace {

int GetTicket(const std::string& cluster, TicketAndKey* ticket) {
  return Security::GetSecurityInstance()->GetTicketAndKeyForCluster(KeyForDiva(), cluster.c_str(),
                                                                    ticket);
}

// The first of two files of the installation, if it can be read.
std::string FirstReadable(const char* preferred, const char* other) {
  const std::string path = InstallPath(preferred);
  if (access(path.c_str(), R_OK) == 0) return path;
  KTRACE(Client, Debug, "using default %s", InstallPath(other).c_str());
  return InstallPath(other);
}

}  // namespace

int KivClient::UpdateCredentials() {
  TicketAndKey ticket;
  if (int err = GetTicket(clusterName_, &ticket)) {
    KTRACE(Client, Err, "Failed to get ticket Info error %d", err);
    return err;
  }
  const CredentialsMsg& creds = ticket.usercreds();
  ProcessUser user = processUser();
  user.uid = creds.uid();
  user.ticketUserName = creds.username();
  if (creds.gids().empty()) {
    KTRACE(Client, Err, "Failed to get groups info.");
  } else {
    user.gids.assign(creds.gids().begin(), creds.gids().end());
    user.gid = user.egid = user.gids.front();
  }
  SetProcessUser(std::move(user));

  SetImpersonation(KeyForDiva() == DivaKey || ticket.canuserimpersonate());
  if (!ticket.impersonateduids().empty() || !ticket.impersonatedgids().empty()) {
    scopedImpersonation_ = true;
  }
  if (ticket.istenant()) isTenant_ = true;

  if (!creds.username().empty()) apiCommonSetIdName(creds.uid(), creds.username());
  KTRACE(Client, Debug, "Default uid,username set to secure uid = %u, %s", creds.uid(),
         creds.username().c_str());
  return 0;
}

void KivClient::TellIfNoTicket() const {
  TicketAndKey ticket;
  if (!securityEnabled_ || GetTicket(clusterName_, &ticket) == 0) return;
  TellUser("The cluster " + clusterName_ + " is secure, as " + ccp.load()->ConfFile() +
           " does not say secure=false for it. There is no ticket in " +
           Security::GetSecurityInstance()->TicketFileFault());
}

bool KivClient::HasValidUserTicket() const {
  TicketAndKey ticket;
  const int err = GetTicket(clusterName_, &ticket);
  if (err == 0 && Security::IsTicketAndKeyUsable(ticket)) return true;
  KTRACE(Client, Err, "cluster %s has invalid ticket %s err %d", clusterName_.c_str(),
         Security::GetUserTicketAndKeyFileLocation().c_str(), err);
  return false;
}

int KivClient::CheckAndGetTicket() {
  const std::string ticketPath = Security::GetUserTicketAndKeyFileLocation();
  if (access(ticketPath.c_str(), R_OK) == 0) {
    if (HasValidUserTicket()) return 0;
  } else if (errno != ENOENT) {
    KTRACE(Client, Err, "%s is not a valid TicketPath for cluster %s errno %d", ticketPath.c_str(),
           clusterName_.c_str(), errno);
    return -1;
  }
  if (int err = GetTicketUsingToken()) return err;
  return HasValidUserTicket() ? 0 : EINVAL;
}

int KivClient::CheckAndRenewTicket(uint64_t secondsToExpiry) {
  TicketAndKey ticket;
  if (int err = GetTicket(clusterName_, &ticket)) {
    KTRACE(Client, Err, "Cannot get UserTicket for key %d clusterName %s", KeyForDiva(),
           clusterName_.c_str());
    return err;
  }
  if (WallMillis() / 1000 + secondsToExpiry < ticket.expirytime()) return 0;
  if (int err = GetTicketUsingToken()) {
    if (tokenPath_.empty()) return err;
    KTRACE(Client, Err, "Could not fetch valid Ticket %s from token %s for cluster %s err %s",
           Security::GetUserTicketAndKeyFileLocation().c_str(), tokenPath_.c_str(),
           clusterName_.c_str(), STRERROR(err));
    return err;
  }
  return HasValidUserTicket() ? 0 : EINVAL;
}

int KivClient::GetTicketUsingToken() {
  if (tokenPath_.empty()) {
    KTRACE(Client, Err, "cluster %s has no valid Ticket and no Token", clusterName_.c_str());
    return ENOENT;
  }
  const std::string ticketPath = Security::GetUserTicketAndKeyFileLocation();
  if (access(ticketPath.c_str(), W_OK) != 0 && errno != ENOENT) {
    KTRACE(Client, Err, "cluster %s Ticket %s has no write permissions set err: %s",
           clusterName_.c_str(), ticketPath.c_str(), STRERROR(errno));
    return -1;
  }
  const char* refreshToken = getenv("KIVO_JWT_REFRESH_TOKEN_LOCATION");
  const int err = getTicketFromToken({
      .accessTokenPath = tokenPath_,
      .refreshTokenPath = refreshToken ? refreshToken : "",
      .ticketPath = ticketPath,
      .clusterConfPath =
          FirstReadable("/conf/global-kivo-clusters.conf", "/conf/kivo-clusters.conf"),
      .trustStorePath = FirstReadable("/conf/global-ssl-truststore", "/conf/ssl_truststore.pem"),
      .cluster = clusterName_,
  });
  if (err != 0) {
    KTRACE(Client, Err, "Could not fetch Ticket %s from token %s for cluster %s err %s",
           ticketPath.c_str(), tokenPath_.c_str(), clusterName_.c_str(), STRERROR(err));
  }
  return err;
}

// What a server of the cluster needs to serve it; others have it with their ticket.
int KivClient::PopulateServerTicketAndKey() {
  return SecurityHelper::PopulateKivoServerKeyAwait(cidCache_->divas().GetDivaBindings(),
                                                    clusterName_.c_str());
}

// ---- The client's monitor has an eye on the ticket.

void KivClient::WatchTicket() {
  if (ShouldHonourToken() && !g_isNfs4Client) {
    const uint64_t twoCycles = uint64_t{2} * ClientSettings().ticketRefreshInterval;
    (void)CheckAndRenewTicket(twoCycles);  // logged; the next cycle tries again
  }
  if (*ticketPushes_ > 0) {
    KTRACE(Client, Debug, "ClientMonitorThread: Ticket Refresh in Process, last updated %ld",
           static_cast<long>(ticketLastRefreshTime_ / std::nano::den));
    return;
  }
  const int64_t modified = Security::GetSecurityInstance()->GetTicketUpdatedTime();
  KTRACE(Client, Debug, "ClientMonitorThread: ticket refreshed at %ld modified at %ld",
         static_cast<long>(ticketLastRefreshTime_ / std::nano::den),
         static_cast<long>(modified / std::nano::den));
  // Also one that is older: somebody has copied it with its time, or set the clock back.
  if (modified != -1 && modified != ticketLastRefreshTime_ && InitTicketRefresh() == 0) {
    ticketLastRefreshTime_ = modified;
  }
}

// The connections of all clusters and clients learn of the new ticket. They may outlive this
// client, so what they report goes to a counter of its own.
int KivClient::InitTicketRefresh() {
  if (int err = UpdateCredentials()) {
    KTRACE(Client, Err, "Failed to read credential from new ticket err %d", err);
    return err;
  }
  uidCache_->resetCache();  // what it holds was given for the old ticket
  for (int module = 0; module < MAX_RPC_THREADS_PER_INSTANCE; ++module) {
    ++*ticketPushes_;
    RpcBinding::RefreshTicketOnAllBinding(module, RefreshTicketCB,
                                          new std::shared_ptr<std::atomic<int>>(ticketPushes_));
  }
  return 0;
}

void KivClient::RefreshTicketCB(void* arg, int err) {
  KTRACE(Client, Debug, "RefreshTicketCB: ticket Updated err %d", err);
  const std::unique_ptr<std::shared_ptr<std::atomic<int>>> pushes(
      static_cast<std::shared_ptr<std::atomic<int>>*>(arg));
  --**pushes;
}

}  // namespace kivo::fs
