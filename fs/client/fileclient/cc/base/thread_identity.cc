#include "fs/client/fileclient/cc/base/thread_identity.h"

#include <utility>

#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

// The sender of a request, whose first group is that of the process which sent it.
void SetUserOf(const CredentialsMsg& creds, uint32_t clientIp) {
  const auto& gids = creds.gids();
  SetThreadLocalUserInfo(creds.uid(), {gids.data(), static_cast<size_t>(gids.size())},
                         gids.empty() ? kNoGroup : gids[0], creds.encryptedimpersonationmsg(),
                         clientIp);
}

}  // namespace

void SetThreadLocalUserInfo(uint32_t userID, std::span<const uint32_t> groups, uint32_t egid,
                            std::string_view impersonationMsg, uint32_t clientIp) {
  currentUserInfo& user = thrdStore.getOrCreateLocalStore().userInfo;
  if (user.userID != userID || !user.userName.empty()) user.known.reset();
  user.userName.clear();
  user.userID = userID;
  user.egid = egid;
  user.groups.assign(groups.begin(), groups.end());
  user.clientIp = clientIp;
  user.encryptedImpersonationMsg = impersonationMsg;
  KTRACE(Client, Debug, "SetThreadLocalUserInfo: set user ID to %u", userID);
}

void SetThreadLocalUserInfo(const KivClient& client, const CredentialsMsg& creds) {
  if (client.securityEnabled_ && !client.ImpersonationEnabled_) return;
  SetUserOf(creds, creds.clientip());
}

void SetThreadLocalDefaultUserInfo() { thrdStore.deleteLocalStore(); }

void SetThreadLocalUserInfo(const SavedIdentity& user) {
  const KivClientThrdStore* mine = thrdStore.getLocalStore();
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

ScopedIdentity::ScopedIdentity(uint32_t uid, uint32_t egid) : saved_(SaveThreadLocalUserInfo()) {
  SetThreadLocalUserInfo(uid, {}, egid);
}

ScopedIdentity::ScopedIdentity(const SavedIdentity& user) {
  const KivClientThrdStore* mine = thrdStore.getLocalStore();
  changed_ = mine ? !user || mine->userInfo != *user : user.has_value();
  if (!changed_) return;
  saved_ = SaveThreadLocalUserInfo();
  RestoreThreadLocalUserInfo(user);
}

ScopedIdentity::ScopedIdentity(const KivClient& client, const CredentialsMsg& creds)
    : changed_(client.ImpersonationEnabled_) {
  if (!changed_) return;
  saved_ = SaveThreadLocalUserInfo();
  SetUserOf(creds, 0);
}

}  // namespace kivo::fs
