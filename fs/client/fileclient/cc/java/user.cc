#include "fs/client/fileclient/cc/java/user.h"

#include "fs/client/fileclient/cc/java/call.h"
#include "fs/proto/security.pb.h"

namespace kivo::fs::java {

// The log lines of missing members.
#define FIELD(name) \
  this, name,       \
      "UGIFieldsInfo: Unable to obtain " name " field ID of the KivoUserInfo object from Java"
#define GETTER(name) \
  this, name, "UGIFieldsInfo: Unable to obtain " name " method ID for the KivoUserInfo class"
#define SETTER(name) \
  this, name,        \
      "UGIFieldsInfo: Unable to get the " name " method ID of the KivoUserInfo object from Java"

struct UGIFieldsInfo : Handles<UGIFieldsInfo, UserInfo> {
  using Handles::Handles;
  Field<jstring> userName{FIELD("userName")}, fullUserName{FIELD("fullUserName")};
  Method<jboolean()> isImpersonated{this, "IsImpersonatedUser",
                                    "UGIFieldsInfo: Unable to obtain IsImpersonatedUser"};
  Method<void(jint)> setUid{SETTER("SetUserID")};
  Method<jint()> getUid{GETTER("GetUserID")};
  Method<void(jintArray)> setGids{SETTER("SetGroupIDList")};
  Method<jintArray()> getGids{GETTER("GetGroupIDList")};
  Method<void(jbyteArray)> setMessage{SETTER("SetEncryptedImpersonationMsg")};
  Method<jbyteArray()> getMessage{GETTER("GetEncryptedImpersonationMsg")};
};

KivoJniUserInfo::KivoJniUserInfo(Env& env, UserInfo userInfo)
    : env_(env), userInfo_(userInfo), fields_(UGIFieldsInfo::GetInfo(env, userInfo)) {}

bool KivoJniUserInfo::isImpersonatedUser() { return fields_->isImpersonated(env_, userInfo_); }
uid_t KivoJniUserInfo::getUserID() { return fields_->getUid(env_, userInfo_); }
void KivoJniUserInfo::setUserID(uid_t uid) { fields_->setUid(env_, userInfo_, uid); }

gid_t* KivoJniUserInfo::getGroupIDList() {
  if (gids_.empty())
    gids_ = jni::FromJava(env_, jni::Local(env_, fields_->getGids(env_, userInfo_)));
  return gids_.empty() ? nullptr : gids_.data();
}

int KivoJniUserInfo::setGroupIDList(gid_t* gids, uint32_t numGids) {
  fields_->setGids(env_, userInfo_,
                   numGids ? ToJava(env_, std::span<const uint32_t>(gids, numGids)) : nullptr);
  return failed() ? -1 : 0;
}

const uint8_t* KivoJniUserInfo::getEncryptedImpMsg() {
  std::string& bytes = impersonationMsg_;
  if (bytes.empty())
    bytes = jni::FromJava(env_, jni::Local(env_, fields_->getMessage(env_, userInfo_)));
  return bytes.empty() ? nullptr : reinterpret_cast<const uint8_t*>(bytes.data());
}

int KivoJniUserInfo::setEncryptedImpersonationMsg(const uint8_t* impMsg, int len) {
  if (len < 1) return 0;
  const std::string_view bytes(reinterpret_cast<const char*>(impMsg), len);
  fields_->setMessage(env_, userInfo_, jni::BytesToJava(env_, bytes));
  return failed() ? -1 : 0;
}

const char* KivoJniUserInfo::NameIn(const jni::Members::Field<jstring>& field,
                                    std::optional<Chars>* name) {
  if (!*name || (*name)->isNull())
    name->emplace(env_, jni::Local(env_, field.Get(env_, userInfo_)));
  return (*name)->orNull();
}

const char* KivoJniUserInfo::getUserName() { return NameIn(fields_->userName, &userName_); }
const char* KivoJniUserInfo::getFullUserName() {
  return NameIn(fields_->fullUserName, &fullUserName_);
}

int SetThreadUser(Env& env, KivClient* client, UserInfo userInfo) {
  if (!userInfo) return apiCommonSetThreadUser(client, nullptr);
  KivoJniUserInfo user(env, userInfo);
  if (!user.failed()) return apiCommonSetThreadUser(client, &user);
  JNI_TRACE(Err, "SetThreadUser: Unable to decode KivoUserInfo class");
  return -1;
}

int SetThreadUser(KivClient*, const CredentialsMsg* usrCreds) {
  if (!usrCreds || !usrCreds->has_uid()) {
    JNI_TRACE(Err, "SetThreadUser: usrCreds %s", usrCreds ? "has no uid" : "is NULL");
    return -1;
  }
  SetThreadLocalUserInfo(usrCreds->uid(),
                         {usrCreds->gids().data(), static_cast<size_t>(usrCreds->gids_size())});
  return 0;
}

KIVO_NATIVE(jint, Java_com_kivo_fs_jni_KivoClient_GetUserInfo, jobject, jlong clntPtr,
            UserInfo userInfo) {
  ClientCall call(jniEnv, "GetUserInfo", clntPtr);
  return call.Run([&] {
    KivoJniUserInfo user(call.env, userInfo);
    if (user.failed()) JNI_TRACE(Err, "GetUserInfo: Unable to decode the java KivoUserInfo object");
    call.Fail(user.failed() ? -1 : apiCommonGetUserInfo(&call.client(), &user));
    return 0;
  });
}

}  // namespace kivo::fs::java
