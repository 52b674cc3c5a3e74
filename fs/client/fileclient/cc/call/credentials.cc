// Who asks: what every request says of the user in whose name it is sent.

#include <unistd.h>

#include <algorithm>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/switches.h"
#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/uidcache.h"
#include "fs/common/errors.h"
#include "fs/common/host_users.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

// A group that is to come first changes places with the one that does.
void PutFirst(uint32_t gid, auto* gids) {
  auto at = std::find(gids->begin(), gids->end(), gid);
  if (at == gids->end()) {
    gids->Add(gid);
    at = gids->end() - 1;
  }
  std::iter_swap(gids->begin(), at);
}

void Put(uint32_t uid, const std::vector<uint32_t>& gids, CredentialsMsg* creds) {
  creds->set_uid(uid);
  creds->mutable_gids()->Add(gids.begin(), gids.end());
}

UidCache::Wanted WantedOf(const KivClient& client, const currentUserInfo& user) {
  const bool needsLeave = client.scopedImpersonation_ && user.encryptedImpersonationMsg.empty();
  return needsLeave ? UidCache::kLeave : UidCache::kUser;
}

}  // namespace

KivClient::ProcessUser KivClient::HostsUser() {
  ProcessUser user{.uid = getuid(), .gid = getgid(), .egid = getegid(), .gids = GroupsOfProcess()};
  google::protobuf::RepeatedField<uint32_t> gids(user.gids.begin(), user.gids.end());
  PutFirst(user.egid, &gids);
  user.gids.assign(gids.begin(), gids.end());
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

// The calling thread's user, if it has one and this client ever could act for him.
currentUserInfo* KivClient::ThreadsUser() const {
  KivClientThrdStore* store = thrdStore.getLocalStore();
  return store && CouldActForOthers() ? &store->userInfo : nullptr;
}

void KivClient::MarkCredentials(CredentialsMsg* creds) const {
  creds->Clear();
  if (setSeperateAuditPath_) creds->set_loginseperateauditpath(true);
  if (isTirnGateway_) creds->set_fromtirngateway(true);
  if (isPrivilegedProcess) creds->set_isprivilegedprocess(true);
}

int KivClient::AddCredentials(CredentialsMsg* creds, const char* userName, SetattrMsg* sattr,
                              const int64_t* clusterOps) {
  if (userName) {
    currentUserInfo named;
    if (AddCredsForUsername(userName, &named) != 0) return EINVAL;
    AddCredentialsOfNamed(named, creds);
    if (sattr) {
      sattr->set_uid(named.userID);
      if (!named.groups.empty()) sattr->set_gid(named.groups.front());
    }
  } else if (int err = AddCredentialsOf(ThreadsUser(), creds, sattr)) {
    return err;
  }
  if (clusterOps) creds->mutable_capabilities()->set_clusteropsmask(*clusterOps);
  return 0;
}

void KivClient::AddCredentialsOfNamed(const currentUserInfo& named, CredentialsMsg* creds) const {
  MarkCredentials(creds);
  Put(named.userID, named.groups, creds);
  if (!named.encryptedImpersonationMsg.empty()) {
    creds->set_encryptedimpersonationmsg(named.encryptedImpersonationMsg);
  }
}

int KivClient::NameCaller(Asker* caller, uint32_t* uid) {
  CredentialsMsg creds;
  if (int err = AddCredentials(&creds)) return err;
  *caller = {SaveThreadLocalUserInfo(), nullptr};
  if (uid) *uid = creds.uid();
  return 0;
}

bool KivClient::IsProcessUser(const currentUserInfo& user) const {
  return user.userName.empty() ? user.userID == clientUid()
                               : IsTicketsUserName(user.userName.c_str());
}

// What the host gave counts, but for the leave, of which the youngest does.
bool KivClient::NeedsCluster(const currentUserInfo& user) const {
  if (user.groups.empty() || !user.userName.empty()) return true;
  const bool hasLeave = !user.encryptedImpersonationMsg.empty();
  return hasLeave ? resolveUserAtDIVA() : scopedImpersonation_.load();
}

// False when the cluster ought to be asked about the user, which only `mayAsk` allows.
bool KivClient::LookUp(currentUserInfo* user, bool mayAsk) {
  if (IsProcessUser(*user) || !ActsForOthers() || !NeedsCluster(*user)) return true;
  const UidCache::Wanted wanted = WantedOf(*this, *user);
  if (!mayAsk) return uidCache_->Recall(user, wanted);
  (void)uidCache_->Update(user, wanted);  // the credentials tell what comes of it
  return true;
}

Task<int> KivClient::LookUp(Op& op, currentUserInfo* user) {
  if (LookUp(user, /*mayAsk=*/false)) return Task<int>::Ready(0);
  return uidCache_->Update(op, user, WantedOf(*this, *user));
}

// Without a user, those of the process. When they can't be told, they stay as they are.
int KivClient::AddCredentialsOf(currentUserInfo* user, CredentialsMsg* creds, SetattrMsg* sattr,
                                bool mayAsk) {
  const KnownUser* known = nullptr;
  bool isProcess = !user || IsProcessUser(*user);
  if (!isProcess) {
    if (int err = CompleteThreadsUser(user, mayAsk, &known)) return err;
    isProcess = known && known->uid == clientUid();
  }
  MarkCredentials(creds);
  if (user && user->clientIp != 0) creds->set_clientip(user->clientIp);
  if (isProcess) {
    const ProcessUser& process = processUser();
    Put(process.uid, process.gids, creds);
    if (sattr) {
      sattr->set_uid(process.uid);
      sattr->set_gid(process.gid);
    }
    return 0;
  }
  Put(user->userName.empty() ? user->userID : known->uid,
      user->groups.empty() && known ? known->groups : user->groups, creds);
  if (user->egid != kNoGroup) PutFirst(user->egid, creds->mutable_gids());
  if (known && !known->name.empty()) creds->set_username(known->name);
  const bool isYounger = known && !known->encryptedImpersonationMsg.empty();
  const std::string& leave =
      isYounger ? known->encryptedImpersonationMsg : user->encryptedImpersonationMsg;
  if (!leave.empty()) creds->set_encryptedimpersonationmsg(leave);
  if (sattr) {
    sattr->set_uid(creds->uid());
    sattr->set_gid(creds->gids(0));
  }
  return 0;
}

// Gives what the cluster says of another user, if that is needed, or why nobody acts for him.
int KivClient::CompleteThreadsUser(currentUserInfo* user, bool mayAsk, const KnownUser** known) {
  if (!ActsForOthers()) return EACCES;
  LookUp(user, mayAsk);
  if (NeedsCluster(*user) && user->known && user->known->exists) *known = user->known.get();
  const bool hasGroup = user->egid != kNoGroup || !user->groups.empty() || *known;
  if (!hasGroup || (!user->userName.empty() && !*known)) {
    KTRACE(Client, Err, "Could not retrieve group information for uid %u", user->userID);
    return EINVAL;
  }
  const bool hasLeave = !user->encryptedImpersonationMsg.empty() ||
                        (*known && !(*known)->encryptedImpersonationMsg.empty());
  return scopedImpersonation_ && !hasLeave ? ENOENT : 0;
}

int KivClient::FindUser(currentUserInfo* user) {
  if (IsProcessUser(*user)) {
    user->userID = clientUid();
    return 0;
  }
  (void)uidCache_->Update(user);
  if (!user->known || !user->known->exists) return EINVAL;
  user->userID = user->known->uid;
  return 0;
}

bool KivClient::IsOwnName(const std::string& name) const {
  return securityEnabled_ ? IsTicketsUserName(name.c_str())
                          : apiCommonGetUserName(clientUid()) == name;
}

int KivClient::AddCredsForUsername(const char* username, currentUserInfo* user) {
  if (!username || IsTicketsUserName(username)) {
    const ProcessUser& process = processUser();
    user->userID = process.uid;
    user->groups = process.gids;
    return 0;
  }
  return Ask(0, username, user);
}

int KivClient::AddCredsForUid(uint32_t uid, currentUserInfo* user) {
  if (resolveUserAtDIVA()) return Ask(uid, {}, user);
  KTRACE(Client, Debug, "Not resolving userId: %u", uid);
  return 1;
}

int KivClient::Ask(uint32_t uid, const std::string& name, currentUserInfo* user) {
  currentUserInfo asked{.userID = uid, .userName = name};
  const int err = uidCache_->Update(&asked, UidCache::kNewAnswer);
  return TakeAnswer(err, asked, user);
}

int KivClient::TakeAnswer(int err, const currentUserInfo& asked, currentUserInfo* user) {
  if (err != 0) {
    const std::string& name = asked.userName;
    KTRACE(Client, Debug, "Failed to fetch user: %s info, err: %d",
           name.empty() ? std::to_string(asked.userID).c_str() : name.c_str(), err);
    return 1;
  }
  user->known = asked.known;
  user->userID = user->known->uid;
  user->groups = user->known->groups;
  user->encryptedImpersonationMsg = user->known->encryptedImpersonationMsg;
  return 0;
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

Asker Asker::Of(const CredentialsMsg& creds) {
  Asker asker{std::nullopt, std::make_shared<CredentialsMsg>(creds)};
  if (creds.encryptedimpersonationmsg().empty()) return asker;
  asker.user = currentUserInfo{.userID = creds.uid(),
                               .groups = {creds.gids().begin(), creds.gids().end()},
                               .encryptedImpersonationMsg = creds.encryptedimpersonationmsg()};
  return asker;
}

// Whose requests these are; null: the process's.
currentUserInfo* Op::User() {
  if (actsForThread_) return client_->ThreadsUser();
  return asker_.user && client_->CouldActForOthers() ? &*asker_.user : nullptr;
}

int Op::AddCredentials(CredentialsMsg* creds, SetattrMsg* owner) {
  filled_ = nullptr;
  currentUserInfo* const user = User();
  if (const CredentialsMsg* given = asker_.given.get(); given && !actsForThread_) {
    if (owner && given->gids().empty()) return EINVAL;
    if (user) client_->LookUp(user, MayAsk());
    *creds = *given;
    if (user && user->known && !user->known->encryptedImpersonationMsg.empty()) {
      creds->set_encryptedimpersonationmsg(user->known->encryptedImpersonationMsg);
    }
    if (owner) {
      owner->set_uid(creds->uid());
      owner->set_gid(creds->gids(0));
    }
  } else if (int err = client_->AddCredentialsOf(user, creds, owner, MayAsk())) {
    return err;
  }
  filled_ = creds;
  filledFrom_ = Source(user);
  hasAsked_ |= user && ClientSettings().uidCacheTimeoutSeconds == 0;
  return 0;
}

// What the credentials of that user's requests follow from; another object as soon as it changes.
const void* Op::Source(const currentUserInfo* user) const {
  const bool isAnswer = user && !client_->IsProcessUser(*user) && client_->NeedsCluster(*user);
  return isAnswer ? static_cast<const void*>(user->known.get()) : &client_->processUser();
}

bool Op::IsUpToDate(const CredentialsMsg& creds) {
  if (&creds != filled_) return false;
  const currentUserInfo* const user = User();
  const void* const source = Source(user);
  if (source != filledFrom_) return false;
  return source == &client_->processUser() || hasAsked_ || client_->uidCache_->IsUpToDate(*user);
}

Task<int> Op::RefillCredentials(CredentialsMsg* creds) {
  if (!IsUserKnown()) (void)co_await LookUpUser();
  (void)AddCredentials(creds);  // else those that it has go out
  co_return 0;
}

Task<int> Op::RenewLeave() { return RenewLeave(client_->isHardMount()); }

Task<int> Op::RenewLeave(bool isHardMount) {
  currentUserInfo* const user = User();
  const bool isOthers = user && !client_->IsProcessUser(*user) && client_->NeedsCluster(*user);
  if (!isOthers || isForAll_ || !client_->ActsForOthers()) co_return false;
  const std::shared_ptr<const KnownUser> refused = user->known;
  if (refused) refused->until = 0;
  // Somebody else may have got a new one already.
  if (!client_->uidCache_->Recall(user)) {
    (void)co_await client_->uidCache_->Update(*this, user, UidCache::kNewAnswer,
                                              /*givesUpSoon=*/!isHardMount);
  }
  co_return user->known != refused;
}

Task<int> Op::RunForAll(std::function<Task<int>()> fetch) {
  if (isForAll_) co_return co_await fetch();  // a part of such a fetch
  if (!IsUserKnown()) (void)co_await LookUpUser();
  for (uint64_t renewed = 0;;) {
    isForAll_ = true;
    const int err = co_await fetch();
    isForAll_ = false;
    // While servers are down a fetch may outlive several leaves. One that is refused at once is not
    // worth another.
    constexpr uint64_t kMillis = 3000;
    if (PositiveCode(err) != ETIME || NowMillis() - renewed < kMillis) co_return err;
    const bool isWorthATry = co_await RenewLeave();
    if (!isWorthATry) co_return err;
    renewed = NowMillis();
  }
}

uint32_t Op::uid() const {
  if (asker_.given) return asker_.given->uid();
  currentUserInfo* const user = const_cast<Op*>(this)->User();
  if (!user) return client_->clientUid();
  if (user->userName.empty()) return user->userID;
  // Another cluster may know the same name by another number. Numbers hardly ever change, so only
  // about somebody new is anybody asked.
  if (client_->IsProcessUser(*user)) return client_->clientUid();
  UidCache& users = *client_->uidCache_;
  if (!users.Recall(user) && !user->known && waits()) (void)users.Update(user);
  return user->known && user->known->exists ? user->known->uid : user->userID;
}

Asker Op::asker() const {
  return actsForThread_ ? Asker{SaveThreadLocalUserInfo(), nullptr} : asker_;
}

void Op::ActAs(const CredentialsMsg& creds) {
  actsForThread_ = false;
  asker_ = Asker::Of(creds);
  hasAsked_ = false;
  filled_ = nullptr;
}

Task<int> Op::ActAsUser(const char* userName) {
  if (!userName) co_return 0;
  currentUserInfo named;
  if (client_->IsTicketsUserName(userName)) {
    if (client_->AddCredsForUsername(userName, &named) != 0) co_return EINVAL;
  } else {
    currentUserInfo asked{.userName = userName};
    const int err = co_await client_->uidCache_->Update(*this, &asked, UidCache::kNewAnswer);
    if (KivClient::TakeAnswer(err, asked, &named) != 0) co_return EINVAL;
  }
  CredentialsMsg creds;
  client_->AddCredentialsOfNamed(named, &creds);
  ActAs(creds);
  co_return 0;
}

// Whether AddCredentials has to ask nobody.
bool Op::IsUserKnown() {
  currentUserInfo* const user = User();
  return !user || hasAsked_ || client_->LookUp(user, /*mayAsk=*/false);
}

// The credentials tell what comes of it.
Task<int> Op::LookUpUser() {
  currentUserInfo* const user = User();
  if (!user || isForAll_) co_return 0;
  hasAsked_ = ClientSettings().uidCacheTimeoutSeconds == 0;
  co_return co_await client_->LookUp(*this, user);
}

Task<int> Op::LookUpUserFirst(Task<int> task) {
  (void)co_await LookUpUser();
  co_return co_await std::move(task);
}

Op::OnThread::OnThread(const Op& op) : changed_(!op.actsForThread_) {
  if (!changed_) return;
  saved_ = SaveThreadLocalUserInfo();
  if (const CredentialsMsg* creds = op.asker_.given.get()) {
    const std::span gids(creds->gids().data(), creds->gids().size());
    SetThreadLocalUserInfo(creds->uid(), gids, gids.empty() ? kNoGroup : gids[0],
                           creds->encryptedimpersonationmsg(), creds->clientip());
  } else {
    RestoreThreadLocalUserInfo(op.asker_.user);
  }
}

Op::OnThread::~OnThread() {
  if (changed_) RestoreThreadLocalUserInfo(std::move(saved_));
}

}  // namespace kivo::fs
