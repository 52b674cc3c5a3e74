/*
 * Keeps the identity under which a thread's calls run in thread-local storage. No store means the
 * default identity, which a saved identity expresses as an empty optional, so saving and restoring
 * keep that difference.
 */
#include "fs/client/fileclient/cc/base/thread_identity.h"

#include <utility>

#include "fs/common/trace/trace.h"

namespace kivo::fs {
void SetThreadLocalUserInfo(uint32_t userID, std::span<const uint32_t> groups, uint32_t egid,
                            std::string_view impersonationMsg, uint32_t clientIp) {
  currentUserInfo& user = thrdStore.getOrCreateLocalStore().userInfo;
  // What is known of the user holds only for the same ID set without a name.
  if (user.userID != userID || !user.userName.empty()) user.known.reset();
  user.userName.clear();
  user.userID = userID;
  user.egid = egid;
  user.groups.assign(groups.begin(), groups.end());
  user.clientIp = clientIp;
  user.encryptedImpersonationMsg = impersonationMsg;
  KTRACE(Client, Debug, "SetThreadLocalUserInfo: set user ID to %u", userID);
}

void SetThreadLocalDefaultUserInfo() { thrdStore.deleteLocalStore(); }

void SetThreadLocalUserInfo(const SavedIdentity& user) {
  const KivClientThrdStore* mine = thrdStore.getLocalStore();
  // Equal if both are empty or both hold the same identity; only a difference is written.
  const bool isSame = mine ? user && mine->userInfo == *user : !user;
  if (!isSame) RestoreThreadLocalUserInfo(user);
}

SavedIdentity SaveThreadLocalUserInfo() {
  const KivClientThrdStore* store = thrdStore.getLocalStore();
  return store ? SavedIdentity(store->userInfo) : std::nullopt;
}

void RestoreThreadLocalUserInfo(SavedIdentity saved) {
  if (!saved) return thrdStore.deleteLocalStore();
  thrdStore.getOrCreateLocalStore().userInfo = std::move(*saved);
}

// The old identity is saved in the initializer, before the body replaces it.
ScopedIdentity::ScopedIdentity(uint32_t uid, uint32_t egid) : saved_(SaveThreadLocalUserInfo()) {
  SetThreadLocalUserInfo(uid, {}, egid);
}

ScopedIdentity::ScopedIdentity(const SavedIdentity& user) {
  const KivClientThrdStore* mine = thrdStore.getLocalStore();
  // An empty `saved_` can also mean that the thread had no identity, so a separate flag tells
  // whether anything was changed.
  changed_ = mine ? !user || mine->userInfo != *user : user.has_value();
  if (!changed_) return;
  saved_ = SaveThreadLocalUserInfo();
  RestoreThreadLocalUserInfo(user);
}

}  // namespace kivo::fs
