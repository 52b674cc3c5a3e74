/*
 * Resolves users and groups between names and ids, asking this host before the default cluster's
 * DIVAs. A lookup by name waits for the cluster, while one by id gives up soon and is skipped for
 * a while after a silence, because its callers can print the digits. Two tables, shared by the
 * whole process, keep the names of ids for 30 seconds in front of these lookups. Of the client
 * methods at the end, GetGidsForUser asks this host alone, and GetUserCreds lets a setting choose
 * between the DIVA and the lookups here.
 */
#include "fs/client/fileclient/cc/call/user_names.h"

#include <atomic>
#include <cerrno>
#include <memory>
#include <mutex>
#include <type_traits>
#include <unordered_map>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/old_entries.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/diva/diva_policy.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/uidcache.h"
#include "fs/common/cluster/clustertable.h"
#include "fs/common/errors.h"
#include "fs/common/host_users.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/diva.pb.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs {
namespace {

// Names of ids, for a while.
class IdToNameTable {
 public:
  // The lookup runs without the mutex because it may wait for the cluster. Two threads that miss
  // the same id therefore both look it up, and the later Set stays. Digits returned for an unknown
  // id are kept like a name, so such an id is not asked for again until they are old.
  std::string Get(uint32_t id, std::string (*lookUp)(uint32_t)) {
    const uint32_t now = NowSecs();
    {
      std::lock_guard lock(mutex_);
      const auto known = names_.find(id);
      if (known != names_.end() && !known->second.IsOld(now)) return known->second.name;
    }
    std::string name = lookUp(id);
    Set(id, name);
    return name;
  }
  void Set(uint32_t id, const std::string& name) {
    const uint32_t now = NowSecs();
    std::lock_guard lock(mutex_);
    // Old entries go when something is stored, not when it is read; Get merely passes over them.
    oldNames_.Drop(names_, [now](const Known& known) { return known.IsOld(now); });
    names_.insert_or_assign(id, Known{name, now});
  }
  void Clear() {
    std::lock_guard lock(mutex_);
    names_.clear();
  }

 private:
  struct Known {
    std::string name;
    uint32_t since;

    // A name stored at 100 serves until 129 and is old at 130. Adding to `since` instead of
    // subtracting it matters: callers read the clock before they take the mutex, so `now` may be
    // 100 when another thread has just stored 101, and an unsigned difference would wrap and look
    // very old.
    bool IsOld(uint32_t now) const { return now >= since + 30; }
  };

  std::mutex mutex_;  // guards what follows
  std::unordered_map<uint32_t, Known> names_;
  OldEntries oldNames_;
};

// Never destroyed: threads may ask while the process ends.
IdToNameTable& UserNames() {
  static auto* names = new IdToNameTable;
  return *names;
}
// Apart from the users' table, since the same number may be both a uid and a gid.
IdToNameTable& GroupNames() {
  static auto* names = new IdToNameTable;
  return *names;
}

// Shared by users and groups. Set at 1000, it holds back lookups by id through 1029. A later
// success does not clear it.
std::atomic<uint32_t> g_lastSilence = 0;  // when no DIVA answered, in seconds

// What the default cluster answers, if this process is its client. False without an answer: with
// `canDoWithout` it waits a few seconds at most, and for a while not at all.
template <class Request, class Response>
bool AskCluster(uint16_t procedure, const Request& request, Response* response, bool canDoWithout) {
  FCClusterConfParser* clusters = ccp;
  FCClusterConfEntry* entry = clusters ? clusters->GetDefaultClusterEntry() : nullptr;
  // Holding the client here keeps it alive during the call, even if the entry is given another one
  // meanwhile.
  const std::shared_ptr<KivClient> client = entry ? entry->GetClient() : nullptr;
  if (!client || (canDoWithout && NowSecs() - g_lastSilence < 30)) return false;
  const int err = client->cidCache_->divas().Call({.procedure = procedure,
                                                   .name = "Resolving a name",
                                                   .quiet = true,
                                                   .mayBeUnknown = true,
                                                   .givesUpSoon = canDoWithout,
                                                   .endsWithEagain = true},
                                                  request, response);
  // Other errors, such as ENOENT for an unknown user, are answers and do not hold back the next
  // lookup.
  if (err == EAGAIN || err == ESRCH) g_lastSilence = NowSecs();
  return err == 0;
}

// Each finds a user or a group by name or by id. Names of ids are for people to read, who can do
// with the id.

template <class Key>
bool FindUserBy(Key key, HostUser* user) {
  if (FindHostUser(key, user) == 0) return true;
  diva::ResolveKeyCloakUserRequest request;
  diva::ResolveKeyCloakUserResponse response;
  // The choice is made at compile time, since neither branch compiles for the other kind of key.
  if constexpr (std::is_pointer_v<Key>) {
    request.set_username(key);
  } else {
    request.set_uid(static_cast<int32_t>(key));
  }
  constexpr bool kIsName = std::is_pointer_v<Key>;
  if (!AskCluster(diva::ResolveKeyCloakUserProc, request, &response, !kIsName)) return false;
  const CredentialsMsg& creds = response.creds();
  *user = {creds.uid(), creds.gids().empty() ? kNoGroup : creds.gids(0), creds.username()};
  // A reply without the half that was sought counts as not found. *user has been overwritten by
  // then, so callers must go by the result.
  return kIsName ? creds.has_uid() : creds.has_username();
}

template <class Key>
bool FindGroupBy(Key key, HostGroup* group) {
  if (FindHostGroup(key, group) == 0) return true;
  diva::ResolveGroupRequest request;
  diva::ResolveGroupResponse response;
  if constexpr (std::is_pointer_v<Key>) {
    request.set_groupname(key);
  } else {
    // The message has a signed field: 3,000,000,001 travels as -1,294,967,295, and the cast of the
    // reply's gid below turns it back.
    request.set_gid(static_cast<int32_t>(key));
  }
  constexpr bool kIsName = std::is_pointer_v<Key>;
  if (!AskCluster(diva::ResolveGroupProc, request, &response, !kIsName)) return false;
  *group = {static_cast<uint32_t>(response.gid()), response.groupname()};
  return kIsName ? response.has_gid() : !response.groupname().empty();
}

}  // namespace

bool FindUser(const char* name, HostUser* user) { return FindUserBy(name, user); }
bool FindUser(uint32_t uid, HostUser* user) { return FindUserBy(uid, user); }
bool FindGroup(const char* name, HostGroup* group) { return FindGroupBy(name, group); }
bool FindGroup(uint32_t gid, HostGroup* group) { return FindGroupBy(gid, group); }

std::string GetUserName(uint32_t uid) {
  HostUser user;
  return FindUser(uid, &user) ? user.name : std::to_string(uid);
}

std::string GetGroupName(uint32_t gid) {
  HostGroup group;
  return FindGroup(gid, &group) ? group.name : std::to_string(gid);
}

std::string apiCommonGetUserName(uint32_t uid) { return UserNames().Get(uid, GetUserName); }
std::string apiCommonGetGroupName(uint32_t gid) { return GroupNames().Get(gid, GetGroupName); }
void apiCommonSetIdName(uint32_t uid, const std::string& name) { UserNames().Set(uid, name); }
// A lookup under way during the clearing can still store its result afterwards.
void apiCommonClearIdTables() {
  UserNames().Clear();
  GroupNames().Clear();
}

// A cluster that does not answer looks like an unknown user here: both give EINVAL and leave *uid
// as it was.
int GetUid(const char* username, uint32_t* uid) {
  HostUser user;
  if (!FindUser(username, &user)) {
    KTRACE(Client, Err, "GetUid failed, could not get userinfo for user %s, error: %s(%d)",
           username, STRERROR(EINVAL), EINVAL);
    return EINVAL;
  }
  *uid = user.uid;
  return 0;
}

int GetGid(const char* groupname, uint32_t* gid) {
  HostGroup group;
  if (!FindGroup(groupname, &group)) {
    KTRACE(Client, Err, "GetGid failed, could not get groupinfo for group %s, error: %s(%d)",
           groupname, STRERROR(EINVAL), EINVAL);
    return EINVAL;
  }
  *gid = group.gid;
  return 0;
}

int KivClient::GetGidsForUser(const char* username, uint32_t inuid, uint32_t* uid,
                              std::vector<uint32_t>* gids) {
  HostUser user;
  const int err = username ? FindHostUser(username, &user) : FindHostUser(inuid, &user);
  if (err != 0) {
    KTRACE(Client, Err, "GetUid failed, could not get userinfo for user %s, error %d",
           username ? username : std::to_string(inuid).c_str(), err);
    return -1;
  }
  *uid = user.uid;
  *gids = GroupsOf(user);
  return 0;
}

// An id whose name is null is not looked up by the local branch. There the user comes first, so
// *uid may already be set when the group fails.
int KivClient::GetUserCreds(const char* username, const char* groupname, uint32_t* uid,
                            uint32_t* gid) {
  int err = 0;
  if (ClientSettings().resolveUserAtServer) {
    err = cidCache_->GetUserCredsFromDIVA(username, groupname, uid, gid);
  } else {
    if (username) err = GetUid(username, uid);
    if (err == 0 && groupname) err = GetGid(groupname, gid);
  }
  if (err == 0) return 0;
  KTRACE(Client, Debug, "Failed to fetch username: %s groupname: %s info, err: %d",
         username ? username : "(nil)", groupname ? groupname : "(nil)", err);
  errno = err;
  return -1;
}

bool KivClient::IsPartOfGroup(uint32_t uid, uint32_t gid) {
  std::vector<uint32_t> groups;
  uidCache_->getGroups(uid, &groups);
  // containsGid gives a position, and 0 is the first group, hence the comparison with zero.
  return containsGid(gid, groups) >= 0;
}

}  // namespace kivo::fs
