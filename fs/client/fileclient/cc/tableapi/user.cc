#include "fs/client/fileclient/cc/tableapi/user.h"

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// One cluster's leave to act for a user means nothing to another.
int ActElsewhere(KivoCUserInfo& user, KivClient& client) {
  KivoCUserInfo there(user.getUserName(), client);
  there.setImpersonating(true);
  const int err = apiCommonGetUserInfo(&client, &there);
  return err != 0 ? err : apiCommonSetThreadUser(&client, &there);
}

}  // namespace

KivoCUserInfo::KivoCUserInfo(std::string name, const KivClient& knownTo)
    : userName_(std::move(name)), clusterName_(knownTo.clusterName_) {}

int KivoCUserInfo::setGroupIDList(gid_t* gids, uint32_t numGids) {
  gids_.assign(gids, gids + numGids);
  return 0;
}

int KivoCUserInfo::setEncryptedImpersonationMsg(const uint8_t* impMsg, int len) {
  leave_.assign(impMsg, impMsg + len);
  return 0;
}

int ActFor(const UserRef& user, KivClient& client) {
  const bool elsewhere = user && user->isImpersonatedUser() && client.ImpersonationEnabled_ &&
                         user->clusterName() != client.clusterName_;
  const int err =
      elsewhere ? ActElsewhere(*user, client) : apiCommonSetThreadUser(&client, user.get());
  if (err != 0) {
    KTRACE(LibHdfsApi, Err, "Error setting the thread user: %s(%d)", STRERROR(err), err);
  }
  return err;
}

}  // namespace kivo::fs
