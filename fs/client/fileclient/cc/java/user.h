// For whom a Java thread acts.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/java/classes.h"
#include "fs/client/fileclient/cc/tableops/user.h"
#include "fs/jni/strings.h"

namespace kivo::fs {
class CredentialsMsg;
}

namespace kivo::fs::java {

struct UGIFieldsInfo;

// Java's object of a user, for one call. Java is asked only for what is needed, and for lists and
// names once.
class KivoJniUserInfo : public ApiCommonUserInfo {
 public:
  KivoJniUserInfo(Env& env, UserInfo userInfo);

  // Nothing else may be used of one that has failed from the start.
  bool failed() const override { return !fields_ || env_.failed(); }

  bool isImpersonatedUser() override;
  uid_t getUserID() override;
  void setUserID(uid_t uid) override;
  gid_t* getGroupIDList() override;
  uint32_t getNumGroupIDs() override { return gids_.size(); }
  int setGroupIDList(gid_t* gids, uint32_t numGids) override;
  int setEncryptedImpersonationMsg(const uint8_t* impMsg, int len) override;
  const uint8_t* getEncryptedImpMsg() override;
  int getEncryptedLen() override { return impersonationMsg_.size(); }
  const char* getUserName() override;
  const char* getFullUserName() override;

 private:
  const char* NameIn(const jni::Members::Field<jstring>& field, std::optional<jni::Chars>* name);

  Env& env_;
  const UserInfo userInfo_;
  const UGIFieldsInfo* const fields_;
  std::vector<gid_t> gids_;
  std::string impersonationMsg_;
  std::optional<jni::Chars> userName_, fullUserName_;
};

// Makes the user the thread's, see apiCommonSetThreadUser. Null is the process's own.
[[nodiscard]] int SetThreadUser(Env& env, KivClient* client, UserInfo userInfo);
// The same for the user of the credentials, whoever he is. -1 when they name none.
[[nodiscard]] int SetThreadUser(KivClient* client, const CredentialsMsg* usrCreds);

}  // namespace kivo::fs::java
