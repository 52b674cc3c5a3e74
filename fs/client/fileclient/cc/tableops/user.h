// For whom a call of the table, stream or Java interfaces is made.
#pragma once

#include <sys/types.h>

#include <cstdint>

#include "fs/client/fileclient/cc/base/thread_identity.h"

namespace kivo::fs {

class KivClient;

// A user as an interface keeps him. What the getters give lives as long as this object; each of the
// two lengths is asked for after its list.
class ApiCommonUserInfo {
 public:
  virtual ~ApiCommonUserInfo() = default;

  virtual bool isImpersonatedUser() = 0;
  virtual uid_t getUserID() = 0;
  virtual void setUserID(uid_t uid) = 0;
  virtual gid_t* getGroupIDList() = 0;
  virtual uint32_t getNumGroupIDs() = 0;
  [[nodiscard]] virtual int setGroupIDList(gid_t* gids, uint32_t numGids) = 0;
  [[nodiscard]] virtual int setEncryptedImpersonationMsg(const uint8_t* impMsg, int len) = 0;
  virtual const uint8_t* getEncryptedImpMsg() = 0;
  virtual int getEncryptedLen() = 0;
  virtual const char* getUserName() = 0;
  virtual const char* getFullUserName() = 0;

  // Something could not be read or written: no answer so far is to be believed.
  virtual bool failed() const { return false; }
};

// Makes the user the calling thread's until it gets another. That is the process's own for null,
// for one who is not impersonated, and in a process that may act for nobody else. With -EACCES, and
// with -1 for a user who cannot be read, the thread keeps the one it has.
[[nodiscard]] int apiCommonSetThreadUser(KivClient* client, ApiCommonUserInfo* userInfo);

// The same for a user whom a client keeps, as that cluster knows him: by name, if there is one.
// With `couldElsewhere` he never is the process's own because the process may not act for him here.
// -EACCES then, and once it no longer may; or EINVAL for one who is unknown.
[[nodiscard]] int apiCommonFindUser(KivClient& client, const SavedIdentity& kept,
                                    bool couldElsewhere, SavedIdentity* here);

// Looks the user up by his name, and fills in his ids and the cluster's leave to act for him.
[[nodiscard]] int apiCommonGetUserInfo(KivClient* client, ApiCommonUserInfo* userInfo);

// Hosts offer a user to pose as. Nobody needs one on this platform.
inline int apiCommonInitSpoofedUser(const char* /*spoofedUserName*/, int /*spoofedUid*/,
                                    const char* /*spoofedGroupName*/, int /*spoofedGid*/) {
  return 0;
}
inline void apiCommonCleanupSpoofedUser() {}

}  // namespace kivo::fs
