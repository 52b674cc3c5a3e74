// The groups of users, and what else requests made for them must carry. Any thread may use it.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "fs/client/fileclient/cc/base/old_entries.h"

namespace kivo::fs {

class KivClient;

class UidCache {
 public:
  explicit UidCache(KivClient& client) : client_(client) {}

  // Appends the user's groups, the primary one first, and fills in the cluster's leave to act for
  // him and his name where they are wanted and still empty. Nothing for an unknown user.
  void getGroups(uint32_t uid, std::vector<uint32_t>* groups,
                 std::string* encryptedImpersonationMsg = nullptr, std::string* userName = nullptr);
  // Asks again as long as there is no leave. Nothing while the cache is off.
  void getEncryptedImpersonationMsg(uint32_t uid, std::string* encryptedImpersonationMsg);
  // Whether the two above can answer without asking anybody.
  bool Has(uint32_t uid, bool needsMsg);
  // Forgets them all, also those who are just being asked for.
  void resetCache();

 private:
  struct User;
  using UserPtr = std::shared_ptr<const User>;

  UserPtr Find(uint32_t uid, bool needsMsg);
  UserPtr Cached(uint32_t uid, bool needsMsg, uint64_t* resets);
  UserPtr Fetch(uint32_t uid);

  KivClient& client_;
  std::mutex mutex_;  // guards what follows; a user never changes
  std::unordered_map<uint32_t, UserPtr> users_;
  OldEntries oldUsers_;
  uint64_t resets_ = 0;
};

}  // namespace kivo::fs
