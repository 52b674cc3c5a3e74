#include "fs/client/fileclient/cc/names/uidcache.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/host_users.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// While one asks, which takes that long if the location service is silent, the old one is good for
// the others.
constexpr uint64_t kAskingMillis = 30'000;
// When no answer comes, the old one is good for so long.
constexpr uint64_t kGraceMillis = 5000;
constexpr uint64_t kJustNowMillis = 1000;
// While the location service is silent, it is tried so often.
constexpr uint64_t kSilenceMillis = 60'000;
// It is asked again about a name, or by this host about anybody, that was not known.
constexpr uint64_t kUnknownHereMillis = 2000;

std::atomic<uint64_t> g_numbers = 0;

uint64_t LifetimeMillis() { return ClientSettings().uidCacheTimeoutSeconds * 1000; }
uint64_t EndOfSilence() { return NowMillis() + std::min(kSilenceMillis, LifetimeMillis()); }
// No location server was there to answer, or none is ready.
bool IsSilence(int err) { return err == EAGAIN || err == ESRCH || err == EROFS; }

}  // namespace

UidCache::UidCache(KivClient& client) : client_(client), id_(++g_numbers) {}

bool UidCache::IsYoung(const KnownUser* known, bool needsMsg) const {
  const bool isOfUse = known && known->cache == id_ &&
                       known->resets == resets_.load(std::memory_order_acquire) &&
                       !IsDoubted(*known) &&
                       (!needsMsg || !known->exists || !known->encryptedImpersonationMsg.empty());
  if (!isOfUse) return false;
  const uint64_t now = NowMillis();
  if (now < known->until) return true;
  // One user whose look-up never ends in time makes the service seem silent to all.
  return known->exists && known->answer > doubted_ && now < silentUntil_ &&
         now < known->until + LifetimeMillis();
}

bool UidCache::IsDoubted(const KnownUser& known) const {
  const uint64_t doubted = doubted_.load(std::memory_order_acquire);
  return known.answer <= doubted && known.despite != doubted;
}

UidCache::Key UidCache::KeyOf(const currentUserInfo& user) {
  return {user.userName.empty() ? user.userID : 0, user.userName};
}

UidCache::UserPtr UidCache::GoodFor(KnownUser user, uint64_t millis) {
  user.until = millis == 0 ? 0 : NowMillis() + std::min(millis, LifetimeMillis());
  return std::make_shared<KnownUser>(std::move(user));
}

bool UidCache::IsUpToDate(const currentUserInfo& user) const {
  return IsYoung(user.known.get(), /*needsMsg=*/false);
}

bool UidCache::Update(currentUserInfo* user, bool needsMsg, bool mayAsk) {
  UserPtr& known = user->known;
  if (IsYoung(known.get(), needsMsg)) return true;
  const Key key = KeyOf(*user);
  std::unique_lock lock(mutex_);
  const auto found = users_.find(key);
  if (found != users_.end()) known = found->second;
  if (IsYoung(known.get(), needsMsg)) return true;
  if (known && (known->cache != id_ || !known->exists)) known.reset();
  if (!mayAsk) return false;
  // One thread asks; the others go on with what was good a moment ago.
  if (found != users_.end() && known && (!needsMsg || !known->encryptedImpersonationMsg.empty())) {
    found->second = GoodFor(*known, kAskingMillis);
  }
  if (silentUntil_ != 0) silentUntil_ = EndOfSilence();
  const uint64_t resets = resets_;
  lock.unlock();

  int err = 0;
  UserPtr answer = Fetch(key, known != nullptr, &err);
  // Of a question that was cut short others learn nothing: the next one asks again.
  if (!answer && (!known || err == ECANCELED)) return true;
  if (!answer) {
    KnownUser old = *known;
    old.despite = doubted_;
    old.resets = resets;
    old.isAwaited = IsSilence(err);
    answer = GoodFor(std::move(old), kGraceMillis);
  }
  known = Keep(key, answer, resets);
  return true;
}

// Returns the youngest answer: somebody else may have got a new one while this was on its way.
UidCache::UserPtr UidCache::Keep(const Key& key, const UserPtr& user, uint64_t resets) {
  if (LifetimeMillis() == 0) return user;
  std::lock_guard lock(mutex_);
  oldUsers_.Drop(users_, [&](const UserPtr& known) { return !IsYoung(known.get(), false); });
  if (resets != resets_) return user;
  UserPtr& last = users_[key];
  if (!last || last->answer <= user->answer) last = user;
  return last;
}

bool UidCache::Doubt(const currentUserInfo& user) {
  if (!user.known) return true;
  std::lock_guard lock(mutex_);
  doubted_ = std::max(doubted_.load(), user.known->answer);
  // What somebody else was told since may be as old, unless that was just now.
  const auto found = users_.find(KeyOf(user));
  if (found != users_.end()) {
    const KnownUser& last = *found->second;
    const bool isNew = last.until + kJustNowMillis > NowMillis() + LifetimeMillis();
    if (!isNew) doubted_ = std::max(doubted_.load(), last.answer);
  }
  return IsDoubted(*user.known);
}

// Null when it can't be said whether there is such a user. With `canDoWithout` it does not wait
// until the location service is back.
UidCache::UserPtr UidCache::Fetch(const Key& key, bool canDoWithout, int* err) {
  const auto& [uid, name] = key;
  KnownUser user{.answer = ++g_numbers, .cache = id_, .resets = resets_};
  if (client_.resolveUserAtDIVA() || (!name.empty() && client_.ImpersonationEnabled_)) {
    currentUserInfo told;
    *err = client_.cidCache_->divas().GetUserInfoFromDIVA(name.empty() ? nullptr : name.c_str(),
                                                          uid, &told, canDoWithout);
    const bool goesOn = silentUntil_ != 0 && IsSilence(*err);
    if (*err != ECANCELED) silentUntil_ = IsSilence(*err) ? EndOfSilence() : 0;
    user.uid = told.userID;
    user.groups = std::move(told.groups);
    user.encryptedImpersonationMsg = std::move(told.encryptedImpersonationMsg);
    user.name = std::move(told.userName);
    user.exists = *err == 0;
    if (*err != 0 && !goesOn)  // a silence is told once
      KTRACE(UidCache, Err, "user resolution request to DIVA failed with err:%d", *err);
    if (*err != 0 && *err != EINVAL) return nullptr;
    if (*err != 0 && name.empty()) KTRACE(UidCache, Err, "Added Negative Uid Cache Entry %u", uid);
  } else {
    HostUser found;
    *err = name.empty() ? FindHostUser(uid, &found) : FindHostUser(name.c_str(), &found);
    if (*err != 0) {
      KTRACE(UidCache, Warn, "GetUid failed, could not get userinfo for uid%u, error %d", uid,
             *err);
      user.exists = false;
      return *err == ENOENT ? GoodFor(std::move(user), kUnknownHereMillis) : nullptr;
    }
    user.uid = found.uid;
    user.groups = GroupsOf(found);
    user.name = found.name;
  }
  // Who connects for somebody new is served as soon as there is such a user.
  const bool isAwaited = !user.exists && !name.empty();
  return GoodFor(std::move(user), isAwaited ? kUnknownHereMillis : LifetimeMillis());
}

std::shared_ptr<const KnownUser> UidCache::Ask(uint32_t uid, const std::string& name, int* err) {
  const Key key(uid, name);
  const uint64_t resets = resets_;
  UserPtr user = Fetch(key, /*canDoWithout=*/false, err);
  if (!user || !user->exists) return nullptr;
  (void)Keep(key, user, resets);
  return user;
}

void UidCache::getGroups(uint32_t uid, std::vector<uint32_t>* groups) {
  currentUserInfo user{.userID = uid};
  Update(&user, /*needsMsg=*/false, /*mayAsk=*/true);
  if (user.known)
    groups->insert(groups->end(), user.known->groups.begin(), user.known->groups.end());
}

void UidCache::resetCache() {
  std::lock_guard lock(mutex_);
  ++resets_;
  users_.clear();
}

}  // namespace kivo::fs
