// The user of a connection, and how a thread comes to act for him.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/tableops/user.h"

namespace kivo::fs {

// Never changes once apiCommonGetUserInfo has filled it in.
class KivoCUserInfo final : public ApiCommonUserInfo {
 public:
  KivoCUserInfo(std::string name, const KivClient& knownTo);

  void setImpersonating(bool isOther) { impersonatedUser_ = isOther; }
  // The cluster whose ids and leave these are.
  const std::string& clusterName() const { return clusterName_; }

  bool isImpersonatedUser() override { return impersonatedUser_; }
  uid_t getUserID() override { return uid_; }
  void setUserID(uid_t uid) override { uid_ = uid; }
  gid_t* getGroupIDList() override { return gids_.data(); }
  uint32_t getNumGroupIDs() override { return gids_.size(); }
  int setGroupIDList(gid_t* gids, uint32_t numGids) override;
  int setEncryptedImpersonationMsg(const uint8_t* impMsg, int len) override;
  const uint8_t* getEncryptedImpMsg() override { return leave_.data(); }
  int getEncryptedLen() override { return static_cast<int>(leave_.size()); }
  const char* getUserName() override { return userName_.c_str(); }
  const char* getFullUserName() override { return userName_.c_str(); }

 private:
  const std::string userName_;
  const std::string clusterName_;
  uid_t uid_ = 0;
  std::vector<gid_t> gids_;
  bool impersonatedUser_ = false;
  std::vector<uint8_t> leave_;
};

using UserRef = std::shared_ptr<KivoCUserInfo>;  // null: the process's own

// For the pools' threads, on which every job sets its own. Any cluster's client will do.
[[nodiscard]] int ActFor(const UserRef& user, KivClient& client);

// Does the work for the user, and gives the thread its own back.
template <class Work>
[[nodiscard]] int AsUser(const UserRef& user, KivClient& client, Work work) {
  struct Restore {
    ~Restore() { RestoreThreadLocalUserInfo(std::move(saved)); }
    SavedIdentity saved;
  } restore{SaveThreadLocalUserInfo()};
  const int err = ActFor(user, client);
  return err != 0 ? err : work();
}

}  // namespace kivo::fs
