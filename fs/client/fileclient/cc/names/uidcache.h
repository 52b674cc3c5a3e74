// The groups of users, and what else requests made for them must carry.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace kivo::fs {

class KivClient;

class UidCache {
 public:
  explicit UidCache(KivClient& client) : client_(client) {}

  // Appends the user's groups, the primary one first, and tells the cluster's leave to act for him
  // and his name where they are wanted and known. Nothing for an unknown user.
  void getGroups(uint32_t uid, std::vector<uint32_t>* groups,
                 std::string* encryptedImpersonationMsg = nullptr, std::string* userName = nullptr);
  // Only from memory.
  void getEncryptedImpersonationMsg(uint32_t uid, std::string* encryptedImpersonationMsg);
  void resetCache();

 private:
  KivClient& client_;
};

}  // namespace kivo::fs
