// What the cluster says of users: their groups, and what else requests made for them must carry.
// Any thread may use it.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/base/old_entries.h"

namespace kivo::fs {

class KivClient;
class UidCache;
struct currentUserInfo;

// One answer. It never changes: a new one takes its place.
struct KnownUser {
  uint32_t uid = 0;
  std::vector<uint32_t> groups = {};           // the primary one first
  std::string encryptedImpersonationMsg = {};  // the cluster's leave to act for the user, or empty
  std::string name = {};
  bool exists = true;  // else there is no such user, which is remembered as well
  // It is an old answer: when the user was asked about last, the location service was silent.
  bool isAwaited = false;

  // ---- For the cache
  uint64_t answer = 0;  // its number: later ones are younger
  uint64_t cache = 0;   // and that of the cache,
  uint64_t resets = 0;  // which had been reset so often
  uint64_t until = 0;   // when to ask anew, in milliseconds
  // It counts although that answer was the last to be doubted: no younger one came.
  uint64_t despite = 0;
};

class UidCache {
 public:
  explicit UidCache(KivClient& client);

  // Brings user->known up to date, by the user's name if there is one, else by uid. That costs no
  // lock while it is young. Where the cluster does not answer, the old one stays; null: there never
  // was one. With `needsMsg` it asks again as long as there is no leave. Without `mayAsk` it never
  // waits, and gives false when it ought to ask.
  bool Update(currentUserInfo* user, bool needsMsg, bool mayAsk);
  // Whether that would change nothing.
  bool IsUpToDate(const currentUserInfo& user) const;
  // A server calls the leave in user.known expired. So are all that are older: each is asked for
  // anew before its next use. False when that was just tried, and brought nothing.
  bool Doubt(const currentUserInfo& user);
  // Asks about a user, whatever is known. Null, with the error, when there is no such one.
  std::shared_ptr<const KnownUser> Ask(uint32_t uid, const std::string& name, int* err);

  // Appends the user's groups, the primary one first. Nothing for an unknown user.
  void getGroups(uint32_t uid, std::vector<uint32_t>* groups);
  // Forgets them all, also those who are just being asked for.
  void resetCache();

 private:
  using UserPtr = std::shared_ptr<const KnownUser>;
  using Key = std::pair<uint32_t, std::string>;  // the name counts if there is one

  bool IsYoung(const KnownUser* known, bool needsMsg) const;
  bool IsDoubted(const KnownUser& known) const;
  static Key KeyOf(const currentUserInfo& user);
  static UserPtr GoodFor(KnownUser user, uint64_t millis);
  UserPtr Fetch(const Key& key, bool canDoWithout, int* err);
  UserPtr Keep(const Key& key, const UserPtr& user, uint64_t resets);

  KivClient& client_;
  const uint64_t id_;  // no other cache of the process ever has it
  std::atomic<uint64_t> resets_ = 0;
  std::atomic<uint64_t> doubted_ = 0;  // the last answer that is
  // While the location service is silent: when one look-up asks again, in milliseconds. Else 0.
  std::atomic<uint64_t> silentUntil_ = 0;

  std::mutex mutex_;  // guards what follows, and changes of the resets
  std::map<Key, UserPtr> users_;
  OldEntries oldUsers_;
};

}  // namespace kivo::fs
