// Which roles the site knows, for the command-line tools.
#include <cstdlib>

#include "fs/common/ace/roles_plugin.h"
#include "fs/jni/native.h"
#include "fs/jni/strings.h"

namespace kivo::fs::java {

KIVO_NATIVE(jboolean, Java_com_kivo_fs_jni_KivoCLINative_validateRolePresence, jclass,
            jstring jrole) {
  jni::Env env(jniEnv);
  const jni::Chars role(env, jrole);
  return !role.isNull() &&
         RoleResolver(getenv("KIVO_ROLES_LIB_PATH")).ValidateRolePresence(role.c_str());
}

}  // namespace kivo::fs::java
