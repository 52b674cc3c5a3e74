#include "fs/client/fileclient/cc/names/uidcache.h"

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/host_users.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {

struct UidCache::User : currentUserInfo {
  bool isKnown = true;  // else the cluster has no such user, which is remembered as well
  uint64_t fetched = NowMillis();

  bool IsOld() const {
    return NowMillis() - fetched >= ClientSettings().uidCacheTimeoutSeconds * 1000;
  }
};

UidCache::UserPtr UidCache::Cached(uint32_t uid, bool needsMsg, uint64_t* resets) {
  std::lock_guard lock(mutex_);
  *resets = resets_;
  const auto found = users_.find(uid);
  if (found == users_.end()) return nullptr;
  const User& user = *found->second;
  const bool isEnough = !needsMsg || !user.isKnown || !user.encryptedImpersonationMsg.empty();
  return isEnough && !user.IsOld() ? found->second : nullptr;
}

bool UidCache::Has(uint32_t uid, bool needsMsg) {
  uint64_t resets;
  return Cached(uid, needsMsg, &resets) != nullptr;
}

UidCache::UserPtr UidCache::Find(uint32_t uid, bool needsMsg) {
  uint64_t resets;
  if (UserPtr user = Cached(uid, needsMsg, &resets)) return user;
  UserPtr user = Fetch(uid);
  if (user && ClientSettings().uidCacheTimeoutSeconds != 0) {
    std::lock_guard lock(mutex_);
    oldUsers_.Drop(users_, [](const UserPtr& known) { return known->IsOld(); });
    if (resets == resets_) users_[uid] = user;
  }
  return user;
}

// Null when it can't be said whether there is such a user.
UidCache::UserPtr UidCache::Fetch(uint32_t uid) {
  const auto user = std::make_shared<User>();
  if (client_.resolveUserAtDIVA()) {
    const int err = client_.cidCache_->GetUserInfoFromDIVA(uid, user.get());
    if (err == 0) return user;
    KTRACE(UidCache, Err, "user resolution request to DIVA failed with err:%d", err);
    user->isKnown = false;
    if (err != EINVAL) return nullptr;
    KTRACE(UidCache, Err, "Added Negative Uid Cache Entry %u", uid);
    return user;
  }
  HostUser found;
  if (int err = FindHostUser(uid, &found)) {
    KTRACE(UidCache, Warn, "GetUid failed, could not get userinfo for uid%u, error %d", uid, err);
    return nullptr;
  }
  user->groups = GroupsOf(found);
  user->userName = found.name;
  return user;
}

void UidCache::getGroups(uint32_t uid, std::vector<uint32_t>* groups,
                         std::string* encryptedImpersonationMsg, std::string* userName) {
  const UserPtr user = Find(uid, /*needsMsg=*/false);
  if (!user || !user->isKnown) return;
  groups->insert(groups->end(), user->groups.begin(), user->groups.end());
  const auto fill = [](std::string* known, const std::string& found) {
    if (known && known->empty()) *known = found;
  };
  fill(encryptedImpersonationMsg, user->encryptedImpersonationMsg);
  fill(userName, user->userName);
}

void UidCache::getEncryptedImpersonationMsg(uint32_t uid, std::string* encryptedImpersonationMsg) {
  if (ClientSettings().uidCacheTimeoutSeconds == 0) return;
  const UserPtr user = Find(uid, /*needsMsg=*/true);
  if (user && user->isKnown) *encryptedImpersonationMsg = user->encryptedImpersonationMsg;
}

void UidCache::resetCache() {
  std::lock_guard lock(mutex_);
  ++resets_;
  users_.clear();
}

}  // namespace kivo::fs
