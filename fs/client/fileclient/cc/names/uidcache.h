// What the cluster says of users: their groups, and what else requests made for them must carry.
//
// About each user there is one question at a time. It outlives those who wait for it, and takes no
// thread. Whoever has an old answer, or the user's groups and leave from the host, goes on with
// that after 2.5 seconds; whoever has none waits for the end of the question: an answer, or that
// nobody can tell, which on a hard mount is never said.
//
// Any thread may use it.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/base/old_entries.h"
#include "fs/queues/task.h"

namespace kivo::fs {

class KivClient;
class Op;
struct currentUserInfo;

// One answer. A new one takes its place.
struct KnownUser {
  uint32_t uid = 0;
  std::vector<uint32_t> groups = {};           // the primary one first
  std::string encryptedImpersonationMsg = {};  // the cluster's leave to act for the user, or empty
  std::string name = {};
  bool exists = true;  // else there is no such user, which is remembered as well

  uint64_t cache = 0;  // the number of the cache that it comes from
  // When to ask anew, in milliseconds; 0 as soon as there is a reason to, such as a refusal.
  mutable std::atomic<uint64_t> until = 0;
};

class UidCache : public std::enable_shared_from_this<UidCache> {
 public:
  explicit UidCache(KivClient& client);

  enum Wanted {
    kUser,
    kLeave,      // with the cluster's leave to act for him
    kNewAnswer,  // whatever is known
  };

  // Takes what is known into user->known, by the user's name if there is one, else by uid. False
  // when it is too old, or not what is wanted. Costs no lock while it is young.
  bool Recall(currentUserInfo* user, Wanted wanted = kUser);
  // Whether that would change nothing.
  bool IsUpToDate(const currentUserInfo& user) const;
  // The same, but asks if need be. Without a new answer user->known stays as it is; the error tells
  // why, or that there is no such user. With `givesUpSoon` nobody waits for longer than 25 seconds.
  Task<int> Update(Op& op, currentUserInfo* user, Wanted wanted = kUser, bool givesUpSoon = false);
  int Update(currentUserInfo* user, Wanted wanted = kUser);

  // Whether nobody has answered about the user for 2.5 seconds, and somebody can't go on without.
  bool IsStuck(const currentUserInfo& user);

  // Appends the user's groups, the primary one first. Nothing for an unknown user.
  void getGroups(uint32_t uid, std::vector<uint32_t>* groups);
  // Makes all answers old, also those that are on their way.
  void resetCache();

 private:
  using Key = std::pair<uint32_t, std::string>;  // the name counts if there is one
  struct Question;
  struct Ticker;
  struct Entry {
    std::shared_ptr<const KnownUser> answer;  // the last one; null: there was none
    std::shared_ptr<Question> question;       // null: nobody asks
  };

  static Key KeyOf(const currentUserInfo& user);
  bool Serves(const KnownUser* known, Wanted wanted) const;
  bool HasOld(const currentUserInfo& user, Wanted wanted) const;
  bool IsYoung(const KnownUser* known, Wanted wanted) const;
  bool IsForCluster(const Key& key) const;

  Task<int> AwaitAnswer(Op& op, currentUserInfo* user, Wanted wanted, bool givesUpSoon);
  Task<int> AskAlone(Op& op, currentUserInfo* user);
  int AskHost(currentUserInfo* user);
  Task<int> FindInCluster(Op& op, const Key& key, bool givesUpSoon, KnownUser* found);
  int FindOnHost(const Key& key, KnownUser* found) const;

  // With the mutex held.
  bool RecallLocked(currentUserInfo* user, Wanted wanted);
  std::shared_ptr<Question> AskAbout(const Key& key);
  void Keep(const Key& key, int err, const std::shared_ptr<const KnownUser>& found);

  // The client may be gone before a question to the host has ended. That touches only the rest.
  KivClient& client_;
  const uint64_t id_;  // no other cache of the process ever has it

  std::mutex mutex_;  // guards what follows, and the questions
  std::map<Key, Entry> users_;
  std::multiset<Key> stuck_;  // the user of each who waits so
  OldEntries oldUsers_;
};

}  // namespace kivo::fs
