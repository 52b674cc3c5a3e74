// For whom a thread acts. A process that serves many users puts the user's identity on the thread;
// what the thread then asks of a cluster is asked in that user's name:
//
//   const ScopedIdentity asWriter(uid);
//
// A thread without an identity acts for the process's own user.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "fs/common/thread_local_store.h"

namespace kivo::fs {

struct KnownUser;  // names/uidcache.h

inline constexpr uint32_t kNoGroup = 0xffffffff;

// A user in the host's own words. What a cluster says of the user is put into each request as it
// leaves, so this can be kept for as long as need be.
struct currentUserInfo {
  uint32_t userID = 0;
  uint32_t egid = kNoGroup;           // the group that comes first, when it is to be another one
  std::vector<uint32_t> groups = {};  // empty: those that the cluster knows
  uint32_t clientIp = 0;              // where the user sits: an IPv4 address, or 0
  // The cluster's leave to act for the user, where the client cannot ask for a younger one.
  std::string encryptedImpersonationMsg = {};
  // One who is named is looked up by that in each cluster. The number is that of the one in use.
  std::string userName = {};

  // What a cluster said last. It goes out again when no new answer comes.
  std::shared_ptr<const KnownUser> known = {};

  auto Words() const {
    return std::tie(userID, egid, groups, clientIp, encryptedImpersonationMsg, userName);
  }
  bool operator==(const currentUserInfo& other) const { return Words() == other.Words(); }
};

// The record of each thread.
struct KivClientThrdStore {
  currentUserInfo userInfo;
};
inline constexpr ThreadLocalStore<KivClientThrdStore> thrdStore;

// Makes that user the calling thread's. Without groups, the cluster's count.
void SetThreadLocalUserInfo(uint32_t userID, std::span<const uint32_t> groups = {},
                            uint32_t egid = kNoGroup, std::string_view impersonationMsg = {},
                            uint32_t clientIp = 0);

// Makes the process's own user the calling thread's.
void SetThreadLocalDefaultUserInfo();

// For whom something is done later. None: the process, whoever its ticket names by then.
using SavedIdentity = std::optional<currentUserInfo>;
// Makes that user the calling thread's, unless it is so already.
void SetThreadLocalUserInfo(const SavedIdentity& user);
// What a thread keeps before it takes on another identity for a while. Use ScopedIdentity.
SavedIdentity SaveThreadLocalUserInfo();
void RestoreThreadLocalUserInfo(SavedIdentity saved);

// Lets the thread act for another user until the end of the scope.
class ScopedIdentity {
 public:
  explicit ScopedIdentity(uint32_t uid, uint32_t egid = kNoGroup);
  // None is the process's own user. Nothing changes for a thread that has just this record.
  explicit ScopedIdentity(const SavedIdentity& user);
  ScopedIdentity(const ScopedIdentity&) = delete;
  ScopedIdentity& operator=(const ScopedIdentity&) = delete;
  ~ScopedIdentity() {
    if (changed_) RestoreThreadLocalUserInfo(std::move(saved_));
  }

 private:
  bool changed_ = true;
  SavedIdentity saved_;
};

}  // namespace kivo::fs
