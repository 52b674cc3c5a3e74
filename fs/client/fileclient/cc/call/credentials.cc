// Who asks: what every request says of the user in whose name it is sent.

#include <unistd.h>

#include <algorithm>

#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/uidcache.h"
#include "fs/common/host_users.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

// A group that is to come first changes places with the one that does.
void PutFirst(uint32_t gid, std::vector<uint32_t>* gids) {
  auto at = std::find(gids->begin(), gids->end(), gid);
  if (at == gids->end()) at = gids->insert(at, gid);
  std::iter_swap(gids->begin(), at);
}

void Put(uint32_t uid, const std::vector<uint32_t>& gids, CredentialsMsg* creds) {
  creds->set_uid(uid);
  creds->mutable_gids()->Add(gids.begin(), gids.end());
}

}  // namespace

KivClient::ProcessUser KivClient::HostsUser() {
  ProcessUser user{.uid = getuid(), .gid = getgid(), .egid = getegid(), .gids = GroupsOfProcess()};
  PutFirst(user.egid, &user.gids);
  return user;
}

void KivClient::SetProcessUser(ProcessUser user) {
  // Shared memory is open to the process's own user only.
  if (user.uid != getuid()) configuredLocalIO = false;
  std::lock_guard lock(processUsersMutex_);
  if (!processUsers_.empty() && processUsers_.back() == user) return;
  processUsers_.push_back(std::move(user));
  processUser_.store(&processUsers_.back(), std::memory_order_release);
}

// The calling thread's user, when its requests are to be sent in his name and not in that of the
// process. What is looked up for him stays in the thread's record.
currentUserInfo* KivClient::ThreadsUser() const {
  if (!ActsForOthers()) return nullptr;
  KivClientThrdStore* store = thrdStore.getLocalStore();
  return store ? &store->userInfo : nullptr;
}

void KivClient::MarkCredentials(CredentialsMsg* creds) const {
  creds->Clear();
  if (setSeperateAuditPath_) creds->set_loginseperateauditpath(true);
  if (isTirnGateway_) creds->set_fromtirngateway(true);
  if (isPrivilegedProcess) creds->set_isprivilegedprocess(true);
}

int KivClient::AddCredentials(CredentialsMsg* creds, const char* userName, SetattrMsg* sattr,
                              const int64_t* clusterOps) {
  MarkCredentials(creds);
  if (clusterOps) creds->mutable_capabilities()->set_clusteropsmask(*clusterOps);

  if (userName) {
    currentUserInfo named;
    if (AddCredsForUsername(userName, &named) != 0) return EINVAL;
    Put(named.userID, named.groups, creds);
    if (!named.encryptedImpersonationMsg.empty()) {
      creds->set_encryptedimpersonationmsg(named.encryptedImpersonationMsg);
    }
    if (sattr) {
      sattr->set_uid(named.userID);
      if (!named.groups.empty()) sattr->set_gid(named.groups.front());
    }
    return 0;
  }
  return AddCredentialsOf(ThreadsUser(), creds, sattr);
}

// Without a user, those of the process.
int KivClient::AddCredentialsOf(currentUserInfo* user, CredentialsMsg* creds, SetattrMsg* sattr) {
  const ProcessUser& process = processUser();
  if (user && user->clientIp != 0) creds->set_clientip(user->clientIp);
  if (!user || user->userID == process.uid) {
    Put(process.uid, process.gids, creds);
    if (sattr) {
      sattr->set_uid(process.uid);
      sattr->set_gid(process.gid);
    }
    return 0;
  }
  if (int err = CompleteThreadsUser(user)) return err;
  Put(user->userID, user->groups, creds);
  if (!user->userName.empty()) creds->set_username(user->userName);
  if (!user->encryptedImpersonationMsg.empty()) {
    creds->set_encryptedimpersonationmsg(user->encryptedImpersonationMsg);
  }
  if (sattr) {
    sattr->set_uid(user->userID);
    sattr->set_gid(user->groups.front());
  }
  return 0;
}

int KivClient::CompleteThreadsUser(currentUserInfo* user) {
  if (user->groups.empty()) {
    uidCache_->getGroups(user->userID, &user->groups, &user->encryptedImpersonationMsg,
                         &user->userName);
  }
  if (user->egid != kNoGroup) {
    PutFirst(user->egid, &user->groups);
  } else if (user->groups.empty()) {
    KTRACE(Client, Err, "Could not retrieve group information for uid %u", user->userID);
    return EINVAL;
  }
  if (scopedImpersonation_ && user->encryptedImpersonationMsg.empty()) {
    uidCache_->getEncryptedImpersonationMsg(user->userID, &user->encryptedImpersonationMsg);
    if (user->encryptedImpersonationMsg.empty()) return ENOENT;
  }
  return 0;
}

int KivClient::AddCredsForUsername(const char* username, currentUserInfo* user) {
  if (!username || IsTicketsUserName(username)) {
    const ProcessUser& process = processUser();
    user->userID = process.uid;
    user->groups = process.gids;
    return 0;
  }
  int err;
  const bool atDiva = resolveUserAtDIVA() || ImpersonationEnabled_;
  if (atDiva) {
    err = cidCache_->GetUserInfoFromDIVA(username, user);
  } else {
    err = GetGidsForUser(username, 0, &user->userID, &user->groups);
  }
  if (err == 0) return 0;
  KTRACE(Client, Debug, "Failed to fetch user: %s info %s, err: %d", username,
         atDiva ? "from diva" : "locally", err);
  return 1;
}

int KivClient::AddCredsForUid(uint32_t uid, currentUserInfo* user) {
  if (!resolveUserAtDIVA()) {
    KTRACE(Client, Debug, "Not resolving userId: %u", uid);
    return 1;
  }
  const int err = cidCache_->GetUserInfoFromDIVA(uid, user);
  if (err == 0) return 0;
  KTRACE(Client, Debug, "Failed to fetch userId: %u info from diva, err: %d", uid, err);
  return 1;
}

bool KivClient::resolveUserAtDIVA() const {
  if (forceLocalResolution_) return false;
  if (!securityEnabled_) return ClientSettings().resolveUserAtServer;
  return ImpersonationEnabled_ && !isTenant_;
}

int KivClient::GetCallerUid(const char* username, uint32_t* uid) {
  if (username) {
    currentUserInfo user;
    if (AddCredsForUsername(username, &user) != 0) return EINVAL;
    *uid = user.userID;
  } else {
    const currentUserInfo* user = ThreadsUser();
    *uid = user ? user->userID : clientUid();
  }
  return 0;
}

uint32_t KivClient::GetThreadLocalUserId() const {
  const KivClientThrdStore* store = thrdStore.getLocalStore();
  return store ? store->userInfo.userID : clientUid();
}

uint32_t KivClient::GetThreadLocalEGroupId() const {
  const KivClientThrdStore* store = thrdStore.getLocalStore();
  return store ? store->userInfo.egid : processUser().egid;
}

bool KivClient::IsTicketsUserName(const char* username) const {
  const std::string& ticketUserName = processUser().ticketUserName;
  return username && !ticketUserName.empty() && ticketUserName == username;
}

// ---- The same for an operation

int Op::AddCredentials(CredentialsMsg* creds, SetattrMsg* owner) {
  if (creds_) {
    *creds = *creds_;
    if (!owner) return 0;
    if (creds->gids().empty()) return EINVAL;
    owner->set_uid(creds->uid());
    owner->set_gid(creds->gids(0));
    return 0;
  }
  if (actsForThread_) return client_->AddCredentials(creds, nullptr, owner);
  if (userErr_ != 0) return userErr_;
  client_->MarkCredentials(creds);
  return client_->AddCredentialsOf(user_ && client_->ActsForOthers() ? &*user_ : nullptr, creds,
                                   owner);
}

uint32_t Op::uid() const {
  if (creds_) return creds_->uid();
  const currentUserInfo* user = actsForThread_                      ? client_->ThreadsUser()
                                : user_ && client_->ActsForOthers() ? &*user_
                                                                    : nullptr;
  return user ? user->userID : client_->clientUid();
}

void Op::ActAs(const CredentialsMsg& creds) {
  creds_ = std::make_shared<CredentialsMsg>(creds);
  actsForThread_ = false;
  user_.reset();
  userErr_ = 0;
}

Task<int> Op::ActAsUser(const char* userName) {
  if (!userName) co_return 0;
  CredentialsMsg creds;
  const int err = co_await LookUp(*this, [&] { return client_->AddCredentials(&creds, userName); });
  if (err == 0) ActAs(creds);
  co_return err;
}

// Whether AddCredentials has to ask nobody, now and later.
bool Op::IsUserKnown() {
  if (creds_ || !user_ || userErr_ != 0) return true;
  if (!client_->ActsForOthers() || user_->userID == client_->clientUid()) return true;
  const bool needsMsg = client_->scopedImpersonation_ && user_->encryptedImpersonationMsg.empty();
  if (!needsMsg && !user_->groups.empty()) return true;
  if (!client_->uidCache_->Has(user_->userID, needsMsg)) return false;
  userErr_ = client_->CompleteThreadsUser(&*user_);
  return true;
}

// A failure is for the first request to tell.
Task<int> Op::LookUpUserFirst(Task<int> task) {
  userErr_ = co_await LookUp(*this, [&] { return client_->CompleteThreadsUser(&*user_); });
  co_return co_await std::move(task);
}

Op::OnThread::OnThread(const Op& op) : changed_(op.creds_ || !op.actsForThread_) {
  if (!changed_) return;
  saved_ = SaveThreadLocalUserInfo();
  if (const CredentialsMsg* creds = op.creds_.get()) {
    const std::span gids(creds->gids().data(), creds->gids().size());
    SetThreadLocalUserInfo(creds->uid(), gids, gids.empty() ? kNoGroup : gids[0],
                           creds->encryptedimpersonationmsg(), creds->clientip());
  } else {
    RestoreThreadLocalUserInfo(op.user_);
  }
}

Op::OnThread::~OnThread() {
  if (changed_) RestoreThreadLocalUserInfo(std::move(saved_));
}

}  // namespace kivo::fs
