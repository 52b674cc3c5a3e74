// Users and groups for Java's security layer. Its natives fail by a SecurityException.
#include <unistd.h>

#include <cstring>

#include "fs/client/fileclient/cc/base/thread_identity.h"
#include "fs/client/fileclient/cc/call/user_names.h"
#include "fs/client/fileclient/cc/openfile/client_registry.h"
#include "fs/common/host_users.h"
#include "fs/jni/arrays.h"
#include "fs/jni/native.h"

namespace kivo::fs::java {
namespace {

using jni::Chars;
using jni::Env;
using jni::ToJava;

// Whom the host does not know, the default cluster may: the process connects to it for that.
template <class Key>
bool Resolve(Key key, HostUser* user) {
  ClientLease client;
  return FindHostUser(key, user) == 0 ||
         (connectCluster("default", 0, &client) == 0 && FindUser(key, user));
}

template <class Key>
bool Resolve(Key key, HostGroup* group) {
  ClientLease client;
  return FindHostGroup(key, group) == 0 ||
         (connectCluster("default", 0, &client) == 0 && FindGroup(key, group));
}

// Returns the condition.
bool Require(Env& env, bool condition, const char* otherwise) {
  if (!condition) env.Throw("java/lang/SecurityException", otherwise);
  return condition;
}

bool RequireUser(Env& env, jstring jname, HostUser* user) {
  const Chars name(env, jname);
  if (!Require(env, !name.isNull(), "Missing username") ||
      !Require(env, Resolve(name.c_str(), user), "Unknown username")) {
    return false;
  }
  user->name = name;  // the cluster need not repeat it
  return true;
}

template <class Entry>
char* NewName(uint32_t id) {
  Entry entry;
  if (!Resolve(id, &entry)) return nullptr;
  return strcpy(new char[entry.name.size() + 1], entry.name.c_str());
}

}  // namespace

// The same for hosts that are not written in Java. Names are theirs to free, with delete[].
extern "C" {

KIVO_EXPORT int getUserIdInternal(const char* username, int* uid, int* gid) {
  HostUser user;
  if (!username || !Resolve(username, &user)) return -2;
  if (uid) *uid = static_cast<int>(user.uid);
  if (gid) *gid = static_cast<int>(user.gid);
  return 0;
}

KIVO_EXPORT int getGroupIdInternal(const char* groupname, int* gid) {
  HostGroup group;
  if (!groupname || !gid || !Resolve(groupname, &group)) return -1;
  *gid = static_cast<int>(group.gid);
  return 0;
}

KIVO_EXPORT char* getUsernameInternal(int uid) { return NewName<HostUser>(uid); }
KIVO_EXPORT char* getGroupnameInternal(int gid) { return NewName<HostGroup>(gid); }

}  // extern "C"

KIVO_NATIVE(jstring, Java_com_kivo_security_UnixUserGroupHelper_getLoggedinUsername, jobject) {
  Env env(jniEnv);
  HostUser user;
  return ToJava(env, FindHostUser(getuid(), &user) == 0 ? user.name : std::to_string(getuid()));
}

KIVO_NATIVE(jint, Java_com_kivo_security_UnixUserGroupHelper_getUserId, jobject, jstring name) {
  Env env(jniEnv);
  HostUser user;
  return RequireUser(env, name, &user) ? static_cast<jint>(user.uid) : -1;
}

KIVO_NATIVE(void, Java_com_kivo_security_UnixUserGroupHelper_setUID, jobject, jstring name) {
  Env env(jniEnv);
  HostUser user;
  if (RequireUser(env, name, &user)) {
    Require(env, setuid(user.uid) == 0, "Cannot setuid for the process");
  }
}

KIVO_NATIVE(jintArray, Java_com_kivo_security_UnixUserGroupHelper_getGroups, jobject,
            jstring name) {
  Env env(jniEnv);
  HostUser user;
  if (!RequireUser(env, name, &user)) return nullptr;
  return Require(env, user.gid != kNoGroup, "Unknown username given") ? ToJava(env, GroupsOf(user))
                                                                      : nullptr;
}

KIVO_NATIVE(jstring, Java_com_kivo_security_UnixUserGroupHelper_getUsername, jobject, jint uid) {
  Env env(jniEnv);
  HostUser user;
  return Require(env, Resolve<uint32_t>(uid, &user), "Unknown uid") ? ToJava(env, user.name)
                                                                    : nullptr;
}

KIVO_NATIVE(jstring, Java_com_kivo_security_UnixUserGroupHelper_getGroupname, jobject, jint gid) {
  Env env(jniEnv);
  HostGroup group;
  return Require(env, Resolve<uint32_t>(gid, &group), "Unknown gid") ? ToJava(env, group.name)
                                                                     : nullptr;
}

KIVO_NATIVE(jint, Java_com_kivo_security_UnixUserGroupHelper_getGroupId, jobject, jstring jname) {
  Env env(jniEnv);
  const Chars name(env, jname);
  int gid = -1;
  if (Require(env, !name.isNull(), "Missing group name")) {
    Require(env, getGroupIdInternal(name.c_str(), &gid) == 0, "Unknown groupname");
  }
  return gid;
}

KIVO_NATIVE(jni::Array<jstring>, Java_com_kivo_security_UnixUserGroupHelper_getGroupInfo, jobject,
            jstring jname) {
  Env env(jniEnv);
  const Chars name(env, jname);
  HostGroup group;
  if (Require(env, !name.isNull(), "Missing group name")) {
    Require(env, FindHostGroup(name.c_str(), &group) == 0, "Unknown groupname");
  }
  return group.members.empty() ? nullptr : ToJava(env, group.members);
}

}  // namespace kivo::fs::java
