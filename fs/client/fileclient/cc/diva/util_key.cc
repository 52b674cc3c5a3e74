/*
 * Chooses the kind of ticket shown to DIVAs, and copies the user key of a cluster's ticket into
 * the process-wide Security instance. Failures are only traced, so a caller cannot tell them from
 * success.
 */
#include "fs/client/fileclient/cc/diva/util_key.h"

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {

ServerKeyType KeyForDiva() { return g_isNfs4Client ? DivaKey : ServerKey; }

void SetUserKeyAsYormUtilKey(const std::string& clusterName) {
  const char* cluster = clusterName.c_str();
  Security* security = Security::GetSecurityInstance();
  if (!security->IsSecurityEnabled(cluster)) return;
  Key key;
  // A key that is already there stays, so a second cluster's does not replace the first one's.
  if (security->GetKey(YormUtilKey, &key) == 0) {
    KTRACE(Cidcache, Debug, "YormUtilKey is already set for cluster %s", cluster);
    return;
  }
  TicketAndKey ticket;
  if (security->GetTicketAndKeyForCluster(ServerKey, cluster, &ticket) != 0) {
    KTRACE(Cidcache, Debug, "Failed to get ticketAndKey for cluster %s", cluster);
    return;
  }
  const int err = security->SetKey(YormUtilKey, ticket.userkey());
  KTRACE(
      Cidcache, Debug,
      err == 0 ? "YormUtilKey is set for cluster %s" : "Failed to set YormUtilKey for cluster %s",
      cluster);
}

}  // namespace kivo::fs
