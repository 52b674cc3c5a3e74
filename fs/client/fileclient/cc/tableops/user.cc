/*
 * Settles in whose name a thread works, and looks users up in the cluster. A user object from an
 * interface and an identity kept by a client pass the same gate: another user needs the client's
 * present right to impersonate, and a process that had this right and lost it gets -EACCES instead
 * of quietly going on as itself. The lookup stores the ids and the impersonation message in the
 * user object, from where apiCommonSetThreadUser reads them.
 */
#include "fs/client/fileclient/cc/tableops/user.h"

#include <cerrno>

#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {

int apiCommonSetThreadUser(KivClient* client, ApiCommonUserInfo* userInfo) {
  const uid_t uid = userInfo ? userInfo->getUserID() : 0;
  const bool isOther = userInfo && userInfo->isImpersonatedUser();
  // Asked after the getters, because it tells whether what they gave can be believed.
  if (userInfo && userInfo->failed()) return -1;
  // The client is not touched unless the user is impersonated.
  const bool mayAct = isOther && client->MayImpersonate();
  // Without the right, the process's own identity is used for its own uid, or if it never had the
  // right. Otherwise the check below refuses.
  if (!mayAct && (!isOther || uid == client->clientUid() || !client->HadImpersonation())) {
    SetThreadLocalDefaultUserInfo();
    return 0;
  }
  // A secure cluster decides by itself, so the name is not looked up for it.
  if (!mayAct || (!client->securityEnabled_ &&
                  !client->UserValidForOperation(uid, apiCommonGetUserName(uid).c_str()))) {
    KTRACE(ApiCommon, Err,
           "ApiCommonSetThreadUser: User %u is not authorized to perform this operation, check the "
           "impersonation configuration",
           uid);
    return -EACCES;
  }
  const gid_t* gids = userInfo->getGroupIDList();
  const size_t numGids = gids ? userInfo->getNumGroupIDs() : 0;
  const auto* leave = reinterpret_cast<const char*>(userInfo->getEncryptedImpMsg());
  const size_t leaveLength = leave ? userInfo->getEncryptedLen() : 0;
  // Asked again for the lists just read, and before the thread is changed, so that on failure it
  // keeps its user.
  if (userInfo->failed()) return -1;
  SetThreadLocalUserInfo(uid, {gids, numGids}, kNoGroup, {leave, leaveLength});
  return 0;
}

int apiCommonFindUser(KivClient& client, const SavedIdentity& kept, bool couldElsewhere,
                      SavedIdentity* here) {
  // Without a name there is nothing to look up, and the identity is handed on as it is.
  if (!kept || kept->userName.empty()) {
    *here = kept;
    return 0;
  }
  here->reset();
  const bool mayAct = client.MayImpersonate();
  // An empty result stands for the process itself. Its own name may always go that way; another
  // name may not if the right exists elsewhere or existed here.
  if (!mayAct &&
      (client.IsOwnName(kept->userName) || !(couldElsewhere || client.HadImpersonation()))) {
    return 0;
  }
  if (!mayAct) {
    KTRACE(ApiCommon, Err, "The process may not act for user %s", kept->userName.c_str());
    return -EACCES;
  }
  // Most threads go on with the user whom they have.
  KivClientThrdStore* mine = thrdStore.getLocalStore();
  const bool isMine = mine && mine->userInfo.userName == kept->userName;
  currentUserInfo found{.userName = kept->userName};
  // A user whom the thread already has is looked up in the thread's own entry, so what is found
  // there stays for its next calls. That entry is then copied, while a fresh one can be moved.
  const int err = client.FindUser(isMine ? &mine->userInfo : &found);
  *here = isMine ? mine->userInfo : std::move(found);
  return err;
}

int apiCommonGetUserInfo(KivClient* client, ApiCommonUserInfo* userInfo) {
  const char* name = userInfo->getUserName();
  if (!name) {
    KTRACE(
        ApiCommon, Err,
        "ApiCommonGetUserInfo: Unable to get the value of userName field of KivoUserInfo object");
    return -1;
  }
  const bool isOther = userInfo->isImpersonatedUser();
  if (userInfo->failed()) return -1;
  CredentialsMsg creds;
  int err = 0;
  if (isOther) {
    err = client->AddCredentials(&creds, name);
    // Without a name the answer would be the thread's user.
    if (const char* fullName = err != 0 ? userInfo->getFullUserName() : nullptr) {
      err = client->AddCredentials(&creds, fullName);
    }
  } else {
    // Lasts to the end of this branch, so just this lookup is made as the process.
    const ScopedIdentity asProcess(std::nullopt);  // not whom the thread served last
    err = client->AddCredentials(&creds);
  }
  if (err != 0) return err;

  if (creds.gids_size() > 0) {
    err = userInfo->setGroupIDList(creds.mutable_gids()->mutable_data(), creds.gids_size());
  }
  // The uid is stored even if the group list could not be; the message below is then left out.
  userInfo->setUserID(creds.uid());
  if (const std::string& leave = creds.encryptedimpersonationmsg(); err == 0 && !leave.empty()) {
    err = userInfo->setEncryptedImpersonationMsg(reinterpret_cast<const uint8_t*>(leave.data()),
                                                 leave.size());
  }
  // A user object that failed outweighs the other codes, as its contents can't be relied on.
  return userInfo->failed() ? -1 : err;
}

}  // namespace kivo::fs
