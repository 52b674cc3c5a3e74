#include "fs/client/fileclient/cc/java/classes.h"

#include "baseutils/src/cc/java/security_call.h"

namespace kivo::fs::java {

int CacheAndRefClass(Env& env) {
  jni::ClassOf<JNIFileStatus>(env);
  jni::ClassOf<JNIBlockLocation>(env);
  jni::ClassOf<InodeAttributes>(env);
  jni::ClassOf<jstring>(env);
  ByteBufferMethods::GetInfo(env);
  if (env.failed()) return 1;

  // Older hosts lack these.
  jni::ClassOf<JNIFsStatus>(env);
  env.Forgive();
  jni::ClassOf<JNIFileTierStatus>(env, /*missing=*/"");
  env.Forgive();
  return SecurityCacheAndRefClasses(env);
}

}  // namespace kivo::fs::java
