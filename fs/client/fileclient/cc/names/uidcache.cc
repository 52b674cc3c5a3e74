#include "fs/client/fileclient/cc/names/uidcache.h"

#include "fs/client/fileclient/cc/core/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/host_users.h"

namespace kivo::fs {

void UidCache::getGroups(uint32_t uid, std::vector<uint32_t>* groups,
                         std::string* encryptedImpersonationMsg, std::string* userName) {
  currentUserInfo user;
  if (client_.resolveUserAtDIVA()) {
    if (client_.cidCache_->GetUserInfoFromDIVA(uid, &user) != 0) return;
  } else {
    HostUser found;
    if (FindHostUser(uid, &found) != 0) return;
    user.groups = GroupsOf(found);
    user.userName = found.name;
  }
  groups->insert(groups->end(), user.groups.begin(), user.groups.end());
  if (encryptedImpersonationMsg) *encryptedImpersonationMsg = user.encryptedImpersonationMsg;
  if (userName) *userName = user.userName;
}

void UidCache::getEncryptedImpersonationMsg(uint32_t, std::string*) {}
void UidCache::resetCache() {}

}  // namespace kivo::fs
