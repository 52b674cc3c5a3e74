// For whom a thread acts. A process that serves many users puts the user's identity on the thread;
// what the thread then asks of a cluster is asked in that user's name:
//
//   ScopedIdentity asWriter(*client, request.creds());
//
// A thread without an identity acts for the process's own user.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/thread_local_store.h"

namespace kivo::fs {

class CredentialsMsg;
class KivClient;

inline constexpr uint32_t kNoGroup = 0xffffffff;

// A user, as far as known.
struct currentUserInfo {
  uint32_t userID = 0;
  uint32_t egid = kNoGroup;           // the group that comes first, when it is to be another one
  std::vector<uint32_t> groups = {};  // empty: looked up with the first request
  uint32_t clientIp = 0;              // where the user sits: an IPv4 address, or 0
  std::string encryptedImpersonationMsg = {};  // the cluster's leave to act for the user, or empty
  std::string userName = {};                   // empty: not known

  bool operator==(const currentUserInfo&) const = default;
};

// The record of each thread.
struct KivClientThrdStore {
  currentUserInfo userInfo;
};
inline constexpr ThreadLocalStore<KivClientThrdStore> thrdStore;

// Makes that user the calling thread's. Without groups they are looked up.
void SetThreadLocalUserInfo(uint32_t userID, std::span<const uint32_t> groups = {},
                            uint32_t egid = kNoGroup, std::string_view impersonationMsg = {},
                            uint32_t clientIp = 0);

// The same for the sender of a request; nothing when the client may only act for its own user.
void SetThreadLocalUserInfo(const KivClient& client, const CredentialsMsg& creds);
// Makes the process's own user the calling thread's.
void SetThreadLocalDefaultUserInfo(const KivClient& client);

// What a thread keeps before it takes on another identity for a while. Use ScopedIdentity.
using SavedIdentity = std::optional<currentUserInfo>;
SavedIdentity SaveThreadLocalUserInfo();
void RestoreThreadLocalUserInfo(SavedIdentity saved);

// Lets the thread act for another user until the end of the scope.
class ScopedIdentity {
 public:
  explicit ScopedIdentity(uint32_t uid, uint32_t egid = kNoGroup);
  // With all that is known of him. Nothing changes for a thread that has just this record.
  explicit ScopedIdentity(const currentUserInfo& user);
  // The sender of a request. Nothing changes when the client may only act for its own user.
  ScopedIdentity(const KivClient& client, const CredentialsMsg& creds);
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
