#include "fs/client/fileclient/cc/names/uidcache.h"

#include <algorithm>
#include <cerrno>
#include <climits>

#include "fs/client/fileclient/cc/base/backoff.h"
#include "fs/client/fileclient/cc/base/client_init_params.h"
#include "fs/client/fileclient/cc/base/stop_wait.h"
#include "fs/client/fileclient/cc/client/kivclient.h"
#include "fs/client/fileclient/cc/diva/diva_access.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/host_users.h"
#include "fs/common/trace/trace.h"

namespace kivo::fs {
namespace {

// While a question is under way, a clock ticks for those who don't wait for its end.
constexpr uint64_t kTickMillis = 2500;
constexpr int kTicksWithOldAnswer = 1;
constexpr int kTicksOfHasty = 10;  // so that a look-up of 12 seconds is in time, asked for twice
// When none came, the old one is good for so long.
constexpr uint64_t kGraceMillis = 60'000;
// It is asked again about a name, or by this host about anybody, that was not known.
constexpr uint64_t kUnknownHereMillis = 2000;

std::atomic<uint64_t> g_numbers = 0;

// Java's -1 arrives as the greatest number: for good. But an account may be yet to be made.
uint64_t LifetimeMillis(bool exists = true) {
  const uint64_t seconds = ClientSettings().uidCacheTimeoutSeconds;
  if (seconds >= UINT32_MAX) return exists ? uint64_t{UINT32_MAX} * 1000 : 30 * 60'000;
  return seconds * 1000;
}
uint64_t After(uint64_t millis) { return NowMillis() + std::min(millis, LifetimeMillis()); }
// No location server was there to answer, or none is ready. The log tells of that already.
bool IsSilence(int err) { return err == EAGAIN || err == ESRCH || err == EROFS; }
// Also that there is no such user. Else nobody can tell.
bool IsAnswer(int err, const KnownUser& found) { return err == 0 || !found.exists; }

}  // namespace

// One that is under way. Its operation ends it, whatever becomes of those who wait.
struct UidCache::Question {
  static Task<int> Run(Op& op, std::shared_ptr<UidCache> cache, std::shared_ptr<Question> self,
                       Key key, bool isForCluster);

  int ticks = 0;
  bool isOver = false;
  int err = 0;
  std::shared_ptr<const KnownUser> answer;  // null: none came
  Condition changed;
};

// The clock of a question. It may tick once after the end of that, and of the client.
struct UidCache::Ticker {
  static void Tick(void* arg, int) {
    auto* const self = static_cast<Ticker*>(arg);
    std::unique_lock lock(self->cache->mutex_);
    if (!self->question->isOver && self->question->ticks < kTicksOfHasty) {
      ++self->question->ticks;
      self->question->changed.NotifyAll();
      return self->Wait();
    }
    lock.unlock();
    delete self;
  }
  void Wait() { GlobalDispatch::AddTimed(kTickMillis, &Tick, this, 0, &timer); }

  const std::shared_ptr<UidCache> cache;
  const std::shared_ptr<Question> question;
  GlobalDispatchWA timer = {};
};

UidCache::UidCache(KivClient& client) : client_(client), id_(++g_numbers) {}

UidCache::Key UidCache::KeyOf(const currentUserInfo& user) {
  return {user.userName.empty() ? user.userID : 0, user.userName};
}

bool UidCache::Serves(const KnownUser* known, Wanted wanted) const {
  return known && known->cache == id_ && wanted != kNewAnswer &&
         (wanted != kLeave || !known->exists || !known->encryptedImpersonationMsg.empty());
}

// Groups that the host gave are as good: when it gave no leave, kLeave is wanted.
bool UidCache::HasOld(const currentUserInfo& user, Wanted wanted) const {
  const bool isGiven = wanted == kUser && user.userName.empty() && !user.groups.empty();
  return isGiven || (Serves(user.known.get(), wanted) && user.known->exists);
}

bool UidCache::IsYoung(const KnownUser* known, Wanted wanted) const {
  return Serves(known, wanted) && NowMillis() < known->until;
}

bool UidCache::IsForCluster(const Key& key) const {
  return client_.resolveUserAtDIVA() || (!key.second.empty() && client_.ImpersonationEnabled_);
}

bool UidCache::IsUpToDate(const currentUserInfo& user) const {
  return IsYoung(user.known.get(), kUser);
}

bool UidCache::Recall(currentUserInfo* user, Wanted wanted) {
  if (IsYoung(user->known.get(), wanted)) return true;
  std::lock_guard lock(mutex_);
  return RecallLocked(user, wanted);
}

bool UidCache::RecallLocked(currentUserInfo* user, Wanted wanted) {
  std::shared_ptr<const KnownUser>& known = user->known;
  const auto found = users_.find(KeyOf(*user));
  if (found != users_.end() && found->second.answer) {
    known = found->second.answer;
  } else if (known && known->cache != id_) {
    known.reset();
  }
  return IsYoung(known.get(), wanted);
}

Task<int> UidCache::Update(Op& op, currentUserInfo* user, Wanted wanted, bool givesUpSoon) {
  if (Recall(user, wanted)) return Task<int>::Ready(0);
  // On a queue, which a question may need, as in a callback of the host.
  const bool mustNotWait = op.waits() && GlobalDispatch::IsServed(GlobalDispatch::GetMyQid());
  if (IsForCluster(KeyOf(*user))) {
    const bool isAlone = mustNotWait || client_.closeInProgress;
    return isAlone ? AskAlone(op, user) : AwaitAnswer(op, user, wanted, givesUpSoon);
  }
  // A thread that has to wait anyway looks into the host's directory itself, as anybody does.
  const bool asksItself = op.waits() && (mustNotWait || !HasOld(*user, wanted));
  return asksItself ? Task<int>::Ready(AskHost(user)) : AwaitAnswer(op, user, wanted, givesUpSoon);
}

int UidCache::Update(currentUserInfo* user, Wanted wanted) {
  if (Recall(user, wanted)) return 0;
  Op op(client_);
  return op.Wait(Update(op, user, wanted));
}

Task<int> UidCache::AwaitAnswer(Op& op, currentUserInfo* user, Wanted wanted, bool givesUpSoon) {
  std::unique_lock lock(mutex_);
  if (RecallLocked(user, wanted)) co_return 0;
  const int patience = HasOld(*user, wanted) ? kTicksWithOldAnswer
                       : givesUpSoon         ? kTicksOfHasty
                                             : INT_MAX;
  const Key key = KeyOf(*user);
  const std::shared_ptr<Question> question = AskAbout(key);
  int err = 0;
  auto stuck = stuck_.end();
  while (err == 0 && !question->isOver && question->ticks < patience) {
    if (question->ticks > 0 && stuck == stuck_.end()) stuck = stuck_.insert(key);
    err = co_await WaitUnlessStopped(op, question->changed, lock);
  }
  if (stuck != stuck_.end()) stuck_.erase(stuck);
  if (err != 0) co_return err;
  if (!question->isOver) co_return ETIMEDOUT;
  if (question->answer) user->known = question->answer;
  if (question->err != ECANCELED) co_return question->err;  // else the client closes
  lock.unlock();
  co_return co_await AskAlone(op, user);
}

// The question that is under way, or a new one.
std::shared_ptr<UidCache::Question> UidCache::AskAbout(const Key& key) {
  std::shared_ptr<Question>& question = users_[key].question;
  if (question) return question;
  question = std::make_shared<Question>();
  auto* const op = new Op;
  StartOptions options{.postFirst = true};
  const bool isForCluster = IsForCluster(key);
  if (isForCluster) {  // a client that closes waits for it, but not for the host's directory
    op->Enter(client_, Asker{});
    options.stop = &client_.closeInProgress;
  }
  op->Start(DivaQueue(/*needsMaster=*/false),
            Question::Run(*op, shared_from_this(), question, key, isForCluster), &Op::Delete, op,
            options);
  return question;
}

Task<int> UidCache::Question::Run(Op& op, std::shared_ptr<UidCache> cache,
                                  std::shared_ptr<Question> self, Key key, bool isForCluster) {
  (new Ticker{cache, self})->Wait();
  const auto found = std::make_shared<KnownUser>();
  int err;
  if (isForCluster) {
    err = co_await cache->FindInCluster(op, key, /*givesUpSoon=*/false, found.get());
  } else {
    err = co_await LookUp(op, [&] { return cache->FindOnHost(key, found.get()); });
  }
  std::lock_guard lock(cache->mutex_);
  const auto entry = cache->users_.find(key);
  if (entry != cache->users_.end() && entry->second.question == self) {
    entry->second.question = nullptr;
    cache->Keep(key, err, found);
  } else {
    found->until = 0;  // the cache was reset: it serves those who have waited, once
  }
  if (IsAnswer(err, *found)) self->answer = found;
  self->err = err;
  self->isOver = true;
  self->changed.NotifyAll();
  co_return 0;
}

// Asks for this one operation, which can't wait for a question.
Task<int> UidCache::AskAlone(Op& op, currentUserInfo* user) {
  const Key key = KeyOf(*user);
  const auto found = std::make_shared<KnownUser>();
  const int err = co_await FindInCluster(op, key, /*givesUpSoon=*/true, found.get());
  std::lock_guard lock(mutex_);
  Keep(key, err, found);
  if (IsAnswer(err, *found)) user->known = found;
  co_return err;
}

int UidCache::AskHost(currentUserInfo* user) {
  const Key key = KeyOf(*user);
  const auto found = std::make_shared<KnownUser>();
  const int err = FindOnHost(key, found.get());
  std::lock_guard lock(mutex_);
  Keep(key, err, found);
  if (IsAnswer(err, *found)) user->known = found;
  return err;
}

void UidCache::Keep(const Key& key, int err, const std::shared_ptr<const KnownUser>& found) {
  if (IsAnswer(err, *found)) {
    // Old ones go only while there are answers: else they are needed.
    oldUsers_.Drop(users_, [&](const Entry& entry) {
      return !entry.question && !IsYoung(entry.answer.get(), kUser);
    });
    std::shared_ptr<const KnownUser>& last = users_[key].answer;
    if (last) last->until = 0;  // whoever has it takes the new one
    last = found;
    return;
  }
  const auto entry = users_.find(key);
  if (entry == users_.end()) return;
  const auto& [answer, question] = entry->second;
  if (answer && answer->exists && err != ECANCELED) answer->until = After(kGraceMillis);
  if (!answer && !question) users_.erase(entry);
}

// These two say when to ask anew, also about one who does not exist.

Task<int> UidCache::FindInCluster(Op& op, const Key& key, bool givesUpSoon, KnownUser* found) {
  const auto& [uid, name] = key;
  currentUserInfo told;
  const int err =
      co_await client_.cidCache_->divas().GetUserInfoFromDIVA(op, name, uid, givesUpSoon, &told);
  found->uid = told.userID;
  found->groups = std::move(told.groups);
  found->encryptedImpersonationMsg = std::move(told.encryptedImpersonationMsg);
  found->name = std::move(told.userName);
  found->exists = err != EINVAL;
  found->cache = id_;
  // Who connects for somebody new is served as soon as there is such a user.
  found->until =
      After(found->exists || name.empty() ? LifetimeMillis(found->exists) : kUnknownHereMillis);
  if (err != 0 && err != ECANCELED && !IsSilence(err)) {
    KTRACE(UidCache, Err, "user resolution request to DIVA failed with err:%d", err);
  }
  if (!found->exists && name.empty()) {
    KTRACE(UidCache, Err, "Added Negative Uid Cache Entry %u", uid);
  }
  co_return err;
}

int UidCache::FindOnHost(const Key& key, KnownUser* found) const {
  const auto& [uid, name] = key;
  HostUser user;
  const int err = name.empty() ? FindHostUser(uid, &user) : FindHostUser(name.c_str(), &user);
  found->exists = err != ENOENT;
  found->cache = id_;
  found->until = After(found->exists ? LifetimeMillis() : kUnknownHereMillis);
  if (err != 0) {
    KTRACE(UidCache, Warn, "GetUid failed, could not get userinfo for uid%u, error %d", uid, err);
    return err;
  }
  found->uid = user.uid;
  found->groups = GroupsOf(user);
  found->name = user.name;
  return 0;
}

bool UidCache::IsStuck(const currentUserInfo& user) {
  std::lock_guard lock(mutex_);
  return !stuck_.empty() && stuck_.contains(KeyOf(user));
}

void UidCache::getGroups(uint32_t uid, std::vector<uint32_t>* groups) {
  currentUserInfo user{.userID = uid};
  (void)Update(&user);  // what is known counts
  if (user.known)
    groups->insert(groups->end(), user.known->groups.begin(), user.known->groups.end());
}

void UidCache::resetCache() {
  std::lock_guard lock(mutex_);
  for (auto& [key, entry] : users_) {
    if (entry.answer) entry.answer->until = 0;
    entry.question = nullptr;
  }
}

}  // namespace kivo::fs
